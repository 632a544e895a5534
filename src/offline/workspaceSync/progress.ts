import { createListeners } from '@/lib/listeners'
import type { OfflineStorageStats } from '../store/stats'
import { offlineSyncUser } from './session'

type OfflineSyncStep =
  | 'idle'
  | 'planning'
  | 'downloading-notes'
  | 'downloading-attachments'
  | 'applying-changes'
  | 'paused'
  | 'ready'
  | 'error'

/** How far the download of whole spaces has come. */
export interface OfflineSyncState {
  state: OfflineSyncStep
  /** The space that is being brought here. */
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
  /** Also what a run that went well has to say of files that still wait. */
  lastError: string | null
  storage: OfflineStorageStats | null
}

export const noAttachments = {
  completedAttachments: 0,
  totalAttachments: 0,
  downloadedBytes: 0,
  totalAttachmentBytes: 0,
  failedAttachments: 0,
}

export const noProgress = {
  scopeKey: null,
  scopeLabel: null,
  completedNotes: 0,
  totalNotes: 0,
  ...noAttachments,
  lastError: null,
}

const initial: OfflineSyncState = { state: 'idle', ...noProgress, lastSyncAt: null, storage: null }
let owner: string | null = null
let current = initial
const listeners = createListeners()

/** The same object until something changes. */
export function getOfflineSyncState(): OfflineSyncState {
  if (owner !== offlineSyncUser()) {
    owner = offlineSyncUser()
    current = initial
  }
  return current
}

export function setOfflineSyncState(changes: Partial<OfflineSyncState>): OfflineSyncState {
  current = { ...getOfflineSyncState(), ...changes }
  listeners.tell()
  return current
}

export const subscribeOfflineSyncState = listeners.add

/** Nobody looks: figures that take long to count may wait. */
export const isProgressWatched = () => listeners.size > 0
