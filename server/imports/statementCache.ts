import type { Database } from '../types'

/**
 * Returns services whose database prepares each statement only once, for thousands of similar writes. Don't use it with
 * `iterate`, nor with `afterCommit`, which needs the original database.
 */
export function withStatementCache<T extends { db: Database }>(services: T): T {
  const { db } = services
  const statements = new Map<string, ReturnType<Database['prepare']>>()
  function prepare(sql: string) {
    const cached = statements.get(sql)
    // The last caller may have called `pluck`.
    if (cached) return cached.reader ? cached.pluck(false) : cached
    const statement = db.prepare(sql)
    statements.set(sql, statement)
    return statement
  }
  return { ...services, db: Object.create(db, { prepare: { value: prepare } }) as Database }
}
