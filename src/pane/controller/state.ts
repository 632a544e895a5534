import type { Note } from '@/api/records'
import type { EditorHandle, EditorSnapshot, EditorUpdate } from '@/editor/saveContract'
import type { UnfinishedWord } from '@/editor/titleDraft'
import { normalizeLineEndings } from '@/lib/normalizeLineEndings'
import { createRetryBackoff } from '@/lib/retryBackoff'
import { type DraftText, isTextStored, setMemoryOnly } from '@/offline/openNote'
import { type AppActions, type AppState, findPane, mainPane, type NotePane, type SyncStatus } from '@/shell/store'
import { getEditorKind, getEditorModeForKind, paneKeyOf } from '../editorMode'
import { captureCaret } from './caret'

/* A note's state while it is open or being saved. Outlives the pane, since a save may finish long after it closed. */

export interface StoreAccess {
  getState(): AppState
  actions: AppActions
}

export interface NoteText {
  title: string
  content: string
  contentText: string
}

/** Typed text that the server has not confirmed. */
export interface UnsavedText extends NoteText {
  /** Only the title was changed. */
  isTitleAlone: boolean
  isQueued: boolean
  baseVersion: number
  contentFormat: Note['contentFormat']
}

/** The shared real-time document of a note, as its session sees it. */
export interface CollaborationSession {
  /** Some typed text isn't confirmed by the server. */
  readonly isDirty: boolean
  /** Unconfirmed text is being sent. */
  readonly isSending: boolean
  /** All text is stored and would survive closing the page. */
  readonly isStored: boolean
  /** The document is synced with the server. Until then, the server's version may belong to a different text. */
  readonly isSynced: boolean
  copyTextToNote(): void
  /** Applies a newer version number from the server; the document already has its text. */
  applyVersion(listed: Partial<Note>): void
  /** Call before showing the server's text. Offline, leaves the document, which would overwrite that text. */
  prepareForServerText(): void
  /** Sends unsent text by a request if there is no realtime connection. */
  sendUnsentText(): Promise<void>
}

interface PaneFlags {
  isConverting: boolean
  /** A draft is being compared with the server's copy, or the user is being asked about it. */
  isCheckingDraft: boolean
  /** Hides a just opened note while unsent text is merged into it: clicks would land at positions about to shift. */
  isHeldBack: boolean
  hasUnstoredText: boolean
  isSaving: boolean
  /** The text is edited in a shared real-time document. */
  isCollaborative: boolean
  /** Unsent text of an earlier visit is being loaded from this device. */
  isReadingCopy: boolean
}

export const noFlags: PaneFlags = {
  isConverting: false,
  isCheckingDraft: false,
  isHeldBack: false,
  hasUnstoredText: false,
  isSaving: false,
  isCollaborative: false,
  isReadingCopy: false,
}

/** Maximum time in ms to hide a note while unsent text is merged. */
const maxHiddenTime = 2000

const sessions = new Map<string, NoteSession>()

export class NoteSession {
  unsaved: UnsavedText | null = null
  /** Increases with each update from an editor. */
  updateCount = 0
  /** Number of save requests without a response. */
  pendingRequests = 0
  failures = 0
  lastFailureToast: number | undefined
  retryTimer: ReturnType<typeof setTimeout> | undefined
  /** A newer version was announced during a save. */
  hasDeferredVersion = false
  isFetching = false
  /** The server has a newer version that could not be loaded yet. */
  isBehind = false
  readonly versionRetries = createRetryBackoff()
  flags = noFlags
  /** An unfinished word in a submitted title that another user has added to the title, too. */
  unfinishedWord: UnfinishedWord | null = null
  /** If set, collects updates that contain only a title instead of saving them. */
  deferredTitles: EditorUpdate[] | null = null
  /** If set, text is sent only through the shared document: no drafts, queue or saves. */
  collaboration: CollaborationSession | null = null
  /** The note was just opened and its text has not been visible yet. */
  private isNotYetVisible = false
  private getEditor: (() => EditorHandle | null) | null = null
  private readonly listeners = new Set<() => void>()
  private readonly editListeners = new Set<() => void>()
  private readonly saves = new Set<Promise<unknown>>()

  constructor(
    private lastNote: Note,
    readonly store: StoreAccess,
  ) {}

  get noteId(): string {
    return this.lastNote.id
  }

  /** Looked up each time, since a note can move between panes while it is edited. */
  private get place(): NotePane | undefined {
    return findPane(this.store.getState(), this.noteId)
  }

  get isShown(): boolean {
    return this.place !== undefined
  }

  /** The note is in the main editor. */
  get isMain(): boolean {
    return this.place === mainPane
  }

  get note(): Note {
    this.lastNote = this.place?.getNote(this.store.getState()) ?? this.lastNote
    return this.lastNote
  }

  /** Updates the note in its pane, if it is open. Never changes other notes. */
  setNote(note: Note): void {
    const { place } = this
    const startBuffering = place && paneKeyOf(note) !== paneKeyOf(this.note) ? captureCaret(this) : undefined
    this.lastNote = note
    place?.setNote(this.store.actions, note)
    startBuffering?.()
  }

  /** Call when the pane is mounted. Returns a function to call when it is unmounted. */
  attach(getEditor: () => EditorHandle | null): () => void {
    sessions.set(this.noteId, this)
    this.getEditor = getEditor
    this.isNotYetVisible = true
    this.watchFirstPaint()
    const timer = setTimeout(() => this.revealText(), maxHiddenTime)
    return () => {
      clearTimeout(timer)
      if (this.getEditor !== getEditor) return
      this.getEditor = null
      this.setFlags({ isConverting: false, isCheckingDraft: false })
      this.removeIfDone()
    }
  }

  get isAttached(): boolean {
    return this.getEditor !== null
  }

  get editor(): EditorHandle | null {
    return this.isShown ? (this.getEditor?.() ?? null) : null
  }

  setFlags(flags: Partial<Omit<PaneFlags, 'isHeldBack'>>): void {
    const next = { ...this.flags, ...flags }
    next.isHeldBack = this.isNotYetVisible && (next.isCheckingDraft || next.isReadingCopy)
    if (Object.entries(next).every(([name, value]) => this.flags[name as keyof PaneFlags] === value)) return
    this.flags = next
    setMemoryOnly(this.noteId, next.hasUnstoredText)
    for (const listener of this.listeners) listener()
  }

  private watchFirstPaint(): void {
    requestAnimationFrame(() => {
      if (this.flags.isHeldBack) this.watchFirstPaint()
      else this.isNotYetVisible = false
    })
  }

  /** Shows the text even if unsent text isn't merged yet. */
  revealText(): void {
    this.isNotYetVisible = false
    this.setFlags({})
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener)
    return () => {
      this.listeners.delete(listener)
    }
  }

  /** Calls the listener after each change made on this page. */
  readonly onEdit = (listener: () => void): (() => void) => {
    this.editListeners.add(listener)
    return () => {
      this.editListeners.delete(listener)
    }
  }

  notifyEdited(): void {
    for (const listener of this.editListeners) listener()
  }

  get isSaving(): boolean {
    return this.saves.size > 0
  }

  async track<T>(save: Promise<T>): Promise<T> {
    sessions.set(this.noteId, this)
    this.saves.add(save)
    this.setFlags({ isSaving: true })
    try {
      return await save
    } finally {
      this.saves.delete(save)
      this.setFlags({ isSaving: this.isSaving })
      this.removeIfDone()
    }
  }

  private removeIfDone(): void {
    const isDone = !this.isAttached && !this.isSaving && (!this.unsaved || this.unsaved.isQueued)
    if (isDone && sessions.get(this.noteId) === this) sessions.delete(this.noteId)
  }
}

export function openSession(note: Note, store: StoreAccess): NoteSession {
  const existing = sessions.get(note.id)
  if (existing?.store.actions === store.actions) return existing
  const session = new NoteSession(note, store)
  sessions.set(note.id, session)
  return session
}

/** The note's current session: an unmounted editor may still submit text to an old one. */
export const currentSession = (session: NoteSession) => sessions.get(session.noteId) ?? session

export const allSessions = () => [...sessions.values()]

/** Sets the sync status of the page, which also covers saves and unsaved text in the other pane. */
export function reportSyncStatus(session: NoteSession, status: SyncStatus): void {
  const { store } = session
  const others = allSessions().filter((other) => other !== session)
  const unsaved = others.find((other) => other.isAttached && other.unsaved)?.unsaved
  // Checks for missing responses, not `isSaving`: two saves may finish at the same time.
  const isBusy = others.some((other) => other.pendingRequests > 0)
  if (!isBusy) {
    store.actions.setSyncStatus(status === 'saved' && unsaved ? (unsaved.isQueued ? 'queued' : 'error') : status)
  }
  if (status === 'saved') store.actions.setLastSynced(new Date().toISOString())
}

export function draftOf(note: Note, { title, content, contentText }: NoteText): DraftText {
  const editorMode = getEditorModeForKind(getEditorKind(note))
  const baseVersion = note.version
  return { noteId: note.id, editorMode, title, content, contentText, baseVersion, savedAt: Date.now() }
}

export function readSnapshot(session: NoteSession): EditorSnapshot | null {
  try {
    const snapshot = session.editor?.getSnapshot()
    return typeof snapshot?.content === 'string' ? snapshot : null
  } catch {
    return null
  }
}

/**
 * Returns text that the editor still holds after a flush, such as a title during IME composition or Markdown being
 * saved by blocks. Rich text can't be compared, since the same document has several serializations, so its editor is
 * asked.
 */
export function readUncommittedText(session: NoteSession): (NoteText & { isTitleAlone?: true }) | null {
  const { note } = session
  const snapshot = readSnapshot(session)
  if (!snapshot) return null
  const { title = note.title, content, contentText = '' } = snapshot
  if (session.collaboration) return title === note.title ? null : { ...note, title, isTitleAlone: true }
  if (title === note.title && isTextOfNote(session, content)) return null
  return { title, content, contentText }
}

/** Whether the editor's text equals the note's. Call after flushing the editor. */
export function isTextOfNote({ note, editor }: NoteSession, content: string | undefined): boolean {
  return getEditorKind(note) === 'markdown' ? content === normalizeLineEndings(note.content) : !editor?.isSavingText?.()
}

/** The text is stored neither on the server nor on this device. */
export function isMemoryOnly(noteId: string, text: (NoteText & Partial<UnsavedText>) | null): boolean {
  if (!text || text.isQueued) return false
  const { title, content, isTitleAlone } = text
  return !isTextStored(noteId, isTitleAlone ? { title } : { title, content })
}
