/*
 * Uses fake timers to check that a second call within the delay is published later, and not at all
 * once the database is closed.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { notifyImported } from './notifyImported'

afterEach(() => void vi.useRealTimers())

it('combines the notifications of one space, and sends none after the server has stopped', () => {
  vi.useFakeTimers()
  const publishTreeChanged = vi.fn()
  const db = { open: true }
  const services = { db, realtime: { publishTreeChanged } } as unknown as Parameters<typeof notifyImported>[0]
  const importTwice = () => {
    for (let count = 0; count < 2; count += 1) notifyImported(services, { userId: 'a', workspaceId: null, node: null })
  }
  importTwice()
  expect(publishTreeChanged).toHaveBeenCalledTimes(1)
  // Also runs the follow-up's own 4-second timer, which removes the entry of the space.
  vi.runAllTimers()
  expect(publishTreeChanged).toHaveBeenCalledTimes(2)
  importTwice()
  db.open = false
  vi.runAllTimers()
  expect(publishTreeChanged).toHaveBeenCalledTimes(3)
})
