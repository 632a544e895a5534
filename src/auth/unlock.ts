/*
 * Signs in with a token that quick login hands over after the system's prompt, and reports the two
 * stages through `onStep`. `unlock` resolves to a session, to a failure text for display, or to
 * 'login-page' when the password form should take over. `signInWith` changes the current server
 * and the stored token last, once the server has answered with a user.
 */
import { getServerUrl, setServerUrl } from '@/api'
import { isAbort } from '@/api/callServer'
import type { User } from '@/api/records'
import { fetchSignedInUser, type SignInAnswer } from '@/api/routes/signIn'
import { recordSessionEnd, storeAuthToken } from '@/api/session'
import { type TextIn, t } from '@/i18n'
import type { SignedIn } from './loginFlow'
import { isLoginPageRequested } from './loginPageRequest'
import {
  attemptQuickLogin,
  disableQuickLogin,
  getQuickLoginUsername,
  isQuickLoginEnabled,
  type QuickLogin,
} from './quickLogin'
import { hasPendingTwoFactorChallenge } from './twoFactorChallenge'
import './texts'

/** "authenticating": the system's prompt is open. */
export type UnlockStep = { name: 'authenticating'; username: string } | { name: 'verifying' }

type UnlockResult = { session: SignedIn } | { failure: string } | 'login-page'

const responseTimeout = 8000

/** Signs in with the stored token. Has no effect after `signal` was aborted. */
export async function unlock(onStep: (step: UnlockStep) => void, signal: AbortSignal): Promise<UnlockResult> {
  if (hasPendingTwoFactorChallenge() || isLoginPageRequested() || !(await isQuickLoginEnabled())) return 'login-page'
  const username = (await getQuickLoginUsername()) ?? ''
  // The lookups above take time. Checking again here keeps the prompt from opening after an abort.
  if (signal.aborted) return 'login-page'
  onStep({ name: 'authenticating', username })
  const quickLogin = await attemptQuickLogin()
  if (quickLogin.ok) {
    onStep({ name: 'verifying' })
    return signal.aborted ? 'login-page' : signInWith(quickLogin, signal)
  }
  if (quickLogin.reason === 'biometry_unavailable') await disableQuickLogin()
  // Only 'unsupported' and 'error' produce a text. Each other reason leads to the login page,
  // including 'biometry_unavailable' once quick login is disabled.
  if (quickLogin.reason !== 'unsupported' && quickLogin.reason !== 'error') return 'login-page'
  return failure('unlockFailed', quickLogin.message)
}

function failure(text: TextIn<'quickLoginUnlock'>, message?: string): { failure: string } {
  return {
    failure: message || t(`quickLoginUnlock.${text}`),
  }
}

/** Makes the server the current one only after it has accepted the token. */
async function signInWith({ token, serverUrl }: QuickLogin, signal: AbortSignal): Promise<UnlockResult> {
  const server = serverUrl || getServerUrl()
  let answer: SignInAnswer
  try {
    const call = { token, timeout: responseTimeout, cache: 'no-store', signal } as const
    answer = await fetchSignedInUser(`${server}/api`, call)
  } catch (error) {
    return failure(isAbort(error) ? 'noAnswer' : 'noNetwork')
  }
  const { ok, status, body } = answer
  // Comes before the status check, so a 401 without a body gives 'noAnswer' and leaves quick login
  // enabled.
  if (!body) return failure('noAnswer')
  if (status === 401 || status === 403) {
    await disableQuickLogin()
    recordSessionEnd(true)
    return failure('sessionOver')
  }
  if (!ok || !body.id) return failure('noAnswer')
  // The last point at which an abort counts. Nothing below awaits, so the server and the token
  // change together.
  if (signal.aborted) return 'login-page'
  if (server !== getServerUrl()) setServerUrl(server)
  storeAuthToken(token)
  return { session: { token, user: body as User } }
}
