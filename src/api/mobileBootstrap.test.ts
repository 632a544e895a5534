/*
 * Tests the phone's combined start response through the page's `fetch`, with a stub as the server.
 * The stub answers the combined route with a record and every other route with 'network', so each
 * result shows where it came from, and `asked` shows what was requested. The cache and the start
 * state belong to the module and outlive a test, so each test begins by announcing a changed
 * token, which resets both.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { announce } from '@/lib/events'
import { installMobileWebStartupBootstrap } from './mobileBootstrap'
import { realtimeClient } from './realtime'

/** Requested paths, and the response for each. */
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
  // Only the date is faked, and it stands still until a test sets it. Real timers keep running,
  // which the time limit for waiting reads needs.
  vi.useFakeTimers({ toFake: ['Date'] })
  vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue('Android Mobile')
  asked = []
  answer = (path) => Response.json(isRecord(path) ? record('Record') : 'network')
  vi.stubGlobal('fetch', async (address: string) => {
    const path = String(address).replace(/^.*\/api/, '')
    asked.push(path)
    return answer(path)
  })
  // With the flag still set, the installation would do nothing and the new stub would stay
  // unwrapped.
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

it('answers the lists at start from one response, for a limited time', async () => {
  // None of these reads names a workspace, so all three use the entry of the personal one and
  // share its request.
  const answers = await Promise.all([names(), read('/tags'), read('/user-preferences')])
  expect(answers).toEqual([['Record'], [], {}])
  expect(asked).toEqual(['/user-preferences/mobile-bootstrap?workspaceId=personal&notes=0'])
  // Other reads, and those with `no-store`, go to the server.
  for (const path of ['/notes', '/user-preferences?x=1', '/notes/a']) {
    expect(await read(path), path).toBe('network')
  }
  expect(await read('/notebooks', { cache: 'no-store' })).toBe('network')
  // 21 seconds exceed the default maximum age of 20, but not the 300 of the share status, which is
  // still answered from the record.
  vi.setSystemTime(Date.now() + 21_000)
  expect([await names(), await read('/shares/status/batch')]).toEqual(['network', ['a']])
})

it('discards the cached lists after a write, a realtime message or another sign-in', async () => {
  const invalidations: Record<string, () => unknown> = {
    write: () => read('/notes/a', { method: 'PUT' }),
    'live message': () => realtimeClient.emit('note:list-updated', { note: { id: 'a' } }),
  }
  for (const invalidate of Object.values(invalidations)) {
    announce('sorna:token-changed')
    expect(await names()).toEqual(['Record'])
    await invalidate()
    // Clearing the cache also ends the start phase, so this read goes to its own route and no new
    // combined request is made.
    expect(await names()).toEqual('network')
  }
  announce('sorna:token-changed')
  answer = () => Response.json(record('Of another user'))
  expect(await names()).toEqual(['Of another user'])
})

it('loads a list from its own route if the combined response is slow', async () => {
  // The combined response never settles, so this test really waits the 1.5 seconds after which a
  // read asks its own route.
  answer = (path) => (isRecord(path) ? new Promise<Response>(() => {}) : Response.json('network'))
  expect(await names()).toBe('network')
})

it('uses the normal routes if the server doesn’t support the combined response', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // A missing route, an unknown schema version and a failed connection must all end the same way.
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
    // The failed entry stays in the cache, so the second read doesn't repeat the combined request.
    expect(asked.filter(isRecord)).toHaveLength(1)
  }
  // At exactly 8000 ms the failed entry is dropped. The start phase still lasts, as nothing has
  // cleared the cache, so the combined route is asked a second time.
  vi.setSystemTime(Date.now() + 8000)
  await names()
  expect(asked.filter(isRecord)).toHaveLength(2)
})
