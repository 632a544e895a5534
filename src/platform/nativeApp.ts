/** Bytes. Files are passed to the phone as Base64 text, which fails for longer ones. */
export const maxPhoneFile = 50 * 2 ** 20
const plugins = new Map<string, unknown>()

/** The page runs inside the phone app. */
export function isNativeApp(): boolean {
  try {
    return !!getLayer()?.isNativePlatform?.()
  } catch {
    return false // treated as a browser
  }
}

interface NativeLayer {
  isNativePlatform?(): boolean
  getPlatform?(): string
  PluginHeaders?: { name: string }[]
}

function getLayer(): NativeLayer | undefined {
  return typeof window === 'undefined' ? undefined : (window as Window & { Capacitor?: NativeLayer }).Capacitor
}

/** "android" or "ios" in the phone app, "web" or undefined in a browser. */
export function getNativePlatform(): string | undefined {
  try {
    return getLayer()?.getPlatform?.()
  } catch {
    return undefined // treated as a browser
  }
}

/** Check this before you load a plug-in's library: some call themselves endlessly if the app lacks it. */
export const hasNativePlugin = (name: string) => !!getLayer()?.PluginHeaders?.some((plugin) => plugin.name === name)

export const isAndroidApp = () => isNativeApp() && getNativePlatform() === 'android'

/** Whether the app can save files of the page. false for older apps. */
export const hasMediaStore = () => isAndroidApp() && hasNativePlugin('MediaStoreSave')

export const isHarmonyOS = () => navigator.userAgent.includes('HarmonyOS') || '__HARMONY__' in window

/** The phone app shows its splash screen until the page calls this. */
export async function hideNativeSplashScreen(): Promise<void> {
  if (!isNativeApp()) return
  function hide(splash: { hide(options: { fadeOutDuration: number }): Promise<void> }): Promise<void> {
    return splash.hide({ fadeOutDuration: 300 })
  }
  // Without the plug-in, the app hides it by itself.
  await withPlugin('SplashScreen', hide).catch(() => {})
}

/** Rejects without the plug-in. Never return it from an async function: its proxy has a `then` and would be awaited. */
export async function withPlugin<Plugin, Result>(
  name: string,
  callPlugin: (plugin: Plugin) => Promise<Result>,
): Promise<Result> {
  const { registerPlugin } = await import('@capacitor/core')
  if (!plugins.has(name)) plugins.set(name, registerPlugin(name))
  return callPlugin(plugins.get(name) as Plugin)
}

interface EventPlugin {
  addListener(event: string, listener: (detail: never) => void): Promise<{ remove(): void }>
}

/** Returns the function that removes the listener. Without the plug-in, it is never called. */
export function onPluginEvent<T>(plugin: string, event: string, listener: (detail: T) => void): () => void {
  let isCurrent = true
  let remove = () => {}
  async function subscribe(): Promise<void> {
    function notify(detail: T): void {
      if (isCurrent) listener(detail)
    }
    const handle = await withPlugin(plugin, (eventPlugin: EventPlugin) => eventPlugin.addListener(event, notify))
    remove = () => handle.remove()
    if (!isCurrent) remove()
  }
  if (isNativeApp()) subscribe().catch(() => {})
  return () => {
    isCurrent = false
    remove()
  }
}

/** The phone app comes to the foreground or leaves it. In browsers, use `visibilitychange`. */
export function onAppStateChange(listener: (isActive: boolean) => void): () => void {
  return onPluginEvent<{ isActive: boolean }>('App', 'appStateChange', ({ isActive }) => listener(isActive))
}

/** Disables the default action of the phone's back button while there is a listener. */
export const onBackButton = (listener: () => void): (() => void) => onPluginEvent('App', 'backButton', listener)

export async function exitNativeApp(): Promise<void> {
  await withPlugin('App', (app: { exitApp(): Promise<void> }) => app.exitApp())
}

/** The keyboard is about to open, with its height in px, or to close (0). */
export function onSoftKeyboard(listener: (height: number) => void): () => void {
  const unsubscribers = [
    onPluginEvent<{ keyboardHeight: number }>('Keyboard', 'keyboardWillShow', (info) => listener(info.keyboardHeight)),
    onPluginEvent('Keyboard', 'keyboardWillHide', () => listener(0)),
  ]
  return () => {
    for (const stop of unsubscribers) stop()
  }
}

/** Has no effect in browsers, whose keyboard follows the focus. */
export async function hideSoftKeyboard(): Promise<void> {
  if (!isNativeApp()) return
  // Without the plug-in, the user has to close the keyboard.
  await withPlugin('Keyboard', (keyboard: { hide(): Promise<void> }) => keyboard.hide()).catch(() => {})
}

interface StatusBarPlugin {
  setOverlaysWebView(options: { overlay: boolean }): Promise<void>
  /** "DARK": light icons on a dark background. */
  setStyle(options: { style: 'DARK' | 'LIGHT' }): Promise<void>
  setBackgroundColor(options: { color: string }): Promise<void>
}

/** Failures are ignored: newer systems and apps without the plug-in control the status bar themselves. */
export async function updateStatusBar(callPlugin: (bar: StatusBarPlugin) => Promise<void>): Promise<void> {
  await withPlugin('StatusBar', callPlugin).catch(() => {})
}
