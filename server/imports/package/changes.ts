import { deflateSync, inflateSync } from 'node:zlib'
import { parseStoredJson } from '../../requests/json'
import type { Database } from '../../types'

/*
 * All that an import does, in its order: the way back goes through it from the end. So files and tags come first, then folders
 * and notes from the top, and people last, who are the first to lose sight of what goes again.
 */

/** One thing that an import made, or changed: what it was before, and how the import left it. */
export interface Change {
  kind: 'notebook' | 'note' | 'tag' | 'file' | 'member' | 'grant'
  thing: string
  before: object | null
  after: object
}

export interface StoredChange extends Pick<Change, 'kind' | 'thing'> {
  position: number
  before: Record<string, unknown> | null
  after: Record<string, unknown>
}

export function recorder(db: Database, batchId: string): (change: Change) => void {
  const insert = db.prepare(
    'INSERT INTO import_changes (batchId, position, kind, thing, before, after) VALUES (?, ?, ?, ?, ?, ?)',
  )
  let position = 0
  return ({ kind, thing, before, after }) => {
    position += 1
    insert.run(batchId, position, kind, thing, before && deflateSync(JSON.stringify(before)), JSON.stringify(after))
  }
}

/** The last so many of a batch, the last first: with `below`, of those before that position. */
export function lastChanges(
  db: Database,
  batchId: string,
  count: number,
  below = Number.MAX_SAFE_INTEGER,
): StoredChange[] {
  const rows = db
    .prepare('SELECT * FROM import_changes WHERE batchId = ? AND position < ? ORDER BY position DESC LIMIT ?')
    .all(batchId, below, count) as (Omit<StoredChange, 'before' | 'after'> & { before: Buffer | null; after: string })[]
  return rows.map(({ before, after, ...change }) => ({
    ...change,
    before: before && parseStoredJson(inflateSync(before).toString()),
    after: parseStoredJson(after),
  }))
}
