/*
 * Lends a password token to actions by way of `withSudo`. The token and the open dialog are kept
 * in refs, so changing them renders nothing.
 */
import { useRef } from 'react'
import { withSudo } from '@/api/sudo'
import { type PromptOptions, showPromptDialog } from '@/shell/feedback'

export type RunWithSudo = <T>(action: (sudoToken: string) => Promise<T>) => Promise<T | 'cancelled'>

/** The token is reused until the server rejects it. Concurrent requests share one password dialog. */
export function useSudo(promptOptions: PromptOptions): RunWithSudo {
  const token = useRef<string>(null)
  const openPrompt = useRef<Promise<string | null>>(null)

  const askPassword = () => {
    // Cleared after an answer or a failure alike; otherwise later requests would get the old
    // answer.
    openPrompt.current ??= showPromptDialog({ ...promptOptions, type: 'password' }).finally(() => {
      openPrompt.current = null
    })
    return openPrompt.current
  }

  return async (action) => {
    const result = await withSudo(action, askPassword, token.current)
    // The earlier token is kept.
    if (!result) return 'cancelled'
    token.current = result.sudoToken
    return result.result
  }
}
