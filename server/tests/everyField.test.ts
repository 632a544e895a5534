import { randomUUID } from 'node:crypto'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { afterAll, beforeAll, expect, it, type TestContext, vi } from 'vitest'
import type { NoteShare } from '@/api/routes/sharing'
import type { ExportNoteRecord } from '@/api/routes/transfer'
import { openDatabase } from '../data/db'
import { openZip, type ZipPart, zipStream } from '../files/zip'
import { recordFileNames } from '../packageFormat'
import type { Database } from '../types'
import { floodSeconds, isBench } from './testMeasures'
import { listRoutes, type Route } from './testRoutes'
import { startTestServer, type TestClient, type TestServer } from './testServer'

/*
 * Sends extreme values in every field of every route. New routes and fields are covered automatically, because the test
 * records which fields a route reads. `npm run bench floods` sends more and longer values, and measures how long each
 * request blocks the server's thread.
 */

type Fields = Record<string, unknown>

const isLong = floodSeconds > 0
/** Length of the long texts. Without measurements, just above the default limit of fields. */
const textLength = isBench ? 300_000 : 21_000
/** The longest text that fits into a request. */
const maxTextLength = 30 * 2 ** 20

const asked = vi.hoisted(() => {
  const current = { names: new Set<string>() }
  /** Fields whose texts may be as long as the request. */
  const unlimited = new Set<string>()

  /** Wraps a record to collect the names of the fields that are read before the answer. */
  function noted<T>(value: T, place = ''): T {
    if (typeof value !== 'object' || value === null || Array.isArray(value)) return value
    const { names } = current
    const note = (name: string | symbol) => typeof name === 'string' && names.add(place + name)
    return new Proxy(value, {
      get: (target, name) => {
        note(name)
        return Reflect.get(target, name)
      },
      has: (target, name) => {
        note(name)
        return Reflect.has(target, name)
      },
    })
  }

  return { current, unlimited, noted }
})

vi.mock('../requests/input', async (load) => {
  const input = await load<typeof import('../requests/input')>()
  return {
    ...input,
    inputOf: (body: unknown) => asked.noted(input.inputOf(body)),
    listOf: (record: Fields, name: string) => input.listOf(record, name).map((item) => asked.noted(item, `${name}.`)),
    textOf: (record: Fields, name: string, most?: number) => {
      if (most === input.anyLength) asked.unlimited.add(name)
      return input.textOf(record, name, most)
    },
  }
})

vi.mock('@/lib/mergeChange', async (load) => {
  const { mergeChange, ...others } = await load<typeof import('@/lib/mergeChange')>()
  return { ...others, mergeChange: (...given: Parameters<typeof mergeChange>) => asked.noted(mergeChange(...given)) }
})

vi.mock('../rights/auth', async (load) => {
  const auth = await load<typeof import('../rights/auth')>()
  return {
    ...auth,
    createAuth: (...given: Parameters<typeof auth.createAuth>) => {
      const made = auth.createAuth(...given)
      const admit: typeof made.authenticate = (request) => {
        request.query = asked.noted(request.query, '?')
        return made.authenticate(request)
      }
      return { ...made, admit }
    },
  }
})

/** Hashes a password, which takes a tenth of a second in another thread. */
vi.mock('../rights/passwords', () => {
  const hash = async (password: string) => `hash of ${password.length}`
  const isSame = async (password: string, stored: string) => stored === (await hash(password))
  return {
    hashPassword: hash,
    hashResourcePassword: hash,
    isPasswordCorrect: isSame,
    isResourcePasswordCorrect: isSame,
  }
})

function textsOf(length: number): Fields {
  const repeated = (text: string) => text.repeat(length / (JSON.stringify(text).length - 2))
  return {
    // Lines of normal length, of which each import converts thousands.
    'a long text': repeated(`${'aa bb '.repeat(10)}\n`),
    'a long word': repeated('a'),
    brackets: repeated('[a](<'),
    quotes: repeated('> * '),
    code: repeated(`\`\`\`\n${'`a` '.repeat(15)}\n\`\`\`\n`),
    'many small values in a text': `{"type":"doc","root":{},"content":[${repeated('{},')}{}]}`,
    'a deep text': `{"type":"doc","root":{},"content":${repeated('[')}`,
  }
}

const { brackets, quotes, code, ...shortTexts } = textsOf(textLength)
/** Some texts are only used for measurements. */
const texts: Fields = isBench ? { ...shortTexts, brackets, quotes, code } : shortTexts

const listLength = isBench ? 1000 : 100

const values: Fields = {
  'many small values': Array.from({ length: listLength }, () => ({})),
  'a deep value': JSON.parse(`${'{"content":['.repeat(900)}${']}'.repeat(900)}`),
  // Lists of unknown ids, with the maximum length and longer.
  'many unknown ids': Array.from({ length: isBench ? 50_000 : listLength }, () => randomUUID()),
  'many unknown things': Array.from({ length: isLong ? 50_000 : listLength }, () => ({
    id: randomUUID(),
    title: 'x',
    sortOrder: 1,
  })),
  'too many ids': Array.from({ length: 50_001 }, () => 'x'),
  'a far date': '+275760-09-13',
  'a date long ago': '-271821-04-20T00:00:00Z',
  'a number beyond all bounds': 1e308,
  'a number below all bounds': -1e308,
  nothing: null,
  'a zero character': '\0',
  'a short list': ['x', 'y'],
  'an unknown record': { a: 1 },
}

/** Errors that don't depend on the content of the text. */
const refusesTexts = /too long|not an id|must be a list/
/** Long lists are sent last, because they are slow and most fields are texts. */
const refusesLists = /must be a (?:text|number)|not an id/
const isLongList = /^(?:too )?many (?:unknown|ids)/
/** Values for query parameters, which are short texts. */
const inAddress = /brackets|date|number|short list/

let server: TestServer
let thread: ReturnType<typeof watchThread>
let db: Database
let owner: TestClient
let noteId: string
let notebookId: string
let shareToken: string
/** The last record created by each route, by path. */
const made = new Map<string, string>()

beforeAll(async () => {
  thread = watchThread()
  server = await startTestServer()
  db = openDatabase(server.dataFolder)
  owner = await server.register('owner')
  notebookId = await create('/notebooks', { name: 'Folder' })
  noteId = await create('/notes', {
    notebookId,
    title: 'Note',
    content: 'Words ^blk_aaaaaa',
    contentFormat: 'markdown',
  })
  const link = await owner.ask<NoteShare>('/shares', { method: 'POST', body: { noteId, permission: 'edit' } })
  shareToken = link.body.shareToken
})
afterAll(async () => {
  thread.stop()
  db.close()
  await server.close()
})

const create = async (path: string, body: object) =>
  (await owner.ask<{ id: string }>(path, { method: 'POST', body })).body.id

/** Valid values, so that most routes pass their first check. */
function sensible({ pattern }: Route): Fields {
  const version = db.prepare('SELECT version FROM notes WHERE id = ?').pluck().get(noteId)
  return {
    title: 'changed',
    name: 'changed',
    content: 'changed',
    ...(/notes|shared/.test(pattern) && { version }),
    expectedNoteVersion: version,
    notebookId,
    noteId,
    items: [{ id: noteId, title: 'changed', sortOrder: 7 }],
    notes: [{ title: 'changed', content: 'changed' }],
    '?noteId': noteId,
  }
}

function guessesFor(name: string): unknown[] {
  const resource = /^(\w+?)(?:Task)?Ids?$/.exec(name)?.[1]
  const ids = [...made].flatMap(([pattern, id]) => (resource && pattern.includes(resource) ? [id] : []))
  return [
    ...ids,
    ...ids.map((id) => [id]),
    'changed',
    1,
    [noteId],
    [{}],
    '2026-01-02T08:00:00Z',
    '2026-01-02',
    'editor',
  ]
}

/** Replaces path parameters by the ids of created records. */
function pathOf(pattern: string): string {
  const own: Record<string, string> = {
    notes: noteId,
    note: noteId,
    notebooks: notebookId,
    blocks: noteId,
    nodes: `note:${noteId}`,
    shared: shareToken,
    [noteId]: 'blk_aaaaaa',
  }
  return pattern.split('/').reduce((path, part) => {
    if (!part.startsWith(':')) return `${path}/${part}`
    const kind = path.slice(path.lastIndexOf('/') + 1)
    const alike = [...made].find(([address]) => address.endsWith(`/${kind}`))?.[1]
    return `${path}/${own[kind] ?? alike ?? noteId}`
  })
}

/** Returns the longest time since the last call for which the thread was blocked. */
function watchThread(): { longest(): number; stop(): void } {
  let last = performance.now()
  let longest = 0
  function look(): void {
    const now = performance.now()
    longest = Math.max(longest, now - last)
    last = now
  }
  const timer = setInterval(look, 1)
  return {
    longest() {
      look()
      const found = longest
      longest = 0
      return found
    },
    stop: () => clearInterval(timer),
  }
}

/** Records the five requests that blocked others longest. */
function noteWait({ task }: TestContext, request: string, time: number): void {
  const waits = Object.entries({ ...task.meta.waits, [request]: time })
  task.meta.waits = Object.fromEntries(waits.sort(([, a], [, b]) => b - a).slice(0, 5))
}

async function send({ method, pattern }: Route, fields: Fields) {
  const body: Fields = {}
  const query = new URLSearchParams()
  for (const [name, value] of Object.entries(fields)) {
    const [list = '', inner] = name.split('.')
    if (name.startsWith('?')) {
      for (const text of [value].flat()) query.append(name.slice(1), String(text).slice(0, 12_000))
    } else if (inner) body[list] = [{ ...(body[list] as Fields[] | undefined)?.[0], [inner]: value }]
    else body[name] = value
  }
  const payload = method === 'GET' ? undefined : JSON.stringify(body)
  const answer = await server.app.inject({
    method,
    url: `${pathOf(pattern)}?${query}`,
    headers: { 'content-type': 'application/json', authorization: `Bearer ${owner.token}` },
    payload,
  })
  const standstill = thread.longest()
  if (answer.statusCode === 401) owner = await server.signIn('owner', 'secret-password')
  return { status: answer.statusCode, standstill, body: answer.body }
}

/** Finds the fields of a route and the values with which it gets furthest. */
async function explore(route: Route): Promise<{ names: string[]; best: Fields }> {
  const names = new Set<string>()
  let best: Fields = {}
  let furthest = -1

  async function attempt(fields: Fields): Promise<void> {
    asked.current.names = new Set()
    const { status, body } = await send(route, fields)
    for (const name of asked.current.names) names.add(name)
    const id = status < 300 && route.method === 'POST' && /"id":"([\w-]{36})"/.exec(body)?.[1]
    if (id) made.set(route.pattern, id)
    const reached = asked.current.names.size + (status < 300 ? 100 : 0)
    if (reached <= furthest) return
    best = fields
    furthest = reached
  }

  await attempt({})
  for (const name of names) {
    const known = sensible(route)[name]
    for (const value of known === undefined ? guessesFor(name) : [known]) {
      if (furthest < 100) await attempt({ ...best, [name]: value })
    }
  }
  return { names: [...names], best }
}

/** Number of records in one archive: more than are stored at once. */
const maxThings = isBench ? 50_000 : 150

/** Import files of all kinds that contain the text in every field. */
function archivesWith(all: Fields): Record<string, { path: string; parts: ZipPart[] }> {
  const json = (value: unknown) => JSON.stringify(value)
  const found = Object.values(all).map(String)
  const documents = found.map((text, index) => {
    const Properties = { title: text, icon: text, tags: text, memo: text, style: text, updated: text }
    const blocks = ['NodeHTMLBlock', 'NodeIFrame', 'NodeVideo', 'NodeOther'].map((Type) => ({ Type, Data: text }))
    const words = ['NodeText', 'NodeEmojiImg'].map((Type) => ({ Type, Data: text }))
    const mark = {
      Type: 'NodeTextMark',
      TextMarkType: text,
      TextMarkTextContent: text,
      TextMarkAHref: text,
      Properties,
    }
    const Children = [...blocks, { Type: 'NodeParagraph', Properties, Children: [...words, mark] }]
    return {
      name: `box/2025010100000${index % 10}-${index}.sy`,
      bytes: json({ Type: 'NodeDocument', Properties, Children }),
    }
  })
  const nodes = Array.from({ length: 2 * maxThings }, () => ({
    Type: 'NodeParagraph',
    Children: [{ Type: 'NodeText', Data: 'x' }],
  }))
  const messages = found.flatMap((text, index) => [
    { id: `favorite_${index}_1_text_0`, content: text, title: text, tags: [text], url: `https://x.test/${text}` },
    { id: `favorite_${index}_2_chat_history`, type: 14, title: text, recordItem: `<recordinfo>${text}` },
    { id: `favorite_${index}_3_attachment_0`, offlineMedia: [{ path: text, title: text, kind: text }], from: text },
  ])
  const many = Array.from({ length: maxThings }, (_, index) => ({
    id: `favorite_${index}_4_text_0`,
    tags: [`${index}`],
  }))
  const tags = Array.from({ length: isBench ? 10_000 : 200 }, (_, index) => `${index}`)
  const favorites = {
    conversation: { username: '__favorites__' },
    messages: [...messages, ...many, { id: 'favorite_1_5_text_0', tags }],
  }
  const counts = { notebooks: found.length, notes: found.length, tags: tags.length, attachments: 0 }
  const manifest = { format: 'sorna-package', app: 'sorna-note', formatVersion: 1, counts, sourceInstanceId: 'x' }
  const ownTags = tags.map((name) => ({ id: randomUUID(), name }))
  // Packages with longer names are rejected immediately.
  const nameIn = (text: string) => text.slice(0, 10_000)
  const notes = found.map((text, index) => ({
    id: randomUUID(),
    title: nameIn(text),
    icon: nameIn(text),
    parent: null,
    tagIds: index === 0 ? ownTags.slice(0, tags.length / 2).map(({ id }) => id) : [],
    contentFormat: 'markdown',
    content: text,
    contentText: text,
  }))
  return {
    'a SiYuan archive': {
      path: '/export/import/siyuan-package',
      parts: [
        ...documents,
        { name: 'box/20250101000000-many.sy', bytes: json({ Type: 'NodeDocument', Children: nodes }) },
      ],
    },
    favorites: {
      path: '/attachments/import-wechat-favorites-package',
      parts: [{ name: 'x/messages.json', bytes: json(favorites) }],
    },
    'a package': {
      path: '/settings/import-batches/package',
      parts: [
        { name: 'manifest.json', bytes: json(manifest) },
        {
          name: recordFileNames.notebooks,
          bytes: found
            .map(nameIn)
            .map((name) => json({ id: randomUUID(), name, icon: name }))
            .join('\n'),
        },
        { name: recordFileNames.tags, bytes: ownTags.map(json).join('\n') },
        { name: recordFileNames.files, bytes: '' },
        { name: recordFileNames.notes, bytes: notes.map(json).join('\n') },
      ],
    },
  }
}

const lastPart = (name: string) => name.slice(name.lastIndexOf('.') + 1)

/** Sorts routes: creating first, then changing, deleting last. */
const order = ({ method, pattern }: Route) =>
  ['POST', 'GET', 'PUT', 'PATCH', 'DELETE'].indexOf(method) * 100 + pattern.split('/').length

/** Long, because the longest texts and busy machines take a while. */
const timeout = isLong ? 3_600_000 : 1_800_000

it('imports archives with any text', { timeout }, async (test) => {
  const sender = await server.register('sender')
  const worst = {
    ...texts,
    comments: '<!--'.repeat(textLength / 4),
    scripts: '<script '.repeat(textLength / 8),
    cdata: '<![CDATA['.repeat(textLength / 9),
  }
  for (const [kind, { path, parts }] of Object.entries(archivesWith(worst))) {
    const form = new FormData()
    form.append('file', new Blob(await zipStream(parts).toArray()), 'x.zip')
    form.append('config', JSON.stringify({ selectedTypes: ['text', 'chatHistory', 'file', 'other'] }))
    thread.longest()
    const answer = await sender.fetch(`/api${path}`, { method: 'POST', body: form })
    let { job, failed } = (await answer.json()) as { job?: { id: string }; failed?: { error: string } }
    expect(job, kind).toBeDefined()
    // Conversions run in another thread and may take minutes.
    const end = Date.now() + (isLong ? 1_800_000 : 20_000)
    while (job && Date.now() < end) {
      await sleep(100)
      ;({ job, failed } = (
        await sender.ask<{ job?: { id: string }; failed?: { error: string } }>(`/jobs/${job.id}`)
      ).body)
    }
    expect(failed, kind).toBeUndefined()
    noteWait(test, kind, thread.longest())
  }
})

/** The paths of all texts in a record. */
function placesOfTexts(value: unknown, place: string[] = []): string[][] {
  if (typeof value === 'string') return [place]
  if (typeof value !== 'object' || value === null) return []
  return Object.entries(value).flatMap(([name, inner]) => placesOfTexts(inner, [...place, name]))
}

function withText(value: unknown, [name, ...rest]: string[], text: unknown): unknown {
  if (name === undefined) return text
  if (Array.isArray(value))
    return value.map((inner, index) => (`${index}` === name ? withText(inner, rest, text) : inner))
  const record = value as Fields
  return { ...record, [name]: withText(record[name], rest, text) }
}

/** Replaces each text of a realistic request by one of maximum length. */
function* spoilt(record: unknown): Generator<{ what: string; record: unknown }> {
  const worst = textsOf(isLong ? maxTextLength : textLength * 10)
  for (const place of placesOfTexts(record)) {
    for (const [kind, text] of Object.entries(worst).slice(0, isLong ? undefined : 1)) {
      yield { what: `${place.join('.')}: ${kind}`, record: withText(record, place, text) }
    }
  }
}

/** The exported package of a workspace with one record of each kind. */
async function realPackage(sender: TestClient): Promise<{ name: string; bytes: string }[]> {
  const make = async <T = { id: string }>(path: string, body: object) =>
    (await sender.ask<T>(path, { method: 'POST', body })).body
  const { id: workspaceId } = await make('/workspaces', { name: 'Team' })
  const { id: notebookId } = await make('/notebooks', { name: 'Folder', workspaceId })
  const { id: noteId } = await make('/notes', {
    notebookId,
    title: 'Note',
    content: 'Words',
    contentFormat: 'markdown',
  })
  const tag = await make('/tags', { name: 'red', workspaceId })
  await make(`/tags/note/${noteId}/tag/${tag.id}`, {})
  const form = new FormData()
  form.append('noteId', noteId)
  form.append('file', new File(['Words'], 'words.txt'))
  await sender.fetch('/api/attachments', { method: 'POST', body: form })
  const query = `workspaceId=${workspaceId}&includePermissions=true`
  const answer = await sender.fetch(`/api/settings/import-batches/package?${query}`)
  const path = join(server.dataFolder, 'real.zip')
  await writeFile(path, Buffer.from(await answer.arrayBuffer()))
  const archive = await openZip(path)
  const parts = await Promise.all(
    [...archive.entries].map(async ([name, entry]) => ({ name, bytes: (await entry.bytes()).toString() })),
  )
  archive.close()
  return parts
}

it('survives imports and exports of extremely long texts', { timeout }, async (test) => {
  const found: string[] = []
  const sender = await server.register('packer')

  async function attempt(what: string, path: string, init: RequestInit): Promise<void> {
    thread.longest()
    const answer = await sender.fetch(`/api${path}`, { method: 'POST', ...init })
    let told = (await answer.json()) as { job?: { id: string; state: string }; failed?: { code?: string } }
    const at = path.startsWith('/export') ? path : '/jobs'
    while (told.job && !/^(?:error|done|partial)/.test(told.job.state)) {
      await sleep(20)
      told = (await sender.ask<typeof told>(`${at}/${told.job.id}`)).body
    }
    noteWait(test, what, thread.longest())
    if (answer.status >= 500 || told.failed?.code === 'SERVER_ERROR') found.push(`${what} fails`)
  }

  const parts = await realPackage(sender)
  const lists = parts.filter(({ name }) => /\.jsonl?$/.test(name))
  expect(lists.length).toBeGreaterThan(4)
  for (const list of lists) {
    const first = list.name.endsWith('.json') ? list.bytes : list.bytes.split('\n')[0] || '{}'
    for (const { what, record } of spoilt(JSON.parse(first))) {
      const bytes = JSON.stringify(record)
      const form = new FormData()
      const packed = zipStream(parts.map((part) => (part === list ? { name: list.name, bytes } : part)))
      form.append('file', new Blob(await packed.toArray()), 'x.zip')
      await attempt(`${list.name} ${what}`, '/settings/import-batches/package', { body: form })
    }
  }
  const inlineAssets = [{ relPath: 'assets/a.png', base64: 'AAAA' }]
  const [createdAt, updatedAt] = ['2026-01-02 08:00:00', '2026-01-02 08:00:00']
  const facts = { notebookName: 'Folder', contentFormat: 'markdown' as const, createdAt, updatedAt }
  const note: ExportNoteRecord = { id: randomUUID(), title: 'Note', markdown: 'Words', inlineAssets, ...facts }
  const headers = { 'Content-Type': 'application/json' }
  for (const { what, record } of spoilt({ notes: [note], filenameBase: 'notes', layout: 'flat' })) {
    const body = JSON.stringify(record)
    await attempt(`an export's ${what}`, '/export/markdown-package/jobs', { headers, body })
  }
  expect(found).toEqual([])
})

it('accepts or rejects every value in each field of every route, without keeping it in memory', {
  timeout,
}, async (test) => {
  setFlagsFromString('--expose-gc')
  const collect: () => void = runInNewContext('gc')
  collect()
  const before = process.memoryUsage().heapUsed
  const found: string[] = []
  /** The longest texts are sent only once per field name, because they are slow. */
  const known = new Set<string>()
  for (const route of listRoutes(server.app).sort((a, b) => order(a) - order(b))) {
    const { names, best } = await explore(route)

    /** Returns the answer. */
    async function attempt(name: string, kind: string, value: unknown): Promise<string> {
      const isJson = String(value).startsWith('{')
      const format = names.includes('contentFormat') && { contentFormat: isJson ? 'tiptap-json' : 'markdown' }
      const sensibleOnes = Object.entries(sensible(route)).filter(([name]) => name in best)
      const fields = { ...best, ...Object.fromEntries(sensibleOnes), ...format, [name]: value }
      const { status, standstill, body } = await send(route, fields)
      const what = `${route.method} ${route.pattern} ${name}: ${kind}`
      // 502: the route has contacted another server that doesn't exist.
      if (status >= 500 && status !== 502) found.push(`${what} is answered with ${status}`)
      noteWait(test, what, standstill)
      return body
    }

    for (const name of names) {
      const isInAddress = name.startsWith('?')
      let [takesTexts, takesLists] = [true, true]
      for (const [kind, value] of Object.entries({ ...texts, ...values, 'the id of a folder': notebookId })) {
        if (kind in texts && !takesTexts) continue
        if (isInAddress && !inAddress.test(kind)) continue
        if (isLongList.test(kind) && !takesLists) continue
        const answer = await attempt(name, kind, value)
        if (refusesTexts.test(answer)) takesTexts = false
        if (refusesLists.test(answer)) takesLists = false
      }
      const sort = `${route.method} ${lastPart(name)}`
      if (!isLong || !takesTexts || known.has(sort) || !asked.unlimited.has(lastPart(name))) continue
      known.add(sort)
      for (const [kind, value] of Object.entries(textsOf(maxTextLength)))
        await attempt(name, `the longest: ${kind}`, value)
    }
  }
  collect()
  expect(found).toEqual([])
  expect(process.memoryUsage().heapUsed - before).toBeLessThan(100 * 2 ** 20)
})
