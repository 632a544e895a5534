/*
 * Drives the report of unsent changes with fake timers and a real queue, checking when it starts,
 * stays and ends. Each test follows the queue from an empty state and stops afterwards.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { enqueueOfflineWrite } from '../queue/coalesce'
import { clearOfflineQueue, markFeatureDisabled } from '../queue/items'
import { followLongWait, longWait } from './longWait'

let stop: () => void
beforeEach(() => {
  vi.useFakeTimers()
  clearOfflineQueue()
  stop = followLongWait()
})
afterEach(() => {
  stop()
  vi.useRealTimers()
})

const write = () =>
  enqueueOfflineWrite({ type: 'updateNote', noteId: 'n1', url: '/notes/n1', method: 'PUT', body: { isPinned: 1 } })

it('reports unsent changes once nothing was sent for a while, until everything is sent', () => {
  const said: number[] = []
  const leave = longWait.subscribe(() => said.push(longWait.get().count))
  // On a bad connection, every second attempt succeeds.
  for (let seconds = 0; seconds < 60; seconds += 3) {
    write()
    // Two seconds are less than the report delay of 8, and emptying the queue restarts it.
    vi.advanceTimersByTime(2000)
    clearOfflineQueue()
    vi.advanceTimersByTime(1000)
  }
  expect(said).toEqual([])
  write()
  vi.advanceTimersByTime(9000)
  expect(said).toEqual([1])
  for (let seconds = 0; seconds < 60; seconds += 3) {
    clearOfflineQueue()
    // Two empty seconds are less than the end delay of 5, so the report stays.
    vi.advanceTimersByTime(2000)
    write()
    vi.advanceTimersByTime(1000)
  }
  expect(said).toEqual([1])
  clearOfflineQueue()
  vi.advanceTimersByTime(6000)
  expect(said).toEqual([1, 0])
  leave()
})

it('reports at once that notes are disabled, even while the user keeps typing', () => {
  write()
  vi.advanceTimersByTime(1000)
  expect(longWait.get().count).toBe(0)
  // Only one second has passed, but waiting longer wouldn't help.
  markFeatureDisabled('n1')
  expect(longWait.get()).toMatchObject({ count: 1, disabledCount: 1 })
})
