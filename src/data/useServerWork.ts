import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { messageOf } from '@/lib/errors'
import type { Message } from './parts'
import './texts'

/**
 * Runs the server actions of a panel. `running`: the current one. `message`: the last result, for a `Notice`.
 * `fallback`: the text for errors without a message, or a function that adds the error's message to a text.
 */
export function useServerWork<T extends string>() {
  const { t } = useTranslation()
  const [running, setRunning] = useState<T | null>(null)
  const [message, setMessage] = useState<Message | null>(null)

  const run = async (
    actionName: T,
    action: () => Promise<Message | null>,
    fallback: string | ((error: string) => string),
  ): Promise<void> => {
    setRunning(actionName)
    setMessage(null)
    try {
      setMessage(await action())
    } catch (error) {
      const text =
        typeof fallback === 'string' ? messageOf(error, fallback) : fallback(messageOf(error, t('dataFailure.unknown')))
      setMessage({ kind: 'error', text })
    }
    setRunning(null)
  }

  return { running, message, setMessage, run }
}
