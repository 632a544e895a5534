import { getTokenUserId } from '@/api/session'
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import type { DesktopFolderSync } from '@/platform/desktopBridge'
import { expandExcludePatternsForShell, normalizeExcludePatterns } from './excludePatterns'

/* Sync settings that the shell doesn't store, and the user that a folder belongs to. */

export const conflictPolicies = ['protect', 'copy', 'overwrite', 'detach'] as const
export const deletionPolicies = ['keep', 'trash', 'detach'] as const

export interface FolderSyncPrefs {
  conflictPolicy: (typeof conflictPolicies)[number]
  deletionPolicy: (typeof deletionPolicies)[number]
  extractAttachmentText: boolean
  excludePatterns: string[]
}

/** Shells find the settings in their log by this prefix. */
export const prefsLogPrefix = '__SORNA_FOLDER_SYNC_PREFS__:'

export function normalizeFolderSyncPrefs(value: unknown): FolderSyncPrefs {
  const given = (value && typeof value === 'object' ? value : {}) as Partial<Record<keyof FolderSyncPrefs, unknown>>
  return {
    conflictPolicy: conflictPolicies.find((policy) => policy === given.conflictPolicy) ?? 'protect',
    deletionPolicy: deletionPolicies.find((policy) => policy === given.deletionPolicy) ?? 'keep',
    extractAttachmentText: typeof given.extractAttachmentText === 'boolean' ? given.extractAttachmentText : true,
    excludePatterns: normalizeExcludePatterns(given.excludePatterns),
  }
}

export function loadFolderSyncPrefs(folderId: string, base?: object): FolderSyncPrefs {
  const otherwise = normalizeFolderSyncPrefs(base)
  try {
    const stored = readLocalStorage(prefsKey(folderId))
    return stored ? normalizeFolderSyncPrefs({ ...otherwise, ...JSON.parse(stored) }) : otherwise
  } catch {
    return otherwise // unreadable
  }
}

const prefsKey = (folderId: string) => `sorna-folder-sync-prefs:${folderId}`

/** Throws if the shell refuses them. */
export async function saveFolderSyncPrefs(
  folderSync: DesktopFolderSync,
  folderId: string,
  value: unknown,
): Promise<FolderSyncPrefs> {
  const prefs = normalizeFolderSyncPrefs(value)
  writeLocalStorage(prefsKey(folderId), JSON.stringify(prefs))
  const pushed = { ...prefs, excludePatterns: expandExcludePatternsForShell(prefs.excludePatterns) }
  await folderSync.appendLog(folderId, 'sync', prefsLogPrefix + JSON.stringify(pushed))
  return prefs
}

/**
 * A folder is synchronized for the user who set it up. Under another account, files would fail or be imported twice.
 * "unknown": the user isn't stored on this device.
 */
export function folderSyncAccount(folderId: string): 'own' | 'other' | 'unknown' {
  const userId = readLocalStorage(accountKey(folderId))
  if (!userId) return 'unknown'
  return userId === getTokenUserId() ? 'own' : 'other'
}

const accountKey = (folderId: string) => `sorna-folder-sync-account:${folderId}`

export function claimFolderSync(folderId: string): void {
  const userId = getTokenUserId()
  if (userId) writeLocalStorage(accountKey(folderId), userId)
}
