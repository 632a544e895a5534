import {
  type RefObject,
  useCallback,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import { api } from '@/api'
import { realtimeClient } from '@/api/realtime'
import { isWritableNote, type Note, type NoteTag } from '@/api/records'
import { useUserPreferences } from '@/auth/UserPreferencesProvider'
import { detectFormat } from '@/content/formats'
import type { EditorHandle, EditorUpdate } from '@/editor/saveContract'
import { t } from '@/i18n'
import { on, type SornaEvent, type SornaEvents } from '@/lib/events'
import { useOpenNote } from '@/notes/commands/openNote'
import { CONFLICT_AUTO_RESOLVED_EVENT, type ConflictResolvedDetail } from '@/offline'
import { useAppActions, useAppSnapshot, useAppValue } from '@/shell/store'
import { getEditorKind } from '../editorMode'
import { convertNote, type TargetFormat } from './convert'
import { handOver, keepTypedTitle, settle, watchPageLeave } from './leave'
import { syncManually } from './manualSync'
import {
  checkVersion,
  followQueue,
  resumeNotice,
  showListedNote,
  takeFields,
  takeListedNote,
  takeResolvedConflict,
} from './remote'
import { offerDraft, showWaitingText } from './restore'
import { saveAgain, saveUpdate } from './save'
import { allSessions, type NoteSession, openSession, type PaneFlags, type StoreAccess } from './state'

/**
 * The note pane as its screen sees it. One controller serves one note in one editor kind for its whole life: the host
 * replaces the pane, with all its state, when either changes.
 *
 * Mount the editor with `ref={editorRef}`, `note`, `editable={isEditable}`, `onUpdate={handleUpdate}`,
 * `onTitlePause={onTitlePause}`, `onTagsChange={onTagsChange}` and, for rich text, `onOpenNote={openNote}`.
 */
export interface NoteController {
  /** null: the pane is empty. */
  note: Note | null
  editorRef: RefObject<EditorHandle | null>
  /** What the editor gets as `editable`. A note about to be replaced keeps its tools, but takes no input: see NoteScreen. */
  isEditable: boolean
  /** Locked, opened locked, in the trash, or about to be replaced by another note. */
  isReadOnly: boolean
  /** The user may change this note's text. */
  isWritable: boolean
  /** Opened locked because the user wants every note to be; see `unlockHere`. */
  isOpenLocked: boolean
  /** Stored as HTML: shown, but not written in. */
  isHtml: boolean
  /** The note changes its format: draw "editor.modeSwitch.switchingLabel" over the editor. */
  isConverting: boolean
  /** What was typed is neither on the server nor stored on this device: say so, with "fixed.pane.textNotKept". */
  isTextUnkept: boolean

  handleUpdate(update: EditorUpdate): Promise<boolean>
  onTitlePause(): void
  onTagsChange(tags: NoteTag[]): void
  openNote(noteId: string): void

  manualSync(): Promise<void>
  convertFormat(targetFormat: 'markdown' | 'tiptap-json'): Promise<void>

  /** Hands over what the editor still holds. Every road away from the note begins here or with `sorna:before-note-switch`. */
  leave(): void
  /** `leave`, then waits for the note's running saves. Before the request that locks the note or moves it to the trash. */
  settle(): Promise<void>
  /** Ends the lock that `lockOnOpen` put on the note, for as long as this pane shows it. */
  unlockHere(): void
  /** Puts changed fields (a flag, the notebook, tags) into the open note. Never text: that may be typed on. */
  applyFields(fields: Partial<Omit<Note, 'id' | 'title' | 'content' | 'contentText' | 'version'>>): void
}

export function useNoteController(): NoteController {
  const note = useAppValue((state) => state.activeNote)
  const isLoading = useAppValue((state) => state.noteLoadingState.pendingNoteId !== null)
  const getState = useAppSnapshot()
  const actions = useAppActions()
  const { lockOnOpen } = useUserPreferences().prefs
  const editorRef = useRef<EditorHandle | null>(null)
  const [store] = useState<StoreAccess>(() => ({ getState, actions }))
  const [session] = useState(() => note && openSession(note, store))
  const [isOpenLocked, setOpenLocked] = useState(lockOnOpen && session !== null)
  const flags = useSyncExternalStore(session?.subscribe ?? subscribeToNothing, () => session?.flags ?? noFlags)
  const [isHtml] = useState(() => note !== null && isHtmlNote(note))

  const isLocked = !!note?.isLocked || isOpenLocked
  const isReadOnly = isLocked || !!note?.isTrashed || isLoading
  const isWritable = note !== null && isWritableNote(note)
  const mayWrite = isWritable && !isLocked && !note.isTrashed && !isHtml

  useLayoutEffect(() => {
    if (!session) return
    watchPageLeave()
    const detach = session.attach(() => editorRef.current)
    showWaitingText(session)
    return detach
  }, [session])
  const mayAsk = mayWrite && !isLoading
  useEffect(() => (session && mayAsk ? offerDraft(session) : undefined), [session, mayAsk])
  useEffect(() => followServer(store, session), [store, session])
  useSyncStatus(session)

  const open = useOpenNote()
  const openNote = useCallback(
    (noteId: string) => open(noteId, { summary: { title: t('editor.noteLoading') } }),
    [open],
  )
  const convertFormat = async (target: TargetFormat) => {
    if (session) await convertNote(session, target, isLocked)
  }
  usePageEvent('sorna:request-note-format-conversion', (request) => {
    if (request?.targetFormat && request.noteId === session?.noteId) void convertFormat(request.targetFormat)
  })
  usePageEvent('sorna:open-note-link', (request) => request?.noteId && openNote(request.noteId))
  usePageEvent('sorna:note-changed', (change) => {
    if (!session || change?.id !== session.noteId) return
    const { id: _, title: __, ...fields } = change
    takeFields(session, fields)
  })
  usePageEvent('sorna:before-note-switch', () => session && handOver(session))
  usePageEvent(CONFLICT_AUTO_RESOLVED_EVENT, (detail) => {
    if (session && detail) takeResolvedConflict(session, detail as ConflictResolvedDetail)
  })

  const operations = useMemo(
    () => ({
      handleUpdate: async (update: EditorUpdate) => session !== null && saveUpdate(session, update),
      onTitlePause: () => session && keepTypedTitle(session),
      onTagsChange(tags: NoteTag[]) {
        if (session) takeFields(session, { tags })
        api.getTags().then(actions.setTags, (error) => console.error('Failed to refresh tags:', error))
      },
      manualSync: async () => {
        if (session) await syncManually(session)
      },
      leave: () => session && handOver(session),
      settle: async () => {
        if (session) await settle(session)
      },
      unlockHere: () => setOpenLocked(false),
      applyFields: (fields: Partial<Note>) => session && takeFields(session, fields),
    }),
    [session, actions],
  )
  return {
    ...operations,
    ...{ note, editorRef, openNote, isReadOnly, isWritable, isOpenLocked, isHtml },
    convertFormat,
    isEditable: mayWrite && !flags.isConverting && !flags.isCheckingDraft,
    isConverting: flags.isConverting,
    isTextUnkept: flags.isTextUnkept,
  }
}

const noFlags: PaneFlags = { isConverting: false, isCheckingDraft: false, isTextUnkept: false }
const subscribeToNothing = () => () => {}

/** Its formatting would not survive the rich-text editor. */
function isHtmlNote(note: Note): boolean {
  const kind = getEditorKind(note)
  return kind === 'html-preview' || (kind === 'tiptap' && detectFormat(note.content) === 'html')
}

/** What happens on the server, and to the line between it and this page. */
function followServer(store: StoreAccess, session: NoteSession | null): () => void {
  const meetServer = (reason: string) => {
    for (const waiting of allSessions()) void saveAgain(waiting)
    if (session) void checkVersion(session, reason)
  }
  const isOnline = () => meetServer('online')
  const isVisible = () => document.visibilityState === 'visible' && meetServer('visible')
  if (realtimeClient.isOpen()) meetServer('ws-open')
  const stops = [
    realtimeClient.on('open', () => meetServer('ws-open')),
    realtimeClient.on('note:list-updated', ({ note }) => {
      if (!note?.id) return
      showListedNote(store, note)
      if (session) takeListedNote(session, note)
    }),
    ...(session ? [followQueue(session)] : []),
  ]
  window.addEventListener('online', isOnline)
  document.addEventListener('visibilitychange', isVisible)
  return () => {
    for (const stop of stops) stop()
    window.removeEventListener('online', isOnline)
    document.removeEventListener('visibilitychange', isVisible)
  }
}

const SAVED_SHOWN_FOR = 2000

/** "Saved" fades, and what was told during a save is looked at after it. */
function useSyncStatus(session: NoteSession | null): void {
  const status = useAppValue((state) => state.syncStatus)
  const lastSynced = useAppValue((state) => state.lastSyncedAt)
  const actions = useAppActions()
  // biome-ignore lint/correctness/useExhaustiveDependencies: every further save shows "saved" anew
  useEffect(() => {
    if (status !== 'saving' && session) resumeNotice(session)
    if (status !== 'saved') return
    const timer = setTimeout(() => actions.setSyncStatus('idle'), SAVED_SHOWN_FOR)
    return () => clearTimeout(timer)
  }, [status, lastSynced, session, actions])
}

function usePageEvent<Name extends SornaEvent>(
  name: Name,
  respond: (detail: SornaEvents[Name] | undefined) => unknown,
): void {
  const latest = useEffectEvent(respond)
  useEffect(() => on(name, (detail) => latest(detail)), [name])
}
