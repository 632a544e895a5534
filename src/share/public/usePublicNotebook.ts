/*
 * Holds the whole state of a visitor's page for one published notebook. `load` gets the notebook's
 * info and then its tree, which leads to reading, to the question for a secret or to a failure.
 * While reading, an effect follows `selectedId` and fetches that note with its comments. The
 * access token links the parts: a verified secret changes it, which loads everything again, and a
 * later call that finds the secret missing runs `load` to return to the question.
 */
import { useCallback, useEffect, useState } from 'react'
import {
  type NewPublicationComment,
  type PublicationComment,
  type PublicNote,
  type PublicNotebookInfo,
  type PublicNotebookTree,
  publicationApi,
} from '@/api/routes/publication'
import { t } from '@/i18n'
import { codeOf, messageOf, statusOf } from '@/lib/errors'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { useLoad } from '@/lib/useLoad'
import { toast } from '@/shell/feedback'
import { hasStoredToken, navigateToAppPath, publicNotebookAccessKey } from '@/shell/paths'
import { openJoinedNotebookOnReload } from '@/shell/startupView'
import './texts'

export type PublicNotebook = ReturnType<typeof usePublicNotebook>

const emptyTree: PublicNotebookTree = { notebooks: [], notes: [] }

export function usePublicNotebook(token: string) {
  // Read only on the first render, so a different `token` needs a new mount. `PublicSpaceRoute`
  // ensures this with its `key`.
  const [accessToken, setAccessToken] = useState(() => readAccessToken(token))
  const [info, setInfo] = useState<PublicNotebookInfo | null>(null)
  const [tree, setTree] = useState(emptyTree)
  const [state, setState] = useState<'loading' | 'secret' | 'reading' | { failure: string }>('loading')
  const [selectedId, selectNote] = useState('')
  const [note, setNote] = useState<PublicNote | null>(null)
  const [comments, setComments] = useState<readonly PublicationComment[]>([])
  const [isNoteLoading, setNoteLoading] = useState(false)
  const [isJoining, setJoining] = useState(false)
  // `trackLatestRequest` is passed uncalled, so React calls it once and keeps the function it
  // returns for the life of the component.
  const [beginNoteRequest] = useState(trackLatestRequest)

  const load = useLoad(
    async (isLatest) => {
      // Leaving 'reading' also clears the note through the effect below, and coming back fetches
      // it again even if the selection is unchanged.
      setState('loading')
      try {
        // Info comes first and needs no access token. Its `needSecret` is required to interpret a
        // 401 from the tree request.
        const next = await publicationApi.getPublicInfo(token)
        if (!isLatest()) return
        setInfo(next)
        try {
          const nextTree = await publicationApi.getPublicTree(token, accessToken)
          if (!isLatest()) return
          setTree(nextTree)
          // A reload keeps the selected note if it still exists. Otherwise the first note is
          // selected, or '' if there are none.
          selectNote((prev) => (nextTree.notes.some(({ id }) => id === prev) ? prev : (nextTree.notes[0]?.id ?? '')))
          setState('reading')
        } catch (error) {
          // Only a 401 from a notebook with a secret leads to the question. Any other error goes
          // to the outer `catch` and becomes a failure.
          if (!next.needSecret || !isStatus(error, 401)) throw error
          if (isLatest()) setState('secret')
        }
      } catch (error) {
        if (isLatest()) setState({ failure: messageOf(error, t('publicNotebook.unavailable')) })
      }
    },
    [token, accessToken],
  )

  const isReading = state === 'reading'
  useEffect(() => {
    if (!isReading || !selectedId) {
      setNote(null)
      setComments([])
      return
    }
    // Starting a request makes the earlier ones outdated, so a slow answer for the previous note
    // can't replace the current one.
    const isLatest = beginNoteRequest()
    setNoteLoading(true)
    Promise.all([
      publicationApi.getPublicNote(token, selectedId, accessToken),
      publicationApi.getComments(token, selectedId, accessToken).catch(() => []), // the note is shown without them
    ]).then(
      ([next, nextComments]) => {
        if (!isLatest()) return
        setNote(next)
        setComments(nextComments)
        setNoteLoading(false)
      },
      (error) => {
        if (!isLatest()) return
        setNoteLoading(false)
        // The secret was changed, or the notebook is no longer public. `load` finds out.
        if (isSecretMissing(error)) void load()
        else toast.error(messageOf(error, t('publicNotebook.noteFailed')))
      },
    )
    // Begins a request that nobody uses, merely to outdate the running one when the selection
    // changes or the page closes.
    return () => void beginNoteRequest()
  }, [token, selectedId, accessToken, isReading, load, beginNoteRequest])

  /** Searches the full texts on the server. The page may only have their beginnings. */
  const findNotes = useCallback(
    async (query: string): Promise<string[]> => {
      // Never rejects: a failure is reported here and gives no matches. The callback is memoised
      // because `useServerSearch` has it as an effect dependency.
      try {
        return await publicationApi.searchPublic(token, query, accessToken)
      } catch (error) {
        if (isSecretMissing(error)) void load()
        else toast.error(messageOf(error, t('publicNotebook.searchFailed')))
        return []
      }
    },
    [token, accessToken, load],
  )

  const verifySecret = async (secret: string) => {
    try {
      const answer = await publicationApi.verifyPublicSecret(token, secret.trim())
      storeAccessToken(token, answer.accessToken)
      // The new token is a dependency of `load`, so setting it is what leaves the question for the
      // secret.
      setAccessToken(answer.accessToken)
    } catch (error) {
      toast.error(messageOf(error, t('publicNotebook.verifyFailed')))
    }
  }

  // The path is encoded to fit into one query parameter: `/public/abc` becomes `%2Fpublic%2Fabc`.
  const goToSignIn = () => navigateToAppPath(`/login?redirect=${encodeURIComponent(`/public/${token}`)}`)

  const join = async () => {
    if (!hasStoredToken()) {
      goToSignIn()
      return
    }
    if (isJoining) return
    setJoining(true)
    try {
      await publicationApi.joinPublication(token, accessToken)
      const mayEdit = info?.permission === 'write' && info.allowEdit
      // The notebook may have no folders. Then nothing is noted for the next start and the app
      // just opens at its root.
      const [folder] = tree.notebooks
      if (folder) {
        const { id, name, icon } = folder
        openJoinedNotebookOnReload({ id, name, icon, canCreate: mayEdit })
      }
      toast.success(t(mayEdit ? 'publicNotebook.joinedToEdit' : 'publicNotebook.joined'))
      navigateToAppPath('/')
    } catch (error) {
      // The error code is tested before the status, so a missing secret reloads this page and only
      // other 401 errors lead to sign-in.
      if (isSecretMissing(error)) void load()
      else if (isStatus(error, 401)) goToSignIn()
      else toast.error(messageOf(error, t('publicNotebook.joinFailed')))
    }
    setJoining(false)
  }

  /** null: sending has failed, with a message. */
  const addComment = async (noteId: string, comment: NewPublicationComment): Promise<PublicationComment | null> => {
    try {
      const stored = await publicationApi.addComment(token, noteId, comment, accessToken)
      // A retry may return a comment that is already listed. Its old entry is removed first: ids
      // [a, b] and a stored `a` give [b, a].
      if (noteId === note?.id) setComments((before) => [...before.filter(({ id }) => id !== stored.id), stored])
      return stored
    } catch (error) {
      if (isSecretMissing(error)) void load()
      else toast.error(messageOf(error, t('publicNotebook.commentFailed')))
      return null
    }
  }

  // Spreading the tree puts `notebooks`, `notes` and `isShortened` at the top level, where
  // `PublicTree` reads them.
  return {
    token,
    info,
    ...tree,
    state,
    selectedId,
    selectNote,
    note,
    comments,
    isNoteLoading,
    isJoining,
    findNotes,
    verifySecret,
    join,
    addComment,
  }
}

/** The secret was changed, so the user has to enter it again. */
const isSecretMissing = (error: unknown) => codeOf(error) === 'PUBLICATION_SECRET_REQUIRED'

const isStatus = (error: unknown, status: number) => statusOf(error) === status

// `sessionStorage` throws if the browser blocks it. Then each reload asks for the secret again.

function readAccessToken(token: string): string {
  try {
    return sessionStorage.getItem(publicNotebookAccessKey(token)) ?? ''
  } catch {
    return ''
  }
}

/**
 * If storing fails, the token still works until the page is reloaded, as it is also kept in state.
 */
function storeAccessToken(token: string, accessToken: string): void {
  try {
    sessionStorage.setItem(publicNotebookAccessKey(token), accessToken)
  } catch {
    // see above
  }
}
