/*
 * Runs the auto-lock on fake timers, with the real store of folder tokens and real window events.
 * Each test starts the lock, stores tokens, moves the clock and then compares the reasons that the
 * lock events carried. `stop` keeps the function that ends the current lock, so that its listeners
 * don't react to the next test.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { getUnlockedFolderIds, setFolderUnlockToken } from '@/api/folderUnlock'
import { startFolderAutoLock } from './folderAutoLock'

const minute = 60_000
/**
 * Shaped like a JWT, with the payload in the middle part. `exp` counts in seconds, so the tests
 * divide `Date.now()` by 1000.
 */
const tokenOf = (payload: object) => `x.${btoa(JSON.stringify({ userId: 'ada', ...payload }))}.x`
const reasons: string[] = []
const noteReason = (event: Event) => reasons.push((event as CustomEvent<{ reason: string }>).detail.reason)
let stop = () => {}

beforeEach(() => {
  vi.useFakeTimers()
  localStorage.setItem('sorna-token', tokenOf({}))
  reasons.length = 0
  window.addEventListener('sorna:knowledge-tree-password-locked', noteReason)
})
afterEach(() => {
  stop()
  window.removeEventListener('sorna:knowledge-tree-password-locked', noteReason)
  vi.useRealTimers()
})

describe('unlocked folders', () => {
  it('lock after idle time, which restarts with every key press', () => {
    stop = startFolderAutoLock({ idleMinutes: 15, lockOnBackground: true })
    setFolderUnlockToken('notebook:a', tokenOf({}))
    // The key press at minute 14 moves the deadline from minute 15 to 29. Minute 28 is therefore
    // still unlocked, and minute 30 is past it.
    vi.advanceTimersByTime(14 * minute)
    window.dispatchEvent(new KeyboardEvent('keydown'))
    vi.advanceTimersByTime(14 * minute)
    expect(getUnlockedFolderIds().size).toBe(1)
    vi.advanceTimersByTime(2 * minute)
    expect(reasons).toEqual(['idle'])
  })

  it('lock together when the first token expires', () => {
    stop = startFolderAutoLock({ idleMinutes: 0, lockOnBackground: false })
    setFolderUnlockToken('notebook:a', tokenOf({ exp: Date.now() / 1000 + 600 }))
    // Far longer than one timer can wait. The first token ends at minute 10, and its single event
    // locks both folders.
    setFolderUnlockToken('notebook:b', tokenOf({ exp: Date.now() / 1000 + 10 ** 8 }))
    vi.advanceTimersByTime(9 * minute)
    expect(reasons).toEqual([])
    vi.advanceTimersByTime(2 * minute)
    expect(reasons).toEqual(['expired'])
  })

  it.each([
    ['a timer', () => vi.advanceTimersByTime(6 * minute), 'idle'],
    ['a key press', () => window.dispatchEvent(new KeyboardEvent('keydown')), 'expired'],
  ])('lock when %s comes first after a sleep that outlasted their keys', (_what, wake, reason) => {
    stop = startFolderAutoLock({ idleMinutes: 5, lockOnBackground: false })
    setFolderUnlockToken('notebook:a', tokenOf({ exp: Date.now() / 1000 + 3600 }))
    // Moves the clock without running timers, as a sleep does. The old timer still carries `idle`,
    // whereas a key press first renews the idle time, which leaves only the expired token as a
    // reason.
    vi.setSystemTime(Date.now() + 600 * minute)
    wake()
    expect(reasons).toEqual([reason])
  })

  it('lock after five minutes in the background, not after four', () => {
    stop = startFolderAutoLock({ idleMinutes: 0, lockOnBackground: true })
    setFolderUnlockToken('notebook:a', tokenOf({}))
    window.dispatchEvent(new Event('blur'))
    // Four minutes are too short, and the return clears the start time. The second blur counts its
    // own five minutes.
    vi.advanceTimersByTime(4 * minute)
    window.dispatchEvent(new Event('focus'))
    vi.advanceTimersByTime(10 * minute)
    expect(reasons).toEqual([])
    window.dispatchEvent(new Event('blur'))
    vi.advanceTimersByTime(5 * minute)
    expect(reasons).toEqual(['background'])
  })
})
