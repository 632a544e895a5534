import { type TextIn, t } from '@/i18n'
import { listUnkeptNotes } from '@/offline'

/** What the indicator says. */
export interface OfflineIndicatorModel {
  tone: 'offline' | 'syncing' | 'error' | 'pending'
  label: string
  description?: string
  action: 'none' | 'details' | 'retry'
  actionLabel?: string
  /** A small pill instead of a card. */
  compact: boolean
}

interface OfflineIndicatorInput {
  isOnline: boolean
  isBootstrapping: boolean
  isSyncingShown: boolean
  pendingCount: number
  isPendingShown: boolean
  failedCount: number
  conflictCount: number
  switchedOffCount: number
  queueCount: number
  lastError: string | null
  suppressOffline?: boolean
}

/** null: nothing to say. Conflicts count for nothing here, since the next run turns them into copies. */
export function buildOfflineIndicatorModel(input: OfflineIndicatorInput): OfflineIndicatorModel | null {
  function say(key: TextIn<'offline.indicator'>, count?: number): string {
    return t(`offline.indicator.${key}`, count === undefined ? {} : { count })
  }
  const pill = (tone: 'offline' | 'syncing') => ({ tone, label: say(tone), action: 'none', compact: true }) as const
  if (!input.isOnline) return input.suppressOffline ? null : pill('offline')
  if (input.isBootstrapping) return input.isSyncingShown ? pill('syncing') : null

  const failed = Math.max(0, input.failedCount - input.conflictCount)
  const pending = Math.max(0, input.pendingCount - input.conflictCount - input.switchedOffCount)
  const action =
    input.queueCount > 0
      ? ({ action: 'details', actionLabel: say('details') } as const)
      : ({ action: 'retry', actionLabel: say('retry') } as const)
  if (failed > 0 || input.lastError) {
    const count = Math.max(failed, pending)
    return {
      tone: 'error',
      label: count > 0 ? say('notSynced', count) : say('failed'),
      description: say(count > 0 ? 'keptDetails' : 'keptRetry'),
      ...action,
      compact: false,
    }
  }
  if (!input.isPendingShown) return null
  if (pending === 0) {
    if (input.switchedOffCount === 0) return null
    const [label, description] = [say('switchedOff'), say('untilSwitchedOn')]
    return { tone: 'pending', label, description, action: 'none', compact: false }
  }
  return {
    tone: 'pending',
    label: say('notSynced', pending),
    description: say(listUnkeptNotes().length > 0 ? 'noRoom' : 'waiting'),
    ...action,
    compact: false,
  }
}
