/*
 * Sends requests with chosen sender and `X-Forwarded-For` addresses through `inject` to check that
 * the proxy warning comes once, and only for a proxy that isn't listed.
 */
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { startTestServer, type TestServer } from '../tests/testServer'

let server: TestServer
beforeAll(async () => {
  server = await startTestServer({ trustedProxies: ['172.18.0.2'] })
})
afterAll(() => server.close())

it('warns once about an untrusted proxy, and about nothing else', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const ask = (remoteAddress: string, forwarded: string) =>
    server.app.inject({ url: '/api/health', remoteAddress, headers: { 'x-forwarded-for': forwarded } })
  await ask('127.0.0.1', '127.0.0.1')
  await ask('127.0.0.1', '203.0.113.5')
  await ask('172.18.0.2', '172.18.0.2')
  // This machine, through a proxy of its own.
  await ask('192.168.1.5', '127.0.0.1')
  await ask('::ffff:192.168.1.5', '192.168.1.5')
  expect(warn).not.toHaveBeenCalled()
  // Has to stay behind the silent cases: after its first warning the hook says nothing more, so
  // later requests would prove nothing.
  for (let time = 0; time < 2; time += 1) await ask('172.18.0.9', '203.0.113.5')
  expect(warn).toHaveBeenCalledOnce()
  expect(warn.mock.lastCall?.[0]).toContain('SORNA_TRUSTED_PROXIES=172.18.0.9')
  warn.mockRestore()
})
