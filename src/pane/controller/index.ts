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
import type { EditorHandle, EditorUpdate } from '@/editor/saveContract'
import { t } from '@/i18n'
import { on, type SornaEvent, type SornaEvents } from '@/lib/events'
import { useOpenNote } from '@/notes/commands/openNote'
import { isNewNote } from '@/notes/newNote'
import { type ConflictResolvedDetail, onConversion } from '@/offline/openNote'
import { showConfirmDialog } from '@/shell/feedback'
import {
  dispatchEditorSplitMirrorUpdate,
  type MirrorUpdate,
  mainPane,
  type NotePane,
  useAppActions,
  useAppSnapshot,
  useAppValue,
} from '@/shell/store'
import { isHtmlNote } from '../editorMode'
import { convertNote, type TargetFormat } from './convert'
import { flushSession, keepTypedTitle, settle, watchPageLeave } from './leave'
import { syncAll } from './manualSync'
import {
  applyDeferredVersion,
  applyListedNote,
  checkVersion,
  showResolvedConflict,
  stopVersionRetries,
  updateFields,
  updateLists,
  watchQueue,
} from './remote'
import { offerDraft, showUnsentText } from './restore'
import { saveAllToServer, showReplacedText } from './rewrite'
import { rebaseOntoNewFormat, saveAgain, saveUpdate } from './save'
import { allSessions, type NoteSession, noFlags, openSession, readSnapshot, type StoreAccess } from './state'
import { followTags } from './tags'
import { useYjsProvider } from './useYjsProvider'

export { settleAll } from './leave'

/**
 * The state and actions of a note pane. A controller serves one note in one editor kind: the host remounts the pane
 * when either changes. A `NotePane` reads the note from the store and writes it back. Each note has a single session,
 * whichever pane shows it, so unsaved text stays with the note when it moves to another pane.
 *
 * Mount the editor with `ref={editorRef}`, `note`, `editable={isEditable}`, `onUpdate={handleUpdate}`,
 * `onTitleTyping={onTitleTyping}`, `onTagsChange={onTagsChange}` and, for rich text, `onOpenNote={openNote}`.
 */
export interface NoteController {
  /** null: the pane is empty. */
  note: Note | null
  editorRef: RefObject<EditorHandle | null>
  /** The editor's `editable`. While another note is loading, the tools stay but input is blocked: see NoteScreen. */
  isEditable: boolean
  /** Locked, opened locked, in the trash, or about to be replaced by another note. */
  isReadOnly: boolean
  /** The user may change this note's text. */
  isWritable: boolean
  /** Opened locked because the user wants every note to be; see `unlockHere`. */
  isOpenLocked: boolean
  /** Stored as HTML, until the first edit. */
  isHtml: boolean
  /** Shown as read-only HTML. */
  isHtmlView: boolean
  /** The note is being converted: show "editor.modeSwitch.switchingLabel" over the editor. */
  isConverting: boolean
  /** Hides the text until unsent changes of an earlier visit are merged into it. */
  isHeldBack: boolean
  /** Typed text is stored neither on the server nor on this device: show "pane.textNotKept". */
  hasUnstoredText: boolean
  isSaving: boolean
  /** The note may be connected to a shared real-time document. */
  mayCollaborate: boolean
  /** The text is edited in a shared real-time document. */
  isCollaborative: boolean

  handleUpdate(update: EditorUpdate): Promise<boolean>
  /** Calls the listener after each change made in this pane. Returns a function to unsubscribe. */
  onEdit(listener: () => void): (() => void) | undefined
  onTitleTyping(): void
  onTagsChange(tags: readonly NoteTag[]): void
  openNote(noteId: string): void
  /** The editor's `onLocalUpdate`, for Markdown: its text reaches the store only after a save. */
  mirrorUpdate(update: MirrorUpdate): void
  /** Switches between the HTML view and the rich-text editor. Asks for confirmation before editing. */
  toggleHtmlView(): Promise<void>

  manualSync(): Promise<void>
  convertFormat(targetFormat: 'markdown' | 'tiptap-json'): Promise<void>

  /** Saves pending editor text. Call this or announce `sorna:before-note-switch` before leaving the note. */
  leave(): void
  /** Calls `leave` and waits for running saves. Call before locking the note or moving it to the trash. */
  flushEdits(): Promise<void>
  /** Saves everything typed to the server. If it rejects, don't replace the note's text. */
  saveAllToServer(): Promise<void>
  /** Shows text that was replaced on the server, after `saveAllToServer`. `reason` is passed to the notebook tree. */
  showReplacedText(note: Note, reason: string): void
  /** Unlocks a note locked by `lockOnOpen`, as long as this pane shows it. */
  unlockHere(): void
  /** Updates fields of the open note, such as flags, notebook or tags. Never text: the user may be typing. */
  applyFields(fields: Partial<Omit<Note, 'id' | 'title' | 'content' | 'contentText' | 'version'>>): void
}

/** Delay in ms before changed permissions are applied: they may close the note while the user is typing a word. */
const rightsCheckDelay = 1000
const savedStatusDuration = 2000

export function useNoteController(place: NotePane = mainPane): NoteController {
  const isMain = place === mainPane
  const note = useAppValue(place.getNote)
  const isLoading = useAppValue((state) => isMain && state.noteLoadingState.pendingNoteId !== null)
  const getState = useAppSnapshot()
  const actions = useAppActions()
  const { lockOnOpen } = useUserPreferences().prefs
  const editorRef = useRef<EditorHandle | null>(null)
  const [store] = useState<StoreAccess>(() => ({ getState, actions }))
  const [session] = useState(() => note && openSession(note, store))
  const [isOpenLocked, setOpenLocked] = useState(lockOnOpen && session !== null && !isNewNote(session.noteId))
  const flags = useSyncExternalStore(session?.subscribe ?? subscribeToNothing, () => session?.flags ?? noFlags)
  const isHtml = useMemo(() => note !== null && isHtmlNote(note), [note])
  const [prefersHtml, setPrefersHtml] = useState(true)
  const isHtmlView = isHtml && prefersHtml

  const isLocked = !!note?.isLocked || isOpenLocked
  const isReadOnly = isLocked || !!note?.isTrashed || isLoading
  const isWritable = note !== null && isWritableNote(note)
  const canType = isWritable && !isLocked && !note.isTrashed && !isHtmlView

  useLayoutEffect(() => {
    if (!session) return
    watchPageLeave()
    const detach = session.attach(() => editorRef.current)
    const leave = onConversion(session.noteId, (server) => rebaseOntoNewFormat(session, server))
    showUnsentText(session)
    return () => {
      leave()
      detach()
    }
  }, [session])

  const canOfferDraft = canType && !isLoading
  useLayoutEffect(() => (session && canOfferDraft ? offerDraft(session) : undefined), [session, canOfferDraft])
  useEffect(() => followServer(store, session), [store, session])
  useSyncStatus(session)
  const mayCollaborate = note?.contentFormat === 'markdown' && !isLocked && !note.isTrashed
  useYjsProvider(session, mayCollaborate, isWritable)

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
  usePageEvent('sorna:open-note-link', (request) => isMain && request?.noteId && openNote(request.noteId))
  usePageEvent('sorna:note-changed', (change) => {
    if (!session || change?.id !== session.noteId) return
    const { id: _, title, ...fields } = change
    updateFields(session, fields)
    // A title changed in a list or the tree also applies to unsaved text.
    if (title !== undefined && session.unsaved) session.unsaved = { ...session.unsaved, title }
  })
  usePageEvent('sorna:before-note-switch', () => session && flushSession(session))
  usePageEvent('sorna:prepare-editor-split-close', (split) => {
    if (session && (split?.noteId ?? session.noteId) === session.noteId) flushSession(session)
  })
  usePageEvent('sorna:request-editor-split-mirror', (request) => {
    if (session?.isMain && request?.noteId === session.noteId) sendTextToMirror(session)
  })
  usePageEvent('sorna:note-conflict-auto-resolved', (detail) => {
    if (session && detail) showResolvedConflict(session, detail as ConflictResolvedDetail)
  })

  const toggleHtmlView = async () => {
    if (!session) return
    if (isHtmlView) {
      const isConfirmed = await showConfirmDialog({
        title: t('editor.htmlPreview.editWarningTitle'),
        description: t('editor.htmlPreview.editWarningMessage'),
        confirmText: t('editor.htmlPreview.editWarningConfirm'),
        cancelText: t('editor.htmlPreview.editWarningCancel'),
      })
      if (isConfirmed) setPrefersHtml(false)
      return
    }
    flushSession(session)
    setPrefersHtml(true)
  }

  const operations = useMemo(
    () => ({
      handleUpdate: async (update: EditorUpdate) => {
        session?.notifyEdited()
        if (session?.deferredTitles && update.content === undefined) return session.deferredTitles.push(update) > 0
        return session !== null && saveUpdate(session, update)
      },
      onEdit: (listener: () => void) => session?.onEdit(listener),
      onTitleTyping: () => session && keepTypedTitle(session),
      onTagsChange: (tags: NoteTag[]) => {
        if (session) updateFields(session, { tags })
        api.getTags().then(actions.setTags, (error) => console.error('[pane] tags could not be read again:', error))
      },
      mirrorUpdate: (update: MirrorUpdate) => {
        if (session && getState().editorSplit?.noteId === session.noteId && update._noteId === session.noteId) {
          dispatchEditorSplitMirrorUpdate(session.noteId, update)
        }
      },
      manualSync: syncAll,
      leave: () => session && flushSession(session),
      flushEdits: async () => {
        if (session) await settle(session)
      },
      saveAllToServer: async () => {
        if (session) await saveAllToServer(session)
      },
      showReplacedText: (note: Note, reason: string) => session && showReplacedText(session, note, reason),
      unlockHere: () => setOpenLocked(false),
      applyFields: (fields: Partial<Note>) => session && updateFields(session, fields),
    }),
    [session, actions, getState],
  )

  return {
    ...operations,
    note,
    editorRef,
    openNote,
    isReadOnly,
    isWritable,
    isOpenLocked,
    isHtml,
    isHtmlView,
    convertFormat,
    toggleHtmlView,
    isEditable: canType && !flags.isConverting && !flags.isCheckingDraft && !flags.isReadingCopy,
    isHeldBack: flags.isHeldBack,
    mayCollaborate,
    isCollaborative: flags.isCollaborative,
    isConverting: flags.isConverting,
    hasUnstoredText: flags.hasUnstoredText,
    isSaving: flags.isSaving,
  }
}

const subscribeToNothing = () => () => {}

function sendTextToMirror(session: NoteSession): void {
  const { note, noteId } = session
  const { title = note.title, content, contentText } = readSnapshot(session) ?? note
  dispatchEditorSplitMirrorUpdate(noteId, { title, content, contentText, _noteId: noteId })
}

/** Follows changes on the server and the state of the connection. */
function followServer(store: StoreAccess, session: NoteSession | null): () => void {
  function syncWithServer(reason: string): void {
    for (const otherSession of allSessions()) void saveAgain(otherSession)
    if (session) void checkVersion(session, reason)
  }
  let rightsTimer: ReturnType<typeof setTimeout> | undefined
  const onOnline = () => syncWithServer('online')
  const onVisibilityChange = () => document.visibilityState === 'visible' && syncWithServer('visible')
  if (realtimeClient.isOpen()) syncWithServer('ws-open')
  const unsubscribers = [
    realtimeClient.on('open', () => syncWithServer('ws-open')),
    realtimeClient.on('note:list-updated', ({ note }) => {
      if (!note?.id) return
      updateLists(store, note)
      if (session) applyListedNote(session, note)
    }),
    realtimeClient.on('notes:imported', ({ reason }) => {
      if (reason !== 'rights-changed' || !session) return
      clearTimeout(rightsTimer)
      rightsTimer = setTimeout(() => checkVersion(session, 'rights'), rightsCheckDelay)
    }),
    ...(session ? [watchQueue(session), followTags(session)] : []),
  ]
  window.addEventListener('online', onOnline)
  document.addEventListener('visibilitychange', onVisibilityChange)
  return () => {
    clearTimeout(rightsTimer)
    if (session) stopVersionRetries(session)
    for (const stop of unsubscribers) stop()
    window.removeEventListener('online', onOnline)
    document.removeEventListener('visibilitychange', onVisibilityChange)
  }
}

/** Resets the "saved" status after a while, and applies versions that were announced during a save. */
function useSyncStatus(session: NoteSession | null): void {
  const status = useAppValue(({ syncStatus }) => syncStatus)
  const lastSynced = useAppValue(({ lastSyncedAt }) => lastSyncedAt)
  const actions = useAppActions()
  // biome-ignore lint/correctness/useExhaustiveDependencies: each save restarts the timer
  useEffect(() => {
    if (status !== 'saving' && session) applyDeferredVersion(session)
    if (status !== 'saved') return
    const timer = setTimeout(() => actions.setSyncStatus('idle'), savedStatusDuration)
    return () => clearTimeout(timer)
  }, [status, lastSynced, session, actions])
}

function usePageEvent<T extends SornaEvent>(name: T, listener: (detail: SornaEvents[T] | undefined) => unknown): void {
  const latest = useEffectEvent(listener)
  useEffect(() => on(name, (detail) => latest(detail)), [name])
}
