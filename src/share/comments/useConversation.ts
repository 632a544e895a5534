import { useEffect, useEffectEvent, useState } from 'react'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { on } from '@/lib/events'
import { useObservableValue } from '@/lib/observableValue'
import { toast } from '@/shell/feedback'
import { createConversations, emptyConversation } from './conversations'
import './texts'

const pollEvery = 10_000
/** Nobody waits for highlights, and whoever looks through notes passes many. */
const quietDelay = 400

/** What is said beside the note, asked for again and again while its panel is open. */
export function useConversation(noteId: string | undefined, isOpen: boolean) {
  const [conversations] = useState(createConversations)
  const conversation = useObservableValue(conversations.all).get(noteId ?? '') ?? emptyConversation

  /** The note reads well without its comments, so only its open panel speaks of failures. */
  const load = useEffectEvent(async (id: string, isQuiet: boolean) => {
    try {
      await (isQuiet ? conversations.load(id, isOpen) : conversations.open(id))
    } catch (error) {
      if (!isQuiet) toldOf(id, error)
    }
  })

  const toldOf = useEffectEvent((id: string, error: unknown) => {
    if (isOpen && id === noteId) toast.error(messageOf(error, t('comments.loadFailed')))
  })

  useEffect(() => {
    if (!noteId) return
    if (!isOpen) {
      const timer = setTimeout(() => void load(noteId, true), quietDelay)
      return () => clearTimeout(timer)
    }
    void load(noteId, false)
    const poll = () => void load(noteId, true)
    const timer = setInterval(poll, pollEvery)
    window.addEventListener('focus', poll)
    return () => {
      clearInterval(timer)
      window.removeEventListener('focus', poll)
    }
  }, [noteId, isOpen])

  // A note that is split gives the remarks on its chapters away, and has them back when that is undone.
  useEffect(
    () =>
      on('sorna:knowledge-tree-changed', (change) => noteId && change?.noteId === noteId && void load(noteId, true)),
    [noteId],
  )

  return { conversations, conversation }
}
