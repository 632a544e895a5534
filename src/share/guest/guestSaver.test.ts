import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ApiError } from '@/api/request'
import type { SharedNoteSaveResult } from '@/api/routes/sharing'
import { GuestSaver, type GuestSaverHost } from './guestSaver'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const refusal = (code: string) => new ApiError(code, { status: 409, code })

/** A server that answers each save when the test says so. */
function open() {
  const sent: { content: string; version?: number; answer(result: number | Error): Promise<void> }[] = []
  const host = {
    send: vi.fn(
      ({ content, version }) =>
        new Promise<SharedNoteSaveResult>((resolve, reject) => {
          const answer = async (result: number | Error) => {
            if (typeof result === 'number') resolve({ version: result, updatedAt: '' })
            else reject(result)
            await vi.advanceTimersByTimeAsync(0)
          }
          sent.push({ content, version, answer })
        }),
    ),
    keep: vi.fn(),
    onSaving: vi.fn(),
    onSaved: vi.fn(),
    onFailed: vi.fn(),
  } satisfies GuestSaverHost
  const saver = new GuestSaver(host, { title: 'Barrel', content: '', contentText: '' }, 'markdown', 1)
  const type = (content: string) => saver.save({ content, contentText: content })
  return { saver, host, sent, type, texts: () => sent.map(({ content, version }) => `${content}@${version}`) }
}

it('sends one save at a time, and then the newest text', async () => {
  const { sent, type, texts, saver, host } = open()
  for (const text of ['a', 'ab', 'abc']) type(text)
  expect(texts()).toEqual(['a@1'])
  await sent[0]?.answer(2)
  expect(texts()).toEqual(['a@1', 'abc@2'])
  await sent[1]?.answer(3)
  expect([saver.hasUnsaved, host.keep.mock.lastCall]).toEqual([false, [null]])
})

it('tries again when the server is away, first with what may have arrived', async () => {
  const { sent, type, texts, host } = open()
  type('a')
  await sent[0]?.answer(new TypeError('no network'))
  expect(host.onFailed).toHaveBeenCalledWith(expect.anything(), true)
  expect(host.keep.mock.lastCall?.[0]).toMatchObject({ content: 'a', version: 1 })
  await vi.advanceTimersByTimeAsync(2000)
  type('ab')
  await sent[1]?.answer(2)
  expect(texts()).toEqual(['a@1', 'a@1', 'ab@2'])
})

it('writes over nobody after a conflict, and gives up what was not saved', async () => {
  const { saver, sent, type, texts } = open()
  type('a')
  await sent[0]?.answer(refusal('VERSION_CONFLICT'))
  type('ab')
  await vi.advanceTimersByTimeAsync(60_000)
  expect(texts()).toEqual(['a@1'])
  expect(saver.end()).toMatchObject({ content: 'ab', version: 1 })
})

it('sends what waited for a name once there is one', async () => {
  const { saver, sent, type, texts } = open()
  type('a')
  await sent[0]?.answer(refusal('GUEST_NAME_REQUIRED'))
  saver.resume()
  expect(texts()).toEqual(['a@1', 'a@1'])
})
