import { afterEach, expect, it, vi } from 'vitest'
import { fetchFileAsUser } from './fetchFile'
import { storeAuthToken } from './session'

afterEach(() => vi.unstubAllGlobals())

it.each([
  ['/api/attachments/a', true],
  [`${location.origin}/api/task-attachments/a`, true],
  ['https://other.test/api/attachments/a', false],
  [`blob:${location.origin}/a`, false],
])('of %s, the server learns who asks: %s', async (address, isTold) => {
  const server = vi.fn<typeof fetch>(async () => new Response('picture'))
  vi.stubGlobal('fetch', server)
  storeAuthToken('secret')
  expect(await fetchFileAsUser(address, { credentials: 'include' }, (response) => response.text())).toBe('picture')
  const request = server.mock.calls[0]?.[1]
  expect(new Headers(request?.headers).has('Authorization')).toBe(isTold)
  expect(request?.credentials).toBe(isTold ? 'include' : 'omit')
})
