import { createHash } from 'node:crypto'
import { serverTimestamp } from '../notes/time'
import type { Database } from '../types'

const keptFor = 30 * 86_400_000

/**
 * Whether words are newer than what the same device has sent for the same place. A request that comes late, or a second
 * time, would else undo what was written since. `step`: see `src/api/writeStamps.ts`; words without one are taken as they come.
 */
export function createNewestWriteCheck(db: Database) {
  const take = db.prepare(
    `INSERT INTO writing_steps (place, device, step, takenAt) VALUES (?, ?, ?, ?)
     ON CONFLICT DO UPDATE SET step = excluded.step, takenAt = excluded.takenAt WHERE excluded.step > step`,
  )
  const forget = db.prepare('DELETE FROM writing_steps WHERE takenAt < ?')

  return function isNewest(place: string, step: string | undefined): boolean {
    const [, device, number] = /^(\S{1,100}) (\d{1,15})$/.exec(step ?? '') ?? []
    if (!device) return true
    forget.run(serverTimestamp(new Date(Date.now() - keptFor)))
    return take.run(place, device, Number(number), serverTimestamp()).changes > 0
  }
}

/**
 * Whether words come for the first time, of something that its maker has named. Sent again after they were deleted, they would
 * stand there anew; others under the same name are no repetition.
 */
export function isFirstDelivery(db: Database, thing: string, words: string): boolean {
  const mark = createHash('sha256').update(words).digest('base64url')
  return createNewestWriteCheck(db)(`${thing} ${mark}`, 'made 1')
}
