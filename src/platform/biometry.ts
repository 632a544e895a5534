import { hasNativePlugin, isNativeApp } from './nativeApp'

export interface BiometryStatus {
  /** A fingerprint, face or iris is enrolled. */
  available: boolean
  deviceSecure: boolean
  /** '' if there is none. */
  type: string
  /** Why biometry is unavailable. */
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
  /** Shows the system's prompt, which also accepts the screen lock. Rejects with the system's `code`. */
  confirm(prompt: BiometryPrompt): Promise<void>
}

let opened: Promise<Biometry> | null = null

/** Whether the app has the biometry plug-in. `check()` says whether the user has set it up. */
export const hasBiometry = () => isNativeApp() && hasNativePlugin('BiometricAuthNative')

/** Rejects without the plug-in. A failure is final until the page reloads. */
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
