import { api } from '@/api'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { announce } from '@/lib/events'
import { notesWithUnsentChanges } from '../drafts/unsentText'
import { type LocalDb, requireLocalDb } from '../store/db'
import { getMeta, readMeta, writeMeta } from '../store/lists'
import { clearAll } from '../store/spaces'
import { getOfflineStorageStats } from '../store/stats'
import { downloadFiles, isConnectionError, isStorageFull, waitForFiles } from './files'
import { withNotesLock } from './locks'
import {
  getOfflineSyncState,
  isProgressWatched,
  noProgress,
  type OfflineSyncState,
  setOfflineSyncState,
} from './progress'
import { abortOfflineWorkspaceSync, getOfflineSyncUserId, getRunSignal } from './session'
import {
  isSettingsKey,
  loadOfflineSyncSettings,
  type OfflineWorkspaceSettings,
  updateOfflineSyncSettings,
} from './settings'
import { forgetSpace, type OfflineSyncScope, policyOf, type RunContext, syncSpace } from './space'
import './texts'

interface Run {
  signal: AbortSignal
  /** A later call can still force the run before it has begun. */
  isForced: boolean
  /** Resolves once the notes are downloaded or the run has failed. */
  notes: Promise<OfflineSyncState>
}

const knownScopesKey = 'offlineWorkspaceSync:knownScopes'
const lastRunKey = 'offlineWorkspaceSync:lastRunAt'
let current: Run | null = null
/** Time of the last persistent failure, so that it isn't retried at every check. */
let failedAt = 0
let isWatchingOtherWindows = false

/** Starts a run, or returns the current one. `all` resolves after the last file. */
export function startRun(force: boolean): Pick<Run, 'notes'> & { all: Promise<OfflineSyncState> } {
  watchOtherWindows()
  const signal = getRunSignal()
  if (!current || current.signal.aborted) {
    // An aborted run may still be writing.
    const previousRun = Promise.resolve(current?.notes)
    const run: Run = { signal, isForced: force, notes: previousRun.then(() => runOnce(run)) }
    current = run
    void run.notes.then(() => {
      if (current === run) current = null
    })
  }
  current.isForced ||= force
  const { notes } = current
  return { notes, all: notes.then(waitForFiles).then(getOfflineSyncState) }
}

/** Pausing, disabling or clearing the offline copy in one window applies to all of them. */
function watchOtherWindows(): void {
  if (isWatchingOtherWindows) return
  isWatchingOtherWindows = true
  window.addEventListener('storage', ({ key }) => {
    const { enabled, paused } = loadOfflineSyncSettings()
    if (!isSettingsKey(key) || (enabled && !paused)) return
    abortOfflineWorkspaceSync()
    showInactive()
  })
}

async function runOnce(run: Run): Promise<OfflineSyncState> {
  const { signal } = run
  const userId = getOfflineSyncUserId()
  if (!userId || signal.aborted) return getOfflineSyncState()
  const { enabled, paused } = loadOfflineSyncSettings()
  if (!enabled) return setOfflineSyncState({ state: 'idle', lastError: null })
  if (paused) return setOfflineSyncState({ state: 'paused', lastError: null })
  if (navigator.onLine === false) return setOfflineSyncState({ state: 'error', lastError: t('workspaceSync.offline') })
  try {
    const db = await requireLocalDb()
    if (await isTooEarly(run, db)) return getOfflineSyncState()
    setOfflineSyncState({ state: 'planning', lastError: null })
    // Another window may have downloaded everything in the meantime.
    await withNotesLock(db, signal, async () => (await isTooEarly(run, db)) || syncAllScopes(db, signal))
    signal.throwIfAborted()
    failedAt = 0
    // The run is complete only after the files.
    setOfflineSyncState({ state: 'downloading-attachments', scopeKey: null, scopeLabel: null })
    downloadFiles(db, signal)
  } catch (error) {
    // After a change of user, the state belongs to the next one.
    if (signal.aborted) return userId === getOfflineSyncUserId() ? showInactive() : getOfflineSyncState()
    console.error('[offline-sync] sync failed', error)
    // A broken connection is usually restored soon, and the download continues where it stopped.
    if (!isConnectionError(error)) failedAt = Date.now()
    const lastError = isStorageFull(error) ? t('workspaceSync.noRoomForNotes') : messageOf(error)
    setOfflineSyncState({ state: 'error', lastError })
  }
  void updateStatistics()
  return getOfflineSyncState()
}

/** Updates the statistics, also after an interrupted run. Runs in the background, since it is slow. */
async function updateStatistics(): Promise<void> {
  if (isProgressWatched()) await refreshOfflineStorageStats()
  await waitForFiles()
  if (isProgressWatched() && getOfflineSyncState().completedAttachments > 0) await refreshOfflineStorageStats()
}

async function isTooEarly({ isForced }: Run, db: LocalDb): Promise<boolean> {
  const lastAttempt = Math.max(Number(await readMeta(db, lastRunKey)) || 0, failedAt)
  return !isForced && Date.now() - lastAttempt < loadOfflineSyncSettings().intervalMinutes * 60_000
}

async function syncAllScopes(db: LocalDb, signal: AbortSignal): Promise<void> {
  let settings: OfflineWorkspaceSettings
  do {
    settings = loadOfflineSyncSettings()
    await syncScopesOnce({ db, settings, signal, listUnsentNotes: notesWithUnsentChanges })
    // Run again if the settings were changed in the meantime.
  } while (policyOf(loadOfflineSyncSettings()) !== policyOf(settings))
  const lastSyncAt = Date.now()
  await writeMeta(db, { [lastRunKey]: lastSyncAt })
  signal.throwIfAborted()
  setOfflineSyncState({ lastSyncAt })
  announce('sorna:sync-snapshot-applied', { offlineWorkspace: true, lastSyncAt })
}

async function syncScopesOnce(run: RunContext): Promise<void> {
  const scopes = await listOfflineSyncScopes(run.settings)
  const scopeKeys = scopes.map(({ scopeKey }) => scopeKey)
  const previousScopeKeys = ((await readMeta(run.db, knownScopesKey)) ?? []) as string[]
  for (const scopeKey of previousScopeKeys) {
    if (scopeKey !== 'personal' && !scopeKeys.includes(scopeKey)) await forgetSpace(scopeKey, run)
  }
  await writeMeta(run.db, { [knownScopesKey]: scopeKeys })
  for (const scope of scopes) await syncSpace(scope, run)
}

/** The personal space first, then the selected workspaces. */
async function listOfflineSyncScopes(settings: OfflineWorkspaceSettings): Promise<OfflineSyncScope[]> {
  const workspaces = await api.getWorkspaces()
  const isChosen = ({ id }: { id: string }) => settings.workspaceMode === 'all' || settings.workspaceIds.includes(id)
  return [
    { scopeKey: 'personal', label: t('workspaceSync.personal'), workspaceId: null },
    ...workspaces.filter(isChosen).map(({ id, name }) => ({
      scopeKey: `workspace:${id}`,
      label: name || t('workspaceSync.workspace'),
      workspaceId: id,
    })),
  ]
}

function showInactive(): OfflineSyncState {
  return setOfflineSyncState({ state: loadOfflineSyncSettings().paused ? 'paused' : 'idle', lastError: null })
}

// ---- for the settings ----

export const pauseOfflineWorkspaceSync = () => stopWith({ paused: true })

/** Disables the offline download. Downloaded data is kept. */
export const switchOffOfflineWorkspaceSync = () => stopWith({ enabled: false })

function stopWith(changes: Partial<OfflineWorkspaceSettings>): OfflineWorkspaceSettings {
  const settings = updateOfflineSyncSettings(changes)
  abortOfflineWorkspaceSync()
  showInactive()
  return settings
}

export function resumeOfflineWorkspaceSync(): OfflineWorkspaceSettings {
  const settings = updateOfflineSyncSettings({ paused: false })
  startRun(true)
  return settings
}

export async function refreshOfflineStorageStats(): Promise<void> {
  const userId = getOfflineSyncUserId()
  const [storage, lastRun] = await Promise.all([getOfflineStorageStats(), getMeta(lastRunKey)])
  if (userId === getOfflineSyncUserId()) setOfflineSyncState({ storage, lastSyncAt: Number(lastRun) || null })
}

/** Deletes the downloaded data from this device, except notes with unsent changes. */
export async function clearOfflineWorkspaceCopy(): Promise<void> {
  abortOfflineWorkspaceSync()
  // Wait for the aborted run, so that it writes nothing after the deletion.
  await current?.notes
  await waitForFiles()
  const db = await requireLocalDb()
  await withNotesLock(db, getRunSignal(), () => clearAll(db, notesWithUnsentChanges))
  setOfflineSyncState({ ...noProgress, lastSyncAt: null })
  showInactive()
  await refreshOfflineStorageStats()
}
