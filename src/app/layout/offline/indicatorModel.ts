import { type TextIn, t } from '@/i18n'
import { listMemoryOnlyNotes } from '@/offline'
import type { AppState } from '@/shell/store'

export interface OfflineIndicatorModel {
  tone: 'offline' | 'syncing' | 'noLine' | 'error' | 'pending' // noLine: no realtime connection
  label: string
  description?: string
  /** `details` and `retry` need the user's attention, `view` is optional. */
  action: 'none' | 'details' | 'retry' | 'view'
  /** A small pill instead of a card. */
  compact: boolean
}

interface OfflineIndicatorInput {
  isOnline: boolean
  isSyncingShown: boolean
  /** Changes that have been waiting for long. `disabledCount` of them are sent once their feature is enabled. */
  waitingCount: number
  disabledCount: number
  /** Changes that aren't retried without the user. */
  stoppedCount: number
  /** The part of them that belongs to deleted tasks, and can't be sent again. */
  orphanCount: number
  listedCount: number
  hasFailed: boolean
  /** The server is reachable, but the realtime connection is blocked. */
  isRealtimeMissing: boolean
  suppressOffline?: boolean
}

/** null: hidden. */
export function buildOfflineIndicatorModel(input: OfflineIndicatorInput): OfflineIndicatorModel | null {
  function text(key: TextIn<'offline.indicator'>, count?: number): string {
    return t(`offline.indicator.${key}`, count === undefined ? {} : { count })
  }

  function createPill(tone: 'offline' | 'syncing' | 'noLine') {
    return { tone, label: text(tone), action: 'none', compact: true } as const
  }

  if (!input.isOnline) return input.suppressOffline ? null : createPill('offline')

  const sendableCount = Math.max(0, input.waitingCount - input.disabledCount)
  if (input.stoppedCount > 0) {
    const label = text('notSynced', Math.max(input.stoppedCount, sendableCount))
    const [description, action] =
      input.orphanCount === input.stoppedCount
        ? ([text('deletedTask'), 'view'] as const)
        : ([text('keptDetails'), 'details'] as const)
    return { tone: 'error', label, description, action, compact: false }
  }
  if (sendableCount > 0) {
    const description = text(listMemoryOnlyNotes().length > 0 ? 'noRoom' : 'waiting')
    const action = input.listedCount > 0 ? 'view' : 'none'
    return { tone: 'pending', label: text('notSynced', sendableCount), description, action, compact: false }
  }
  if (input.waitingCount > 0) {
    const [label, description] = [text('switchedOff'), text('untilSwitchedOn')]
    return { tone: 'pending', label, description, action: 'none', compact: false }
  }
  if (input.hasFailed) {
    return {
      tone: 'error',
      label: text('failed'),
      description: text('keptRetry'),
      action: 'retry',
      compact: false,
    }
  }
  if (input.isSyncingShown) return createPill('syncing')
  return input.isRealtimeMissing ? { ...createPill('noLine'), description: text('noLineReason') } : null
}

/** The list has been reloaded, and the open note is as new as its row. */
export function isScreenUpToDate({
  isLoading,
  notes,
  activeNote,
}: Pick<AppState, 'isLoading' | 'notes' | 'activeNote'>): boolean {
  const row = notes.find(({ id }) => id === activeNote?.id)
  return !isLoading && !(row && activeNote && row.version > activeNote.version)
}
