import { statusOf } from '@/lib/errors'
import { isServerOffline } from '@/lib/serverOffline'
import { wait } from '@/lib/wait'

const firstPause = 1000
const maxPause = 10_000
const patience = 2 * 60_000

/**
 * For work whose answer may get lost. The server does each request once, so the same one is sent again until it says how the
 * work has ended; nothing is called failed that was done. `isInVain`: after this failure, nobody goes on waiting.
 */
export async function retryUntilConfirmed<T>(ask: () => Promise<T>, isInVain = (_error: unknown) => false): Promise<T> {
  const since = Date.now()
  for (let pause = firstPause; ; pause = Math.min(maxPause, 2 * pause)) {
    try {
      return await ask()
    } catch (error) {
      if (!isUnconfirmed(error) || isInVain(error) || Date.now() - since > patience) throw error
    }
    await wait(pause)
  }
}

/** The line broke, or a proxy gave up waiting: neither says what the server has done. */
export function isUnconfirmed(error: unknown): boolean {
  const status = statusOf(error)
  return status === undefined
    ? error instanceof Error && /^(?:Type|Abort|Syntax)Error$/.test(error.name)
    : isOfProxy(status)
}

const isOfProxy = (status: number) => status === 502 || status === 503 || status === 504

/** The server takes nothing at the moment. One that only keeps silent may be at work. */
export const isOfflineError = (error: unknown) =>
  error instanceof TypeError && (isServerOffline.get() || navigator.onLine === false)
