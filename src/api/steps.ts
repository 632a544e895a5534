import { readChoice, writeChoice } from '@/lib/choices'
import { randomUuid } from '@/lib/randomUuid'

/*
 * A request may be held up on its way, and arrive after a later one, or twice. What somebody writes therefore travels with
 * its step, however often it is sent, also by the next page: the server leaves out what isn't newer than what it has from
 * this device (`server/writingOrder.ts`).
 */

const key = 'sorna-writing-step'
/** For browsers that store nothing. */
let unstored = ''

/** For words that have just been written: this device, and the moment. All its windows count together. */
export function nextStep(): string {
  const [device = '', last = '0'] = (readChoice(key) ?? unstored).split(' ')
  // A clock may be set back, but none of the steps.
  unstored = `${device || randomUuid()} ${Math.max(Date.now(), Number(last) + 1)}`
  writeChoice(key, unstored)
  return unstored
}
