/*
 * Holds the sync progress of the current user in memory and passes each change to the subscribed
 * listeners. Changes are merged into a new object by the setter, which notifies after the merge,
 * so listeners already read the new state. A change of user is only noticed at the next read or
 * write, and doesn't notify by itself.
 */
import { createListeners } from '@/lib/listeners'
import type { OfflineStorageStats } from '../store/stats'
import { getOfflineSyncUserId } from './session'

type OfflineSyncStep =
  | 'idle'
  | 'planning'
  | 'downloading-notes'
  | 'downloading-attachments'
  | 'applying-changes'
  | 'paused'
  | 'ready'
  | 'error'

export interface OfflineSyncState {
  state: OfflineSyncStep
  scopeKey: string | null
  scopeLabel: string | null
  completedNotes: number
  totalNotes: number
  completedAttachments: number
  totalAttachments: number
  downloadedBytes: number
  totalAttachmentBytes: number
  failedAttachments: number
  lastSyncAt: number | null
  /** May also be set after a successful run, about files that couldn't be downloaded. */
  lastError: string | null
  storage: OfflineStorageStats | null
}

export const noAttachmentProgress = {
  completedAttachments: 0,
  totalAttachments: 0,
  downloadedBytes: 0,
  totalAttachmentBytes: 0,
  failedAttachments: 0,
}

/**
 * Has neither `state`, `lastSyncAt` nor `storage`, so spreading it into a change leaves these
 * three as they were.
 */
export const noProgress = {
  scopeKey: null,
  scopeLabel: null,
  completedNotes: 0,
  totalNotes: 0,
  ...noAttachmentProgress,
  lastError: null,
}

const initial: OfflineSyncState = { state: 'idle', ...noProgress, lastSyncAt: null, storage: null }
let stateUserId: string | null = null
let current = initial
const listeners = createListeners()

/** Returns the same object until the state changes. */
export function getOfflineSyncState(): OfflineSyncState {
  if (stateUserId !== getOfflineSyncUserId()) {
    stateUserId = getOfflineSyncUserId()
    current = initial
  }
  return current
}

export function setOfflineSyncState(changes: Partial<OfflineSyncState>): OfflineSyncState {
  // Merges into the getter's result instead of `current`, since after a change of user `current`
  // may still hold the previous user's progress.
  current = { ...getOfflineSyncState(), ...changes }
  listeners.notify()
  return current
}

export const subscribeOfflineSyncState = listeners.add

/** Whether the progress is being displayed. If not, slow statistics can be skipped. */
export const isProgressWatched = () => listeners.size > 0
