/*
 * Tests that a newer search replaces the previous one, either during the delay of a short query or
 * while its request is open. Timers are fake and `fetch` is a mock. All tests share one search
 * function, so its record of the latest call carries over between them, while mocks and timers are
 * reset.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createSupersedingSearch, searchDelayFor } from './supersedingSearch'

const server = vi.fn<typeof fetch>()
const plain = vi.fn(async (_query: string) => [])
const search = createSupersedingSearch(plain)
const asked = () => server.mock.calls.map(([url]) => String(url))

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('fetch', server)
  plain.mockClear()
  server.mockReset().mockImplementation(async () => new Response('[]'))
})

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

it('delays only queries of one or two letters or digits', () => {
  // ' Ab ' counts as two letters after trimming, 'a b' as three characters. 'a-' contains a
  // character that is neither letter nor digit, and one Chinese character is enough to search at
  // once.
  const delays = Object.fromEntries(
    ['a', ' Ab ', 'é1', 'abc', 'a b', '字', 'a字', 'a-'].map((q) => [q, searchDelayFor(q)]),
  )
  expect(delays).toEqual({ a: 420, ' Ab ': 420, é1: 420, abc: 0, 'a b': 0, 字: 0, a字: 0, 'a-': 0 })
})

it('sends one request, for the last query', async () => {
  // The expectation is attached before the second search starts, or the rejection would be
  // unhandled for a moment.
  const first = expect(search('a')).rejects.toMatchObject({ name: 'AbortError', message: 'Search superseded' })
  await vi.advanceTimersByTimeAsync(300)
  const second = search('ab')
  await first
  // The delay starts again with the second query: nothing is sent after 419 ms, and the request
  // goes out at 420.
  await vi.advanceTimersByTimeAsync(419)
  expect(asked()).toEqual([])
  await vi.advanceTimersByTimeAsync(1)
  await expect(second).resolves.toEqual([])
  expect(asked()).toEqual(['/api/search?q=ab'])
})

it('aborts an open request for a newer search, also an empty one', async () => {
  server.mockImplementation(
    (_url, init) =>
      new Promise((_resolve, reject) => {
        // Like the real `fetch`, the mock has to reject on abort, or the first search would never
        // settle.
        init?.signal?.addEventListener('abort', () => reject(new DOMException('aborted', 'AbortError')))
      }),
  )
  const first = expect(search('first')).rejects.toMatchObject({ name: 'AbortError' })
  await expect(search('  ')).resolves.toEqual([])
  await first
  // An abort isn't a failed request, so it must not start the fallback.
  expect(plain).not.toHaveBeenCalled()
})

it('stops waiting when the caller aborts', async () => {
  const caller = new AbortController()
  const left = expect(search('a', { signal: caller.signal })).rejects.toMatchObject({ name: 'AbortError' })
  caller.abort()
  await left
  await vi.runAllTimersAsync()
  expect(asked()).toEqual([])
})

it('calls the plain search once if the request fails', async () => {
  server.mockImplementation(async () => new Response('{}', { status: 500 }))
  await expect(search('word')).resolves.toEqual([])
  expect(plain.mock.calls).toEqual([['word']])
})
