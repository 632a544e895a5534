import { useCallback, useEffect, useRef, useState } from 'react'
import { nextWriteStamp } from '@/api/writeStamps'
import { emptyComment, remainderAfterSend, remainderAfterUnconfirmedSend, withCommentText } from '../unsentComment'
import { type GuestDraft, keepGuestComment, takeOverGuestComment } from './guestDrafts'

interface Said {
  id: string
  content: string
}

/** With its step, it corrects what an earlier attempt had brought to the server. */
type Saying = Said & { step: string }

/** What a guest is about to say at a place, kept with every key. `comments`: what was said there. */
export function useGuestComment(place: string, comments: readonly Said[], publication?: string) {
  const [comment, setComment] = useState(() => takeOverGuestComment(place))
  const latest = useRef(comment)
  const [isSending, setSending] = useState(false)

  const change = useCallback(
    (next: typeof comment) => {
      latest.current = next
      setComment(next)
      keepGuestComment(place, next, publication)
    },
    [place, publication],
  )

  useEffect(() => {
    // A page had sent it that didn't live to hear of it.
    const arrived = isSending ? undefined : comments.find(({ id }) => id === latest.current.id)
    if (!arrived) return
    const rest = remainderAfterUnconfirmedSend(latest.current, arrived.content)
    // Other words than it had sent keep their id, and so correct it.
    if (rest.text !== latest.current.text) change(rest)
  }, [comments, isSending, change])

  /** `say` answers with what the server has by then, or null. */
  const send = async (say: (saying: Saying) => Promise<Said | null>) => {
    if (isSending) return
    setSending(true)
    for (let isWhole = false; !isWhole && latest.current.id; ) {
      const { id, text } = latest.current
      const said = await say({ id, content: text.trim(), step: nextWriteStamp() })
      if (said) change(remainderAfterSend(latest.current, said.content))
      // An earlier attempt may have arrived with other words, which somebody has answered since: then the rest follows.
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
