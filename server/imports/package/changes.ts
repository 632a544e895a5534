import { deflateSync, inflateSync } from 'node:zlib'
import { parseStoredJson } from '../../requests/json'
import type { Database } from '../../types'

/*
 * The undo log of an import. Undo reads it backwards, so the import has to write in this order: files, tags, folders
 * and notes from the top, members. Members thus lose access first, and folders are empty when they are deleted.
 */

/** A record that an import created (`before` is null) or changed, with its state before and afterwards. */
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

export function createChangeRecorder(db: Database, batchId: string): (change: Change) => void {
  const insert = db.prepare(
    'INSERT INTO import_changes (batchId, position, kind, thing, before, after) VALUES (?, ?, ?, ?, ?, ?)',
  )
  let position = 0
  return ({ kind, thing: key, before, after }) => {
    position += 1
    insert.run(batchId, position, kind, key, before && deflateSync(JSON.stringify(before)), JSON.stringify(after))
  }
}

/** The latest changes of a batch, newest first. `until`: only those before this position. */
export function readLatestChanges(
  db: Database,
  batchId: string,
  count: number,
  until = Number.MAX_SAFE_INTEGER,
): StoredChange[] {
  const rows = db
    .prepare('SELECT * FROM import_changes WHERE batchId = ? AND position < ? ORDER BY position DESC LIMIT ?')
    .all(batchId, until, count) as (Omit<StoredChange, 'before' | 'after'> & {
    before: Buffer | null
    after: string
  })[]
  return rows.map(({ before, after, ...change }) => ({
    ...change,
    before: before && parseStoredJson(inflateSync(before).toString()),
    after: parseStoredJson(after),
  }))
}
