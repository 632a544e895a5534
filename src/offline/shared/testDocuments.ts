/*
 * Replaces the global WebSocket with sockets that talk to an in-memory document server, so that
 * tests can sync notes and break the connection at chosen moments. A page's frame goes from its
 * socket to the server, which answers a join with the whole document. It stores an update after a
 * short delay, then confirms it to the sender and passes it on to the other sockets in the note's
 * room. Replies go out in timers, so tests must let these run. A note must be created before it is
 * read, joined or updated.
 */
import { vi } from 'vitest'
import * as Y from 'yjs'
import { base64ToBytes, bytesToBase64 } from '@/api/realtime'

/* For tests: an in-memory document server and its sockets. */

interface Frame {
  type: string
  noteId: string
  [field: string]: unknown
}

/**
 * Milliseconds before an update is stored. A test can kill the server within this time, so that
 * the update is neither stored nor confirmed.
 */
const storingTime = 4

export class TestDocuments {
  isDown = false
  /** Number of frames to drop next, in either direction. */
  framesToDrop = 0
  /**
   * Encoded documents that survive a kill, unlike the loaded ones in `docs`.
   */
  private readonly disk = new Map<string, Uint8Array>()
  private readonly docs = new Map<string, Y.Doc>()
  private readonly sockets = new Set<TestSocket>()

  constructor() {
    const documents = this
    vi.stubGlobal(
      'WebSocket',
      class extends TestSocket {
        constructor() {
          super(documents)
        }
      },
    )
  }

  create(noteId: string, text: string): void {
    const doc = new Y.Doc()
    doc.getText('content').insert(0, text)
    this.disk.set(noteId, Y.encodeStateAsUpdate(doc))
  }

  text(noteId: string): string {
    return this.open(noteId).getText('content').toString()
  }

  /** Handles a sync by HTTP request, from a page without a socket. */
  syncByRequest(noteId: string, update: string): string {
    const doc = this.open(noteId)
    Y.applyUpdate(doc, base64ToBytes(update))
    const state = Y.encodeStateAsUpdate(doc)
    this.disk.set(noteId, state)
    return bytesToBase64(state)
  }

  accept(socket: TestSocket): boolean {
    if (!this.isDown) this.sockets.add(socket)
    return !this.isDown
  }

  /** Closes all sockets, and notifies the pages. */
  closeConnections(): void {
    for (const socket of this.sockets) socket.close()
    this.sockets.clear()
  }

  /** Crashes the server: changes that weren't stored are lost. */
  kill(): void {
    this.isDown = true
    this.docs.clear()
    this.closeConnections()
  }

  /** Simulates pages that disappear without closing their sockets. */
  forgetPages(): void {
    for (const socket of this.sockets) socket.isDead = true
    this.sockets.clear()
  }

  private open(noteId: string): Y.Doc {
    const existing = this.docs.get(noteId)
    if (existing) return existing
    const doc = new Y.Doc()
    Y.applyUpdate(doc, this.disk.get(noteId)!)
    this.docs.set(noteId, doc)
    return doc
  }

  receive(socket: TestSocket, { type, noteId, operationId, update }: Frame): void {
    // The order matters: a frame from a socket that is no longer connected doesn't use up a
    // planned drop.
    if (!this.sockets.has(socket) || this.dropFrameIfPlanned()) return
    if (type === 'y:join') {
      socket.rooms.add(noteId)
      this.send(socket, { type: 'y:sync', noteId, state: bytesToBase64(Y.encodeStateAsUpdate(this.open(noteId))) })
    }
    if (type === 'y:leave') socket.rooms.delete(noteId)
    if (type === 'y:update') setTimeout(() => this.store(socket, noteId, String(update), operationId), storingTime)
  }

  private store(socket: TestSocket, noteId: string, update: string, operationId: unknown): void {
    if (this.isDown) return
    const doc = this.open(noteId)
    Y.applyUpdate(doc, base64ToBytes(update))
    // Written before the confirmation, so that a confirmed update survives a kill.
    this.disk.set(noteId, Y.encodeStateAsUpdate(doc))
    this.send(socket, { type: 'y:ack', noteId, operationId })
    for (const other of this.sockets) {
      if (other !== socket && other.rooms.has(noteId)) this.send(other, { type: 'y:update', noteId, update })
    }
  }

  private send(socket: TestSocket, frame: Frame): void {
    setTimeout(() => {
      // Checked at delivery: a reply still waiting when the connection closes is lost.
      if (this.sockets.has(socket)) socket.onmessage?.({ data: JSON.stringify(frame) })
    })
  }

  /** Whether to drop this frame. The connection breaks a moment later. */
  private dropFrameIfPlanned(): boolean {
    if (this.framesToDrop === 0) return false
    this.framesToDrop -= 1
    setTimeout(() => this.closeConnections(), storingTime)
    return true
  }
}

class TestSocket {
  static readonly OPEN = 1
  readyState = 0
  isDead = false
  readonly rooms = new Set<string>()
  onopen?: () => void
  onmessage?: (event: { data: string }) => void
  onclose?: () => void

  constructor(private readonly documents: TestDocuments) {
    setTimeout(() => {
      // The page may have closed the socket before it opened; then it is never accepted.
      if (this.readyState !== 0) return
      const isAccepted = documents.accept(this)
      this.readyState = isAccepted ? 1 : 3
      if (isAccepted) this.onopen?.()
      else this.onclose?.()
    })
  }

  send(text: string): void {
    // A dead socket swallows frames while `readyState` stays 1, so sending fails silently.
    if (!this.isDead) this.documents.receive(this, JSON.parse(text))
  }

  close(): void {
    // A second call must not report the close again.
    if (this.readyState === 3) return
    this.readyState = 3
    setTimeout(() => this.onclose?.())
  }
}
