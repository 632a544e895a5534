import { getBaseUrl } from '@/api'
import { callServer } from '@/api/callServer'

/** Nothing here waits for a better moment: a token is made now, or not at all. */
export function accessTokenRequest<T>(path: string, method = 'GET', body?: object): Promise<T> {
  const call = {
    method,
    credentials: 'include' as const,
    headers: { 'Content-Type': 'application/json' },
    body: body && JSON.stringify(body),
  }
  return callServer(`${getBaseUrl()}${path}`, call, async (response) => {
    // A body that is no JSON, from a proxy for example, says nothing.
    const answer = (await response.json().catch(() => ({}))) as { error?: string } | null
    if (!response.ok) throw new Error(answer?.error || `HTTP ${response.status}`)
    return answer as T
  })
}
