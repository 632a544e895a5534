/*
 * Reads, validates and stores the offline settings in localStorage, and answers from them which
 * files are wanted and whether the network may be used for them. Both loading and updating go
 * through the same normalization, so callers get a complete object whatever was stored. The keys
 * are built at each call from the server and the session's user, so a change of either switches to
 * other settings at once.
 */
import type { OfflineAttachmentDescriptor } from '@/api/offlineSync'
import { getServerUrl } from '@/api/serverAddress'
import { clamp } from '@/lib/clamp'
import { randomUuid } from '@/lib/randomUuid'
import { addressKey } from '@/lib/webOrigin'
import { getDesktopBridge } from '@/platform/desktopBridge'
import { getNativePlatform, isNativeApp } from '@/platform/nativeApp'
import { setOfflineSyncState } from './progress'
import { getOfflineSyncUserId } from './session'

export const attachmentModes = ['all', 'images', 'none'] as const

/** The offline settings of this device, stored separately for each server and user. */
export interface OfflineWorkspaceSettings {
  enabled: boolean
  workspaceMode: 'all' | 'selected'
  workspaceIds: string[]
  attachmentMode: (typeof attachmentModes)[number]
  wifiOnly: boolean
  /** 0: no limit. */
  maxAttachmentBytes: number
  intervalMinutes: number
  paused: boolean
}

const settingsKey = 'sorna-offline-workspace-settings:v1'
const clientKey = 'sorna-offline-workspace-client:v1'

/**
 * The key of a storage event is null when the whole storage was cleared, which doesn't match here.
 */
export const isSettingsKey = (key: string | null) => key === toUserKey(settingsKey)

function toUserKey(key: string): string {
  const { origin } = location
  // The chosen server comes first, then the page's own address if it was loaded by http or https.
  // Without either, the fixed name keeps the key valid.
  const server = addressKey(getServerUrl()) || (origin.startsWith('http') ? addressKey(origin) : '') || 'same-origin'
  return `${key}:${encodeURIComponent(`${server}|${getOfflineSyncUserId() ?? 'anonymous'}`)}`
}

/** Accepts any stored or changed settings, and replaces invalid values by defaults. */
export function normalizeOfflineWorkspaceSettings(input?: object | null): OfflineWorkspaceSettings {
  const value = (input ?? {}) as Record<keyof OfflineWorkspaceSettings, unknown>
  // Decides two defaults: with true, sync is enabled and all files are wanted; with false, it is
  // disabled and only images are.
  const isOn = isOnByDefault()
  function readFlag(name: 'enabled' | 'wifiOnly' | 'paused', fallback: boolean): boolean {
    const chosen = value[name]
    return typeof chosen === 'boolean' ? chosen : fallback
  }
  const ids = Array.isArray(value.workspaceIds) ? value.workspaceIds : []
  // `Number(null)` is 0, so a stored null means no limit, while a missing value becomes NaN and
  // gets the default of 5 GiB. Minutes work alike, but are then clamped: 0 becomes 1, 2000 becomes
  // 1440, and "abc" becomes 5.
  const bytes = value.maxAttachmentBytes === undefined ? Number.NaN : Number(value.maxAttachmentBytes)
  const minutes = value.intervalMinutes === undefined ? Number.NaN : Number(value.intervalMinutes)
  return {
    enabled: readFlag('enabled', isOn),
    workspaceMode: value.workspaceMode === 'selected' ? 'selected' : 'all',
    workspaceIds: [...new Set(ids.filter((id): id is string => typeof id === 'string' && id !== ''))],
    attachmentMode: attachmentModes.find((mode) => mode === value.attachmentMode) ?? (isOn ? 'all' : 'images'),
    wifiOnly: readFlag('wifiOnly', isNativeApp()),
    maxAttachmentBytes: Number.isFinite(bytes) && bytes >= 0 ? Math.floor(bytes) : 5 * 2 ** 30,
    intervalMinutes: Number.isFinite(minutes) ? clamp(Math.floor(minutes), 1, 1440) : 5,
    paused: readFlag('paused', false),
  }
}

/** Enabled by default in native and desktop apps with a remote server. */
function isOnByDefault(): boolean {
  const platform = getNativePlatform()
  const isApp = !!getDesktopBridge()?.isDesktop || isNativeApp() || (platform !== undefined && platform !== 'web')
  try {
    const { hostname } = new URL(getServerUrl())
    // A loopback server runs on the device itself, so it doesn't count as remote. `URL` returns
    // IPv6 hosts in brackets.
    return isApp && !['localhost', '::1', '[::1]'].includes(hostname) && !hostname.startsWith('127.')
  } catch {
    return false // no server was chosen
  }
}

export function loadOfflineSyncSettings(): OfflineWorkspaceSettings {
  try {
    // A missing entry is parsed as null and gives the defaults, as do malformed JSON and
    // unavailable storage.
    return normalizeOfflineWorkspaceSettings(JSON.parse(localStorage.getItem(toUserKey(settingsKey)) ?? 'null'))
  } catch {
    return normalizeOfflineWorkspaceSettings()
  }
}

export function updateOfflineSyncSettings(changes: Partial<OfflineWorkspaceSettings>): OfflineWorkspaceSettings {
  // Starts from the stored settings, not from a copy held by the caller, so that fields missing in
  // `changes` keep what another window has stored.
  const settings = normalizeOfflineWorkspaceSettings({ ...loadOfflineSyncSettings(), ...changes })
  try {
    localStorage.setItem(toUserKey(settingsKey), JSON.stringify(settings))
  } catch (error) {
    console.warn('[offline-sync] settings not stored:', error)
  }
  // Only pausing is displayed from here. For other changes, the caller has to update the state.
  if (settings.paused) setOfflineSyncState({ state: 'paused' })
  return settings
}

/** Identifies this device, so that the server can track its sync progress. */
export function getOfflineSyncClientId(): string {
  const key = toUserKey(clientKey)
  const id = randomUuid()
  try {
    const stored = localStorage.getItem(key)
    // An existing id has to win, or else the server would see a new device at each sync.
    if (stored) return stored
    localStorage.setItem(key, id)
  } catch {
    // If storage is unavailable, the device gets a new id each time.
  }
  return id
}

export function wantsOfflineAttachment(
  { mimeType }: Pick<OfflineAttachmentDescriptor, 'mimeType'>,
  { attachmentMode }: OfflineWorkspaceSettings,
): boolean {
  return attachmentMode === 'all' || (attachmentMode === 'images' && /^image\//i.test(mimeType))
}

interface Connection {
  type?: string
  saveData?: boolean
}

/** Returns true if the browser doesn't provide the connection type. */
export function isNetworkAllowedForAttachments({ wifiOnly }: OfflineWorkspaceSettings): boolean {
  const { connection } = navigator as Navigator & { connection?: Connection }
  if (!wifiOnly || !connection) return true
  // A known type decides alone, so "cellular" is refused even without data saving. `saveData` only
  // counts if the type is missing.
  if (connection.type) return ['wifi', 'ethernet'].includes(connection.type.toLowerCase())
  return connection.saveData !== true
}
