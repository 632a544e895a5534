import { type RefObject, useEffect, useEffectEvent, useRef, useState, useSyncExternalStore } from 'react'
import { api } from '@/api'
import { GUEST_NAME_REQUIRED, getStoredGuestName, subscribeGuestName } from '@/api/guestName'
import type { Note } from '@/api/records'
import type { SharedNoteContent, SharedNoteSaveResult } from '@/api/routes/sharing'
import { detectFormat } from '@/content/formats'
import type { EditorHandle, EditorUpdate } from '@/editor/saveContract'
import { t } from '@/i18n'
import { codeOf, messageOf } from '@/lib/errors'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { wait } from '@/lib/wait'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { type GuestDraft, keepGuestDrafts, takeOverGuestDrafts } from './guestDrafts'
import { fetchEditor, isEditorLoaded } from './guestEditors'
import { GuestSaver, isAwayForGuest } from './guestSaver'
import { passwordRequired, type SharedNote } from './useSharedNote'
import { fetchViewer, goToSignIn, type Viewer } from './useViewer'
import './texts'

export type GuestSaveState = 'idle' | 'saving' | 'saved' | 'failed'
export type AskForName = (purpose: 'comment' | 'edit', initial?: string) => Promise<string | null>

const savedDuration = 2000
const signInDelay = 800
/** After this time without an editor, a message says why, in milliseconds. */
const messageDelay = 4000
const retryDelay = 2000

/** Whether the link allows editing. Notes stored as HTML can't be edited, since they would lose their formatting. */
export function canGuestEdit(note: SharedNoteContent): boolean {
  const isHtml = note.contentFormat !== 'markdown' && detectFormat(note.content) === 'html'
  return !getEditRefusal(note) && !isHtml
}

/** Why the link doesn't allow editing. The owner can change this at any time. */
function getEditRefusal({ permission, isLocked }: SharedNoteContent): 'FORBIDDEN' | 'NOTE_LOCKED' | null {
  if (!['edit', 'edit_auth'].includes(permission)) return 'FORBIDDEN'
  return isLocked ? 'NOTE_LOCKED' : null
}

export type GuestEditing = ReturnType<typeof useGuestEditing>

/** The content that the editor was opened with. Saves don't change it. A new `key` mounts a new editor. */
interface EditorSession {
  key: number
  note: Note
}

/** Editing by a share link. Text stays on the device until the server has confirmed it. */
export function useGuestEditing(shareToken: string, shared: SharedNote, viewer: Viewer | null, askName: AskForName) {
  const { note, setNote, accessToken, version, setNewVersion, refreshSharedContent } = shared
  const [session, setSession] = useState<EditorSession | null>(null)
  const [saveState, setSaveState] = useState<GuestSaveState>('idle')
  const [message, setMessage] = useState('')
  const [isOpening, setOpening] = useState(false)
  const [beginOpening] = useState(trackLatestRequest)
  const [unsavedDrafts, setUnsavedDrafts] = useState(() => takeOverGuestDrafts(shareToken, { isOpen: false }))
  const [ownName, setOwnName] = useState('')
  const storedName = useSyncExternalStore(subscribeGuestName, getStoredGuestName)
  const nickname = ownName || storedName
  const saver = useRef<GuestSaver | null>(null)
  const editor: RefObject<EditorHandle | null> = useRef(null)
  const isAuthor = viewer !== null && note?.ownerId === viewer.id

  const isGuarded = shared.info?.needPassword

  const storeDrafts = useEffectEvent((pending: GuestDraft | null) =>
    keepGuestDrafts(shareToken, { pending, aside: unsavedDrafts, isGuarded }),
  )

  const changeUnsavedDrafts = (next: readonly GuestDraft[]) => {
    setUnsavedDrafts(next)
    keepGuestDrafts(shareToken, { pending: null, aside: next, isGuarded })
  }

  const send = useEffectEvent((body: Parameters<GuestSaver['host']['send']>[0]) =>
    api.updateSharedContent(shareToken, { ...body, guestName: (ownName || getStoredGuestName()).trim() }, accessToken),
  )

  const endSession = () => {
    void editor.current?.flushSave()
    const unsaved = saver.current?.end()
    saver.current = null
    // May be called twice in a row; the second call finds no saver.
    if (unsaved) changeUnsavedDrafts([...unsavedDrafts, unsaved])
  }

  const startSession = (content: SharedNoteContent, draft?: GuestDraft) => {
    const initialContent = draft ? { ...content, ...draft } : content
    const { title, contentText, contentFormat = 'tiptap-json' } = content
    const next = new GuestSaver(
      { send: (body) => send(body), saveDraft: (pending) => storeDrafts(pending), onSaving, onSaved, onFailed },
      { title, content: content.content, contentText },
      contentFormat,
      content.version || undefined,
    )
    saver.current = next
    setSaveState('idle')
    setMessage('')
    setSession((before) => ({ key: (before?.key ?? 0) + 1, note: toNote(shareToken, initialContent) }))
    if (draft) next.save(draft)
  }

  const onSaving = useEffectEvent(() => {
    setSaveState('saving')
    setMessage('')
  })

  const onSaved = useEffectEvent((saved: Parameters<GuestSaver['host']['onSaved']>[0]) => {
    version.current = saved.version
    hasRetriedSignIn.current = false
    setNewVersion(false)
    setNote((before) => before && { ...before, ...saved, contentFormat: saved.contentFormat ?? before.contentFormat })
    setSession((before) => before && withVersion(before, saved))
    setSaveState('saved')
  })

  const onFailed = useEffectEvent((error: unknown, isAway: boolean) => {
    console.error('访客保存失败:', error)
    setSaveState('failed')
    const code = codeOf(error)
    if (isAway) setMessage(t('guestPage.away'))
    else if (code === 'VERSION_CONFLICT') {
      setMessage(t(`guestPage.${code}`))
      setNewVersion(true)
    } else if (code === GUEST_NAME_REQUIRED) {
      setMessage(t(`guestPage.${code}`))
      void askName('edit').then((name) => name && saver.current?.resume())
    } else if (code === 'NOTE_LOCKED' || code === 'FORBIDDEN') void leaveEditing(t(`guestPage.${code}`))
    else if (code === 'LOGIN_REQUIRED') void signInAgain()
    // Shows the password form instead of the note.
    else if (code === passwordRequired) void shared.load()
    else setMessage(messageOf(error, t('guestPage.failed')))
  })

  /** Retries once if the session was renewed. Otherwise, the text becomes a draft, and the sign-in page opens. */
  const signInAgain = async (): Promise<void> => {
    const signedInUser = await fetchViewer().catch(() => null)
    if (signedInUser && !hasRetriedSignIn.current) {
      hasRetriedSignIn.current = true
      saver.current?.resume()
      return
    }
    void leaveEditing(t('guestPage.LOGIN_REQUIRED'))
    setTimeout(() => goToSignIn(shareToken), signInDelay)
  }

  const hasRetriedSignIn = useRef(false)

  const leaveEditing = async (reason: string): Promise<void> => {
    endSession()
    setSession(null)
    // Set after `endSession`, whose last save clears the message.
    setMessage(reason)
    // The page still has the text from before editing.
    await refresh()
  }

  const refresh = async (): Promise<SharedNoteContent | null> => {
    try {
      return await refreshSharedContent()
    } catch (error) {
      console.error('刷新内容失败:', error)
      toast.error(messageOf(error, t('guestPage.refreshFailed')))
      return null
    }
  }

  useEffect(() => {
    if (saveState !== 'saved') return
    const timer = setTimeout(() => setSaveState('idle'), savedDuration)
    return () => clearTimeout(timer)
  }, [saveState])

  useEffect(() => {
    const flushUnsaved = () => {
      void editor.current?.flushSave()
      return !saver.current?.hasUnsaved
    }
    const onBeforeUnload = (event: BeforeUnloadEvent) => {
      if (!flushUnsaved()) event.preventDefault()
    }
    const resume = () => saver.current?.resume()
    const abortController = new AbortController()
    const { signal } = abortController
    window.addEventListener('beforeunload', onBeforeUnload, { signal })
    window.addEventListener('pagehide', flushUnsaved, { signal })
    window.addEventListener('online', resume, { signal })
    return () => {
      abortController.abort()
      beginOpening()
    }
  }, [beginOpening])

  // The link may expire while the guest is writing.
  const isClosed = note === null || shared.loadError !== '' || shared.needsPassword
  const takeOverOrphaned = useEffectEvent(() => {
    if (session) return
    const isMissing = ({ title, content }: GuestDraft) => title !== note?.title || content !== note.content
    // Drafts that equal the stored text were saved, but their page was closed before the response.
    changeUnsavedDrafts(takeOverGuestDrafts(shareToken, { isOpen: true }).filter(isMissing))
  })

  useEffect(() => {
    if (!isClosed) takeOverOrphaned()
  }, [isClosed])

  const close = useEffectEvent(() => {
    beginOpening()
    setOpening(false)
    setMessage('')
    if (!session) return
    endSession()
    setSession(null)
  })

  useEffect(() => {
    if (isClosed) close()
  }, [isClosed])

  const refusal = note && getEditRefusal(note)
  const onEditRefused = useEffectEvent((reason: NonNullable<typeof refusal>) => {
    if (session) void leaveEditing(t(`guestPage.${reason}`))
  })

  useEffect(() => {
    if (refusal) onEditRefused(refusal)
    else setMessage('')
  }, [refusal])

  /** Loads the editor, then the latest text. null: failed with a message, or cancelled. */
  const prepareEditor = async (shown: SharedNoteContent): Promise<SharedNoteContent | null> => {
    const { contentFormat } = shown
    if (isEditorLoaded(contentFormat)) return shared.hasNewVersion ? refresh() : shown
    const isLatest = beginOpening()
    setOpening(true)
    try {
      await fetchEditor(contentFormat, () => waitForServer(isLatest))
      // Others may have changed the note while the editor was loading.
      const content = isLatest() ? await refresh() : null
      return isLatest() ? content : null
    } catch (error) {
      if (!isLatest()) return null
      console.error('编辑器加载失败:', error)
      const reload = { label: t('guestPage.reloadPage'), run: () => window.location.reload() }
      toast.info(t('guestPage.editorMissing'), 0, reload)
      return null
    } finally {
      if (isLatest()) setOpening(false)
    }
  }

  /** Waits until the server responds. Resolves to true if that took long. */
  const waitForServer = async (isLatest: () => boolean): Promise<boolean> => {
    let wasSlow = false
    const showMessage = () => {
      wasSlow = true
      if (isLatest()) setMessage(t('guestPage.opensLater'))
    }
    const timer = setTimeout(showMessage, messageDelay)
    // A rejection is a response, too. `useSharedNote` handles it.
    const isReachable = () =>
      api.pollSharedNote(shareToken, accessToken).then(
        () => true,
        (error) => !isAwayForGuest(error),
      )
    while (!(await isReachable()) && isLatest()) {
      showMessage()
      await wait(retryDelay)
    }
    clearTimeout(timer)
    if (!isLatest()) throw new Error('no longer wanted')
    setMessage('')
    return wasSlow
  }

  const startGuestEditing = async (draft?: GuestDraft) => {
    if (!note || isOpening) return
    /** Signed-in users need no nickname. */
    let signedInUser = isAuthor ? viewer : null
    if (note.permission === 'edit_auth') {
      try {
        signedInUser = await fetchViewer()
        if (!signedInUser) {
          goToSignIn(shareToken)
          return
        }
      } catch (error) {
        toast.error(messageOf(error, t('guestPage.loadFailed')))
        return
      }
    }
    if (signedInUser && !nickname) setOwnName(signedInUser.name.trim() || t('guestPage.author'))
    else if (!nickname && !(await askName('edit'))) return
    const content = await prepareEditor(note)
    if (!content || !canGuestEdit(content)) return
    const isCurrent = draft !== undefined && isContinuable(draft, content)
    if (isCurrent) changeUnsavedDrafts(unsavedDrafts.filter((one) => one !== draft))
    startSession(content, isCurrent ? draft : undefined)
  }

  /** Loads the latest text. Asks for confirmation if that replaces unsaved text. */
  const refreshGuestContent = async () => {
    if (!session) {
      void refresh()
      return
    }
    await editor.current?.flushSave()
    if (saver.current?.hasUnsaved) {
      const isAgreed = await showConfirmDialog({
        title: t('guestPage.reloadTitle'),
        description: t('guestPage.reloadText'),
        confirmText: t('guestPage.reload'),
      })
      if (!isAgreed) return
    }
    const content = await refresh()
    if (!content) return
    endSession()
    if (canGuestEdit(content)) startSession(content)
    else setSession(null)
  }

  return {
    session,
    editor,
    saveState,
    message,
    isOpening,
    nickname,
    isAuthor,
    aside: unsavedDrafts,
    isContinuable: (draft: GuestDraft) =>
      !session && !isClosed && note !== null && canGuestEdit(note) && isContinuable(draft, note),
    startGuestEditing,
    refreshGuestContent,
    saveGuestEdit: (key: number, update: EditorUpdate) => {
      // Ignores the last update of an editor that was replaced.
      if (session?.key === key) saver.current?.save(update)
    },
    dropDraft: (draft: GuestDraft) => changeUnsavedDrafts(unsavedDrafts.filter((one) => one !== draft)),
  }
}

/** Updates version and time of the note that the rich-text editor receives, but not its content. */
function withVersion(session: EditorSession, { version, updatedAt }: SharedNoteSaveResult): EditorSession {
  return session.note.contentFormat === 'markdown'
    ? session
    : { ...session, note: { ...session.note, version, updatedAt } }
}

/** Whether the note is unchanged since the draft, so that continuing it overwrites nothing. */
function isContinuable(draft: GuestDraft, { version, contentFormat = 'tiptap-json' }: SharedNoteContent): boolean {
  return draft.version === version && draft.contentFormat === contentFormat
}

function toNote(shareToken: string, sharedNote: SharedNoteContent): Note {
  const { noteId = shareToken, title, contentText, updatedAt, contentFormat = 'tiptap-json' } = sharedNote
  return {
    id: noteId,
    userId: '',
    notebookId: '',
    workspaceId: null,
    title,
    content: sharedNote.content || (contentFormat === 'markdown' ? '' : '{}'),
    contentText,
    contentFormat,
    version: sharedNote.version ?? 0,
    createdAt: updatedAt,
    updatedAt,
    isLocked: sharedNote.isLocked ? 1 : 0,
    isPinned: 0,
    isFavorite: 0,
    isArchived: 0,
    isTrashed: 0,
    trashedAt: null,
    sortOrder: 0,
    tags: [],
  }
}
