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

export interface DesktopAppInfo {
  version?: string
  /** As Node names it: "darwin", "win32", "linux". */
  platform?: string
  hideMenuBar?: boolean
  mode?: 'full' | 'lite'
  userData?: string
  logDir?: string
  backendPort?: number
}

export interface DesktopUpdateStatus {
  status: 'checking' | 'not-available' | 'available' | 'downloading' | 'downloaded' | 'error'
  version?: string
  percent?: number
  message?: string
}

export interface DesktopUpdateAnswer {
  ok: boolean
  reason?: string
  state?: DesktopUpdateStatus
}

export interface DesktopPdfAnswer {
  ok?: boolean
  /** The user closed the shell's dialog. */
  canceled?: boolean
  path?: string
  error?: string
}

/** Where the shell keeps its database, files, backups, settings and logs. */
export interface DesktopDataDirInfo {
  ok: boolean
  mode?: 'full' | 'lite'
  currentPath?: string
  isCustom?: boolean
}

interface DataDirAnswer {
  ok: boolean
  canceled?: boolean
  path?: string
  error?: string
  /** After a failed move the shell's own server did not come back. */
  restartError?: string
}

interface LocalAuthAnswer {
  ok: boolean
  token?: string
  error?: string
  reason?: string
}

/** A folder of this computer whose files become notes. */
export interface FolderSyncConfig {
  folderId: string
  folderPath: string
  targetNotebookId: string | null
  includeSubfolders: boolean
  /** Endings with their dot. */
  fileTypes: string[]
  /** It runs by itself, every so many minutes. */
  enabled: boolean
  intervalMinutes: number | null
  lastScanAt?: string | null
  lastSyncedAt?: string | null
  createdAt?: string | null
  lastScanStats?: FolderSyncCounts | null
}

export type FolderSyncChanges = Pick<
  FolderSyncConfig,
  'targetNotebookId' | 'includeSubfolders' | 'fileTypes' | 'enabled' | 'intervalMinutes'
>

type FolderSyncCounts = Partial<Record<'total' | 'added' | 'changed' | 'deleted' | 'skipped' | 'errors', number>>

export interface FolderSyncScanResult extends FolderSyncCounts {
  ok: boolean
  message?: string
}

/** A file that the last scan found new, changed or gone. */
export interface FolderSyncPendingItem {
  /** "delete": its source has gone. Any other: to be imported. */
  action: string
  relativePath: string
  filename: string
  ext: string
  sha256: string
  /** The shell's own key of the path, by which the server knows the file. */
  sourcePathHash: string
  existingNoteId?: string
  /** The shell leaves it out. */
  skipReason?: string
  contentText?: string
}

export interface FolderSyncIndexEntry {
  relativePath: string
  status: string
  error?: string | null
  size?: number
  noteId?: string | null
}

export interface FolderSyncLogEntry {
  id: string | number
  createdAt: string
  type: string
  message: string
}

export interface FolderSyncOutcome {
  success: boolean
  skipped?: boolean
  noteId?: string
  attachmentId?: string
  error?: string
}

/** The shell scans the folders and remembers what became of each file; it never writes into them. */
export interface DesktopFolderSync {
  getConfigs(): Promise<FolderSyncConfig[]>
  saveConfig(
    config: FolderSyncChanges & ({ folderPath: string } | { folderId: string }),
  ): Promise<{ ok: boolean; error?: string; config?: FolderSyncConfig }>
  removeConfig(folderId: string): Promise<unknown>
  selectFolder(): Promise<{ cancelled?: boolean; path?: string }>
  runNow(folderId: string): Promise<FolderSyncScanResult>
  getPendingUploads(
    folderId: string,
  ): Promise<{ ok: boolean; error?: string; config?: FolderSyncConfig; pending?: FolderSyncPendingItem[] }>
  /** `buffer`: the bytes as base64. */
  getUploadFile(
    folderId: string,
    relativePath: string,
  ): Promise<{ ok: boolean; buffer?: string; mimeType?: string; message?: string }>
  markUploadResult(folderId: string, relativePath: string, outcome: FolderSyncOutcome): Promise<unknown>
  appendLog(folderId: string, type: string, message: string): Promise<unknown>
  getLogs(folderId: string): Promise<FolderSyncLogEntry[]>
  getIndex(folderId: string): Promise<FolderSyncIndexEntry[]>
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
  isPortable?: boolean
  releaseChannel?: string
  isLiteOnly?: boolean
  getAppInfo?: () => Promise<DesktopAppInfo>
  setHideMenuBar?: (hidden: boolean) => Promise<{ ok: boolean; reason?: string; hideMenuBar?: boolean }>
  checkForUpdates?: () => Promise<DesktopUpdateAnswer>
  /** Gives the way to stop. */
  on?: (channel: string, listener: (detail: unknown) => void) => (() => void) | undefined
  exportNoteToPDF?: (page: { html: string; suggestedName: string }) => Promise<DesktopPdfAnswer>
  getEditorPerformanceMetrics?: () => Promise<unknown> | unknown
  getDiagnosticsInfo?: () => Promise<Partial<DesktopAppInfo> | null>
  openDataDir?: () => Promise<{ ok: boolean }>
  dataDir?: {
    getInfo?: () => Promise<DesktopDataDirInfo>
    choose?: () => Promise<DataDirAnswer>
    migrate?: (path: string) => Promise<DataDirAnswer>
  }
  resetLocalAuth?: () => Promise<LocalAuthAnswer>
  folderSync?: DesktopFolderSync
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

/** null: a browser, or a shell that knows no folders. */
export function getDesktopFolderSync(): DesktopFolderSync | null {
  const bridge = getDesktopBridge()
  return (bridge?.isDesktop && bridge.folderSync) || null
}

export async function getDesktopAppInfo(): Promise<DesktopAppInfo | null> {
  return (await getDesktopBridge()?.getAppInfo?.()) ?? null
}

export async function getDesktopDiagnostics(): Promise<Partial<DesktopAppInfo> | null> {
  return (await getDesktopBridge()?.getDiagnosticsInfo?.()) ?? null
}

export async function getDesktopDataDirInfo(): Promise<DesktopDataDirInfo | null> {
  return (await getDesktopBridge()?.dataDir?.getInfo?.()) ?? null
}

const lacksMember = { ok: false, error: 'not-supported' } as const

export async function openDesktopDataDir(): Promise<{ ok: boolean }> {
  return (await getDesktopBridge()?.openDataDir?.()) ?? lacksMember
}

/** The shell shows its folder picker, and may refuse the choice. */
export async function chooseDesktopDataDir(): Promise<DataDirAnswer> {
  return (await getDesktopBridge()?.dataDir?.choose?.()) ?? lacksMember
}

/** Moves everything and starts the application again. */
export async function migrateDesktopDataDir(path: string): Promise<DataDirAnswer> {
  return (await getDesktopBridge()?.dataDir?.migrate?.(path)) ?? lacksMember
}

export async function resetDesktopLocalAuth(): Promise<LocalAuthAnswer> {
  return (await getDesktopBridge()?.resetLocalAuth?.()) ?? lacksMember
}

/** The answer may say what holds now. */
export async function setDesktopHideMenuBar(
  hidden: boolean,
): Promise<{ ok: boolean; reason?: string; hideMenuBar?: boolean }> {
  const bridge = getDesktopBridge()
  return bridge?.setHideMenuBar ? bridge.setHideMenuBar(hidden) : notSupported
}

/** The shell asks where to, and writes the file. null: it can't. */
export async function exportDesktopPdf(html: string, suggestedName: string): Promise<DesktopPdfAnswer | null> {
  const bridge = getDesktopBridge()
  if (!bridge?.exportNoteToPDF) return null
  try {
    return await bridge.exportNoteToPDF({ html, suggestedName })
  } catch (error) {
    return { ok: false, error: String(error) }
  }
}

export function getDesktopReleaseChannel(): 'lite' | 'latest' | null {
  const { releaseChannel, isLiteOnly } = getDesktopBridge() ?? {}
  if (releaseChannel === 'lite' || releaseChannel === 'latest') return releaseChannel
  if (typeof isLiteOnly !== 'boolean') return null
  return isLiteOnly ? 'lite' : 'latest'
}

/** A portable build is replaced by hand. */
export const isDesktopPortable = (): boolean => getDesktopBridge()?.isPortable === true

/** Gives the way to stop. */
export function onDesktopUpdaterStatus(listener: (status: DesktopUpdateStatus) => void): () => void {
  const stop = getDesktopBridge()?.on?.('updater:status', (status) => listener(status as DesktopUpdateStatus))
  return () => stop?.()
}

export async function checkDesktopUpdates(): Promise<DesktopUpdateAnswer> {
  const bridge = getDesktopBridge()
  if (!bridge) return { ok: false, reason: 'not-desktop' }
  return bridge.checkForUpdates ? bridge.checkForUpdates() : notSupported
}
