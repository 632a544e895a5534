/*
 * Brings network state, sync state, the write queue, long waits and refused tasks together in one
 * model, then draws nothing, a small pill or a card with an optional panel above it. The hooks at
 * the bottom turn raw signals into steadier ones: a state has to last for a while before it
 * counts, and a failure has to repeat. Retries run through `sendNow`, which flushes, ends the long
 * wait and then reads the queue again. Two hooks work beside the display: one reloads notes,
 * notebooks and tags after a sync, the other announces a recovery once the screen has caught up.
 */
import clsx from 'clsx'
import { CloudOff, RefreshCw, TriangleAlert, Unplug } from 'lucide-react'
import { type ReactNode, useCallback, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import { isRealtimeBlocked } from '@/api/realtime'
import { on } from '@/lib/events'
import { useObservableValue } from '@/lib/observableValue'
import {
  endLongWait,
  followLongWait,
  getSyncSummary,
  hasPendingCopyNotice,
  loadOfflineQueue,
  longWait,
  retryAllQueueItems,
  retryQueueItem,
  SYNC_SNAPSHOT_APPLIED_EVENT,
  type SyncEngineState,
  subscribeOfflineQueue,
  subscribeSyncSummary,
} from '@/offline'
import { isTouchDevice } from '@/platform/isTouchDevice'
import { toast } from '@/shell/feedback'
import { useAppActions, useAppValue } from '@/shell/store'
import { Button } from '@/ui/Button'
import { lazyComponent } from '@/ui/lazyComponent'
import { NamedSection } from '@/ui/NamedSection'
import { Spinner } from '@/ui/Spinner'
import { buildOfflineIndicatorModel, isScreenUpToDate, type OfflineIndicatorModel } from './indicatorModel'
import { summarizeQueue } from './queuedItems'
import { useNetworkStatus } from './useNetworkStatus'
import { useRefusedTasks } from './useRefusedTasks'

/**
 * Loaded through a dynamic import. The placeholder renders nothing, so the card stands alone until
 * the panel's code has arrived.
 */
export const UnsyncedPanel = lazyComponent(async () => (await import('./UnsyncedPanel')).UnsyncedPanel, {
  Waiting: () => null,
})

/**
 * Milliseconds that a first sync has to last before its pill appears, so a quick one doesn't
 * flash.
 */
const syncingDelay = 450
/**
 * Milliseconds online before long-waiting changes are counted again.
 */
const reconnectDelay = 3000
/** Milliseconds until a missing realtime connection is shown. */
const realtimeDelay = 5000
/** Milliseconds between the end of a sync and the start of the list reload. */
const listReloadDelay = 300
/** Milliseconds of failing syncs before the failure is shown: enough for several attempts. */
const minFailureDuration = 100_000
/** Above the editors' status bar. */
const positionClasses = 'fixed right-3 bottom-[calc(36px+var(--safe-area-bottom,0px))] z-40 flex'

/**
 * `error` and `pending` have no entry because their models aren't compact: they are drawn as
 * cards, which choose their own icon.
 */
const pillIcons: Partial<Record<OfflineIndicatorModel['tone'], ReactNode>> = {
  offline: <CloudOff className="size-3.5" />,
  noLine: <Unplug className="size-3.5" />,
  syncing: <Spinner className="size-3.5" />,
}

/** Shows at the bottom right what the server doesn't have yet. Hidden if there is nothing. */
export function OfflineIndicator() {
  return (
    <NamedSection id="OfflineIndicator">
      <Indicator />
    </NamedSection>
  )
}

function Indicator() {
  const { t } = useTranslation()
  const { isOnline, wasOffline, pendingCount, flush } = useNetworkStatus()
  const { state, lastError, lastSyncAt } = useSyncSummary()
  const { listedItems, stoppedCount: stoppedWriteCount, reloadQueue } = useQueueSummary()
  const { count: waitingCount, disabledCount } = useObservableValue(longWait)
  const tasks = useRefusedTasks()
  // Refused tasks count like stopped writes: 1 stopped write and 2 refused tasks give 3.
  const stoppedCount = stoppedWriteCount + tasks.refused.length
  const listedCount = listedItems.length + tasks.refused.length
  // The return value of `followLongWait` becomes the effect's cleanup, so it has to stay a
  // function or undefined.
  useEffect(followLongWait, [])
  useReloadAfterSync()

  const isBootstrapping = state === 'bootstrapping'
  // With a `lastSyncAt` present, later runs don't raise the pill, however long they take.
  const isSyncingShown = useHasLasted(isBootstrapping && lastSyncAt === null, syncingDelay)
  const hasStayedOnline = useHasLasted(isOnline, reconnectDelay)
  const hasFailed = useRepeatedFailure(state, isOnline)
  // The hook has to stay on the left of `&&`. On the right, it would be skipped while offline, and
  // React needs the same hooks in every render.
  const isRealtimeMissing = useHasLasted(useObservableValue(isRealtimeBlocked) && isOnline, realtimeDelay)
  const isSettled = isOnline && !isBootstrapping && pendingCount === 0 && stoppedCount === 0 && !lastError
  const isScreenUpdated = useAppValue((app) => wasOffline && isScreenUpToDate(app))
  // Directly after a sync, the reload hasn't begun yet, so `isLoading` is still false and the old
  // list would pass as up to date. Having to last for `listReloadDelay` bridges that gap.
  useRecoveryToast(wasOffline, useHasLasted(isSettled && isScreenUpdated, listReloadDelay))

  const [isPanelOpen, setPanelOpen] = useState(false)
  // A set, because several rows can be retrying at the same time.
  const [retryingIds, setRetryingIds] = useState<ReadonlySet<string>>(new Set())
  const [isRetryingAll, setRetryingAll] = useState(false)

  const model = buildOfflineIndicatorModel({
    isOnline,
    isSyncingShown,
    // Right after a reconnect, waiting writes are still being sent.
    waitingCount: hasStayedOnline ? waitingCount : 0,
    disabledCount,
    stoppedCount,
    orphanCount: tasks.refused.filter(({ isOrphan }) => isOrphan).length,
    listedCount,
    hasFailed,
    isRealtimeMissing,
    suppressOffline: isTouchDevice(),
  })

  const hasPanel = model?.action === 'details' || model?.action === 'view'
  // Derived during render, so the panel disappears in the same render in which its last row or its
  // action goes away.
  const isPanelShown = isPanelOpen && hasPanel && listedCount > 0
  // Also resets the stored wish. Otherwise the panel would open by itself as soon as another
  // change is listed.
  useEffect(() => {
    if (isPanelOpen && !isPanelShown) setPanelOpen(false)
  }, [isPanelOpen, isPanelShown])

  // The order matters: the queue is read again after the flush has finished, so the list shows
  // what is left over.
  const sendNow = async () => {
    await flush(true)
    endLongWait()
    reloadQueue()
  }

  const retryItem = async (id: string) => {
    // Both updates start from the latest set rather than the one captured at the click, since
    // other retries can start or end during the `await`.
    setRetryingIds((before) => new Set([...before, id]))
    // If `retryQueueItem` returns a falsy value, nothing is sent and the busy mark goes away at
    // once.
    if (retryQueueItem(id)) await sendNow()
    setRetryingIds((before) => new Set([...before].filter((other) => other !== id)))
  }

  const retryAll = async () => {
    setRetryingAll(true)
    retryAllQueueItems()
    await sendNow()
    setRetryingAll(false)
  }

  // Has to stay below the hooks: an earlier return would change how many of them run.
  if (!model) return null
  if (model.compact) {
    return (
      <div
        role="status"
        aria-live="polite"
        title={model.description}
        className={clsx(
          'ui-panel',
          positionClasses,
          'animate-fade-in items-center gap-1.5 rounded-full px-3 py-1.5 text-secondary text-sm',
          // On phones, the button for new notes is in the right corner.
          'max-md:right-auto max-md:left-3',
        )}
      >
        {pillIcons[model.tone]}
        {model.label}
      </div>
    )
  }

  // Just `error` and `pending` get this far, as the pills have returned above.
  const isError = model.tone === 'error'
  const Icon = isError ? TriangleAlert : RefreshCw
  return (
    <div className={clsx(positionClasses, 'w-[min(440px,calc(100vw-24px))] flex-col items-end gap-2')}>
      {isPanelShown && (
        <UnsyncedPanel
          isOnline={isOnline}
          retryingIds={retryingIds}
          isRetryingAll={isRetryingAll}
          tasks={tasks}
          items={listedItems}
          onRetry={retryItem}
          onRetryAll={retryAll}
          onClose={() => setPanelOpen(false)}
        />
      )}
      <div
        role="status"
        aria-live="polite"
        className={clsx(
          'ui-panel flex max-w-full animate-rise-in items-center gap-3 py-2 pr-2 pl-3',
          isError && 'border-warning/40',
        )}
      >
        <Icon aria-hidden className={clsx('size-4 shrink-0', isError ? 'text-warning' : 'text-accent')} />
        <div className="min-w-0 flex-1">
          <p className="truncate font-medium">{model.label}</p>
          <p className="text-sm text-tertiary">{model.description}</p>
        </div>
        {model.action !== 'none' && (
          <Button
            size="sm"
            variant="outline"
            busy={model.action === 'retry' && isRetryingAll}
            aria-expanded={hasPanel ? isPanelShown : undefined}
            onClick={model.action === 'retry' ? retryAll : () => setPanelOpen(!isPanelOpen)}
          >
            {t(`offline.indicator.${model.action}`)}
          </Button>
        )}
      </div>
    </div>
  )
}

function useSyncSummary() {
  const [summary, setSummary] = useState(getSyncSummary)
  useEffect(() => subscribeSyncSummary(setSummary), [])
  return summary
}

/**
 * Holds the queue's summary in two ways: `read` may keep an outdated list, while `reloadQueue`
 * replaces it unconditionally after the user has retried.
 */
function useQueueSummary() {
  const [summary, setSummary] = useState(() => summarizeQueue(loadOfflineQueue()))
  const reloadQueue = useCallback(() => setSummary(summarizeQueue(loadOfflineQueue())), [])
  useEffect(() => {
    // Keeps the last list while the indicator still says that something is waiting.
    const read = () =>
      setSummary((before) => {
        const next = summarizeQueue(loadOfflineQueue())
        // Example: two rows are listed, none stopped, and `longWait` counts 2. If the queue is now
        // empty, the two rows stay. When the count drops to 0, the `longWait` subscription calls
        // `read` again and the empty list is taken. A list with stopped changes isn't kept, so a
        // solved error disappears immediately.
        return next.listedItems.length > 0 || before.stoppedCount > 0 || longWait.get().count === 0 ? next : before
      })
    // Catches changes made between the first render and the subscriptions.
    read()
    const stops = [subscribeOfflineQueue(read), longWait.subscribe(read)]
    return () => {
      for (const stop of stops) stop()
    }
  }, [])

  return { ...summary, reloadQueue }
}

/** true once `isActive` has been true for `delay` milliseconds. */
function useHasLasted(isActive: boolean, delay: number): boolean {
  const [hasLasted, setLasted] = useState(false)
  useEffect(() => {
    setLasted(false)
    if (!isActive) return
    const timer = setTimeout(() => setLasted(true), delay)
    // A change of `isActive` or `delay` cancels the running timer: with a delay of 450, a state
    // that ends after 400 ms isn't reported.
    return () => clearTimeout(timer)
  }, [isActive, delay])

  // `hasLasted` is reset in an effect, after the render. Checking `isActive` here gives false
  // without that lag.
  return isActive && hasLasted
}

/** true once repeated syncs have failed. A single failure is retried automatically. */
function useRepeatedFailure(state: SyncEngineState, isOnline: boolean): boolean {
  // Time of the first failure in the current series, 0 if there is none.
  const failedAt = useRef(0)
  const [hasKeptFailing, setKeptFailing] = useState(false)
  useEffect(() => {
    // A new attempt passes through `bootstrapping`. Without this return, it would reset the start
    // time, and the failures would never add up.
    if (isOnline && state === 'bootstrapping') return
    const hasFailed = isOnline && state === 'error'
    if (!hasFailed) failedAt.current = 0
    else failedAt.current ||= Date.now()
    // Evaluated when the state changes, not by a timer. With failures at 0 s, 60 s and 110 s, the
    // third one gives true, as 110,000 exceeds 100,000.
    setKeptFailing(hasFailed && Date.now() - failedAt.current > minFailureDuration)
  }, [state, isOnline])

  return hasKeptFailing
}

/**
 * Announces a recovery at most once while `wasOffline` stays true. When it turns false, the next
 * recovery can be announced.
 */
function useRecoveryToast(wasOffline: boolean, isSettled: boolean): void {
  const { t } = useTranslation()
  const hasNotified = useRef(false)
  useEffect(() => {
    if (!wasOffline) hasNotified.current = false
    else if (isSettled && !hasNotified.current) {
      // Set before the check for a copy notice, so a toast that was held back isn't made up for
      // later in the same recovery.
      hasNotified.current = true
      if (!hasPendingCopyNotice()) toast.success(t('offline.indicator.recovered'))
    }
  }, [wasOffline, isSettled, t])
}

/**
 * The tags are requested separately. If that fails, the error is logged and the present tags stay.
 */
function useReloadAfterSync(): void {
  const { refreshNotes, refreshNotebooks, setTags } = useAppActions()
  useEffect(() => {
    const refresh = () => {
      refreshNotes()
      void refreshNotebooks()
      api
        .getTags()
        .then(setTags)
        .catch((error) => console.error('[OfflineIndicator] refresh tags after sync failed:', error))
    }
    return on(SYNC_SNAPSHOT_APPLIED_EVENT, refresh)
  }, [refreshNotes, refreshNotebooks, setTags])
}
