/*
 * Checks the pure functions first, which turn counts, notes and queue items into what is
 * displayed, and then the `NetworkTracker` on fake time. For the tracker, the variables `queue`,
 * `answers` and `lastError` play the server and the stored changes: the mocks read them whenever
 * they are called, so a test changes the situation by assigning to them and then advancing the
 * clock. The steps in these tests build on each other, since elapsed time adds up. The last test
 * uses the real queue and replaces just the sending.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { realtimeClient } from '@/api/realtime'
import type { Note } from '@/api/records'
import * as offline from '@/offline'
import { enqueueOfflineWrite } from '@/offline/queue/coalesce'
import { buildOfflineIndicatorModel, isScreenUpToDate } from './indicatorModel'
import { type NetworkStatus, NetworkTracker } from './networkStatus'
import { describeItem } from './queuedItems'

/**
 * The state in which nothing is shown. Each case overrides what it needs; `suppressOffline` is
 * optional and left out.
 */
const quiet = {
  isOnline: true,
  isSyncingShown: false,
  waitingCount: 0,
  disabledCount: 0,
  stoppedCount: 0,
  orphanCount: 0,
  listedCount: 0,
  hasFailed: false,
  isRealtimeMissing: false,
}

// Name, overrides, and the expected tone and action, or null for hidden. Several cases fix the
// precedence: in "a refused change", 1 stopped change outranks 3 waiting ones. In "and another
// change waits", 2 waiting minus 1 disabled leaves 1 to send, and because something is listed, the
// action is `view`.
it.each([
  ['nothing waits', {}, null],
  ['no server', { isOnline: false, stoppedCount: 2 }, ['offline', 'none']],
  ['no server, on a phone', { isOnline: false, suppressOffline: true, hasFailed: true }, null],
  ['the first run', { isSyncingShown: true }, ['syncing', 'none']],
  ['a run while a change waits', { isSyncingShown: true, waitingCount: 1, listedCount: 1 }, ['pending', 'view']],
  ['a refused change', { waitingCount: 3, stoppedCount: 1, listedCount: 3 }, ['error', 'details']],
  ['words of a deleted task', { stoppedCount: 1, orphanCount: 1, listedCount: 1 }, ['error', 'view']],
  ['and a refused change', { stoppedCount: 2, orphanCount: 1, listedCount: 2 }, ['error', 'details']],
  ['lists that fail', { hasFailed: true }, ['error', 'retry']],
  ['words in a shared text', { waitingCount: 1 }, ['pending', 'none']],
  ['no line for what others write', { isRealtimeMissing: true }, ['noLine', 'none']],
  ['notes are switched off', { waitingCount: 1, disabledCount: 1 }, ['pending', 'none']],
  ['and another change waits', { waitingCount: 2, disabledCount: 1, listedCount: 1 }, ['pending', 'view']],
])('indicator: %s', (_name, input, expected) => {
  const model = buildOfflineIndicatorModel({ ...quiet, ...input })
  // A null model passes through `&&` unchanged and is compared with null directly.
  expect(model && [model.tone, model.action]).toEqual(expected)
})

it('considers the screen up to date once list and open note have loaded', () => {
  // Contains just the two fields that `isScreenUpToDate` reads.
  const note = (version: number) => ({ id: 'a', version }) as Note
  const state = { isLoading: false, notes: [note(3)], activeNote: note(3) }
  expect(isScreenUpToDate(state)).toBe(true)
  expect(isScreenUpToDate({ ...state, activeNote: null })).toBe(true)
  expect(isScreenUpToDate({ ...state, activeNote: note(2) })).toBe(false)
  expect(isScreenUpToDate({ ...state, isLoading: true })).toBe(false)
})

it('uses the known title for a change without one', () => {
  const item = { type: 'updateNote', body: { isPinned: 1 }, retryCount: 0 } as unknown as offline.OfflineQueueItem
  expect(describeItem(item, 'Plan')).toMatchObject({ title: 'Plan', preview: '' })
  const long = { ...item, body: { title: ' ', contentText: `a \n b${'c'.repeat(200)}` } }
  // A blank title is still a title that the change contains, so the known one must not replace it.
  expect(describeItem(long, 'Plan').title).not.toBe('Plan')
  // The whitespace around the line break shrinks to one space. "a b" has 3 characters, and 117
  // times "c" brings the preview to 120 before the ellipsis.
  expect(describeItem(long).preview).toMatch(/^a bc{117}…$/)
})

let queue: number
let answers: boolean
let lastError: string | null
let status: NetworkStatus
/**
 * A successful sync by default: it empties the queue and clears the error, as later assertions
 * expect.
 */
const sync = vi.fn(async () => {
  queue = 0
  lastError = null
  return { ok: true, pending: 0, versionConflicts: 0 }
})

beforeEach(() => {
  vi.useFakeTimers()
  sync.mockClear()
  queue = 0
  answers = true
  lastError = null
  vi.spyOn(offline, 'countQueuedWrites').mockImplementation(() => queue)
  vi.spyOn(offline, 'syncNow').mockImplementation(sync)
  vi.spyOn(offline, 'getSyncSummary').mockImplementation(
    () => ({ lastError }) as ReturnType<typeof offline.getSyncSummary>,
  )
  // A 404 is an answer too, and the tracker counts as online with it. Just a rejected request
  // stands for an unreachable server.
  vi.stubGlobal('fetch', async () => {
    if (!answers) throw new TypeError('refused')
    return new Response(null, { status: 404 })
  })
})

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

it('detects that the server went away and came back, sends waiting changes, and reports it once', async () => {
  const stop = new NetworkTracker((next) => {
    status = next
  }).start()
  // Advancing by 0 lets pending promises and timers that are due run, so the first request is
  // finished.
  await vi.advanceTimersByTimeAsync(0)
  expect(status.isOnline).toBe(true)
  expect(sync).not.toHaveBeenCalled()

  answers = false
  queue = 3
  await vi.advanceTimersByTimeAsync(30_000)
  // The first requests may have been lost.
  expect(status.isOnline).toBe(true)
  // 32 s after the answers stopped, the tracker has to report offline, but not yet at 30 s.
  await vi.advanceTimersByTimeAsync(2000)
  expect(status).toMatchObject({ isOnline: false, wasOffline: false })
  answers = true
  const reconnect = vi.spyOn(realtimeClient, 'retryNow')
  await vi.advanceTimersByTimeAsync(10_000)
  // `pendingCount` is 0 because the mocked sync has emptied the queue of 3, which took a single
  // call.
  expect(status).toEqual({ isOnline: true, wasOffline: true, pendingCount: 0 })
  // The realtime connection is open again, too.
  expect(reconnect).toHaveBeenCalled()
  expect(sync).toHaveBeenCalledTimes(1)
  // `wasOffline` is temporary and has to be gone by now, without another event.
  await vi.advanceTimersByTimeAsync(15_000)
  expect(status.wasOffline).toBe(false)

  // Nothing is waiting, but the last download failed: it is repeated automatically.
  lastError = 'no answer'
  await vi.advanceTimersByTimeAsync(60_000)
  // The repeated sync clears `lastError`, so the count stays at two for the rest of the minute.
  expect(sync).toHaveBeenCalledTimes(2)
  stop()
})

it('notices at once if another sync has reached the server', async () => {
  const stop = new NetworkTracker((next) => {
    status = next
  }).start()
  await vi.advanceTimersByTimeAsync(0)
  answers = false
  queue = 1
  await vi.advanceTimersByTimeAsync(39_000)
  expect(status.isOnline).toBe(false)
  answers = true
  // Plays a sync started elsewhere: the queue is already empty when the event arrives.
  queue = 0
  window.dispatchEvent(new Event(offline.SYNC_SNAPSHOT_APPLIED_EVENT))
  // No time passes here, so the event itself must trigger the check, not the next regular one.
  await vi.advanceTimersByTimeAsync(0)
  expect(status).toEqual({ isOnline: true, wasOffline: true, pendingCount: 0 })
  stop()
})

it('sends again at once if the connection comes back while a sync is failing', async () => {
  const stop = new NetworkTracker(() => {}).start()
  await vi.advanceTimersByTimeAsync(0)
  queue = 1
  // Takes 2 s and then reports failure. `setTimeout` hands its third argument to `resolve`.
  const failing = () => new Promise((resolve) => setTimeout(resolve, 2000, { ok: false, pending: 1 }))
  // Applies to one call. The next one uses the successful default again.
  sync.mockImplementationOnce(failing as typeof sync)
  window.dispatchEvent(new Event('online'))
  await vi.advanceTimersByTimeAsync(1000)
  // Arrives at 1 s, while the first sync runs until 2 s. The second sync has to follow right at
  // that point, without a pause.
  window.dispatchEvent(new Event('online'))
  await vi.advanceTimersByTimeAsync(1000)
  expect(sync).toHaveBeenCalledTimes(2)
  expect(queue).toBe(0)
  stop()
})

it('retries a new note soon after lost responses, then less and less often', async () => {
  const began = Date.now()
  // Seconds since the start of the test, one entry per attempt.
  const sentAt: number[] = []
  let isLost = true
  vi.spyOn(offline, 'sendQueue').mockImplementation(async () => {
    sentAt.push((Date.now() - began) / 1000)
    // The result reports a failure in both cases, so what ends the retries is the emptied queue.
    if (!isLost) offline.clearOfflineQueue()
    return { success: 0, failed: 1, remaining: 1 }
  })
  const stop = new NetworkTracker(() => {}).start()
  await vi.advanceTimersByTimeAsync(0)
  const write = (noteId: string) =>
    enqueueOfflineWrite({ type: 'createNote', noteId, url: '/notes', method: 'POST', body: { title: noteId } })
  write('first')
  await vi.advanceTimersByTimeAsync(8000)
  // The pauses double: 1, 2 and 4 s give attempts at 1, 3 and 7.
  expect(sentAt).toEqual([1, 3, 7])
  isLost = false
  await vi.advanceTimersByTimeAsync(12_000)
  // Written at 20 s. The attempt at 15 s, 8 s after the one before, has emptied the queue, so the
  // pauses start over and this note is sent 1 s later, at 21.
  write('second')
  await vi.advanceTimersByTimeAsync(2000)
  expect(sentAt).toEqual([1, 3, 7, 15, 21])
  stop()
})
