/*
 * Drives the realtime client through connecting, losing and replacing its socket, with a scripted
 * socket in place of the browser's and a clock that moves only when a test advances it. The client
 * creates a socket, the test opens it, feeds it messages or drops it, and then checks what was
 * sent and which listeners ran. Most cases use a fresh client, but the page-wide one, the stored
 * token and the blocked flag are shared, so setup and teardown have to reset them.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import {
  base64ToBytes,
  bytesToBase64,
  installRealtimeClient,
  isRealtimeBlocked,
  RealtimeClient,
  realtimeClient,
} from './realtime'
import { registerApiServices } from './services'

/**
 * Records its instances and outgoing messages. `OPEN` has to exist here because the client
 * compares `readyState` with `WebSocket.OPEN`, which resolves to this class once the global is
 * replaced.
 */
class FakeSocket {
  static readonly OPEN = 1
  static all: FakeSocket[] = []
  readyState = 0
  sent: { type: string; [field: string]: unknown }[] = []
  onopen?: () => void
  onmessage?: (event: { data: unknown }) => void
  onclose?: () => void

  constructor(readonly url: string) {
    FakeSocket.all.push(this)
  }
  send(text: string) {
    this.sent.push(JSON.parse(text))
  }
  /**
   * Doesn't call `onclose`, unlike `drop`, which plays a connection lost from outside. The client
   * has already let go of a socket when it closes it, so it doesn't wait for that event.
   */
  close() {
    this.readyState = 3
  }
  open() {
    this.readyState = 1
    this.onopen?.()
  }
  receive(message: unknown) {
    this.onmessage?.({ data: typeof message === 'string' ? message : JSON.stringify(message) })
  }
  drop() {
    this.readyState = 3
    this.onclose?.()
  }
}

const newest = () => FakeSocket.all.at(-1) as FakeSocket
let client: RealtimeClient

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('WebSocket', FakeSocket)
  FakeSocket.all = []
  // The plus sign shows that the token is encoded: unescaped, a query string parser could read it
  // as a space.
  localStorage.setItem('sorna-token', 'a+b')
  client = new RealtimeClient()
})

afterEach(() => {
  // Runs before the real timers return, so that pending reconnects and heartbeats are cancelled.
  // It also sets the blocked flag back to false for the next test.
  client.disconnect()
  realtimeClient.disconnect()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

it.each([
  ['https://home.example/notes/', 'wss://home.example/notes/ws?token=a%2Bb'],
  ['home.example:8080/api', 'ws://home.example:8080/ws?token=a%2Bb'],
  ['', `${location.origin.replace('http', 'ws')}/ws?token=a%2Bb`],
])('derives the WebSocket URL from "%s"', (address, url) => {
  localStorage.setItem('sorna-server-url', address)
  expect(client.resolveWsUrl()).toBe(url)
})

it('connects after signing in, and restores subscriptions and presence after each reconnect', () => {
  localStorage.removeItem('sorna-token')
  client.subscribe('note:1')
  client.subscribe('note:2')
  client.unsubscribe('note:2')
  // Without a token there is no URL, so `subscribe` only remembers the room. `setPresence` below
  // then opens the first socket.
  expect(FakeSocket.all).toHaveLength(0)
  localStorage.setItem('sorna-token', 't')
  client.setPresence('1')
  client.setEditing('1', true)
  const wanted = [
    { type: 'subscribe', room: 'note:1' },
    { type: 'presence', noteId: '1', editing: true },
  ]
  newest().open()
  expect(newest().sent).toEqual(wanted)
  newest().drop()
  vi.advanceTimersByTime(2000)
  newest().open()
  expect(FakeSocket.all).toHaveLength(2)
  expect(newest().sent).toEqual(wanted)
})

it('reconnects after 2, 4, 8, 16 and then every 30 seconds', () => {
  client.connect()
  // The delay is 1000 ms times 2 to the number of failures, capped at 30 seconds: the fifth
  // failure would give 32. No socket opens here, as that would reset the count.
  for (const seconds of [2, 4, 8, 16, 30, 30]) {
    const count = FakeSocket.all.length
    newest().drop()
    vi.advanceTimersByTime(seconds * 1000 - 1)
    expect(FakeSocket.all).toHaveLength(count)
    vi.advanceTimersByTime(1)
    expect(FakeSocket.all).toHaveLength(count + 1)
  }
})

it('detects blocked WebSockets, but not while the server is offline', async () => {
  const server = vi.fn(() => Promise.reject(new TypeError('Failed to fetch')))
  vi.stubGlobal('fetch', server)
  client.connect()
  for (let tries = 0; tries < 6; tries += 1) {
    // The server responds again, while WebSockets still fail.
    if (tries === 3) vi.stubGlobal('fetch', async () => new Response())
    expect(isRealtimeBlocked.get()).toBe(false)
    newest().drop()
    // Must be the async variant, since the health check has to settle before the flag is read. By
    // the fourth round the delay has reached 30 seconds, so rounds four to six add one failure
    // each, and the third of these sets the flag.
    await vi.advanceTimersByTimeAsync(30_000)
  }
  expect(isRealtimeBlocked.get()).toBe(true)
  newest().open()
  expect(isRealtimeBlocked.get()).toBe(false)
})

it('replaces a dead socket, and one that never opens, within a minute', () => {
  client.connect()
  newest().open()
  for (let beats = 0; beats < 3; beats += 1) {
    vi.advanceTimersByTime(25_000)
    expect(newest().sent.at(-1)).toEqual({ type: 'ping' })
    newest().receive({ type: 'pong' })
  }
  // The ping after 25 seconds gets no answer, so the next beat at 50 seconds drops the socket, and
  // a new one follows 2 seconds later.
  vi.advanceTimersByTime(55_000)
  expect(FakeSocket.all.map(({ readyState }) => readyState)).toEqual([3, 0])
  // The second socket is given up 10 seconds after its creation, at 62 seconds. The third follows
  // 4 seconds later, at 66, and this step ends at 67.
  vi.advanceTimersByTime(12_000)
  expect(FakeSocket.all.map(({ readyState }) => readyState)).toEqual([3, 3, 0])
  newest().open()
  expect(client.isOpen()).toBe(true)
})

it('delivers messages despite invalid data and failing listeners', () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const heard = vi.fn()
  client.on('connected', () => {
    throw new Error('broken')
  })
  client.on('connected', heard)
  client.connect()
  newest().open()
  newest().receive('no json')
  // Valid JSON, but not an object, so it is discarded like the broken text before it.
  newest().receive('null')
  newest().receive({ type: 'connected', connectionId: 'c', userId: 'u', username: 'ada' })
  expect(heard).toHaveBeenCalledTimes(1)
  expect(log).toHaveBeenCalledTimes(1)
  expect([client.getConnectionId(), client.getSelfUserId()]).toEqual(['c', 'u'])
  // A new client has no id of its own yet and reads the one that the first client left in local
  // storage.
  expect(new RealtimeClient().getSelfUserId()).toBe('u')
  log.mockRestore()
})

it('replaces the socket after another sign-in, and ignores events of the old one', () => {
  const closed = vi.fn()
  client.on('close', closed)
  client.subscribe('note:1')
  const former = newest()
  former.open()
  client.followToken()
  // The token is unchanged, so the open socket stays.
  expect(former.readyState).toBe(1)
  localStorage.setItem('sorna-token', 'next')
  client.followToken()
  expect(former.readyState).toBe(3)
  newest().open()
  newest().receive({ type: 'connected', connectionId: 'new' })
  former.receive({ type: 'connected', connectionId: 'old' })
  former.drop()
  expect(newest().url).toContain('token=next')
  expect(client.isOpen()).toBe(true)
  expect(client.getConnectionId()).toBe('new')
  expect(closed).toHaveBeenCalledTimes(1)
})

it('signs out when the server ends the session, unless the user has signed in again since', () => {
  const ended = vi.fn()
  client.on('force-logout', ended)
  client.connect()
  newest().open()
  // Changed without `followToken`, as if another tab had signed in. The socket still carries the
  // former token, so the message only causes a reconnect.
  localStorage.setItem('sorna-token', 'next')
  newest().receive({ type: 'force-logout' })
  expect(ended).not.toHaveBeenCalled()
  expect(localStorage.getItem('sorna-token')).toBe('next')
  newest().open()
  newest().receive({ type: 'force-logout' })
  expect(ended).toHaveBeenCalledTimes(1)
  expect(localStorage.getItem('sorna-token')).toBeNull()
  vi.advanceTimersByTime(299)
  expect(FakeSocket.all).toHaveLength(2)
  // Stops just short of the 300 ms after which the page reloads, and discards that timer so that
  // it can't run in the test.
  vi.clearAllTimers()
})

it('restores its subscriptions when the user cancels leaving the page', () => {
  installRealtimeClient()
  realtimeClient.subscribe('note:1')
  newest().open()
  window.dispatchEvent(new Event('beforeunload'))
  expect(realtimeClient.isOpen()).toBe(false)
  // Leaving pauses the client, which keeps its rooms, and starts a timer of one second. The timer
  // only gets to run if the page stays.
  vi.advanceTimersByTime(1000)
  newest().open()
  expect(newest().sent).toEqual([{ type: 'subscribe', room: 'note:1' }])
  newest().receive({ type: 'connected', connectionId: 'c' })
  expect(window.__sornaGetConnectionId?.()).toBe('c')
  localStorage.removeItem('sorna-token')
  window.dispatchEvent(new Event('sorna:token-changed'))
  expect(realtimeClient.isOpen()).toBe(false)
})

it('encodes and decodes large updates', () => {
  // Longer than one slice of 32,768 bytes, so the text is joined from seven slices. The values
  // cover the full range of a byte.
  const bytes = Uint8Array.from({ length: 200_000 }, (_, index) => index % 256)
  expect(base64ToBytes(bytesToBase64(bytes))).toEqual(bytes)
})

it('reports the title that was entered here and not sent yet, not that of an earlier save', () => {
  registerApiServices({ mergeTitleWithUnsent: ({ id }, title) => (id === 'renamed' ? 'Holiday' : title) })
  const titles: unknown[] = []
  client.on('note:list-updated', ({ note }) => titles.push(note.title))
  client.connect()
  newest().open()
  for (const id of ['renamed', 'other'])
    newest().receive({ type: 'note:list-updated', note: { id, title: 'Untitled' } })
  expect(titles).toEqual(['Holiday', 'Untitled'])
  // The client looks the service up for each list update, so it would otherwise still rename notes
  // after this test.
  registerApiServices({ mergeTitleWithUnsent: undefined })
})
