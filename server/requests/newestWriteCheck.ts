import { createHash } from 'node:crypto'
import { serverTimestamp } from '../notes/time'
import type { Database } from '../types'

const maxAge = 30 * 86_400_000

/**
 * Returns a function that says whether a write is newer than all others of the same device to the same field (`resourceKey`).
 * Requests that arrive late or twice would otherwise undo newer changes. `step`: the write stamp, see
 * `src/api/writeStamps.ts`. Without one, every write counts as newest.
 */
export function createNewestWriteCheck(db: Database) {
  const upsert = db.prepare(
    `INSERT INTO writing_steps (place, device, step, takenAt) VALUES (?, ?, ?, ?)
     ON CONFLICT DO UPDATE SET step = excluded.step, takenAt = excluded.takenAt WHERE excluded.step > step`,
  )
  const deleteOld = db.prepare('DELETE FROM writing_steps WHERE takenAt < ?')

  return function isNewest(resourceKey: string, step: string | undefined): boolean {
    const [, device, number] = /^(\S{1,100}) (\d{1,15})$/.exec(step ?? '') ?? []
    if (!device) return true
    deleteOld.run(serverTimestamp(new Date(Date.now() - maxAge)))
    return upsert.run(resourceKey, device, Number(number), serverTimestamp()).changes > 0
  }
}

/**
 * Whether a text arrives for the first time under an id of the client: the constant write stamp is new only once.
 * A retry must not restore what was deleted since. Another text with the same id is no retry.
 */
export function isFirstDelivery(db: Database, id: string, text: string): boolean {
  const fingerprint = createHash('sha256').update(text).digest('base64url')
  return createNewestWriteCheck(db)(`${id} ${fingerprint}`, 'made 1')
}
