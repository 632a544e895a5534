import type { Database } from '../types'

/**
 * For thousands of the same inside one transaction: each statement is prepared once. Not for those that are read row by
 * row, nor for `afterCommit`, which knows only the database itself.
 */
export function withStatementCache<T extends { db: Database }>(services: T): T {
  const { db } = services
  const statements = new Map<string, ReturnType<Database['prepare']>>()
  function prepare(sql: string) {
    const known = statements.get(sql)
    // Whoever used it last may have wanted single values.
    if (known) return known.reader ? known.pluck(false) : known
    const statement = db.prepare(sql)
    statements.set(sql, statement)
    return statement
  }
  return { ...services, db: Object.create(db, { prepare: { value: prepare } }) as Database }
}
