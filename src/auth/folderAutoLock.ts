import { type FolderLockReason, folderLockBroadcastKey, getFolderUnlockState, lockAllFolders } from '@/api/folderUnlock'
import { on } from '@/lib/events'
import { onAppStateChange } from '@/platform/nativeApp'

interface FolderAutoLockOptions {
  /** 0: never. */
  idleMinutes: number
  lockOnBackground: boolean
}

export const BACKGROUND_LOCK_DELAY_MS = 5 * 60_000
/** Longer timers fire immediately. */
const maxTimer = 2 ** 31 - 1
const activityEvents = ['pointerdown', 'keydown', 'touchstart', 'wheel', 'scroll'] as const

/** Locks password folders again: after idle time, when a token expires, in the background, after an account change. */
export function startFolderAutoLock({ idleMinutes, lockOnBackground }: FolderAutoLockOptions): () => void {
  const listening = new AbortController()
  const { signal } = listening
  let lastActivity = Date.now()
  let backgroundSince: number | null = null
  let idleTimer: ReturnType<typeof setTimeout> | undefined
  let backgroundTimer: ReturnType<typeof setTimeout> | undefined

  const isAnyUnlocked = () => getFolderUnlockState().folderIds.size > 0
  /**
   * Cached, since every key press needs it. Stays true if tokens expire while the device sleeps: their notes are still
   * on the screen and have to be closed.
   */
  let isWatching = isAnyUnlocked()

  function forgetTimers(): void {
    clearTimeout(idleTimer)
    clearTimeout(backgroundTimer)
    backgroundSince = null
  }

  function lock(reason: FolderLockReason): void {
    if (!isWatching) return
    forgetTimers()
    lastActivity = Date.now()
    lockAllFolders({ reason, broadcast: true })
  }

  function scheduleIdleLock(): void {
    clearTimeout(idleTimer)
    if (!isWatching) return
    const { folderIds, earliestExpiresAt } = getFolderUnlockState()
    if (folderIds.size === 0) {
      lock('expired')
      return
    }
    const idleAt = idleMinutes > 0 ? lastActivity + idleMinutes * 60_000 : Number.POSITIVE_INFINITY
    const expiresAt = earliestExpiresAt ?? Number.POSITIVE_INFINITY
    const deadline = Math.min(idleAt, expiresAt)
    if (deadline === Number.POSITIVE_INFINITY) return
    const reason = expiresAt <= idleAt ? 'expired' : 'idle'
    const wait = deadline - Date.now()
    if (wait <= 0) lock(reason)
    else if (wait > maxTimer) idleTimer = setTimeout(scheduleIdleLock, maxTimer)
    else idleTimer = setTimeout(() => lock(reason), wait)
  }

  function scheduleBackgroundLock(): void {
    clearTimeout(backgroundTimer)
    if (!lockOnBackground || backgroundSince === null || !isAnyUnlocked()) return
    const now = Date.now()
    if (isBackgroundLockDue(backgroundSince, now)) lock('background')
    else {
      const wait = backgroundSince + BACKGROUND_LOCK_DELAY_MS - now
      backgroundTimer = setTimeout(() => lock('background'), wait)
    }
  }

  function noteActivity(): void {
    if (backgroundSince !== null) return
    lastActivity = Date.now()
    if (isWatching) scheduleIdleLock()
  }

  function goToBackground(): void {
    if (!lockOnBackground || !isAnyUnlocked()) return
    backgroundSince ??= Date.now()
    scheduleBackgroundLock()
  }

  function comeBack(): void {
    const isDue = backgroundSince !== null && isBackgroundLockDue(backgroundSince, Date.now())
    clearTimeout(backgroundTimer)
    backgroundSince = null
    if (isDue) lock('background')
    else noteActivity()
  }

  function followUnlocks(): void {
    isWatching = isAnyUnlocked()
    if (!isWatching) {
      forgetTimers()
      return
    }
    lastActivity = Date.now()
    if (document.hidden) goToBackground()
    scheduleIdleLock()
    scheduleBackgroundLock()
  }

  for (const event of activityEvents) window.addEventListener(event, noteActivity, { passive: true, signal })
  window.addEventListener('blur', goToBackground, { signal })
  window.addEventListener('focus', comeBack, { signal })
  document.addEventListener('visibilitychange', () => (document.hidden ? goToBackground() : comeBack()), { signal })
  on('sorna:knowledge-tree-password-session-changed', followUnlocks, signal)
  window.addEventListener(
    'storage',
    ({ key, newValue }) => {
      if (key === folderLockBroadcastKey && newValue) lockAllFolders({ reason: 'remote', broadcast: false })
    },
    { signal },
  )

  function changeAccount(): void {
    forgetTimers()
    lockAllFolders({ reason: 'account-changed', broadcast: false })
  }

  on('sorna:token-changed', changeAccount, signal)
  const stopFollowingApp = onAppStateChange((isActive) => (isActive ? comeBack() : goToBackground()))
  scheduleIdleLock()
  scheduleBackgroundLock()

  return () => {
    listening.abort()
    forgetTimers()
    stopFollowingApp()
  }
}

/** Both in milliseconds since the epoch. */
const isBackgroundLockDue = (backgroundSince: number, now: number) => now - backgroundSince >= BACKGROUND_LOCK_DELAY_MS
