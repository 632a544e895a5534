/*
 * Pins down when `callServer` gives up a request, which `X-Request-Key` it sends and which errors
 * its callers see. Each test passes its own `send` instead of using the network, and so decides
 * whether and when an answer comes; some also record the signals or keys that arrive. The offline
 * state is shared beyond a single call, so it is reset after each test, as are the timers.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { isServerOffline } from '@/lib/serverOffline'
import { callServer } from './callServer'

afterEach(() => {
  vi.useRealTimers()
  isServerOffline.set(false)
})

it('fails open reads and stored writes soon after the server counts as offline, but no other writes', async () => {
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
  callServer('/api/notes', { token: null, send, method: 'POST', isStoredLocally: true }, () => {}).catch(kept)
  // Twenty seconds without an answer reject neither the read nor the stored write, so their later
  // failure is due to the offline state.
  await vi.advanceTimersByTimeAsync(20_000)
  expect(asked).not.toHaveBeenCalled()
  expect(kept).not.toHaveBeenCalled()
  isServerOffline.set(true)
  await vi.advanceTimersByTimeAsync(10)
  // `send` rejects with an `AbortError`, yet the caller gets a `TypeError`.
  expect(asked).toHaveBeenCalledWith(expect.any(TypeError))
  // Stored on this device and idempotent.
  expect(kept).toHaveBeenCalledWith(expect.any(TypeError))
  // The server may have applied any other write.
  expect(written).not.toHaveBeenCalled()
  // In call order: read, plain write, stored write. A repeated request would have added a fourth
  // signal.
  expect(signals.map((signal) => signal?.aborted)).toEqual([true, false, true])
})

it('reuses the idempotency key after a lost response, and creates a new one after a response', async () => {
  vi.useFakeTimers()
  const keys: (string | undefined)[] = []
  let line: 'good' | 'broken' | 'too slow' = 'good'
  async function send(_: string, { headers }: { headers?: Record<string, string> }): Promise<Response> {
    keys.push(headers?.['X-Request-Key'])
    if (line === 'broken') throw new TypeError('Failed to fetch')
    return new Response('{}', { status: line === 'good' ? 200 : 504 })
  }
  const add = (name: string) =>
    callServer('/api/notebooks', { token: null, send, method: 'POST', body: name }, ({ status }) => status)
  async function addInVain(name: string): Promise<void> {
    // Attached before the timers run, or the rejection would be unhandled while they do.
    const failed = expect(add(name)).rejects.toThrow('connection broke before the server answered')
    await vi.runAllTimersAsync()
    await failed
  }
  await add('Garden')
  await add('Garden')
  line = 'broken'
  await addInVain('Garden')
  line = 'too slow'
  // This call returns, with status 504, but that doesn't use up the key: the next `Garden` still
  // sends the same one.
  await add('Garden')
  line = 'good'
  await add('Pond')
  await add('Garden')
  await add('Garden')
  // The client repeats the failed requests itself.
  const [first, second, third, ...later] = keys
  // The last three are `Pond`, the `Garden` that finally succeeded, and a fresh `Garden`. Whatever
  // lies between the third key and these comes from the repeats and the 504, and must equal the
  // third.
  const [pond, answered, last] = later.slice(-3)
  expect([...new Set(later.slice(0, -3)), answered]).toEqual([third, third])
  expect(new Set([first, second, third, pond, last]).size).toBe(5)
  // The key stays the same after a DELETE: the server knows whether it deleted this notebook.
  line = 'broken'
  await addInVain('Garden')
  line = 'good'
  await callServer('/api/notebooks/1', { token: null, send, method: 'DELETE' }, () => {})
  await add('Garden')
  // Counted from the end: the new `Garden`, the DELETE, the last failed `Garden`.
  expect(keys.at(-1)).toBe(keys.at(-3))
})

it('shares the idempotency key between equal requests that are open at the same time', async () => {
  const keys: (string | undefined)[] = []
  const answers: ((response: Response) => void)[] = []
  function send(_: string, { headers }: { headers?: Record<string, string> }): Promise<Response> {
    keys.push(headers?.['X-Request-Key'])
    return new Promise((resolve) => answers.push(resolve))
  }
  const add = (body: string) => callServer('/api/mindmaps', { token: null, send, method: 'POST', body }, () => {})
  const added = [add('Blank'), add('Blank'), add('Plan')]
  // All three must be open before the first answer, since a key is shared only until then.
  await vi.waitFor(() => expect(answers).toHaveLength(3))
  for (const answer of answers) answer(new Response('{}'))
  await Promise.all(added)
  void add('Blank')
  const [first, second, third, last] = keys
  expect(second).toBe(first)
  expect(new Set([first, third, last]).size).toBe(3)
})

it('reports writes without a response as unconfirmed, not as failed', async () => {
  const send = () => Promise.reject(new DOMException('aborted', 'AbortError'))
  const asked = (method: string) => callServer('/api/tokens', { token: null, method, send }, (response) => response)
  // The same abort reads differently by method: a POST may have been applied although no answer
  // came.
  await expect(asked('POST')).rejects.toThrow('did not confirm in time')
  await expect(asked('GET')).rejects.toThrow('Network connection failed')
})

it.each([
  [
    'the connection breaks',
    () => Promise.reject(new TypeError('Failed to fetch')),
    TypeError,
    'Network connection failed',
  ],
  [
    'the response is a web page',
    async () => new Response('<h1>Welcome</h1>'),
    SyntaxError,
    'Something other than the server',
  ],
])('throws a readable error when %s', async (_, send, type, text) => {
  // One request serves both checks. In the second case `send` succeeds and `response.json()` fails
  // inside the callback: the error keeps its type, and only the text becomes readable.
  const asked = callServer('/api/tokens', { token: null, send }, (response) => response.json())
  await expect(asked).rejects.toThrow(text)
  await expect(asked).rejects.toBeInstanceOf(type)
})
