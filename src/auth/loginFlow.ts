import type { User } from '@/api/records'
import { type SignInAnswer, type SignInBody, sendPassword, sendSecondFactor } from '@/api/routes/signIn'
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
  /** The server that issued the ticket. '' for the page's own. */
  server: string
}

/** The server refused the sign-in, with this message. Other errors mean that there was no response. */
export class SignInError extends Error {
  constructor(
    message: string,
    readonly code?: string,
  ) {
    super(message)
  }
}

type SignInStep = { signedIn: SignedIn } | { secondFactor: SecondFactorRequest }

export async function signInWithPassword(server: string, username: string, password: string): Promise<SignInStep> {
  const name = username.trim()
  const question = sendPassword(server, { username: name, password, deviceId: getDeviceId() })
  const answer = await accepted(question, t('auth.loginFailed'))
  const needsCode = answer.requires2FA || answer.requiresTwoFactor || answer.twoFactorRequired
  if (needsCode && answer.ticket) {
    return { secondFactor: { ticket: answer.ticket, username: answer.username || name, server } }
  }
  return { signedIn: completed(answer, t('auth.loginFailed')) }
}

export async function verifySecondFactor({ ticket, server }: SecondFactorRequest, code: string): Promise<SignedIn> {
  const failed = t('auth.twoFactor.verifyFailed')
  const question = sendSecondFactor(`${server}/api/auth/2fa/verify`, { ticket, code, deviceId: getDeviceId() })
  return completed(await accepted(question, failed), failed)
}

/** Throws a `SignInError` unless the request succeeded. */
async function accepted(question: Promise<SignInAnswer>, failed: string): Promise<SignInBody> {
  const answer = await question
  const body = answer.body ?? {}
  if (!answer.ok) throw new SignInError(body.error || failed, body.code)
  return body
}

function completed({ token, user }: SignInBody, failed: string): SignedIn {
  if (!token || !user) throw new SignInError(failed)
  return { token, user }
}

interface RegistrationForm {
  username: string
  password: string
  confirmation: string
}

/** Validates the form. '' if it is valid. */
export function findRegistrationFault({ username, password, confirmation }: RegistrationForm): string {
  if (username.trim().length < 3) return t('auth.usernameInvalid')
  if (password.length < 6) return t('auth.passwordTooShort')
  if (password !== confirmation) return t('auth.passwordMismatch')
  return ''
}
