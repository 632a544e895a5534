import { callServer } from '../callServer'
import { changed, type JsonRequestArguments, type UpdateMergeBase } from '../changed'
import { apiErrorFrom } from '../request'
import { route } from '../routeHelpers'
import { getBaseUrl } from '../serverAddress'
import type { NewAccessToken, TokenNotebookOption } from './accounts'

export interface CreatedToken {
  name: string
  token: string
}

/** What a new token may be limited to. */
export async function getTokenNotebookOptions(): Promise<TokenNotebookOption[]> {
  const { notebooks } = await accessTokenRequest<{ notebooks?: TokenNotebookOption[] }>('/tokens/notebook-options')
  return notebooks ?? []
}

/** The answer alone holds the token's text. */
export const createAccessToken = (token: NewAccessToken) => accessTokenRequest<CreatedToken>('/tokens', 'POST', token)

type TokenNotebooks = Pick<NewAccessToken, 'resourceMode' | 'notebookResources'>

/** Answers with what the token may open now. */
export function changeTokenNotebooks(
  id: string,
  notebooks: TokenNotebooks,
  base: UpdateMergeBase<TokenNotebooks>,
): Promise<Required<Pick<TokenNotebooks, 'notebookResources'>>> {
  return accessTokenRequest(route`/tokens/${id}/resources`, 'PATCH', changed(notebooks, base))
}

/** Nothing here waits for a better moment: a token is made now, or not at all. */
function accessTokenRequest<T>(path: string, ...[method = 'GET', body]: JsonRequestArguments): Promise<T> {
  const call = {
    method,
    credentials: 'include' as const,
    headers: { 'Content-Type': 'application/json' },
    body: body && JSON.stringify(body),
  }
  return callServer(`${getBaseUrl()}${path}`, call, async (response) => {
    // A body that is no JSON, from a proxy for example, says nothing.
    const answer: unknown = await response.json().catch(() => ({}))
    if (!response.ok) throw apiErrorFrom(response.status, answer, `HTTP ${response.status}`)
    return answer as T
  })
}
