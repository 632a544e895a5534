import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { EditorState, type Transaction } from '@tiptap/pm/state'
import type { Note } from '@/api/records'
import type { RichTextDocument } from '@/content/formats'
import { mergeRichText } from '@/content/mergeRichText'
import { withBlockIds } from './blockIds'
import { changeDocument } from './changeDocument'
import { rememberCut, undoCut } from './cutLines'
import { documentText, toStoredJson } from './documentText'
import { followTitles, type TitleFollower, type TitleSource } from './linkTitles/followTitles'
import { onInPlaceDraft } from './nodes/useEditInPlace'
import { parseRichTextContent } from './parseRichTextContent'
import { rememberArrived, rememberDeleted, removeUndoDuplicates, type UndoMemory } from './removeUndoDuplicates'
import { renumberFootnotes } from './renumberFootnotes'
import {
  type EditorSnapshot,
  type EditorUpdate,
  type NoteEditorInputs,
  type SaveAcknowledgement,
  shouldPreserveLocalEditor,
} from './saveContract'
import { SaveScheduler } from './saveScheduler'
import { TitleDraft, type TitleDraftField } from './titleDraft'
import { forgetHistory } from './undoRedo'

type Versions = [base: RichTextDocument, own: RichTextDocument, other: RichTextDocument]

interface NoteSyncOptions {
  editor: Editor
  note: Note
  titleField: TitleDraftField
  emit: NoteEditorInputs['onUpdate']
  /** Stores text that is still being typed as a local draft. */
  saveDraft?: NoteEditorInputs['onSaveDraft']
  /** Returns the document's plain text. */
  plainText(): string
  /** Source of the titles of linked notes. Not available to guests. */
  linkTitles?: TitleSource
  /** Called when the document was changed by something other than the user's edits. */
  onDocumentReplaced(): void
}

const saveDelay = 500
const earlierKept = 8

/**
 * Synchronises an editor with its note. Edits are emitted as updates (see `SaveScheduler`), at the latest when another
 * note is shown. Changes of the note are merged into the editor, unless they are its own updates coming back.
 */
export class NoteSync {
  /** Pending while the document has changes that were not emitted yet. */
  private readonly pace: SaveScheduler<ReturnType<NoteEditorInputs['onUpdate']>>
  private generation = 0
  private title: TitleDraft
  private lastEmittedContent: string | null = null
  private ack: SaveAcknowledgement | null = null
  /** The merge base: the last document shared by editor and note, with its version. */
  private common: { document: Node; version: number }
  /** Earlier merge bases, newest last. */
  private earlier: Node[] = []
  private undoMemory: UndoMemory = { unsent: new Map(), arrived: new Set() }
  /** The note has changes that couldn't be merged into the document yet. */
  private isBehind = false
  private readonly titles: TitleFollower
  /** The note shown in the editor. Updated only after the text of a new one was loaded. */
  private note: Note

  constructor(private readonly options: NoteSyncOptions) {
    this.note = options.note
    this.title = new TitleDraft(options.titleField, options.note.title)
    const { view, state } = options.editor
    this.common = { document: state.doc, version: options.note.version }
    this.pace = new SaveScheduler({
      pause: saveDelay,
      dom: view.dom,
      isComposing: () => view.composing,
      saveDraft: () => this.options.saveDraft?.(this.read()),
      save: () => this.emitContent(),
    })
    this.titles = followTitles(options.editor, options.linkTitles, (before) => this.titlesShown(before))
    void this.titles.refresh()
    options.editor.on('transaction', this.followCut)
    onInPlaceDraft(options.editor, (document) =>
      this.options.saveDraft?.({ ...this.read(), content: documentText(document) }),
    )
  }

  get noteId(): string {
    return this.note.id
  }

  // ---- from the editor to the note ----

  documentChanged(): void {
    this.pace.changed()
  }

  private readonly followCut = ({ transaction }: { transaction: Transaction }): void => {
    const { view } = this.options.editor
    if (transaction.getMeta('addToHistory') !== false) {
      rememberDeleted(this.undoMemory, transaction, this.common.document)
    }
    if (transaction.getMeta('uiEvent') === 'cut') {
      const left = rememberCut(this.note.id, transaction, this.common.document)
      if (left === null) return
      view.dispatch(view.state.tr.setNodeAttribute(left.position, 'blockId', left.id).setMeta('addToHistory', false))
    } else {
      const known =
        removeUndoDuplicates(transaction, view.state, this.undoMemory) ?? undoCut(this.note.id, transaction, view.state)
      if (known) view.dispatch(known)
    }
  }

  private read(): EditorUpdate & { content: string } {
    const content = documentText(this.options.editor.state.doc)
    const about = { title: this.title.text, _noteId: this.note.id, _baseVersion: this.common.version }
    return { content, contentText: this.options.plainText(), ...about }
  }

  private emitContent(): ReturnType<NoteEditorInputs['onUpdate']> {
    const update = { ...this.read(), ...this.title.take() }
    this.lastEmittedContent = update.content
    this.setCommon(this.options.editor.state.doc, this.common.version)
    return this.options.emit({ ...update, _saveGeneration: ++this.generation })
  }

  /** Updated link titles aren't an edit: the merge base gets them, too. */
  private titlesShown(before: Node): void {
    const { document } = this.common
    this.common.document = document === before ? this.options.editor.state.doc : this.titles.shown(document)
    this.options.onDocumentReplaced()
  }

  private setCommon(document: Node, version: number): void {
    if (document !== this.common.document) this.earlier = [...this.earlier, this.common.document].slice(-earlierKept)
    this.common = { document, version }
  }

  /** Call when the title field loses the focus. */
  commitTitle(): void {
    this.emitTitle({ isLeft: true })
  }

  private emitTitle(place?: { isLeft: boolean }): void {
    const typed = this.title.takeTyped(place)
    if (typed) void this.options.emit({ ...typed, _noteId: this.note.id })
  }

  flush(): void {
    if (this.pace.isPending) void this.pace.saveNow()
    else this.emitTitle()
  }

  /** Emits the whole note, changed or not. Returns false if the host reports that it isn't saved. */
  async saveNow(): Promise<boolean> {
    try {
      return (await this.pace.saveNow()) !== false
    } catch {
      return false // The host reports the error to the user.
    }
  }

  /** Call before the text is replaced. Also clears the undo history, whose steps don't fit the new text. */
  discard(): void {
    this.dropPending()
    const { view } = this.options.editor
    view.dispatch(forgetHistory(view.state.tr))
    this.undoMemory = { unsent: new Map(), arrived: new Set() }
  }

  private dropPending(): void {
    this.pace.cancel()
    this.ack = null
    this.lastEmittedContent = null
  }

  snapshot(): EditorSnapshot {
    return {
      content: documentText(this.options.editor.state.doc),
      contentText: this.options.plainText(),
      title: this.options.titleField.read() || this.note.title,
    }
  }

  // ---- from the note to the editor ----

  acknowledge(ack: SaveAcknowledgement): void {
    this.ack = ack
  }

  /** Call when the note has changed or another note is shown. */
  applyNoteChange(next: Note): void {
    const before = this.note
    if (next.id !== before.id) this.switchNote(next)
    else if (next.content !== before.content) this.takeContent(next)
    else if (!this.isBehind) this.common.version = next.version
    this.note = next
    this.title.noteChanged(next.title)
  }

  private switchNote(next: Note): void {
    this.flush()
    this.dropPending()
    const { editor, titleField } = this.options
    titleField.write(next.title)
    this.title = new TitleDraft(titleField, next.title)
    const { plugins, schema } = editor.state
    // A new state without history: undo must not restore the other note.
    const doc = withBlockIds(parseRichTextContent(next.content, schema), next.id)
    editor.view.updateState(EditorState.create({ doc, plugins }))
    this.common = { document: doc, version: next.version }
    this.earlier = []
    this.undoMemory = { unsent: new Map(), arrived: new Set() }
    this.isBehind = false
    this.titles.forget()
    void this.titles.refresh()
    this.options.onDocumentReplaced()
  }

  private takeContent(next: Note): void {
    const { state } = this.options.editor
    const { id: noteId, version: noteVersion, content: noteContent } = next
    // The host writes each update into the note at once; the user may have typed more since.
    const isOwn =
      noteContent === this.lastEmittedContent ||
      shouldPreserveLocalEditor({ noteChanged: false, noteId, noteVersion, noteContent, ack: this.ack })
    if (isOwn) {
      if (noteContent !== this.lastEmittedContent) this.ack = null
      this.common.version = noteVersion
      this.isBehind = false
      return
    }
    const isSame = noteContent === documentText(state.doc)
    const document = isSame
      ? state.doc
      : this.titles.shown(withBlockIds(parseRichTextContent(noteContent, state.schema), noteId))
    this.isBehind = !this.takeDocument(document)
    if (this.isBehind) return
    void this.titles.refresh()
    // Prefers the displayed document, which shares unchanged nodes with the previous one.
    const shown = this.options.editor.state.doc
    this.setCommon(shown.eq(document) ? shown : document, noteVersion)
    this.lastEmittedContent = null
    if (!isSame) this.options.onDocumentReplaced()
  }

  /**
   * Merges a new version of the document, and keeps blocks with unsaved edits. Returns false if one of those was
   * changed remotely, too, or has an IME composition; the next save then names the older version as its merge base.
   */
  private takeDocument(document: Node): boolean {
    const { state, view } = this.options.editor
    const target = this.pace.isPending ? this.joinTyped(document) : document
    if (!target) return false
    if (target.eq(state.doc)) return true
    const transaction = changeDocument(state, target)
    // Replacing or moving the line of an IME composition would lose the composed text.
    const { $head } = state.selection
    const isTouched =
      !transaction.selection.$head.parent.eq($head.parent) || transaction.mapping.mapResult($head.start()).deletedBefore
    if (view.composing && isTouched) {
      const takeLater = () => setTimeout(() => this.isBehind && this.takeContent(this.note))
      view.dom.addEventListener('compositionend', takeLater, { once: true })
      return false
    }
    // Footnotes are renumbered in a separate step first, so that an open edit box stays with its footnote.
    const numbers = state.tr.setMeta('preventUpdate', true).setMeta('addToHistory', false)
    renumberFootnotes(numbers, target)
    if (numbers.docChanged) view.dispatch(numbers)
    const change = numbers.docChanged ? changeDocument(view.state, target) : transaction
    view.dispatch(change)
    rememberArrived(this.undoMemory, change)
    return true
  }

  private joinTyped(document: Node): Node | null {
    const { doc: typed, schema } = this.options.editor.state
    const [base, own, other] = [this.common.document, typed, document].map(toStoredJson) as Versions
    const { doc, clashes } = mergeRichText(base, own, other, [], () => this.earlier.map(toStoredJson))
    return clashes ? null : this.titles.shown(schema.nodeFromJSON(doc))
  }

  /** Emits pending edits first. */
  destroy(): void {
    this.flush()
    this.dropPending()
    this.options.editor.off('transaction', this.followCut)
    this.pace.end()
  }
}
