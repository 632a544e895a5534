import type { Editor } from '@tiptap/core'
import { EditorState } from '@tiptap/pm/state'
import type { Note } from '@/api/records'
import { withBlockIds } from './blockIds'
import { changeDocument } from './changeDocument'
import { documentText } from './documentText'
import { parseRichTextContent } from './parseRichTextContent'
import {
  type EditorSnapshot,
  type EditorUpdate,
  type NoteEditorInputs,
  type SaveAcknowledgement,
  shouldPreserveLocalEditor,
} from './saveContract'
import { SavePace } from './savePace'
import { getPendingSaveKind, hasUnsavedTitle, shouldSyncTitleInput } from './titleRules'

export const SAVE_DELAY = 500

/** The title field, as far as it is on screen. */
export interface TitleField {
  /** null while no field is shown. */
  read(): string | null
  write(title: string): void
  isComposing(): boolean
}

export interface NoteSyncOptions {
  editor: Editor
  note: Note
  titleField: TitleField
  emit: NoteEditorInputs['onUpdate']
  /** Stores a text that is still being written on this device. */
  keep?: NoteEditorInputs['onKeep']
  /** The document's text, however the caller comes by it. */
  plainText(): string
  /** Another document is shown now than the writer's changes led to. */
  onDocumentReplaced(): void
}

/**
 * Keeps one editor and the note it is given in step. Whatever is typed leaves as an update (see `SavePace`), and at the
 * latest when the note does; whatever comes back is shown, unless it is the writer's own text on its way round.
 */
export class NoteSync {
  /** Pending while the document holds something that was not handed over yet. */
  private readonly pace: SavePace<ReturnType<NoteEditorInputs['onUpdate']>>
  private generation = 0
  private lastEmittedTitle: string
  private lastEmittedContent: string | null = null
  private ack: SaveAcknowledgement | null = null
  /** The note that the editor shows: a new one only once its text has been loaded. */
  private note: Note

  constructor(private readonly options: NoteSyncOptions) {
    this.note = options.note
    this.lastEmittedTitle = options.note.title
    const { view } = options.editor
    this.pace = new SavePace({
      pause: SAVE_DELAY,
      saveWithin: Number.POSITIVE_INFINITY,
      dom: view.dom,
      isComposing: () => view.composing,
      keep: () => this.options.keep?.(this.read()),
      save: () => this.emitContent(),
    })
  }

  get noteId(): string {
    return this.note.id
  }

  // The writer's side

  documentChanged(): void {
    this.pace.changed()
  }

  private read(): EditorUpdate & { content: string } {
    const content = documentText(this.options.editor.state.doc)
    return { content, contentText: this.options.plainText(), title: this.titleToSave(), _noteId: this.note.id }
  }

  private emitContent(): ReturnType<NoteEditorInputs['onUpdate']> {
    const update = this.read()
    this.lastEmittedTitle = update.title
    this.lastEmittedContent = update.content
    return this.options.emit({ ...update, _saveGeneration: ++this.generation })
  }

  private emitTitle(title: string): void {
    this.lastEmittedTitle = title
    void this.options.emit({ title, _noteId: this.note.id })
  }

  /** A title that an input method is still working on isn't one yet. */
  private titleToSave(): string {
    const { titleField } = this.options
    return (!titleField.isComposing() && titleField.read()) || this.note.title
  }

  /** For the title field, when the writer leaves it. An emptied title counts. */
  commitTitle(title: string): void {
    if (this.options.titleField.isComposing()) return
    const { lastEmittedTitle } = this
    if (hasUnsavedTitle({ title, noteTitle: this.note.title, lastEmittedTitle })) this.emitTitle(title)
  }

  flush(): void {
    const title = this.titleToSave()
    const kind = getPendingSaveKind({
      hasPendingContent: this.pace.isPending,
      title,
      noteTitle: this.note.title,
      lastEmittedTitle: this.lastEmittedTitle,
      isTitleComposing: this.options.titleField.isComposing(),
    })
    if (kind === 'content') void this.pace.saveNow()
    if (kind === 'title') this.emitTitle(title)
  }

  /** Emits everything, changed or not. Only `true` or nothing from the host means that it is saved. */
  async saveNow(): Promise<boolean> {
    try {
      return (await this.pace.saveNow()) !== false
    } catch {
      return false // The host reports its own failures.
    }
  }

  discard(): void {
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

  // The note's side

  acknowledge(ack: SaveAcknowledgement): void {
    this.ack = ack
  }

  /** For every new record of the note, and for another note. */
  noteChanged(next: Note): void {
    const before = this.note
    if (next.id !== before.id) this.switchNote(next)
    else if (next.content !== before.content) this.takeContent(next)
    this.note = next
    if (next.id !== before.id || next.title !== before.title) this.takeTitle(next.title)
  }

  private takeTitle(title: string): void {
    const { titleField } = this.options
    const isComposing = titleField.isComposing()
    if (shouldSyncTitleInput({ inputValue: titleField.read() ?? title, noteTitle: title, isComposing })) {
      titleField.write(title)
    }
    if (!isComposing) this.lastEmittedTitle = title
  }

  private switchNote(next: Note): void {
    this.flush()
    this.discard()
    const { editor } = this.options
    const { plugins, schema } = editor.state
    // A fresh state: undoing must not bring back the other note.
    const doc = withBlockIds(parseRichTextContent(next.content, schema))
    editor.view.updateState(EditorState.create({ doc, plugins }))
    this.options.onDocumentReplaced()
  }

  private takeContent(next: Note): void {
    const { editor } = this.options
    const { id: noteId, version: noteVersion, content: noteContent } = next
    // The host puts each emission into the note at once; by then the writer may be further on.
    if (noteContent === this.lastEmittedContent) return
    if (shouldPreserveLocalEditor({ noteChanged: false, noteId, noteVersion, noteContent, ack: this.ack })) {
      this.ack = null
      return
    }
    if (noteContent === documentText(editor.state.doc)) return

    // Replacing text under an input method loses what it holds; the writer's text stays, and stays pending.
    if (editor.view.composing) return
    this.pace.cancel()
    this.lastEmittedContent = null
    const document = parseRichTextContent(noteContent, editor.schema)
    if (document.eq(editor.state.doc)) return
    editor.view.dispatch(changeDocument(editor.state, document))
    this.options.onDocumentReplaced()
  }

  /** On the way out, what is typed goes first. */
  destroy(): void {
    this.flush()
    this.discard()
    this.pace.end()
  }
}
