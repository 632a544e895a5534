import { useCallback, useEffect, useRef, useState } from 'react'
import { emptyComment, remainderAfterSend, remainderAfterUnconfirmedSend, withCommentText } from '../unsentComment'
import { type GuestDraft, keepGuestComment, takeOverGuestComment } from './guestDrafts'

interface Said {
  id: string
  content: string
}

/** What a guest is about to say at a place, kept with every key. `comments`: what was said there. */
export function useGuestComment(place: string, comments: readonly Said[], publication?: string) {
  const [comment, setComment] = useState(() => takeOverGuestComment(place))
  const latest = useRef(comment)
  const [isSending, setSending] = useState(false)
  /** The id under which this page has sent something last. */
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
    // It had arrived, though its answer got lost, or the page that had sent it.
    const arrived = isSending ? undefined : comments.find(({ id }) => id === latest.current.id)
    if (!arrived) return
    const restOf = sentId.current === arrived.id ? remainderAfterSend : remainderAfterUnconfirmedSend
    change(restOf(latest.current, arrived.content))
  }, [comments, isSending, change])

  /** `say` answers with what the server has by then, or null. */
  const send = async (say: (comment: Said) => Promise<Said | null>) => {
    if (isSending) return
    setSending(true)
    for (let isWhole = false; !isWhole && latest.current.id; ) {
      const { id, text } = latest.current
      sentId.current = id
      const said = await say({ id, content: text.trim() })
      if (said) change(remainderAfterSend(latest.current, said.content))
      // An earlier attempt had arrived with another text, which stays: this one is a comment of its own.
      isWhole = !said || said.content === text.trim()
    }
    setSending(false)
  }

  return { text: comment.text, write: (text: string) => change(withCommentText(latest.current, text)), isSending, send }
}

/** What somebody was saying when the place was closed to them: no field holds it any more. */
export function useUnsendableComment(place: string, isSilenced: boolean) {
  const [draft, setDraft] = useState<GuestDraft | null>(null)
  useEffect(() => {
    const { text } = isSilenced ? takeOverGuestComment(place) : emptyComment
    const words = { title: '', content: text, contentText: text, contentFormat: 'markdown' as const }
    setDraft(text.trim() ? { ...words, writtenAt: Date.now() } : null)
  }, [place, isSilenced])
  const drop = () => {
    keepGuestComment(place, emptyComment)
    setDraft(null)
  }
  return { draft, drop }
}
