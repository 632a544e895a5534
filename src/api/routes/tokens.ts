import { callServer } from '../callServer'
import { apiErrorFrom } from '../request'
import { route } from '../routeHelpers'
import { getBaseUrl } from '../serverAddress'
import { type JsonRequestArguments, type UpdateMergeBase, withBase } from '../updateBody'
import type { NewAccessToken, TokenNotebookOption } from './accounts'

export interface CreatedToken {
  name: string
  token: string
}

export async function getTokenNotebookOptions(): Promise<TokenNotebookOption[]> {
  const { notebooks } = await sendTokenRequest<{ notebooks?: TokenNotebookOption[] }>('/tokens/notebook-options')
  return notebooks ?? []
}

/** The response is the only place where the token's text appears. */
export const createAccessToken = (token: NewAccessToken) => sendTokenRequest<CreatedToken>('/tokens', 'POST', token)

type TokenNotebooks = Pick<NewAccessToken, 'resourceMode' | 'notebookResources'>

/** Returns the notebooks that the token can access now. */
export function changeTokenNotebooks(
  id: string,
  notebooks: TokenNotebooks,
  base: UpdateMergeBase<TokenNotebooks>,
): Promise<Required<Pick<TokenNotebooks, 'notebookResources'>>> {
  return sendTokenRequest(route`/tokens/${id}/resources`, 'PATCH', withBase(notebooks, base))
}

/** Never queued. */
function sendTokenRequest<T>(path: string, ...[method = 'GET', body]: JsonRequestArguments): Promise<T> {
  const call = {
    method,
    credentials: 'include' as const,
    headers: { 'Content-Type': 'application/json' },
    body: body && JSON.stringify(body),
  }
  return callServer(`${getBaseUrl()}${path}`, call, async (response) => {
    // Ignores bodies that aren't JSON, as from a proxy.
    const responseBody: unknown = await response.json().catch(() => ({}))
    if (!response.ok) throw apiErrorFrom(response.status, responseBody, `HTTP ${response.status}`)
    return responseBody as T
  })
}
