/*
 * Checks the touch side of the menu gestures with fake timers: a long enough hold opens the menu
 * where the finger went down, while a short hold or a missing callback leaves the touch alone.
 */
import { cleanup, createEvent, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { useMenuGestures } from './useMenuGestures'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  cleanup()
  vi.useRealTimers()
})

function Entry({ open }: { open?: (x: number, y: number) => void }) {
  return (
    <button type="button" {...useMenuGestures(open)}>
      Garden
    </button>
  )
}

it.each([
  { held: 700, mayManage: true, opens: true },
  { held: 200, mayManage: true, opens: false },
  { held: 700, mayManage: false, opens: false },
])('a finger that rests opens the menu, and presses nothing when it leaves ($held ms, $mayManage)', (one) => {
  const open = vi.fn()
  // When mayManage is false, `open` isn't passed at all, so the hook gets undefined.
  render(<Entry {...(one.mayManage && { open })} />)
  const entry = screen.getByRole('button')
  fireEvent.touchStart(entry, { touches: [{ clientX: 20, clientY: 30 }] })
  vi.advanceTimersByTime(one.held)
  // Created apart from its dispatch so that defaultPrevented can be read afterwards.
  const lifted = createEvent.touchEnd(entry)
  fireEvent(entry, lifted)
  // A press timer that outlived the lift would fire here and add a call, which the 200 ms case
  // would show.
  vi.advanceTimersByTime(1000)
  expect(open.mock.calls).toEqual(one.opens ? [[20, 30]] : [])
  expect(lifted.defaultPrevented).toBe(one.opens)
})
