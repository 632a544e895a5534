/*
 * Tests the polling of a background job against a queue of prepared answers, one for each request.
 * Timers are real: the four pauses of the first wait (250, 375, 562.5 and 843.75 ms) take about
 * two seconds.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { waitForJob } from './waitForJob'

/**
 * Functions instead of responses, so that an entry can also throw, as `fetch` does without a
 * network.
 */
const answers: (() => Response)[] = []
const json = (body: unknown, status = 200) => Response.json(body, { status })
const job = { id: 'a', state: 'running' as const, progress: null }

vi.stubGlobal('fetch', async () => (answers.shift() as () => Response)())
afterEach(() => {
  answers.length = 0
})

test('continues after failed status requests, and throws the error of a failed job', async () => {
  const progress = { phase: 'pack', current: 1, total: 2, message: '' }
  answers.push(
    () => {
      throw new TypeError('offline')
    },
    () => json({}, 502),
    () => json({ job: { ...job, progress } }),
    () => json({ result: { size: 3 } }),
  )
  const seen: unknown[] = []
  expect(await waitForJob({ job }, { onProgress: (step) => seen.push(step) })).toEqual({ size: 3 })
  expect(seen).toEqual([progress])

  answers.push(() => json({ failed: { status: 409, error: 'Busy', code: 'BACKUP_RUNNING' } }))
  await expect(waitForJob({ job })).rejects.toMatchObject({ message: 'Busy', code: 'BACKUP_RUNNING', status: 409 })
  // Unlike the 502 without a code above, this 404 has our server's code and ends the wait.
  answers.push(() => json({ error: 'gone', code: 'NOT_FOUND' }, 404))
  await expect(waitForJob({ job })).rejects.toThrow('restarted')
  expect(await waitForJob({ size: 4 })).toEqual({ size: 4 })
})
