import { getServerUrl, setServerUrl } from '@/api'
import { isAbort } from '@/api/callServer'
import type { User } from '@/api/records'
import { askWhoIsSignedIn, type SignInAnswer } from '@/api/routes/signIn'
import { recordSessionEnd, storeAuthToken } from '@/api/session'
import { type TextIn, t } from '@/i18n'
import type { SignedIn } from './loginFlow'
import { isLoginPageWanted } from './loginPageWanted'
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

const answerTimeout = 8000

/** Signs in with the stored token. Has no effect after `screen` was aborted. */
export async function unlock(show: (step: UnlockStep) => void, screen: AbortSignal): Promise<UnlockResult> {
  if (hasPendingTwoFactorChallenge() || isLoginPageWanted() || !(await isQuickLoginEnabled())) return 'login-page'
  const username = (await getQuickLoginUsername()) ?? ''
  if (screen.aborted) return 'login-page'
  show({ name: 'authenticating', username })
  const kept = await attemptQuickLogin()
  if (kept.ok) {
    show({ name: 'verifying' })
    return screen.aborted ? 'login-page' : signInWith(kept, screen)
  }
  if (kept.reason === 'biometry_unavailable') await disableQuickLogin()
  if (kept.reason !== 'unsupported' && kept.reason !== 'error') return 'login-page'
  return failure('unlockFailed', kept.message)
}

function failure(text: TextIn<'quickLoginUnlock'>, message?: string): { failure: string } {
  return {
    failure: message || t(`quickLoginUnlock.${text}`),
  }
}

/** Makes the server the current one only after it has accepted the token. */
async function signInWith({ token, serverUrl }: QuickLogin, screen: AbortSignal): Promise<UnlockResult> {
  const server = serverUrl || getServerUrl()
  let answer: SignInAnswer
  try {
    const call = { token, timeout: answerTimeout, cache: 'no-store', signal: screen } as const
    answer = await askWhoIsSignedIn(`${server}/api`, call)
  } catch (error) {
    return failure(isAbort(error) ? 'noAnswer' : 'noNetwork')
  }
  const { ok, status, body } = answer
  if (!body) return failure('noAnswer')
  if (status === 401 || status === 403) {
    await disableQuickLogin()
    recordSessionEnd(true)
    return failure('sessionOver')
  }
  if (!ok || !body.id) return failure('noAnswer')
  if (screen.aborted) return 'login-page'
  if (server !== getServerUrl()) setServerUrl(server)
  storeAuthToken(token)
  return { session: { token, user: body as User } }
}
