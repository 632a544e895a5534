// @vitest-environment jsdom
import { act, renderHook } from '@testing-library/react'
import { afterEach, expect, it, vi } from 'vitest'
import { useClock, useToday } from './clock'

afterEach(() => {
  vi.useRealTimers()
})

it('turns with the minute and the day, also after a sleep', () => {
  // At 23:58:30 the first tick is 30 seconds away, because the timer aims at the next full minute.
  vi.useFakeTimers({ now: new Date(2026, 4, 8, 23, 58, 30) })
  const begun = Date.now()
  const minutes = () => Math.floor((Date.now() - begun) / 60_000)
  const { result } = renderHook(() => [useToday(), useClock(minutes)])
  expect(result.current).toEqual(['2026-05-08', 0])
  // Ticks run at 23:59 and 00:00. By then 90 seconds have passed, which rounds down to 1.
  act(() => void vi.advanceTimersByTime(90_000))
  expect(result.current).toEqual(['2026-05-09', 1])
  // Nothing runs while the device sleeps.
  vi.setSystemTime(new Date(2026, 4, 10, 8))
  // Setting the system time fires no timers, so only the focus listener can bring the new day.
  act(() => void window.dispatchEvent(new Event('focus')))
  expect(result.current[0]).toBe('2026-05-10')
})
