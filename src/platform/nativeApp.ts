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

/** "android" or "ios" inside the phone app; "web" or nothing in a browser. */
export function getNativePlatform(): string | undefined {
  try {
    return nativeLayer()?.getPlatform?.()
  } catch {
    return undefined // as above
  }
}

export const isAndroidApp = (): boolean => isNativeApp() && getNativePlatform() === 'android'

export function isHarmonyOS(): boolean {
  return navigator.userAgent.includes('HarmonyOS') || '__HARMONY__' in window
}

/** The phone app covers the page with a picture of its own until the page has something to show. */
export async function hideNativeSplashScreen(): Promise<void> {
  if (!isNativeApp()) return
  const { registerPlugin } = await import('@capacitor/core')
  const splashScreen = registerPlugin<{ hide(options: { fadeOutDuration: number }): Promise<void> }>('SplashScreen')
  // An app without the plug-in takes the picture away by itself.
  await splashScreen.hide({ fadeOutDuration: 300 }).catch(() => {})
}

interface AppPlugin {
  addListener(event: 'appStateChange', listener: (state: { isActive: boolean }) => void): Promise<{ remove(): void }>
}

/** Tells when the phone app comes to the front or leaves it; a browser has the page's visibility for that. */
export function onAppStateChange(listener: (isActive: boolean) => void): () => void {
  let stopped = false
  let remove = () => {}
  const follow = async () => {
    const { registerPlugin } = await import('@capacitor/core')
    const handle = await registerPlugin<AppPlugin>('App').addListener('appStateChange', (state) => {
      if (!stopped) listener(state.isActive)
    })
    remove = () => handle.remove()
    if (stopped) remove()
  }
  // An app without the plug-in is followed through the page's visibility alone.
  if (isNativeApp()) follow().catch(() => {})
  return () => {
    stopped = true
    remove()
  }
}

/** A browser's keyboard answers to the focus alone. */
export async function hideSoftKeyboard(): Promise<void> {
  if (!isNativeApp()) return
  const { registerPlugin } = await import('@capacitor/core')
  // Without the plug-in the keyboard stays until the writer closes it.
  await registerPlugin<{ hide(): Promise<void> }>('Keyboard')
    .hide()
    .catch(() => {})
}
