import { removeDeletedFiles } from '../files/attachments'
import { isFileInUse } from '../files/fileUses'
import { deleteNote } from '../notes/notes'
import { splitNodeKey } from '../notes/tree'
import type { Services } from '../services'
import type { Database, Principal } from '../types'

/*
 * Long imports and transfers are stored in several transactions, so that other requests can run. Their records are
 * provisional until the last transaction. If the import fails or the server stops, they are deleted, except those that
 * were used in the meantime.
 */

/** Call in the transaction that stores the records. `keys`: keys of folders and notes, and `file:<id>`. */
export function markProvisional(db: Database, keys: readonly string[]): void {
  const insert = db.prepare('INSERT OR IGNORE INTO arriving_things (thing) VALUES (?)')
  for (const key of keys) insert.run(key)
}

/** Call in the last transaction. */
export function confirmProvisional(db: Database, keys: readonly string[]): void {
  db.prepare('DELETE FROM arriving_things WHERE thing IN (SELECT value FROM json_each(?))').run(JSON.stringify(keys))
}

/** Deletes provisional records after a failure, in portions. Never throws. */
export async function rollBackProvisional(
  services: Services,
  user: Pick<Principal, 'id'>,
  keys: readonly string[],
): Promise<void> {
  const { db, transaction, scheduler } = services
  try {
    await scheduler.runInPortions(user.id, [...keys].reverse(), (portion) => transaction(() => rollBack(db, portion)))
    await removeDeletedFiles(services)
  } catch (error) {
    console.error('A failed import will be rolled back at the next start:', error)
  }
}

/** Call in a transaction, with the newest records first, so that folders are empty when they are deleted. */
function rollBack(db: Database, keys: readonly string[]): void {
  const findUsed = db.prepare(
    `SELECT 1 FROM notes WHERE id = @id AND (version > 1
       OR EXISTS (SELECT 1 FROM note_documents WHERE noteId = @id AND isAhead = 1)
       OR EXISTS (SELECT 1 FROM note_comments WHERE noteId = @id))`,
  )
  const dropEmptyFolder = db.prepare(
    `DELETE FROM notebooks WHERE id = @id AND NOT EXISTS (SELECT 1 FROM notes WHERE notebookId = @id)
       AND NOT EXISTS (SELECT 1 FROM notebooks WHERE treeParent = 'notebook:' || @id)`,
  )
  const dropFile = db.prepare('DELETE FROM attachments WHERE id = ?')
  for (const key of keys) {
    const node = splitNodeKey(key)
    if (!node) {
      const id = key.slice('file:'.length)
      if (!isFileInUse(db, id)) dropFile.run(id)
    } else if (node.table === 'notebooks') dropEmptyFolder.run(node)
    else if (!findUsed.get(node)) deleteNote(db, node.id)
  }
  confirmProvisional(db, keys)
}

/** Rolls back imports that a stop of the server has interrupted. Call before the first request. */
export function rollBackUnfinishedImports(db: Database): void {
  const keys = db.prepare('SELECT thing FROM arriving_things ORDER BY rowid DESC').pluck().all() as string[]
  if (keys.length > 0) db.transaction(() => rollBack(db, keys)).immediate()
}
