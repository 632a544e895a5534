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

it('leaves the user time to begin to type after the start', async () => {
  const start = performance.now()
  render(<News isWanted />)
  await screen.findByText('News', undefined, { timeout: 5000 })
  expect(performance.now() - start).toBeGreaterThanOrEqual(1500)
})
