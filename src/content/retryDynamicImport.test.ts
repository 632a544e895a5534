/*
 * Runs the retry loop on a stub that fails twice with module-load messages, then with an unrelated
 * error that must pass through.
 */
import { expect, it, vi } from 'vitest'
import { retryDynamicImport } from './retryDynamicImport'

it('retries failed module loads when the connection is back, but throws other errors', async () => {
  const work = vi
    .fn()
    .mockRejectedValueOnce(new TypeError('Failed to fetch dynamically imported module: /assets/x.js'))
    .mockRejectedValueOnce(new TypeError('Importing a module script failed.'))
    .mockResolvedValue('drawn')
  // The timeout delays the event until the loop has added its `online` listener, which happens
  // after this callback returns.
  const onMissing = vi.fn(() => setTimeout(() => window.dispatchEvent(new Event('online'))))
  expect(await retryDynamicImport(work, onMissing)).toBe('drawn')
  expect(onMissing).toHaveBeenCalledTimes(2)
  await expect(retryDynamicImport(() => Promise.reject(new Error('Parse error')), onMissing)).rejects.toThrow(
    'Parse error',
  )
})
