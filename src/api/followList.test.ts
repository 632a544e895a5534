/*
 * Drives `followList` with fake timers and a `read` that stays pending until the test answers it.
 * The length of `answers` is thus the number of reads started so far, and each step checks whether
 * its trigger added one.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { isServerOffline } from '@/lib/serverOffline'
import { callServer } from './callServer'
import { followList } from './followList'
import { realtimeClient } from './realtime'

afterEach(() => vi.useRealTimers())

it('never reads in parallel, and reads again after a failure, an unconfirmed write or an outage without WebSocket', async () => {
  vi.useFakeTimers()
  const answers: ((isRead: boolean) => void)[] = []
  const stop = followList('tasks', () => new Promise((resolve) => answers.push(resolve)))
  const change = () => realtimeClient.emit('tasks:changed', { workspaceId: null, taskIds: ['a'] })
  const answer = async (isRead: boolean) => {
    answers.at(-1)?.(isRead)
    // Advancing by zero lets the promise callbacks run, so that a follow-up read has started
    // before the next check.
    await vi.advanceTimersByTimeAsync(0)
  }
  for (let count = 0; count < 3; count += 1) change()
  // The first change starts a read, the other two only mark it as stale. Together they cause one
  // more read.
  expect(answers).toHaveLength(1)
  await answer(true)
  expect(answers).toHaveLength(2)
  await answer(false)
  expect(answers).toHaveLength(2)
  await vi.advanceTimersByTimeAsync(1000)
  expect(answers).toHaveLength(3)
  await answer(true)
  // The server may have applied this write, and doesn't notify this page of its own changes.
  const lost = { token: null, method: 'DELETE', send: () => Promise.reject(new TypeError('Failed to fetch')) }
  await expect(callServer('/api/task-templates/1', lost, () => {})).rejects.toThrow()
  expect(answers).toHaveLength(4)
  await answer(true)
  isServerOffline.set(true)
  isServerOffline.set(false)
  expect(answers).toHaveLength(5)
  stop()
  // A failed read would normally be retried, but not after `stop`.
  await answer(false)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(answers).toHaveLength(5)
})
