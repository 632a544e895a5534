import { randomUUID } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import type { FastifyInstance, FastifyRequest } from 'fastify'
import type { WebSocket } from 'ws'
import type { FollowedList, PresenceUser, RealtimeMessages } from '@/api/realtime'
import { createDocumentFrames } from './notes/documentFrames'
import type { NoteDocuments } from './notes/documents'
import { linkLabel } from './notes/links'
import { isSameSpace, noteKey } from './notes/tree'
import { Refusal } from './refusal'
import { parseJson } from './requests/json'
import type { Auth } from './rights/auth'
import type { Scheduler } from './scheduling/scheduler'
import type { Access, Resource, SignedInUser, Space } from './types'

interface Connection {
  id: string
  user: { id: string; username: string }
  token: string
  socket: WebSocket
  rooms: Set<string>
  presence: { noteId: string | null; editing: boolean }
  hasAnswered: boolean
  /** What plain text calls a link without words of its own. */
  linkLabel?: string
  send<T extends keyof RealtimeMessages>(type: T, message: RealtimeMessages[T]): void
}

type Listener = Pick<Connection, 'user' | 'socket'>
/** Who made a change: the signed-in user of the request. */
type Actor = Pick<SignedInUser, 'id' | 'connectionId'>
type Placed = Resource & { id: string }
type NoteChange = Omit<RealtimeMessages['note:updated'], 'noteId' | 'actorConnectionId' | 'actorUserId'>
interface WithToken {
  Querystring: { token?: string }
}

type ListedNote = RealtimeMessages['note:list-updated']['note']

export type Realtime = ReturnType<typeof createRealtime>

const beatEvery = 30_000
const maxRooms = 200
const maxRoomLength = 200
/** Of one account. */
const maxConnections = 50
/** Bytes that wait for one account. The longest note fits in several times. */
const maxUnread = 64 * 2 ** 20
const maxCursorText = 16_384
/** Milliseconds between two tellings of who is in a note. */
const presenceDelay = 200
const refusalDelay = 1000

/**
 * The open pages. Routes tell of a change after its transaction; it reaches every page whose user may read the thing,
 * the writer's own included, which knows itself by `actorConnectionId`.
 */
export function createRealtime(auth: Auth, access: Access, documents: NoteDocuments, turns: Scheduler) {
  const connections = new Map<string, Connection>()
  const receiveDocumentFrame = createDocumentFrames(documents)
  /** Notes whose presence was told a moment ago, and whether it has changed since. */
  const lately = new Map<string, boolean>()

  const byUser = new Map<string, Set<Connection>>()
  const connectionsOf = (userId: string): ReadonlySet<Connection> => byUser.get(userId) ?? new Set()

  /** Whoever never reads would fill the memory. */
  function isDeaf({ user, socket }: Listener): boolean {
    if (socket.bufferedAmount === 0) return false
    let unread = 0
    for (const other of connectionsOf(user.id)) unread += other.socket.bufferedAmount
    return unread > maxUnread
  }

  function sendTo<T extends keyof RealtimeMessages>(
    chosen: Iterable<Listener>,
    type: T,
    message: RealtimeMessages[T],
  ): void {
    const text = JSON.stringify({ type, ...message })
    for (const listener of chosen) {
      const { socket } = listener
      if (socket.readyState !== socket.OPEN) continue
      if (isDeaf(listener)) socket.terminate()
      else socket.send(text)
    }
  }

  function* readersOf(thing: Resource): Generator<Connection> {
    const mayRead = access.readersOf(thing)
    for (const connection of connections.values()) if (mayRead(connection.user.id)) yield connection
  }

  /** To everybody who may read the thing. */
  function publish<T extends keyof RealtimeMessages>(thing: Resource, type: T, message: RealtimeMessages[T]): void {
    sendTo(readersOf(thing), type, message)
  }

  /** A page may only name its own connection: another one would take the change for its own and miss it. */
  function actorFields(actor: Actor) {
    const isOwn = connections.get(actor.connectionId ?? '')?.user.id === actor.id
    return { actorConnectionId: isOwn ? actor.connectionId : null, actorUserId: actor.id }
  }

  const changes = {
    /** Title, text or format of a note were saved. */
    publishNoteUpdated(note: Placed & NoteChange, actor: Actor) {
      const { id, title, contentText, version, updatedAt } = note
      publish(note, 'note:updated', { noteId: id, title, contentText, version, updatedAt, ...actorFields(actor) })
    },
    /** Anything that a list row shows has changed, or the note is new. */
    publishListUpdated({ node, ...note }: Resource & ListedNote, actor: Actor) {
      publish({ ...note, node }, 'note:list-updated', { note, ...actorFields(actor) })
    },
    /** An icon is each reader's own, so nobody else hears of it. */
    publishNoteIcon(noteId: string, icon: string | null, actor: Actor) {
      sendTo(connectionsOf(actor.id), 'note:list-updated', { note: { id: noteId, icon }, ...actorFields(actor) })
    },
    /** `isTrashed`: it can still be restored. */
    publishNoteDeleted(note: Placed, actor: Actor, isTrashed: boolean) {
      publish(note, 'note:deleted', { noteId: note.id, id: note.id, trashed: isTrashed, ...actorFields(actor) })
    },
    /** A whole branch, or whatever else of a space went to the recycle bin at once: each reader's rights are read once. */
    publishNotesTrashed(space: Space, noteIds: readonly string[], actor: Actor) {
      const sent = { trashed: true, ...actorFields(actor) }
      for (const [id, listeners] of byUser) {
        const mayReadSome =
          access.heldOn({ id }, { ...space, node: null }) ||
          access.sharedSpaces({ id }).some((shared) => isSameSpace(shared, space))
        const heldOn = mayReadSome && access.heldInTree({ id }, space)
        for (const noteId of heldOn ? noteIds.filter((one) => heldOn(noteKey(one))) : []) {
          sendTo(listeners, 'note:deleted', { noteId, id: noteId, ...sent })
        }
      }
    },
    publishNotesDeleted(space: Resource, noteIds: string[], actor: Actor) {
      if (noteIds.length > 0) publish(space, 'notes:deleted', { noteIds, ...actorFields(actor) })
    },
    /** Tasks are new, different or gone: lists that show them ask for these. */
    publishTasks(space: Resource, taskIds: string[], { id, connectionId = null }: Pick<Actor, 'id'> & Partial<Actor>) {
      const { workspaceId } = space
      publish(space, 'tasks:changed', { workspaceId, taskIds, ...actorFields({ id, connectionId }) })
    },
    /** The text of a mind map was saved: whoever has it open reads it. */
    publishMindMap({ id, version, ...map }: Placed & { version: number }, actor: Actor) {
      publish(map, 'mindmap:updated', { mindMapId: id, version, ...actorFields(actor) })
    },
    /** Something in a list of the space is new, different or gone: it loads again. */
    publishList(name: Exclude<FollowedList, 'tasks' | 'plans' | 'reminders'>, space: Resource, actor: Actor) {
      publish(space, `${name}:changed`, { workspaceId: space.workspaceId, ...actorFields(actor) })
    },
    /** A plan is its writer's own, so nobody else hears of it. */
    publishPlans({ workspaceId }: Pick<Space, 'workspaceId'>, actor: Actor) {
      sendTo(connectionsOf(actor.id), 'plans:changed', { workspaceId, ...actorFields(actor) })
    },
    /** So is a reminder, whoever else sees the task. */
    publishReminders({ id, workspaceId }: Pick<Space, 'workspaceId'> & { id: string }, actor: Actor) {
      const message = { workspaceId, taskIds: [id], ...actorFields(actor) }
      sendTo(connectionsOf(actor.id), 'reminders:changed', message)
    },
    /** Folders changed, or many notes at once: lists and trees load again. */
    publishNotesImported(thing: Resource, reason?: string) {
      publish(thing, 'notes:imported', { reason })
    },
    /** It has another password, or none: pages that had opened it ask anew. */
    publishFolderClosed(folder: Resource) {
      publish(folder, 'notes:imported', { reason: 'tree-changed', closedFolderId: folder.node })
    },
    /** Also to those who saw the node only where it was. `treeParent` names that place. */
    publishMoved(moved: Resource & { treeParent: Resource['node'] }) {
      const pages = new Set([...readersOf(moved), ...readersOf({ ...moved, node: moved.treeParent })])
      sendTo(pages, 'notes:imported', { reason: 'tree-changed' })
    },
    /** Somebody was given a right, or lost one: what they see loads again. */
    publishRightsChanged(userId: string) {
      sendTo(connectionsOf(userId), 'notes:imported', { reason: 'rights-changed' })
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
    if (connection.presence.noteId) sharePresence(connection.presence.noteId)
  }

  function present(noteId: string, note: Resource): PresenceUser[] {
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
  function inRoom(noteId: string, note: Resource): Connection[] {
    return [...readersOf(note)].filter(
      ({ rooms, presence }) => rooms.has(`note:${noteId}`) || presence.noteId === noteId,
    )
  }

  function tellPresence(noteId: string): void {
    const note = access.noteThing(noteId)
    if (note) sendTo(inRoom(noteId, note), 'presence', { noteId, users: present(noteId, note) })
  }

  /** Everybody there is told of everybody: what many change at once is told once. */
  function sharePresence(noteId: string): void {
    if (lately.has(noteId)) {
      lately.set(noteId, true)
      return
    }
    lately.set(noteId, false)
    setTimeout(() => {
      const hasChanged = lately.get(noteId)
      lately.delete(noteId)
      if (hasChanged) guarded(() => sharePresence(noteId))
    }, presenceDelay).unref()
    tellPresence(noteId)
  }

  const received: Record<string, (connection: Connection, message: Record<string, unknown>) => void> = {
    /** A page takes a line without an answer for dead. */
    ping: (connection) => connection.send('pong', {}),
    subscribe(connection, { room }) {
      if (typeof room !== 'string' || room.length > maxRoomLength || connection.rooms.size >= maxRooms) return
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
      const isName = typeof noteId === 'string' && noteId.length <= maxRoomLength
      connection.presence = { noteId: isName ? noteId : null, editing: editing === true }
      if (before && before !== connection.presence.noteId) sharePresence(before)
      if (connection.presence.noteId) sharePresence(connection.presence.noteId)
    },
    editing({ presence }, { noteId, editing }) {
      if (presence.noteId === null || presence.noteId !== noteId || presence.editing === (editing === true)) return
      presence.editing = editing === true
      sharePresence(presence.noteId)
    },
    cursor(connection, { noteId, cursor }) {
      const note = typeof noteId === 'string' ? access.noteThing(noteId) : undefined
      if (typeof noteId !== 'string' || !note || !access.may(connection.user, 'read', note)) return
      if ((JSON.stringify(cursor)?.length ?? 0) > maxCursorText) return
      const { id: connectionId, user } = connection
      const message = { noteId, cursorUpdate: true, connectionId, userId: user.id, username: user.username, cursor }
      const others = inRoom(noteId, note).filter((other) => other !== connection)
      sendTo(others, 'presence', message)
    },
  }

  function receive(connection: Connection, text: string): void {
    // A socket that closes still delivers what comes until the other side agrees, also when its session is over.
    if (!connections.has(connection.id)) return
    const message = parseJson(text)
    if (typeof message !== 'object' || message === null || !('type' in message)) return
    const { type, ...fields } = message as Record<string, unknown>
    if (typeof type !== 'string' || receiveDocumentFrame(connection, type, fields)) return
    if (Object.hasOwn(received, type)) received[type]?.(connection, fields)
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
    let waiting = 0
    const connection: Connection = {
      id: randomUUID(),
      ...listener,
      token,
      rooms: new Set(),
      presence: { noteId: null, editing: false },
      hasAnswered: true,
      linkLabel,
      send: (type, message) => sendTo([listener], type, message),
    }
    connections.set(connection.id, connection)
    byUser.set(user.id, (byUser.get(user.id) ?? new Set()).add(connection))
    socket.on('message', (data) => {
      waiting += 1
      const isDone = turns.take(user.id, () => {
        waiting -= 1
        if (waiting === 0 && socket.isPaused) socket.resume()
        guarded(() => receive(connection, data.toString()))
      })
      if (!isDone) socket.pause()
    })
    socket.on('pong', () => {
      connection.hasAnswered = true
    })
    socket.on('error', () => socket.terminate())
    socket.on('close', () => guarded(() => leave(connection)))
    connection.send('connected', { connectionId: connection.id, userId: user.id, username: user.username })
  }

  /** A page that lost its network never says goodbye. */
  function checkConnections(): void {
    for (const connection of connections.values()) {
      if (!connection.hasAnswered) connection.socket.terminate()
      connection.hasAnswered = false
      connection.socket.ping()
    }
    dropEndedSessions()
  }

  function install(app: FastifyInstance): void {
    /** Refused before it is open, a page waits longer each time. Others ask again at once, and learn it late. */
    async function preValidation({ query }: FastifyRequest<WithToken>): Promise<void> {
      const user = auth.findByToken(query.token ?? '')
      if (!user || connectionsOf(user.id).size < maxConnections) return
      await wait(refusalDelay)
      throw tooManyConnections()
    }
    app.get<WithToken>('/ws', { websocket: true, preValidation }, (socket, request) => {
      accept(socket, request.query.token ?? '', linkLabel(request))
    })
    const timer = setInterval(() => guarded(checkConnections), beatEvery)
    app.addHook('preClose', async () => {
      clearInterval(timer)
      lately.clear()
      const open = [...connections.values()]
      connections.clear()
      for (const { socket } of open) socket.terminate()
    })
  }

  return { ...changes, dropEndedSessions, install, countOpen: () => connections.size }
}

function tooManyConnections(): Refusal {
  return new Refusal(429, 'TOO_MANY_CONNECTIONS', {
    en: 'This account is open in too many windows.',
    zh: '该账号打开的窗口过多',
  })
}

/** Nobody waits for these, and an error that nobody catches would end the server. */
function guarded(work: () => void): void {
  try {
    work()
  } catch (error) {
    console.error('Realtime:', error)
  }
}
