import type { Editor } from '@tiptap/core'
import { EditorState } from '@tiptap/pm/state'
import type { Note } from '@/api/records'
import { withBlockIds } from './blockIds'
import { changeDocument } from './changeDocument'
import { documentText } from './documentText'
import { parseRichTextContent } from './parseRichTextContent'
import {
  type EditorSnapshot,
  type NoteEditorInputs,
  type SaveAcknowledgement,
  shouldPreserveLocalEditor,
} from './saveContract'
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
  /** The document's text, however the caller comes by it. */
  plainText(): string
  /** Another document is shown now than the writer's changes led to. */
  onDocumentReplaced(): void
}

/**
 * Keeps one editor and the note it is given in step. Whatever is typed leaves as an update, half a second after the last
 * key, and at the latest when the note does; whatever comes back is shown, unless it is the writer's own text on its way
 * round.
 */
export class NoteSync {
  /** Runs while the document holds something that was not handed over yet. */
  private timer: ReturnType<typeof setTimeout> | undefined
  private generation = 0
  private lastEmittedTitle: string
  private lastEmittedContent: string | null = null
  private ack: SaveAcknowledgement | null = null
  /** The note that the editor shows: a new one only once its text has been loaded. */
  private note: Note

  constructor(private readonly options: NoteSyncOptions) {
    this.note = options.note
    this.lastEmittedTitle = options.note.title
  }

  get noteId(): string {
    return this.note.id
  }

  // The writer's side

  documentChanged(): void {
    clearTimeout(this.timer)
    this.timer = setTimeout(() => {
      // An input method isn't done with the text yet, and may end without another change.
      if (this.options.editor.view.composing) this.documentChanged()
      else void this.emitContent()
    }, SAVE_DELAY)
  }

  private clearTimer(): void {
    clearTimeout(this.timer)
    this.timer = undefined
  }

  private emitContent(): ReturnType<NoteEditorInputs['onUpdate']> {
    this.clearTimer()
    const content = documentText(this.options.editor.state.doc)
    const title = this.titleToSave()
    this.lastEmittedTitle = title
    this.lastEmittedContent = content
    return this.options.emit({
      content,
      contentText: this.options.plainText(),
      title,
      _noteId: this.note.id,
      _saveGeneration: ++this.generation,
    })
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
      hasPendingContent: this.timer !== undefined,
      title,
      noteTitle: this.note.title,
      lastEmittedTitle: this.lastEmittedTitle,
      isTitleComposing: this.options.titleField.isComposing(),
    })
    if (kind === 'content') void this.emitContent()
    if (kind === 'title') this.emitTitle(title)
  }

  /** Emits everything, changed or not. Only `true` or nothing from the host means that it is saved. */
  async saveNow(): Promise<boolean> {
    try {
      return (await this.emitContent()) !== false
    } catch {
      return false // The host reports its own failures.
    }
  }

  discard(): void {
    this.clearTimer()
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
    this.clearTimer()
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
  }
}
