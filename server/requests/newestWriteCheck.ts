import { createHash } from 'node:crypto'
import { serverTimestamp } from '../notes/time'
import type { Database } from '../types'

const maxAge = 30 * 86_400_000

/**
 * Whether a write is the newest of its device to `resourceKey`: late and repeated requests must not undo newer changes.
 * `step`: the write stamp (`src/api/writeStamps.ts`). Without one, every write counts as newest.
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

/** Whether a text arrives for the first time under this id: a retry must not restore what was deleted since. */
export function isFirstDelivery(db: Database, id: string, text: string): boolean {
  const fingerprint = createHash('sha256').update(text).digest('base64url')
  return createNewestWriteCheck(db)(`${id} ${fingerprint}`, 'made 1')
}
