import { readTrace } from '../trace'
import {
  changeQueue,
  isVersionConflictItem,
  loadOfflineQueue,
  maxRetry,
  type OfflineQueueItem,
  patchQueueItem,
  queueKey,
  stripQueueFailureFields,
} from './items'

interface FailureOptions {
  retryable: boolean
  status?: number
  retryCount?: number
}

/** Blocks an item: it keeps its text until the user retries it or a newer write is merged in. */
export function markQueueItemFailed(
  item: OfflineQueueItem,
  errorCode: string,
  message: string,
  { retryable, status, retryCount = item.retryCount }: FailureOptions,
  scope?: string,
): void {
  const now = Date.now()
  patchQueueItem(
    item.id,
    {
      conflict: undefined,
      blocked: true,
      retryable,
      errorCode,
      message,
      failedAt: now,
      lastAttemptAt: now,
      lastHttpStatus: status,
      retryCount,
    },
    scope,
  )
}

/** Counts a temporary failure. Blocks the item after too many, if it may be the reason itself (`mayBlock`). */
export function markAttemptFailed(
  item: OfflineQueueItem,
  failure: { errorCode: string; message: string; status?: number; mayBlock: boolean },
  scope?: string,
): void {
  const now = Date.now()
  // An unreachable server isn't the item's fault, and never blocks it.
  const retryCount = Math.min(item.retryCount + 1, failure.mayBlock ? maxRetry : maxRetry - 1)
  const isBlocked = retryCount >= maxRetry
  patchQueueItem(
    item.id,
    {
      retryCount,
      blocked: isBlocked,
      retryable: true,
      errorCode: isBlocked ? 'MAX_RETRY_REACHED' : failure.errorCode,
      message: failure.message,
      failedAt: now,
      lastAttemptAt: now,
      lastHttpStatus: failure.status,
    },
    scope,
  )
}

export function retryQueueItem(id: string): boolean {
  return changeQueue((items) => {
    const found = items.find((item) => item.id === id)
    if (!found || isVersionConflictItem(found)) return null
    return items.map((item) => (item === found ? reset(item) : item))
  })
}

function reset(item: OfflineQueueItem): OfflineQueueItem {
  const now = Date.now()
  return { ...stripQueueFailureFields(item), retryCount: 0, enqueuedAt: now }
}

export function retryAllQueueItems(): number {
  let count = 0
  const isStored = changeQueue((items) => {
    const next = items.map((item) => {
      if (isVersionConflictItem(item) || !(item.blocked || item.errorCode || item.retryCount > 0)) return item
      count += 1
      return reset(item)
    })
    return count > 0 ? next : null
  })
  return isStored ? count : 0
}

/** Returns the queue as JSON, with the trace of each note's latest texts. */
export async function exportQueueDiagnostics(): Promise<string> {
  const trace = await readTrace()
  const items = loadOfflineQueue()
  const report = { generatedAt: new Date().toISOString(), storageKey: queueKey(), pending: items.length, items, trace }
  return JSON.stringify(report, null, 2)
}
