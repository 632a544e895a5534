import { type TextIn, t } from '@/i18n'
import { listMemoryOnlyNotes } from '@/offline'
import type { AppState } from '@/shell/store'

/** What the indicator says. */
export interface OfflineIndicatorModel {
  tone: 'offline' | 'syncing' | 'noLine' | 'error' | 'pending'
  label: string
  description?: string
  /** `details` and `retry` ask for something, `view` only offers a look. */
  action: 'none' | 'details' | 'retry' | 'view'
  /** A small pill instead of a card. */
  compact: boolean
}

interface OfflineIndicatorInput {
  isOnline: boolean
  isSyncingShown: boolean
  /** What has waited for long, and goes by itself. */
  waitingCount: number
  switchedOffCount: number
  /** What nobody sends again until somebody has had a look. */
  stoppedCount: number
  /** Those of them that were written in deleted tasks: there is nothing to send again. */
  orphanCount: number
  /** What there is to look at. */
  listedCount: number
  /** The lists could not be had, again and again. */
  hasFailed: boolean
  /** The server answers, but nothing that others write comes by itself. */
  hasNoLine: boolean
  suppressOffline?: boolean
}

/** null: nothing to say. */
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

/** The list on screen has come anew, and the open note is no older than its row. */
export function isScreenUpToDate({
  isLoading,
  notes,
  activeNote,
}: Pick<AppState, 'isLoading' | 'notes' | 'activeNote'>): boolean {
  const row = notes.find(({ id }) => id === activeNote?.id)
  return !isLoading && !(row && activeNote && row.version > activeNote.version)
}
