import { useEffect, useEffectEvent, useState } from 'react'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { on } from '@/lib/events'
import { useObservableValue } from '@/lib/observableValue'
import { toast } from '@/shell/feedback'
import { createConversations, emptyConversation } from './conversations'
import './texts'

const pollInterval = 10_000
/** With the panel closed, comments are only loaded for highlights, and not for notes that are skipped quickly. */
const highlightsDelay = 400

/** The note's comments, loaded every 10 seconds while the panel is open. */
export function useConversation(noteId: string | undefined, isOpen: boolean) {
  const [conversations] = useState(createConversations)
  const conversation = useObservableValue(conversations.byNoteId).get(noteId ?? '') ?? emptyConversation

  /** `isQuiet`: without a message if it fails. */
  const load = useEffectEvent(async (id: string, isQuiet: boolean) => {
    try {
      await (isQuiet ? conversations.load(id, isOpen) : conversations.open(id))
    } catch (error) {
      if (!isQuiet) reportFailure(id, error)
    }
  })

  const reportFailure = useEffectEvent((id: string, error: unknown) => {
    if (isOpen && id === noteId) toast.error(messageOf(error, t('comments.loadFailed')))
  })

  useEffect(() => {
    if (!noteId) return
    if (!isOpen) {
      const timer = setTimeout(() => void load(noteId, true), highlightsDelay)
      return () => clearTimeout(timer)
    }
    void load(noteId, false)
    const poll = () => void load(noteId, true)
    const timer = setInterval(poll, pollInterval)
    window.addEventListener('focus', poll)
    return () => {
      clearInterval(timer)
      window.removeEventListener('focus', poll)
    }
  }, [noteId, isOpen])

  // Splitting a note moves comments to the new notes, and undoing it moves them back.
  useEffect(
    () =>
      on('sorna:knowledge-tree-changed', (change) => noteId && change?.noteId === noteId && void load(noteId, true)),
    [noteId],
  )

  return { conversations, conversation }
}
