/*
 * Turns a password, or the code that may have to follow it, into a token with its user.
 * signInWithPassword ends either signed in or with a ticket, which the caller hands to
 * verifySecondFactor together with the code. Both share two checks: requireAccepted turns a
 * refusal into a SignInError, and toSignedIn demands a complete answer. A request that rejects
 * passes through both unchanged, so callers can tell it from a refusal.
 */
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
  const request = sendPassword(server, { username: name, password, deviceId: getDeviceId() })
  const answer = await requireAccepted(request, t('auth.loginFailed'))
  // One of the three flags is enough, but only together with a ticket. Without a ticket, the
  // answer is read as a finished sign-in and fails in toSignedIn unless it has a token and a user.
  const needsCode = answer.requires2FA || answer.requiresTwoFactor || answer.twoFactorRequired
  if (needsCode && answer.ticket) {
    return { secondFactor: { ticket: answer.ticket, username: answer.username || name, server } }
  }
  return { signedIn: toSignedIn(answer, t('auth.loginFailed')) }
}

export async function verifySecondFactor({ ticket, server }: SecondFactorRequest, code: string): Promise<SignedIn> {
  const failureMessage = t('auth.twoFactor.verifyFailed')
  const request = sendSecondFactor(`${server}/api/auth/2fa/verify`, { ticket, code, deviceId: getDeviceId() })
  return toSignedIn(await requireAccepted(request, failureMessage), failureMessage)
}

async function requireAccepted(request: Promise<SignInAnswer>, failureMessage: string): Promise<SignInBody> {
  const answer = await request
  const body = answer.body ?? {}
  // An empty error text counts as none, so the failure message takes its place.
  if (!answer.ok) throw new SignInError(body.error || failureMessage, body.code)
  return body
}

function toSignedIn({ token, user }: SignInBody, failureMessage: string): SignedIn {
  if (!token || !user) throw new SignInError(failureMessage)
  return { token, user }
}

interface RegistrationForm {
  username: string
  password: string
  confirmation: string
}

/** Validates the form. '' if it is valid. */
export function validateRegistration({ username, password, confirmation }: RegistrationForm): string {
  // Spaces around the name don't count: ' ab ' has length 2 after trimming and is refused. The
  // password is measured as typed, spaces included.
  if (username.trim().length < 3) return t('auth.usernameInvalid')
  if (password.length < 6) return t('auth.passwordTooShort')
  if (password !== confirmation) return t('auth.passwordMismatch')
  return ''
}
