import type { Database } from '../types'
import { parseOwn } from './json'

/** Their ids are those of files that have no other row any more, or not yet. */
const waitingLists = "'gone_files', 'arriving_files'"

/**
 * Says of things, by their ids, which are there and what they are: a JSON list of pairs. What is gone is missing, and so is what
 * lies in a recycle bin. Most things change while people write in them, but a label with another name, or a calendar with another
 * address, isn't the one that somebody has asked for.
 */
export function createLook(db: Database): (ids: readonly string[]) => string {
  const tables = db
    .prepare(
      `SELECT place.name, json_group_array(field.name) AS fields
       FROM pragma_table_list AS place, pragma_table_info(place.name) AS field
       WHERE place.schema = 'main' AND place.type = 'table' AND place.name NOT IN (${waitingLists})
       GROUP BY place.name HAVING SUM(field.pk) = 1 AND SUM(field.pk AND field.name = 'id' AND field.type = 'TEXT') = 1`,
    )
    .all() as { name: string; fields: string }[]
  const looks = tables.map(({ name, fields }) => {
    const own = parseOwn<string[]>(fields)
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
  const look = db
    .prepare(
      `WITH ids AS (SELECT value FROM json_each(?))
       SELECT json_group_array(json_array(id, sign)) FROM (${looks.join(' UNION ALL ')} ORDER BY id)`,
    )
    .pluck()
  return (ids) => (ids.length === 0 ? '[]' : (look.get(JSON.stringify(ids)) as string))
}
