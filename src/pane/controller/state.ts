import type { Note } from '@/api/records'
import type { EditorHandle, EditorSnapshot, EditorUpdate } from '@/editor/saveContract'
import type { HalfWord } from '@/editor/titleDraft'
import { normalizeLineEndings } from '@/lib/normalizeLineEndings'
import { createRetryBackoff } from '@/lib/retryBackoff'
import { type DraftText, isTextKept, setMemoryOnly } from '@/offline'
import { type AppActions, type AppState, findPlace, mainPlace, type NotePlace, type SyncStatus } from '@/shell/store'
import { getEditorKind, getEditorModeForKind, paneKeyOf } from '../editorMode'
import { carryCaret } from './caret'

/*
 * What this page knows about a note that it shows, or has left with text on its way. It outlives the pane: a save may
 * be answered, or fail, long after the writer has moved on.
 */

export interface StoreAccess {
  getState(): AppState
  actions: AppActions
}

export interface NoteText {
  title: string
  content: string
  contentText: string
}

/** What somebody typed and the server has not confirmed. */
export interface UnsavedText extends NoteText {
  /** Only the title was typed. */
  isTitleAlone: boolean
  /** The offline queue has it, and sends it by itself. */
  isQueued: boolean
  /** The server's version that it was written against. */
  baseVersion: number
  contentFormat: Note['contentFormat']
}

/** The part of a note's text that a document shared with others plays. */
export interface CollaborationSession {
  /** Something typed here is not known to be on the server. */
  readonly isDirty: boolean
  /** And is about to get there. */
  readonly isOnItsWay: boolean
  /** All of it would outlive this page. */
  readonly isKept: boolean
  /** The document has met the server's. Until then, the server's version may be that of another text. */
  readonly isInStep: boolean
  /** Brings the note on screen up to the document. */
  takeText(): void
  /** The server has told of a newer version, whose text is here already. */
  takeVersion(listed: Partial<Note>): void
  /** The note takes over a text from the server. Without a line the document would never hear of it, and write over it. */
  makeWay(): void
  /** Without the live line, the words go by a request, and now. */
  sendWords(): Promise<void>
}

interface PaneFlags {
  isConverting: boolean
  /** A draft is compared with the server's copy, or the user is asked about it. */
  isCheckingDraft: boolean
  /**
   * Words of an earlier visit are about to come into a text that nobody has seen yet: it isn't drawn before. Whoever saw it
   * without them would click, and type, where they are to stand.
   */
  isHeldBack: boolean
  isTextUnkept: boolean
  isSaving: boolean
  /** Others may write in the text at the same moment. */
  isShared: boolean
  /** Words of an earlier visit wait on this device, and are about to be shown. */
  isReadingCopy: boolean
}

export const noFlags: PaneFlags = {
  isConverting: false,
  isCheckingDraft: false,
  isHeldBack: false,
  isTextUnkept: false,
  isSaving: false,
  isShared: false,
  isReadingCopy: false,
}

/** A text that lacks something is better than none. */
const patience = 2000

const sessions = new Map<string, NoteSession>()

export class NoteSession {
  unsaved: UnsavedText | null = null
  /** Counts what editors handed over. */
  turn = 0
  /** Saves that the server has not answered. */
  unanswered = 0
  failures = 0
  lastFailureToast: number | undefined
  retryTimer: ReturnType<typeof setTimeout> | undefined
  /** The server has a newer version, told while a save was under way. */
  hasHeldNotice = false
  isFetching = false
  /** The server has a newer version, which could not be read so far. */
  isBehind = false
  /** Questions after the server's version. */
  readonly looks = createRetryBackoff()
  flags = noFlags
  /** Of a title that was handed over while it was being typed, just when others came with the very same word. */
  halfWord: HalfWord | null = null
  /** Where it is there, a title that comes without a text is put here, and goes no further. */
  titles: EditorUpdate[] | null = null
  /** While it is there, the text goes by it alone: no draft, no queue, no save. */
  shared: CollaborationSession | null = null
  /** The note has just been opened, and none of its text has been on the screen. */
  private isUnseen = false
  private editorOf: (() => EditorHandle | null) | null = null
  private readonly listeners = new Set<() => void>()
  private readonly editListeners = new Set<() => void>()
  private readonly saves = new Set<Promise<unknown>>()

  constructor(
    private lastSeen: Note,
    readonly store: StoreAccess,
  ) {}

  get noteId(): string {
    return this.lastSeen.id
  }

  /** Notes change places while they are written in: it is looked up each time. */
  private get place(): NotePlace | undefined {
    return findPlace(this.store.getState(), this.noteId)
  }

  get isShown(): boolean {
    return this.place !== undefined
  }

  /** In the main editor, whose note other screens follow. */
  get isMain(): boolean {
    return this.place === mainPlace
  }

  /** The note on screen, or as this page last saw it. */
  get note(): Note {
    this.lastSeen = this.place?.read(this.store.getState()) ?? this.lastSeen
    return this.lastSeen
  }

  /** Never touches another note on screen. */
  put(note: Note): void {
    const { place } = this
    const writeOn = place && paneKeyOf(note) !== paneKeyOf(this.note) ? carryCaret(this) : undefined
    this.lastSeen = note
    place?.put(this.store.actions, note)
    writeOn?.()
  }

  /** The pane is there; the function returned takes it away. */
  attach(editorOf: () => EditorHandle | null): () => void {
    sessions.set(this.noteId, this)
    this.editorOf = editorOf
    this.isUnseen = true
    this.watchFirstSight()
    const timer = setTimeout(() => this.show(), patience)
    return () => {
      clearTimeout(timer)
      if (this.editorOf !== editorOf) return
      this.editorOf = null
      this.setFlags({ isConverting: false, isCheckingDraft: false })
      this.retire()
    }
  }

  get isAttached(): boolean {
    return this.editorOf !== null
  }

  get editor(): EditorHandle | null {
    return this.isShown ? (this.editorOf?.() ?? null) : null
  }

  setFlags(flags: Partial<Omit<PaneFlags, 'isHeldBack'>>): void {
    const next = { ...this.flags, ...flags }
    next.isHeldBack = this.isUnseen && (next.isCheckingDraft || next.isReadingCopy)
    if (Object.entries(next).every(([name, value]) => this.flags[name as keyof PaneFlags] === value)) return
    this.flags = next
    setMemoryOnly(this.noteId, next.isTextUnkept)
    for (const listener of this.listeners) listener()
  }

  private watchFirstSight(): void {
    requestAnimationFrame(() => {
      if (this.flags.isHeldBack) this.watchFirstSight()
      else this.isUnseen = false
    })
  }

  /** As it is by now. */
  show(): void {
    this.isUnseen = false
    this.setFlags({})
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener)
    return () => {
      this.listeners.delete(listener)
    }
  }

  /** Calls the listener with each change made on this page. */
  readonly onEdit = (listener: () => void): (() => void) => {
    this.editListeners.add(listener)
    return () => {
      this.editListeners.delete(listener)
    }
  }

  edited(): void {
    for (const listener of this.editListeners) listener()
  }

  // ---- saves under way ----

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
      this.retire()
    }
  }

  private retire(): void {
    const isDone = !this.isAttached && !this.isSaving && (!this.unsaved || this.unsaved.isQueued)
    if (isDone && sessions.get(this.noteId) === this) sessions.delete(this.noteId)
  }
}

/** The note's session, or a new one. */
export function openSession(note: Note, store: StoreAccess): NoteSession {
  const known = sessions.get(note.id)
  if (known?.store.actions === store.actions) return known
  const session = new NoteSession(note, store)
  sessions.set(note.id, session)
  return session
}

/** Late words of an editor that is gone belong to the session that its note has by now. */
export const currentSession = (session: NoteSession) => sessions.get(session.noteId) ?? session

export const allSessions = () => [...sessions.values()]

/** The status belongs to the page: while anything is on its way, or waits in the other pane, it says so. */
export function reportSyncStatus(session: NoteSession, status: SyncStatus): void {
  const { store } = session
  const others = allSessions().filter((other) => other !== session)
  const waiting = others.find((other) => other.isAttached && other.unsaved)?.unsaved
  // Two saves may end in the same moment: an answer that has come counts, also while it is being taken in.
  const isBusy = others.some((other) => other.unanswered > 0)
  if (!isBusy) {
    store.actions.setSyncStatus(status === 'saved' && waiting ? (waiting.isQueued ? 'queued' : 'error') : status)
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
 * What a flushed editor holds beyond the note: a title that an input method isn't done with, text on its way to the server
 * by blocks. Rich text can't be compared, since editors write the same document in more than one way: its editor says so.
 */
export function readUncommittedText(session: NoteSession): (NoteText & { isTitleAlone?: true }) | null {
  const { note } = session
  const snapshot = readSnapshot(session)
  if (!snapshot) return null
  const { title = note.title, content, contentText = '' } = snapshot
  if (session.shared) return title === note.title ? null : { ...note, title, isTitleAlone: true }
  if (title === note.title && isTextOfNote(session, content)) return null
  return { title, content, contentText }
}

/** Of a flushed editor, too. */
export function isTextOfNote({ note, editor }: NoteSession, content: string | undefined): boolean {
  return getEditorKind(note) === 'markdown' ? content === normalizeLineEndings(note.content) : !editor?.holdsText?.()
}

/** Neither on the server nor on this device. */
export function isMemoryOnly(noteId: string, text: (NoteText & Partial<UnsavedText>) | null): boolean {
  if (!text || text.isQueued) return false
  const { title, content, isTitleAlone } = text
  return !isTextKept(noteId, isTitleAlone ? { title } : { title, content })
}
