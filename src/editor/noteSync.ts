import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { EditorState, type Transaction } from '@tiptap/pm/state'
import type { Note } from '@/api/records'
import type { RichTextDocument } from '@/content/formats'
import { mergeRichText } from '@/content/mergeRichText'
import { applyRemoteDocument } from './applyRemoteDocument'
import { withBlockIds } from './blockIds'
import { recordCut, updateCutAfterUndo } from './cutLines'
import { serializeDocument, toStoredJson } from './documentText'
import { createTitleUpdater, type TitleSource, type TitleUpdater } from './linkTitles/titleUpdater'
import { onInPlaceDraft } from './nodes/useEditInPlace'
import { parseRichTextContent } from './parseRichTextContent'
import { recordDeleted, recordRemote, removeUndoDuplicates, type UndoMemory } from './removeUndoDuplicates'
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
import { resetHistory } from './undoRedo'

type Versions = [base: RichTextDocument, own: RichTextDocument, other: RichTextDocument]

interface NoteSyncOptions {
  editor: Editor
  note: Note
  titleField: TitleDraftField
  emit: NoteEditorInputs['onUpdate']
  /** Stores text that is still being typed as a local draft. */
  saveDraft?: NoteEditorInputs['onSaveDraft']
  plainText(): string
  /** Source of the titles of linked notes. Not available to guests. */
  linkTitles?: TitleSource
  /** Called when the document was changed by something other than the user's edits. */
  onDocumentReplaced(): void
}

const saveDelay = 500
const maxEarlierBases = 8

/**
 * Synchronises an editor with its note. Edits are emitted as updates (see `SaveScheduler`), at the latest when another
 * note is shown. Changes of the note are merged into the editor, unless they are its own updates coming back.
 */
export class NoteSync {
  /** Pending while the document has changes that were not emitted yet. */
  private readonly saveScheduler: SaveScheduler<ReturnType<NoteEditorInputs['onUpdate']>>
  private generation = 0
  private title: TitleDraft
  private lastEmittedContent: string | null = null
  private ack: SaveAcknowledgement | null = null
  /** The merge base: the last document shared by editor and note, with its version. */
  private mergeBase: { document: Node; version: number }
  private earlierBases: Node[] = []
  private undoMemory: UndoMemory = new Map()
  /** The note has changes that couldn't be merged into the document yet. */
  private hasUnmergedChanges = false
  private readonly linkTitles: TitleUpdater
  /** The note shown in the editor. Updated only after the text of a new one was loaded. */
  private note: Note

  constructor(private readonly options: NoteSyncOptions) {
    this.note = options.note
    this.title = new TitleDraft(options.titleField, options.note.title)
    const { view, state } = options.editor
    this.mergeBase = { document: state.doc, version: options.note.version }
    this.saveScheduler = new SaveScheduler({
      pause: saveDelay,
      dom: view.dom,
      isComposing: () => view.composing,
      saveDraft: () => this.options.saveDraft?.(this.buildUpdate()),
      save: () => this.emitContent(),
    })
    this.linkTitles = createTitleUpdater(options.editor, options.linkTitles, (before) => this.onTitlesChanged(before))
    void this.linkTitles.refresh()
    options.editor.on('transaction', this.onTransaction)
    onInPlaceDraft(options.editor, (document) =>
      this.options.saveDraft?.({ ...this.buildUpdate(), content: serializeDocument(document) }),
    )
  }

  get noteId(): string {
    return this.note.id
  }

  // ---- from the editor to the note ----

  documentChanged(): void {
    this.saveScheduler.scheduleSave()
  }

  private readonly onTransaction = ({ transaction }: { transaction: Transaction }): void => {
    const { view } = this.options.editor
    if (transaction.getMeta('addToHistory') !== false) {
      recordDeleted(this.undoMemory, transaction, this.mergeBase.document)
    }
    if (transaction.getMeta('uiEvent') === 'cut') {
      const emptyLine = recordCut(this.note.id, transaction, this.mergeBase.document)
      if (emptyLine === null) return
      view.dispatch(
        view.state.tr.setNodeAttribute(emptyLine.position, 'blockId', emptyLine.id).setMeta('addToHistory', false),
      )
    } else {
      const correction =
        removeUndoDuplicates(transaction, view.state, this.undoMemory) ??
        updateCutAfterUndo(this.note.id, transaction, view.state)
      if (correction) view.dispatch(correction)
    }
  }

  private buildUpdate(): EditorUpdate & { content: string } {
    const content = serializeDocument(this.options.editor.state.doc)
    const metadata = { title: this.title.text, _noteId: this.note.id, _baseVersion: this.mergeBase.version }
    return { content, contentText: this.options.plainText(), ...metadata }
  }

  private emitContent(): ReturnType<NoteEditorInputs['onUpdate']> {
    const update = { ...this.buildUpdate(), ...this.title.takeUpdate() }
    this.lastEmittedContent = update.content
    this.setMergeBase(this.options.editor.state.doc, this.mergeBase.version)
    return this.options.emit({ ...update, _saveGeneration: ++this.generation })
  }

  /** Updated link titles aren't an edit: the merge base gets them, too. */
  private onTitlesChanged(before: Node): void {
    const { document } = this.mergeBase
    this.mergeBase.document = document === before ? this.options.editor.state.doc : this.linkTitles.withTitles(document)
    this.options.onDocumentReplaced()
  }

  private setMergeBase(document: Node, version: number): void {
    if (document !== this.mergeBase.document)
      this.earlierBases = [...this.earlierBases, this.mergeBase.document].slice(-maxEarlierBases)
    this.mergeBase = { document, version }
  }

  /** Call when the title field loses the focus. */
  commitTitle(): void {
    this.emitTitle({ isLeft: true })
  }

  private emitTitle(options?: { isLeft: boolean }): void {
    const typed = this.title.takeChange(options)
    if (typed) void this.options.emit({ ...typed, _noteId: this.note.id })
  }

  flush(): void {
    if (this.saveScheduler.isPending) void this.saveScheduler.saveNow()
    else this.emitTitle()
  }

  /** Emits the whole note, changed or not. Returns false if the host reports that it isn't saved. */
  async saveNow(): Promise<boolean> {
    try {
      return (await this.saveScheduler.saveNow()) !== false
    } catch {
      return false // The host reports the error to the user.
    }
  }

  /** Call before the text is replaced. Also clears the undo history, whose steps don't fit the new text. */
  discard(): void {
    this.dropPending()
    const { view } = this.options.editor
    view.dispatch(resetHistory(view.state.tr))
    this.undoMemory = new Map()
  }

  private dropPending(): void {
    this.saveScheduler.cancel()
    this.ack = null
    this.lastEmittedContent = null
  }

  snapshot(): EditorSnapshot {
    return {
      content: serializeDocument(this.options.editor.state.doc),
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
    else if (next.content !== before.content) this.applyContent(next)
    else if (!this.hasUnmergedChanges) this.mergeBase.version = next.version
    this.note = next
    this.title.applyNoteTitle(next.title)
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
    this.mergeBase = { document: doc, version: next.version }
    this.earlierBases = []
    this.undoMemory = new Map()
    this.hasUnmergedChanges = false
    this.linkTitles.reset()
    void this.linkTitles.refresh()
    this.options.onDocumentReplaced()
  }

  private applyContent(next: Note): void {
    const { state } = this.options.editor
    const { id: noteId, version: noteVersion, content: noteContent } = next
    // The host writes each update into the note at once; the user may have typed more since.
    const isOwnUpdate =
      noteContent === this.lastEmittedContent ||
      shouldPreserveLocalEditor({ noteChanged: false, noteId, noteVersion, noteContent, ack: this.ack })
    if (isOwnUpdate) {
      if (noteContent !== this.lastEmittedContent) this.ack = null
      this.mergeBase.version = noteVersion
      this.hasUnmergedChanges = false
      return
    }
    const isSame = noteContent === serializeDocument(state.doc)
    const document = isSame
      ? state.doc
      : this.linkTitles.withTitles(withBlockIds(parseRichTextContent(noteContent, state.schema), noteId))
    this.hasUnmergedChanges = !this.applyDocument(document)
    if (this.hasUnmergedChanges) return
    void this.linkTitles.refresh()
    // Prefers the displayed document, which shares unchanged nodes with the previous one.
    const shown = this.options.editor.state.doc
    this.setMergeBase(shown.eq(document) ? shown : document, noteVersion)
    this.lastEmittedContent = null
    if (!isSame) this.options.onDocumentReplaced()
  }

  /**
   * Merges a new version of the document, and keeps blocks with unsaved edits. Returns false if one of those was
   * changed remotely, too, or has an IME composition; the next save then names the older version as its merge base.
   */
  private applyDocument(document: Node): boolean {
    const { state, view } = this.options.editor
    const target = this.saveScheduler.isPending ? this.mergeTypedText(document) : document
    if (!target) return false
    if (target.eq(state.doc)) return true
    const transaction = applyRemoteDocument(state, target)
    // Replacing or moving the line of an IME composition would lose the composed text.
    const { $head } = state.selection
    const isTouched =
      !transaction.selection.$head.parent.eq($head.parent) || transaction.mapping.mapResult($head.start()).deletedBefore
    if (view.composing && isTouched) {
      const applyLater = () => setTimeout(() => this.hasUnmergedChanges && this.applyContent(this.note))
      view.dom.addEventListener('compositionend', applyLater, { once: true })
      return false
    }
    // Footnotes are renumbered in a separate step first, so that an open edit box stays with its footnote.
    const renumbering = state.tr.setMeta('preventUpdate', true).setMeta('addToHistory', false)
    renumberFootnotes(renumbering, target)
    if (renumbering.docChanged) view.dispatch(renumbering)
    const change = renumbering.docChanged ? applyRemoteDocument(view.state, target) : transaction
    view.dispatch(change)
    recordRemote(this.undoMemory, change)
    return true
  }

  private mergeTypedText(document: Node): Node | null {
    const { doc: typed, schema } = this.options.editor.state
    const [base, own, other] = [this.mergeBase.document, typed, document].map(toStoredJson) as Versions
    const { doc, hasConflicts } = mergeRichText(base, own, other, [], () => this.earlierBases.map(toStoredJson))
    return hasConflicts ? null : this.linkTitles.withTitles(schema.nodeFromJSON(doc))
  }

  /** Emits pending edits first. */
  destroy(): void {
    this.flush()
    this.dropPending()
    this.options.editor.off('transaction', this.onTransaction)
    this.saveScheduler.destroy()
  }
}
