import { type TextIn, t } from '@/i18n'
import { listMemoryOnlyNotes } from '@/offline'
import type { AppState } from '@/shell/store'

export interface OfflineIndicatorModel {
  tone: 'offline' | 'syncing' | 'noLine' | 'error' | 'pending'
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
  /** Changes that have been waiting for long, and are sent automatically. */
  waitingCount: number
  switchedOffCount: number
  /** Changes that aren't retried without the user. */
  stoppedCount: number
  /** The part of them that belongs to deleted tasks, and can't be sent again. */
  orphanCount: number
  listedCount: number
  hasFailed: boolean
  /** The server is reachable, but the realtime connection is blocked. */
  hasNoLine: boolean
  suppressOffline?: boolean
}

/** null: hidden. */
export function buildOfflineIndicatorModel(input: OfflineIndicatorInput): OfflineIndicatorModel | null {
  function say(key: TextIn<'offline.indicator'>, count?: number): string {
    return t(`offline.indicator.${key}`, count === undefined ? {} : { count })
  }

  function pill(tone: 'offline' | 'syncing' | 'noLine') {
    return { tone, label: say(tone), action: 'none', compact: true } as const
  }

  if (!input.isOnline) return input.suppressOffline ? null : pill('offline')

  const waiting = Math.max(0, input.waitingCount - input.switchedOffCount)
  if (input.stoppedCount > 0) {
    const label = say('notSynced', Math.max(input.stoppedCount, waiting))
    const [description, action] =
      input.orphanCount === input.stoppedCount
        ? ([say('deletedTask'), 'view'] as const)
        : ([say('keptDetails'), 'details'] as const)
    return { tone: 'error', label, description, action, compact: false }
  }
  if (waiting > 0) {
    const description = say(listMemoryOnlyNotes().length > 0 ? 'noRoom' : 'waiting')
    const action = input.listedCount > 0 ? 'view' : 'none'
    return { tone: 'pending', label: say('notSynced', waiting), description, action, compact: false }
  }
  if (input.waitingCount > 0) {
    const [label, description] = [say('switchedOff'), say('untilSwitchedOn')]
    return { tone: 'pending', label, description, action: 'none', compact: false }
  }
  if (input.hasFailed) {
    return { tone: 'error', label: say('failed'), description: say('keptRetry'), action: 'retry', compact: false }
  }
  if (input.isSyncingShown) return pill('syncing')
  return input.hasNoLine ? { ...pill('noLine'), description: say('noLineReason') } : null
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
