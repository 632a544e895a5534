/** Files cross to the phone as text, which a long video would break. */
export const maxPhoneFile = 50 * 2 ** 20
const plugins = new Map<string, unknown>()

/** The page runs inside the phone app. */
export function isNativeApp(): boolean {
  try {
    return !!nativeLayer()?.isNativePlatform?.()
  } catch {
    return false // a shell that can't say so is treated as a browser
  }
}

interface NativeLayer {
  isNativePlatform?(): boolean
  getPlatform?(): string
  PluginHeaders?: { name: string }[]
}

function nativeLayer(): NativeLayer | undefined {
  return typeof window === 'undefined' ? undefined : (window as Window & { Capacitor?: NativeLayer }).Capacitor
}

/** "android" or "ios" inside the phone app; "web" or nothing in a browser. */
export function getNativePlatform(): string | undefined {
  try {
    return nativeLayer()?.getPlatform?.()
  } catch {
    return undefined // as above
  }
}

/** An older app may lack a plug-in whose library would then ask itself without end. */
export const hasNativePlugin = (name: string) => !!nativeLayer()?.PluginHeaders?.some((plugin) => plugin.name === name)

export const isAndroidApp = () => isNativeApp() && getNativePlatform() === 'android'

/** It takes files of the page. False in an older app, which has to save as before. */
export const hasMediaStore = () => isAndroidApp() && hasNativePlugin('MediaStoreSave')

export const isHarmonyOS = () => navigator.userAgent.includes('HarmonyOS') || '__HARMONY__' in window

/** The phone app covers the page with a picture of its own until the page has something to show. */
export async function hideNativeSplashScreen(): Promise<void> {
  if (!isNativeApp()) return
  function hide(splash: { hide(options: { fadeOutDuration: number }): Promise<void> }): Promise<void> {
    return splash.hide({ fadeOutDuration: 300 })
  }
  // An app without the plug-in takes the picture away by itself.
  await withPlugin('SplashScreen', hide).catch(() => {})
}

/** An app without the plug-in rejects. It is lent, not returned: a promise would take it for another promise. */
export async function withPlugin<Plugin, Answer>(
  name: string,
  ask: (plugin: Plugin) => Promise<Answer>,
): Promise<Answer> {
  const { registerPlugin } = await import('@capacitor/core')
  if (!plugins.has(name)) plugins.set(name, registerPlugin(name))
  return ask(plugins.get(name) as Plugin)
}

interface TellingPlugin {
  addListener(event: string, listener: (detail: never) => void): Promise<{ remove(): void }>
}

/** Gives the way to stop. A browser, and an app without the plug-in, never tell anything. */
export function onPluginEvent<T>(plugin: string, event: string, listener: (detail: T) => void): () => void {
  let isCurrent = true
  let remove = () => {}
  async function follow(): Promise<void> {
    function tell(detail: T): void {
      if (isCurrent) listener(detail)
    }
    const handle = await withPlugin(plugin, (telling: TellingPlugin) => telling.addListener(event, tell))
    remove = () => handle.remove()
    if (!isCurrent) remove()
  }
  if (isNativeApp()) follow().catch(() => {})
  return () => {
    isCurrent = false
    remove()
  }
}

/** Tells when the phone app comes to the front or leaves it; a browser has the page's visibility for that. */
export function onAppStateChange(listener: (isActive: boolean) => void): () => void {
  return onPluginEvent<{ isActive: boolean }>('App', 'appStateChange', ({ isActive }) => listener(isActive))
}

/** While somebody listens, the phone's back button does nothing by itself. */
export const onBackButton = (listener: () => void): (() => void) => onPluginEvent('App', 'backButton', listener)

export async function exitNativeApp(): Promise<void> {
  await withPlugin('App', (app: { exitApp(): Promise<void> }) => app.exitApp())
}

/** The phone's keyboard is about to come, with its height in px, or to go. */
export function onSoftKeyboard(listener: (height: number) => void): () => void {
  const stops = [
    onPluginEvent<{ keyboardHeight: number }>('Keyboard', 'keyboardWillShow', (info) => listener(info.keyboardHeight)),
    onPluginEvent('Keyboard', 'keyboardWillHide', () => listener(0)),
  ]
  return () => {
    for (const stop of stops) stop()
  }
}

/** A browser's keyboard answers to the focus alone. */
export async function hideSoftKeyboard(): Promise<void> {
  if (!isNativeApp()) return
  // Without the plug-in the keyboard stays until the writer closes it.
  await withPlugin('Keyboard', (keyboard: { hide(): Promise<void> }) => keyboard.hide()).catch(() => {})
}

interface StatusBarPlugin {
  setOverlaysWebView(options: { overlay: boolean }): Promise<void>
  /** "DARK": light signs on a dark ground. */
  setStyle(options: { style: 'DARK' | 'LIGHT' }): Promise<void>
  setBackgroundColor(options: { color: string }): Promise<void>
}

/** Newer systems, and apps without the plug-in, decide about their status bar themselves. */
export async function askStatusBar(ask: (bar: StatusBarPlugin) => Promise<void>): Promise<void> {
  await withPlugin('StatusBar', ask).catch(() => {})
}
