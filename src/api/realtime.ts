import { on } from '@/lib/events'
import { createObservableValue } from '@/lib/observableValue'
import type { Note } from './records'
import { getBaseUrl, getServerUrl } from './serverAddress'
import { apiServices } from './services'
import { getAuthToken, pingOtherTabs, recordSessionEnd, tokenKey } from './session'

export interface PresenceUser {
  userId: string
  username: string
  connectionId: string
  editing: boolean
}

/** The author of a change. A page recognizes its own changes by the connection id. */
interface Actor {
  actorConnectionId?: string | null
  actorUserId?: string
}

export type NoteListPatch = Pick<Note, 'id'> & Partial<Omit<Note, 'id' | 'content'>> & { icon?: string | null }

/** A message of collaborative editing. Binary data is encoded as base64. */
export interface YjsSyncMessage {
  noteId: string
  /** "y:sync": the whole document as one update. */
  state?: string
  update?: string
  operationId?: string
  persistedAt?: string
}

/**
 * Why the server refuses updates to a shared note. Temporary, join again: 'restoring', 'incomplete', 'server_error'.
 * Permanent: the note doesn't exist for this user, the user can't write, the note isn't Markdown any more, the document
 * has another history (a backup was restored), the update exceeds 1 MiB or is invalid.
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

/** Messages by type. All but 'open' and 'close' come from the server. */
export interface RealtimeMessages {
  open: Record<string, never>
  close: Record<string, never>
  connected: { connectionId?: string; userId?: string; username?: string }
  'force-logout': { reason?: string }
  /** `cursorUpdate`: only a cursor has moved. */
  presence: { noteId: string; users?: PresenceUser[]; cursorUpdate?: boolean }
  'note:updated': Actor & { noteId: string } & Partial<Pick<Note, 'version' | 'updatedAt' | 'title' | 'contentText'>>
  'note:deleted': Actor & { noteId?: string; id?: string; trashed?: boolean }
  'notes:deleted': Actor & { noteIds: string[] }
  'note:list-updated': Actor & { note: NoteListPatch }
  'tasks:changed': Actor & { workspaceId: string | null; taskIds: string[] }
  'mindmap:updated': Actor & { mindMapId: string; version: number }
  /** Mind maps or their folders were created, deleted, renamed or moved. */
  'mindmaps:changed': Actor & { workspaceId: string | null }
  'moments:changed': Actor & { workspaceId: string | null }
  /** Also when notes get or lose a tag. */
  'tags:changed': Actor & { workspaceId: string | null }
  /** Includes check-ins. */
  'habits:changed': Actor & { workspaceId: string | null }
  /** Day plans and working hours of this user, changed on another device. */
  'plans:changed': Actor & { workspaceId: string | null }
  'reminders:changed': Actor & { workspaceId: string | null; taskIds: string[] }
  'taskDependencies:changed': Actor & { workspaceId: string | null }
  'taskProjects:changed': Actor & { workspaceId: string | null }
  /** Includes saved views and the assignment of labels to tasks. */
  'taskLabels:changed': Actor & { workspaceId: string | null }
  /** `closedFolderId`: a tree node that has a new password. */
  'notes:imported': Actor & { reason?: string; source?: string; closedFolderId?: string | null }
  'workspace:updated': { workspaceId?: string; workspace?: { id?: string } }
  'y:sync': YjsSyncMessage
  'y:sync-step2': YjsSyncMessage
  'y:update': YjsSyncMessage
  'y:ack': YjsSyncMessage
  'y:awareness': YjsSyncMessage
  pong: Record<string, never>
  error: Partial<YjsSyncMessage> & { code?: YjsRefusal; message?: string }
}

export type RealtimeMessageType = keyof RealtimeMessages

/** Lists whose changes are announced to other users, or to the user's other devices (plans and reminders). */
export type FollowedList =
  | ('habits' | 'mindmaps' | 'moments' | 'plans' | 'reminders' | 'tags')
  | ('tasks' | 'taskDependencies' | 'taskLabels' | 'taskProjects')
type RealtimeListener<T extends RealtimeMessageType> = (message: RealtimeMessages[T]) => void

const selfIdKey = 'sorna-self-userid'
const selfNameKey = 'sorna-self-username'
const baseReconnectDelay = 1000
const maxReconnectDelay = 30_000
/** Milliseconds between pings. A socket without any message from one ping to the next counts as dead. */
const heartbeatInterval = 25_000
const openingTimeout = 10_000
const reloadDelay = 300
/** Failed attempts, while the server is reachable, after which a proxy is assumed to block WebSockets. */
const minBlockedAttempts = 3
const cancelledLeaveDelay = 1000
const base64SliceLength = 32_768

/** The server is reachable, but not by WebSocket: changes by others don't appear by themselves. */
export const isRealtimeBlocked = createObservableValue(false)

/** The page's only WebSocket to the server. It restores subscriptions and presence after each reconnect. */
export class RealtimeClient {
  private ws: WebSocket | null = null
  private socketToken: string | null = null
  private readonly listeners = new Map<string, Set<(message: never) => void>>()
  private readonly subscribedRooms = new Set<string>()
  private connectionId: string | null = null
  private selfUserId: string | null = null
  private reconnectTimer: ReturnType<typeof setTimeout> | null = null
  private heartbeatTimer: ReturnType<typeof setInterval> | null = null
  /** No message has arrived since the last ping, or since the socket began to open. */
  private isSilent = false
  private reconnectAttempts = 0
  /** Failed attempts while the server was reachable. */
  private blockedAttempts = 0
  private manualClosed = false
  private lastPresence: { noteId: string | null; editing: boolean } = { noteId: null, editing: false }

  /** null while nobody is signed in. */
  resolveWsUrl(): string | null {
    const token = getAuthToken()
    if (!token) return null
    const root = (getServerUrl() || location.origin).replace(/^http/, 'ws')
    return `${root}/ws?token=${encodeURIComponent(token)}`
  }

  /** Does nothing if a socket is open or opening, or if nobody is signed in. */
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

  /** Closes the socket and drops all subscriptions. `connect` can open it again. */
  disconnect(): void {
    this.pause()
    this.subscribedRooms.clear()
  }

  /** Closes the socket but keeps the subscriptions. Returns false if it was closed already. */
  pause(): boolean {
    const wasActive = this.ws !== null || this.reconnectTimer !== null
    this.manualClosed = true
    isRealtimeBlocked.set(false)
    if (this.reconnectTimer !== null) clearTimeout(this.reconnectTimer)
    this.reconnectTimer = null
    this.dropSocket()
    return wasActive
  }

  /** Replaces a dead socket, which would otherwise notice only after minutes. */
  giveUpSocket(): void {
    if (!this.ws) return
    this.dropSocket()
    this.scheduleReconnect()
  }

  retryNow(): void {
    if (this.reconnectTimer === null) return
    clearTimeout(this.reconnectTimer)
    this.reconnectTimer = null
    this.connect()
  }

  /** Reconnects after a change of the stored token, so that the socket belongs to the current user. */
  followToken(): void {
    const isStale = this.ws !== null && this.socketToken !== getAuthToken()
    if (isStale) this.dropSocket()
    if (isStale || this.subscribedRooms.size > 0) this.connect()
  }

  isOpen(): boolean {
    return this.ws !== null && this.ws.readyState === WebSocket.OPEN
  }

  /** The server's id of this connection. null while the socket is closed. */
  getConnectionId(): string | null {
    return this.connectionId
  }

  getSelfUserId(): string | null {
    return this.selfUserId ?? ignoreFailure(() => localStorage.getItem(selfIdKey)) ?? null
  }

  subscribe(room: string): void {
    if (this.subscribedRooms.has(room)) return
    this.subscribedRooms.add(room)
    if (!this.sendRaw({ type: 'subscribe', room })) this.connect()
  }

  unsubscribe(room: string): void {
    if (this.subscribedRooms.delete(room)) this.sendRaw({ type: 'unsubscribe', room })
  }

  /** Sets the note that this page shows. null: none. */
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

  /** Returns false if the socket is closed. It then begins to connect. */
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

  /** Calls the listeners of this page. Sends nothing. */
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

  /** Ignores events of a socket that has been replaced. */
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
    ignoreFailure(() => socket.close())
    this.emit('close', {})
  }

  private handleOpen(): void {
    this.reconnectAttempts = 0
    this.blockedAttempts = 0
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
    if (message.type === 'connected') this.storeIdentity(message)
    if (message.type === 'note:list-updated') keepUnsentTitle(message.note)
    this.emit(message.type as RealtimeMessageType, message as never)
  }

  private storeIdentity({ connectionId, userId, username }: RealtimeMessages['connected']): void {
    if (typeof connectionId !== 'string') return
    this.connectionId = connectionId
    if (typeof userId !== 'string' || !userId) return
    this.selfUserId = userId
    ignoreFailure(() => {
      localStorage.setItem(selfIdKey, userId)
      if (typeof username === 'string' && username) localStorage.setItem(selfNameKey, username)
    })
  }

  /** Signs out in all tabs, since the server has ended the session, and reloads the page. */
  private endSession(message: RealtimeMessages['force-logout']): void {
    if (this.socketToken !== getAuthToken()) {
      // Another tab has signed in again. Its session is valid and gets a new socket.
      this.followToken()
      return
    }
    this.emit('force-logout', message)
    this.pause()
    ignoreFailure(() => {
      localStorage.removeItem(tokenKey)
      recordSessionEnd(true)
      pingOtherTabs('sorna-logout-broadcast', 'force-logout')
    })
    // Quick login on phones uses the same session.
    apiServices()
      .disableQuickLogin?.()
      .catch(() => {})
    setTimeout(() => location.reload(), reloadDelay)
  }

  /**
   * Counts a failed attempt if the server is reachable by HTTP. Otherwise the server is offline, and nothing blocks
   * WebSockets.
   */
  private async countBlockedAttempt(attempt: number): Promise<void> {
    const signal = AbortSignal.timeout(openingTimeout)
    const isServerReachable = await fetch(`${getBaseUrl()}/health`, { method: 'HEAD', cache: 'no-store', signal }).then(
      ({ ok }) => ok,
      () => false,
    )
    if (attempt !== this.reconnectAttempts || this.manualClosed) return
    this.blockedAttempts = isServerReachable ? this.blockedAttempts + 1 : 0
    isRealtimeBlocked.set(this.blockedAttempts >= minBlockedAttempts)
  }

  private scheduleReconnect(): void {
    if (this.reconnectTimer !== null || this.manualClosed) return
    this.reconnectAttempts += 1
    void this.countBlockedAttempt(this.reconnectAttempts)
    const delay = Math.min(maxReconnectDelay, baseReconnectDelay * 2 ** Math.min(this.reconnectAttempts, 5))
    this.reconnectTimer = setTimeout(() => {
      this.reconnectTimer = null
      this.connect()
    }, delay)
  }

  /** Also limits the opening: a server may accept the connection and then never respond. */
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
      isOpening ? openingTimeout : heartbeatInterval,
    )
  }

  private stopHeartbeat(): void {
    if (this.heartbeatTimer !== null) clearInterval(this.heartbeatTimer)
    this.heartbeatTimer = null
  }
}

/** Converts in slices: `fromCharCode` can't take all bytes of a large update as arguments. */
export function bytesToBase64(bytes: Uint8Array): string {
  let text = ''
  for (let start = 0; start < bytes.length; start += base64SliceLength) {
    text += String.fromCharCode(...bytes.subarray(start, start + base64SliceLength))
  }
  return btoa(text)
}

/** The fields that the client reads itself. */
type ServerMessage = { type: string } & RealtimeMessages['connected'] &
  RealtimeMessages['force-logout'] &
  RealtimeMessages['note:list-updated']

/** The server may report an earlier save of the note while its new title is still being sent. */
function keepUnsentTitle(note: NoteListPatch): void {
  const { id, title, version = 0 } = note
  if (title !== undefined) note.title = apiServices().mergeTitleWithUnsent?.({ id, title, version }, title) ?? title
}

function parseMessage(data: unknown): ServerMessage | null {
  if (typeof data !== 'string') return null
  const message: unknown = ignoreFailure(() => JSON.parse(data))
  return message && typeof message === 'object' ? (message as ServerMessage) : null
}

function ignoreFailure<T>(attempt: () => T): T | undefined {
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

/** Connects the client to the page: the connection id of requests, network changes, sign-in and the end of the page. */
export function installRealtimeClient(): void {
  window.addEventListener('beforeunload', () => {
    // If the user cancels leaving the page, the timer runs and reconnects.
    if (realtimeClient.pause()) setTimeout(() => realtimeClient.connect(), cancelledLeaveDelay)
  })
  window.addEventListener('offline', () => realtimeClient.giveUpSocket())
  window.addEventListener('online', () => realtimeClient.retryNow())
  on('sorna:token-changed', () => realtimeClient.followToken())
  window.__sornaGetConnectionId = () => realtimeClient.getConnectionId()
}
