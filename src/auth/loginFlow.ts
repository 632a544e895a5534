import { callServer } from '@/api/callServer'
import type { User } from '@/api/records'
import { t } from '@/i18n'
import { getDeviceId } from './deviceId'
import './texts'

export interface SignedIn {
  token: string
  user: User
}

export interface SecondFactorRequest {
  ticket: string
  username: string
  /** The server that gave the ticket; empty: the page's own. */
  server: string
}

/** A refusal in the server's own words. Anything else that goes wrong is a plain error: no answer came. */
export class SignInError extends Error {
  constructor(
    message: string,
    readonly code?: string,
  ) {
    super(message)
  }
}

type SignInAnswer = { signedIn: SignedIn } | { secondFactor: SecondFactorRequest }

export async function signInWithPassword(server: string, username: string, password: string): Promise<SignInAnswer> {
  const name = username.trim()
  const answer = await post(`${server}/api/auth/login`, { username: name, password }, t('auth.loginFailed'))
  const needsCode = answer.requires2FA || answer.requiresTwoFactor || answer.twoFactorRequired
  if (needsCode && answer.ticket) {
    return { secondFactor: { ticket: answer.ticket, username: answer.username || name, server } }
  }
  return { signedIn: completed(answer, t('auth.loginFailed')) }
}

export async function verifySecondFactor({ ticket, server }: SecondFactorRequest, code: string): Promise<SignedIn> {
  const failed = t('auth.twoFactor.verifyFailed')
  return completed(await post(`${server}/api/auth/2fa/verify`, { ticket, code: code.trim() }, failed), failed)
}

type Answer = Partial<SignedIn> & {
  ticket?: string
  username?: string
  requires2FA?: boolean
  requiresTwoFactor?: boolean
  twoFactorRequired?: boolean
  error?: string
  code?: string
}

/** Without a token: nobody is signed in yet. */
function post(address: string, body: object, failed: string): Promise<Answer> {
  const call = {
    method: 'POST',
    token: null,
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ ...body, deviceId: getDeviceId() }),
  }
  return callServer(address, call, async (response) => {
    const answer: Answer = (await response.json().catch(() => null)) ?? {}
    if (!response.ok) throw new SignInError(answer.error || failed, answer.code)
    return answer
  })
}

function completed({ token, user }: Answer, failed: string): SignedIn {
  if (!token || !user) throw new SignInError(failed)
  return { token, user }
}

interface RegistrationForm {
  username: string
  password: string
  confirmation: string
}

/** What the form itself can tell; nothing, where there is nothing to complain about. */
export function findRegistrationFault({ username, password, confirmation }: RegistrationForm): string {
  if (username.trim().length < 3) return t('auth.usernameInvalid')
  if (password.length < 6) return t('auth.passwordTooShort')
  if (password !== confirmation) return t('auth.passwordMismatch')
  return ''
}
