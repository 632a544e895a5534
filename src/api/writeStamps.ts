import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import { randomUuid } from '@/lib/randomUuid'

/*
 * A request may be held up on its way, and arrive after a later one, or twice. What somebody writes therefore travels with
 * its step, however often it is sent, also by the next page: the server leaves out what isn't newer than what it has from
 * this device (`server/requests/newestWriteCheck.ts`).
 */

const key = 'sorna-writing-step'
/** This page's last one: browsers may store nothing, and another window what it had read before. */
let own = ''

/** For words that have just been written: this device, and the moment. All its windows count together. */
export function nextWriteStamp(): string {
  const [device = '', last = '0'] = (readLocalStorage(key) ?? own).split(' ')
  const [, ownLast = '0'] = own.split(' ')
  // A clock may be set back, but none of the steps.
  own = `${device || randomUuid()} ${Math.max(Date.now(), Number(last) + 1, Number(ownLast) + 1)}`
  writeLocalStorage(key, own)
  return own
}
