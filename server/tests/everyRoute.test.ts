/*
 * Sends requests to the server's routes as many kinds of callers and judges the outcome in two
 * ways: whether an answer contains a marker word, and whether snapshots of the database differ
 * before and after. `createThings` fills a personal space or a workspace as the user `owner`,
 * `pathOf` and `idsFor` turn route patterns into addresses of those records, and `call` sends one
 * request. The tests share one server, one database handle and the data in `own` and `shared`, all
 * set up before the first test. Within a test the order is to create the data, give the caller
 * access, take the snapshot, send the requests and compare. The last test checks the `permission`
 * field on notes and notebooks instead.
 */
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import type { Attachment, Note, Notebook, Tag } from '@/api/records'
import type { Habit } from '@/api/routes/habits'
import type { NotebookPublication } from '@/api/routes/publication'
import type { NoteComment, NoteShare } from '@/api/routes/sharing'
import type { Task, TaskProject } from '@/api/routes/tasks'
import { openDatabase } from '../data/db'
import { hasRight } from '../rights/access'
import { createTokenText, hashToken } from '../rights/accessTokens'
import { type Database, type Right, tokenScopes } from '../types'
import { listRoutes, type Route } from './testRoutes'
import { startTestServer, type TestClient, type TestServer } from './testServer'

/*
 * Calls every registered route, so that new ones are covered automatically. All private content contains the word below.
 */

const secret = 'Zitronenfalter'

interface Things {
  /** By the part of a path in front of them. */
  ids: Record<string, string[]>
  /**
   * Carries the version after the update in `createThings`, not the one from its creation, because
   * `call` sends it along with each request.
   */
  note: Note
  notebook: Notebook
  tag: Tag
  workspaceId: string
}

/**
 * Assigned in `beforeAll`, so the tables of cases below, which are built earlier, may only use
 * these inside functions.
 */
let server: TestServer
let db: Database
let routes: Route[]
let owner: TestClient
let own: Things
let shared: Things

beforeAll(async () => {
  server = await startTestServer()
  // Opens the data folder of the running server, so rows written directly here are the ones its
  // routes work with.
  db = openDatabase(server.dataFolder)
  routes = listRoutes(server.app)
  owner = await server.register('owner')
  // Needs `owner` to be registered already, as the records are created with that user's token.
  own = await createThings('personal')
  shared = await createThings(createWorkspace())
})
afterAll(async () => {
  db.close()
  await server.close()
})

/**
 * Reads the user id from the middle part of the token, which is base64url-encoded JSON. The
 * signature isn't checked, so this is for tokens that the server has just issued.
 */
function idOf(visitor: TestClient): string {
  return JSON.parse(Buffer.from(visitor.token.split('.')[1] ?? '', 'base64url').toString()).userId
}

function createWorkspace(): string {
  const id = randomUUID()
  db.prepare("INSERT INTO workspaces (id, name, createdAt) VALUES (?, 'Team', '')").run(id)
  join(id, owner, 'owner')
  return id
}

/**
 * Writes the membership directly, without any invitation. The values have no column names and
 * depend on the column order of the table.
 */
function join(workspaceId: string, visitor: TestClient, role: string): void {
  db.prepare("INSERT INTO workspace_members VALUES (?, ?, ?, '')").run(workspaceId, idOf(visitor), role)
}

async function createThings(workspaceId: string): Promise<Things> {
  // `body` is spread last and could replace the workspace. The status isn't checked, so a refused
  // creation only shows up later, for example as a missing id.
  const create = async <T>(path: string, body: object) =>
    (await owner.ask<T>(path, { method: 'POST', body: { workspaceId, ...body } })).body
  const notebook = await create<Notebook>('/notebooks', { name: secret })
  const tag = await create<Tag>('/tags', { name: secret })
  // The block id at the end of the content is the one that `pathOf` puts in for `:blockId`, so
  // routes for blocks find something.
  const note = await create<Note>('/notes', {
    notebookId: notebook.id,
    title: secret,
    content: `${secret} ^blk_aaaaaa`,
    contentText: secret,
    contentFormat: 'markdown',
  })
  await create(`/tags/note/${note.id}/tag/${tag.id}`, {})
  const task = await create<Task>('/tasks', { title: secret, noteId: note.id })
  // Habits and task projects are given the workspace in the address as well as in the body.
  const inSpace = `?workspaceId=${workspaceId}`
  const habit = await create<Habit>(`/habits${inSpace}`, { title: secret })
  const project = await create<TaskProject>(`/task-projects${inSpace}`, { name: secret })
  const form = new FormData()
  form.append('noteId', note.id)
  form.append('file', new File([secret], `${secret}.txt`))
  const file = (await (await owner.fetch('/api/attachments', { method: 'POST', body: form })).json()) as Attachment
  const session = db.prepare('SELECT id FROM sessions WHERE userId = ?').pluck().get(idOf(owner)) as string
  const link = await create<NoteShare>('/shares', { noteId: note.id, permission: 'edit', password: secret })
  const comment = await create<NoteComment>(`/shares/note/${note.id}/comments`, { content: secret })
  // This update must come before the query for `note_versions`, which expects a row for the note.
  // The new text still contains the secret word, so later searches for it keep working.
  await owner.ask(`/notes/${note.id}`, { method: 'PUT', body: { contentText: `${secret}!`, version: note.version } })
  const version = db.prepare('SELECT id FROM note_versions WHERE noteId = ?').pluck().get(note.id) as string
  // The keys are literal parts of route patterns. One record appears under several keys when
  // different paths lead to it, as the task does under `tasks`, `task-inbox` and `task-reminders`.
  const ids = {
    ...idsOf(note, notebook, tag, file),
    sessions: [session],
    tasks: [task.id],
    'task-inbox': [task.id],
    'task-reminders': [task.id],
    habits: [habit.id],
    'task-projects': [project.id],
    shares: [link.id],
    comments: [comment.id],
    versions: [version],
  }
  // The update above raised the version by one. A note created with version 1 is returned with
  // version 2, so that writes don't fail merely for being out of date.
  return { ids, note: { ...note, version: note.version + 1 }, notebook, tag, workspaceId }
}

/**
 * Separate from `createThings` because the test about a single readable note builds its own,
 * smaller set of records. Ids under `nodes` carry their kind as a prefix.
 */
const idsOf = (note: Note, notebook: Notebook, tag: Tag, file: Attachment) => ({
  note: [note.id],
  notes: [note.id],
  notebooks: [notebook.id],
  nodes: [`note:${note.id}`, `notebook:${notebook.id}`],
  tags: [tag.id],
  files: [file.id],
  attachments: [file.id],
  'task-attachments': [file.id],
})

/** Fills in the ids of records that belong there. Other parameters repeat the one before them; the first is `id`. */
function pathOf({ pattern }: Route, { note, tag, ids }: Things, id: string): string {
  // Parameters with these names get a fixed value, whatever `id` is.
  const named: Record<string, string> = { ':noteId': note.id, ':tagId': tag.id, ':blockId': 'blk_aaaaaa' }
  let last = id
  const parts = pattern.split('/').map((part, index, all) => {
    if (!part.startsWith(':')) return part
    // Looks up the path part in front of the parameter. Without a key for it, the candidate is the
    // previous value: in `/api/shared/:token`, `shared` has no key, so the token becomes `id`
    // itself. This `own` hides the outer one.
    const own = ids[all[index - 1] ?? ''] ?? [last]
    // `id` is used only where it belongs. Given a note's id, `/api/attachments/:id` gets the id of
    // the file instead, while the id of that file would be kept.
    last = named[part] ?? (own.includes(id) ? id : (own[0] ?? id))
    return encodeURIComponent(last)
  })
  return parts.join('/')
}

/**
 * Collects the ids for all parts of the pattern that are keys, so a route without such parts
 * yields an empty list.
 */
const recordsOf = ({ pattern }: Route, { ids }: Things) => pattern.split('/').flatMap((part) => ids[part] ?? [])

/** One id for each path of the route that leads to a record. */
function idsFor(route: Route, things: Things): string[] {
  const ids = [things.note.id, ...recordsOf(route, things)]
  // Keyed by the finished path, so ids that lead to the same address cause one request. For a
  // parameter after `nodes`, the bare note id falls back to `note:…`, which is also listed, so
  // three candidates become two requests. A route without parameters is still called once.
  return [...new Map(ids.map((id) => [pathOf(route, things, id), id])).values()]
}

/** Requests the records with all parameters of all routes. Waits for the background job that the route may start. */
async function call(route: Route, token: string, things: Things, id = things.note.id, fields = {}) {
  const { method, pattern } = route
  const { note, notebook, workspaceId } = things
  const listed = recordsOf(route, things)
  // Each route gets the same query, whether it reads these fields or not. The search word is the
  // secret, so a search that reaches too far gives itself away. The workspace is left out for the
  // personal space.
  const query = new URLSearchParams({
    noteId: note.id,
    notebookId: notebook.id,
    link: `note:${note.id}`,
    token: id,
    q: secret,
    management: '1',
    ...(workspaceId !== 'personal' && { workspaceId }),
  })
  // `fields` comes last, so callers can replace defaults or remove one by passing `undefined`,
  // which `JSON.stringify` drops. `parentId` has the prefix `notebook:` only for POST requests on
  // `nodes`; elsewhere it is the plain id.
  const body = {
    title: 'changed',
    name: 'changed',
    content: 'changed',
    newPassword: 'changed',
    version: note.version,
    notebookId: notebook.id,
    parentId: method === 'POST' && pattern.includes('nodes') ? `notebook:${notebook.id}` : notebook.id,
    workspaceId,
    items: (listed.length > 0 ? listed : [id]).map((id) => ({ id, sortOrder: 7 })),
    notes: [{ title: 'changed' }],
    ...fields,
  }
  // An empty token leaves out the authorization header entirely, which makes the request
  // anonymous.
  const answer = await server.app.inject({
    method,
    url: `${pathOf(route, things, id)}?${query}`,
    headers: {
      'content-type': 'application/json',
      'x-share-session': 'a-walking-visitor',
      ...(token && { authorization: `Bearer ${token}` }),
    },
    payload: method === 'GET' ? undefined : JSON.stringify(body),
  })
  // Without a match the fallback `[]` leaves `jobId` undefined, and nothing is waited for.
  const [, jobId] = /^{"job":{"id":"([^"]+)","state":"running"/.exec(answer.body) ?? []
  const findJob = async () => (await server.visitor(token).ask(`/jobs/${jobId}`)).body.job
  // Repeats the question until the server no longer reports the job, for at most 30 seconds.
  // Otherwise a job could still write after the snapshots have been compared, or into the next
  // request.
  if (jobId) await vi.waitFor(async () => expect(await findJob()).toBeUndefined(), 30_000)
  return { status: answer.statusCode, body: answer.body, route: `${method} ${pattern}` }
}

/** A snapshot of all stored data, except records that other users may create. */
function stored(things: Things) {
  // Selects by the user who owns the note, so the snapshot covers that user's records in all
  // spaces, not just `things`. That user must therefore create nothing between two snapshots. Of
  // sessions only the ids are compared, so changes to their other columns don't count.
  const { userId } = things.note
  const rows = (table: string) => db.prepare(`SELECT * FROM ${table} WHERE userId = ? ORDER BY id`).all(userId)
  return {
    notes: rows('notes'),
    notebooks: rows('notebooks'),
    tags: rows('tags'),
    tasks: rows('tasks'),
    habits: rows('habits'),
    projects: rows('task_projects'),
    shares: rows('note_shares'),
    attachments: rows('attachments'),
    sessions: rows('sessions').map((row) => (row as { id: string }).id),
    noteTags: db.prepare('SELECT * FROM note_tags').all(),
    inWorkspace: db.prepare('SELECT COUNT(*) FROM notes WHERE workspaceId IS NOT NULL').pluck().get(),
  }
}

/**
 * Each entry is a label and a function, because no server runs yet when the cases are listed. The
 * forged token is a real one with its last four characters replaced, so its content stays readable
 * but its signature no longer fits.
 */
const endings: [string, () => Promise<string>][] = [
  ['nobody', async () => ''],
  ['a forged token', async () => owner.token.replace(/.{4}$/, 'AAAA')],
  [
    'a token for something else',
    async () => {
      const body = { password: 'secret-password' }
      return (await owner.ask<{ sudoToken: string }>('/auth/sudo', { method: 'POST', body })).body.sudoToken
    },
  ],
  [
    'an ended session',
    async () => {
      // Signs in a second time, so that logging out ends this session and leaves the token in
      // `owner` usable for the other tests.
      const visitor = await server.signIn('owner', 'secret-password')
      await visitor.ask('/auth/logout', { method: 'POST' })
      return visitor.token
    },
  ],
  [
    'a disabled user',
    async () => {
      const visitor = await server.register('disabled')
      // The membership comes with the highest role and the token is issued before the user is
      // disabled, so only the disabled state can be the reason for a refusal.
      join(shared.workspaceId, visitor, 'owner')
      db.prepare('UPDATE users SET isDisabled = 1 WHERE id = ?').run(idOf(visitor))
      return visitor.token
    },
  ],
]

it.each(endings)('gives %s no access', async (_, tokenOf) => {
  const token = await tokenOf()
  const before = stored(shared)
  const answered = []
  for (const route of routes) {
    const { status, body } = await call(route, token, shared)
    // Also holds for the routes listed below, which may answer anybody but must not reveal private
    // content.
    expect(body).not.toContain(secret)
    // Collects every answer other than 401, even errors such as 404. `slice(4)` removes `/api`.
    if (status !== 401) answered.push(`${route.method} ${route.pattern.slice(4)}`)
  }
  // The comparison is exact, so a new route that answers without a valid sign-in fails the test
  // until it is listed here, in sorted order.
  expect(answered.sort()).toEqual([
    'GET /attachments/:id',
    'GET /attachments/share-access',
    'GET /auth/register/config',
    'GET /calendar/ics/:token',
    'GET /diary/attachments/:id',
    'GET /export/download/:token',
    'GET /fonts',
    'GET /fonts/file/:id',
    'GET /health',
    'GET /releases/latest',
    'GET /settings',
    'GET /shared/:token',
    'GET /shared/:token/comments',
    'GET /shared/:token/content',
    'GET /shared/:token/poll',
    'GET /shared/notebook-public/:token',
    'GET /shared/notebook-public/:token/notes/:noteId',
    'GET /shared/notebook-public/:token/notes/:noteId/comments',
    'GET /shared/notebook-public/:token/search',
    'GET /shared/notebook-public/:token/tree',
    'GET /shared/notebook-public/index',
    'GET /version',
    'POST /auth/2fa/verify',
    'POST /auth/login',
    'POST /auth/logout',
    'POST /auth/register',
    'POST /shared/:token/comments',
    'POST /shared/:token/verify',
    'POST /shared/notebook-public/:token/notes/:noteId/comments',
    'POST /shared/notebook-public/:token/verify',
    'PUT /shared/:token/content',
  ])
  // Routes that answered must not have changed anything either.
  expect(stored(shared)).toEqual(before)
  await expect(server.visitor(token).listen()).rejects.toThrow('4401')
})

it('knows the records that routes accept', async () => {
  const setRole = (role: string) => db.prepare('UPDATE users SET role = ? WHERE id = ?').run(role, own.note.userId)
  // As an administrator, the owner also gets past checks for that role, so those routes can show
  // whether they recognise an id.
  setRole('admin')
  const before = stored(own)
  const unknown: string[] = []
  for (const route of routes) {
    const id = randomUUID()
    // Skips routes whose path ignores the random id. `/api/notes/:id` is filled with the known
    // note instead, so it needs no check here, and its DELETE doesn't remove the owner's data.
    if (!pathOf(route, own, id).includes(id)) continue
    const { status } = await call(route, owner.token, own, id)
    for (const id of new Set(Object.values(own.ids).flat())) {
      // A random id shows how the route treats an unknown record. If a known id gets a different
      // status, say 200 instead of 404, the route accepts that kind of record although `ids` has
      // no key for the path part in front.
      if ((await call(route, owner.token, own, id)).status !== status) unknown.push(`${route.method} ${route.pattern}`)
    }
  }
  // For these, `createThings` has to say which ids belong there. The other tests don't try them all.
  expect(unknown).toEqual([])
  expect(stored(own)).toEqual(before)
  // `own` and `owner` are used by later tests, which expect an ordinary user.
  setRole('user')
})

interface Stranger {
  who: string
  /** The highest right on the test data, or `undefined`. */
  right: Right | undefined
  /**
   * A function, since the workspace can only be created once the server runs, and so that each
   * case gets its own.
   */
  workspaceId: () => string
  /** Grants the access and returns the token for the requests. */
  enter: (things: Things) => Promise<string>
}

/**
 * The random part keeps names unique, because all cases register users on the same server.
 */
const newcomer = () => server.register(`user-${randomUUID().slice(0, 8)}`)

/**
 * Pairs each workspace role with the right it is expected to give; the test measures the server
 * against this table.
 */
const members: Stranger[] = (
  [
    ['viewer', 'read'],
    ['commenter', 'comment'],
    ['editor', 'maintain'],
    ['admin', 'manage'],
  ] as const
).map(([role, right]) => ({
  who: `a ${role} of the workspace`,
  right,
  workspaceId: createWorkspace,
  enter: async ({ workspaceId }) => {
    const visitor = await newcomer()
    join(workspaceId, visitor, role)
    return visitor.token
  },
}))

const guests: Stranger[] = (['read', 'comment', 'write', 'maintain', 'manage'] as const).map((right) => ({
  who: `somebody with the right to ${right} on one folder`,
  right,
  // The records stay in the owner's personal space, so the grant on the folder is the only way in.
  workspaceId: () => 'personal',
  enter: async ({ notebook }) => {
    const visitor = await newcomer()
    const grant = "INSERT INTO node_grants (node, userId, kind, right, createdAt) VALUES (?, ?, 'member', ?, '')"
    db.prepare(grant).run(`notebook:${notebook.id}`, idOf(visitor), right)
    return visitor.token
  },
}))

/** Publishes a new folder above the notebook for editing, joins there, and then locks the notebook. */
async function joinAbove({ note, notebook, workspaceId }: Things): Promise<string> {
  const visitor = await newcomer()
  // Stops at the first failed step and names its path, since a setup that silently failed would
  // make the later refusals meaningless.
  const change = async <T>(method: string, path: string, body: object, by = owner) => {
    const answer = await by.ask<T>(path, { method, body })
    expect(answer.status, path).toBe(200)
    return answer.body
  }
  const above = await change<Notebook>('POST', '/notebooks', { name: 'Public', workspaceId })
  const node = `/knowledge-tree/nodes/notebook:${notebook.id}`
  await change('PUT', `${node}/move`, { parentId: `notebook:${above.id}` })
  const settings = {
    accessMode: 'public',
    permission: 'write',
    allowEdit: true,
    allowComment: true,
    allowReshare: true,
  }
  const { token } = await change<NotebookPublication>('PUT', `/notebooks/${above.id}/publication`, settings)
  await change('POST', `/shared/notebook-public/${token}/join`, {}, visitor)
  // Proves that joining really gave access to the note. Without this, the case would also pass if
  // the join had no effect.
  expect((await visitor.ask(`/notes/${note.id}`)).status).toBe(200)
  // Has to be last: it takes away the access that the line above relies on, and the test then
  // expects the visitor to see nothing.
  await change('PUT', `${node}/password`, { newPassword: 'changed' })
  return visitor.token
}

/**
 * With `right` undefined, the test expects no secret in any answer and no change to the owner's
 * stored data.
 */
const outsiders: Stranger[] = [
  ['another user', 'personal', async () => (await newcomer()).token] as const,
  ['an administrator who is no member', 'team', async () => (await server.signIn()).token] as const,
  [
    'a removed member',
    'team',
    async ({ workspaceId }: Things) => {
      const visitor = await newcomer()
      join(workspaceId, visitor, 'admin')
      // Uses the membership once before it is deleted, so that anything the server may have
      // remembered from this request must not outlast the removal.
      await visitor.ask(`/notes?workspaceId=${workspaceId}`)
      db.prepare('DELETE FROM workspace_members WHERE userId = ?').run(idOf(visitor))
      return visitor.token
    },
  ] as const,
  ...(['personal', 'team'] as const).map(
    (space) => [`somebody who joined a public notebook (${space}), in its locked folder,`, space, joinAbove] as const,
  ),
].map(([who, space, enter]) => ({
  who,
  right: undefined,
  workspaceId: () => (space === 'team' ? createWorkspace() : space),
  enter,
}))

/** Scopes without those for tags, which don't belong to folders, so that only the scope protects them. */
const programs: Stranger[] = (
  [
    ['with all that its user may', 'maintain', null],
    ['that may read the folder', 'read', 'read'],
    ['that may write in the folder', 'maintain', 'write'],
    ['for another folder', undefined, 'elsewhere'],
  ] as const
).map(([which, right, permission]) => ({
  who: `an access token ${which}`,
  right,
  workspaceId: createWorkspace,
  enter: async ({ notebook, workspaceId }) => {
    // The user is an editor, which gives `maintain`. The token can only narrow that: a `read`
    // entry lowers it to `read`, and an entry for another folder leaves nothing here.
    const user = await newcomer()
    join(workspaceId, user, 'editor')
    const [id, token] = [randomUUID(), createTokenText()]
    const scopes = JSON.stringify(tokenScopes.filter((scope) => !scope.startsWith('tags')))
    const mode = permission ? 'restricted' : 'unrestricted'
    // Only the hash is stored, while the plain text is returned for use in requests.
    db.prepare(
      `INSERT INTO access_tokens (id, userId, name, hash, scopes, resourceMode, createdAt)
       VALUES (?, ?, 'program', ?, ?, ?, '')`,
    ).run(id, idOf(user), hashToken(token), scopes, mode)
    // Takes the first folder in the new user's own list, and so relies on new users having one.
    const elsewhere = (await user.ask<Notebook[]>('/notebooks')).body[0]!
    if (permission) {
      // The entry for another folder allows writing, so a token that worked everywhere would be
      // noticed by its changes.
      const [folder, may] = permission === 'elsewhere' ? [elsewhere.id, 'write'] : [notebook.id, permission]
      db.prepare('INSERT INTO access_token_notebooks VALUES (?, ?, ?, ?, 0)').run(id, folder, '', may)
    }
    return token
  },
}))

/** Tables that users without the given right can't change. */
function guarded(things: Things, right: Right | undefined) {
  const { note, notebook, workspaceId } = things
  const rows = (sql: string, ...values: string[]) => db.prepare(sql).all(...values)
  // Below `write` nothing of the owner's may change, so the full snapshot is compared.
  if (!hasRight(right, 'write')) return stored(things)
  // A group that the right allows to change becomes `false` and always compares equal. With
  // `write`, `places` and `people` are both checked; with `maintain` only `people`; with `manage`
  // neither. `beside` is always checked, as it holds records outside the folder. Titles and
  // contents in `things` are left out because writers may change them.
  return {
    places: !hasRight(right, 'maintain') && [
      rows('SELECT notebookId, treeParent, sortOrder, isTrashed FROM notes WHERE id = ?', note.id),
      rows('SELECT parentId, treeParent, sortOrder, isDeleted FROM notebooks WHERE id = ?', notebook.id),
      rows('SELECT id FROM tags WHERE id = ?', things.tag.id),
      rows('SELECT id FROM tasks WHERE userId = ?', note.userId),
      rows('SELECT id FROM note_versions WHERE noteId = ? AND version = 1', note.id),
      rows('SELECT id, isResolved FROM note_comments WHERE noteId = ? AND content = ?', note.id, secret),
      rows('SELECT id FROM habits WHERE userId = ?', note.userId),
    ],
    people: !hasRight(right, 'manage') && [
      rows('SELECT * FROM note_shares WHERE userId = ?', note.userId),
      rows('SELECT id FROM notebooks WHERE id = ? AND passwordHash IS NOT NULL', notebook.id),
      rows('SELECT userId, right FROM node_grants WHERE node = ?', `notebook:${notebook.id}`),
      rows('SELECT userId, role FROM workspace_members WHERE workspaceId = ? ORDER BY userId', workspaceId),
      rows('SELECT * FROM workspaces WHERE id = ?', workspaceId),
    ],
    beside: [
      rows('SELECT * FROM notes WHERE id = ?', own.note.id),
      rows('SELECT * FROM notebooks WHERE id = ?', own.notebook.id),
      rows('SELECT * FROM tags WHERE id = ?', own.tag.id),
    ],
  }
}

it.each([...members, ...guests, ...outsiders, ...programs])('gives $who only their rights', async (stranger) => {
  const { right } = stranger
  const things = await createThings(stranger.workspaceId())
  const token = await stranger.enter(things)
  // Taken after `enter`, which itself may add members, grants or a password.
  const before = guarded(things, right)
  const shown = new Set<string>()
  const wrong: string[] = []
  const walk = async (method: RegExp, fields = {}) => {
    // Logging out would end the session behind the token and turn all later answers into 401.
    for (const route of routes.filter((one) => method.test(one.method) && one.pattern !== '/api/auth/logout')) {
      for (const id of idsFor(route, things)) {
        const { body, status } = await call(route, token, things, id, fields)
        if (body.includes(secret)) shown.add(route.pattern)
        // Unlocking folders and setting personal icons only affect the user's own view; updates don't concern notes.
        const isWrite =
          route.method !== 'GET' &&
          route.pattern.includes('/:') &&
          !/\/(unlock|note-icons\/:noteId|system-update\/.*)$/.test(route.pattern)
        const isRefused = status === 403 || status === 404
        // 401 is wrong because the token is valid, and 500 because a refusal must not be a crash.
        // Without the right to write, a write must end in 403 or 404: for a viewer, 200 on a PUT
        // is wrong, and so is 400. With that right, the snapshots decide.
        const isWrong = status === 401 || status === 500 || (isWrite && !hasRight(right, 'write') && !isRefused)
        if (isWrong) wrong.push(`${route.method} ${route.pattern}: ${status}`)
      }
    }
  }
  // Deleting comes last, since the other requests need the records to exist. Moving to the trash
  // has its own pass after the ordinary changes for the same reason.
  await walk(/GET|POST|PUT|PATCH/)
  await walk(/PUT|PATCH/, { sortOrder: 9 })
  await walk(/PUT|PATCH/, { isTrashed: 1 })
  await walk(/DELETE/)
  expect(wrong).toEqual([])
  expect(guarded(things, right)).toEqual(before)
  // Makes sure that the granted access works at all; otherwise a server that refuses everything
  // would pass.
  if (right) expect([...shown]).toEqual(expect.arrayContaining(['/api/notes/:id', '/api/attachments/:id']))
  else expect([...shown]).toEqual([])
})

/** Users with access to one note in an inaccessible folder. */
const readersOfOne = (['read', 'manage'] as const).flatMap((right) =>
  ['personal', 'team'].map((place) => ({ right, place })),
)

it.each(readersOfOne)(
  'names nothing around the one note that somebody may $right ($place)',
  async ({ right, place }) => {
    // A second marker word for everything next to the readable note. The secret may appear in
    // answers here, but this word may not.
    const around = 'Trauermantel'
    const reader = await newcomer()
    const workspaceId = place === 'team' ? createWorkspace() : 'personal'
    const post = async <T>(path: string, body: object) =>
      (await owner.ask<T>(path, { method: 'POST', body: { workspaceId, ...body } })).body
    const notebook = await post<Notebook>('/notebooks', { name: around, icon: around })
    const tag = await post<Tag>('/tags', { name: around })
    const note = await post<Note>('/notes', {
      notebookId: notebook.id,
      title: secret,
      content: secret,
      contentText: secret,
    })
    // Names the neighbour with the forbidden word, links it to the readable note and includes the
    // searched word, so that both a search and a list of links could bring it up.
    const text = `[${around}](note:${note.id}) ${secret}`
    const fields = { title: around, content: text, contentText: text, contentFormat: 'markdown' }
    const beside = await post<Note>('/notes', { notebookId: notebook.id, ...fields })
    await post(`/tags/note/${beside.id}/tag/${tag.id}`, {})
    await post(`/shares/note/${beside.id}/comments`, { content: around })
    const form = new FormData()
    form.append('noteId', note.id)
    form.append('file', new File([secret], `${secret}.txt`))
    const file = (await (await owner.fetch('/api/attachments', { method: 'POST', body: form })).json()) as Attachment
    const grant = 'INSERT INTO node_grants (node, userId, kind, right, createdAt) VALUES (?, ?, ?, ?, ?)'
    // An editor would see the whole folder through the workspace. The override with `none` takes
    // that away, so that only the grant on the note remains.
    if (place === 'team') {
      join(workspaceId, reader, 'editor')
      db.prepare(grant).run(`notebook:${notebook.id}`, idOf(reader), 'override', 'none', '')
    }
    db.prepare(grant).run(`note:${note.id}`, idOf(reader), 'member', right, '')
    db.prepare('UPDATE notes SET isFavorite = 1 WHERE id = ?').run(note.id)

    // Lets the reader try to share the note before the routes are called. The answer isn't
    // checked.
    await reader.ask('/shares', { method: 'POST', body: { noteId: note.id, permission: 'view' } })

    const things = { ids: idsOf(note, notebook, tag, file), note, notebook, tag, workspaceId }
    const telling = new Set<string>()
    // The same records with blank ids for note and folder, so that routes are also asked without
    // being narrowed down to one of them. The lists in `ids` stay filled.
    const anywhere = { ...things, note: { ...note, id: '' }, notebook: { ...notebook, id: '' } }
    for (const route of routes.filter(({ pattern }) => !pattern.endsWith('/logout'))) {
      // Deleting could remove the note or the grant, after which the remaining routes would have
      // nothing to reveal.
      if (route.method === 'DELETE') continue
      for (const id of idsFor(route, things)) {
        for (const asked of [things, anywhere]) {
          const { body } = await call(route, reader.token, asked, id, { noteIds: [note.id] })
          if (body.includes(around)) telling.add(`${route.method} ${route.pattern}`)
        }
      }
    }
    expect([...telling]).toEqual([])
  },
)

interface Doorway {
  of: string
  /** Shares something with guests and returns the token of its address. */
  open(things: Things): Promise<string>
  /**
   * Exact and in sorted order, since the test sorts what it finds and compares whole lists.
   * `changed` holds the routes other than GET that answer with a status below 300.
   */
  shown: string[]
  changed: string[]
}

const publicNote = '/api/shared/notebook-public/:token/notes/:noteId'

const doorways: Doorway[] = [
  {
    of: 'a link',
    open: async ({ note }) => {
      // Unlike the link from `createThings`, this one has no password, so its token alone opens
      // the note.
      const body = { noteId: note.id, permission: 'edit' }
      return (await owner.ask<NoteShare>('/shares', { method: 'POST', body })).body.shareToken
    },
    shown: ['GET /api/shared/:token', 'GET /api/shared/:token/comments', 'GET /api/shared/:token/content'],
    changed: ['POST /api/shared/:token/comments', 'POST /api/shared/:token/verify', 'PUT /api/shared/:token/content'],
  },
  {
    of: 'a publication',
    open: async ({ notebook }) => {
      // Editing is allowed too, yet the expected changes for guests contain only comments and the
      // `verify` route.
      const body = { accessMode: 'public', permission: 'write', allowComment: true, allowEdit: true }
      const path = `/notebooks/${notebook.id}/publication`
      return (await owner.ask<NotebookPublication>(path, { method: 'PUT', body })).body.token
    },
    shown: [
      'GET /api/shared/notebook-public/:token',
      `GET ${publicNote}`,
      'GET /api/shared/notebook-public/:token/tree',
      'GET /api/shared/notebook-public/index',
    ],
    changed: [`POST ${publicNote}/comments`, 'POST /api/shared/notebook-public/:token/verify'],
  },
]

it.each(doorways)('gives guests of $of access to the shared content only', async (doorway) => {
  const things = await createThings('personal')
  const token = await doorway.open(things)
  // Leaves out the shared note, which guests may edit, and all shares. The rest of the owner's
  // data must stay the same.
  const others = () => {
    const { notes, shares, ...rest } = stored(things)
    return { ...rest, notes: (notes as { id: string }[]).filter(({ id }) => id !== things.note.id) }
  }
  const before = others()
  const shown: string[] = []
  const changed: string[] = []
  // Reading comes first: the PUT through a link replaces the content with `changed`, after which
  // the GET routes would no longer show the secret word.
  for (const method of ['GET', 'POST', 'PUT', 'PATCH', 'DELETE']) {
    for (const route of routes.filter((one) => one.method === method)) {
      // Sends no sign-in; the token of the address is passed as `id` and lands in `:token`.
      // `parentId: undefined` removes the folder id that `call` would otherwise send as the
      // parent.
      const answer = await call(route, '', things, token, {
        guestName: 'Jo',
        nickname: 'Jo',
        secret: 'any',
        password: 'any',
        parentId: undefined,
      })
      if (answer.body.includes(secret)) shown.push(answer.route)
      if (method !== 'GET' && answer.status < 300) changed.push(answer.route)
    }
  }
  expect(shown.sort()).toEqual(doorway.shown)
  // Logging out succeeds for anybody, so it is added here rather than to each doorway.
  expect(changed.sort()).toEqual(['POST /api/auth/logout', ...doorway.changed])
  expect(others()).toEqual(before)
})

it('sends the rights on a note to all users of shared spaces', async () => {
  const writer = await server.register('writer-of-notes')
  const ofWriter = (await writer.ask<Note>('/notes', { method: 'POST', body: { title: 'Mine' } })).body
  // In the personal space the field is missing altogether, which the last loop also expects of the
  // lists.
  expect(ofWriter.permission).toBeUndefined()
  const { workspaceId } = shared
  join(workspaceId, writer, 'editor')
  const body = { title: 'Ours', workspaceId }
  const { id, permission } = (await writer.ask<Note>('/notes', { method: 'POST', body })).body
  expect(permission).toBe('write')
  // Changes the role of an existing member, so the same note must now report the lower right.
  db.prepare("UPDATE workspace_members SET role = 'viewer' WHERE userId = ?").run(idOf(writer))
  expect((await writer.ask<Note>(`/notes/${id}`)).body.permission).toBe('read')
  for (const list of ['notes', 'notebooks']) {
    const { body: rows } = await writer.ask<{ permission?: string }[]>(`/${list}?workspaceId=${workspaceId}`)
    // The set reduces the rows to their distinct values. Exactly `read` means that every row
    // carries it and that the list isn't empty.
    expect(new Set(rows.map(({ permission }) => permission)), list).toEqual(new Set(['read']))
    const { body: ownRows } = await writer.ask<{ permission?: string }[]>(`/${list}`)
    expect(new Set(ownRows.map(({ permission }) => permission)), list).toEqual(new Set([undefined]))
  }
})
