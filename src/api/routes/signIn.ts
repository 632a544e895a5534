import { callServer, type ServerCall } from '../callServer'
import type { User } from '../records'

/*
 * What is asked before somebody is signed in, or to find out whether they are. The server may not be the page's own yet, so
 * each of these takes its address. Never queued, never a reason to sign anybody out: the caller judges the answer.
 */

export interface SignInAnswer {
  ok: boolean
  status: number
  /** null: no JSON. Something else than the server may have answered, such as the sign-in page of a hotel's network. */
  body: SignInBody | null
}

/** To a password or a code: `token` and `user`, or the `ticket` for a code. To "who is it?": the user's own fields. */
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

/** `deviceId` names the device in the list of sessions. */
interface Credentials {
  username: string
  password: string
  deviceId: string
}

/** `server`: '' for the page's own. */
export function sendPassword(server: string, credentials: Credentials): Promise<SignInAnswer> {
  return post(`${server}/api/auth/login`, credentials)
}

interface SecondFactor {
  ticket: string
  code: string
  deviceId: string
}

export function sendSecondFactor(address: string, { ticket, code, deviceId }: SecondFactor): Promise<SignInAnswer> {
  return post(address, { ticket, code: code.trim(), deviceId })
}

/** Without a token: nobody is signed in yet. */
function post(address: string, body: object): Promise<SignInAnswer> {
  const headers = { 'Content-Type': 'application/json' }
  return ask(address, { method: 'POST', token: null, headers, body: JSON.stringify(body) })
}

type SessionCall = Required<Pick<ServerCall, 'token' | 'timeout'>> & Pick<ServerCall, 'cache' | 'signal'>

/** Whose session a token is. */
export const askWhoIsSignedIn = (apiBase: string, call: SessionCall) => ask(`${apiBase}/me`, call)

function ask(address: string, call: ServerCall): Promise<SignInAnswer> {
  return callServer(address, call, async (response) => {
    const body: SignInBody | null = await response.json().catch((error: unknown) => {
      if (error instanceof SyntaxError) return null
      throw error
    })
    return { ok: response.ok, status: response.status, body }
  })
}
