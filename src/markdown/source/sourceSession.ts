import { Annotation, Transaction } from '@codemirror/state'
import type { Command, EditorView, ViewUpdate } from '@codemirror/view'
import type { Note } from '@/api/records'
import type { DocumentHeading, EditorHandle, EditorSnapshot, EditorUpdate, SharedText } from '@/editor/saveContract'
import { SaveScheduler } from '@/editor/saveScheduler'
import { TitleDraft, type TitleDraftField } from '@/editor/titleDraft'
import type { TextCounts } from '@/lib/countText'
import { mergeIncoming } from '@/lib/mergeIncoming'
import { normalizeLineEndings } from '@/lib/normalizeLineEndings'
import { createLocalTextSource, setTextSource, type TextSource } from './createView'
import { createEmittedTexts } from './emittedTexts'
import { openTextAnalyzer, type TextAnalyzer } from './textAnalyzer'

type BindSharedText = typeof import('./sharedText').bindSharedText

/** Current inputs and callbacks of the editor component. */
export interface SourceSessionHost {
  getNote(): Note
  titleField: TitleDraftField
  /** See `NoteEditorInputs.onUpdate`. */
  // biome-ignore lint/suspicious/noConfusingVoidType: a caller may return nothing
  onUpdate(update: EditorUpdate): void | Promise<void | boolean>
  onSaveDraft?(update: EditorUpdate): void
  onTextSettled(text: string): void
  onCounts(counts: TextCounts): void
  onHeadingsChange(headings: readonly DocumentHeading[]): void
  /** The undo history of the previous editor of the shared text. */
  getSharedHistory?(): unknown
  mayCollaborate?(): boolean
  /** Whether all saves have finished. */
  isIdle?(): boolean
  /** Called when the text is connected to or disconnected from a shared document. */
  onShared?(isShared: boolean): void
}

/** Save delay and analyzer, which differ for ordinary and large notes. */
export interface SessionOptions {
  saveDelay: number
  openAnalyzer(view: EditorView, host: SourceSessionHost): TextAnalyzer
}

const saveDelay = 500
const settleDelay = 200
/** Milliseconds after opening in which saving waits: collaborative editing may begin, and then saves the text. */
const joinTimeout = 2000
/** Marks changes from the stored note, which aren't saved again. */
const fromNote = Annotation.define<boolean>()
const defaultOptions: SessionOptions = { saveDelay, openAnalyzer: openTextAnalyzer }
let bindSharedText: BindSharedText | null = null

export function noteText(note: Note): string {
  const text = note.content ?? ''
  return normalizeLineEndings(text)
}

/** Synchronizes the text of an editor with the stored note. */
export class SourceSession implements Required<Omit<EditorHandle, 'acknowledgeSave' | 'isSavingText'>> {
  private readonly saveScheduler: SaveScheduler<ReturnType<SourceSessionHost['onUpdate']>>
  private settleTimer: ReturnType<typeof setTimeout> | undefined
  private readonly emittedTexts = createEmittedTexts()
  /** The last stored text that was applied to the editor. */
  private base: string
  private readonly title: TitleDraft
  private readonly analyzer: TextAnalyzer
  private readonly openedAt = Date.now()
  private source: Pick<TextSource, 'undo' | 'redo' | 'clearHistory'> = createLocalTextSource('')
  /** The shared document, if connected. It is saved by the server, not from here. */
  private shared: SharedText | null = null
  private isOpen = true

  constructor(
    private readonly view: EditorView,
    private readonly host: SourceSessionHost,
    options = defaultOptions,
  ) {
    const note = host.getNote()
    this.base = noteText(note)
    this.title = new TitleDraft(host.titleField, note.title)
    this.analyzer = options.openAnalyzer(view, host)
    this.analyzer.analyze(this.base)
    this.saveScheduler = new SaveScheduler({
      pause: options.saveDelay,
      dom: view.contentDOM,
      isComposing: () => view.composing,
      saveDraft: () => this.emitDraft(),
      save: () => this.emitText(),
    })
  }

  /** Saves remaining text and ends the session. */
  close(): void {
    this.flushSave()
    this.saveScheduler.destroy()
    clearTimeout(this.settleTimer)
    this.analyzer.close?.()
    this.isOpen = false
    this.shared?.onEditorClosed()
  }

  // ---- from the editor to the note ----

  textChanged({ transactions }: ViewUpdate): void {
    if (!this.isOpen) return
    this.analyzer.textChanged?.()
    clearTimeout(this.settleTimer)
    this.settleTimer = setTimeout(() => this.textSettled(), settleDelay)
    if (transactions.some((transaction) => transaction.docChanged && !transaction.annotation(fromNote))) {
      this.scheduleSave()
    }
  }

  private textSettled(): void {
    const { text } = this
    if (this.shared) this.analyzer.analyze(text)
    this.host.onTextSettled(text)
  }

  get text(): string {
    return this.view.state.doc.toString()
  }

  private scheduleSave(): void {
    if (this.shared) return
    const minDelay = this.host.mayCollaborate?.() ? this.openedAt + joinTimeout - Date.now() : 0
    this.saveScheduler.scheduleSave(minDelay)
  }

  private emitDraft(): void {
    const { text, title } = this
    const contentText = this.analyzer.plainText(text)
    this.host.onSaveDraft?.({ content: text, contentText, title: title.text, _noteId: this.host.getNote().id })
  }

  /** Saves the whole note, even if it is unchanged. */
  async saveNow(): Promise<boolean> {
    if (!this.shared) return (await this.saveScheduler.saveNow()) !== false
    this.saveScheduler.cancel()
    this.saveTitle()
    return this.shared.whenStored()
  }

  private emitText(): ReturnType<SourceSessionHost['onUpdate']> {
    const note = this.host.getNote()
    const text = this.text
    this.analyzer.analyze(text)
    const contentText = this.analyzer.plainText(text)
    this.emittedTexts.add(this.view.state.doc, note.version)
    return this.host.onUpdate({ content: text, contentText, ...this.title.takeUpdate(), _noteId: note.id })
  }

  /** Called when the title field loses the focus. */
  commitTitle(): void {
    this.saveTitle({ isLeft: true })
  }

  private saveTitle(options?: { isLeft: boolean }): void {
    const typed = this.title.takeChange(options)
    if (typed) void this.host.onUpdate({ ...typed, _noteId: this.host.getNote().id })
  }

  // ---- collaborative editing ----

  readonly undo: Command = (view) => this.source.undo(view)
  readonly redo: Command = (view) => this.source.redo(view)

  startCollaboration(shared: SharedText): boolean {
    if (!bindSharedText) {
      loadSharedText().catch((error) => console.warn('[markdown] shared text not loaded:', error))
      return false
    }
    // Joining would interrupt the composition of an input method.
    if (!this.isOpen || this.view.composing || this.host.isIdle?.() === false) return false
    this.saveScheduler.cancel()
    this.shared = shared
    const previousHistory = this.host.getSharedHistory?.()
    this.switchSource(bindSharedText(this.view, shared, this.base, this.emittedTexts.getLast(), previousHistory))
    this.analyzer.analyze(this.text)
    this.host.onShared?.(true)
    return true
  }

  endCollaboration(): void {
    if (!this.shared) return
    this.shared = null
    this.base = this.text
    this.switchSource(createLocalTextSource(this.base))
    this.host.onShared?.(false)
  }

  private switchSource(source: TextSource): void {
    this.source = source
    setTextSource(this.view, source)
    this.emittedTexts.clear()
  }

  // ---- from the note to the editor ----

  noteChanged(note: Note): void {
    this.title.applyNoteTitle(note.title)
    if (this.shared) return
    const content = noteText(note)
    // Also records the confirmation of the current text, to recognize it if it is restored later.
    const isEcho = this.emittedTexts.isEcho(content, note.version)
    if (content === this.base) return
    if (!isEcho) {
      const currentText = this.text
      const hasUnsaved = currentText !== this.base && currentText !== content
      const changes = mergeIncoming(this.base, currentText, content, this.emittedTexts.getLast())
      this.view.dispatch({ changes, annotations: [fromNote.of(true), Transaction.addToHistory.of(false)] })
      this.emittedTexts.clear()
      this.analyzer.analyze(this.text)
      if (hasUnsaved) this.scheduleSave()
    }
    this.base = content
  }

  // ---- what the pane calls ----

  flushSave(): void {
    if (!this.isOpen) return
    if (this.saveScheduler.isPending) void this.saveNow()
    else this.saveTitle()
  }

  discardPending(): void {
    this.saveScheduler.cancel()
    // The next received text is applied, even if it was saved here before. The undo history wouldn't match it.
    this.emittedTexts.clear()
    this.source.clearHistory(this.view)
  }

  getSnapshot(): EditorSnapshot | null {
    if (!this.isOpen) return null
    const content = this.text
    return { content, contentText: this.analyzer.plainText(content), title: this.title.text }
  }

  isReady(): boolean {
    return this.isOpen
  }

  appendMarkdown(markdown: string): boolean {
    if (!this.isOpen || this.view.state.readOnly) return false
    try {
      this.view.dispatch({ changes: { from: this.view.state.doc.length, insert: markdown } })
      return true
    } catch (error) {
      console.warn('[markdown] append failed:', error)
      return false
    }
  }
}

async function loadSharedText(): Promise<void> {
  bindSharedText = (await import('./sharedText')).bindSharedText
}
