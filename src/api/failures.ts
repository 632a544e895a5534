import { statusOf } from '@/lib/errors'
import { isServerOffline } from '@/lib/serverOffline'

/**
 * What a failed request means for its caller:
 * - `offline`: the server can't be reached. Nothing was done.
 * - `unconfirmed`: no usable response. The server may have done the work.
 * - `temporary`: the server is busy or broken, or wants a new sign-in. The same request may succeed later.
 * - `rejected`: the server has decided. Sending the same request again changes nothing.
 */
export type FailureKind = 'offline' | 'unconfirmed' | 'temporary' | 'rejected'

export function classifyFailure(error: unknown): FailureKind {
  const status = statusOf(error)
  if (status) {
    // These come from a proxy that got no response in time: the server may still be at work.
    if (status === 502 || status === 503 || status === 504) return 'unconfirmed'
    return status >= 500 || [401, 408, 425, 429].includes(status) ? 'temporary' : 'rejected'
  }
  if (error instanceof TypeError && (isServerOffline.get() || navigator.onLine === false)) return 'offline'
  return error instanceof Error && /^(?:Type|Abort|Syntax)Error$/.test(error.name) ? 'unconfirmed' : 'temporary'
}
