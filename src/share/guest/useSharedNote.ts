import { useCallback, useEffect, useRef, useState } from 'react'
import { api } from '@/api'
import type { NoteComment, SharedNoteContent, SharedNoteInfo } from '@/api/routes/sharing'
import { messageOf } from '@/lib/errors'
import { latest } from '@/lib/latest'
import { isAwayForGuest } from './guestSaver'
import './texts'
import { t } from '@/i18n'

export type SharedNote = ReturnType<typeof useSharedNote>

const askEvery = 5000
/** The link has another password than the one that was given. */
export const passwordRequired = 'SHARE_PASSWORD_REQUIRED'

/** The way to a shared note: what the link tells, its password, its text and comments, and news of changes. */
export function useSharedNote(shareToken: string) {
  const [info, setInfo] = useState<SharedNoteInfo | null>(null)
  const [copy, setCopy] = useState<SharedNoteContent | null>(null)
  const [comments, setComments] = useState<readonly NoteComment[]>([])
  const [isLoading, setLoading] = useState(true)
  const [loadError, setLoadError] = useState('')
  const [needsPassword, setNeedsPassword] = useState(false)
  const [accessToken, setAccessToken] = useState<string>()
  const [hasNewVersion, setNewVersion] = useState(false)
  const [ask] = useState(latest)
  /** Moves with the page's own saves, and is asked for by timers. */
  const version = useRef<number>(null)

  const take = useCallback((content: SharedNoteContent) => {
    version.current = content.version || null
    setCopy(content)
    setNewVersion(false)
  }, [])

  const open = useCallback(async () => {
    const isLatest = ask()
    setLoading(true)
    setLoadError('')
    try {
      const next = await api.getShareInfo(shareToken)
      if (!isLatest()) return
      setInfo(next)
      setNeedsPassword(next.needPassword)
      setAccessToken(undefined)
      if (!next.needPassword) {
        const content = await api.getSharedContent(shareToken)
        if (!isLatest()) return
        take(content)
        setLoading(false)
        if (next.permission !== 'view') {
          const said = await api.getSharedComments(shareToken).catch(() => [])
          if (isLatest()) setComments(said)
        }
      }
    } catch (error) {
      if (isLatest()) setLoadError(messageOf(error, t('guestPage.loadFailed')))
    }
    if (isLatest()) setLoading(false)
  }, [ask, shareToken, take])

  useEffect(() => {
    void open()
    return () => void ask()
  }, [open, ask])

  /** Gives the reason when it doesn't open. */
  const submitSharePassword = async (password: string) => {
    const isLatest = ask()
    const { accessToken: key } = await api.verifySharePassword(shareToken, password)
    const content = await api.getSharedContent(shareToken, key)
    if (!isLatest()) return
    setAccessToken(key)
    take(content)
    setNeedsPassword(false)
    if (info?.permission !== 'view') {
      const said = await api.getSharedComments(shareToken, key).catch(() => [])
      if (isLatest()) setComments(said)
    }
  }

  const isOpen = copy !== null && !isLoading && !needsPassword && !loadError
  useEffect(() => {
    if (!isOpen) return
    const timer = setInterval(async () => {
      try {
        const { version: newest, permission, isLocked } = await api.pollSharedNote(shareToken, accessToken)
        if (version.current && newest > version.current) setNewVersion(true)
        setCopy((before) => {
          const isSame = before?.permission === permission && !!before.isLocked === !!isLocked
          return before && !isSame ? { ...before, permission, isLocked } : before
        })
      } catch (error) {
        // The link is over, or has another password: the page learns which.
        if (!isAwayForGuest(error)) void open()
      }
    }, askEvery)
    return () => clearInterval(timer)
  }, [isOpen, shareToken, accessToken, open])

  const refreshSharedContent = async (): Promise<SharedNoteContent> => {
    const content = await api.getSharedContent(shareToken, accessToken)
    take(content)
    return content
  }

  return {
    info,
    copy,
    setCopy,
    comments,
    addComment: (comment: NoteComment) =>
      setComments((before) => [...before.filter(({ id }) => id !== comment.id), comment]),
    isLoading,
    loadError,
    needsPassword,
    accessToken,
    version,
    hasNewVersion,
    setNewVersion,
    /** Asks anew what the link leads to: it may have another password by now. */
    open,
    submitSharePassword,
    refreshSharedContent,
  }
}
