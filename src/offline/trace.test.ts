import { IDBFactory } from 'fake-indexeddb'
import { beforeEach, expect, it, vi } from 'vitest'
import { signIn } from './testBench'

beforeEach(() => {
  vi.resetModules()
  signIn('u1')
})

it('tells what became of a text, without any of it, also after the page has gone', async () => {
  const { traceStep } = await import('./trace')
  traceStep('n1', 'save.sent', {
    own: { version: 3, title: 'Secret', content: 'Nobody reads this' },
    base: null,
    count: 2,
  })
  traceStep('n1', 'save.confirmed', { own: { content: '17:00000000' } })
  await vi.waitFor(async () => {
    vi.resetModules()
    const next = await import('./trace')
    const { n1 } = await next.readTrace()
    expect(n1).toEqual([
      expect.stringMatching(/Z \w{4} save\.sent own=v3,title:6:[0-9a-f]{8},text:17:[0-9a-f]{8} count=2$/),
      expect.stringMatching(/save\.confirmed own=text:17:00000000$/),
    ])
  })
  signIn('u2')
  expect(await (await import('./trace')).readTrace()).toEqual({})
})

it('keeps the last steps of each note, however much is written in another one', async () => {
  const { readTrace, traceStep } = await import('./trace')
  traceStep('quiet', 'save.sent')
  for (let count = 0; count < 300; count += 1) traceStep('busy', 'save.sent', { count })
  const { quiet, busy } = await readTrace()
  expect([quiet?.length, busy?.length]).toEqual([1, 200])
  expect(busy?.at(-1)).toMatch('count=299')
})

it('keeps nobody from writing where the browser has no room for it', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { readTrace, traceStep } = await import('./trace')
  vi.spyOn(IDBFactory.prototype, 'open').mockImplementation(() => {
    throw new Error('no room')
  })
  traceStep('n1', 'save.sent')
  expect(await readTrace()).toEqual({})
  vi.restoreAllMocks()
})
