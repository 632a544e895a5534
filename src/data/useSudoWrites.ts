import { useRef } from 'react'
import { withSudo } from '@/api/sudo'
import { type PromptOptions, showPromptDialog } from '@/shell/feedback'

export type SudoWrite = <T>(action: (sudoToken: string) => Promise<T>) => Promise<T | 'cancelled'>

/**
 * Runs requests that require the user's password. The token is reused until the server rejects it. Concurrent requests
 * share one password dialog.
 */
export function useSudoWrites(question: PromptOptions): SudoWrite {
  const token = useRef<string>(null)
  const asking = useRef<Promise<string | null>>(null)

  const ask = () => {
    asking.current ??= showPromptDialog({ ...question, type: 'password' }).finally(() => {
      asking.current = null
    })
    return asking.current
  }

  return async (action) => {
    const done = await withSudo(action, ask, token.current)
    if (!done) return 'cancelled'
    token.current = done.sudoToken
    return done.result
  }
}
