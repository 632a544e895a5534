import type { Database } from '../types'
import { parseStoredJson } from './json'

/** Tables with the ids of files that are deleted, or not complete yet. */
const fileQueues = "'gone_files', 'arriving_files'"

export interface ResourceFingerprint {
  id: string
  /** The name or token: a label with another name is no longer what the request created. null: no such field. */
  sign: string | null
}

/** Returns a function that finds resources of any table by their ids, except deleted and trashed ones. */
export function createFingerprintReader(db: Database): (ids: readonly string[]) => ResourceFingerprint[] {
  const tables = db
    .prepare(
      `SELECT place.name, json_group_array(field.name) AS fields
       FROM pragma_table_list AS place, pragma_table_info(place.name) AS field
       WHERE place.schema = 'main' AND place.type = 'table' AND place.name NOT IN (${fileQueues})
       GROUP BY place.name HAVING SUM(field.pk) = 1 AND SUM(field.pk AND field.name = 'id' AND field.type = 'TEXT') = 1`,
    )
    .all() as { name: string; fields: string }[]
  const queries = tables.map(({ name, fields }) => {
    const columns = parseStoredJson<string[]>(fields)
    const has = (field: string) => columns.includes(field)
    const identifyingColumn = ['name', 'tokenHash'].find(has) ?? 'NULL'
    const conditions = [
      has('isTrashed') && 'NOT isTrashed',
      has('isDeleted') && 'NOT isDeleted',
      has('isActive') && 'isActive',
    ]
    const where = ['id IN ids', ...conditions.filter(Boolean)].join(' AND ')
    return `SELECT id, ${identifyingColumn} AS sign FROM ${name} WHERE ${where}`
  })
  const select = db.prepare(`WITH ids AS (SELECT value FROM json_each(?)) ${queries.join(' UNION ALL ')}`)
  return (ids) => (ids.length === 0 ? [] : (select.all(JSON.stringify(ids)) as ResourceFingerprint[]))
}
