/*
 * Lets the same component fail in a page part and in a dialog, and checks that the page around
 * them stays, that the dialog can still be closed, and that a retry brings both contents back.
 */
import { fireEvent, render, screen } from '@testing-library/react'
import { useEffect } from 'react'
import { expect, it, vi } from 'vitest'
import { startI18n, t } from '@/i18n'
import { Dialog } from './Dialog'
import { ErrorBoundary } from './ErrorBoundary'

startI18n()

/**
 * Read by the effect of `Content` at each mount. It must be false before the retry clicks, or both
 * parts would fail again.
 */
let isBroken = true

function Content() {
  useEffect(() => {
    if (isBroken) throw new Error('no clean-up')
  }, [])
  return <p>content</p>
}

it('limits an error to the dialog or page part, and renders it again on retry', () => {
  // React logs errors caught by a boundary, which would clutter the test output.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const close = vi.fn()
  render(
    <>
      <p>the page</p>
      <ErrorBoundary>
        <Content />
      </ErrorBoundary>
      <Dialog open onOpenChange={close} title="Transfer">
        <Content />
      </Dialog>
    </>,
  )
  expect(screen.getByText('the page')).toBeTruthy()
  expect(screen.queryByText('content')).toBeNull()
  fireEvent.click(screen.getByRole('button', { name: t('common.close') }))
  expect(close).toHaveBeenCalledWith(false)
  isBroken = false
  for (const retry of screen.getAllByText(t('app.partFailed.retry'))) fireEvent.click(retry)
  expect(screen.getAllByText('content')).toHaveLength(2)
})
