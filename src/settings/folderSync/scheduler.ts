/*
 * Looks once a minute, and on visibility changes, for a desktop folder whose automatic sync is
 * due, and runs at most one per check. Running ids and failure times are kept in module memory, so
 * they last only as long as the page; the time of the last run comes from the configs of the
 * desktop bridge.
 */
import { type FolderSyncConfig, getDesktopFolderSync } from '@/platform/desktopBridge'
import { hasStoredToken } from '@/shell/paths'
import { getFolderSyncAccount } from './prefs'
import { runFolderSync } from './runFolderSync'

const minuteInMs = 60_000
const retryDelay = 5 * minuteInMs
const runningFolderIds = new Set<string>()
const failedAt = new Map<string, number>()

export function startFolderSyncScheduler(): () => void {
  const checkFolders = () => void runDueFolder()
  checkFolders()
  const timer = setInterval(checkFolders, minuteInMs)
  document.addEventListener('visibilitychange', checkFolders)
  return () => {
    clearInterval(timer)
    document.removeEventListener('visibilitychange', checkFolders)
  }
}

export async function runDueFolder(): Promise<void> {
  if (document.hidden || !hasStoredToken()) return
  const configs = await getDesktopFolderSync()
    ?.getConfigs()
    .catch(() => undefined)
  const now = Date.now()
  const dueFolder = configs?.find((config) => isDue(config, now))
  if (!dueFolder) return
  const { folderId } = dueFolder
  // No await lies between the choice and this mark, so an overlapping check cannot pick the same
  // folder.
  runningFolderIds.add(folderId)
  try {
    const { ok } = await runFolderSync(folderId, { reason: 'auto' })
    if (!ok) failedAt.set(folderId, Date.now())
  } catch (error) {
    console.warn('[FolderSyncScheduler] auto sync failed:', folderId, error)
    failedAt.set(folderId, Date.now())
  } finally {
    runningFolderIds.delete(folderId)
  }
}

function isDue(
  { folderId, enabled, intervalMinutes, targetNotebookId, lastSyncedAt, lastScanAt, createdAt }: FolderSyncConfig,
  now: number,
): boolean {
  if (!enabled || !intervalMinutes || intervalMinutes < 0 || !targetNotebookId) return false
  if (runningFolderIds.has(folderId) || now - (failedAt.get(folderId) ?? Number.NEGATIVE_INFINITY) < retryDelay) {
    return false
  }
  if (getFolderSyncAccount(folderId) !== 'own') return false
  const lastRunAt = lastSyncedAt || lastScanAt || createdAt
  const lastRunTime = lastRunAt ? Date.parse(lastRunAt) : 0
  // A folder without any date gets time 0 and one with an unreadable date gets NaN; both count as
  // due. With an interval of 10, 600,000 ms must have passed.
  return Number.isNaN(lastRunTime) || now - lastRunTime >= intervalMinutes * minuteInMs
}
