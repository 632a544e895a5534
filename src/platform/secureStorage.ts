import { hasNativePlugin, isNativeApp } from './nativeApp'

/** Encrypted storage of the phone, for passwords and the tokens of saved accounts. */
export interface SecureStorage {
  /** null if nothing is stored. Earlier versions stored objects instead of texts. */
  get(key: string): Promise<unknown>
  set(key: string, text: string): Promise<void>
  remove(key: string): Promise<void>
}

let opened: Promise<SecureStorage> | null = null

/** false in browsers, and in older phone apps. */
export const hasSecureStorage = () => isNativeApp() && hasNativePlugin('SecureStorage')

/** Rejects without the plug-in. A failure is final until the page reloads. */
export function openSecureStorage(): Promise<SecureStorage> {
  if (!hasSecureStorage()) return Promise.reject(new Error('There is no secure storage here.'))
  opened ??= open()
  return opened
}

async function open(): Promise<SecureStorage> {
  const { SecureStorage: plugin } = await import('@aparajita/capacitor-secure-storage')
  // If this fails, the plug-in's default prefix is used.
  await plugin.setKeyPrefix('sorna_').catch(() => {})
  // Not the plug-in itself: its proxy has a `then`, and would be awaited.
  return {
    get: (key) => plugin.get(key, false),
    set: (key, text) => plugin.set(key, text, false),
    async remove(key) {
      await plugin.remove(key)
    },
  }
}
