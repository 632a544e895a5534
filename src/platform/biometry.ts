import { hasNativePlugin, isNativeApp } from './nativeApp'

/** What the phone can tell its owner by. */
export interface BiometryStatus {
  /** A finger, a face or an iris is known to it. */
  available: boolean
  /** Its screen has a lock. */
  deviceSecure: boolean
  /** Empty: none. */
  type: string
  /** Why no biometry can be used. */
  reason: string
}

export interface BiometryPrompt {
  reason: string
  title: string
  subtitle: string
  cancelTitle: string
}

export interface Biometry {
  check(): Promise<BiometryStatus>
  /** Shows the system's own prompt, which takes the screen's lock, too. Fails with the system's `code`. */
  confirm(prompt: BiometryPrompt): Promise<void>
}

let opened: Promise<Biometry> | null = null

/** Whether the phone app can ask for a fingerprint, whatever the phone knows of its owner. */
export const hasBiometry = () => isNativeApp() && hasNativePlugin('BiometricAuthNative')

/** Only inside a phone app that has it. Where it can't be opened, it stays closed for the life of the page. */
export function openBiometry(): Promise<Biometry> {
  if (!hasBiometry()) return Promise.reject(new Error('There is no biometry here.'))
  opened ??= open()
  return opened
}

async function open(): Promise<Biometry> {
  const { BiometricAuth, BiometryType } = await import('@aparajita/capacitor-biometric-auth')
  return {
    async check() {
      const { isAvailable, deviceIsSecure, biometryType, reason } = await BiometricAuth.checkBiometry()
      const type = biometryType ? (BiometryType[biometryType] ?? '') : ''
      return { available: !!isAvailable, deviceSecure: !!deviceIsSecure, type, reason: reason ?? '' }
    },
    confirm: ({ reason, title, subtitle, cancelTitle }) =>
      BiometricAuth.authenticate({
        reason,
        cancelTitle,
        androidTitle: title,
        androidSubtitle: subtitle,
        androidConfirmationRequired: false,
        allowDeviceCredential: true,
      }),
  }
}
