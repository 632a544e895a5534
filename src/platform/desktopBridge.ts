import type { SornaEvents } from '@/lib/events'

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

interface DesktopAccountHistory {
  list(): Promise<unknown>
  save(account: Omit<DesktopAccount, 'id'> & { token: string }): Promise<AccountAnswer & { id?: string }>
  /** Fails with "TOKEN_UNAVAILABLE" if there is no valid token. */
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

interface DesktopCredentials {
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

export type DesktopUpdatePhase =
  'idle' | 'checking' | 'update-available' | 'downloading' | 'downloaded' | 'installing' | 'up-to-date' | 'error'

/** Sizes are in bytes. Versions have no leading "v". */
export interface DesktopUpdateStatus {
  /** Older shells only send `status`. */
  phase?: DesktopUpdatePhase
  status?:
    | 'checking'
    | 'not-available'
    | 'available'
    | 'downloading'
    | 'downloaded'
    | 'preparing-install'
    | 'installing'
    | 'error'
  version?: string
  currentVersion?: string
  platform?: string
  arch?: string
  /** HTML or Markdown. */
  releaseNotes?: string
  fileSize?: number
  total?: number
  transferred?: number
  bytesPerSecond?: number
  percent?: number
  installOnQuit?: boolean
  message?: string
  errorStage?: 'check' | 'download' | 'install'
  checkedAt?: string
}

interface DesktopUpdateAnswer {
  ok: boolean
  reason?: string
  state?: DesktopUpdateStatus
}

interface DesktopPdfAnswer {
  ok?: boolean
  /** The user closed the shell's dialog. */
  canceled?: boolean
  path?: string
  error?: string
}

/** The folder of the shell's database, files, backups, settings and logs. */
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
  /** The shell's own server did not restart after a failed move. */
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
  /** Extensions with their dot. */
  fileTypes: string[]
  /** Runs automatically every `intervalMinutes`. */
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

export interface FolderSyncPendingItem {
  /** "delete": the file no longer exists. All others: import it. */
  action: string
  relativePath: string
  filename: string
  ext: string
  sha256: string
  /** Identifies the file on the server. */
  sourcePathHash: string
  existingNoteId?: string
  /** Set if the shell skips the file. */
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

/** The shell scans the folders and stores the state of each file. It never writes into them. */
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

export interface LanServerRecord {
  /** Unique among the records. */
  name: string
  host: string
  /** 0: unknown. */
  port: number
  /** IPv4 first. */
  addresses: string[]
  /** The first IPv4 address, or ''. */
  ipv4: string
  /** `https`: "1" if it uses HTTPS, `v`: version, `name`: display name if the record has none. */
  txt: Record<string, string>
  lastSeen: number
}

export interface DesktopDiscovery {
  start(): Promise<{ ok: boolean; available: boolean }>
  stop(): Promise<unknown>
  /** The listener receives the whole list after every change. Returns the function that removes it. */
  onUpdate(listener: (servers: LanServerRecord[]) => void): () => void
}

interface StorageDirAnswer {
  ok: boolean
  path?: string
  reason?: string
  error?: string
}

/** The API that the desktop shell offers the page. Older shells lack some members. */
export interface DesktopBridge {
  isDesktop?: boolean
  platform?: string
  getLocalAuth?(): Promise<unknown> | unknown
  clearLocalAuth?(): Promise<unknown> | unknown
  taskNotify?(title: string, body: string): Promise<unknown> | unknown
  accountHistory?: DesktopAccountHistory
  credentials?: DesktopCredentials
  sendFormatState?(state: Record<string, boolean> | null): void
  isPortable?: boolean
  releaseChannel?: string
  isLiteOnly?: boolean
  getAppInfo?(): Promise<DesktopAppInfo>
  setHideMenuBar?(hidden: boolean): Promise<{ ok: boolean; reason?: string; hideMenuBar?: boolean }>
  checkForUpdates?(): Promise<DesktopUpdateAnswer>
  /** Returns the function that removes the listener. */
  on?(channel: string, listener: (detail: unknown) => void): (() => void) | undefined
  exportNoteToPDF?(page: { html: string; suggestedName: string }): Promise<DesktopPdfAnswer>
  getEditorPerformanceMetrics?(): Promise<unknown> | unknown
  getDiagnosticsInfo?(): Promise<Partial<DesktopAppInfo> | null>
  openDataDir?(): Promise<{ ok: boolean }>
  dataDir?: {
    getInfo?(): Promise<DesktopDataDirInfo>
    choose?(): Promise<DataDirAnswer>
    migrate?(path: string): Promise<DataDirAnswer>
  }
  resetLocalAuth?(): Promise<LocalAuthAnswer>
  folderSync?: DesktopFolderSync
  quitAndInstall?(): Promise<unknown>
  mode?: { switchToFull?(): Promise<{ ok: boolean; reason?: string; error?: string }> }
  getOfflineStorageInfo?(): Promise<StorageDirAnswer>
  openOfflineStorageDir?(): Promise<StorageDirAnswer>
  chooseOfflineStorageDir?(): Promise<StorageDirAnswer>
  discovery?: DesktopDiscovery
  /** Opens the sign-in window of a NAS's remote access. It ends with a `ugreen:` event. */
  openUgreenRemoteWorkspace?(url: string): Promise<{ ok: boolean; error?: string }>
}

/** Events of the shell by channel, with their detail. */
export interface DesktopEvents {
  'menu:new-note': undefined
  'dock:new-note': undefined
  'menu:search': undefined
  'dock:search': undefined
  'menu:open-settings': undefined
  'menu:open-shortcuts': undefined
  'menu:toggle-sidebar': undefined
  'menu:focus-note-list': undefined
  'menu:format': SornaEvents['sorna:format'] | undefined
  'file:open': SornaEvents['sorna:open-file']
  'updater:status': DesktopUpdateStatus
  'ugreen:gateway-ready': { serverUrl?: unknown } | undefined
  'ugreen:auth-cancelled': undefined
}

declare global {
  interface Window {
    sornaDesktop?: DesktopBridge
  }
}

const notSupported = { ok: false, reason: 'not-supported' } as const

const folderSyncMembers = [
  'getConfigs',
  'saveConfig',
  'removeConfig',
  'selectFolder',
  'runNow',
  'getPendingUploads',
  'getUploadFile',
  'markUploadResult',
  'appendLog',
  'getLogs',
  'getIndex',
] as const

const notSupportedError = { ok: false, error: 'not-supported' } as const

export const getDesktopBridge = () => (typeof window === 'undefined' ? null : (window.sornaDesktop ?? null))

export const isDesktopApp = () => getDesktopBridge() !== null

type DesktopFeature = keyof DesktopBridge | `dataDir.${keyof NonNullable<DesktopBridge['dataDir']>}`

/** Whether the shell has all these members. Check before you offer a button that needs them. */
export function hasDesktopFeatures(...features: DesktopFeature[]): boolean {
  return features.every((feature) => {
    const [name, member] = feature.split('.') as [keyof DesktopBridge, string | undefined]
    const found = getDesktopBridge()?.[name] as Record<string, unknown> | undefined
    return (member ? found?.[member] : found) !== undefined
  })
}

/** The response of the shell's own sign-in. undefined if it has none. */
export const getDesktopLocalAuth = async (): Promise<unknown> => getDesktopBridge()?.getLocalAuth?.()

export async function clearDesktopLocalAuth(): Promise<unknown> {
  const bridge = getDesktopBridge()
  return bridge?.clearLocalAuth ? bridge.clearLocalAuth() : notSupported
}

export function onDesktopEvent<T extends keyof DesktopEvents>(
  channel: T,
  listener: (detail: DesktopEvents[T]) => void,
): () => void {
  const stop = getDesktopBridge()?.on?.(channel, (detail) => listener(detail as DesktopEvents[T]))
  return () => stop?.()
}

export function onDesktopFormatMenu(listener: (format: SornaEvents['sorna:format']) => void): () => void {
  return onDesktopEvent('menu:format', (format) => listener(format ?? {}))
}

export function onDesktopFileOpen(listener: (file: SornaEvents['sorna:open-file']) => void): () => void {
  return onDesktopEvent('file:open', listener)
}

/** Switches from the edition without a server to the one with its own server. */
export async function switchDesktopToFullMode(): Promise<{ ok: boolean; reason?: string; error?: string }> {
  return (await getDesktopBridge()?.mode?.switchToFull?.()) ?? notSupported
}

/** Updates the check marks in the shell's format menu. null: no editor has the focus. */
export function sendDesktopFormatState(state: Record<string, boolean> | null): void {
  getDesktopBridge()?.sendFormatState?.(state)
}

/** The shell's saved accounts. null: not supported. Its functions never throw, but return `ok: false`. */
export function getDesktopAccountHistory(): DesktopAccountHistory | null {
  const { accountHistory } = getDesktopBridge() ?? {}
  const store = requireMembers(accountHistory, 'list', 'save', 'loadToken', 'remove', 'markRequiresReauth')
  if (!store) return null
  return {
    list: async () => store.list(),
    save: (account) => catchStorageError(() => store.save(account)),
    loadToken: (id) => catchStorageError(() => store.loadToken(id)),
    remove: (id) => catchStorageError(() => store.remove(id)),
    markRequiresReauth: (id) => catchStorageError(() => store.markRequiresReauth(id)),
  }
}

async function catchStorageError<T extends AccountAnswer>(request: () => Promise<T>): Promise<T | AccountAnswer> {
  try {
    return await request()
  } catch {
    return { ok: false, error: 'STORAGE_ERROR' }
  }
}

/** null if a member is missing, as in older shells. */
function requireMembers<T extends object>(members: T | undefined, ...names: (keyof T)[]): T | null {
  return members && names.every((name) => typeof members[name] === 'function') ? members : null
}

/** The shell's store for the last password. null: not supported. */
export function getDesktopCredentials(): DesktopCredentials | null {
  return requireMembers(getDesktopBridge()?.credentials, 'load', 'save', 'clear', 'isEncryptionAvailable')
}

export function getDesktopFolderSync(): DesktopFolderSync | null {
  const { isDesktop, folderSync } = getDesktopBridge() ?? {}
  return isDesktop ? requireMembers(folderSync, ...folderSyncMembers) : null
}

export const getDesktopAppInfo = async () => (await getDesktopBridge()?.getAppInfo?.()) ?? null

export const getDesktopDiagnostics = async () => (await getDesktopBridge()?.getDiagnosticsInfo?.()) ?? null

export const getDesktopDataDirInfo = async () => (await getDesktopBridge()?.dataDir?.getInfo?.()) ?? null

export async function openDesktopDataDir(): Promise<{ ok: boolean; reason?: string }> {
  return (await getDesktopBridge()?.openDataDir?.()) ?? notSupported
}

/** Opens the shell's folder picker. */
export async function chooseDesktopDataDir(): Promise<DataDirAnswer> {
  return (await getDesktopBridge()?.dataDir?.choose?.()) ?? notSupportedError
}

export async function migrateDesktopDataDir(path: string): Promise<DataDirAnswer> {
  return (await getDesktopBridge()?.dataDir?.migrate?.(path)) ?? notSupportedError
}

export async function resetDesktopLocalAuth(): Promise<LocalAuthAnswer> {
  return (await getDesktopBridge()?.resetLocalAuth?.()) ?? notSupported
}

export const getDesktopOfflineStorageInfo = async () => (await getDesktopBridge()?.getOfflineStorageInfo?.()) ?? null

export async function openDesktopOfflineStorageDir(): Promise<StorageDirAnswer> {
  return (await getDesktopBridge()?.openOfflineStorageDir?.()) ?? notSupported
}

export async function chooseDesktopOfflineStorageDir(): Promise<StorageDirAnswer> {
  return (await getDesktopBridge()?.chooseOfflineStorageDir?.()) ?? notSupportedError
}

/** The response may contain the setting that is in effect. */
export async function setDesktopHideMenuBar(
  hidden: boolean,
): Promise<{ ok: boolean; reason?: string; hideMenuBar?: boolean }> {
  const bridge = getDesktopBridge()
  return bridge?.setHideMenuBar ? bridge.setHideMenuBar(hidden) : notSupported
}

/** Opens the shell's save dialog and writes the PDF. null: not supported. */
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

/** Portable builds can't update themselves. */
export const isDesktopPortable = () => !!getDesktopBridge()?.isPortable

export function onDesktopUpdaterStatus(listener: (status: DesktopUpdateStatus) => void): () => void {
  return onDesktopEvent('updater:status', listener)
}

/** false for older shells, and for those that an app store updates. */
export const canCheckDesktopUpdates = () => getDesktopBridge()?.checkForUpdates !== undefined

export async function checkDesktopUpdates(): Promise<DesktopUpdateAnswer> {
  const bridge = getDesktopBridge()
  if (!bridge) return { ok: false, reason: 'not-desktop' }
  return bridge.checkForUpdates ? bridge.checkForUpdates() : notSupported
}

/** Quits the program. Rejects if that fails. */
export async function quitAndInstallDesktopUpdate(): Promise<void> {
  await getDesktopBridge()?.quitAndInstall?.()
}

export function getDesktopDiscovery(): DesktopDiscovery | null {
  return requireMembers(getDesktopBridge()?.discovery, 'start', 'stop', 'onUpdate')
}

/** null: not supported. */
export async function openDesktopUgreenWorkspace(url: string): Promise<{ ok: boolean; error?: string } | null> {
  return (await getDesktopBridge()?.openUgreenRemoteWorkspace?.(url)) ?? null
}
