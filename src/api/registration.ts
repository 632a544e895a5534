/*
 * Creates an account and reads whether a server offers registration. Both requests go to the
 * address passed in, or to the stored base URL if there is none, and send `token: null`. Failed
 * statuses become errors through `readErrorResponse`. Callers that can't handle a failure use
 * `fetchRegisterConfig`, which wraps `getRegisterConfig`.
 */
import { t } from '@/i18n'
import { callServer } from './callServer'
import type { User } from './records'
import { readErrorResponse } from './routeHelpers'
import { getBaseUrl } from './serverAddress'

interface RegistrationRequest {
  username: string
  password: string
  email?: string
  displayName?: string
}

export interface RegisterConfig {
  allowRegistration: boolean
  hasUsers?: boolean
  userCount?: number
}

export function registerAccount(
  request: RegistrationRequest,
  serverAddress?: string,
): Promise<{ token: string; user: User }> {
  const call = {
    method: 'POST',
    token: null,
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(request),
  }
  return callServer(`${apiBaseOf(serverAddress)}/auth/register`, call, async (response) => {
    if (!response.ok) throw await readErrorResponse(response, (status) => t('login.registerFailed', { error: status }))
    return response.json()
  })
}

/** The sign-in page uses the entered server before it is stored. */
function apiBaseOf(serverAddress?: string): string {
  // Trailing slashes are cut first, so `host//` gives `host/api`, not `host///api`. An empty
  // address counts as none. `getBaseUrl()` gets no suffix, because its result already includes the
  // API prefix.
  return serverAddress ? `${serverAddress.replace(/\/+$/, '')}/api` : getBaseUrl()
}

export function getRegisterConfig(serverAddress?: string): Promise<RegisterConfig> {
  return callServer(`${apiBaseOf(serverAddress)}/auth/register/config`, { token: null }, async (response) => {
    if (!response.ok) throw await readErrorResponse(response, (status) => `Request failed: ${status}`)
    return response.json()
  })
}

/** Never throws. If the server doesn't respond, registration is offered, and the server decides when it is sent. */
export function fetchRegisterConfig(serverAddress?: string): Promise<RegisterConfig> {
  // An error status or an unreadable body leads to the same fallback as no response.
  return getRegisterConfig(serverAddress).catch(() => ({ allowRegistration: true }))
}
