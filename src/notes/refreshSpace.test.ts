/*
 * Checks what makes the current space refresh: returning to the window, going online, polling in
 * the desktop shell and manual requests. The sync function is a mock and the clock is faked, so
 * the tests move time forward and count the calls.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { realtimeClient } from '@/api/realtime'
import { on } from '@/lib/events'
import { refreshCurrentSpace, refreshOnReturn } from './refreshSpace'

/**
 * `vi.mock` is moved above the imports, so the mock that it uses has to be created equally early.
 */
const { syncNow } = vi.hoisted(() => ({ syncNow: vi.fn() }))
vi.mock('@/offline', () => ({ SYNC_SNAPSHOT_APPLIED_EVENT: 'sorna:sync-snapshot-applied', syncNow }))

const done = { ok: true, pending: 0, versionConflicts: 0 }
const happen = (name: string) => window.dispatchEvent(new Event(name))
const wait = (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds)
let stop = () => {}
let morning = Date.now()

beforeEach(() => {
  // Each test starts long after the refreshes of the previous one.
  morning += 3_600_000
  vi.useFakeTimers({ now: morning })
  localStorage.setItem('sorna-token', 'h.e30.s')
  syncNow.mockReset().mockResolvedValue(done)
  stop = refreshOnReturn()
})
afterEach(() => {
  // Otherwise the listeners of earlier tests would react to the events of later ones.
  stop()
  delete window.sornaDesktop
  vi.useRealTimers()
})

async function comeBackAfter(milliseconds: number): Promise<void> {
  happen('blur')
  await wait(milliseconds)
  happen('focus')
  // Leaves time for a refresh that starts with a short delay after the focus.
  await wait(200)
}

it('refreshes when the user returns after a while, but not twice in a row', async () => {
  await comeBackAfter(500)
  expect(syncNow).not.toHaveBeenCalled()
  await comeBackAfter(1000)
  expect(syncNow).toHaveBeenCalledTimes(1)
  await comeBackAfter(1000)
  expect(syncNow).toHaveBeenCalledTimes(1)
  // More than five seconds after the first refresh, a new one is allowed again.
  await wait(4000)
  happen('online')
  await wait(100)
  expect(syncNow).toHaveBeenCalledTimes(2)
  // Outside the desktop shell nothing polls, so two idle minutes add no call.
  await wait(120_000)
  expect(syncNow).toHaveBeenCalledTimes(2)
  localStorage.removeItem('sorna-token')
  await comeBackAfter(1000)
  expect(syncNow).toHaveBeenCalledTimes(2)
})

it('polls every 30 seconds in the desktop shell', async () => {
  // The listeners from `beforeEach` were started without the desktop flag, so they are replaced.
  // In 61 seconds, polls are due at 30 and 60.
  stop()
  window.sornaDesktop = { isDesktop: true }
  stop = refreshOnReturn()
  await wait(61_000)
  expect(syncNow).toHaveBeenCalledTimes(2)
})

it('runs a manual refresh even during an automatic one, and notifies the page once', async () => {
  const notified: string[] = []
  const stops = [
    on('sorna:workspace-refresh-applied', (detail) => notified.push(detail?.reason ?? '')),
    realtimeClient.on('notes:imported', ({ reason, source }) => notified.push(`${source} ${reason}`)),
  ]
  let finish = (_: typeof done) => {}
  // Holds the first sync open until `finish` is called, so that both manual requests arrive while
  // it is running.
  syncNow.mockReturnValueOnce(
    new Promise((resolve) => {
      finish = resolve
    }),
  )
  const automatic = refreshCurrentSpace('window-focus')
  const asked = refreshCurrentSpace('manual', { force: true })
  const askedAgain = refreshCurrentSpace('manual')
  // An automatic refresh doesn't download whole spaces.
  expect(syncNow.mock.calls).toEqual([[{ isWished: false }]])
  happen('sorna:sync-snapshot-applied')
  finish(done)
  expect(await Promise.all([automatic, asked, askedAgain])).toEqual([done, done, done])
  // The two manual requests share one further sync, which starts after the automatic one.
  expect(syncNow.mock.calls).toEqual([[{ isWished: false }], [{ isWished: true }]])
  // One notice goes to the realtime client and one to the window, both with the manual reason,
  // although two syncs have run.
  expect(notified).toEqual(['workspace-refresh-bridge manual', 'manual'])
  for (const end of stops) end()
})
