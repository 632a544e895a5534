import { expect, it, vi } from 'vitest'
import { retryDynamicImport } from './retryDynamicImport'

it('code that could not be fetched is no fault of the text: it is fetched once the line is back', async () => {
  const work = vi
    .fn()
    .mockRejectedValueOnce(new TypeError('Failed to fetch dynamically imported module: /assets/x.js'))
    .mockRejectedValueOnce(new TypeError('Importing a module script failed.'))
    .mockResolvedValue('drawn')
  const onMissing = vi.fn(() => setTimeout(() => window.dispatchEvent(new Event('online'))))
  expect(await retryDynamicImport(work, onMissing)).toBe('drawn')
  expect(onMissing).toHaveBeenCalledTimes(2)
  await expect(retryDynamicImport(() => Promise.reject(new Error('Parse error')), onMissing)).rejects.toThrow(
    'Parse error',
  )
})
