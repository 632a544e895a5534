/** What the desktop shell lends to the page. Every member may be missing in an older shell. */
export interface DesktopBridge {
  isDesktop?: boolean
  platform?: string
  getLocalAuth?: () => Promise<unknown> | unknown
  clearLocalAuth?: () => Promise<unknown> | unknown
  taskNotify?: (title: string, body: string) => Promise<unknown> | unknown
  sendFormatState?: (state: Record<string, boolean> | null) => void
}

declare global {
  interface Window {
    sornaDesktop?: DesktopBridge
  }
}

export function getDesktopBridge(): DesktopBridge | null {
  return typeof window === 'undefined' ? null : (window.sornaDesktop ?? null)
}

export function isDesktopApp(): boolean {
  return getDesktopBridge() !== null
}

const notSupported = { ok: false, reason: 'not-supported' } as const

/** The shell's own sign-in, as it answers; nothing where it has none. */
export async function getDesktopLocalAuth(): Promise<unknown> {
  return getDesktopBridge()?.getLocalAuth?.()
}

/** Makes the shell forget its stored sign-in. */
export async function clearDesktopLocalAuth(): Promise<unknown> {
  const bridge = getDesktopBridge()
  return bridge?.clearLocalAuth ? bridge.clearLocalAuth() : notSupported
}

/** Tells the shell's menu which formats the caret has; null when no editor has the focus. */
export function sendDesktopFormatState(state: Record<string, boolean> | null): void {
  getDesktopBridge()?.sendFormatState?.(state)
}
