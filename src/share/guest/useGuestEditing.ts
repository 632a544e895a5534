import { type RefObject, useEffect, useEffectEvent, useRef, useState, useSyncExternalStore } from 'react'
import { api } from '@/api'
import { GUEST_NAME_REQUIRED, getStoredGuestName, subscribeGuestName } from '@/api/guestName'
import type { Note } from '@/api/records'
import type { SharedNoteContent, SharedNoteSaveResult } from '@/api/routes/sharing'
import { detectFormat } from '@/content/formats'
import type { EditorHandle, EditorUpdate } from '@/editor/saveContract'
import { t } from '@/i18n'
import { codeOf, messageOf } from '@/lib/errors'
import { latest } from '@/lib/latest'
import { wait } from '@/lib/wait'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { type GuestDraft, keepGuestDrafts, takeOverGuestDrafts } from './guestDrafts'
import { fetchEditor, isEditorThere } from './guestEditors'
import { GuestSaver, isAwayForGuest } from './guestSaver'
import { passwordRequired, type SharedNote } from './useSharedNote'
import { askForViewer, goToSignIn, type Viewer } from './useViewer'
import './texts'

export type GuestSaveState = 'idle' | 'saving' | 'saved' | 'failed'
export type AskForName = (purpose: 'comment' | 'edit', initial?: string) => Promise<string | null>

const savedFor = 2000
const signInDelay = 800
/** Who waits longer for an editor is told why. */
const quietWait = 4000
const askAgainDelay = 2000

/** Stored HTML would be flattened by the editor. */
export function canGuestEdit(copy: SharedNoteContent): boolean {
  const isHtml = copy.contentFormat !== 'markdown' && detectFormat(copy.content) === 'html'
  return !refusalOf(copy) && !isHtml
}

/** Why nobody writes here by the link for now; the owner may think better of it at any time. */
function refusalOf({ permission, isLocked }: SharedNoteContent): 'FORBIDDEN' | 'NOTE_LOCKED' | null {
  if (!['edit', 'edit_auth'].includes(permission)) return 'FORBIDDEN'
  return isLocked ? 'NOTE_LOCKED' : null
}

export type GuestEditing = ReturnType<typeof useGuestEditing>

/** What the editor was given. Its own saves don't change it; another text makes another editor. */
interface Sheet {
  key: number
  note: Note
}

/** Somebody without an account writes in the note. No word of theirs is dropped before the server has it. */
export function useGuestEditing(shareToken: string, shared: SharedNote, viewer: Viewer | null, askName: AskForName) {
  const { copy, setCopy, accessToken, version, setNewVersion, refreshSharedContent } = shared
  const [sheet, setSheet] = useState<Sheet | null>(null)
  const [saveState, setSaveState] = useState<GuestSaveState>('idle')
  const [message, setMessage] = useState('')
  const [isOpening, setOpening] = useState(false)
  const [askToOpen] = useState(latest)
  const [aside, setAside] = useState(() => takeOverGuestDrafts(shareToken, { isOpen: false }))
  const [ownName, setOwnName] = useState('')
  const storedName = useSyncExternalStore(subscribeGuestName, getStoredGuestName)
  const nickname = ownName || storedName
  const saver = useRef<GuestSaver | null>(null)
  const editor: RefObject<EditorHandle | null> = useRef(null)
  const isAuthor = viewer !== null && copy?.ownerId === viewer.id

  const isGuarded = shared.info?.needPassword

  const keep = useEffectEvent((pending: GuestDraft | null) =>
    keepGuestDrafts(shareToken, { pending, aside, isGuarded }),
  )

  const changeAside = (next: readonly GuestDraft[]) => {
    setAside(next)
    keepGuestDrafts(shareToken, { pending: null, aside: next, isGuarded })
  }

  const send = useEffectEvent((body: Parameters<GuestSaver['host']['send']>[0]) =>
    api.updateSharedContent(shareToken, { ...body, guestName: (ownName || getStoredGuestName()).trim() }, accessToken),
  )

  /** What the editor still holds goes first. */
  const endSheet = () => {
    void editor.current?.flushSave()
    const left = saver.current?.end()
    saver.current = null
    // Two reasons to end may come at once, and the second one finds nothing left.
    if (left) changeAside([...aside, left])
  }

  const openSheet = (content: SharedNoteContent, draft?: GuestDraft) => {
    const shown = draft ? { ...content, ...draft } : content
    const { title, contentText, contentFormat = 'tiptap-json' } = content
    const next = new GuestSaver(
      { send: (body) => send(body), keep: (pending) => keep(pending), onSaving, onSaved, onFailed },
      { title, content: content.content, contentText },
      contentFormat,
      content.version || undefined,
    )
    saver.current = next
    setSaveState('idle')
    setMessage('')
    setSheet((before) => ({ key: (before?.key ?? 0) + 1, note: noteFor(shareToken, shown) }))
    if (draft) next.save(draft)
  }

  const onSaving = useEffectEvent(() => {
    setSaveState('saving')
    setMessage('')
  })

  const onSaved = useEffectEvent((saved: Parameters<GuestSaver['host']['onSaved']>[0]) => {
    version.current = saved.version
    setNewVersion(false)
    setCopy((before) => before && { ...before, ...saved, contentFormat: saved.contentFormat ?? before.contentFormat })
    setSheet((before) => before && withVersion(before, saved))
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
    // Its form says what is missing, and comes in place of the note.
    else if (code === passwordRequired) void shared.open()
    else setMessage(messageOf(error, t('guestPage.failed')))
  })

  /** The session may only have been renewed since; else the text waits in the tab until they are back. */
  const signInAgain = async (): Promise<void> => {
    const known = await askForViewer().catch(() => null)
    if (known && !hasRenewed.current) {
      hasRenewed.current = true
      saver.current?.resume()
      return
    }
    void leaveEditing(t('guestPage.LOGIN_REQUIRED'))
    setTimeout(() => goToSignIn(shareToken), signInDelay)
  }

  const hasRenewed = useRef(false)

  const leaveEditing = async (reason: string): Promise<void> => {
    endSheet()
    setSheet(null)
    // The last words, on their way out, have taken away what the page said.
    setMessage(reason)
    // The page still shows the text from before the editing.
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
    const timer = setTimeout(() => setSaveState('idle'), savedFor)
    return () => clearTimeout(timer)
  }, [saveState])

  useEffect(() => {
    const isSafe = () => {
      void editor.current?.flushSave()
      return !saver.current?.hasUnsaved
    }
    const ask = (event: BeforeUnloadEvent) => {
      if (!isSafe()) event.preventDefault()
    }
    const resume = () => saver.current?.resume()
    const listening = new AbortController()
    const { signal } = listening
    window.addEventListener('beforeunload', ask, { signal })
    window.addEventListener('pagehide', isSafe, { signal })
    window.addEventListener('online', resume, { signal })
    return () => {
      listening.abort()
      askToOpen()
    }
  }, [askToOpen])

  // The link may end while somebody writes.
  const isClosed = copy === null || shared.loadError !== '' || shared.needsPassword
  const lookForLeft = useEffectEvent(() => {
    if (sheet) return
    const isMissing = ({ title, content }: GuestDraft) => title !== copy?.title || content !== copy.content
    // The last save may have arrived though its page died before it heard of that.
    changeAside(takeOverGuestDrafts(shareToken, { isOpen: true }).filter(isMissing))
  })

  useEffect(() => {
    if (!isClosed) lookForLeft()
  }, [isClosed])

  const close = useEffectEvent(() => {
    askToOpen()
    setOpening(false)
    setMessage('')
    if (!sheet) return
    endSheet()
    setSheet(null)
  })

  useEffect(() => {
    if (isClosed) close()
  }, [isClosed])

  const refusal = copy && refusalOf(copy)
  const endWriting = useEffectEvent((reason: NonNullable<typeof refusal>) => {
    if (sheet) void leaveEditing(t(`guestPage.${reason}`))
  })

  useEffect(() => {
    if (refusal) endWriting(refusal)
    else setMessage('')
  }, [refusal])

  /** The text to write in, once there is an editor for it. null: there is none, which has been said. */
  const prepare = async (shown: SharedNoteContent): Promise<SharedNoteContent | null> => {
    const { contentFormat } = shown
    if (isEditorThere(contentFormat)) return shared.hasNewVersion ? refresh() : shown
    const isWanted = askToOpen()
    setOpening(true)
    try {
      await fetchEditor(contentFormat, () => waitForServer(isWanted))
      // Others may have written while it was on its way.
      const content = isWanted() ? await refresh() : null
      return isWanted() ? content : null
    } catch (error) {
      if (!isWanted()) return null
      console.error('编辑器加载失败:', error)
      const reload = { label: t('guestPage.reloadPage'), run: () => window.location.reload() }
      toast.info(t('guestPage.editorMissing'), 0, reload)
      return null
    } finally {
      if (isWanted()) setOpening(false)
    }
  }

  /** Answers whether it has kept silent for a while. */
  const waitForServer = async (isWanted: () => boolean): Promise<boolean> => {
    let wasSilent = false
    const say = () => {
      wasSilent = true
      if (isWanted()) setMessage(t('guestPage.opensLater'))
    }
    const timer = setTimeout(say, quietWait)
    // A refusal is an answer, too: the page learns of it by itself.
    const isThere = () =>
      api.pollSharedNote(shareToken, accessToken).then(
        () => true,
        (error) => !isAwayForGuest(error),
      )
    while (!(await isThere()) && isWanted()) {
      say()
      await wait(askAgainDelay)
    }
    clearTimeout(timer)
    if (!isWanted()) throw new Error('no longer wanted')
    setMessage('')
    return wasSilent
  }

  const startGuestEditing = async (draft?: GuestDraft) => {
    if (!copy || isOpening) return
    /** Whoever is known here needs no nickname. */
    let known = isAuthor ? viewer : null
    if (copy.permission === 'edit_auth') {
      try {
        known = await askForViewer()
        if (!known) {
          goToSignIn(shareToken)
          return
        }
      } catch (error) {
        toast.error(messageOf(error, t('guestPage.loadFailed')))
        return
      }
    }
    if (known && !nickname) setOwnName(known.name.trim() || t('guestPage.author'))
    else if (!nickname && !(await askName('edit'))) return
    const content = await prepare(copy)
    if (!content || !canGuestEdit(content)) return
    const isCurrent = draft !== undefined && isContinuable(draft, content)
    if (isCurrent) changeAside(aside.filter((one) => one !== draft))
    openSheet(content, isCurrent ? draft : undefined)
  }

  /** While somebody writes, another text takes the place of theirs only after a question. */
  const refreshGuestContent = async () => {
    if (!sheet) {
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
    endSheet()
    if (canGuestEdit(content)) openSheet(content)
    else setSheet(null)
  }

  return {
    sheet,
    editor,
    saveState,
    message,
    isOpening,
    nickname,
    isAuthor,
    aside,
    isContinuable: (draft: GuestDraft) =>
      !sheet && !isClosed && copy !== null && canGuestEdit(copy) && isContinuable(draft, copy),
    startGuestEditing,
    refreshGuestContent,
    saveGuestEdit: (key: number, update: EditorUpdate) => {
      // An editor on its way out has nothing new to say about another text.
      if (sheet?.key === key) saver.current?.save(update)
    },
    dropAside: (draft: GuestDraft) => changeAside(aside.filter((one) => one !== draft)),
  }
}

/** For what the rich-text editor says above the text, which itself stays the writer's. */
function withVersion(sheet: Sheet, { version, updatedAt }: SharedNoteSaveResult): Sheet {
  return sheet.note.contentFormat === 'markdown' ? sheet : { ...sheet, note: { ...sheet.note, version, updatedAt } }
}

/** Nobody has changed the note since: their text would be lost. */
function isContinuable(draft: GuestDraft, { version, contentFormat = 'tiptap-json' }: SharedNoteContent): boolean {
  return draft.version === version && draft.contentFormat === contentFormat
}

function noteFor(shareToken: string, copy: SharedNoteContent): Note {
  const { noteId = shareToken, title, contentText, updatedAt, contentFormat = 'tiptap-json' } = copy
  return {
    id: noteId,
    userId: '',
    notebookId: '',
    workspaceId: null,
    title,
    content: copy.content || (contentFormat === 'markdown' ? '' : '{}'),
    contentText,
    contentFormat,
    version: copy.version ?? 0,
    createdAt: updatedAt,
    updatedAt,
    isLocked: copy.isLocked ? 1 : 0,
    isPinned: 0,
    isFavorite: 0,
    isArchived: 0,
    isTrashed: 0,
    trashedAt: null,
    sortOrder: 0,
    tags: [],
  }
}
