import { useCallback, useEffect, useRef, useState } from 'react'
import { emptyComment, remainderAfterSend, remainderAfterUnconfirmedSend, withCommentText } from '../unsentComment'
import { type GuestDraft, keepGuestComment, takeOverGuestComment } from './guestDrafts'

interface StoredComment {
  id: string
  content: string
}

/**
 * The comment field of guests. Each change is stored on the device. `place`: see `keepGuestComment`. `comments`: the
 * stored comments of the same note.
 */
export function useGuestComment(place: string, comments: readonly StoredComment[], publication?: string) {
  const [comment, setComment] = useState(() => takeOverGuestComment(place))
  const latest = useRef(comment)
  const [isSending, setSending] = useState(false)
  /** Id of the comment that this page has sent last. */
  const sentId = useRef('')

  const change = useCallback(
    (next: typeof comment) => {
      latest.current = next
      setComment(next)
      keepGuestComment(place, next, publication)
    },
    [place, publication],
  )

  useEffect(() => {
    // The server may have the comment already, if the response was lost or the page was closed before it arrived.
    const arrived = isSending ? undefined : comments.find(({ id }) => id === latest.current.id)
    if (!arrived) return
    const remainderOf = sentId.current === arrived.id ? remainderAfterSend : remainderAfterUnconfirmedSend
    change(remainderOf(latest.current, arrived.content))
  }, [comments, isSending, change])

  /** `request` sends a comment and resolves to the stored one, or to null if that failed. */
  const send = async (request: (comment: StoredComment) => Promise<StoredComment | null>) => {
    if (isSending) return
    setSending(true)
    for (let isWhole = false; !isWhole && latest.current.id; ) {
      const { id, text } = latest.current
      sentId.current = id
      const stored = await request({ id, content: text.trim() })
      if (stored) change(remainderAfterSend(latest.current, stored.content))
      // If the server had already stored an earlier attempt with another text, the rest is sent as a new comment.
      isWhole = !stored || stored.content === text.trim()
    }
    setSending(false)
  }

  return { text: comment.text, write: (text: string) => change(withCommentText(latest.current, text)), isSending, send }
}

/** The guest's unsent comment if the comment field is hidden, since they may no longer comment (`isClosed`). */
export function useUnsendableComment(place: string, isClosed: boolean) {
  const [draft, setDraft] = useState<GuestDraft | null>(null)
  useEffect(() => {
    const { text } = isClosed ? takeOverGuestComment(place) : emptyComment
    const fields = { title: '', content: text, contentText: text, contentFormat: 'markdown' as const }
    setDraft(text.trim() ? { ...fields, writtenAt: Date.now() } : null)
  }, [place, isClosed])
  const drop = () => {
    keepGuestComment(place, emptyComment)
    setDraft(null)
  }
  return { draft, drop }
}
