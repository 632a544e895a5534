import { afterEach, expect, it, vi } from 'vitest'
import { isServerGone } from '@/lib/serverGone'
import { callServer } from './callServer'

afterEach(() => {
  vi.useRealTimers()
  isServerGone.set(false)
})

it('a question that a silent server leaves open fails once the page says that it is away, and frees its connection', async () => {
  vi.useFakeTimers()
  const signals: (AbortSignal | null | undefined)[] = []
  const send = (_: string, { signal }: RequestInit) =>
    new Promise<Response>((_, reject) => {
      signals.push(signal)
      signal?.addEventListener('abort', () => reject(new DOMException('', 'AbortError')))
    })
  const asked = vi.fn()
  const [written, kept] = [vi.fn(), vi.fn()]
  callServer('/api/mindmaps', { token: null, send }, () => {}).catch(asked)
  callServer('/api/mindmaps', { token: null, send, method: 'POST' }, () => {}).catch(written)
  callServer('/api/notes', { token: null, send, method: 'POST', isKept: true }, () => {}).catch(kept)
  await vi.advanceTimersByTimeAsync(20_000)
  expect(asked).not.toHaveBeenCalled()
  expect(kept).not.toHaveBeenCalled()
  isServerGone.set(true)
  await vi.advanceTimersByTimeAsync(10)
  expect(asked).toHaveBeenCalledWith(expect.any(TypeError))
  // This device has it, and the server does it once.
  expect(kept).toHaveBeenCalledWith(expect.any(TypeError))
  // Anything else may have arrived.
  expect(written).not.toHaveBeenCalled()
  expect(signals.map((signal) => signal?.aborted)).toEqual([true, false, true])
})
