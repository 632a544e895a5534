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

const probeInterval = 30_000
/** Milliseconds between checks while the server is offline. */
const offlineProbeInterval = 10_000
const probeRetryDelay = 1000
/** Milliseconds without a response after which the connection is checked. */
const maxSilence = 3000
/** Milliseconds to show the recovery: enough to reload the lists and the open note. */
const recoveryDuration = 15_000
/** Milliseconds. The end of shorter interruptions isn't shown. */
const minNoticedOutage = 5000
/** Milliseconds between runs that resolve conflicts: two users typing in one note can cause one after the other. */
const conflictDelay = 3000

/** Watches the connection to the server, and sends waiting writes when it is back. */
export class NetworkTracker {
  private status: NetworkStatus
  private readonly abortController = new AbortController()
  private isBelievedOnline = navigator.onLine !== false
  private offlineSince = Date.now()
  private hasBeenOffline = !this.isBelievedOnline
  private writesWhileOffline = this.isBelievedOnline ? 0 : countQueuedWrites()
  private writesBeforeRecovery = 0
  private recoveryTimer: ReturnType<typeof setTimeout> | undefined
  private conflictTimer: ReturnType<typeof setTimeout> | undefined
  private lastConflictSyncAt = 0
  private readonly sendRetries = createRetryBackoff()
  private isSendScheduled = false
  private currentProbe: Promise<boolean> | null = null
  private currentFlush: Promise<boolean> | null = null

  constructor(private readonly onChange: (status: NetworkStatus) => void) {
    this.status = { isOnline: this.isBelievedOnline, wasOffline: false, pendingCount: countQueuedWrites() }
  }

  start(): () => void {
    const { signal } = this.abortController
    const check = () => void this.checkConnection()
    const recheckConnection = () => void this.recheckConnection()
    window.addEventListener('online', recheckConnection, { signal })
    window.addEventListener('offline', () => this.markOffline(), { signal })
    // Another sync may have reached the server before the next check.
    on(SYNC_SNAPSHOT_APPLIED_EVENT, () => this.isBelievedOnline || recheckConnection(), signal)
    document.addEventListener('visibilitychange', () => document.visibilityState === 'visible' && recheckConnection(), {
      signal,
    })
    const intervals = [
      setInterval(check, probeInterval),
      setInterval(() => this.isBelievedOnline || check(), offlineProbeInterval),
      setInterval(() => this.isBelievedOnline && getUnansweredDuration() > maxSilence && check(), maxSilence),
    ]
    const stopQueue = subscribeOfflineQueue((length) => {
      // A write was confirmed, although the last check failed.
      if (!this.isBelievedOnline && length < this.status.pendingCount) recheckConnection()
      this.updateStatus({ pendingCount: length })
      if (!this.isBelievedOnline || this.hasBeenOffline)
        this.writesWhileOffline = Math.max(this.writesWhileOffline, length)
      this.scheduleConflictSync()
      this.scheduleSend()
    })
    this.onChange(this.status)
    check()
    return () => {
      this.abortController.abort()
      stopQueue()
      for (const interval of intervals) clearInterval(interval)
      clearTimeout(this.recoveryTimer)
      clearTimeout(this.conflictTimer)
      this.sendRetries.end()
    }
  }

  /** Retries writes that are waiting although the server is online, for instance after a lost response. */
  private scheduleSend(): void {
    if (this.isSendScheduled || this.isStopped || !this.isBelievedOnline || !hasSendableWrites()) return
    this.isSendScheduled = true
    this.sendRetries.tryLater(async () => {
      if (this.isBelievedOnline) {
        await sendQueue().catch((error) => console.error('[useNetworkStatus] the queue was not sent:', error))
      }
      this.isSendScheduled = false
      if (!this.isBelievedOnline || !hasSendableWrites()) this.sendRetries.end()
      this.scheduleSend()
    })
  }

  /** Runs a sync that resolves conflicts. Until then, the user sees that the text isn't saved. */
  private scheduleConflictSync(): void {
    const hasConflicts = () => this.isBelievedOnline && getSyncSummary().versionConflicts > 0
    if (this.conflictTimer !== undefined || !hasConflicts()) return
    const pause = Math.max(0, this.lastConflictSyncAt + conflictDelay - Date.now())
    this.conflictTimer = setTimeout(() => {
      this.conflictTimer = undefined
      if (!hasConflicts()) return
      this.lastConflictSyncAt = Date.now()
      // Text typed during the run may cause another conflict.
      void this.flush().then(() => this.scheduleConflictSync())
    }, pause)
  }

  /** Sends waiting writes. `force` runs the sync even for an empty queue. */
  flush(force = false): Promise<boolean> {
    this.currentFlush ??= this.runFlush(force).finally(() => {
      this.currentFlush = null
    })
    return this.currentFlush
  }

  private async runFlush(force: boolean): Promise<boolean> {
    if (!force && countQueuedWrites() === 0) {
      this.updateStatus({ pendingCount: 0 })
      return true
    }
    try {
      return (await syncNow()).ok
    } catch (error) {
      console.error('[useNetworkStatus] sync failed:', error)
      return false
    } finally {
      this.updateStatus({ pendingCount: countQueuedWrites() })
    }
  }

  /** Also sends waiting writes if the server responds. false: it is unreachable, or the sync failed. */
  async checkConnection(): Promise<boolean> {
    this.currentProbe ??= this.probe().finally(() => {
      this.currentProbe = null
    })
    const isReachable = await this.currentProbe
    if (this.isStopped) return false
    if (!isReachable) {
      this.markOffline()
      return false
    }
    const hasReturned = this.hasBeenOffline || !this.isBelievedOnline
    if (hasReturned && Date.now() - this.offlineSince > minNoticedOutage) {
      this.writesBeforeRecovery = Math.max(this.writesBeforeRecovery, this.writesWhileOffline, countQueuedWrites())
    }
    this.hasBeenOffline = false
    this.writesWhileOffline = 0
    this.isBelievedOnline = true
    isServerOffline.set(false)
    this.updateStatus({ isOnline: true })
    realtimeClient.retryNow()
    // Repeats a download that failed while the server was offline, even if the queue is empty.
    const isEmpty = countQueuedWrites() === 0
    const hasSucceeded = await this.flush(isEmpty && (hasReturned || getSyncSummary().lastError !== null))
    if (this.isStopped) return hasSucceeded
    // A conflict may have been recorded while the server was offline, or too late for this run.
    this.scheduleConflictSync()
    const pendingCount = countQueuedWrites()
    this.updateStatus({ pendingCount })
    if (pendingCount === 0) requestOfflineWorkspaceSync(hasReturned)
    if (hasReturned) endLongWait()
    if (this.writesBeforeRecovery > 0 && pendingCount === 0 && hasSucceeded) this.announceRecovery()
    return hasSucceeded
  }

  /** Tries several times, since requests may get lost on a bad connection. */
  private async probe(): Promise<boolean> {
    for (let tries = 1; tries < 3; tries += 1) {
      if (await isServerReachable()) return true
      if (navigator.onLine === false || this.isStopped) return false
      await wait(probeRetryDelay)
    }
    return isServerReachable()
  }

  /** Checks again after a running check, which may have started before the connection came back. */
  private async recheckConnection(): Promise<void> {
    const isAlreadyRunning = this.currentProbe !== null || this.currentFlush !== null
    await this.checkConnection()
    if (isAlreadyRunning && !this.isStopped && (!this.isBelievedOnline || countQueuedWrites() > 0))
      await this.checkConnection()
  }

  private markOffline(): void {
    if (this.isBelievedOnline) this.offlineSince = Date.now()
    this.isBelievedOnline = false
    isServerOffline.set(true)
    this.hasBeenOffline = true
    this.writesWhileOffline = Math.max(this.writesWhileOffline, countQueuedWrites())
    clearTimeout(this.recoveryTimer)
    this.updateStatus({ isOnline: false, wasOffline: false })
  }

  private announceRecovery(): void {
    this.writesBeforeRecovery = 0
    if (this.status.wasOffline) return
    this.updateStatus({ wasOffline: true })
    this.recoveryTimer = setTimeout(() => this.updateStatus({ wasOffline: false }), recoveryDuration)
  }

  private get isStopped(): boolean {
    return this.abortController.signal.aborted
  }

  private updateStatus(change: Partial<NetworkStatus>): void {
    if (this.isStopped) return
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
