import { useRef } from 'react'
import { withSudo } from '@/api/sudo'
import { type PromptOptions, showPromptDialog } from '@/shell/feedback'

export type SudoWrite = <T>(action: (sudoToken: string) => Promise<T>) => Promise<T | 'cancelled'>

/**
 * Writes that the server protects with the password. One screen keeps one token, and asks again only when the server
 * does; one open question serves everything that waits for it.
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
