import { type TextIn, t } from '@/i18n'
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import { type BiometryPrompt, type BiometryStatus, openBiometry } from '@/platform/biometry'
import { isAndroidApp } from '@/platform/nativeApp'
import { openSecureStorage } from '@/platform/secureStorage'
import './texts'

/*
 * Quick login: the phone stores the user's token and returns it after a fingerprint, face or screen lock. Signing out
 * deletes it.
 */

export interface QuickLogin {
  token: string
  /** '' for the page's own server. */
  serverUrl: string
  username: string
}

type Reason = 'unsupported' | 'not_enabled' | 'biometry_unavailable' | 'user_cancel' | 'error'

const items = {
  token: 'sorna.quickLogin.token',
  serverUrl: 'sorna.quickLogin.serverUrl',
  username: 'sorna.quickLogin.username',
  enabled: 'sorna.quickLogin.enabled',
} as const

const askedKey = 'sorna-quickLogin-asked'
const noBiometry: BiometryStatus = { available: false, deviceSecure: false, type: '', reason: '' }
export const isQuickLoginPlatformSupported = isAndroidApp

const promptFailures: Record<string, Reason> = {
  userCancel: 'user_cancel',
  appCancel: 'user_cancel',
  systemCancel: 'user_cancel',
  biometryNotAvailable: 'biometry_unavailable',
  biometryNotEnrolled: 'biometry_unavailable',
  passcodeNotSet: 'biometry_unavailable',
  noDeviceCredential: 'biometry_unavailable',
  biometryLockout: 'biometry_unavailable',
}

// ---- the plug-ins; null if the app lacks them ----

export async function checkBiometry(): Promise<BiometryStatus> {
  try {
    return (await (await lentBiometry())?.check()) ?? noBiometry
  } catch (error) {
    console.warn('[quickLogin] checkBiometry failed:', error)
    return noBiometry
  }
}

const lentStorage = () => lent('secure-storage', openSecureStorage)

async function lent<T>(name: string, open: () => Promise<T>): Promise<T | null> {
  if (!isQuickLoginPlatformSupported()) return null
  try {
    return await open()
  } catch (error) {
    console.warn(`[quickLogin] ${name} load failed:`, error)
    return null
  }
}

const lentBiometry = () => lent('biometric-auth', openBiometry)

async function hasLock(): Promise<boolean> {
  const { available, deviceSecure } = await checkBiometry()
  return available || deviceSecure
}

const failureOf = (error: unknown) => (error ?? {}) as { code?: unknown; message?: string }

// ---- stored items ----

/** Earlier versions stored the flag in other formats. */
export const isQuickLoginEnabled = async () => [true, 'true', 1, '1'].includes((await readItem('enabled')) as never)

/** null if missing or unreadable. */
async function readItem(name: keyof typeof items): Promise<unknown> {
  try {
    return (await (await lentStorage())?.get(items[name])) ?? null
  } catch {
    return null
  }
}

export const getQuickLoginUsername = async () => textOrNull(await readItem('username'))

const textOrNull = (value: unknown) => (typeof value === 'string' ? value : null)

type EnableResult = { ok: true } | { ok: false; error: string }

export async function enableQuickLogin({ token, serverUrl, username }: QuickLogin): Promise<EnableResult> {
  const refuse = (reason: TextIn<'quickLogin'>) => ({ ok: false, error: t(`quickLogin.${reason}`) }) as const
  if (!isQuickLoginPlatformSupported()) return refuse('unsupported')
  if (!token) return refuse('noToken')
  const [storage, biometry] = await Promise.all([lentStorage(), lentBiometry()])
  if (!storage || !biometry) return refuse('noService')
  if (!(await hasLock())) return refuse('noLock')
  try {
    await biometry.confirm(promptOf('enableTitle', 'enableTitle', 'cancel'))
  } catch (error) {
    return { ok: false, error: failureOf(error).message || t('quickLogin.cancelled') }
  }
  try {
    await storage.set(items.token, token)
    await storage.set(items.serverUrl, serverUrl)
    await storage.set(items.username, username)
    await storage.set(items.enabled, 'true')
    return { ok: true }
  } catch (error) {
    await disableQuickLogin()
    return { ok: false, error: failureOf(error).message || t('quickLogin.saveFailed') }
  }
}

/** If one item can't be removed, the others still are. */
export async function disableQuickLogin(): Promise<void> {
  const storage = await lentStorage()
  for (const key of Object.values(items)) {
    await storage?.remove(key).catch((error) => console.warn('[quickLogin] disable cleanup failed:', error))
  }
}

// ---- signing in with it ----

type QuickLoginResult = ({ ok: true } & QuickLogin) | { ok: false; reason: Reason; message?: string }

export async function attemptQuickLogin(): Promise<QuickLoginResult> {
  const [storage, biometry] = await Promise.all([lentStorage(), lentBiometry()])
  if (!storage || !biometry) return { ok: false, reason: 'unsupported' }
  if (!(await isQuickLoginEnabled())) return { ok: false, reason: 'not_enabled' }
  if (!(await hasLock())) return { ok: false, reason: 'biometry_unavailable' }
  try {
    await biometry.confirm(promptOf('unlock', 'unlockTitle', 'usePassword'))
  } catch (error) {
    const { code, message } = failureOf(error)
    return { ok: false, reason: promptFailures[String(code)] ?? 'error', message }
  }
  try {
    const read = async (name: keyof typeof items) => textOrNull(await storage.get(items[name])) ?? ''
    const token = await read('token')
    if (token) return { ok: true, token, serverUrl: await read('serverUrl'), username: await read('username') }
  } catch (error) {
    return { ok: false, reason: 'error', message: failureOf(error).message }
  }
  await disableQuickLogin()
  return { ok: false, reason: 'not_enabled' }
}

function promptOf(
  reason: TextIn<'quickLogin'>,
  title: TextIn<'quickLogin'>,
  cancel: TextIn<'quickLogin'>,
): BiometryPrompt {
  return {
    reason: t(`quickLogin.${reason}`),
    title: t(`quickLogin.${title}`),
    subtitle: t('quickLogin.confirm'),
    cancelTitle: t(`quickLogin.${cancel}`),
  }
}

// ---- the offer, made once on each device ----

export const hasAskedEnroll = () => !!readLocalStorage(askedKey)

export const markEnrollAsked = () => writeLocalStorage(askedKey, String(Date.now()))
