/*
 * Turns the raw sync status into one that is steady enough to display, and draws it as a button
 * with icon, label and tooltip. The status passes two filters in order: a running merge first
 * replaces queued and saved with saving, then useStableStatus decides whether a queue is shown as
 * saving or as a real wait. The texts come from plain functions that read the current language and
 * time when called, so they are only as fresh as the component's last render.
 */
import clsx from 'clsx'
import { Check, CloudOff, RefreshCw, TriangleAlert } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { t as translate } from '@/i18n'
import { useNow } from '@/lib/clock'
import { formatClock, formatWithSeconds } from '@/lib/formatDate'
import { useObservableValue } from '@/lib/observableValue'
import { longWait, subscribeSyncSummary } from '@/offline'
import { createLongWaitDetector, hasOpenConflict } from '@/offline/openNote'
import { type SyncStatus, useAppValue } from '@/shell/store'
import { Tooltip } from '@/ui/Tooltip'
import './texts'

interface SyncState {
  syncStatus: SyncStatus
  /** ISO 8601: the last successful save. */
  lastSyncedAt: string | null
}

interface SyncStatusButtonProps extends SyncState {
  onManualSync(): void
  /** Shows only the icon. */
  compact?: boolean
  /** A larger target for touch. */
  size?: 'lg'
}

/**
 * The Record type makes the compiler demand an icon and a color for each status, so a new status
 * can't be forgotten here.
 */
const statusIcons: Record<SyncStatus, { Icon: typeof Check; color: string }> = {
  saving: { Icon: RefreshCw, color: 'text-accent' },
  saved: { Icon: Check, color: 'text-success' },
  error: { Icon: TriangleAlert, color: 'text-danger' },
  queued: { Icon: CloudOff, color: 'text-warning' },
  offline: { Icon: CloudOff, color: 'text-warning' },
  idle: { Icon: RefreshCw, color: 'text-quaternary' },
}

/** Delay in ms before "Saved" is shown after a merge: if typing continues, it would only flash. */
const savedDelay = 500

/** Shows whether the open note is saved. A click saves it. */
export function SyncStatusButton({
  syncStatus: latestStatus,
  lastSyncedAt,
  onManualSync,
  compact = false,
  size,
}: SyncStatusButtonProps) {
  // Renders again when the language changes, and as time passes.
  useTranslation()
  useNow()
  const isMerging = useIsMerging()
  // Error and offline are not covered, so a failure during a merge still shows at once.
  const isStillSaving = isMerging && (latestStatus === 'queued' || latestStatus === 'saved')
  const { syncStatus, showNextAttempt } = useStableStatus(isStillSaving ? 'saving' : latestStatus)
  const { Icon, color } = statusIcons[syncStatus]
  const label = describeStatus({ syncStatus, lastSyncedAt })
  const tooltip = explainStatus({ syncStatus, lastSyncedAt })
  // The key on the icon's wrapper remounts it when the status changes, which replays the entry
  // animation. In compact mode the visible label is missing, so label and tooltip are joined as
  // the accessible name.
  return (
    <Tooltip content={tooltip}>
      <button
        type="button"
        aria-label={compact ? joinTexts(label, tooltip) : undefined}
        disabled={syncStatus === 'saving'}
        data-size={size}
        onClick={() => {
          // Marks the coming attempt as manual, so that the click is answered with a visible
          // "saving" even during a long wait.
          showNextAttempt()
          onManualSync()
        }}
        className={clsx(
          compact
            ? 'ui-icon-button'
            : 'flex h-[26px] shrink-0 items-center gap-1.5 rounded-button px-1.5 text-sm hover:enabled:bg-hover',
          'disabled:opacity-100',
        )}
      >
        <span
          key={syncStatus}
          className={clsx(
            'grid place-items-center',
            syncStatus === 'saved' ? 'animate-settle-in' : 'animate-fade-in',
            color,
          )}
        >
          <Icon className={clsx(!compact && 'size-[13px]', syncStatus === 'saving' && 'animate-spin')} />
        </span>
        {!compact && <span className="text-tertiary max-lg:hidden">{label}</span>}
      </button>
    </Tooltip>
  )
}

/** Keeps the status from flickering while failed saves are retried on a bad connection. */
function useStableStatus(latest: SyncStatus) {
  const [isLongWait, setLongWait] = useState(false)
  // State with an initializer function gives one detector for the component's lifetime; it reports
  // through setLongWait.
  const [waitDetector] = useState(() => createLongWaitDetector(setLongWait))
  const [isManualSync, setManualSync] = useState(false)
  const hasDisabledItems = useObservableValue(longWait).disabledCount > 0
  useEffect(() => {
    // The end of the shared wait also ends this one, even if the status of the open note hasn't
    // changed.
    const stop = longWait.subscribe(() => longWait.get().count === 0 && waitDetector.end())
    return () => {
      stop()
      waitDetector.stop()
    }
  }, [waitDetector])

  // Retries alternate between queued and saving. Saving therefore touches nothing, or each retry
  // would end the wait being measured. The cleanup still sees the old status, so it drops the
  // manual mark once the saving phase is over.
  useEffect(() => {
    if (latest === 'queued') waitDetector.onUnsent(hasDisabledItems)
    else if (latest !== 'saving') waitDetector.onAllSent()
    return () => {
      if (latest === 'saving') setManualSync(false)
    }
  }, [latest, waitDetector, hasDisabledItems])

  const isManualAttempt = latest === 'saving' && isManualSync
  // During a long wait, an automatic retry (saving) shows as queued, a manual one as saving, and
  // an error as error. Without a long wait, queued shows as saving, so a brief interruption goes
  // unnoticed.
  const syncStatus: SyncStatus =
    isLongWait && latest !== 'error' && !isManualAttempt ? 'queued' : latest === 'queued' ? 'saving' : latest
  return { syncStatus, showNextAttempt: () => setManualSync(true) }
}

/** True while the open note is being merged with another user's simultaneous changes. */
function useIsMerging(): boolean {
  const noteId = useAppValue((state) => state.activeNote?.id)
  const [isMerging, setMerging] = useState(false)
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined
    // Each summary cancels the pending timer. With clean summaries at 100 and 400 ms, the merge
    // ends at 900 ms; a conflict at 400 ms would keep it running instead.
    const stop = subscribeSyncSummary(({ versionConflicts, lastError }) => {
      clearTimeout(timer)
      // A conflict in another note doesn't count, nor does one while the last sync reported an
      // error.
      const hasConflict = versionConflicts > 0 && lastError === null && noteId !== undefined && hasOpenConflict(noteId)
      if (hasConflict) setMerging(true)
      else timer = setTimeout(setMerging, savedDelay, false)
    })
    // Without clearing the timer, one started for the previous note could end the merge display of
    // the next.
    return () => {
      clearTimeout(timer)
      stop()
    }
  }, [noteId])

  return isMerging
}

function describeStatus({ syncStatus, lastSyncedAt }: SyncState): string {
  const withTime = (text: string) => (lastSyncedAt ? `${text} · ${formatTime(lastSyncedAt)}` : text)
  switch (syncStatus) {
    case 'saving':
      return translate('editor.savingStatus')
    case 'saved':
      return withTime(translate('editor.savedStatus'))
    case 'error':
      return translate('editor.saveFailedStatus')
    case 'queued':
      return translate('editor.queuedStatus')
    case 'offline':
      return translate('editor.offlineStatus')
    default:
      return lastSyncedAt ? withTime(translate('editor.synced')) : translate('editor.sync')
  }
}

/**
 * The parameter now matters only for the idle status, the one that shows an age.
 */
export function explainStatus({ syncStatus, lastSyncedAt }: SyncState, now = Date.now()): string {
  switch (syncStatus) {
    case 'saving':
      return translate('editor.saving')
    case 'saved':
      return withTimestamp(translate('editor.allSaved'), lastSyncedAt)
    case 'error': {
      const failed = translate('editor.saveFailed')
      return lastSyncedAt ? joinTexts(failed, withTimestamp(translate('editor.lastSaved'), lastSyncedAt)) : failed
    }
    case 'queued':
      return translate('editor.queued')
    case 'offline':
      return translate('editor.offline')
    default:
      return lastSyncedAt ? describeAge(lastSyncedAt, now) : translate('editor.clickToSync')
  }
}

const joinTexts = (first: string, second: string) => translate('app.joined', { first, second })

function withTimestamp(label: string, since: SyncState['lastSyncedAt']): string {
  return since ? translate('app.labelled', { label, value: formatTimestamp(since) }) : label
}

/**
 * Rounds down to the largest fitting unit: 7 s is "just saved", 59 s counts in seconds, 3599 s
 * gives 59 minutes and 30 hours stay 30 hours. A time slightly in the future is negative and also
 * counts as just saved. An unreadable date is returned as it is.
 */
function describeAge(since: string, now: number): string {
  const time = Date.parse(since)
  if (Number.isNaN(time)) return since
  const seconds = Math.floor((now - time) / 1000)
  if (seconds < 10) return translate('editor.justSaved')
  if (seconds < 60) return translate('editor.savedSecondsAgo', { count: seconds })
  if (seconds < 3600) return translate('editor.savedMinutesAgo', { count: Math.floor(seconds / 60) })
  return translate('editor.savedHoursAgo', { count: Math.floor(seconds / 3600) })
}

/** Returns the stored string if it can't be formatted. */
const formatTimestamp = (iso: string) => formatWithSeconds(iso) || iso

const formatTime = (iso: string) => formatClock(iso) || iso
