/** An account that has signed in on this device. Its session stays with the shell. */
export interface DesktopAccount {
  id: string
  serverUrl: string
  userId: string
  username: string
  displayName: string
  avatarUrl: string
  lastUsedAt: number
  requiresReauth: boolean
}

interface AccountAnswer {
  ok: boolean
  error?: string
}

export interface DesktopAccountHistory {
  list(): Promise<unknown>
  save(account: Omit<DesktopAccount, 'id'> & { token: string }): Promise<AccountAnswer & { id?: string }>
  /** "TOKEN_UNAVAILABLE": there is none that could still be used. */
  loadToken(id: string): Promise<AccountAnswer & { token?: string }>
  remove(id: string): Promise<AccountAnswer>
  markRequiresReauth(id: string): Promise<AccountAnswer>
}

export interface DesktopLogin {
  serverUrl: string
  username: string
  password: string
  autoLogin: boolean
}

export interface DesktopCredentials {
  load(): Promise<Partial<DesktopLogin & { hasPassword: boolean }> | null>
  save(login: DesktopLogin & { remember: true }): Promise<{ ok?: boolean; encrypted?: boolean; error?: string }>
  clear(): Promise<unknown>
  isEncryptionAvailable(): Promise<boolean>
}

/** What the desktop shell lends to the page. Every member may be missing in an older shell. */
export interface DesktopBridge {
  isDesktop?: boolean
  platform?: string
  getLocalAuth?: () => Promise<unknown> | unknown
  clearLocalAuth?: () => Promise<unknown> | unknown
  taskNotify?: (title: string, body: string) => Promise<unknown> | unknown
  accountHistory?: DesktopAccountHistory
  credentials?: DesktopCredentials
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

async function answered<Answer extends AccountAnswer>(ask: () => Promise<Answer>): Promise<Answer | AccountAnswer> {
  try {
    return await ask()
  } catch {
    return { ok: false, error: 'STORAGE_ERROR' }
  }
}

/** The shell's store of accounts, whose calls answer `ok` false where it fails; null: it has none. */
export function getDesktopAccountHistory(): DesktopAccountHistory | null {
  const store = getDesktopBridge()?.accountHistory
  if (!store) return null
  return {
    list: async () => store.list(),
    save: (account) => answered(() => store.save(account)),
    loadToken: (id) => answered(() => store.loadToken(id)),
    remove: (id) => answered(() => store.remove(id)),
    markRequiresReauth: (id) => answered(() => store.markRequiresReauth(id)),
  }
}

/** Where the shell keeps the last password; null: an older shell, which keeps none. */
export function getDesktopCredentials(): DesktopCredentials | null {
  const store = getDesktopBridge()?.credentials
  return typeof store?.load === 'function' ? store : null
}
