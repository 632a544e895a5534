/*
 * Drives the scheduler with simulated typing on a fake clock, and compares the times at which it
 * keeps drafts and starts saves.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { SaveScheduler } from './saveScheduler'

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

function open(save: () => unknown = () => {}) {
  const begun = Date.now()
  const notified: string[] = []
  const dom = document.createElement('div')
  const state = { isComposing: false }
  // Logs the seconds since `open`, rounded to tenths, such as `save 5.3`.
  const notify = (what: string) => notified.push(`${what} ${Math.round((Date.now() - begun) / 100) / 10}`)
  const pace = new SaveScheduler({
    pause: 500,
    dom,
    isComposing: () => state.isComposing,
    saveDraft: () => notify('keep'),
    save() {
      notify('save')
      return save()
    },
  })
  // Five keys per second: the gaps of 200 ms are shorter than the pause of 500 ms, so no pause
  // occurs while writing.
  const write = async (seconds: number) => {
    for (let key = 0; key < seconds * 5; key += 1) {
      pace.scheduleSave()
      await vi.advanceTimersByTimeAsync(200)
    }
  }
  return { told: notified, state, pace, write, dom }
}

it('saves after a pause or at the latest after two seconds, and keeps a local draft meanwhile', async () => {
  const { told: notified, write } = open()
  await write(5)
  await vi.advanceTimersByTimeAsync(500)
  // The last key is pressed at 4.8 seconds, and the pause after it ends at 5.3.
  expect(notified.filter((what) => what.startsWith('save'))).toEqual(['save 2', 'save 4', 'save 5.3'])
  expect(notified.slice(0, 2)).toEqual(['keep 0.8', 'keep 1.6'])
})

it('keeps a draft during an IME composition, and saves when it ends', async () => {
  const { told: notified, state, write, dom } = open()
  state.isComposing = true
  await write(2.4)
  await vi.advanceTimersByTimeAsync(1)
  expect(notified).toEqual(['keep 0.8', 'keep 1.6', 'keep 2.4'])
  // `isComposing` is still true here, so the event itself must trigger the save.
  dom.dispatchEvent(new Event('compositionend'))
  await vi.advanceTimersByTimeAsync(1)
  expect(notified.at(-1)).toBe('save 2.4')
})

it('starts a save only after the previous one has finished', async () => {
  // Holds the resolvers, so that a save stays unfinished until the test answers it.
  const answers: (() => void)[] = []
  const { told: notified, write, pace } = open(() => new Promise<void>((resolve) => answers.push(resolve)))
  await write(5)
  expect(notified.filter((what) => what.startsWith('save'))).toEqual(['save 2'])
  answers[0]?.()
  await vi.advanceTimersByTimeAsync(1)
  expect(notified.at(-1)).toBe('save 5')
  // Nothing is left to schedule, although the second save is still unanswered.
  expect(pace.isPending).toBe(false)
})
