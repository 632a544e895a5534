/*
 * Keeps two things per folder in local storage: the sync preferences and the id of the user who
 * owns the folder. Whatever is read or saved passes through the same normalization, so callers get
 * complete preferences even from damaged data. Saving also sends a copy to the shell as a log
 * entry, with patterns expanded for its matching. The owner is recorded separately, and has to be
 * checked before a sync.
 */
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
  const fields = (value && typeof value === 'object' ? value : {}) as Partial<Record<keyof FolderSyncPrefs, unknown>>
  return {
    conflictPolicy: conflictPolicies.find((policy) => policy === fields.conflictPolicy) ?? 'protect',
    deletionPolicy: deletionPolicies.find((policy) => policy === fields.deletionPolicy) ?? 'keep',
    extractAttachmentText: typeof fields.extractAttachmentText === 'boolean' ? fields.extractAttachmentText : true,
    excludePatterns: normalizeExcludePatterns(fields.excludePatterns),
  }
}

export function loadFolderSyncPrefs(folderId: string, base?: object): FolderSyncPrefs {
  const defaults = normalizeFolderSyncPrefs(base)
  try {
    const stored = readLocalStorage(prefsKey(folderId))
    // Stored fields override the base before they are checked, so an invalid stored conflict
    // policy becomes "protect", not the policy of the base.
    return stored ? normalizeFolderSyncPrefs({ ...defaults, ...JSON.parse(stored) }) : defaults
  } catch {
    return defaults // unreadable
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
  // Written before the shell is told, so a refusal there doesn't undo the local copy.
  writeLocalStorage(prefsKey(folderId), JSON.stringify(prefs))
  // The variants go to the shell only. Storing or returning them would use up the user's ten
  // places.
  const shellPrefs = { ...prefs, excludePatterns: expandExcludePatternsForShell(prefs.excludePatterns) }
  await folderSync.appendLog(folderId, 'sync', prefsLogPrefix + JSON.stringify(shellPrefs))
  return prefs
}

/** Whose folder it is. Syncing another user's folder would fail or import its files twice. */
export function getFolderSyncAccount(folderId: string): 'own' | 'other' | 'unknown' {
  const userId = readLocalStorage(accountKey(folderId))
  if (!userId) return 'unknown'
  // A folder with a recorded owner counts as "other" when nobody is signed in.
  return userId === getTokenUserId() ? 'own' : 'other'
}

const accountKey = (folderId: string) => `sorna-folder-sync-account:${folderId}`

export function assignFolderToCurrentUser(folderId: string): void {
  const userId = getTokenUserId()
  // Without a user id nothing is written, and an earlier owner stays recorded.
  if (userId) writeLocalStorage(accountKey(folderId), userId)
}
