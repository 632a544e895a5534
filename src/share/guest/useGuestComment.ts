import { useCallback, useEffect, useRef, useState } from 'react'
import { emptyComment, remainderAfterSend, remainderAfterUnconfirmedSend, withCommentText } from '../unsentComment'
import { type GuestDraft, keepGuestComment, takeOverGuestComment } from './guestDrafts'

interface StoredComment {
  id: string
  content: string
}

/** The comment field of guests. `noteKey`: see `keepGuestComment`. `comments`: the stored ones of the same note. */
export function useGuestComment(noteKey: string, comments: readonly StoredComment[], publication?: string) {
  const [comment, setComment] = useState(() => takeOverGuestComment(noteKey))
  const latest = useRef(comment)
  const [isSending, setSending] = useState(false)
  const sentId = useRef('')

  const saveComment = useCallback(
    (next: typeof comment) => {
      latest.current = next
      setComment(next)
      keepGuestComment(noteKey, next, publication)
    },
    [noteKey, publication],
  )

  useEffect(() => {
    // The server may have the comment already, if the response was lost or the page was closed before it arrived.
    const storedComment = isSending ? undefined : comments.find(({ id }) => id === latest.current.id)
    if (!storedComment) return
    const getRemainder = sentId.current === storedComment.id ? remainderAfterSend : remainderAfterUnconfirmedSend
    saveComment(getRemainder(latest.current, storedComment.content))
  }, [comments, isSending, saveComment])

  /** `request` sends a comment and resolves to the stored one, or to null if that failed. */
  const send = async (request: (comment: StoredComment) => Promise<StoredComment | null>) => {
    if (isSending) return
    setSending(true)
    for (let isDone = false; !isDone && latest.current.id; ) {
      const { id, text } = latest.current
      sentId.current = id
      const stored = await request({ id, content: text.trim() })
      const isConfirmed = stored?.content === text.trim()
      if (stored) saveComment(remainderAfterSend(latest.current, stored.content, isConfirmed))
      // If the server had already stored an earlier attempt with another text, the rest is sent as a new comment.
      isDone = !stored || isConfirmed
    }
    setSending(false)
  }

  return {
    text: comment.text,
    setText: (text: string) => saveComment(withCommentText(latest.current, text)),
    isSending,
    send,
  }
}

/** The guest's unsent comment if the comment field is hidden, since they may no longer comment (`isClosed`). */
export function useUnsendableComment(noteKey: string, isClosed: boolean) {
  const [draft, setDraft] = useState<GuestDraft | null>(null)
  useEffect(() => {
    const { text } = isClosed ? takeOverGuestComment(noteKey) : emptyComment
    const fields = { title: '', content: text, contentText: text, contentFormat: 'markdown' as const }
    setDraft(text.trim() ? { ...fields, writtenAt: Date.now() } : null)
  }, [noteKey, isClosed])
  const remove = () => {
    keepGuestComment(noteKey, emptyComment)
    setDraft(null)
  }
  return { draft, remove }
}
