import { api } from '@/api'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { announce } from '@/lib/events'
import { notesWithUnsentChanges } from '../drafts/unsent'
import { type LocalDb, requireLocalDb } from '../store/db'
import { getMeta, readMeta, writeMeta } from '../store/lists'
import { clearAll } from '../store/spaces'
import { getOfflineStorageStats } from '../store/stats'
import { downloadFiles, filesAtRest, isLineBroken, isStorageFull } from './files'
import { withNotesLock } from './locks'
import {
  getOfflineSyncState,
  isProgressWatched,
  noProgress,
  type OfflineSyncState,
  setOfflineSyncState,
} from './progress'
import { abortOfflineWorkspaceSync, offlineSyncUser, runSignal } from './session'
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
  /** Whatever joins a run before it has begun can still force it. */
  isForced: boolean
  /** Ends when the notes are here, or with whatever came in their way. */
  notes: Promise<OfflineSyncState>
}

const knownScopes = 'offlineWorkspaceSync:knownScopes'
const lastRunKey = 'offlineWorkspaceSync:lastRunAt'
let current: Run | null = null
/** What fails for a reason that lasts isn't tried again at every check. */
let failedAt = 0
let followsOtherWindows = false

/** One at a time: whoever asks meanwhile gets the one under way. `all` ends with the last file. */
export function startRun(force: boolean): Pick<Run, 'notes'> & { all: Promise<OfflineSyncState> } {
  followOtherWindows()
  const signal = runSignal()
  if (!current || current.signal.aborted) {
    // One that was ended may still be writing.
    const before = Promise.resolve(current?.notes)
    const run: Run = { signal, isForced: force, notes: before.then(() => runOnce(run)) }
    current = run
    void run.notes.then(() => {
      if (current === run) current = null
    })
  }
  current.isForced ||= force
  const { notes } = current
  return { notes, all: notes.then(filesAtRest).then(getOfflineSyncState) }
}

/** Whoever pauses, switches off or clears the copy in one window means all of them. */
function followOtherWindows(): void {
  if (followsOtherWindows) return
  followsOtherWindows = true
  window.addEventListener('storage', ({ key }) => {
    const { enabled, paused } = loadOfflineSyncSettings()
    if (!isSettingsKey(key) || (enabled && !paused)) return
    abortOfflineWorkspaceSync()
    showRest()
  })
}

async function runOnce(run: Run): Promise<OfflineSyncState> {
  const { signal } = run
  const user = offlineSyncUser()
  if (!user || signal.aborted) return getOfflineSyncState()
  const { enabled, paused } = loadOfflineSyncSettings()
  if (!enabled) return setOfflineSyncState({ state: 'idle', lastError: null })
  if (paused) return setOfflineSyncState({ state: 'paused', lastError: null })
  if (navigator.onLine === false) return setOfflineSyncState({ state: 'error', lastError: t('workspaceSync.offline') })
  try {
    const db = await requireLocalDb()
    if (await isTooEarly(run, db)) return getOfflineSyncState()
    setOfflineSyncState({ state: 'planning', lastError: null })
    // Another window may have brought everything meanwhile.
    await withNotesLock(db, signal, async () => (await isTooEarly(run, db)) || bringSpaces(db, signal))
    signal.throwIfAborted()
    failedAt = 0
    // Only the files can tell that everything is here.
    setOfflineSyncState({ state: 'downloading-attachments', scopeKey: null, scopeLabel: null })
    downloadFiles(db, signal)
  } catch (error) {
    // The next user has a state of their own.
    if (signal.aborted) return user === offlineSyncUser() ? showRest() : getOfflineSyncState()
    console.error('[offline-sync] sync failed', error)
    // A line that broke is soon there again, and the download goes on where it was.
    if (!isLineBroken(error)) failedAt = Date.now()
    const lastError = isStorageFull(error) ? t('workspaceSync.noRoomForNotes') : messageOf(error)
    setOfflineSyncState({ state: 'error', lastError })
  }
  void showFigures()
  return getOfflineSyncState()
}

/** Also what broke off has brought something. Counting takes long, and nobody waits for it. */
async function showFigures(): Promise<void> {
  if (isProgressWatched()) await refreshOfflineStorageStats()
  await filesAtRest()
  if (isProgressWatched() && getOfflineSyncState().completedAttachments > 0) await refreshOfflineStorageStats()
}

async function isTooEarly({ isForced }: Run, db: LocalDb): Promise<boolean> {
  const lastAttempt = Math.max(Number(await readMeta(db, lastRunKey)) || 0, failedAt)
  return !isForced && Date.now() - lastAttempt < loadOfflineSyncSettings().intervalMinutes * 60_000
}

async function bringSpaces(db: LocalDb, signal: AbortSignal): Promise<void> {
  let settings: OfflineWorkspaceSettings
  do {
    settings = loadOfflineSyncSettings()
    await bringNotes({ db, settings, signal, keeps: notesWithUnsentChanges })
    // Whoever has chosen something else meanwhile doesn't wait for the next run.
  } while (policyOf(loadOfflineSyncSettings()) !== policyOf(settings))
  const lastSyncAt = Date.now()
  await writeMeta(db, { [lastRunKey]: lastSyncAt })
  signal.throwIfAborted()
  setOfflineSyncState({ lastSyncAt })
  announce('sorna:sync-snapshot-applied', { offlineWorkspace: true, lastSyncAt })
}

async function bringNotes(run: RunContext): Promise<void> {
  const scopes = await listOfflineSyncScopes(run.settings)
  const kept = scopes.map(({ scopeKey }) => scopeKey)
  const known = ((await readMeta(run.db, knownScopes)) ?? []) as string[]
  for (const scopeKey of known) {
    if (scopeKey !== 'personal' && !kept.includes(scopeKey)) await forgetSpace(scopeKey, run)
  }
  await writeMeta(run.db, { [knownScopes]: kept })
  for (const scope of scopes) await syncSpace(scope, run)
}

/** The personal space first, then the workspaces that were chosen. */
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

/** Nothing runs, and that is as it should be. */
function showRest(): OfflineSyncState {
  return setOfflineSyncState({ state: loadOfflineSyncSettings().paused ? 'paused' : 'idle', lastError: null })
}

// ---- for the settings ----

export const pauseOfflineWorkspaceSync = () => stopWith({ paused: true })

/** What is here stays. */
export const switchOffOfflineWorkspaceSync = () => stopWith({ enabled: false })

function stopWith(changes: Partial<OfflineWorkspaceSettings>): OfflineWorkspaceSettings {
  const settings = updateOfflineSyncSettings(changes)
  abortOfflineWorkspaceSync()
  showRest()
  return settings
}

export function resumeOfflineWorkspaceSync(): OfflineWorkspaceSettings {
  const settings = updateOfflineSyncSettings({ paused: false })
  startRun(true)
  return settings
}

/** What the device holds, and since when. */
export async function refreshOfflineStorageStats(): Promise<void> {
  const user = offlineSyncUser()
  const [storage, lastRun] = await Promise.all([getOfflineStorageStats(), getMeta(lastRunKey)])
  if (user === offlineSyncUser()) setOfflineSyncState({ storage, lastSyncAt: Number(lastRun) || null })
}

/** The server keeps everything, and this device what the server doesn't have yet. */
export async function clearOfflineWorkspaceCopy(): Promise<void> {
  abortOfflineWorkspaceSync()
  // What it was writing must not come back afterwards.
  await current?.notes
  await filesAtRest()
  const db = await requireLocalDb()
  await withNotesLock(db, runSignal(), () => clearAll(db, notesWithUnsentChanges))
  setOfflineSyncState({ ...noProgress, lastSyncAt: null })
  showRest()
  await refreshOfflineStorageStats()
}
