import { retryDelay } from '@/lib/retryBackoff'
import { wait } from '@/lib/wait'
import { classifyFailure } from './failures'

const maxDuration = 2 * 60_000

/**
 * Repeats a request until the server confirms or rejects it, for at most two minutes. Only for requests that the server
 * runs once, however often they are sent. `isFinal`: true for failures after which a retry is pointless.
 */
export async function retryUntilConfirmed<T>(send: () => Promise<T>, isFinal = (_error: unknown) => false): Promise<T> {
  const startedAt = Date.now()
  for (let failures = 0; ; failures += 1) {
    try {
      return await send()
    } catch (error) {
      const isAnswered = !['offline', 'unconfirmed'].includes(classifyFailure(error))
      if (isAnswered || isFinal(error) || Date.now() - startedAt > maxDuration) throw error
    }
    await wait(retryDelay(failures))
  }
}
