/*
 * Replaces the global `fetch` for each address, calls `fetchFileAsUser` with a stored token, and
 * reads from the recorded request whether token and cookies were sent.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { fetchFileAsUser } from './fetchFile'
import { storeAuthToken } from './session'

afterEach(() => vi.unstubAllGlobals())

it.each([
  ['/api/attachments/a', true],
  [`${location.origin}/api/task-attachments/a`, true],
  ['https://other.test/api/attachments/a', false],
  [`blob:${location.origin}/a`, false],
])('fetches %s with the token and cookies: %s', async (address, hasToken) => {
  const server = vi.fn<typeof fetch>(async () => new Response('picture'))
  vi.stubGlobal('fetch', server)
  storeAuthToken('secret')
  expect(await fetchFileAsUser(address, { credentials: 'include' }, (response) => response.text())).toBe('picture')
  const request = server.mock.calls[0]?.[1]
  expect(new Headers(request?.headers).has('Authorization')).toBe(hasToken)
  // The caller asks for 'include' each time, so 'omit' proves that a foreign address overrides
  // that choice.
  expect(request?.credentials).toBe(hasToken ? 'include' : 'omit')
})
