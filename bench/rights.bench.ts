/*
 * Measures two costs of rights in one server's data and hands back a row for each. First it times
 * the same note list for a member with grants and for the owner, over HTTP. Then it builds a
 * second set of services in this process, on the same data folder, connects sockets to it and
 * times the news of a saved note. The second part needs the workspace and notes that the first
 * part has put into the database, so the order matters.
 */
import { randomUUID } from 'node:crypto'
import type { AddressInfo } from 'node:net'
import websocket from '@fastify/websocket'
import Fastify, { type FastifyRequest } from 'fastify'
import { WebSocket } from 'ws'
import type { Notebook, NoteListItem } from '@/api/records'
import { createTransaction, type Database, openDatabase } from '../server/data/db'
import { createNoteDocuments } from '../server/notes/documents'
import { createRealtime } from '../server/realtime'
import { createAccess } from '../server/rights/access'
import { createAuth, type UserRow } from '../server/rights/auth'
import { createSecrets } from '../server/rights/secrets'
import { createGate } from '../server/scheduling/gate'
import { createScheduler } from '../server/scheduling/scheduler'
import { startTestServer, type TestClient } from '../server/tests/testServer'
import type { BenchRow } from './run'

const noteCount = 10_000
const grants = 200
const pages = 200
const rounds = 15

/** What asking for rights costs: lists for a member with many grants, and telling many open pages of a save. */
export async function rows(): Promise<BenchRow[]> {
  const server = await startTestServer()
  const db = openDatabase(server.dataFolder)
  try {
    const owner = await server.signIn()
    const member = await server.register('member')
    const workspaceId = randomUUID()
    db.prepare("INSERT INTO workspaces (id, name, createdAt) VALUES (?, 'Team', '')").run(workspaceId)
    const join = db.prepare("INSERT INTO workspace_members VALUES (?, ?, ?, '')")
    join.run(workspaceId, idOf(owner), 'owner')
    join.run(workspaceId, idOf(member), 'viewer')
    // Notes are spread over 400 folder names, 25 notes to each, so that grants can cover half of
    // the folders and leave the rest to the member's role.
    const notes = Array.from({ length: noteCount }, (_, index) => ({
      title: `Note ${index}`,
      contentText: 'A line about the weather. '.repeat(12),
      notebookName: `Folder ${index % (grants * 2)}`,
    }))
    await owner.ask(`/export/import?workspaceId=${workspaceId}`, { method: 'POST', body: { notes } })
    const { body: folders } = await owner.ask<Notebook[]>(`/notebooks?workspaceId=${workspaceId}`)
    const grant = db.prepare(
      "INSERT INTO node_grants (node, userId, kind, right, createdAt) VALUES (?, ?, 'override', ?, '')",
    )
    // Of the 200 folders that get a grant, those with an even index get 'write' and those with an
    // odd index 'none', 100 of each.
    folders.slice(0, grants).forEach(({ id }, index) => {
      grant.run(`notebook:${id}`, idOf(member), index % 2 ? 'none' : 'write')
    })

    // The member sees fewer of them: what counts is the time for each note.
    const count = async (visitor: TestClient) =>
      (await visitor.ask<NoteListItem[]>(`/notes?workspaceId=${workspaceId}`)).body.length
    // A shorter list is quicker for that reason alone, so the owner's time is scaled down to the
    // member's length. If the member gets 7,500 of 10,000 notes, the share is 0.75 and 40 ms for
    // the owner count as 30.
    const share = (await count(member)) / (await count(owner))
    const list = { ours: [] as number[], bare: [] as number[] }
    for (let round = 0; round < rounds; round += 1) {
      list.ours.push(await timeOf(() => member.ask(`/notes?workspaceId=${workspaceId}`)))
      list.bare.push(await timeOf(() => owner.ask(`/notes?workspaceId=${workspaceId}`)))
    }
    // The second row is awaited while the array is built, so the sockets are done with the
    // database before the finally block closes it.
    return [
      {
        name: `Listing ${noteCount.toLocaleString('en')} notes with ${grants} grants, beside their owner`,
        ours: middle(list.ours),
        bare: middle(list.bare) * share,
        goal: 1.3,
        unit: 'ms',
      },
      await tellingPages(db, server.dataFolder, workspaceId),
    ]
  } finally {
    db.close()
    await server.close()
  }
}

/** Many open pages hear of a save; the bare twin sends the same text to the same sockets. */
async function tellingPages(db: Database, dataFolder: string, workspaceId: string): Promise<BenchRow> {
  const secrets = createSecrets(dataFolder)
  const auth = createAuth(db, secrets)
  const access = createAccess(db, secrets)
  const scheduler = createScheduler()
  // Realtime gets the same access, documents and scheduler objects that are made here, and the
  // tokens below come from the same auth, so the sessions it looks up are the ones started here.
  const documents = createNoteDocuments({
    db,
    access,
    transaction: createTransaction(db),
    gate: createGate(),
    scheduler,
  })
  const realtime = createRealtime(auth, access, documents, scheduler)
  const app = Fastify({ forceCloseConnections: true })
  await app.register(websocket)
  await app.register(async (scope) => realtime.install(scope))
  await app.listen({ port: 0, host: '127.0.0.1' })
  const { port } = app.server.address() as AddressInfo
  const [someone] = db.prepare('SELECT * FROM users').all() as UserRow[]
  for (let page = 0; page < pages; page += 1) {
    // The first user serves as a pattern for the session, while the row in the database gets just
    // an id and a name. Both must carry the same id, as must the membership.
    const user = { ...someone, id: `reader-${page}`, username: `reader-${page}` } as UserRow
    db.prepare("INSERT INTO users (id, username, passwordHash, createdAt) VALUES (?, ?, '', '')").run(user.id, user.id)
    db.prepare("INSERT INTO workspace_members VALUES (?, ?, 'viewer', '')").run(workspaceId, user.id)
    const token = auth.startSession(user, { headers: {}, ip: '' } as FastifyRequest)
    const socket = new WebSocket(`ws://127.0.0.1:${port}/ws?token=${token}`)
    // Waiting for a first message makes sure that the server has answered this socket before the
    // next one opens, and that all 200 are there when timing begins.
    await new Promise((resolve) => socket.once('message', resolve))
  }
  const note = db.prepare("SELECT *, 'note:' || id AS node FROM notes WHERE workspaceId = ? LIMIT 1").get(workspaceId)
  const saved = note as Parameters<typeof realtime.publishNoteUpdated>[0]
  const { id: noteId, title, contentText, version, updatedAt } = saved
  const ours: number[] = []
  const bare: number[] = []
  for (let round = 0; round < rounds * 10; round += 1) {
    ours.push(await timeOf(() => realtime.publishNoteUpdated(saved, { id: '', connectionId: null })))
    // The pause gives the sockets, which live in this same process, time to take in the message
    // outside the timed stretch.
    await new Promise((resolve) => setTimeout(resolve, 5))
    bare.push(
      await timeOf(() => {
        // The text is made once and sent 200 times, which leaves out any question of who may see
        // the note.
        const message = { type: 'note:updated', noteId, title, contentText, version, updatedAt }
        const text = JSON.stringify({ ...message, actorConnectionId: null, actorUserId: '' })
        for (const socket of app.websocketServer.clients) socket.send(text)
      }),
    )
    await new Promise((resolve) => setTimeout(resolve, 5))
  }
  await app.close()
  return {
    name: `Telling ${pages} open pages of a save`,
    ours: middle(ours),
    bare: middle(bare),
    goal: 1.5,
    unit: 'ms',
  }
}

/**
 * The user id stands in the token's second part, as JSON in base64url, so no request is needed to
 * learn it.
 */
const idOf = ({ token }: TestClient): string =>
  JSON.parse(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString()).userId

async function timeOf(work: () => unknown): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

/**
 * Sorts the given array in place and takes the upper middle: index 7 of 15 values, index 75 of
 * 150. It needs at least one value.
 */
const middle = (values: number[]) => values.sort((a, b) => a - b)[Math.floor(values.length / 2)] as number
