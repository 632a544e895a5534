import type { Database } from '../types'
import { parseStoredJson } from './json'

/** Their ids are those of files that have no other row any more, or not yet. */
const waitingLists = "'gone_files', 'arriving_files'"

export interface ResourceFingerprint {
  id: string
  /**
   * What makes it the one that somebody has asked for. Most things change while people write in them, but a label with another
   * name, or a calendar with another address, is another one.
   */
  sign: string | null
}

/** Finds things of any kind by their ids, but for those that are gone, or in a recycle bin. */
export function createFingerprintReader(db: Database): (ids: readonly string[]) => ResourceFingerprint[] {
  const tables = db
    .prepare(
      `SELECT place.name, json_group_array(field.name) AS fields
       FROM pragma_table_list AS place, pragma_table_info(place.name) AS field
       WHERE place.schema = 'main' AND place.type = 'table' AND place.name NOT IN (${waitingLists})
       GROUP BY place.name HAVING SUM(field.pk) = 1 AND SUM(field.pk AND field.name = 'id' AND field.type = 'TEXT') = 1`,
    )
    .all() as { name: string; fields: string }[]
  const looks = tables.map(({ name, fields }) => {
    const own = parseStoredJson<string[]>(fields)
    const has = (field: string) => own.includes(field)
    const sign = ['name', 'tokenHash'].find(has) ?? 'NULL'
    const isThere = [
      has('isTrashed') && 'NOT isTrashed',
      has('isDeleted') && 'NOT isDeleted',
      has('isActive') && 'isActive',
    ]
    const where = ['id IN ids', ...isThere.filter(Boolean)].join(' AND ')
    return `SELECT id, ${sign} AS sign FROM ${name} WHERE ${where}`
  })
  const look = db.prepare(`WITH ids AS (SELECT value FROM json_each(?)) ${looks.join(' UNION ALL ')}`)
  return (ids) => (ids.length === 0 ? [] : (look.all(JSON.stringify(ids)) as ResourceFingerprint[]))
}
