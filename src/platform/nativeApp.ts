interface NativeLayer {
  isNativePlatform?: () => boolean
  getPlatform?: () => string
}

function nativeLayer(): NativeLayer | undefined {
  return typeof window === 'undefined' ? undefined : (window as Window & { Capacitor?: NativeLayer }).Capacitor
}

/** The page runs inside the phone app. */
export function isNativeApp(): boolean {
  try {
    return nativeLayer()?.isNativePlatform?.() === true
  } catch {
    return false // a shell that can't say so is treated as a browser
  }
}
