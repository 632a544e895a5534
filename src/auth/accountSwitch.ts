import { classifyFailure } from '@/api/failures'
import type { User } from '@/api/records'
import { fetchSignedInUser, type SignInAnswer, type SignInBody, sendPassword } from '@/api/routes/signIn'
import { getServerUrl, normalizeServerUrl, setServerUrl } from '@/api/serverAddress'
import { clearCurrentWorkspace, getAuthToken, isSessionOver, storeAuthToken, tokenKey } from '@/api/session'
import { t } from '@/i18n'
import { announce } from '@/lib/events'
import { writeLocalStorage } from '@/lib/localStorage'
import { addressKey } from '@/lib/webOrigin'
import { isDesktopApp } from '@/platform/desktopBridge'
import { saveBeforeLeaving } from '@/shell/saveBeforeLeaving'
import {
  getCurrentAccountId,
  loadAccountHistoryToken,
  markAccountHistoryReauth,
  type SavedAccount,
  saveAccountHistoryRecord,
} from './accountHistory'
import { getDeviceId } from './deviceId'
import { requestLoginPage } from './loginPageRequest'
import { loadRememberedCredentials, type RememberedCredentials } from './rememberLogin'
import './texts'

export type AccountToSwitchTo = Pick<SavedAccount, 'id' | 'serverUrl' | 'username'>

type AccountSwitchResult =
  | { status: 'switched'; token: string; user: User }
  /** The user is signed out, and the login page opens. */
  | { status: 'requires_reauth'; message?: string }
  // In all other cases, the current account stays signed in.
  | { status: 'network_error' | 'failed'; message?: string }
  | { status: 'storage_error' }
  /** Unsaved text couldn't be stored, and the user chose to stay. */
  | { status: 'stayed' }

const pendingKey = 'sorna-account-history-pending-reauth'
const responseTimeout = 8000

/** Ends the current session only after the other account was verified and all text was saved. */
export async function switchToAccount(account: AccountToSwitchTo): Promise<AccountSwitchResult> {
  const stored = await loadAccountHistoryToken(account.id)
  if (!stored.ok) return stored.error === 'TOKEN_UNAVAILABLE' ? signInAgain(account) : { status: 'storage_error' }
  const { token } = stored
  const answer = await answerOrError(
    fetchSignedInUser(`${account.serverUrl}/api`, { token, timeout: responseTimeout, cache: 'no-store' }),
  )
  if (answer instanceof Error) return toNetworkError(answer)
  const { status, body } = answer
  if (isSessionOver({ status, code: body.code })) return signInAgain(account, body.error)
  if (!answer.ok) return { status: 'network_error', message: body.error || `HTTP ${status}` }
  if (!body.id || !body.username) return { status: 'failed', message: t('login.accounts.incomplete') }
  if (!(await saveBeforeLeaving())) return { status: 'stayed' }
  return finishSwitch(account, token, body as User)
}

/** Uses the remembered password if it belongs to this account, otherwise opens the login page. */
async function signInAgain(account: AccountToSwitchTo, message?: string): Promise<AccountSwitchResult> {
  // Before the request, since a second-factor challenge would cover the page.
  if (!(await saveBeforeLeaving())) return { status: 'stayed' }
  const remembered = await loadRememberedCredentials()
  if (!hasPasswordFor(remembered, account)) return showLoginPage(account, message)
  const { username } = account
  const credentials = { username, password: remembered.password, deviceId: getDeviceId() }
  const answer = await answerOrError(sendPassword(account.serverUrl, credentials))
  if (answer instanceof Error) return toNetworkError(answer)
  const { status, body } = answer
  // Here 401 says that the password is wrong.
  const isRetryable = !answer.ok && status !== 401 && classifyFailure({ status }) !== 'rejected'
  if (isRetryable) return { status: 'network_error', message: body.error || `HTTP ${status}` }
  const { token, user } = body
  if (!answer.ok || !token || !user?.id || !user.username) return showLoginPage(account, body.error || message)
  return finishSwitch(account, token, user)
}

async function finishSwitch({ serverUrl }: AccountToSwitchTo, token: string, user: User): Promise<AccountSwitchResult> {
  const saved = await saveAccountHistoryRecord({ serverUrl, token, user })
  if (!saved.ok) console.warn('[accountHistory] save failed:', saved.error)
  setServerUrl(serverUrl)
  clearCurrentWorkspace()
  storeAuthToken(token)
  return { status: 'switched', token, user }
}

async function showLoginPage(account: AccountToSwitchTo, message?: string): Promise<AccountSwitchResult> {
  await markAccountHistoryReauth(account.id)
  const { id, serverUrl, username } = account
  try {
    sessionStorage.setItem(pendingKey, JSON.stringify({ id, serverUrl, username }))
  } catch {
    // The login page then opens without the account's name.
  }
  setServerUrl(serverUrl)
  signOutLocally()
  return { status: 'requires_reauth', message }
}

/** Opens the login page without ending the session, so that the user can switch back. false: the user chose to stay. */
export async function leaveForAnotherAccount(): Promise<boolean> {
  if (!(await saveBeforeLeaving())) return false
  signOutLocally()
  return true
}

function signOutLocally(): void {
  requestLoginPage()
  clearCurrentWorkspace()
  localStorage.removeItem(tokenKey)
  // Keeps the shell from signing in its local account again.
  if (isDesktopApp()) writeLocalStorage('sorna-prefer-cloud', '1')
  announce('sorna:token-changed')
}

/** Returns the account that has to sign in again, and clears it. */
export function takePendingAccountReauth(): AccountToSwitchTo | null {
  try {
    const stored = JSON.parse(sessionStorage.getItem(pendingKey) ?? 'null')
    sessionStorage.removeItem(pendingKey)
    const serverUrl = normalizeServerUrl(stored?.serverUrl)
    if (!stored?.id || !serverUrl || !stored.username) return null
    return { id: String(stored.id), serverUrl, username: String(stored.username) }
  } catch {
    return null
  }
}

export function findCurrentAccountId(accounts: readonly SavedAccount[]): string | undefined {
  if (!getAuthToken()) return undefined
  const current = getCurrentAccountId()
  if (current) return current
  const server = getServerUrl() || location.origin
  return accounts.find(({ serverUrl }) => isSameServer(serverUrl, server))?.id
}

const isSameServer = (one: string, other: string) => addressKey(one) === addressKey(other)

export function hasPasswordFor(
  remembered: RememberedCredentials | null,
  { serverUrl, username }: Omit<AccountToSwitchTo, 'id'>,
): remembered is RememberedCredentials {
  return (
    !!remembered?.hasPassword &&
    remembered.password !== '' &&
    isSameServer(remembered.serverUrl, serverUrl) &&
    remembered.username === username
  )
}

/** Returns an error if there was no response. */
async function answerOrError(request: Promise<SignInAnswer>): Promise<(SignInAnswer & { body: SignInBody }) | Error> {
  try {
    const answer = await request
    return { ...answer, body: answer.body ?? {} }
  } catch (error) {
    return error instanceof Error ? error : new Error()
  }
}

function toNetworkError(error: Error): AccountSwitchResult {
  // Browser messages such as "Failed to fetch" don't help the user.
  const isBrowserMessage = error instanceof TypeError || error.name === 'AbortError'
  return { status: 'network_error', message: isBrowserMessage ? undefined : error.message }
}
