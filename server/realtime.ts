import { randomUUID } from 'node:crypto'
import type { FastifyInstance } from 'fastify'
import type { WebSocket } from 'ws'
import type { PresenceUser, RealtimeMessages } from '@/api/realtime'
import type { Access, Thing } from './access'
import type { Auth, SignedInUser } from './auth'
import { createDocumentFrames } from './notes/documentFrames'
import type { NoteDocuments } from './notes/documents'
import { linkLabel } from './notes/links'

const heartbeat = 30_000
const mostRooms = 200

interface Connection {
  id: string
  user: { id: string; username: string }
  token: string
  socket: WebSocket
  rooms: Set<string>
  presence: { noteId: string | null; editing: boolean }
  answered: boolean
  /** What plain text calls a link without words of its own. */
  linkLabel?: string
  send<T extends keyof RealtimeMessages>(type: T, message: RealtimeMessages[T]): void
}

/** Who made a change: the signed-in user of the request. */
type Actor = Pick<SignedInUser, 'id' | 'connectionId'>
type Placed = Thing & { id: string }
type NoteChange = Omit<RealtimeMessages['note:updated'], 'noteId' | 'actorConnectionId' | 'actorUserId'>
type ListedNote = RealtimeMessages['note:list-updated']['note']

export type Realtime = ReturnType<typeof createRealtime>

/**
 * The open pages. Routes tell of a change after its transaction; it reaches every page whose user may read the thing,
 * the writer's own included, which knows itself by `actorConnectionId`.
 */
export function createRealtime(auth: Auth, access: Access, documents: NoteDocuments) {
  const connections = new Map<string, Connection>()
  const receiveDocumentFrame = createDocumentFrames(documents)

  function sendTo<T extends keyof RealtimeMessages>(
    chosen: Iterable<Pick<Connection, 'socket'>>,
    type: T,
    message: RealtimeMessages[T],
  ) {
    const text = JSON.stringify({ type, ...message })
    for (const { socket } of chosen) if (socket.readyState === socket.OPEN) socket.send(text)
  }

  function* readersOf(thing: Thing) {
    const mayRead = access.readersOf(thing)
    for (const connection of connections.values()) if (mayRead(connection.user.id)) yield connection
  }

  /** To everybody who may read the thing. */
  function publish<T extends keyof RealtimeMessages>(thing: Thing, type: T, message: RealtimeMessages[T]) {
    sendTo(readersOf(thing), type, message)
  }

  /** A page may only name its own connection: another one would take the change for its own and miss it. */
  function actorFields(actor: Actor) {
    const own = connections.get(actor.connectionId ?? '')?.user.id === actor.id
    return { actorConnectionId: own ? actor.connectionId : null, actorUserId: actor.id }
  }

  const changes = {
    /** Title, text or format of a note were saved. */
    publishNoteUpdated(note: Placed & NoteChange, actor: Actor) {
      const { id, title, contentText, version, updatedAt } = note
      publish(note, 'note:updated', { noteId: id, title, contentText, version, updatedAt, ...actorFields(actor) })
    },
    /** Anything that a list row shows has changed, or the note is new. */
    publishListUpdated({ node, ...note }: Thing & ListedNote, actor: Actor) {
      publish({ ...note, node }, 'note:list-updated', { note, ...actorFields(actor) })
    },
    /** An icon is each reader's own, so nobody else hears of it. */
    publishNoteIcon(noteId: string, icon: string | null, actor: Actor) {
      const pages = [...connections.values()].filter(({ user }) => user.id === actor.id)
      sendTo(pages, 'note:list-updated', { note: { id: noteId, icon }, ...actorFields(actor) })
    },
    /** `trashed`: it can still be restored. */
    publishNoteDeleted(note: Placed, actor: Actor, trashed: boolean) {
      publish(note, 'note:deleted', { noteId: note.id, id: note.id, trashed, ...actorFields(actor) })
    },
    publishNotesDeleted(space: Thing, noteIds: string[], actor: Actor) {
      if (noteIds.length > 0) publish(space, 'notes:deleted', { noteIds, ...actorFields(actor) })
    },
    /** Tasks are new, different or gone: lists that show them ask for these. */
    publishTasks(space: Thing, taskIds: string[], { id, connectionId = null }: Pick<Actor, 'id'> & Partial<Actor>) {
      const { workspaceId } = space
      publish(space, 'tasks:changed', { workspaceId, taskIds, ...actorFields({ id, connectionId }) })
    },
    /** Folders changed, or many notes at once: lists and trees load again. */
    publishNotesImported(thing: Thing, reason?: string) {
      publish(thing, 'notes:imported', { reason })
    },
    /** Also to those who saw the node only where it was. `treeParent` names that place. */
    publishMoved(moved: Thing & { treeParent: Thing['node'] }) {
      const pages = new Set([...readersOf(moved), ...readersOf({ ...moved, node: moved.treeParent })])
      sendTo(pages, 'notes:imported', { reason: 'tree-changed' })
    },
    /** Somebody was given a right, or lost one: what they see loads again. */
    publishRightsChanged(userId: string) {
      const pages = [...connections.values()].filter(({ user }) => user.id === userId)
      sendTo(pages, 'notes:imported', { reason: 'rights-changed' })
    },
    /** To members, to administrators, and to `removed`, who no longer are any. */
    publishWorkspaceUpdated(workspaceId: string, removed: readonly string[] = []) {
      const told = new Set([...access.membersOf(workspaceId), ...removed])
      const pages = [...connections.values()].filter(
        ({ user }) => told.has(user.id) || auth.userRow(user.id)?.role === 'admin',
      )
      sendTo(pages, 'workspace:updated', { workspaceId })
    },
  }

  /** Closes the sockets of sessions that are over. To be called after ending any. */
  function dropEndedSessions() {
    for (const connection of connections.values()) {
      if (auth.findByToken(connection.token)) continue
      connection.send('force-logout', {})
      connection.socket.close(4401, 'session ended')
      leave(connection)
    }
  }

  function leave(connection: Connection) {
    if (!connections.delete(connection.id)) return
    documents.leave(connection)
    if (connection.presence.noteId) sharePresence(connection.presence.noteId)
  }

  function present(noteId: string, note: Thing): PresenceUser[] {
    return [...readersOf(note)]
      .filter(({ presence }) => presence.noteId === noteId)
      .map(({ id, user, presence }) => ({
        userId: user.id,
        username: user.username,
        connectionId: id,
        editing: presence.editing,
      }))
  }

  /** Rooms are only wishes: the right to read is asked whenever something is told. */
  function inRoom(noteId: string, note: Thing): Connection[] {
    return [...readersOf(note)].filter(
      ({ rooms, presence }) => rooms.has(`note:${noteId}`) || presence.noteId === noteId,
    )
  }

  function sharePresence(noteId: string) {
    const note = access.noteThing(noteId)
    if (note) sendTo(inRoom(noteId, note), 'presence', { noteId, users: present(noteId, note) })
  }

  const received: Record<string, (connection: Connection, message: Record<string, unknown>) => void> = {
    subscribe(connection, { room }) {
      if (typeof room !== 'string' || room.length > 200 || connection.rooms.size >= mostRooms) return
      connection.rooms.add(room)
      const noteId = room.startsWith('note:') ? room.slice(5) : ''
      const note = access.noteThing(noteId)
      if (note && access.may(connection.user, 'read', note)) {
        connection.send('presence', { noteId, users: present(noteId, note) })
      }
    },
    unsubscribe(connection, { room }) {
      connection.rooms.delete(String(room))
    },
    presence(connection, { noteId, editing }) {
      const before = connection.presence.noteId
      connection.presence = { noteId: typeof noteId === 'string' ? noteId : null, editing: editing === true }
      if (before && before !== connection.presence.noteId) sharePresence(before)
      if (connection.presence.noteId) sharePresence(connection.presence.noteId)
    },
    editing(connection, { noteId, editing }) {
      const { presence } = connection
      if (presence.noteId === null || presence.noteId !== noteId || presence.editing === (editing === true)) return
      presence.editing = editing === true
      sharePresence(presence.noteId)
    },
    cursor(connection, { noteId, cursor }) {
      const note = typeof noteId === 'string' ? access.noteThing(noteId) : undefined
      if (typeof noteId !== 'string' || !note || !access.may(connection.user, 'read', note)) return
      const { id: connectionId, user } = connection
      const message = { noteId, cursorUpdate: true, connectionId, userId: user.id, username: user.username, cursor }
      const others = inRoom(noteId, note).filter((other) => other !== connection)
      sendTo(others, 'presence', message)
    },
  }

  function receive(connection: Connection, text: string) {
    // A socket that closes still delivers what comes until the other side agrees, also when its session is over.
    if (!connections.has(connection.id)) return
    let message: unknown
    try {
      message = JSON.parse(text)
    } catch {
      return // not one of ours
    }
    if (typeof message !== 'object' || message === null || !('type' in message)) return
    const { type, ...fields } = message as Record<string, unknown>
    if (typeof type !== 'string' || receiveDocumentFrame(connection, type, fields)) return
    if (Object.hasOwn(received, type)) received[type]?.(connection, fields)
  }

  function accept(socket: WebSocket, token: string, linkLabel?: string) {
    const user = auth.findByToken(token)
    if (!user) {
      socket.close(4401, 'session ended')
      return
    }
    const connection: Connection = {
      id: randomUUID(),
      user: { id: user.id, username: user.username },
      token,
      socket,
      rooms: new Set(),
      presence: { noteId: null, editing: false },
      answered: true,
      linkLabel,
      send: (type, message) => sendTo([{ socket }], type, message),
    }
    connections.set(connection.id, connection)
    socket.on('message', (data) => guarded(() => receive(connection, data.toString())))
    socket.on('pong', () => {
      connection.answered = true
    })
    socket.on('error', () => socket.terminate())
    socket.on('close', () => guarded(() => leave(connection)))
    connection.send('connected', { connectionId: connection.id, userId: user.id, username: user.username })
  }

  /** A page that lost its network never says goodbye. */
  function checkConnections() {
    for (const connection of connections.values()) {
      if (!connection.answered) connection.socket.terminate()
      connection.answered = false
      connection.socket.ping()
    }
    dropEndedSessions()
  }

  function install(app: FastifyInstance) {
    app.get<{ Querystring: { token?: string } }>('/ws', { websocket: true }, (socket, request) => {
      accept(socket, request.query.token ?? '', linkLabel(request))
    })
    const timer = setInterval(() => guarded(checkConnections), heartbeat)
    app.addHook('preClose', async () => {
      clearInterval(timer)
      const open = [...connections.values()]
      connections.clear()
      for (const { socket } of open) socket.terminate()
    })
  }

  return { ...changes, dropEndedSessions, install, countOpen: () => connections.size }
}

/** Nobody waits for these, and an error that nobody catches would end the server. */
function guarded(work: () => void) {
  try {
    work()
  } catch (error) {
    console.error('Realtime:', error)
  }
}
