/*
 * Locks all password folders at the earlier of two deadlines, idle time or token expiry, or after
 * five minutes in the background. Input and focus events move these deadlines, and a change of the
 * unlocked folders refreshes the cached flag and plans both timers again. Other windows learn of a
 * lock through a `storage` event and lock without a broadcast of their own, so the message doesn't
 * circle. The function returned at the end has to be called to remove listeners and timers.
 */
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
  // Its signal removes the event listeners in one go. The timers and the app state listener don't
  // take a signal and are ended separately.
  const controller = new AbortController()
  const { signal } = controller
  let lastActivity = Date.now()
  // null in the foreground, and also in the background as long as there is nothing to lock.
  let backgroundSince: number | null = null
  let idleTimer: ReturnType<typeof setTimeout> | undefined
  let backgroundTimer: ReturnType<typeof setTimeout> | undefined

  const isAnyUnlocked = () => getFolderUnlockState().folderIds.size > 0
  /**
   * Cached, since every key press needs it. Stays true if tokens expire while the device sleeps: their notes are still
   * on the screen and have to be closed.
   */
  let hasUnlockedFolders = isAnyUnlocked()

  function clearTimers(): void {
    clearTimeout(idleTimer)
    clearTimeout(backgroundTimer)
    backgroundSince = null
  }

  // Relies on the cached flag rather than on the tokens, which may have expired already while
  // their notes are still open.
  function lock(reason: FolderLockReason): void {
    if (!hasUnlockedFolders) return
    clearTimers()
    lastActivity = Date.now()
    lockAllFolders({ reason, broadcast: true })
  }

  function scheduleIdleLock(): void {
    clearTimeout(idleTimer)
    if (!hasUnlockedFolders) return
    const { folderIds, earliestExpiresAt } = getFolderUnlockState()
    // The flag says unlocked, but no token is left, so they expired unnoticed.
    if (folderIds.size === 0) {
      lock('expired')
      return
    }
    // Infinity means no deadline. With 15 idle minutes and a token that ends in 10, the token
    // decides and the reason is `expired`, as it is when both fall together.
    const idleAt = idleMinutes > 0 ? lastActivity + idleMinutes * 60_000 : Number.POSITIVE_INFINITY
    const expiresAt = earliestExpiresAt ?? Number.POSITIVE_INFINITY
    const deadline = Math.min(idleAt, expiresAt)
    if (deadline === Number.POSITIVE_INFINITY) return
    const reason = expiresAt <= idleAt ? 'expired' : 'idle'
    // Zero or less after a sleep, which locks at once. A wait above `maxTimer`, about 24.8 days,
    // is split: the timer only calls this function again to work out the rest.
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
      // Only the rest of the delay: if the background began two minutes ago, three remain.
      const wait = backgroundSince + BACKGROUND_LOCK_DELAY_MS - now
      backgroundTimer = setTimeout(() => lock('background'), wait)
    }
  }

  function onActivity(): void {
    // Input without focus, such as scrolling over the window, must not extend the idle time.
    if (backgroundSince !== null) return
    lastActivity = Date.now()
    if (hasUnlockedFolders) scheduleIdleLock()
  }

  function onBackground(): void {
    if (!lockOnBackground || !isAnyUnlocked()) return
    // Keeps the first time, since `blur` and `visibilitychange` can both report the same departure
    // and the second would restart the delay.
    backgroundSince ??= Date.now()
    scheduleBackgroundLock()
  }

  function onForeground(): void {
    // Worked out before the reset below. Timers can be held back in the background, so the return
    // has to check the elapsed time itself.
    const isDue = backgroundSince !== null && isBackgroundLockDue(backgroundSince, Date.now())
    clearTimeout(backgroundTimer)
    backgroundSince = null
    if (isDue) lock('background')
    else onActivity()
  }

  function onUnlocksChange(): void {
    hasUnlockedFolders = isAnyUnlocked()
    if (!hasUnlockedFolders) {
      clearTimers()
      return
    }
    lastActivity = Date.now()
    // If the page was hidden while nothing was unlocked, `onBackground` recorded no time. It
    // starts now.
    if (document.hidden) onBackground()
    scheduleIdleLock()
    scheduleBackgroundLock()
  }

  for (const event of activityEvents) window.addEventListener(event, onActivity, { passive: true, signal })
  window.addEventListener('blur', onBackground, { signal })
  window.addEventListener('focus', onForeground, { signal })
  document.addEventListener('visibilitychange', () => (document.hidden ? onBackground() : onForeground()), { signal })
  on('sorna:knowledge-tree-password-session-changed', onUnlocksChange, signal)
  window.addEventListener(
    'storage',
    ({ key, newValue }) => {
      // `newValue` is null when the key is removed, which is not a request to lock.
      if (key === folderLockBroadcastKey && newValue) lockAllFolders({ reason: 'remote', broadcast: false })
    },
    { signal },
  )

  // Bypasses `lock`, whose check of the cached flag could skip the call.
  function onAccountChange(): void {
    clearTimers()
    lockAllFolders({ reason: 'account-changed', broadcast: false })
  }

  on('sorna:token-changed', onAccountChange, signal)
  const removeAppStateListener = onAppStateChange((isActive) => (isActive ? onForeground() : onBackground()))
  // Folders may have been unlocked before the start.
  scheduleIdleLock()
  scheduleBackgroundLock()

  return () => {
    controller.abort()
    clearTimers()
    removeAppStateListener()
  }
}

/** Both in milliseconds since the epoch. */
const isBackgroundLockDue = (backgroundSince: number, now: number) => now - backgroundSince >= BACKGROUND_LOCK_DELAY_MS
