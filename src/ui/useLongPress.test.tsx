/*
 * Tests the two timers of a long press, of 550 and 50 ms, with a fake clock.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, expect, it, vi } from 'vitest'
import { useLongPress } from './useLongPress'

afterEach(() => {
  cleanup()
  vi.useRealTimers()
})

const Button = ({ onPress }: { onPress(): void }) => <button type="button" {...useLongPress(onPress)} />

it('opens nothing after a short tap whose end reaches a busy page late', () => {
  vi.useFakeTimers()
  const onPress = vi.fn()
  render(<Button onPress={onPress} />)
  const button = screen.getByRole('button')
  const press = () => fireEvent.touchStart(button, { touches: [{ clientX: 5, clientY: 5 }] })
  press()
  // The page was busy: the overdue timer runs before the event that was waiting.
  act(() => void vi.runOnlyPendingTimers())
  // Only the first timer has run. The end of the touch arrives during the second one and cancels
  // it.
  fireEvent.touchEnd(button)
  vi.runAllTimers()
  expect(onPress).not.toHaveBeenCalled()

  press()
  // 550 + 50 ms: without an end of the touch, both timers run.
  vi.advanceTimersByTime(600)
  expect(onPress).toHaveBeenCalledOnce()
})
