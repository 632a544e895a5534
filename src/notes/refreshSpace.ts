import { useSyncExternalStore } from 'react'
import { realtimeClient } from '@/api/realtime'
import { getAuthToken } from '@/api/session'
import { t } from '@/i18n'
import { announce, on } from '@/lib/events'
import { createListeners } from '@/lib/listeners'
import { SYNC_SNAPSHOT_APPLIED_EVENT, type SyncNowResult, syncNow } from '@/offline'
import { getDesktopBridge } from '@/platform/desktopBridge'
import { toast } from '@/shell/feedback'

/*
 * Keeps the current space fresh without a reload of the page: on the button of the tree, and by itself whenever somebody
 * comes back to the page.
 */

type RefreshReason = 'manual' | 'window-focus' | 'visibility' | 'online' | 'pageshow' | 'poll'

/** By it listeners know what this page has told itself. */
export const refreshSource = 'workspace-refresh-bridge'
/** Between two refreshes that nobody asked for. */
const minGap = 4000
/** Whoever only glanced elsewhere has missed nothing. */
const minAbsence = 800
const pollEvery = 30_000
const usualDelay = 180
const shortDelay = 60
/** The snapshot of a refresh tells of it already. */
const maxSnapshotAge = 500
let underWay: { reason: RefreshReason; result: Promise<SyncNowResult> } | null = null
let lastAutomaticAt = Number.NEGATIVE_INFINITY
let lastSnapshotAt = Number.NEGATIVE_INFINITY
const listeners = createListeners()

/** Somebody has asked for a refresh, and it is under way. */
export function useIsRefreshing(): boolean {
  return useSyncExternalStore(listeners.add, () => underWay?.reason === 'manual')
}

/** All views of the knowledge tree load again. */
export function notifyKnowledgeTreeChanged(reason: string): void {
  announce('sorna:knowledge-tree-changed', { reason, at: Date.now() })
}

/**
 * Brings the device and the server into step; lists and tree follow. Gives null when there was no need. `notify` tells how
 * it went, `force` refreshes however fresh everything is.
 */
export async function refreshCurrentSpace(
  reason: RefreshReason = 'manual',
  { notify = false, force = false } = {},
): Promise<SyncNowResult | null> {
  if (!getAuthToken()) return null
  const isWished = reason === 'manual'
  if (underWay && (!isWished || underWay.reason === 'manual')) return underWay.result
  if (!isWished) {
    if (!force && Date.now() - lastAutomaticAt < minGap) return null
    lastAutomaticAt = Date.now()
  }
  const sync = () => syncNow({ isWished })
  // One that nobody asked for may have begun before the change that somebody is looking for.
  const result = underWay ? underWay.result.then(sync, sync) : sync()
  const own = { reason, result }
  setUnderWay(own)
  try {
    const { ok, error } = await result
    if (ok && Date.now() - lastSnapshotAt > maxSnapshotAge) announceRefresh(reason)
    if (notify && ok) toast.success(t('tree.refreshed'))
    if (notify && !ok) toast.error(error && error !== 'offline' ? error : t('tree.refreshFailed'))
  } finally {
    if (underWay === own) setUnderWay(null)
  }
  return result
}

function setUnderWay(next: typeof underWay): void {
  underWay = next
  listeners.tell()
}

function announceRefresh(reason: RefreshReason | 'sync-snapshot'): void {
  realtimeClient.emit('notes:imported', { reason, source: refreshSource })
  announce('sorna:workspace-refresh-applied', { reason, at: Date.now() })
}

/** Gives the way to stop. */
export function refreshOnReturn(): () => void {
  const listening = new AbortController()
  const { signal } = listening
  let leftAt = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  function schedule(reason: RefreshReason, delay = usualDelay): void {
    if (document.visibilityState === 'hidden') return
    clearTimeout(timer)
    timer = setTimeout(() => {
      refreshCurrentSpace(reason).catch((error) => console.error(`[notes] ${reason} refresh failed:`, error))
    }, delay)
  }

  function leave(): void {
    leftAt = Date.now()
  }

  function comeBack(reason: RefreshReason): void {
    if (leftAt > 0 && Date.now() - leftAt >= minAbsence) schedule(reason)
  }

  window.addEventListener('blur', leave, { signal })
  window.addEventListener('focus', () => comeBack('window-focus'), { signal })
  document.addEventListener(
    'visibilitychange',
    () => (document.visibilityState === 'hidden' ? leave() : comeBack('visibility')),
    { signal },
  )
  window.addEventListener('online', () => schedule('online', shortDelay), { signal })
  window.addEventListener('pageshow', ({ persisted }) => persisted && schedule('pageshow', shortDelay), { signal })

  function heard(): void {
    lastSnapshotAt = Date.now()
    announceRefresh(underWay?.reason ?? 'sync-snapshot')
  }

  on(SYNC_SNAPSHOT_APPLIED_EVENT, heard, signal)
  const poll = getDesktopBridge()?.isDesktop ? setInterval(() => schedule('poll', 0), pollEvery) : undefined
  return () => {
    listening.abort()
    clearTimeout(timer)
    clearInterval(poll)
  }
}
