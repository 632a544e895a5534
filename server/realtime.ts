import { randomUUID } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import type { FastifyInstance, FastifyRequest } from 'fastify'
import type { WebSocket } from 'ws'
import type { FollowedList, PresenceUser, RealtimeMessages } from '@/api/realtime'
import { HttpError } from './httpError'
import { createDocumentMessageHandler } from './notes/documentMessages'
import type { NoteDocuments } from './notes/documents'
import { linkLabel } from './notes/links'
import { isSameSpace, noteKey } from './notes/tree'
import { parseJson } from './requests/json'
import type { Auth } from './rights/auth'
import type { Scheduler } from './scheduling/scheduler'
import type { Access, NodeKey, Resource, SignedInUser, Space } from './types'

interface Connection {
  id: string
  user: { id: string; username: string }
  token: string
  socket: WebSocket
  rooms: Set<string>
  presence: { noteId: string | null; editing: boolean }
  hasSentPong: boolean
  /** In plain text, the title of links without one, in the user's language. */
  linkLabel?: string
  send<T extends keyof RealtimeMessages>(type: T, message: RealtimeMessages[T]): void
}

type Listener = Pick<Connection, 'user' | 'socket'>
/** The author of a change, with the realtime connection of their page. */
type Actor = Pick<SignedInUser, 'id' | 'connectionId'>
type ResourceWithId = Resource & { id: string }
type NoteChange = Omit<RealtimeMessages['note:updated'], 'noteId' | 'actorConnectionId' | 'actorUserId'>
interface WithToken {
  Querystring: { token?: string }
}

type ListedNote = RealtimeMessages['note:list-updated']['note']

export type Realtime = ReturnType<typeof createRealtime>

const pingInterval = 30_000
const maxRooms = 200
const maxRoomLength = 200
const maxConnections = 50
/** Unread bytes per account, over all its connections. Several times the longest note. */
const maxUnread = 64 * 2 ** 20
const maxCursorText = 16_384
/** Minimum milliseconds between two presence messages about a note. */
const presenceDelay = 200
const refusalDelay = 1000

/**
 * The WebSocket connections of all open pages. Routes publish a change after its transaction. Every page whose user may
 * read the resource receives it, including the author's own, which recognizes itself by `actorConnectionId`.
 */
export function createRealtime(auth: Auth, access: Access, documents: NoteDocuments, scheduler: Scheduler) {
  const connections = new Map<string, Connection>()
  const handleDocumentMessage = createDocumentMessageHandler(documents)
  /** Notes whose presence was just sent, and whether it has changed since. */
  const recentPresence = new Map<string, boolean>()

  const byUser = new Map<string, Set<Connection>>()
  const connectionsOf = (userId: string): ReadonlySet<Connection> => byUser.get(userId) ?? new Set()

  /** Whether the user's pages have stopped reading, so that unsent messages would fill the memory. */
  function hasStoppedReading({ user, socket }: Listener): boolean {
    if (socket.bufferedAmount === 0) return false
    let unread = 0
    for (const other of connectionsOf(user.id)) unread += other.socket.bufferedAmount
    return unread > maxUnread
  }

  function sendTo<T extends keyof RealtimeMessages>(
    listeners: Iterable<Listener>,
    type: T,
    message: RealtimeMessages[T],
  ): void {
    const text = JSON.stringify({ type, ...message })
    for (const listener of listeners) {
      const { socket } = listener
      if (socket.readyState !== socket.OPEN) continue
      if (hasStoppedReading(listener)) socket.terminate()
      else socket.send(text)
    }
  }

  function* readersOf(resource: Resource): Generator<Connection> {
    const mayRead = access.readersOf(resource)
    for (const connection of connections.values()) if (mayRead(connection.user.id)) yield connection
  }

  function publish<T extends keyof RealtimeMessages>(resource: Resource, type: T, message: RealtimeMessages[T]): void {
    sendTo(readersOf(resource), type, message)
  }

  /** Accepts only connections of the author: another user's page would take the change for its own and ignore it. */
  function actorFields(actor: Actor) {
    const isOwn = connections.get(actor.connectionId ?? '')?.user.id === actor.id
    return { actorConnectionId: isOwn ? actor.connectionId : null, actorUserId: actor.id }
  }

  const publishers = {
    publishNoteUpdated(note: ResourceWithId & NoteChange, actor: Actor) {
      const { id, title, contentText, version, updatedAt } = note
      publish(note, 'note:updated', { noteId: id, title, contentText, version, updatedAt, ...actorFields(actor) })
    },
    /** A note is new, or something that note lists show has changed. */
    publishListUpdated({ node, ...note }: Resource & ListedNote, actor: Actor) {
      publish({ ...note, node }, 'note:list-updated', { note, ...actorFields(actor) })
    },
    /** Only to the author, since note icons are personal. */
    publishNoteIcon(noteId: string, icon: string | null, actor: Actor) {
      sendTo(connectionsOf(actor.id), 'note:list-updated', { note: { id: noteId, icon }, ...actorFields(actor) })
    },
    /** `isTrashed`: it can still be restored. */
    publishNoteDeleted(note: ResourceWithId, actor: Actor, isTrashed: boolean) {
      publish(note, 'note:deleted', { noteId: note.id, id: note.id, trashed: isTrashed, ...actorFields(actor) })
    },
    /** Many notes of a space at once. Reads the rights of each user only once. */
    publishNotesTrashed(space: Space, noteIds: readonly string[], actor: Actor) {
      const sent = { trashed: true, ...actorFields(actor) }
      for (const [id, listeners] of byUser) {
        const mayReadSome =
          access.rightsOn({ id }, { ...space, node: null }) ||
          access.sharedSpaces({ id }).some((shared) => isSameSpace(shared, space))
        const rightsOn = mayReadSome && access.rightsInTree({ id }, space)
        for (const noteId of rightsOn ? noteIds.filter((one) => rightsOn(noteKey(one))) : []) {
          sendTo(listeners, 'note:deleted', { noteId, id: noteId, ...sent })
        }
      }
    },
    publishNotesDeleted(space: Resource, noteIds: string[], actor: Actor) {
      if (noteIds.length > 0) publish(space, 'notes:deleted', { noteIds, ...actorFields(actor) })
    },
    /** Tasks were created, changed or deleted. Task lists fetch them again. */
    publishTasks(space: Resource, taskIds: string[], { id, connectionId = null }: Pick<Actor, 'id'> & Partial<Actor>) {
      const { workspaceId } = space
      publish(space, 'tasks:changed', { workspaceId, taskIds, ...actorFields({ id, connectionId }) })
    },
    publishMindMap({ id, version, ...map }: ResourceWithId & { version: number }, actor: Actor) {
      publish(map, 'mindmap:updated', { mindMapId: id, version, ...actorFields(actor) })
    },
    /** Something in a list of the space was created, changed or deleted. Pages load the list again. */
    publishList(name: Exclude<FollowedList, 'tasks' | 'plans' | 'reminders'>, space: Resource, actor: Actor) {
      publish(space, `${name}:changed`, { workspaceId: space.workspaceId, ...actorFields(actor) })
    },
    /** Only to the author, since plans are personal. */
    publishPlans({ workspaceId }: Pick<Space, 'workspaceId'>, actor: Actor) {
      sendTo(connectionsOf(actor.id), 'plans:changed', { workspaceId, ...actorFields(actor) })
    },
    /** Only to the author, since reminders are personal even on shared tasks. */
    publishReminders({ id, workspaceId }: Pick<Space, 'workspaceId'> & { id: string }, actor: Actor) {
      const message = { workspaceId, taskIds: [id], ...actorFields(actor) }
      sendTo(connectionsOf(actor.id), 'reminders:changed', message)
    },
    publishTreeChanged(resource: Resource, reason?: string) {
      publish(resource, 'notes:imported', { reason })
    },
    /** The folder has a new password. Pages close its notes, and ask for the password. */
    publishFolderClosed(folder: Resource, actor: Actor) {
      const message = { reason: 'tree-changed', closedFolderId: folder.node, ...actorFields(actor) }
      publish(folder, 'notes:imported', message)
    },
    /** Users who could read the node only at its old position have lost access to it. `treeParent`: the old parent. */
    publishMoved(moved: Resource & { node: NodeKey; treeParent: Resource['node'] }) {
      const readers = new Set(readersOf(moved))
      const former = [...readersOf({ ...moved, node: moved.treeParent })].filter((page) => !readers.has(page))
      sendTo(readers, 'notes:imported', { reason: 'tree-changed' })
      sendTo(former, 'notes:imported', { reason: 'rights-changed' })
      publishers.publishLocksChanged(moved.node)
    },
    /** The node was moved, or its password has changed. Locked folders are closed to users who joined a publication. */
    publishLocksChanged(node: NodeKey) {
      for (const userId of access.joinedAround(node)) publishers.publishRightsChanged(userId)
    },
    publishRightsChanged(userId: string) {
      sendTo(connectionsOf(userId), 'notes:imported', { reason: 'rights-changed' })
    },
    /** To members, administrators and `removed`, the former members. */
    publishWorkspaceUpdated(workspaceId: string, removed: readonly string[] = []) {
      const members = new Set([...access.membersOf(workspaceId), ...removed])
      const pages = [...connections.values()].filter(
        ({ user }) => members.has(user.id) || auth.userRow(user.id)?.role === 'admin',
      )
      sendTo(pages, 'workspace:updated', { workspaceId })
    },
  }

  /** Closes the connections of expired or revoked sessions. Call after revoking one. */
  function dropEndedSessions(): void {
    for (const connection of connections.values()) {
      if (auth.findByToken(connection.token)) continue
      connection.send('force-logout', {})
      connection.socket.close(4401, 'session ended')
      leave(connection)
    }
  }

  function leave(connection: Connection): void {
    if (!connections.delete(connection.id)) return
    const others = byUser.get(connection.user.id)
    others?.delete(connection)
    if (others?.size === 0) byUser.delete(connection.user.id)
    documents.leave(connection)
    if (connection.presence.noteId) updatePresence(connection.presence.noteId)
  }

  function presentUsers(noteId: string, note: Resource): PresenceUser[] {
    return [...readersOf(note)]
      .filter(({ presence }) => presence.noteId === noteId)
      .map(({ id, user, presence }) => ({
        userId: user.id,
        username: user.username,
        connectionId: id,
        editing: presence.editing,
      }))
  }

  /** Checks the right to read each time, since a page may subscribe to any room. */
  function connectionsInRoom(noteId: string, note: Resource): Connection[] {
    return [...readersOf(note)].filter(
      ({ rooms, presence }) => rooms.has(`note:${noteId}`) || presence.noteId === noteId,
    )
  }

  function sendPresence(noteId: string): void {
    const note = access.noteResource(noteId)
    if (note) sendTo(connectionsInRoom(noteId, note), 'presence', { noteId, users: presentUsers(noteId, note) })
  }

  /** Sends the note's presence at once, and later changes together after `presenceDelay`. */
  function updatePresence(noteId: string): void {
    if (recentPresence.has(noteId)) {
      recentPresence.set(noteId, true)
      return
    }
    recentPresence.set(noteId, false)
    setTimeout(() => {
      const hasChanged = recentPresence.get(noteId)
      recentPresence.delete(noteId)
      if (hasChanged) catchErrors(() => updatePresence(noteId))
    }, presenceDelay).unref()
    sendPresence(noteId)
  }

  const handlers: Record<string, (connection: Connection, message: Record<string, unknown>) => void> = {
    /** Without a reply, pages consider the connection lost. */
    ping: (connection) => connection.send('pong', {}),
    subscribe(connection, { room }) {
      if (typeof room !== 'string' || room.length > maxRoomLength || connection.rooms.size >= maxRooms) return
      connection.rooms.add(room)
      const noteId = room.startsWith('note:') ? room.slice(5) : ''
      const note = access.noteResource(noteId)
      if (note && access.may(connection.user, 'read', note)) {
        connection.send('presence', { noteId, users: presentUsers(noteId, note) })
      }
    },
    unsubscribe(connection, { room }) {
      connection.rooms.delete(String(room))
    },
    presence(connection, { noteId, editing }) {
      const previousNoteId = connection.presence.noteId
      const isValidId = typeof noteId === 'string' && noteId.length <= maxRoomLength
      connection.presence = { noteId: isValidId ? noteId : null, editing: editing === true }
      if (previousNoteId && previousNoteId !== connection.presence.noteId) updatePresence(previousNoteId)
      if (connection.presence.noteId) updatePresence(connection.presence.noteId)
    },
    editing({ presence }, { noteId, editing }) {
      if (presence.noteId === null || presence.noteId !== noteId || presence.editing === (editing === true)) return
      presence.editing = editing === true
      updatePresence(presence.noteId)
    },
    cursor(connection, { noteId, cursor }) {
      const note = typeof noteId === 'string' ? access.noteResource(noteId) : undefined
      if (typeof noteId !== 'string' || !note || !access.may(connection.user, 'read', note)) return
      if ((JSON.stringify(cursor)?.length ?? 0) > maxCursorText) return
      const { id: connectionId, user } = connection
      const message = { noteId, cursorUpdate: true, connectionId, userId: user.id, username: user.username, cursor }
      const others = connectionsInRoom(noteId, note).filter((other) => other !== connection)
      sendTo(others, 'presence', message)
    },
  }

  function receive(connection: Connection, text: string): void {
    // A closing socket delivers messages until the client confirms, even if its session was revoked.
    if (!connections.has(connection.id)) return
    const message = parseJson(text)
    if (typeof message !== 'object' || message === null || !('type' in message)) return
    const { type, ...fields } = message as Record<string, unknown>
    if (typeof type !== 'string' || handleDocumentMessage(connection, type, fields)) return
    if (Object.hasOwn(handlers, type)) handlers[type]?.(connection, fields)
  }

  function accept(socket: WebSocket, token: string, linkLabel?: string): void {
    const user = auth.findByToken(token)
    if (!user) {
      socket.close(4401, 'session ended')
      return
    }
    if (connectionsOf(user.id).size >= maxConnections) {
      socket.close(1013, 'too many connections')
      return
    }
    const listener = { user: { id: user.id, username: user.username }, socket }
    let queuedMessages = 0
    const connection: Connection = {
      id: randomUUID(),
      ...listener,
      token,
      rooms: new Set(),
      presence: { noteId: null, editing: false },
      hasSentPong: true,
      linkLabel,
      send: (type, message) => sendTo([listener], type, message),
    }
    connections.set(connection.id, connection)
    byUser.set(user.id, (byUser.get(user.id) ?? new Set()).add(connection))
    socket.on('message', (data) => {
      queuedMessages += 1
      const hasRun = scheduler.runOrQueue(user.id, () => {
        queuedMessages -= 1
        if (queuedMessages === 0 && socket.isPaused) socket.resume()
        catchErrors(() => receive(connection, data.toString()))
      })
      if (!hasRun) socket.pause()
    })
    socket.on('pong', () => {
      connection.hasSentPong = true
    })
    socket.on('error', () => socket.terminate())
    socket.on('close', () => catchErrors(() => leave(connection)))
    connection.send('connected', { connectionId: connection.id, userId: user.id, username: user.username })
  }

  /** Terminates connections without a pong since the last check: clients that lose their network don't close theirs. */
  function checkConnections(): void {
    for (const connection of connections.values()) {
      if (!connection.hasSentPong) connection.socket.terminate()
      connection.hasSentPong = false
      connection.socket.ping()
    }
    dropEndedSessions()
  }

  function install(app: FastifyInstance): void {
    /** Refuses before the upgrade, so that pages increase their retry delay. Waits first, for clients that don't. */
    async function preValidation({ query }: FastifyRequest<WithToken>): Promise<void> {
      const user = auth.findByToken(query.token ?? '')
      if (!user || connectionsOf(user.id).size < maxConnections) return
      await wait(refusalDelay)
      throw tooManyConnections()
    }
    app.get<WithToken>('/ws', { websocket: true, preValidation }, (socket, request) => {
      accept(socket, request.query.token ?? '', linkLabel(request))
    })
    const timer = setInterval(() => catchErrors(checkConnections), pingInterval)
    app.addHook('preClose', async () => {
      clearInterval(timer)
      recentPresence.clear()
      const open = [...connections.values()]
      connections.clear()
      for (const { socket } of open) socket.terminate()
    })
  }

  return { ...publishers, dropEndedSessions, install, countOpen: () => connections.size }
}

function tooManyConnections(): HttpError {
  return new HttpError(429, 'TOO_MANY_CONNECTIONS', {
    en: 'This account is open in too many windows.',
    zh: '该账号打开的窗口过多',
  })
}

/** For callbacks of timers and sockets, where an uncaught error would end the process. */
function catchErrors(work: () => void): void {
  try {
    work()
  } catch (error) {
    console.error('Realtime:', error)
  }
}
