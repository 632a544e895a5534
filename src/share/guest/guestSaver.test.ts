/*
 * Drives a `GuestSaver` through typing, successes, refusals and outages, with fake timers in place
 * of real delays. `open` builds a saver at version 1 whose host records the requests in `sent`,
 * where they stay pending until the test answers them by index. The tests compare `texts()`, in
 * which `ab@2` means the content `ab` sent with version 2.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ApiError } from '@/api/request'
import type { SharedNoteSaveResult } from '@/api/routes/sharing'
import { GuestSaver, type GuestSaverHost } from './guestSaver'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const refusal = (code: string, status = 409) => new ApiError(code, { status, code })

/** A saver whose requests the test answers one by one. */
function open() {
  const sent: { content: string; version?: number; answer(result: number | Error): Promise<void> }[] = []
  const host = {
    send: vi.fn(
      ({ content, version }) =>
        new Promise<SharedNoteSaveResult>((resolve, reject) => {
          const answer = async (result: number | Error) => {
            if (typeof result === 'number') resolve({ version: result, updatedAt: '' })
            else reject(result)
            // Lets the saver's code after its `await` run before the test goes on, so that the
            // next request is sent or the retry timer is set.
            await vi.advanceTimersByTimeAsync(0)
          }
          // A promise runs its executor at once, and `save` reaches `send` without waiting, so an
          // idle saver's request is in `sent` as soon as `type` returns.
          sent.push({ content, version, answer })
        }),
    ),
    saveDraft: vi.fn(),
    onSaving: vi.fn(),
    onSaved: vi.fn(),
    onFailed: vi.fn(),
  } satisfies GuestSaverHost
  const saver = new GuestSaver(host, { title: 'Barrel', content: '', contentText: '' }, 'markdown', 1)
  const type = (content: string) => saver.save({ content, contentText: content })
  return { saver, host, sent, type, texts: () => sent.map(({ content, version }) => `${content}@${version}`) }
}

it('sends one save at a time, then the latest text', async () => {
  const { sent, type, texts, saver, host } = open()
  for (const text of ['a', 'ab', 'abc']) type(text)
  expect(texts()).toEqual(['a@1'])
  // While `a` was on its way, `ab` and `abc` only replaced the unsaved text, so `ab` is skipped.
  await sent[0]?.answer(2)
  expect(texts()).toEqual(['a@1', 'abc@2'])
  await sent[1]?.answer(3)
  expect([saver.hasUnsaved, host.saveDraft.mock.lastCall]).toEqual([false, [null]])
})

it('retries while the server is away, first with the unconfirmed text', async () => {
  const { sent, type, texts, host } = open()
  type('a')
  await sent[0]?.answer(new TypeError('no network'))
  expect(host.onFailed).toHaveBeenCalledWith(expect.anything(), true)
  expect(host.saveDraft.mock.lastCall?.[0]).toMatchObject({ content: 'a', version: 1 })
  type('ab')
  // This request is `a` again, not `ab`: the saver repeats the unconfirmed text with version 1.
  // Its success then lets `ab` follow with version 2.
  await sent[1]?.answer(2)
  expect(texts()).toEqual(['a@1', 'a@1', 'ab@2'])
})

it('stops saving after a conflict, and returns the unsaved text', async () => {
  const { saver, sent, type, texts } = open()
  type('a')
  await sent[0]?.answer(refusal('VERSION_CONFLICT'))
  type('ab')
  // After a conflict, `save` still updates the draft but starts no request, and no retry timer is
  // running.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(texts()).toEqual(['a@1'])
  expect(saver.end()).toMatchObject({ content: 'ab', version: 1 })
})

it('sends the waiting text once the guest has entered a name', async () => {
  const { saver, sent, type, texts } = open()
  type('a')
  await sent[0]?.answer(refusal('GUEST_NAME_REQUIRED'))
  saver.resume()
  expect(texts()).toEqual(['a@1', 'a@1'])
})

it('retries with growing delays, independent of typing, and resets them after a success', async () => {
  const { saver, sent, type } = open()
  const away = new TypeError('no network')
  const passes = async (time: number) => {
    await vi.advanceTimersByTimeAsync(time)
    return sent.length
  }
  // Each change sends at once and cancels the waiting retry, but the failure count keeps growing.
  // After the fifth failure, the delay is over 14 and at most 15 seconds.
  for (const text of ['a', 'ab', 'abc', 'abcd', 'abcde']) {
    type(text)
    await sent.at(-1)?.answer(away)
  }
  expect([await passes(14_000), await passes(1000)]).toEqual([5, 6])
  // The success resets the count and sends `abcde` right away as `sent[6]`. When that fails, the
  // delay is back to over 900 and at most 1000 milliseconds.
  await sent[5]?.answer(2)
  await sent[6]?.answer(away)
  expect([await passes(900), await passes(100)]).toEqual([7, 8])
  await sent[7]?.answer(away)
  type('far too long')
  // A refusal sets no timer, and the one from the failure before was cleared when this request
  // started, so the total stays at nine.
  await sent[8]?.answer(refusal('TOO_LARGE', 413))
  expect(await passes(60_000)).toBe(9)
  saver.resume()
  await sent[9]?.answer(away)
  saver.end()
  expect(await passes(60_000)).toBe(10)
})

it('has nothing unsaved while the text equals the stored one', () => {
  const { saver, type, sent } = open()
  type('')
  expect([saver.hasUnsaved, sent]).toEqual([false, []])
})

it('replaces a rejected text by the latest one', async () => {
  const { sent, type, texts } = open()
  type('far too long')
  await sent[0]?.answer(refusal('TOO_LARGE', 413))
  type('short')
  expect(texts()).toEqual(['far too long@1', 'short@1'])
})

it('does not retry after the link’s password has changed', async () => {
  const { sent, type, host } = open()
  type('a')
  await sent[0]?.answer(refusal('PASSWORD_REQUIRED', 401))
  await vi.advanceTimersByTimeAsync(60_000)
  expect([sent.length, host.onFailed.mock.lastCall?.[1]]).toEqual([1, false])
})

it.each([2, new TypeError('no network')])('ignores responses after it has ended: %s', async (answer) => {
  const { saver, sent, type, host } = open()
  type('a')
  type('ab')
  expect(saver.end()).toMatchObject({ content: 'ab' })
  // Typing has already stored drafts. Clearing the mock leaves just the calls made after `end`.
  host.saveDraft.mockClear()
  type('abc')
  await sent[0]?.answer(answer)
  await vi.advanceTimersByTimeAsync(60_000)
  const calls = [host.saveDraft, host.onSaved, host.onFailed].map(({ mock }) => mock.calls.length)
  expect([sent.length, calls]).toEqual([1, [0, 0, 0]])
})
