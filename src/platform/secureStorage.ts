import { hasNativePlugin, isNativeApp } from './nativeApp'

/** Texts that the phone keeps encrypted: passwords, and the sessions of other accounts. */
export interface SecureStorage {
  /** null when nothing is stored. Earlier versions stored whole records. */
  get(key: string): Promise<unknown>
  set(key: string, text: string): Promise<void>
  remove(key: string): Promise<void>
}

let opened: Promise<SecureStorage> | null = null

/** false in browsers, and in older phone apps. */
export const hasSecureStorage = () => isNativeApp() && hasNativePlugin('SecureStorage')

/** Only inside a phone app that has it. Where it can't be opened, it stays closed for the life of the page. */
export function openSecureStorage(): Promise<SecureStorage> {
  if (!hasSecureStorage()) return Promise.reject(new Error('There is no secure storage here.'))
  opened ??= open()
  return opened
}

async function open(): Promise<SecureStorage> {
  const { SecureStorage: plugin } = await import('@aparajita/capacitor-secure-storage')
  // The plug-in's own prefix does as well.
  await plugin.setKeyPrefix('sorna_').catch(() => {})
  // Not the plug-in itself: a promise would take it for another promise.
  return {
    get: (key) => plugin.get(key, false),
    set: (key, text) => plugin.set(key, text, false),
    async remove(key) {
      await plugin.remove(key)
    },
  }
}
