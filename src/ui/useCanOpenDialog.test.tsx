/*
 * Tests when a dialog that opens by itself may appear, with a component that shows "News" as soon
 * as the hook allows it. Fake timers cover the waiting times, and keep running with real time so
 * that waiting queries can finish.
 */
import { act, cleanup, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { useCanOpenDialog } from './useCanOpenDialog'

beforeEach(() => void vi.useFakeTimers({ shouldAdvanceTime: true }))
afterEach(() => {
  cleanup()
  vi.useRealTimers()
})

function News({ isWanted }: { isWanted: boolean }) {
  const isShown = useCanOpenDialog(isWanted)
  return (
    <>
      <input aria-label="Folder" />
      {isShown && <p>News</p>}
    </>
  )
}

it('waits until the user has stopped typing, and then stays open', async () => {
  const user = userEvent.setup({ advanceTimers: vi.advanceTimersByTime })
  const { rerender } = render(<News isWanted={false} />)
  await user.type(screen.getByLabelText('Folder'), 'First fol')
  rerender(<News isWanted />)
  // 5 seconds would be enough elsewhere, but the focus is still in a text field, where 15 are
  // needed.
  await act(() => vi.advanceTimersByTimeAsync(5000))
  expect(screen.queryByText('News')).toBeNull()
  await user.keyboard('der{Enter}')
  act(() => screen.getByLabelText('Folder').blur())
  // The fake clock also advances by itself, so nothing is checked in between.
  await act(() => vi.advanceTimersByTimeAsync(2000))
  await screen.findByText('News')
  await user.type(screen.getByLabelText('Folder'), 'Second')
  expect(screen.getByText('News')).toBeTruthy()
})

it.each(['mount', 'splash screen'])('leaves the user time to begin to type after the %s', async (event) => {
  const splash = document.createElement('div')
  // The hook looks for this id and counts the time as active while the element exists.
  splash.id = 'app-boot-splash'
  if (event === 'splash screen') document.body.append(splash)
  let start = performance.now()
  render(<News isWanted />)
  if (event === 'splash screen') {
    await act(() => vi.advanceTimersByTimeAsync(2000))
    splash.remove()
    start = performance.now()
  }
  await screen.findByText('News', undefined, { timeout: 5000 })
  // It checks every 300 ms.
  expect(performance.now() - start).toBeGreaterThanOrEqual(1200)
})
