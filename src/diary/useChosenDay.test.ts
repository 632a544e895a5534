/*
 * Runs the hook under a fake clock that moves from 22:00 to 8:00 the next morning.
 */
import { act, renderHook } from '@testing-library/react'
import { afterEach, expect, it, vi } from 'vitest'
import { useChosenDay } from './useChosenDay'

afterEach(() => vi.useRealTimers())

it('changes to the new day when the user returns the next morning, unless another day was chosen', () => {
  vi.useFakeTimers({ now: new Date(2025, 5, 11, 22) })
  const { result } = renderHook(useChosenDay)
  vi.setSystemTime(new Date(2025, 5, 12, 8))
  // Time alone changes nothing; the day moves on only once `followToday` is called.
  expect(result.current.day).toBe('2025-06-11')
  act(() => result.current.followToday())
  expect(result.current.day).toBe('2025-06-12')
  act(() => result.current.choose('2025-06-10'))
  act(() => result.current.followToday())
  expect(result.current.day).toBe('2025-06-10')
})
