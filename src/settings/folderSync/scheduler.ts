import { type FolderSyncConfig, getDesktopFolderSync } from '@/platform/desktopBridge'
import { hasStoredToken } from '@/shell/paths'
import { folderSyncAccount } from './prefs'
import { runFolderSync } from './runFolderSync'

const minute = 60_000
const retryDelay = 5 * minute
const atWork = new Set<string>()
const failedAt = new Map<string, number>()

/** Checks every minute, and runs one folder that is due. Returns the function that stops it. */
export function startFolderSyncScheduler(): () => void {
  const look = () => void runDueFolder()
  look()
  const timer = setInterval(look, minute)
  document.addEventListener('visibilitychange', look)
  return () => {
    clearInterval(timer)
    document.removeEventListener('visibilitychange', look)
  }
}

export async function runDueFolder(): Promise<void> {
  if (document.hidden || !hasStoredToken()) return
  const configs = await getDesktopFolderSync()
    ?.getConfigs()
    .catch(() => undefined)
  const now = Date.now()
  const due = configs?.find((config) => isDue(config, now))
  if (!due) return
  const { folderId } = due
  atWork.add(folderId)
  try {
    const { ok } = await runFolderSync(folderId, { reason: 'auto' })
    if (!ok) failedAt.set(folderId, Date.now())
  } catch (error) {
    console.warn('[FolderSyncScheduler] auto sync failed:', folderId, error)
    failedAt.set(folderId, Date.now())
  } finally {
    atWork.delete(folderId)
  }
}

function isDue(
  { folderId, enabled, intervalMinutes, targetNotebookId, lastSyncedAt, lastScanAt, createdAt }: FolderSyncConfig,
  now: number,
): boolean {
  if (!enabled || !intervalMinutes || intervalMinutes < 0 || !targetNotebookId) return false
  if (atWork.has(folderId) || now - (failedAt.get(folderId) ?? Number.NEGATIVE_INFINITY) < retryDelay) {
    return false
  }
  if (folderSyncAccount(folderId) !== 'own') return false
  const base = lastSyncedAt || lastScanAt || createdAt
  const since = base ? Date.parse(base) : 0
  return Number.isNaN(since) || now - since >= intervalMinutes * minute
}
