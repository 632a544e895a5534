import { useSyncExternalStore } from 'react'
import { realtimeClient } from '@/api/realtime'
import { getAuthToken } from '@/api/session'
import { t } from '@/i18n'
import { announce, on } from '@/lib/events'
import { createListeners } from '@/lib/listeners'
import { SYNC_SNAPSHOT_APPLIED_EVENT, type SyncNowResult, syncNow } from '@/offline'
import { getDesktopBridge } from '@/platform/desktopBridge'
import { toast } from '@/shell/feedback'

/* Refreshes the current space without reloading the page: with a button, and when the user returns to the page. */

type RefreshReason = 'manual' | 'window-focus' | 'visibility' | 'online' | 'pageshow' | 'poll'

/** Marks events sent by this page, so that it can ignore them. */
export const refreshSource = 'workspace-refresh-bridge'
/** Minimum milliseconds between two automatic refreshes. */
const minRefreshInterval = 4000
/** Milliseconds. Shorter absences don't cause a refresh. */
const minAbsence = 800
const pollInterval = 30_000
const returnDelay = 180
const shortDelay = 60
/** Milliseconds after a snapshot in which a refresh isn't announced again. */
const maxSnapshotAge = 500
let runningRefresh: { reason: RefreshReason; result: Promise<SyncNowResult> } | null = null
let lastAutomaticAt = Number.NEGATIVE_INFINITY
let lastSnapshotAt = Number.NEGATIVE_INFINITY
const listeners = createListeners()

export function useIsRefreshing(): boolean {
  return useSyncExternalStore(listeners.add, () => runningRefresh?.reason === 'manual')
}

export function notifyKnowledgeTreeChanged(reason: string): void {
  announce('sorna:knowledge-tree-changed', { reason, at: Date.now() })
}

/** Returns `null` if no refresh was needed. `force` refreshes even shortly after another one; `notify` reports it. */
export async function refreshCurrentSpace(
  reason: RefreshReason = 'manual',
  { notify = false, force = false } = {},
): Promise<SyncNowResult | null> {
  if (!getAuthToken()) return null
  const isManual = reason === 'manual'
  if (runningRefresh && (!isManual || runningRefresh.reason === 'manual')) return runningRefresh.result
  if (!isManual) {
    if (!force && Date.now() - lastAutomaticAt < minRefreshInterval) return null
    lastAutomaticAt = Date.now()
  }
  const sync = () => syncNow({ isWished: isManual })
  // A running refresh may have started before the change that the user is looking for, so another one follows it.
  const result = runningRefresh ? runningRefresh.result.then(sync, sync) : sync()
  const thisRefresh = { reason, result }
  setRunningRefresh(thisRefresh)
  try {
    const { ok, error } = await result
    if (ok && Date.now() - lastSnapshotAt > maxSnapshotAge) announceRefresh(reason)
    if (notify && ok) toast.success(t('tree.refreshed'))
    if (notify && !ok) toast.error(error && error !== 'offline' ? error : t('tree.refreshFailed'))
  } finally {
    if (runningRefresh === thisRefresh) setRunningRefresh(null)
  }
  return result
}

function setRunningRefresh(next: typeof runningRefresh): void {
  runningRefresh = next
  listeners.notify()
}

function announceRefresh(reason: RefreshReason | 'sync-snapshot'): void {
  realtimeClient.emit('notes:imported', { reason, source: refreshSource })
  announce('sorna:workspace-refresh-applied', { reason, at: Date.now() })
}

/** Refreshes when the user or the connection returns, in the desktop app also regularly. Returns a stop function. */
export function refreshOnReturn(): () => void {
  const abortController = new AbortController()
  const { signal } = abortController
  let leftAt = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  function schedule(reason: RefreshReason, delay = returnDelay): void {
    if (document.visibilityState === 'hidden') return
    clearTimeout(timer)
    timer = setTimeout(() => {
      refreshCurrentSpace(reason).catch((error) => console.error(`[notes] ${reason} refresh failed:`, error))
    }, delay)
  }

  function onLeave(): void {
    leftAt = Date.now()
  }

  function onReturn(reason: RefreshReason): void {
    if (leftAt > 0 && Date.now() - leftAt >= minAbsence) schedule(reason)
  }

  window.addEventListener('blur', onLeave, { signal })
  window.addEventListener('focus', () => onReturn('window-focus'), { signal })
  document.addEventListener(
    'visibilitychange',
    () => (document.visibilityState === 'hidden' ? onLeave() : onReturn('visibility')),
    { signal },
  )
  window.addEventListener('online', () => schedule('online', shortDelay), { signal })
  window.addEventListener('pageshow', ({ persisted }) => persisted && schedule('pageshow', shortDelay), { signal })

  function onSnapshotApplied(): void {
    lastSnapshotAt = Date.now()
    announceRefresh(runningRefresh?.reason ?? 'sync-snapshot')
  }

  on(SYNC_SNAPSHOT_APPLIED_EVENT, onSnapshotApplied, signal)
  const poll = getDesktopBridge()?.isDesktop ? setInterval(() => schedule('poll', 0), pollInterval) : undefined
  return () => {
    abortController.abort()
    clearTimeout(timer)
    clearInterval(poll)
  }
}
