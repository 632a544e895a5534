import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { announce } from '@/lib/events'
import { installMobileWebStartupBootstrap } from './mobileBootstrap'
import { realtimeClient } from './realtime'

/** The server's answers by path; each call is noted. */
let asked: string[]
let answer: (path: string) => Response | Promise<Response>
const record = (title: string) => ({
  ...{ schemaVersion: 1, workspaceId: 'personal', sharedNoteIds: ['a'], sharedNotebooks: [], preferences: {} },
  ...{ notes: [{ id: 'a', title }], notebooks: [], tags: [] },
})
const isRecord = (path: string) => path.startsWith('/user-preferences/mobile-bootstrap')

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'] })
  vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue('Android Mobile')
  asked = []
  answer = (path) => Response.json(isRecord(path) ? record('Record') : 'network')
  vi.stubGlobal('fetch', async (address: string) => {
    const path = String(address).replace(/^.*\/api/, '')
    asked.push(path)
    return answer(path)
  })
  Reflect.deleteProperty(window, '__sornaMobileWebStartupBridgeInstalled')
  installMobileWebStartupBootstrap()
  announce('sorna:token-changed')
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const read = async (path: string, init?: RequestInit) => (await fetch(`/api${path}`, init)).json()
const titles = async () => {
  const notes = await read('/notes?sortBy=manual')
  return notes === 'network' ? notes : notes.map(({ title }: { title: string }) => title)
}

it('answers the first lists from one request, for a short time', async () => {
  const answers = await Promise.all([titles(), read('/notebooks'), read('/tags'), read('/user-preferences')])
  expect(answers).toEqual([['Record'], [], [], {}])
  expect(asked).toEqual(['/user-preferences/mobile-bootstrap?workspaceId=personal'])
  // What it can't answer, or what has to be the server's word of now, goes on.
  for (const path of ['/notes?search=x', '/notes?isTrashed=1', '/user-preferences?x=1', '/notes/a']) {
    expect(await read(path), path).toBe('network')
  }
  expect(await read('/notes', { cache: 'no-store' })).toBe('network')
  vi.setSystemTime(Date.now() + 21_000)
  expect([await titles(), await read('/shares/status/batch')]).toEqual(['network', ['a']])
})

it('gives nothing from before a write, a live message or another sign-in', async () => {
  const news: Record<string, () => unknown> = {
    write: () => read('/notes/a', { method: 'PUT' }),
    'live message': () => realtimeClient.emit('note:list-updated', { note: { id: 'a' } }),
    'other user': () => announce('sorna:token-changed'),
  }
  for (const [name, happen] of Object.entries(news)) {
    await titles()
    await happen()
    answer = (path) => Response.json(isRecord(path) ? record(name) : 'network')
    expect(await titles()).toEqual([name])
  }
})

it('keeps no list that was read while a write was under way', async () => {
  let finishWrite = (_: Response) => {}
  answer = (path) => {
    if (path === '/notes') return new Promise<Response>((resolve) => (finishWrite = resolve))
    return Response.json(record('Before'))
  }
  const writing = read('/notes', { method: 'POST' })
  expect(await titles()).toEqual(['Before'])
  finishWrite(Response.json({}))
  await writing
  answer = () => Response.json(record('After'))
  expect(await titles()).toEqual(['After'])
})

it('keeps short lists waiting for a slow record only for a moment', async () => {
  let arrive = (_: Response) => {}
  answer = (path) =>
    isRecord(path) ? new Promise<Response>((resolve) => (arrive = resolve)) : Response.json('network')
  const [notes, notebooks] = [titles(), read('/notebooks')]
  expect(await notebooks).toBe('network')
  arrive(Response.json(record('Late')))
  expect(await notes).toEqual(['Late'])
})

it('tells whoever waits for the whole list that a long record goes on arriving', async () => {
  const bytes = new TextEncoder().encode(JSON.stringify(record('Slow')))
  let send = (_from: number, _to?: number) => {}
  answer = () =>
    new Response(
      new ReadableStream({
        start(line) {
          send = (from, to) => line.enqueue(bytes.slice(from, to))
        },
      }),
    )
  const response = await fetch('/api/notes')
  const reader = response.body?.getReader()
  const next = async () => new TextDecoder().decode((await reader?.read())?.value)
  send(0, 20)
  expect(await next()).toBe(' ')
  expect(asked).toHaveLength(1)
  await reader?.cancel()
  // Whoever has given up is not told any more.
  send(20)
})

it('stays out of the way of a server without such a record', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const refusals = [
    () => new Response('', { status: 404 }),
    () => Response.json({ ...record('New'), schemaVersion: 2 }),
    () => Promise.reject(new TypeError('Failed to fetch')),
  ]
  for (const refuse of refusals) {
    announce('sorna:token-changed')
    asked = []
    answer = (path) => (isRecord(path) ? refuse() : Response.json('network'))
    expect([await titles(), await titles()]).toEqual(['network', 'network'])
    expect(asked.filter(isRecord)).toHaveLength(1)
  }
  vi.setSystemTime(Date.now() + 8000)
  await titles()
  expect(asked.filter(isRecord)).toHaveLength(2)
})
