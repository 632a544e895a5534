import Fastify from 'fastify'
import { expect, onTestFinished, test, vi } from 'vitest'
import { logEventLoopBlocks } from './log'

test('the log names the requests that were under way while the thread was blocked for over a second, and no others', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  let now = 0
  vi.spyOn(performance, 'now').mockImplementation(() => now)
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => {
    vi.useRealTimers()
    vi.restoreAllMocks()
  })
  const tick = () => {
    now += 250
    vi.advanceTimersByTime(250)
  }
  const app = Fastify()
  logEventLoopBlocks(app)
  app.get('/slow/:secret', async () => {
    now += 1400
    return 'done'
  })
  app.get('/quick', async () => 'done')
  await app.inject('/quick')
  tick()
  tick()
  await app.inject('/slow/abc')
  tick()
  tick()
  await app.close()
  expect(warn.mock.calls).toEqual([['Everybody waited for 1.4 s, while this was under way: GET /slow/:secret']])
})
