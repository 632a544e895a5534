import type { SornaEvents } from '@/lib/events'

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

interface DesktopAccountHistory {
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

/** How far an update is. Sizes are in bytes, versions without their "v". */
export interface DesktopUpdateStatus {
  /** Older shells only say `status`. */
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

/** A server that announces itself in the local network. */
export interface LanServerRecord {
  /** By it the records are told apart. */
  name: string
  host: string
  /** 0: not known. */
  port: number
  /** IPv4 first. */
  addresses: string[]
  /** The first of them; empty when there is none. */
  ipv4: string
  /** `https` "1", `v`: its version, `name`: what to show when the record has no name. */
  txt: Record<string, string>
  lastSeen: number
}

export interface DesktopDiscovery {
  start(): Promise<{ ok: boolean; available: boolean }>
  stop(): Promise<unknown>
  /** The listener receives the whole list after every change. Gives the way to stop. */
  onUpdate(listener: (servers: LanServerRecord[]) => void): () => void
}

interface StorageDirAnswer {
  ok: boolean
  path?: string
  reason?: string
  error?: string
}

/** What the desktop shell lends to the page. Every member may be missing in an older shell. */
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
  /** Gives the way to stop. */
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
  /** Opens the window in which people sign in to the remote access of their NAS; it ends with one of two events. */
  openUgreenRemoteWorkspace?(url: string): Promise<{ ok: boolean; error?: string }>
}

/** What the shell tells the page, by its channel. */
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

const lacksMember = { ok: false, error: 'not-supported' } as const

export const getDesktopBridge = () => (typeof window === 'undefined' ? null : (window.sornaDesktop ?? null))

export const isDesktopApp = () => getDesktopBridge() !== null

type DesktopAbility = keyof DesktopBridge | `dataDir.${keyof NonNullable<DesktopBridge['dataDir']>}`

/** Older shells can do less: what a button needs is asked for before it is offered. */
export function canDesktop(...abilities: DesktopAbility[]): boolean {
  return abilities.every((ability) => {
    const [name, member] = ability.split('.') as [keyof DesktopBridge, string | undefined]
    const found = getDesktopBridge()?.[name] as Record<string, unknown> | undefined
    return (member ? found?.[member] : found) !== undefined
  })
}

/** The shell's own sign-in, as it answers; nothing where it has none. */
export const getDesktopLocalAuth = async (): Promise<unknown> => getDesktopBridge()?.getLocalAuth?.()

/** Makes the shell forget its stored sign-in. */
export async function clearDesktopLocalAuth(): Promise<unknown> {
  const bridge = getDesktopBridge()
  return bridge?.clearLocalAuth ? bridge.clearLocalAuth() : notSupported
}

/** Gives the way to stop. In a browser nothing ever comes. */
export function onDesktopEvent<T extends keyof DesktopEvents>(
  channel: T,
  listener: (detail: DesktopEvents[T]) => void,
): () => void {
  const stop = getDesktopBridge()?.on?.(channel, (detail) => listener(detail as DesktopEvents[T]))
  return () => stop?.()
}

/** A command of the shell's format menu, for the editor. */
export function onDesktopFormatMenu(listener: (format: SornaEvents['sorna:format']) => void): () => void {
  return onDesktopEvent('menu:format', (format) => listener(format ?? {}))
}

/** The shell was asked to open a file, and has read it. */
export function onDesktopFileOpen(listener: (file: SornaEvents['sorna:open-file']) => void): () => void {
  return onDesktopEvent('file:open', listener)
}

/** From the edition that only shows a server's notes to the one with a server of its own. */
export async function switchDesktopToFullMode(): Promise<{ ok: boolean; reason?: string; error?: string }> {
  return (await getDesktopBridge()?.mode?.switchToFull?.()) ?? notSupported
}

/** Tells the shell's menu which formats the caret has; null when no editor has the focus. */
export function sendDesktopFormatState(state: Record<string, boolean> | null): void {
  getDesktopBridge()?.sendFormatState?.(state)
}

/** The shell's store of accounts, whose calls answer `ok` false where it fails; null: it has none. */
export function getDesktopAccountHistory(): DesktopAccountHistory | null {
  const { accountHistory } = getDesktopBridge() ?? {}
  const store = whole(accountHistory, 'list', 'save', 'loadToken', 'remove', 'markRequiresReauth')
  if (!store) return null
  return {
    list: async () => store.list(),
    save: (account) => answered(() => store.save(account)),
    loadToken: (id) => answered(() => store.loadToken(id)),
    remove: (id) => answered(() => store.remove(id)),
    markRequiresReauth: (id) => answered(() => store.markRequiresReauth(id)),
  }
}

async function answered<T extends AccountAnswer>(ask: () => Promise<T>): Promise<T | AccountAnswer> {
  try {
    return await ask()
  } catch {
    return { ok: false, error: 'STORAGE_ERROR' }
  }
}

/** An object of the shell that lacks some of its members is as good as none: what needs it is not offered. */
function whole<T extends object>(members: T | undefined, ...names: (keyof T)[]): T | null {
  return members && names.every((name) => typeof members[name] === 'function') ? members : null
}

/** Where the shell keeps the last password; null: an older shell, which keeps none. */
export function getDesktopCredentials(): DesktopCredentials | null {
  return whole(getDesktopBridge()?.credentials, 'load', 'save', 'clear', 'isEncryptionAvailable')
}

/** null: a browser, or a shell that knows no folders. */
export function getDesktopFolderSync(): DesktopFolderSync | null {
  const { isDesktop, folderSync } = getDesktopBridge() ?? {}
  return isDesktop ? whole(folderSync, ...folderSyncMembers) : null
}

export const getDesktopAppInfo = async () => (await getDesktopBridge()?.getAppInfo?.()) ?? null

export const getDesktopDiagnostics = async () => (await getDesktopBridge()?.getDiagnosticsInfo?.()) ?? null

export const getDesktopDataDirInfo = async () => (await getDesktopBridge()?.dataDir?.getInfo?.()) ?? null

export async function openDesktopDataDir(): Promise<{ ok: boolean; reason?: string }> {
  return (await getDesktopBridge()?.openDataDir?.()) ?? notSupported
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
  return (await getDesktopBridge()?.resetLocalAuth?.()) ?? notSupported
}

/** Where the shell keeps the notes for times without the server. */
export const getDesktopOfflineStorageInfo = async () => (await getDesktopBridge()?.getOfflineStorageInfo?.()) ?? null

export async function openDesktopOfflineStorageDir(): Promise<StorageDirAnswer> {
  return (await getDesktopBridge()?.openOfflineStorageDir?.()) ?? notSupported
}

export async function chooseDesktopOfflineStorageDir(): Promise<StorageDirAnswer> {
  return (await getDesktopBridge()?.chooseOfflineStorageDir?.()) ?? lacksMember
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
export const isDesktopPortable = () => !!getDesktopBridge()?.isPortable

export function onDesktopUpdaterStatus(listener: (status: DesktopUpdateStatus) => void): () => void {
  return onDesktopEvent('updater:status', listener)
}

/** Older shells, and those of some stores, are updated from outside. */
export const canCheckDesktopUpdates = () => getDesktopBridge()?.checkForUpdates !== undefined

export async function checkDesktopUpdates(): Promise<DesktopUpdateAnswer> {
  const bridge = getDesktopBridge()
  if (!bridge) return { ok: false, reason: 'not-desktop' }
  return bridge.checkForUpdates ? bridge.checkForUpdates() : notSupported
}

/** Ends the program. A failure reaches the caller. */
export async function quitAndInstallDesktopUpdate(): Promise<void> {
  await getDesktopBridge()?.quitAndInstall?.()
}

/** null: a browser, or a shell that can't look around in its network. */
export function getDesktopDiscovery(): DesktopDiscovery | null {
  return whole(getDesktopBridge()?.discovery, 'start', 'stop', 'onUpdate')
}

/** Opens the window for the remote access of a NAS; null: the shell has none. */
export async function openDesktopUgreenWorkspace(url: string): Promise<{ ok: boolean; error?: string } | null> {
  return (await getDesktopBridge()?.openUgreenRemoteWorkspace?.(url)) ?? null
}
