import { isAbort } from '@/api/callServer'
import { fetchWatchedAttachment } from '@/api/offlineSync'
import { t } from '@/i18n'
import { messageOf, nameOf } from '@/lib/errors'
import { forEachConcurrent } from '@/lib/forEachConcurrent'
import { wait } from '@/lib/wait'
import { evictOfflineAttachmentsToFit, isSameFile, measureOfflineAttachments } from '../store/attachments'
import type { LocalDb, OfflineAttachmentJob } from '../store/db'
import { withFilesLockIfFree } from './locks'
import { getOfflineSyncState, noAttachmentProgress, setOfflineSyncState } from './progress'
import { isNetworkAllowedForAttachments, loadOfflineSyncSettings, wantsOfflineAttachment } from './settings'
import './texts'

const maxParallelDownloads = 3
/** Delays (ms) before the second and the third attempt. */
const retryDelays = [400, 800]
/** After this number of consecutive files without a response, the server is considered offline. */
const maxConsecutiveFailures = 9
/** A download is aborted after this time (ms) without progress. */
const standstillTimeout = 90_000
let current: { signal: AbortSignal; done: Promise<void> } | null = null
/** The limit that the stored files are known to respect: measuring them is slow, and only this module adds files. */
let enforcedLimit = ''

/** Resolves once no file is being downloaded. */
export const waitForFiles = async () => current?.done

/** Downloads all queued files, also those queued meanwhile. Notes continue to be synced, since it may take hours. */
export function downloadFiles(db: LocalDb, signal: AbortSignal): void {
  if (current && !current.signal.aborted) return
  const run = { signal, done: runFiles(db, signal) }
  current = run
  void run.done.then(() => {
    if (current === run) current = null
  })
}

async function runFiles(db: LocalDb, signal: AbortSignal): Promise<void> {
  try {
    const lastError = await withFilesLockIfFree(db, () => downloadQueued(db, signal))
    signal.throwIfAborted()
    setOfflineSyncState({ lastError })
  } catch (error) {
    if (signal.aborted) return
    console.error('[offline-sync] files failed', error)
    setOfflineSyncState({ lastError: messageOf(error) })
  }
  if (getOfflineSyncState().state === 'downloading-attachments') setOfflineSyncState({ state: 'ready' })
}

/** Returns a message about files that couldn't be downloaded, or null. */
async function downloadQueued(db: LocalDb, signal: AbortSignal): Promise<string | null> {
  const limit = `${db.name} ${loadOfflineSyncSettings().maxAttachmentBytes}`
  if (limit === enforcedLimit && (await db.count('offlineAttachmentJobs')) === 0) return null
  const budget = await createStorageBudget(db)
  enforcedLimit = limit
  const mustWait = () => !isNetworkAllowedForAttachments(loadOfflineSyncSettings())
  let isBeyondLimit = false
  /** The reason why no other file needs to be tried. */
  let stopReason: 'isFull' | 'waitsForRetry' | undefined
  let consecutiveFailures = 0

  async function processJob(job: OfflineAttachmentJob): Promise<void> {
    signal.throwIfAborted()
    if (stopReason || mustWait()) return
    try {
      const downloadedBytes = await downloadFile(db, job, budget, signal)
      signal.throwIfAborted()
      await db.delete('offlineAttachmentJobs', job.id)
      consecutiveFailures = 0
      count({ completedAttachments: 1, downloadedBytes })
    } catch (error) {
      signal.throwIfAborted()
      isBeyondLimit ||= error instanceof OverLimitError
      consecutiveFailures = isConnectionError(error) ? consecutiveFailures + 1 : 0
      if (isStorageFull(error)) stopReason = 'isFull'
      else if (consecutiveFailures >= maxConsecutiveFailures) stopReason = 'waitsForRetry'
      await storeFailure(db, job, error)
      count({ completedAttachments: 1, failedAttachments: 1 })
    }
  }

  const tried = new Set<string>()
  while (true) {
    const waiting = await db.getAllFromIndex('offlineAttachmentJobs', 'by-queued')
    signal.throwIfAborted()
    const fresh = waiting.filter(({ id }) => !tried.has(id))
    if (fresh.length === 0) {
      if (waiting.length === 0) return null
      const reason = stopReason ?? (mustWait() ? 'waitsForWifi' : isBeyondLimit ? 'beyondLimit' : 'waitsForRetry')
      return t(`workspaceSync.${reason}`, { count: waiting.length })
    }
    if (tried.size === 0) setOfflineSyncState({ ...noAttachmentProgress, state: 'downloading-attachments' })
    for (const { id } of fresh) tried.add(id)
    count({ totalAttachments: fresh.length, totalAttachmentBytes: fresh.reduce((sum, { size }) => sum + size, 0) })
    await forEachConcurrent(fresh, processJob, maxParallelDownloads)
  }
}

/** Stores the failure, unless the file isn't needed any more. */
async function storeFailure(db: LocalDb, job: OfflineAttachmentJob, error: unknown): Promise<void> {
  // Thousands of files may not fit in every run: don't write the same failure again.
  if (error instanceof OverLimitError && job.lastError === error.message) return
  const { store, done } = db.transaction('offlineAttachmentJobs', 'readwrite')
  const failure = { retryCount: job.retryCount + 1, lastAttemptAt: Date.now(), lastError: messageOf(error) }
  if (await store.get(job.id)) await store.put({ ...job, ...failure })
  await done
}

/** Adds these numbers to the displayed progress. */
function count(increments: Partial<typeof noAttachmentProgress>): void {
  const state = getOfflineSyncState()
  const names = Object.keys(increments) as (keyof typeof noAttachmentProgress)[]
  setOfflineSyncState(Object.fromEntries(names.map((name) => [name, state[name] + (increments[name] ?? 0)])))
}

/** Whether there was no response, or not in time. */
export const isConnectionError = (error: unknown) => error instanceof TypeError || isAbort(error)

export const isStorageFull = (error: unknown) => nameOf(error) === 'QuotaExceededError'

// ---- storage limit ----

class OverLimitError extends Error {}

type StorageBudget = Awaited<ReturnType<typeof createStorageBudget>>

/** Tracks the free space during parallel downloads, so that each file reserves its own. */
async function createStorageBudget(db: LocalDb) {
  let used = (await measureOfflineAttachments(db)).attachmentBytes
  let lastReservation: Promise<unknown> = Promise.resolve()

  /** Reserves space. Deletes only files that were last shown before `usedBefore`. */
  async function reserveNow(size: number, usedBefore: number): Promise<void> {
    const { maxAttachmentBytes: limit } = loadOfflineSyncSettings()
    const missing = limit === 0 ? 0 : used + size - limit
    if (missing > 0) {
      const freed = size > limit ? 0 : await evictOfflineAttachmentsToFit(db, missing, usedBefore)
      if (freed < missing) throw new OverLimitError(t('workspaceSync.overCap'))
      used -= freed
    }
    used += size
  }

  // The limit may have been lowered.
  await reserveNow(0, Date.now())
  return {
    reserve(size: number, usedBefore: number): Promise<void> {
      const reservation = lastReservation.then(() => reserveNow(size, usedBefore))
      lastReservation = reservation.catch(() => {})
      return reservation
    },
    release(size: number): void {
      used -= size
    },
  }
}

/** Returns the number of bytes downloaded. */
async function downloadFile(
  db: LocalDb,
  job: OfflineAttachmentJob,
  budget: StorageBudget,
  signal: AbortSignal,
): Promise<number> {
  if (!wantsOfflineAttachment(job, loadOfflineSyncSettings())) return 0
  const cached = await db.get('offlineAttachments', job.id)
  if (isSameFile(cached, job)) return 0
  const growth = job.size - (cached?.size ?? 0)
  await budget.reserve(growth, job.queuedAt)
  try {
    const blob = await download(job.id, signal)
    signal.throwIfAborted()
    const { id, noteId, filename, mimeType, size } = job
    await db.put('offlineAttachments', { id, noteId, filename, mimeType, size, blob, cachedAt: Date.now() })
    return size
  } catch (error) {
    budget.release(growth)
    throw error
  }
}

async function download(id: string, signal: AbortSignal): Promise<Blob> {
  for (const delay of retryDelays) {
    try {
      return await downloadOnce(id, signal)
    } catch (error) {
      signal.throwIfAborted()
      console.warn('[offline-sync] file not downloaded, trying again:', id, error)
      await wait(delay)
    }
    signal.throwIfAborted()
  }
  return downloadOnce(id, signal)
}

function downloadOnce(id: string, signal: AbortSignal): Promise<Blob> {
  const failure = (status: number) => t('workspaceSync.fileFailed', { status })
  return fetchWatchedAttachment(id, { signal, timeout: standstillTimeout, failure })
}
