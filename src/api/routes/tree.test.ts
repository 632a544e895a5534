import { afterEach, expect, it, vi } from 'vitest'
import { treeRequests } from './tree'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

it.each([
  ['renaming', () => treeRequests.update('notebook:a', { title: 'Garden' })],
  ['moving', () => treeRequests.move('notebook:a', { parentId: null })],
  ['locking', () => treeRequests.setFolderPassword('notebook:a', { newPassword: 'tulip' })],
])('times out when %s a folder gets no response', async (_, send) => {
  vi.useFakeTimers()
  const answerNothing: typeof fetch = (_address, { signal } = {}) =>
    new Promise((_resolve, reject) => signal?.addEventListener('abort', () => reject(signal.reason)))
  vi.stubGlobal('fetch', answerNothing)
  const failure = send().catch((error: Error) => error.name)
  await vi.advanceTimersByTimeAsync(30_000)
  expect(await failure).toBe('AbortError')
})
