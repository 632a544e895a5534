import Fastify from 'fastify'
import { expect, test, vi } from 'vitest'
import { logEventLoopBlocks } from './log'

test('whoever stops everybody for more than a second stands in the log, and nobody else', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const app = Fastify()
  logEventLoopBlocks(app)
  app.get('/slow/:secret', async () => {
    const end = performance.now() + 1400
    while (performance.now() < end);
    return 'done'
  })
  app.get('/quick', async () => 'done')
  await app.inject('/quick')
  await new Promise((resolve) => setTimeout(resolve, 600))
  await app.inject('/slow/abc')
  await vi.waitFor(() => expect(warn).toHaveBeenCalled())
  await app.close()
  expect(warn.mock.calls).toEqual([
    [expect.stringMatching(/^Everybody waited for 1\.\d s, while this was under way: GET \/slow\/:secret$/)],
  ])
})
