import clsx from 'clsx'
import { CloudOff, RefreshCw, TriangleAlert } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import { on } from '@/lib/events'
import {
  getSyncSummary,
  isTellingOfCopies,
  loadOfflineQueue,
  retryAllQueueItems,
  retryQueueItem,
  SYNC_SNAPSHOT_APPLIED_EVENT,
  subscribeOfflineQueue,
  subscribeSyncSummary,
} from '@/offline'
import { isTouchDevice } from '@/platform/isTouchDevice'
import { toast } from '@/shell/feedback'
import { useAppActions } from '@/shell/store'
import { Button } from '@/ui/Button'
import { NamedSection } from '@/ui/NamedSection'
import { onFirstUse } from '@/ui/onFirstUse'
import { Spinner } from '@/ui/Spinner'
import { buildOfflineIndicatorModel, type OfflineIndicatorModel } from './indicatorModel'
import { sortQueue } from './queuedItems'
import { useNetworkStatus } from './useNetworkStatus'
import { useRefusedTasks } from './useRefusedTasks'

export const UnsyncedPanel = onFirstUse(async () => (await import('./UnsyncedPanel')).UnsyncedPanel, {
  Waiting: () => null,
})

const pendingDelay = 2200
const syncingDelay = 450

/** Above the status line of the editors. */
const place = 'fixed right-3 bottom-[calc(36px+var(--safe-area-bottom,0px))] z-40 flex'

/** Says at the bottom right what has not reached the server yet, and nothing otherwise. */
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
  const { state, lastError } = useSyncSummary()
  const { listed, conflictCount, switchedOffCount, failedCount: failedNotes } = useQueueLists()
  const tasks = useRefusedTasks()
  const failedCount = failedNotes + tasks.refused.length
  const listedCount = listed.length + tasks.refused.length
  useAppliedSnapshots()

  const isBootstrapping = state === 'bootstrapping'
  const mayShowPending = isOnline && pendingCount > 0 && failedCount === 0 && !isBootstrapping
  const isPendingShown = useLasting(mayShowPending, pendingDelay, pendingCount)
  const isSyncingShown = useLasting(isBootstrapping, syncingDelay)
  const isSettled = isOnline && !isBootstrapping && pendingCount === 0 && failedCount === 0 && !lastError
  useRecoveryToast(wasOffline, isSettled)

  const [isPanelOpen, setPanelOpen] = useState(false)
  const [retried, setRetried] = useState<ReadonlySet<string>>(new Set())
  const [isRetryingAll, setRetryingAll] = useState(false)

  const current = buildOfflineIndicatorModel({
    isOnline,
    isBootstrapping,
    isSyncingShown,
    pendingCount,
    isPendingShown,
    failedCount,
    conflictCount,
    switchedOffCount,
    lastError,
    queueCount: listedCount,
    suppressOffline: isTouchDevice(),
  })
  /** Each check runs a sync of its own. The card neither blinks meanwhile, nor does the panel close under its reader. */
  const last = useRef<OfflineIndicatorModel | null>(null)
  const isBriefRun = isOnline && isBootstrapping && last.current?.compact === false && (isPanelOpen || !isSyncingShown)
  const model = isBriefRun ? last.current : current
  useEffect(() => {
    last.current = model
  })

  const isPanelShown = isPanelOpen && model?.action === 'details' && listedCount > 0
  useEffect(() => {
    if (isPanelOpen && !isPanelShown) setPanelOpen(false)
  }, [isPanelOpen, isPanelShown])

  const retryItem = async (id: string) => {
    setRetried((before) => new Set([...before, id]))
    if (retryQueueItem(id)) await flush(true)
    setRetried((before) => new Set([...before].filter((other) => other !== id)))
  }

  const retryAll = async () => {
    setRetryingAll(true)
    retryAllQueueItems()
    await flush(true)
    setRetryingAll(false)
  }

  if (!model) return null
  if (model.compact) {
    return (
      <div
        role="status"
        aria-live="polite"
        className={clsx(
          'ui-panel',
          place,
          'animate-fade-in items-center gap-1.5 rounded-full px-3 py-1.5 text-secondary text-sm',
        )}
      >
        {model.tone === 'offline' ? <CloudOff className="size-3.5" /> : <Spinner className="size-3.5" />}
        {model.label}
      </div>
    )
  }

  const isError = model.tone === 'error'
  const Icon = isError ? TriangleAlert : RefreshCw
  return (
    <div className={clsx(place, 'w-[min(440px,calc(100vw-24px))] flex-col items-end gap-2')}>
      {isPanelShown && (
        <UnsyncedPanel
          isOnline={isOnline}
          retried={retried}
          isRetryingAll={isRetryingAll}
          tasks={tasks}
          items={listed}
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
            aria-expanded={model.action === 'details' ? isPanelShown : undefined}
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

function useQueueLists() {
  const [lists, setLists] = useState(() => sortQueue(loadOfflineQueue()))
  useEffect(() => {
    const read = () => setLists(sortQueue(loadOfflineQueue()))
    read()
    return subscribeOfflineQueue(read)
  }, [])
  return lists
}

/** true once a state has lasted for a while; a change of `subject` begins anew. */
function useLasting(isOn: boolean, delay: number, subject?: unknown): boolean {
  const [hasLasted, setLasted] = useState(false)
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  useEffect(() => {
    setLasted(false)
    if (!isOn) return
    const timer = setTimeout(() => setLasted(true), delay)
    return () => clearTimeout(timer)
  }, [isOn, delay, subject])
  return isOn && hasLasted
}

function useRecoveryToast(wasOffline: boolean, isSettled: boolean): void {
  const { t } = useTranslation()
  const hasTold = useRef(false)
  useEffect(() => {
    if (!wasOffline) hasTold.current = false
    else if (isSettled && !hasTold.current) {
      hasTold.current = true
      if (!isTellingOfCopies()) toast.success(t('offline.indicator.recovered'))
    }
  }, [wasOffline, isSettled, t])
}

/** What a sync has brought to this device also reaches the screen. */
function useAppliedSnapshots(): void {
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
