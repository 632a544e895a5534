import { on } from '@/lib/events'
import { createObservableValue } from '@/lib/observableValue'
import type { Note } from './records'
import { getBaseUrl, getServerUrl } from './serverAddress'
import { apiServices } from './services'
import { getAuthToken, pingOtherTabs, recordSessionEnd, tokenKey } from './session'

/** Somebody who looks at or edits a note right now. */
export interface PresenceUser {
  userId: string
  username: string
  connectionId: string
  editing: boolean
}

/** Who made a change. A page knows its own changes by the connection. */
interface Actor {
  actorConnectionId?: string | null
  actorUserId?: string
}

/** A note's row after a change. */
export type NoteListPatch = Pick<Note, 'id'> & Partial<Omit<Note, 'id' | 'content'>> & { icon?: string | null }

/** A frame of collaborative editing. Bytes travel as base64. */
export interface YjsSyncMessage {
  noteId: string
  /** "y:sync": the whole document as one update. */
  state?: string
  update?: string
  operationId?: string
  persistedAt?: string
}

/**
 * Why the server takes no words for a shared note. "restoring", "incomplete" and "server_error" pass: joining again
 * helps. The others stay: no such note for this user, no right to write, no Markdown any more, a document that grew from
 * another beginning (after a backup was restored), more than 1 MiB at once, bytes that are no update.
 */
export type YjsRefusal =
  | 'restoring'
  | 'incomplete'
  | 'server_error'
  | 'not_found'
  | 'forbidden'
  | 'other_format'
  | 'other_history'
  | 'too_large'
  | 'invalid_update'

/** What listeners get, by message type. All but "open" and "close" come from the server. */
export interface RealtimeMessages {
  open: Record<string, never>
  close: Record<string, never>
  connected: { connectionId?: string; userId?: string; username?: string }
  'force-logout': { reason?: string }
  /** With `cursorUpdate`, only a cursor moved. */
  presence: { noteId: string; users?: PresenceUser[]; cursorUpdate?: boolean }
  'note:updated': Actor & { noteId: string } & Partial<Pick<Note, 'version' | 'updatedAt' | 'title' | 'contentText'>>
  'note:deleted': Actor & { noteId?: string; id?: string; trashed?: boolean }
  'notes:deleted': Actor & { noteIds: string[] }
  'note:list-updated': Actor & { note: NoteListPatch }
  /** New, different or gone. */
  'tasks:changed': Actor & { workspaceId: string | null; taskIds: string[] }
  /** Its text. */
  'mindmap:updated': Actor & { mindMapId: string; version: number }
  /** Mind maps or their folders are new, gone, or have another name or place. */
  'mindmaps:changed': Actor & { workspaceId: string | null }
  /** New, different or gone. */
  'moments:changed': Actor & { workspaceId: string | null }
  /** New, different, gone, or on other notes. */
  'tags:changed': Actor & { workspaceId: string | null }
  /** Also their check-ins. */
  'habits:changed': Actor & { workspaceId: string | null }
  /** Day plans and hours of this user, on another device. */
  'plans:changed': Actor & { workspaceId: string | null }
  /** Those that this user has set on these tasks, on another device. */
  'reminders:changed': Actor & { workspaceId: string | null; taskIds: string[] }
  /** What waits for what. */
  'taskDependencies:changed': Actor & { workspaceId: string | null }
  'taskProjects:changed': Actor & { workspaceId: string | null }
  /** Also the views that a user has saved there, and which labels a task has. */
  'taskLabels:changed': Actor & { workspaceId: string | null }
  /** `closedFolderId`: a node whose password is another one now. */
  'notes:imported': { reason?: string; source?: string; closedFolderId?: string | null }
  'workspace:updated': { workspaceId?: string; workspace?: { id?: string } }
  'y:sync': YjsSyncMessage
  'y:sync-step2': YjsSyncMessage
  'y:update': YjsSyncMessage
  'y:ack': YjsSyncMessage
  'y:awareness': YjsSyncMessage
  /** The answer to a "ping". */
  pong: Record<string, never>
  error: Partial<YjsSyncMessage> & { code?: YjsRefusal; message?: string }
}

export type RealtimeMessageType = keyof RealtimeMessages

/** Lists that several people change, or one on several devices: day plans, hours and reminders are each user's own. */
export type FollowedList =
  | ('habits' | 'mindmaps' | 'moments' | 'plans' | 'reminders' | 'tags')
  | ('tasks' | 'taskDependencies' | 'taskLabels' | 'taskProjects')
type RealtimeListener<T extends RealtimeMessageType> = (message: RealtimeMessages[T]) => void

const selfIdKey = 'sorna-self-userid'
const selfNameKey = 'sorna-self-username'
const baseReconnectDelay = 1000
const maxReconnectDelay = 30_000
/** What is silent from one beat to the next is dead: that takes less than a minute to notice. */
const heartbeatEvery = 25_000
const openingTimeout = 10_000
const reloadDelay = 300
/** After so many in vain, something on the way lets no socket through, unless the server is away. */
const minVainAttempts = 3
const stillHereDelay = 1000
const base64Slice = 32_768

/** No socket comes through, although the server answers: what others write doesn't come by itself. */
export const isRealtimeBlocked = createObservableValue(false)

/**
 * The page's one WebSocket to the server. It remembers the rooms and the presence that the page wants and restores
 * them after every interruption. What messages mean is the listeners' business.
 */
export class RealtimeClient {
  private ws: WebSocket | null = null
  /** The token that `ws` was opened with. */
  private socketToken: string | null = null
  private readonly listeners = new Map<string, Set<(message: never) => void>>()
  private readonly subscribedRooms = new Set<string>()
  private connectionId: string | null = null
  private selfUserId: string | null = null
  private reconnectTimer: ReturnType<typeof setTimeout> | null = null
  private heartbeatTimer: ReturnType<typeof setInterval> | null = null
  /** Nothing has come since the last beat, or since the socket began to open. */
  private isSilent = false
  private reconnectAttempts = 0
  /** Those during which the server was there. */
  private vainAttempts = 0
  private manualClosed = false
  private lastPresence: { noteId: string | null; editing: boolean } = { noteId: null, editing: false }

  /** The socket's address; none while nobody is signed in. */
  resolveWsUrl(): string | null {
    const token = getAuthToken()
    if (!token) return null
    const root = (getServerUrl() || location.origin).replace(/^http/, 'ws')
    return `${root}/ws?token=${encodeURIComponent(token)}`
  }

  /** Does nothing while a socket is open or opening, and while nobody is signed in. */
  connect(): void {
    if (this.ws && this.ws.readyState <= WebSocket.OPEN) return
    const url = this.resolveWsUrl()
    if (!url) return
    this.dropSocket()
    this.manualClosed = false
    this.socketToken = getAuthToken()
    try {
      this.ws = new WebSocket(url)
    } catch {
      this.scheduleReconnect()
      return
    }
    this.listenTo(this.ws)
    this.startHeartbeat(true)
  }

  /** Closes for good: no reconnection, no rooms. A later call may connect again. */
  disconnect(): void {
    this.pause()
    this.subscribedRooms.clear()
  }

  /** Closes without forgetting the rooms. Tells whether there was anything to close. */
  pause(): boolean {
    const wasWanted = this.ws !== null || this.reconnectTimer !== null
    this.manualClosed = true
    isRealtimeBlocked.set(false)
    if (this.reconnectTimer !== null) clearTimeout(this.reconnectTimer)
    this.reconnectTimer = null
    this.dropSocket()
    return wasWanted
  }

  /** The line is dead, but the socket would take minutes to notice. */
  giveUpSocket(): void {
    if (!this.ws) return
    this.dropSocket()
    this.scheduleReconnect()
  }

  /** The network is back: whoever waits for the next attempt need not. */
  retryNow(): void {
    if (this.reconnectTimer === null) return
    clearTimeout(this.reconnectTimer)
    this.reconnectTimer = null
    this.connect()
  }

  /** After a change of the stored token: nobody keeps listening under somebody else's sign-in. */
  followToken(): void {
    const isStale = this.ws !== null && this.socketToken !== getAuthToken()
    if (isStale) this.dropSocket()
    if (isStale || this.subscribedRooms.size > 0) this.connect()
  }

  isOpen(): boolean {
    return this.ws !== null && this.ws.readyState === WebSocket.OPEN
  }

  /** This page's name at the server while the socket is open. */
  getConnectionId(): string | null {
    return this.connectionId
  }

  getSelfUserId(): string | null {
    return this.selfUserId ?? ignoringFailure(() => localStorage.getItem(selfIdKey)) ?? null
  }

  subscribe(room: string): void {
    if (this.subscribedRooms.has(room)) return
    this.subscribedRooms.add(room)
    if (!this.sendRaw({ type: 'subscribe', room })) this.connect()
  }

  unsubscribe(room: string): void {
    if (this.subscribedRooms.delete(room)) this.sendRaw({ type: 'unsubscribe', room })
  }

  /** Tells which note this page shows; `null`: none. */
  setPresence(noteId: string | null, editing = false): void {
    this.lastPresence = { noteId, editing }
    if (!this.sendRaw({ type: 'presence', noteId, editing })) this.connect()
  }

  setEditing(noteId: string, editing: boolean): void {
    this.lastPresence = { ...this.lastPresence, editing }
    this.sendRaw({ type: 'editing', noteId, editing })
  }

  sendCursor(noteId: string, cursor: unknown): void {
    this.sendRaw({ type: 'cursor', noteId, cursor })
  }

  /** Tells whether it was sent; if not, a connection is on its way. */
  yJoin(noteId: string): boolean {
    const isSent = this.sendRaw({ type: 'y:join', noteId })
    if (!isSent) this.connect()
    return isSent
  }

  yLeave(noteId: string): void {
    this.sendRaw({ type: 'y:leave', noteId })
  }

  yUpdate(noteId: string, update: Uint8Array, operationId: string): boolean {
    return this.isOpen() && this.sendRaw({ type: 'y:update', noteId, operationId, update: bytesToBase64(update) })
  }

  yAwareness(noteId: string, update: Uint8Array): void {
    if (this.isOpen()) this.sendRaw({ type: 'y:awareness', noteId, update: bytesToBase64(update) })
  }

  ySyncStep1(noteId: string, stateVector: Uint8Array): void {
    if (this.isOpen()) this.sendRaw({ type: 'y:sync-step1', noteId, stateVector: bytesToBase64(stateVector) })
  }

  /** Gives the function that removes the listener again. */
  on<T extends RealtimeMessageType>(type: T, listener: RealtimeListener<T>): () => void {
    const listeners = this.listeners.get(type) ?? new Set()
    this.listeners.set(type, listeners.add(listener))
    return () => this.off(type, listener)
  }

  off<T extends RealtimeMessageType>(type: T, listener: RealtimeListener<T>): void {
    const listeners = this.listeners.get(type)
    listeners?.delete(listener)
    if (listeners?.size === 0) this.listeners.delete(type)
  }

  /** Calls this page's own listeners; nothing is sent. */
  emit<T extends RealtimeMessageType>(type: T, message: RealtimeMessages[T]): void {
    for (const listener of [...(this.listeners.get(type) ?? [])]) {
      try {
        ;(listener as RealtimeListener<T>)(message)
      } catch (error) {
        console.error('[realtime] listener error:', error)
      }
    }
  }

  private sendRaw(message: { type: string; [field: string]: unknown }): boolean {
    if (!this.isOpen()) return false
    try {
      this.ws?.send(JSON.stringify(message))
      return true
    } catch {
      return false
    }
  }

  /** A replaced socket may still have events to tell; they must not touch its successor. */
  private listenTo(socket: WebSocket): void {
    const whileCurrent =
      <T>(handle: (event: T) => void) =>
      (event: T) => {
        if (this.ws === socket) handle(event)
      }
    socket.onopen = whileCurrent(() => this.handleOpen())
    socket.onmessage = whileCurrent((event: MessageEvent) => this.handleMessage(event.data))
    socket.onclose = whileCurrent(() => {
      this.dropSocket()
      this.scheduleReconnect()
    })
  }

  private dropSocket(): void {
    const socket = this.ws
    if (!socket) return
    this.ws = null
    this.connectionId = null
    this.stopHeartbeat()
    ignoringFailure(() => socket.close())
    this.emit('close', {})
  }

  private handleOpen(): void {
    this.reconnectAttempts = 0
    this.vainAttempts = 0
    isRealtimeBlocked.set(false)
    for (const room of this.subscribedRooms) this.sendRaw({ type: 'subscribe', room })
    if (this.lastPresence.noteId) this.sendRaw({ type: 'presence', ...this.lastPresence })
    this.startHeartbeat(false)
    this.emit('open', {})
  }

  private handleMessage(data: unknown): void {
    this.isSilent = false
    const message = parseMessage(data)
    if (!message) return
    if (message.type === 'force-logout') {
      this.endSession(message)
      return
    }
    if (message.type === 'connected') this.greet(message)
    this.emit(message.type as RealtimeMessageType, message as never)
  }

  private greet({ connectionId, userId, username }: RealtimeMessages['connected']): void {
    if (typeof connectionId !== 'string') return
    this.connectionId = connectionId
    if (typeof userId !== 'string' || !userId) return
    this.selfUserId = userId
    ignoringFailure(() => {
      localStorage.setItem(selfIdKey, userId)
      if (typeof username === 'string' && username) localStorage.setItem(selfNameKey, username)
    })
  }

  /** The server ended this sign-in: forget it here, tell the other tabs, and start over. */
  private endSession(message: RealtimeMessages['force-logout']): void {
    if (this.socketToken !== getAuthToken()) {
      // Another tab has signed in anew since. That session stands, and gets a socket of its own.
      this.followToken()
      return
    }
    this.emit('force-logout', message)
    this.pause()
    ignoringFailure(() => {
      localStorage.removeItem(tokenKey)
      recordSessionEnd(true)
      pingOtherTabs('sorna-logout-broadcast', 'force-logout')
    })
    // The session that the phone keeps behind its lock is the same.
    apiServices()
      .disableQuickLogin?.()
      .catch(() => {})
    setTimeout(() => location.reload(), reloadDelay)
  }

  /** While the server is away, nothing stands between it and the page: the socket comes back with it. */
  private async countVainAttempt(attempt: number): Promise<void> {
    const isServerThere = await fetch(`${getBaseUrl()}/health`, { method: 'HEAD', cache: 'no-store' }).then(
      ({ ok }) => ok,
      () => false,
    )
    if (attempt !== this.reconnectAttempts || this.manualClosed) return
    this.vainAttempts = isServerThere ? this.vainAttempts + 1 : 0
    isRealtimeBlocked.set(this.vainAttempts >= minVainAttempts)
  }

  private scheduleReconnect(): void {
    if (this.reconnectTimer !== null || this.manualClosed) return
    this.reconnectAttempts += 1
    void this.countVainAttempt(this.reconnectAttempts)
    const delay = Math.min(maxReconnectDelay, baseReconnectDelay * 2 ** Math.min(this.reconnectAttempts, 5))
    this.reconnectTimer = setTimeout(() => {
      this.reconnectTimer = null
      this.connect()
    }, delay)
  }

  /** A server that takes a socket in, and says nothing, would keep it opening for minutes. */
  private startHeartbeat(isOpening: boolean): void {
    this.stopHeartbeat()
    this.isSilent = isOpening
    this.heartbeatTimer = setInterval(
      () => {
        if (this.isSilent) {
          this.giveUpSocket()
          return
        }
        this.isSilent = true
        this.sendRaw({ type: 'ping' })
      },
      isOpening ? openingTimeout : heartbeatEvery,
    )
  }

  private stopHeartbeat(): void {
    if (this.heartbeatTimer !== null) clearInterval(this.heartbeatTimer)
    this.heartbeatTimer = null
  }
}

/** Slice by slice: one call with all bytes of a large update would overflow the argument list. */
export function bytesToBase64(bytes: Uint8Array): string {
  let text = ''
  for (let start = 0; start < bytes.length; start += base64Slice) {
    text += String.fromCharCode(...bytes.subarray(start, start + base64Slice))
  }
  return btoa(text)
}

/** The fields that the client itself reads; listeners know those of their own type. */
type ServerMessage = { type: string } & RealtimeMessages['connected'] & RealtimeMessages['force-logout']

function parseMessage(data: unknown): ServerMessage | null {
  if (typeof data !== 'string') return null
  const message: unknown = ignoringFailure(() => JSON.parse(data))
  return message && typeof message === 'object' ? (message as ServerMessage) : null
}

function ignoringFailure<T>(attempt: () => T): T | undefined {
  try {
    return attempt()
  } catch {
    return undefined
  }
}

export function base64ToBytes(text: string): Uint8Array {
  return Uint8Array.from(atob(text), (character) => character.charCodeAt(0))
}

export const realtimeClient = new RealtimeClient()

/** Publishes the connection's name for requests, and lets the socket follow the page's life and its sign-in. */
export function installRealtimeClient(): void {
  window.addEventListener('beforeunload', () => {
    // People can still decide to stay. Then the timer runs, and the connection comes back.
    if (realtimeClient.pause()) setTimeout(() => realtimeClient.connect(), stillHereDelay)
  })
  window.addEventListener('offline', () => realtimeClient.giveUpSocket())
  window.addEventListener('online', () => realtimeClient.retryNow())
  on('sorna:token-changed', () => realtimeClient.followToken())
  window.__sornaGetConnectionId = () => realtimeClient.getConnectionId()
}
