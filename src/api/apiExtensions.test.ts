/*
 * Tests the API wrappers and the attachment upload, with a mocked fetch in place of the server.
 * The wrappers get stubs of the members they wrap, so the tests can see what reaches a member and
 * what comes back. The hooks reset the fetch mock before each test, and afterwards undo global
 * stubs, spies and fake timers.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { defaultingToThisYear, invalidatingNotebooks, restoringCompletedAt, uploadAttachment } from './apiExtensions'
import type { Task } from './routes/tasks'

const server = vi.fn<typeof fetch>()

beforeEach(() => {
  server.mockReset()
  vi.stubGlobal('fetch', server)
  // restoringCompletedAt logs a warning when its second request fails, which one test provokes.
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

it('announces moved notebooks, but not renamed ones or failed moves', async () => {
  const heard = vi.fn()
  const listen = (event: Event) => heard((event as CustomEvent).detail)
  window.addEventListener('sorna:notebooks-invalidated', listen)
  const save = vi.fn(async (_id: string, _changes: object) => ({}))
  const update = invalidatingNotebooks('move', save, (_id, changes) => Object.hasOwn(changes, 'parentId'))
  await update('b', { icon: 'x' })
  await update('b', { parentId: null })
  save.mockRejectedValueOnce(new Error('refused'))
  await expect(update('b', { parentId: 'c' })).rejects.toThrow('refused')
  window.removeEventListener('sorna:notebooks-invalidated', listen)
  // Only the second call counts: the first has no parentId, and the third is refused before the
  // announcement. A parentId of null still counts, since the key is present.
  expect(heard.mock.calls).toEqual([[{ reason: 'move' }]])
})

it('restores the completion time of an imported task, and never reports a created task as failed', async () => {
  const created = { id: 't', isCompleted: 1 } as Task
  const create = restoringCompletedAt(async (_task: { completedAt?: string }) => created)
  // This text can't be parsed as a date, so the task comes back without a request.
  await expect(create({ completedAt: 'some day' })).resolves.toBe(created)
  expect(server).not.toHaveBeenCalled()
  const restored = { ...created, completedAt: '2024-01-02T00:00:00.000Z' }
  server.mockImplementationOnce(async () => new Response(JSON.stringify(restored)))
  // A date without a time is parsed as UTC, so the result is midnight UTC whatever the time zone
  // of the test machine.
  await expect(create({ completedAt: '2024-01-02' })).resolves.toEqual(restored)
  expect(server.mock.calls[0]).toMatchObject([
    '/api/tasks/t/completed-at',
    { method: 'PATCH', body: '{"completedAt":"2024-01-02T00:00:00.000Z"}' },
  ])
  server.mockRejectedValueOnce(new TypeError('Failed to fetch'))
  await expect(create({ completedAt: '2024-01-02' })).resolves.toBe(created)
})

it('requests the habit log of the current year by default', async () => {
  const log = vi.fn(async (_options?: { from?: string; to?: string }) => [])
  await defaultingToThisYear(log)({ from: '2020-05-01' })
  expect(log).toHaveBeenCalledWith({ from: '2020-05-01', to: `${new Date().getFullYear()}-12-31` })
})

it('extends the time limit of large uploads', async () => {
  vi.useFakeTimers()
  server.mockImplementation(
    (_url, init) =>
      new Promise((_resolve, reject) => {
        // Like a real fetch, the mock rejects once the signal aborts. Until then it stays pending.
        init?.signal?.addEventListener('abort', () => reject(new DOMException('aborted', 'AbortError')))
      }),
  )
  const ended = vi.fn()
  // The handler is attached at once, since a rejection while the timers advance would otherwise be
  // unhandled.
  uploadAttachment('n', new File([new Uint8Array(1_280_000)], 'long.mp4')).catch(ended)
  // A file of 1,280,000 bytes is expected to get exactly 60 seconds: still running after 59,999
  // ms, failed 1 ms later.
  await vi.advanceTimersByTimeAsync(59_999)
  expect(ended).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1)
  expect(ended.mock.calls[0]?.[0]).toMatchObject({ code: 'UPLOAD_TIMEOUT' })
})

it('refuses uploads while offline, without a request', async () => {
  vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
  await expect(uploadAttachment('n', new File([], 'a.png'))).rejects.toMatchObject({ code: 'OFFLINE', retryable: true })
  expect(server).not.toHaveBeenCalled()
})
