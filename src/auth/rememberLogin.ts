/*
 * Loads, saves and deletes one set of credentials. Loading and saving pick the place in the same
 * order: the desktop shell, then secure storage, then local storage, which gets no password. Both
 * pass the data through readLogin, so that every field has its expected type. Failures are logged
 * and come back as null or as a result that isn't ok, while deleting goes through all three
 * places.
 */
import { messageOf } from '@/lib/errors'
import { getDesktopCredentials } from '@/platform/desktopBridge'
import { hasSecureStorage, openSecureStorage } from '@/platform/secureStorage'

/* The credentials of the last sign-in. Shells store them encrypted, browsers don't store them. */

export interface RememberedCredentials {
  serverUrl: string
  username: string
  password: string
  autoLogin: boolean
  /**
   * Worked out on loading, which is why SaveInput leaves it out.
   */
  hasPassword: boolean
}

const secureKey = 'rememberLogin.v1'
const browserKey = 'sorna-remember-login-v1'

export async function loadRememberedCredentials(): Promise<RememberedCredentials | null> {
  try {
    // The await is needed for the catch below to see a rejection, such as the one from broken
    // JSON.
    return await load()
  } catch (error) {
    console.warn('[rememberLogin] load failed:', error)
    return null
  }
}

async function load(): Promise<RememberedCredentials | null> {
  const desktop = getDesktopCredentials()
  if (desktop) {
    const login = await desktop.load()
    // The shell states by itself whether it has a password, so this can be true while `password`
    // is ''. A null from the shell is passed on.
    return login && { ...readLogin(login), hasPassword: !!login.hasPassword }
  }
  const stored = hasSecureStorage()
    ? await (await openSecureStorage()).get(secureKey)
    : localStorage.getItem(browserKey)
  if (typeof stored !== 'string' || !stored) return null
  const login = readLogin(JSON.parse(stored))
  // In a browser, a password or automatic sign-in found in the entry is ignored.
  if (!hasSecureStorage()) return { ...login, password: '', autoLogin: false, hasPassword: false }
  return { ...login, hasPassword: login.password !== '' }
}

/**
 * Missing fields and those of a wrong type become '' or false: a username of 7 is read as ''.
 */
function readLogin(stored: Partial<Record<keyof RememberedCredentials, unknown>>) {
  return {
    serverUrl: textOf(stored.serverUrl),
    username: textOf(stored.username),
    password: textOf(stored.password),
    autoLogin: !!stored.autoLogin,
  }
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : '')

interface SaveInput extends Partial<Omit<RememberedCredentials, 'hasPassword'>> {
  remember: boolean
}

interface SaveResult {
  ok: boolean
  encrypted: boolean
  error?: string
}

/** Replaces the stored credentials. Without `remember`, deletes them. */
export async function saveRememberedCredentials({ remember, ...input }: SaveInput): Promise<SaveResult> {
  if (!remember) {
    await clearRememberedCredentials()
    return { ok: true, encrypted: false }
  }
  const login = readLogin(input)
  const { serverUrl, username } = login
  try {
    const desktop = getDesktopCredentials()
    if (desktop) {
      const { ok, encrypted, error } = await desktop.save({ remember: true, ...login })
      return { ok: !!ok, encrypted: !!encrypted, error }
    }
    if (hasSecureStorage()) {
      // readLogin drops `savedAt` again on loading.
      await (await openSecureStorage()).set(secureKey, JSON.stringify({ ...login, savedAt: Date.now() }))
      return { ok: true, encrypted: true }
    }
    // The password is left out, since local storage is not encrypted.
    localStorage.setItem(browserKey, JSON.stringify({ serverUrl, username, autoLogin: false }))
    return { ok: true, encrypted: false }
  } catch (error) {
    console.warn('[rememberLogin] save failed:', error)
    return { ok: false, encrypted: false, error: messageOf(error) }
  }
}

export async function clearRememberedCredentials(): Promise<void> {
  const clearSecure = async () => (await openSecureStorage()).remove(secureKey)
  // All places are cleared, not just the one in use now. The async wrappers turn a direct throw,
  // for instance from blocked local storage, into a rejection, so one failure doesn't keep the
  // others from running.
  const clearings = [
    async () => getDesktopCredentials()?.clear(),
    async () => hasSecureStorage() && clearSecure(),
    async () => localStorage.removeItem(browserKey),
  ]
  const results = await Promise.allSettled(clearings.map((clear) => clear()))
  const failed = results.find((result) => result.status === 'rejected')
  if (failed) console.warn('[rememberLogin] clear failed:', failed.reason)
}

export async function canPersistPassword(): Promise<boolean> {
  if (hasSecureStorage()) return true
  try {
    // Without a desktop shell the value is undefined, which counts as no.
    return (await getDesktopCredentials()?.isEncryptionAvailable()) === true
  } catch {
    return false // never store a password without knowing that it is encrypted
  }
}
