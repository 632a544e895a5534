import { getUnansweredDuration } from '@/api/callServer'
import { realtimeClient } from '@/api/realtime'
import { isServerReachable } from '@/api/routes/site'
import { on } from '@/lib/events'
import { createRetryBackoff } from '@/lib/retryBackoff'
import { isServerOffline } from '@/lib/serverOffline'
import { wait } from '@/lib/wait'
import {
  countQueuedWrites,
  endLongWait,
  getSyncSummary,
  isFeatureDisabledItem,
  isVersionConflictItem,
  loadOfflineQueue,
  requestOfflineWorkspaceSync,
  SYNC_SNAPSHOT_APPLIED_EVENT,
  sendQueue,
  subscribeOfflineQueue,
  syncNow,
} from '@/offline'

export interface NetworkStatus {
  /** The server is reachable, whatever `navigator.onLine` says. */
  isOnline: boolean
  /** true for a moment after a reconnect, once all waiting writes were sent. */
  wasOffline: boolean
  pendingCount: number
}

const probeEvery = 30_000
/** Milliseconds between checks while the server is offline. */
const probeOfflineEvery = 10_000
const probeAgainDelay = 1000
/** Milliseconds without a response after which the server may be gone. */
const minSuspiciousSilence = 3000
/** Milliseconds to show the recovery: enough to reload the lists and the open note. */
const recoveryShownFor = 15_000
/** Milliseconds. The end of shorter interruptions isn't shown. */
const minNoticedBreak = 5000
/** Milliseconds between runs that resolve conflicts: two users typing in one note can cause one after the other. */
const conflictDelay = 3000

/** Watches the connection to the server, and sends waiting writes when it is back. */
export class NetworkTracker {
  private status: NetworkStatus
  private readonly listening = new AbortController()
  private isBelievedOnline = navigator.onLine !== false
  private offlineSince = Date.now()
  private wasOfflineSeen = !this.isBelievedOnline
  private writesWhileOffline = this.isBelievedOnline ? 0 : countQueuedWrites()
  private writesBeforeRecovery = 0
  private recoveryTimer: ReturnType<typeof setTimeout> | undefined
  private conflictTimer: ReturnType<typeof setTimeout> | undefined
  private conflictsSettledAt = 0
  private readonly laterTries = createRetryBackoff()
  private isSendingSoon = false
  private probing: Promise<boolean> | null = null
  private flushing: Promise<boolean> | null = null

  constructor(private readonly onChange: (status: NetworkStatus) => void) {
    this.status = { isOnline: this.isBelievedOnline, wasOffline: false, pendingCount: countQueuedWrites() }
  }

  start(): () => void {
    const { signal } = this.listening
    const check = () => void this.checkConnection()
    const checkAnew = () => void this.checkAnew()
    window.addEventListener('online', checkAnew, { signal })
    window.addEventListener('offline', () => this.markOffline(), { signal })
    // Another sync may have reached the server before the next check.
    on(SYNC_SNAPSHOT_APPLIED_EVENT, () => this.isBelievedOnline || checkAnew(), signal)
    document.addEventListener('visibilitychange', () => document.visibilityState === 'visible' && checkAnew(), {
      signal,
    })
    const intervals = [
      setInterval(check, probeEvery),
      setInterval(() => this.isBelievedOnline || check(), probeOfflineEvery),
      setInterval(
        () => this.isBelievedOnline && getUnansweredDuration() > minSuspiciousSilence && check(),
        minSuspiciousSilence,
      ),
    ]
    const stopQueue = subscribeOfflineQueue((length) => {
      // A write was confirmed, although the last check failed.
      if (!this.isBelievedOnline && length < this.status.pendingCount) checkAnew()
      this.set({ pendingCount: length })
      if (!this.isBelievedOnline || this.wasOfflineSeen)
        this.writesWhileOffline = Math.max(this.writesWhileOffline, length)
      this.settleConflicts()
      this.sendSoon()
    })
    this.onChange(this.status)
    check()
    return () => {
      this.listening.abort()
      stopQueue()
      for (const interval of intervals) clearInterval(interval)
      clearTimeout(this.recoveryTimer)
      clearTimeout(this.conflictTimer)
      this.laterTries.end()
    }
  }

  /** Retries writes that are waiting although the server is online, for instance after a lost response. */
  private sendSoon(): void {
    if (this.isSendingSoon || this.isGone || !this.isBelievedOnline || !hasSendableWrites()) return
    this.isSendingSoon = true
    this.laterTries.tryLater(async () => {
      if (this.isBelievedOnline) {
        await sendQueue().catch((error) => console.error('[useNetworkStatus] the queue was not sent:', error))
      }
      this.isSendingSoon = false
      if (!this.isBelievedOnline || !hasSendableWrites()) this.laterTries.end()
      this.sendSoon()
    })
  }

  /** Runs a sync that resolves conflicts. Until then, the user sees that the text isn't saved. */
  private settleConflicts(): void {
    const hasConflicts = () => this.isBelievedOnline && getSyncSummary().versionConflicts > 0
    if (this.conflictTimer !== undefined || !hasConflicts()) return
    const pause = Math.max(0, this.conflictsSettledAt + conflictDelay - Date.now())
    this.conflictTimer = setTimeout(() => {
      this.conflictTimer = undefined
      if (!hasConflicts()) return
      this.conflictsSettledAt = Date.now()
      // Text typed during the run may cause another conflict.
      void this.flush().then(() => this.settleConflicts())
    }, pause)
  }

  /** Sends waiting writes. `force` runs the sync even for an empty queue. */
  flush(force = false): Promise<boolean> {
    this.flushing ??= this.runFlush(force).finally(() => {
      this.flushing = null
    })
    return this.flushing
  }

  private async runFlush(force: boolean): Promise<boolean> {
    if (!force && countQueuedWrites() === 0) {
      this.set({ pendingCount: 0 })
      return true
    }
    try {
      return (await syncNow()).ok
    } catch (error) {
      console.error('[useNetworkStatus] sync failed:', error)
      return false
    } finally {
      this.set({ pendingCount: countQueuedWrites() })
    }
  }

  async checkConnection(): Promise<boolean> {
    this.probing ??= this.probe().finally(() => {
      this.probing = null
    })
    const isReachable = await this.probing
    if (this.isGone) return false
    if (!isReachable) {
      this.markOffline()
      return false
    }
    const hasReturned = this.wasOfflineSeen || !this.isBelievedOnline
    if (hasReturned && Date.now() - this.offlineSince > minNoticedBreak) {
      this.writesBeforeRecovery = Math.max(this.writesBeforeRecovery, this.writesWhileOffline, countQueuedWrites())
    }
    this.wasOfflineSeen = false
    this.writesWhileOffline = 0
    this.isBelievedOnline = true
    isServerOffline.set(false)
    this.set({ isOnline: true })
    // Reconnects now instead of waiting for the next attempt.
    realtimeClient.retryNow()
    // Repeats a download that failed while the server was offline, even if the queue is empty.
    const isEmpty = countQueuedWrites() === 0
    const hasSucceeded = await this.flush(isEmpty && (hasReturned || getSyncSummary().lastError !== null))
    if (this.isGone) return hasSucceeded
    // A conflict may have been recorded while the server was offline, or too late for this run.
    this.settleConflicts()
    const pendingCount = countQueuedWrites()
    this.set({ pendingCount })
    if (pendingCount === 0) requestOfflineWorkspaceSync(hasReturned)
    if (hasReturned) endLongWait()
    if (this.writesBeforeRecovery > 0 && pendingCount === 0 && hasSucceeded) this.announceRecovery()
    return hasSucceeded
  }

  /** Tries several times, since requests may get lost on a bad connection. */
  private async probe(): Promise<boolean> {
    for (let tries = 1; tries < 3; tries += 1) {
      if (await isServerReachable()) return true
      if (navigator.onLine === false || this.isGone) return false
      await wait(probeAgainDelay)
    }
    return isServerReachable()
  }

  /** Checks again after a running check, which may have started before the connection came back. */
  private async checkAnew(): Promise<void> {
    const isUnderWay = this.probing !== null || this.flushing !== null
    await this.checkConnection()
    if (isUnderWay && !this.isGone && (!this.isBelievedOnline || countQueuedWrites() > 0)) await this.checkConnection()
  }

  private markOffline(): void {
    if (this.isBelievedOnline) this.offlineSince = Date.now()
    this.isBelievedOnline = false
    isServerOffline.set(true)
    this.wasOfflineSeen = true
    this.writesWhileOffline = Math.max(this.writesWhileOffline, countQueuedWrites())
    clearTimeout(this.recoveryTimer)
    this.set({ isOnline: false, wasOffline: false })
  }

  private announceRecovery(): void {
    this.writesBeforeRecovery = 0
    if (this.status.wasOffline) return
    this.set({ wasOffline: true })
    this.recoveryTimer = setTimeout(() => this.set({ wasOffline: false }), recoveryShownFor)
  }

  private get isGone(): boolean {
    return this.listening.signal.aborted
  }

  private set(change: Partial<NetworkStatus>): void {
    if (this.isGone) return
    const next = { ...this.status, ...change }
    const { isOnline, wasOffline, pendingCount } = this.status
    const isSame = next.isOnline === isOnline && next.wasOffline === wasOffline && next.pendingCount === pendingCount
    this.status = next
    if (!isSame) this.onChange(next)
  }
}

/** Other queued writes wait for the user or for a feature to be switched on. */
const hasSendableWrites = () =>
  loadOfflineQueue().some((item) => !item.blocked && !isVersionConflictItem(item) && !isFeatureDisabledItem(item))
