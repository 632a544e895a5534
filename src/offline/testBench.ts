import { vi } from 'vitest'
import type { RealtimeClient } from '@/api/realtime'
import type { Note } from '@/api/records'
import { codeOf } from '@/lib/errors'

/* For tests: an in-memory server that behaves like the real one, and pages that share one storage. */

export function createSeededRandom(seed: number) {
  let state = seed * 2654435761
  return (limit: number) => {
    state = Math.imul(state ^ (state >>> 15), 2246822519) + 0x9e3779b9
    return ((state ^ (state >>> 13)) >>> 0) % limit
  }
}

/**
 * The seeds of randomized tests. `STORMS=500 npx vitest run storm` uses new ones, to find rare faults, and prints them.
 * `STORMS=81230-81240` repeats those.
 */
export function stormSeeds(defaultCount: number): number[] {
  const setting: string | undefined = import.meta.env.STORMS
  if (!setting) return seedsFrom(1, defaultCount)
  const [first = defaultCount, last] = setting.split('-').map(Number)
  if (last) return seedsFrom(first, last - first + 1)
  const from = Math.ceil(Math.random() * 1_000_000)
  console.log(`STORMS=${from}-${from + first - 1}`)
  return seedsFrom(from, first)
}

const seedsFrom = (first: number, count: number) => Array.from({ length: count }, (_, index) => first + index)

interface Answer {
  status: number
  body: unknown
}

export class TestServer {
  readonly notes = new Map<string, Note>()
  readonly requests: string[] = []
  isDown = false
  /** Runs before a request; may return a response, or throw to simulate a broken connection. */
  beforeRequest: (request: {
    method: string
    path: string
    body: Partial<Note>
  }) => Answer | undefined | Promise<undefined> = () => undefined
  /** The next write is executed, but its response is lost, also if the page repeats the request immediately. */
  losesNextAnswer = false
  private lostKey: string | undefined
  /** Responses by idempotency key: a repeated request isn't executed again. */
  private readonly answersByKey = new Map<string, Answer>()
  private crashCount = 0

  /** Closes all pages. Requests already sent may still reach the server, but their responses are lost. */
  crashBrowser(): void {
    this.crashCount += 1
    closeAllPages()
  }

  constructor() {
    vi.stubGlobal('fetch', (url: string, init: RequestInit = {}) => this.fetch(url, init))
  }

  add(note: Partial<Note> & { id: string }): Note {
    const flags = { isPinned: 0, isFavorite: 0, isLocked: 0, isArchived: 0, isTrashed: 0 } as const
    const text = { title: 'Title', content: '', contentText: note.content ?? '', contentFormat: 'markdown' } as const
    const times = { createdAt: '2026-01-01 00:00:00', updatedAt: '2026-01-01 00:00:00' }
    const stored: Note = {
      userId: 'u1',
      notebookId: 'nb',
      version: 1,
      workspaceId: null,
      ...flags,
      ...text,
      ...times,
      ...note,
    }
    this.notes.set(stored.id, stored)
    return stored
  }

  /** The same note, changed on another device. */
  change(id: string, fields: Partial<Note>): void {
    const note = this.notes.get(id)!
    this.notes.set(id, { ...note, ...fields, version: note.version + 1 })
  }

  texts(): string[] {
    return [...this.notes.values()].map(({ content }) => content).sort()
  }

  private async fetch(url: string, init: RequestInit): Promise<Response> {
    const crashCount = this.crashCount
    const settled = this.respond(url, init).catch((error) => () => Promise.reject(error))
    const answer = await settled
    if (crashCount !== this.crashCount) return new Promise(() => {})
    return typeof answer === 'function' ? answer() : answer
  }

  private async respond(url: string, init: RequestInit): Promise<Response> {
    const method = init.method ?? 'GET'
    const path = url.replace(/^.*\/api|\?.*$/g, '')
    const body = typeof init.body === 'string' ? JSON.parse(init.body) : {}
    this.requests.push(`${method} ${path}`)
    if (this.isDown) throw new TypeError('Failed to fetch')
    const key = new Headers(init.headers).get('X-Request-Key') ?? undefined
    const repeated = key && this.answersByKey.get(key)
    const answer = repeated || ((await this.beforeRequest({ method, path, body })) ?? this.answer(method, path, body))
    if (key && answer.status < 400) this.answersByKey.set(key, answer)
    if ((this.losesNextAnswer && method !== 'GET') || (key && key === this.lostKey)) {
      this.lostKey = this.losesNextAnswer ? key : undefined
      this.losesNextAnswer = false
      throw new TypeError('Failed to fetch')
    }
    const headers = { 'Content-Type': 'application/json' }
    return new Response(JSON.stringify(answer.body), { status: answer.status, headers })
  }

  private answer(method: string, path: string, body: Partial<Note>): Answer {
    if (path === '/notebooks' || path === '/tags') return { status: 200, body: [] }
    // Like older servers, which send no marker.
    if (path === '/knowledge-tree/') return { status: 200, body: { nodes: [] } }
    if (path === '/notes' && method === 'GET') {
      const rows = [...this.notes.values()]
        .filter(({ isTrashed }) => !isTrashed)
        .map(({ content: _content, ...row }) => row)
      return { status: 200, body: rows }
    }
    if (path === '/notes') {
      if (this.notes.has(body.id!)) return { status: 409, body: { error: 'exists', code: 'NOTE_ID_CONFLICT' } }
      const now = new Date().toISOString()
      return { status: 201, body: this.add({ ...body, id: body.id!, version: 1, createdAt: now, updatedAt: now }) }
    }
    const id = path.split('/')[2]!
    const note = this.notes.get(id)
    if (!note) return { status: 404, body: { error: 'gone' } }
    if (method === 'GET') return { status: 200, body: note }
    if (method === 'DELETE') {
      this.notes.delete(id)
      return { status: 200, body: {} }
    }
    const { version, unlessLocked, ...fields } = body as Partial<Note> & { unlessLocked?: boolean }
    const isTextChanged = fields.content !== undefined && fields.content !== note.content
    if (unlessLocked && note.isLocked && fields.isLocked !== 0 && isTextChanged) {
      return { status: 409, body: { error: 'locked', code: 'NOTE_LOCKED' } }
    }
    const isText = ['title', 'content', 'contentFormat'].some((name) => name in fields)
    const hasChanges = Object.entries(fields).some(([name, value]) => note[name as keyof Note] !== value)
    if (!hasChanges) return { status: 200, body: note }
    if (isText && version !== note.version) {
      return {
        status: 409,
        body: { error: 'Version conflict', code: 'VERSION_CONFLICT', currentVersion: note.version },
      }
    }
    const saved = { ...note, ...fields, version: note.version + (isText ? 1 : 0) }
    this.notes.set(id, saved)
    return { status: 200, body: saved }
  }
}

export const usedStorage = () => Object.values({ ...localStorage }).reduce((sum, text) => sum + text.length, 0)

/** Limits local storage to `limit` characters until the mock is restored. */
export function fillStorage(limit: number) {
  const setItem = Storage.prototype.setItem
  return vi.spyOn(Storage.prototype, 'setItem').mockImplementation(function (this: Storage, key, value) {
    if (usedStorage() - (this.getItem(key)?.length ?? 0) + value.length > limit) {
      throw new DOMException('full', 'QuotaExceededError')
    }
    setItem.call(this, key, value)
  })
}

export function signIn(userId: string): void {
  const payload = btoa(JSON.stringify({ userId, username: userId })).replace(/=+$/, '')
  localStorage.setItem('sorna-token', `h.${payload}.s`)
}

const channels: BroadcastChannel[] = []
const realtimeClients: RealtimeClient[] = []

class TestChannel extends BroadcastChannel {
  constructor(name: string) {
    super(name)
    channels.push(this)
  }

  override postMessage(message: unknown): void {
    if (channels.includes(this)) super.postMessage(message)
  }
}

/** Resolves once closed pages write nothing more: their pending work still completes in this process. */
export async function waitForIdlePages(): Promise<void> {
  let last = ''
  for (let unchangedCount = 0; unchangedCount < 4; ) {
    await new Promise((resolve) => setTimeout(resolve, 10))
    const stored = JSON.stringify({ ...localStorage })
    unchangedCount = stored === last ? unchangedCount + 1 : 0
    last = stored
  }
}

export function closeAllPages(): void {
  for (const channel of channels.splice(0)) channel.close()
  for (const client of realtimeClients.splice(0)) disconnectClient(client)
}

/** Disconnects a closed page's client without sending or receiving anything. */
function disconnectClient(client: RealtimeClient): void {
  client.emit = () => {}
  client.connect = () => {}
  client.disconnect()
}

/** Loads the client as a separate page. Earlier pages stay open. */
export async function openPage(userId = 'u1') {
  // Modules that another page is still loading would be loaded into this one, some of them twice.
  await vi.dynamicImportSettled()
  vi.resetModules()
  await import('@/allTexts')
  vi.stubGlobal('BroadcastChannel', TestChannel)
  const page = window as unknown as Record<string, unknown>
  for (const flag of ['SYNC_SAFETY', 'UPDATE_RESPONSE_GUARD', 'UPDATE_SERIAL_QUEUE']) {
    delete page[`__SORNA_NOTE_${flag}_V1__`]
  }
  // Only the note routes are needed.
  vi.doMock('@/api/client', async () => {
    const { noteRoutes } = await import('@/api/routes/notes')
    const { confirmedNoteWrites } = await import('@/api/apiExtensions')
    const getLinkedBlocks = async () => ({ blockIds: [] })
    return { api: { ...noteRoutes, ...confirmedNoteWrites, getLinkedBlocks } }
  })
  const offline = { ...(await import('./index')), ...(await import('./openNote')) }
  const { api } = await import('@/api/client')
  const { realtimeClient } = await import('@/api/realtime')
  realtimeClients.push(realtimeClient)
  const { registerApiServices } = await import('@/api/services')
  const { setCurrentUser } = await import('./store/db')
  const { pageId } = await import('./device/page')
  const { isServerOffline } = await import('@/lib/serverOffline')
  const { readTrace } = await import('./trace')
  registerApiServices(offline.offlineServices)
  await offline.recoverFromDisk()
  offline.startOffline()
  const channel = channels.at(-1)!
  function leave(): void {
    if (!channels.includes(channel)) return
    channel.postMessage({ kind: 'closed', page: pageId })
    channels.splice(channels.indexOf(channel), 1)
    channel.close()
    disconnectClient(realtimeClient)
  }
  offline.installSaveChain()
  setCurrentUser(userId)

  /** Stores a changed text as a draft and saves it, like the pane. Returns the saved note or the error code. */
  async function type(note: Note, content: string, title = note.title): Promise<Note | string> {
    const text = { title, content, contentText: content }
    const { id: noteId, version } = note
    const editorMode = note.contentFormat === 'markdown' ? 'md' : 'tiptap'
    offline.saveDraft({ noteId, editorMode, ...text, baseVersion: version, savedAt: Date.now() })
    try {
      const saved = await api.updateNote(noteId, { ...text, version, contentFormat: note.contentFormat })
      offline.clearDraft(noteId)
      return saved
    } catch (error) {
      return codeOf(error) ?? String(error)
    }
  }
  return { ...offline, api, type, pageId, leave, readTrace, isServerOffline }
}
