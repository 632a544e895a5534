/*
 * Keeps the state of a guest's page for one share link. `load` reads the link's settings first,
 * then the text, then the comments unless the link only permits viewing. If a password is needed,
 * it stops after the settings, and `submitSharePassword` continues with an access token, which
 * polling and refreshing then pass on. Both take a check from `beginRequest` and consult it after
 * their requests, so that a late answer can't overwrite a newer one. Polling runs only while a
 * note is open, and goes back to `load` when the link stops working.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import { api } from '@/api'
import type { NoteComment, SharedNoteContent, SharedNoteInfo } from '@/api/routes/sharing'
import { messageOf } from '@/lib/errors'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { isAwayForGuest } from './guestSaver'
import './texts'
import { t } from '@/i18n'

export type SharedNote = ReturnType<typeof useSharedNote>

const pollInterval = 5000
export const passwordRequired = 'SHARE_PASSWORD_REQUIRED'

/** Loads a shared note: the link's settings, password, text and comments. Polls for changes every 5 seconds. */
export function useSharedNote(shareToken: string) {
  const [info, setInfo] = useState<SharedNoteInfo | null>(null)
  const [note, setNote] = useState<SharedNoteContent | null>(null)
  const [comments, setComments] = useState<readonly NoteComment[]>([])
  const [isLoading, setLoading] = useState(true)
  const [loadError, setLoadError] = useState('')
  const [needsPassword, setNeedsPassword] = useState(false)
  const [accessToken, setAccessToken] = useState<string>()
  const [hasNewVersion, setNewVersion] = useState(false)
  const [beginRequest] = useState(trackLatestRequest)
  /** The latest version that this page has loaded or saved. */
  const version = useRef<number>(null)

  const showContent = useCallback((content: SharedNoteContent) => {
    // A missing version or 0 becomes null, which turns off the comparison in the poll.
    version.current = content.version || null
    setNote(content)
    setNewVersion(false)
  }, [])

  const load = useCallback(async () => {
    const isLatest = beginRequest()
    setLoading(true)
    setLoadError('')
    try {
      const next = await api.getShareInfo(shareToken)
      if (!isLatest()) return
      setInfo(next)
      setNeedsPassword(next.needPassword)
      // Reloading drops the token, so a protected note asks for its password again.
      setAccessToken(undefined)
      if (!next.needPassword) {
        const content = await api.getSharedContent(shareToken)
        if (!isLatest()) return
        showContent(content)
        // The text appears before the comments have arrived. If they fail to load, the list is
        // empty and `loadError` stays unset.
        setLoading(false)
        if (next.permission !== 'view') {
          const next = await api.getSharedComments(shareToken).catch(() => [])
          if (isLatest()) setComments(next)
        }
      }
    } catch (error) {
      if (isLatest()) setLoadError(messageOf(error, t('guestPage.loadFailed')))
    }
    if (isLatest()) setLoading(false)
  }, [beginRequest, shareToken, showContent])

  useEffect(() => {
    void load()
    // Starting another request makes the pending one outdated, so its answer is dropped after
    // unmounting or a change of token.
    return () => void beginRequest()
  }, [load, beginRequest])

  /** Throws if the password is wrong. */
  const submitSharePassword = async (password: string) => {
    // State changes only after both requests have succeeded, so a wrong password leaves the prompt
    // as it was.
    const isLatest = beginRequest()
    const { accessToken: token } = await api.verifySharePassword(shareToken, password)
    const content = await api.getSharedContent(shareToken, token)
    if (!isLatest()) return
    setAccessToken(token)
    showContent(content)
    setNeedsPassword(false)
    if (info?.permission !== 'view') {
      const next = await api.getSharedComments(shareToken, token).catch(() => [])
      if (isLatest()) setComments(next)
    }
  }

  const isOpen = note !== null && !isLoading && !needsPassword && !loadError
  useEffect(() => {
    if (!isOpen) return
    const timer = setInterval(async () => {
      try {
        const { version: newest, permission, isLocked } = await api.pollSharedNote(shareToken, accessToken)
        // With version 7 loaded, an answer of 7 does nothing and 8 sets the flag. The text itself
        // isn't replaced here.
        if (version.current && newest > version.current) setNewVersion(true)
        setNote((before) => {
          // `!!` treats a missing lock and `false` as equal. Returning the same object avoids a
          // render on each unchanged poll.
          const isSame = before?.permission === permission && !!before.isLocked === !!isLocked
          return before && !isSame ? { ...before, permission, isLocked } : before
        })
      } catch (error) {
        // The link has expired, or its password was changed. `load` finds out.
        if (!isAwayForGuest(error)) void load()
      }
    }, pollInterval)
    return () => clearInterval(timer)
  }, [isOpen, shareToken, accessToken, load])

  const refreshSharedContent = async (): Promise<SharedNoteContent> => {
    const content = await api.getSharedContent(shareToken, accessToken)
    showContent(content)
    return content
  }

  return {
    info,
    note,
    setNote,
    comments,
    // A comment whose id is already listed is replaced and moves to the end, so none appears
    // twice.
    addComment: (comment: NoteComment) =>
      setComments((before) => [...before.filter(({ id }) => id !== comment.id), comment]),
    isLoading,
    loadError,
    needsPassword,
    accessToken,
    version,
    hasNewVersion,
    setNewVersion,
    load,
    submitSharePassword,
    refreshSharedContent,
  }
}
