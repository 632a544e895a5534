import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import { randomUuid } from '@/lib/randomUuid'

/*
 * Requests may arrive late, twice or out of order: the server ignores writes whose stamp isn't newer than the last one
 * of this device (`server/requests/newestWriteCheck.ts`). All attempts of a write have the same stamp.
 */

const key = 'sorna-writing-step'
/** The last stamp of this page, in case storage is unavailable or another window overwrites the stored one. */
let lastStamp = ''

/** A new stamp: device id and time. Stamps increase across all windows of this device. */
export function nextWriteStamp(): string {
  const [device = '', storedTime = '0'] = (readLocalStorage(key) ?? lastStamp).split(' ')
  const [, lastTime = '0'] = lastStamp.split(' ')
  // Stamps increase even if the clock is set back.
  lastStamp = `${device || randomUuid()} ${Math.max(Date.now(), Number(storedTime) + 1, Number(lastTime) + 1)}`
  writeLocalStorage(key, lastStamp)
  return lastStamp
}
