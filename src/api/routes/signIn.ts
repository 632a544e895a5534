import { callServer, type ServerCall } from '../callServer'
import type { User } from '../records'

/*
 * Requests before the user is signed in, or to check the session. They take the server's URL, which may not be stored
 * yet. They are never queued and never sign anyone out: the caller checks the response.
 */

export interface SignInAnswer {
  ok: boolean
  status: number
  /** null if it isn't JSON, such as the page of a captive portal. */
  body: SignInBody | null
}

/** `token` and `user`; if a second factor is needed, `ticket` and one of three flags; or the user from `/me`. */
export interface SignInBody extends Partial<User> {
  token?: string
  user?: User
  ticket?: string
  requires2FA?: boolean
  requiresTwoFactor?: boolean
  twoFactorRequired?: boolean
  code?: string
  error?: string
}

/** `deviceId` identifies the device in the list of sessions. */
interface Credentials {
  username: string
  password: string
  deviceId: string
}

/** `serverUrl`: '' for the page's origin. */
export function sendPassword(serverUrl: string, credentials: Credentials): Promise<SignInAnswer> {
  return post(`${serverUrl}/api/auth/login`, credentials)
}

interface SecondFactor {
  ticket: string
  code: string
  deviceId: string
}

export function sendSecondFactor(verifyUrl: string, { ticket, code, deviceId }: SecondFactor): Promise<SignInAnswer> {
  return post(verifyUrl, { ticket, code: code.trim(), deviceId })
}

function post(url: string, body: object): Promise<SignInAnswer> {
  const headers = { 'Content-Type': 'application/json' }
  return sendRequest(url, { method: 'POST', token: null, headers, body: JSON.stringify(body) })
}

type SessionCall = Required<Pick<ServerCall, 'token' | 'timeout'>> & Pick<ServerCall, 'cache' | 'signal'>

export const fetchSignedInUser = (apiBase: string, call: SessionCall) => sendRequest(`${apiBase}/me`, call)

function sendRequest(url: string, call: ServerCall): Promise<SignInAnswer> {
  return callServer(url, call, async (response) => {
    const body: SignInBody | null = await response.json().catch((error: unknown) => {
      if (error instanceof SyntaxError) return null
      throw error
    })
    return { ok: response.ok, status: response.status, body }
  })
}
