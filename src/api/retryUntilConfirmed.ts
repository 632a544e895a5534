import { retryDelay } from '@/lib/retryBackoff'
import { wait } from '@/lib/wait'
import { classifyFailure } from './failures'

const patience = 2 * 60_000

/**
 * For work whose answer may get lost. The server does each request once, so the same one is sent again until it says how the
 * work has ended; nothing is called failed that was done. `isInVain`: after this failure, nobody goes on waiting.
 */
export async function retryUntilConfirmed<T>(ask: () => Promise<T>, isInVain = (_error: unknown) => false): Promise<T> {
  const since = Date.now()
  for (let failures = 0; ; failures += 1) {
    try {
      return await ask()
    } catch (error) {
      const isAnswered = !['offline', 'unconfirmed'].includes(classifyFailure(error))
      if (isAnswered || isInVain(error) || Date.now() - since > patience) throw error
    }
    await wait(retryDelay(failures))
  }
}
