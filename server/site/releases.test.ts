/*
 * Runs `createReleases` against a real HTTP server on this machine. Each test sets the server's
 * behavior through `answer`, and `asked` counts the requests that arrive, which shows whether the
 * cache was used. The hooks open the server on a free port before each test and close it
 * afterwards.
 */
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createReleases } from './releases'

let answer: RequestListener
let asked: number
const host = createServer((request, response) => {
  asked += 1
  answer(request, response)
})

let address: string

beforeEach(async () => {
  asked = 0
  await new Promise<void>((done) => host.listen(0, '127.0.0.1', done))
  address = `http://127.0.0.1:${(host.address() as AddressInfo).port}/latest`
  // Only `Date` is faked. The tests can jump past a cache lifetime while the network requests go
  // on in real time.
  vi.useFakeTimers({ toFake: ['Date'] })
})
afterEach(async () => {
  vi.useRealTimers()
  // `fetch` keeps connections open for reuse, and `close` would wait for them.
  host.closeAllConnections()
  await new Promise((done) => host.close(done))
})

/**
 * The second asset has no download address, so the expected release lacks it.
 */
const document = {
  tag_name: 'v1.2.0',
  name: 'Spring',
  html_url: 'https://releases.example/1.2.0',
  assets: [{ name: 'sorna.apk', size: 5, browser_download_url: 'https://releases.example/sorna.apk' }, { name: 'odd' }],
}

it('shares one request between all clients, and repeats it after 15 minutes', async () => {
  answer = (_, response) => response.end(JSON.stringify(document))
  const latest = createReleases(address)
  // The second call begins while the first request is still pending and has to get the same
  // promise.
  const [release] = await Promise.all([latest(), latest()])
  expect(release).toEqual({
    available: true,
    version: '1.2.0',
    tag: 'v1.2.0',
    name: 'Spring',
    htmlUrl: 'https://releases.example/1.2.0',
    assets: [{ name: 'sorna.apk', size: 5, browserDownloadUrl: 'https://releases.example/sorna.apk' }],
  })
  vi.advanceTimersByTime(14 * 60_000)
  await latest()
  expect(asked).toBe(1)
  // Now 16 minutes have passed since the answer, more than the lifetime of 15.
  vi.advanceTimersByTime(2 * 60_000)
  await latest()
  expect(asked).toBe(2)
})

it.each<[string, RequestListener, string]>([
  ['a refusal', (_, response) => response.writeHead(503).end(), 'HTTP 503'],
  ['something else', (_, response) => response.end('<html>'), 'unreadable'],
  ['a list', (_, response) => response.end('[]'), 'unreadable'],
  ['an endless document', (_, response) => response.end(`"${'x'.repeat(2 ** 20)}"`), 'unreadable'],
  ['a broken line', (_, response) => response.destroy(), 'unreachable'],
])('says why there is none after %s, and asks again after a minute', async (_, answering, reason) => {
  answer = answering
  const latest = createReleases(address)
  expect(await latest()).toEqual({ available: false, reason })
  expect(await latest()).toEqual({ available: false, reason })
  expect(asked).toBe(1)
  // One second more than a failure is kept.
  vi.advanceTimersByTime(61_000)
  answer = (_, response) => response.end(JSON.stringify(document))
  expect(await latest()).toMatchObject({ available: true })
})

it('reports that no address is configured', async () => {
  expect(await createReleases(undefined)()).toEqual({ available: false, reason: 'not_configured' })
})
