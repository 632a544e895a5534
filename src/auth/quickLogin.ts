/*
 * Keeps one sign-in in the secure storage of the Android app and hands it back after the device's
 * own prompt. Enabling and signing in follow the same path: open both plug-ins, require a screen
 * lock, show the prompt, and only then write or read the token. Elsewhere the plug-ins come back
 * as null, so reads find nothing and both actions are refused. The four stored items form one unit
 * whose flag is written last. The mark that the offer was made is in local storage and independent
 * of them.
 */
import { type TextIn, t } from '@/i18n'
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import { type BiometryPrompt, type BiometryStatus, openBiometry } from '@/platform/biometry'
import { isAndroidApp } from '@/platform/nativeApp'
import { openSecureStorage } from '@/platform/secureStorage'
import './texts'

/* The phone stores the user's token and returns it after a fingerprint, face or screen lock. Signing out deletes it. */

export interface QuickLogin {
  token: string
  /** '' for the page's own server. */
  serverUrl: string
  username: string
}

type Reason = 'unsupported' | 'not_enabled' | 'biometry_unavailable' | 'user_cancel' | 'error'

const storageKeys = {
  token: 'sorna.quickLogin.token',
  serverUrl: 'sorna.quickLogin.serverUrl',
  username: 'sorna.quickLogin.username',
  enabled: 'sorna.quickLogin.enabled',
} as const

const askedKey = 'sorna-quickLogin-asked'
/**
 * The answer without a plug-in or after a failed check. Both flags are false, so hasScreenLock
 * refuses.
 */
const noBiometry: BiometryStatus = { available: false, deviceSecure: false, type: '', reason: '' }
export const isQuickLoginPlatformSupported = isAndroidApp

/**
 * Maps the plug-in's error codes to reasons. A code that is missing here becomes 'error' in
 * attemptQuickLogin.
 */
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
    return (await (await getBiometry())?.check()) ?? noBiometry
  } catch (error) {
    console.warn('[quickLogin] checkBiometry failed:', error)
    return noBiometry
  }
}

const getSecureStorage = () => openPlugin('secure-storage', openSecureStorage)

/**
 * Another platform and a failed load both give null, so callers need just one test and no catch.
 */
async function openPlugin<T>(name: string, open: () => Promise<T>): Promise<T | null> {
  if (!isQuickLoginPlatformSupported()) return null
  try {
    // The await keeps a rejection inside this try. Returning the bare promise would let it reach
    // the caller.
    return await open()
  } catch (error) {
    console.warn(`[quickLogin] ${name} load failed:`, error)
    return null
  }
}

const getBiometry = () => openPlugin('biometric-auth', openBiometry)

async function hasScreenLock(): Promise<boolean> {
  const { available, deviceSecure } = await checkBiometry()
  // Either one is enough: with available false and deviceSecure true, the phone still qualifies.
  return available || deviceSecure
}

/**
 * Anything can be thrown, even null or undefined. The empty object lets callers read code and
 * message without a second failure.
 */
const toPluginError = (error: unknown) => (error ?? {}) as { code?: unknown; message?: string }

// ---- stored items ----

/** Earlier versions stored the flag in other formats. */
export const isQuickLoginEnabled = async () => [true, 'true', 1, '1'].includes((await readItem('enabled')) as never)

/** null if missing or unreadable. */
async function readItem(name: keyof typeof storageKeys): Promise<unknown> {
  try {
    return (await (await getSecureStorage())?.get(storageKeys[name])) ?? null
  } catch {
    return null
  }
}

export const getQuickLoginUsername = async () => textOrNull(await readItem('username'))

const textOrNull = (value: unknown) => (typeof value === 'string' ? value : null)

type EnableResult = { ok: true } | { ok: false; error: string }

export async function enableQuickLogin({ token, serverUrl, username }: QuickLogin): Promise<EnableResult> {
  // The const assertion keeps `ok` as the literal false, which EnableResult needs to tell its two
  // cases apart.
  const refuse = (reason: TextIn<'quickLogin'>) => ({ ok: false, error: t(`quickLogin.${reason}`) }) as const
  if (!isQuickLoginPlatformSupported()) return refuse('unsupported')
  // An empty token would turn the feature on with nothing to return, and attemptQuickLogin would
  // delete it all again.
  if (!token) return refuse('noToken')
  const [storage, biometry] = await Promise.all([getSecureStorage(), getBiometry()])
  if (!storage || !biometry) return refuse('noService')
  if (!(await hasScreenLock())) return refuse('noLock')
  try {
    // Nothing has been written yet, so a cancelled prompt leaves an earlier stored login as it
    // was.
    await biometry.confirm(createPrompt('enableTitle', 'enableTitle', 'cancel'))
  } catch (error) {
    return { ok: false, error: toPluginError(error).message || t('quickLogin.cancelled') }
  }
  try {
    // The order matters: the flag comes last, so a first setup that is interrupted halfway still
    // counts as not enabled.
    await storage.set(storageKeys.token, token)
    await storage.set(storageKeys.serverUrl, serverUrl)
    await storage.set(storageKeys.username, username)
    await storage.set(storageKeys.enabled, 'true')
    return { ok: true }
  } catch (error) {
    // A partial write could mix the new token with an old server or name, so everything goes,
    // including a login stored before.
    await disableQuickLogin()
    return { ok: false, error: toPluginError(error).message || t('quickLogin.saveFailed') }
  }
}

/** If one item can't be removed, the others still are. */
export async function disableQuickLogin(): Promise<void> {
  const storage = await getSecureStorage()
  for (const key of Object.values(storageKeys)) {
    // Without storage, the optional chain skips the catch as well, and the loop does nothing.
    await storage?.remove(key).catch((error) => console.warn('[quickLogin] disable cleanup failed:', error))
  }
}

// ---- signing in with it ----

type QuickLoginResult = ({ ok: true } & QuickLogin) | { ok: false; reason: Reason; message?: string }

export async function attemptQuickLogin(): Promise<QuickLoginResult> {
  const [storage, biometry] = await Promise.all([getSecureStorage(), getBiometry()])
  if (!storage || !biometry) return { ok: false, reason: 'unsupported' }
  // Tested before the prompt, so that nobody has to unlock for a login that isn't there.
  if (!(await isQuickLoginEnabled())) return { ok: false, reason: 'not_enabled' }
  if (!(await hasScreenLock())) return { ok: false, reason: 'biometry_unavailable' }
  try {
    await biometry.confirm(createPrompt('unlock', 'unlockTitle', 'usePassword'))
  } catch (error) {
    const { code, message } = toPluginError(error)
    // A missing code becomes the text 'undefined', which isn't in the table and so gives 'error'.
    return { ok: false, reason: promptFailures[String(code)] ?? 'error', message }
  }
  try {
    // Doesn't use readItem, which turns a failed read into null. That would look like a missing
    // token and delete the login below. Here a failure throws, is reported as 'error', and the
    // stored items stay.
    const read = async (name: keyof typeof storageKeys) => textOrNull(await storage.get(storageKeys[name])) ?? ''
    const token = await read('token')
    if (token) return { ok: true, token, serverUrl: await read('serverUrl'), username: await read('username') }
  } catch (error) {
    return { ok: false, reason: 'error', message: toPluginError(error).message }
  }
  // The flag is set but the token is missing or empty. Deleting the rest makes the next attempt
  // stop at the flag, before the prompt.
  await disableQuickLogin()
  return { ok: false, reason: 'not_enabled' }
}

function createPrompt(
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

/**
 * The value is the current time, but hasAskedEnroll only tests that there is one.
 */
export const markEnrollAsked = () => writeLocalStorage(askedKey, String(Date.now()))
