import { Awareness, applyAwarenessUpdate, encodeAwarenessUpdate } from 'y-protocols/awareness'
import * as Y from 'yjs'
import { api } from '@/api'
import { classifyFailure } from '@/api/failures'
import {
  base64ToBytes,
  bytesToBase64,
  type RealtimeMessages,
  realtimeClient,
  type YjsRefusal,
  type YjsSyncMessage,
} from '@/api/realtime'
import type { Note } from '@/api/records'
import { on } from '@/lib/events'
import { randomUuid } from '@/lib/randomUuid'
import { awarenessUserColor } from '@/lib/userColor'
import { dispatchToOtherPages, pageId } from '../device/page'
import { traceStep } from '../trace'
import { createDurabilityTracker, type DurabilitySnapshot } from './durability'
import { buildYjsDatabaseName, haveCommonHistory, LocalCopy } from './localCopy'
import { listOrphanedSharedNotes, markSharedNote, unmarkSharedNote } from './sharedNotes'
import { textWithout } from './storedText'

export interface CollaborationUser {
  userId: string
  username: string
  color?: string
}

export type YjsProviderStatus = 'connecting' | 'syncing' | 'synced' | 'disconnected'

/** Why the server accepts no more changes to a document from this page. */
export type Refusal = Exclude<YjsRefusal, 'server_error' | 'restoring'>

interface ProviderEvents {
  status: YjsProviderStatus
  durability: DurabilitySnapshot
  /** The user has edited the document on this page. */
  edit: undefined
  /** Nothing is sent any more: the text must be saved in another way. */
  refused: Refusal
}

export const YJS_MAX_UPDATE_BYTES = 2 ** 20
const answerTimeout = 12_000
const syncWarningTimeout = 5000
const copyTimeout = 3000
const resyncDelay = 1000
const maxExchanges = 3

/** Syncs a note's document with the server and the local copy. Changes made during an interruption are sent as one. */
export class YjsNoteProvider {
  readonly awareness: Awareness
  readonly text: Y.Text
  readonly copy: LocalCopy
  /** The local copy was read, or reading it has failed. */
  private hasCopySettled = false
  private isCopyAvailable = true
  private status: YjsProviderStatus = 'connecting'
  private hasJoined = false
  private isDestroyed = false
  private refusal: Refusal | null = null
  /** The update sent when joining was itself incomplete. */
  private hasGap = false
  private joinOperation: string | undefined
  private resyncTimer: ReturnType<typeof setTimeout> | undefined
  /** The server hasn't confirmed a change, and has sent nothing since. */
  private isServerUnresponsive = false
  private isDiscarded = false
  private isServerSynced = false
  private unsentMarker: 'none' | 'typed' | 'waiting' = 'none' // typed: not confirmed yet; waiting: can't be sent now
  /** Pages that were closed before the copy was read: it contains their text. */
  private earlierPages: readonly string[]
  private readonly durability = createDurabilityTracker()
  private readonly listeners = new Map<string, Set<(detail: never) => void>>()
  private readonly unsubscribers: (() => void)[] = []
  private syncTimer: ReturnType<typeof setTimeout> | undefined
  private readonly ackTimers = new Map<string, ReturnType<typeof setTimeout>>()
  /** Local changes that the server hasn't stored, by operation; null before the first sync. */
  private unstored: Map<string, Uint8Array> | null = null

  constructor(
    readonly noteId: string,
    readonly user: CollaborationUser,
    readonly doc = new Y.Doc(),
  ) {
    this.text = doc.getText('content')
    this.awareness = new Awareness(doc)
    this.showPresence(true)
    this.earlierPages = listOrphanedSharedNotes().get(noteId) ?? []
    this.copy = new LocalCopy(buildYjsDatabaseName(noteId, user.userId), doc)
    this.bindListeners()
    void this.readCopy()
  }

  getStatus = (): YjsProviderStatus => this.status
  getDurabilityState = (): DurabilitySnapshot => this.durability.getSnapshot()
  getRefusal = (): Refusal | null => this.refusal

  /** Whether the text would survive if this page was closed now. */
  get isSafeToClose(): boolean {
    return !this.getDurabilityState().dirty || (this.hasCopySettled && this.isCopyAvailable && !this.copy.isIncomplete)
  }

  /** Whether the local copy was read, or reading it has failed. It may still be loaded if the database opens late. */
  get isCopySettled(): boolean {
    return this.hasCopySettled
  }

  /** Whether the document contains the text of earlier sessions. */
  get hasReadCopy(): boolean {
    return this.hasCopySettled && this.isCopyAvailable
  }

  private listUnreadPages(): string[] {
    const orphanedPages = listOrphanedSharedNotes().get(this.noteId) ?? []
    return orphanedPages.filter((page) => page !== pageId && !this.earlierPages.includes(page))
  }

  /** Whether a window that was closed since has left text that is only in the local copy. */
  get hasUnreadText(): boolean {
    return this.hasReadCopy && !this.isDestroyed && this.listUnreadPages().length > 0
  }

  /** Loads text that closed windows have left. `isLast`: the text is about to be saved in another way. */
  async loadUnreadText({ isLast = false } = {}): Promise<void> {
    if (!this.hasUnreadText) return
    const pages = this.listUnreadPages()
    const hasNewText = await this.copy.loadNewUpdates()
    if (hasNewText === null || this.isDestroyed) return
    this.earlierPages = [...this.earlierPages, ...pages]
    if (hasNewText) this.reportDurability(this.durability.markLocalChange())
    if (!isLast) this.requestResync()
  }

  /** Whether the local document has content that can be shown without the server. */
  get hasLocalText(): boolean {
    return this.doc.store.clients.size > 0
  }

  /** Returns the server's text as far as this page knows it, or null before the first sync. */
  readStoredText(): string | null {
    return this.unstored && textWithout(this.text, this.unstored.values())
  }

  on<T extends keyof ProviderEvents>(name: T, listener: (detail: ProviderEvents[T]) => void): () => void {
    const listeners = this.listeners.get(name) ?? new Set()
    this.listeners.set(name, listeners.add(listener))
    const notifyNow = (detail: ProviderEvents[T]) => callSafely(listener, detail)
    if (name === 'durability') notifyNow(this.getDurabilityState() as ProviderEvents[T])
    if (name === 'refused' && this.refusal) notifyNow(this.refusal as ProviderEvents[T])
    return () => {
      listeners.delete(listener)
    }
  }

  private notify<T extends keyof ProviderEvents>(name: T, detail: ProviderEvents[T]): void {
    for (const listener of [...(this.listeners.get(name) ?? [])])
      callSafely(listener as (detail: unknown) => void, detail)
  }

  showPresence(isPresent: boolean): void {
    const { userId: id, username: name, color = awarenessUserColor(id) } = this.user
    this.awareness.setLocalState(isPresent ? { user: { id, name, color } } : null)
  }

  requestResync(): void {
    if (this.isDestroyed || this.refusal) return
    this.clearAckTimers()
    this.reportDurability(this.durability.markDisconnected())
    this.sendJoinAndSync()
  }

  /** Resolves to true once the server has stored all changes, or to false after `timeout` ms. */
  whenStored(timeout: number): Promise<boolean> {
    return new Promise((resolve) => {
      const isStored = () => this.status === 'synced' && !this.getDurabilityState().dirty
      function end(hasArrived: boolean): void {
        clearTimeout(timer)
        for (const stop of stops) stop()
        resolve(hasArrived)
      }
      const timer = setTimeout(() => end(false), timeout)
      const check = () => isStored() && end(true)
      const stops: (() => void)[] = []
      stops.push(this.on('refused', () => queueMicrotask(() => end(false))))
      stops.push(this.on('status', check))
      stops.push(this.on('durability', () => queueMicrotask(check)))
    })
  }

  /**
   * Syncs by HTTP request, for networks that block WebSockets. Saving all text would duplicate that of other windows.
   * null: the server refuses the changes, which must be saved in another way. Rejects if there is no response.
   */
  async syncByRequest(): Promise<Note | null> {
    try {
      for (let tries = 0; !this.isDestroyed && !this.refusal && this.hasLocalText; tries += 1) {
        const update = Y.encodeStateAsUpdate(this.doc)
        if (update.length > YJS_MAX_UPDATE_BYTES) return null
        const { note, stateBase64 } = await api.exchangeYjsDocument(this.noteId, bytesToBase64(update))
        const state = base64ToBytes(stateBase64)
        Y.applyUpdate(this.doc, state, this)
        const isWhole = this.isIncludedIn(state)
        traceStep(this.noteId, 'document.exchanged', {
          document: { content: this.text.toString() },
          server: note,
          isWhole,
        })
        if (isWhole) {
          this.unstored = new Map()
          this.reportDurability(this.durability.markServerBaseline(note.updatedAt))
          this.forgetEarlierPages()
        }
        // More was typed during the request. After several attempts, the rest is saved with the complete text.
        if (isWhole || tries === maxExchanges) return note
      }
    } catch (error) {
      if (classifyFailure(error) !== 'rejected') throw error
      console.warn('[yjs-provider] exchange refused:', error)
    }
    return null
  }

  destroy(): void {
    if (this.isDestroyed) return
    this.isDestroyed = true
    clearTimeout(this.syncTimer)
    this.clearAckTimers()
    this.sendAwareness([this.doc.clientID])
    if (realtimeClient.isOpen()) realtimeClient.yLeave(this.noteId)
    for (const unsubscribe of this.unsubscribers.splice(0)) unsubscribe()
    this.awareness.destroy()
    this.copy.close()
    this.setUnsentMarker(this.getDurabilityState().dirty && !this.isDiscarded ? 'waiting' : 'none')
  }

  /** Call when the text was saved in another way. */
  discard(): Promise<void> {
    this.isDiscarded = true
    this.setUnsentMarker('none')
    this.forgetEarlierPages()
    const emptied = this.copy.discard()
    dispatchToOtherPages('sorna:shared-copy-emptied', { noteId: this.noteId })
    return emptied
  }

  /** Another window has emptied the database: stores this document again, at once if it has unsent changes. */
  private onCopyEmptied(): void {
    this.copy.isIncomplete = true
    if (this.getDurabilityState().dirty) void this.copy.storeIfIncomplete()
  }

  // ---- joining ----

  private bindListeners(): void {
    const { doc, awareness } = this
    const forThisNote = <T extends Partial<YjsSyncMessage>>(handle: (message: T) => void) => {
      return (message: T) => {
        if (message.noteId === this.noteId && !this.isDestroyed) handle(message)
      }
    }
    doc.on('update', this.onDocChange)
    awareness.on('update', this.onAwarenessChange)
    this.unsubscribers.push(
      () => doc.off('update', this.onDocChange),
      () => awareness.off('update', this.onAwarenessChange),
      realtimeClient.on(
        'y:sync',
        forThisNote((message) => this.onSync(message)),
      ),
      realtimeClient.on(
        'y:sync-step2',
        forThisNote((message) => this.onUpdate(message, 'applyStep2')),
      ),
      realtimeClient.on(
        'y:update',
        forThisNote((message) => this.onUpdate(message, 'applyUpdate')),
      ),
      realtimeClient.on(
        'y:awareness',
        forThisNote((message) => this.onAwareness(message)),
      ),
      realtimeClient.on(
        'y:ack',
        forThisNote((message) => this.onAck(message)),
      ),
      realtimeClient.on(
        'error',
        forThisNote((message) => this.onError(message)),
      ),
      on('sorna:shared-copy-emptied', (copy) => copy?.noteId === this.noteId && this.onCopyEmptied()),
      realtimeClient.on('open', () => this.sendJoinAndSync()),
      realtimeClient.on('close', () => this.onConnectionClosed()),
    )
  }

  /** Reads the local copy before joining: it is needed to check whether both documents have a common origin. */
  private async readCopy(): Promise<void> {
    let timer: ReturnType<typeof setTimeout> | undefined
    const timeout = new Promise<never>((_, reject) => {
      timer = setTimeout(() => reject(new Error('The database does not open')), copyTimeout)
    })
    try {
      await Promise.race([this.copy.loaded, timeout])
    } catch (error) {
      console.warn('[yjs-provider] IndexedDB init failed:', error)
      this.isCopyAvailable = false
      this.copy.loaded.then(this.onCopyLoadedLate, () => {})
    }
    clearTimeout(timer)
    this.hasCopySettled = true
    this.startSync()
  }

  /** The local copy was loaded late: joins again, since the server may lack some of its text. */
  private readonly onCopyLoadedLate = (): void => {
    this.isCopyAvailable = true
    this.startSync()
  }

  private startSync(): void {
    if (this.isDestroyed) return
    if (realtimeClient.isOpen()) this.requestResync()
    else {
      realtimeClient.connect()
      this.notify('status', this.status)
    }
  }

  private sendJoinAndSync(): void {
    if (this.isDestroyed || this.refusal || !this.hasCopySettled) return
    this.isServerSynced = false
    this.setStatus('connecting')
    this.hasJoined = realtimeClient.yJoin(this.noteId)
    if (!this.hasJoined) return
    this.setStatus('syncing')
    clearTimeout(this.syncTimer)
    const startedAt = Date.now()
    this.syncTimer = setTimeout(() => {
      console.warn(`[yjs-provider] ${this.noteId} waiting for y:sync for ${Date.now() - startedAt}ms`)
      // A dead connection isn't reported, for example after a phone was asleep.
      const timeout = this.isServerUnresponsive ? 0 : answerTimeout
      this.syncTimer = setTimeout(() => realtimeClient.giveUpSocket(), timeout)
    }, syncWarningTimeout)
  }

  private onSync(message: YjsSyncMessage): void {
    clearTimeout(this.syncTimer)
    this.isServerUnresponsive = false
    if (this.refusal) return
    if (!message.state) {
      console.warn(`[yjs-provider] y:sync for ${this.noteId} has no state payload`)
      return
    }
    let state: Uint8Array
    try {
      state = base64ToBytes(message.state)
      if (!haveCommonHistory(this.doc, state)) {
        this.stopSending('other_history')
        return
      }
      Y.applyUpdate(this.doc, state, this)
    } catch (error) {
      console.error('[yjs-provider] applySync failed:', error)
      this.reportDurability(this.durability.fail(null, 'sync_invalid'))
      return
    }
    this.isServerSynced = true
    realtimeClient.ySyncStep1(this.noteId, Y.encodeStateVector(this.doc))
    this.pushLocalDiff(state, message.persistedAt)
    if (this.refusal) return
    this.setStatus('synced')
    // Set the state again: pages that saw this one leave ignore a state that they already know.
    this.awareness.setLocalState(this.awareness.getLocalState())
  }

  /** Whether a document in this state contains all local changes. */
  private isIncludedIn(state: Uint8Array): boolean {
    const { doc } = this
    const remoteClocks = Y.decodeStateVector(Y.encodeStateVectorFromUpdate(state))
    const localClocks = [...Y.decodeStateVector(Y.encodeStateVector(doc))]
    return (
      localClocks.every(([id, clock]) => clock <= (remoteClocks.get(id) ?? 0)) &&
      Y.equalDeleteSets(Y.decodeUpdate(state).ds, Y.createDeleteSetFromStructStore(doc.store))
    )
  }

  private pushLocalDiff(state: Uint8Array, persistedAt = new Date().toISOString()): void {
    this.unstored = new Map()
    const isIncluded = this.isIncludedIn(state)
    traceStep(this.noteId, isIncluded ? 'document.inStep' : 'document.bringsWords', {
      document: { content: this.text.toString() },
    })
    if (isIncluded) {
      this.reportDurability(this.durability.markServerBaseline(persistedAt))
      return
    }
    this.reportDurability(this.durability.markLocalChange())
    const changes = Y.encodeStateAsUpdate(this.doc, Y.encodeStateVectorFromUpdate(state))
    this.sendDurableUpdate(changes, { coversAllLocalChanges: true })
  }

  // ---- changes ----

  private readonly onDocChange = (update: Uint8Array, origin: unknown): void => {
    if (origin === this || origin === this.copy) return
    this.reportDurability(this.durability.markLocalChange())
    this.notify('edit', undefined)
    if (this.isUploadReady) this.sendDurableUpdate(update, { localChanges: 1 })
    else this.unstored?.set(randomUuid(), update)
  }

  private get isUploadReady(): boolean {
    return realtimeClient.isOpen() && this.hasJoined && this.isServerSynced && this.hasCopySettled && !this.refusal
  }

  private sendDurableUpdate(
    update: Uint8Array,
    coverage: { coversAllLocalChanges: true } | { localChanges: number },
  ): void {
    if (update.length > YJS_MAX_UPDATE_BYTES) {
      console.warn(`[yjs-provider] local update too large (${update.length}), preserved locally only`)
      this.reportDurability(this.durability.fail(null, 'too_large'))
      this.stopSending('too_large')
      return
    }
    const operationId = `${this.noteId}:${randomUuid()}`
    this.unstored?.set(operationId, update)
    if ('coversAllLocalChanges' in coverage) this.joinOperation = operationId
    this.reportDurability(this.durability.markSent(operationId, coverage))
    if (!realtimeClient.yUpdate(this.noteId, update, operationId)) {
      this.reportDurability(this.durability.markDisconnected())
      return
    }
    const timer = setTimeout(() => {
      this.ackTimers.delete(operationId)
      this.isServerUnresponsive = true
      this.reportDurability(this.durability.fail(operationId, 'ack_timeout'))
      this.requestResync()
    }, answerTimeout)
    this.ackTimers.set(operationId, timer)
  }

  private onUpdate({ update }: YjsSyncMessage, name: string): void {
    // Updates received before the first full state are included in it.
    if (!update || !this.isServerSynced || this.refusal) return
    try {
      Y.applyUpdate(this.doc, base64ToBytes(update), this)
    } catch (error) {
      console.error(`[yjs-provider] ${name} failed:`, error)
    }
  }

  private onAck({ operationId, persistedAt = new Date().toISOString() }: YjsSyncMessage): void {
    if (!operationId) return
    this.hasGap = false
    this.clearAckTimer(operationId)
    this.unstored?.delete(operationId)
    this.reportDurability(this.durability.acknowledge(operationId, persistedAt))
  }

  private onError({ operationId, code = 'server_error' }: RealtimeMessages['error']): void {
    if (operationId) this.clearAckTimer(operationId)
    // A refused join doesn't mean that there are unsent changes.
    this.reportDurability(this.durability.fail(operationId ?? '', code))
    // The next join sends missing changes. If the update is still incomplete, this document itself lacks some.
    const isOfJoin = operationId !== undefined && operationId === this.joinOperation
    const isPermanent = code === 'incomplete' ? isOfJoin && this.hasGap : !isTemporary(code)
    this.hasGap ||= isOfJoin && code === 'incomplete'
    if (!isPermanent) this.resyncTimer ??= setTimeout(this.resyncNow, resyncDelay)
    else this.stopSending(code as Refusal)
  }

  /** Joins once for all errors reported until now. */
  private readonly resyncNow = (): void => {
    this.resyncTimer = undefined
    this.requestResync()
  }

  private stopSending(reason: Refusal): void {
    if (this.refusal) return
    this.refusal = reason
    clearTimeout(this.syncTimer)
    this.clearAckTimers()
    this.notify('refused', reason)
  }

  private onConnectionClosed(): void {
    this.hasJoined = false
    this.isServerSynced = false
    clearTimeout(this.syncTimer)
    this.clearAckTimers()
    this.reportDurability(this.durability.markDisconnected())
    this.setStatus('disconnected')
  }

  // ---- presence ----

  private onAwareness({ update }: YjsSyncMessage): void {
    if (!update) return
    try {
      applyAwarenessUpdate(this.awareness, base64ToBytes(update), 'remote')
    } catch (error) {
      console.error('[yjs-provider] applyAwareness failed:', error)
    }
  }

  private readonly onAwarenessChange = (
    { added, updated, removed }: Record<'added' | 'updated' | 'removed', readonly number[]>,
    origin: unknown,
  ): void => {
    // Each page removes inactive users itself.
    if (origin === 'local') this.sendAwareness([...added, ...updated, ...removed])
  }

  private sendAwareness(clients: number[]): void {
    if (clients.length === 0 || !realtimeClient.isOpen() || !this.hasJoined) return
    try {
      realtimeClient.yAwareness(this.noteId, encodeAwarenessUpdate(this.awareness, clients))
    } catch (error) {
      console.warn('[yjs-provider] awareness encode failed:', error)
    }
  }

  // ---- notifications ----

  private reportDurability(snapshot: DurabilitySnapshot): void {
    const isWaiting = snapshot.dirty && (!realtimeClient.isOpen() || snapshot.errorCode !== null)
    if (isWaiting) this.setUnsentMarker('waiting')
    else if (snapshot.dirty && this.unsentMarker === 'none') this.setUnsentMarker('typed')
    else if (!snapshot.dirty && this.unsentMarker === 'waiting') this.setUnsentMarker('typed')
    if (!snapshot.dirty && this.isServerSynced) this.forgetEarlierPages()
    this.notify('durability', snapshot)
  }

  /** Marks the note as having unsent text, so that the next page sends it if this one crashes. */
  private setUnsentMarker(unsentMarker: 'none' | 'typed' | 'waiting'): void {
    if (unsentMarker === this.unsentMarker || (this.isDiscarded && unsentMarker !== 'none')) return
    this.unsentMarker = unsentMarker
    if (unsentMarker === 'none') unmarkSharedNote(this.noteId)
    else markSharedNote(this.noteId, unsentMarker === 'waiting')
  }

  /** Removes the markers of closed pages whose text was sent. */
  private forgetEarlierPages(): void {
    if (this.earlierPages.length === 0 || !this.isCopyAvailable) return
    // Right after startup, pages that are still open may not be known yet.
    const orphanedPages = listOrphanedSharedNotes().get(this.noteId) ?? []
    const pages = orphanedPages.filter((page) => this.earlierPages.includes(page))
    this.earlierPages = []
    unmarkSharedNote(this.noteId, pages)
  }

  private setStatus(next: YjsProviderStatus): void {
    const previous = this.status
    if (next === previous) return
    this.status = next
    if ((window as { __SORNA_DEBUG_Y__?: unknown }).__SORNA_DEBUG_Y__) {
      console.debug(`[yjs-provider] status ${previous} → ${next} for ${this.noteId}`)
    }
    if (next === 'disconnected') this.reportDurability(this.getDurabilityState())
    this.notify('status', next)
  }

  private clearAckTimer(operationId: string): void {
    clearTimeout(this.ackTimers.get(operationId))
    this.ackTimers.delete(operationId)
  }

  private clearAckTimers(): void {
    for (const operationId of [...this.ackTimers.keys()]) this.clearAckTimer(operationId)
  }
}

const isTemporary = (code: YjsRefusal) => code === 'server_error' || code === 'restoring'

function callSafely<T>(listener: (detail: T) => void, detail: T): void {
  try {
    listener(detail)
  } catch (error) {
    console.error('[yjs-provider] a listener failed:', error)
  }
}
