/*
 * Checks that a page repeats its own queue changes after another window has stored the queue
 * without them, and that finished writes stay gone. Writes enqueued here are remembered by the
 * watcher, while `overwrite` plays the other window: it stores a queue directly, which no change
 * listener sees, sends the storage event and lets the delayed check run.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { signIn } from '../testBench'
import { enqueueOfflineWrite } from './coalesce'
import { loadOfflineQueue, type OfflineQueueItem, payloadKey, persistQueue, queueKey, removeQueueItem } from './items'
import { watchLostChanges } from './lostChanges'

watchLostChanges()

let minutes = 0

beforeEach(() => {
  minutes += 1
  // Earlier changes have expired.
  vi.useFakeTimers({ now: Date.now() + minutes * 60_000 })
  signIn('u1')
  persistQueue([])
})
afterEach(() => void vi.useRealTimers())

const write = (noteId: string, body: Record<string, unknown>) =>
  enqueueOfflineWrite({ type: 'updateNote', noteId, url: `/notes/${noteId}`, method: 'PUT', body })

const name = (title: string) => write('n1', { title, version: 1 })

/** Another window adds a write to its own, outdated state of the queue. */
async function overwrite(known: readonly OfflineQueueItem[]): Promise<string[]> {
  // One millisecond after this page's writes, so that a restored item is inserted before the pin
  // and the expected order is fixed.
  const now = Date.now() + 1
  const pin = { type: 'updateNote', noteId: 'n2', url: '/notes/n2', method: 'PUT', body: { isPinned: 1 } } as const
  persistQueue([...known, { ...pin, id: `${now}`, enqueuedAt: now, writtenAt: now, retryCount: 0, page: 'other' }])
  window.dispatchEvent(new StorageEvent('storage', { key: queueKey() }))
  // The check waits 300 to 600 ms, so it has run by then.
  await vi.advanceTimersByTimeAsync(1000)
  return loadOfflineQueue().map(({ noteId, body }) => `${noteId} ${body?.title ?? 'pinned'}`)
}

it('keeps the changes of two windows that write the queue at the same time', async () => {
  name('Plan')
  expect(await overwrite([])).toEqual(['n1 Plan', 'n2 pinned'])
  const known = loadOfflineQueue()
  name('Plan of May')
  expect(await overwrite(known)).toEqual(['n1 Plan of May', 'n2 pinned', 'n2 pinned'])
})

it('does not restore a completed write, whichever window has completed it', async () => {
  name('Plan')
  const [ended] = loadOfflineQueue()
  removeQueueItem(ended!.id)
  expect(await overwrite([ended!])).toEqual(['n2 pinned'])
  name('Plan of May')
  const { id, ...item } = loadOfflineQueue().find(({ noteId }) => noteId === 'n1')!
  const detail = { id, payload: payloadKey({ id, ...item }) }
  // The payload must equal that of the remembered item; otherwise the change stays remembered and
  // the write would come back.
  window.dispatchEvent(new CustomEvent('sorna:offline-write-ended', { detail }))
  expect(await overwrite([])).toEqual(['n2 pinned'])
})
