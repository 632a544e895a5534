import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { announce } from '@/lib/events'
import { installMobileWebStartupBootstrap } from './mobileBootstrap'
import { realtimeClient } from './realtime'

/** The server's answers by path; each call is noted. */
let asked: string[]
let answer: (path: string) => Response | Promise<Response>
const record = (name: string) => ({
  schemaVersion: 1,
  workspaceId: 'personal',
  sharedNoteIds: ['a'],
  sharedNotebooks: [],
  preferences: {},
  notes: [],
  notebooks: [{ id: 'a', name }],
  tags: [],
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
const names = async () => {
  const notebooks = await read('/notebooks')
  return notebooks === 'network' ? notebooks : notebooks.map(({ name }: { name: string }) => name)
}

it('answers the first lists from one request, for a short time', async () => {
  const answers = await Promise.all([names(), read('/tags'), read('/user-preferences')])
  expect(answers).toEqual([['Record'], [], {}])
  expect(asked).toEqual(['/user-preferences/mobile-bootstrap?workspaceId=personal&notes=0'])
  // What it can't answer, or what has to be the server's word of now, goes on.
  for (const path of ['/notes', '/user-preferences?x=1', '/notes/a']) {
    expect(await read(path), path).toBe('network')
  }
  expect(await read('/notebooks', { cache: 'no-store' })).toBe('network')
  vi.setSystemTime(Date.now() + 21_000)
  expect([await names(), await read('/shares/status/batch')]).toEqual(['network', ['a']])
})

it('gives nothing from before a write, a live message or another sign-in', async () => {
  const news: Record<string, () => unknown> = {
    write: () => read('/notes/a', { method: 'PUT' }),
    'live message': () => realtimeClient.emit('note:list-updated', { note: { id: 'a' } }),
  }
  for (const happen of Object.values(news)) {
    announce('sorna:token-changed')
    expect(await names()).toEqual(['Record'])
    await happen()
    expect(await names()).toEqual('network')
  }
  announce('sorna:token-changed')
  answer = () => Response.json(record('Of another user'))
  expect(await names()).toEqual(['Of another user'])
})

it('keeps no list waiting for a slow record longer than a moment', async () => {
  answer = (path) => (isRecord(path) ? new Promise<Response>(() => {}) : Response.json('network'))
  expect(await names()).toBe('network')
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
    expect([await names(), await names()]).toEqual(['network', 'network'])
    expect(asked.filter(isRecord)).toHaveLength(1)
  }
  vi.setSystemTime(Date.now() + 8000)
  await names()
  expect(asked.filter(isRecord)).toHaveLength(2)
})
