import { removeDeletedFiles } from '../files/attachments'
import { isFileInUse } from '../files/fileUses'
import { deleteNote } from '../notes/notes'
import { splitNodeKey } from '../notes/tree'
import type { Services } from '../services'
import type { Database, Principal } from '../types'

/*
 * A long import or transfer is stored in portions, so that everybody else gets their turn. What it has brought is on trial
 * until the last one is there: when that fails, or the server stops, all of it goes again, but for what somebody has used
 * meanwhile.
 */

/** Inside the transaction that stores the things: keys of folders and notes, and `file:…`. */
export function markProvisional(db: Database, things: readonly string[]): void {
  const insert = db.prepare('INSERT OR IGNORE INTO arriving_things (thing) VALUES (?)')
  for (const thing of things) insert.run(thing)
}

/** Inside the last one. */
export function confirmProvisional(db: Database, things: readonly string[]): void {
  db.prepare('DELETE FROM arriving_things WHERE thing IN (SELECT value FROM json_each(?))').run(JSON.stringify(things))
}

/** After a failure, while the server goes on for everybody else. */
export async function rollBackProvisional(
  services: Services,
  user: Pick<Principal, 'id'>,
  things: readonly string[],
): Promise<void> {
  const { db, transaction, turns } = services
  try {
    await turns.inPortions(user.id, [...things].reverse(), (portion) => transaction(() => takeBack(db, portion)))
    await removeDeletedFiles(services)
  } catch (error) {
    console.error('Half of something long stays until the next start:', error)
  }
}

/** Inside a transaction, the last things first: what lies in a folder goes before it. */
function takeBack(db: Database, things: readonly string[]): void {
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
  for (const thing of things) {
    const node = splitNodeKey(thing)
    if (!node) {
      const id = thing.slice('file:'.length)
      if (!isFileInUse(db, id)) dropFile.run(id)
    } else if (node.table === 'notebooks') dropEmptyFolder.run(node)
    else if (!findUsed.get(node)) deleteNote(db, node.id)
  }
  confirmProvisional(db, things)
}

/** Before the first request: what a stopped server left. */
export function rollBackUnfinished(db: Database): void {
  const things = db.prepare('SELECT thing FROM arriving_things ORDER BY rowid DESC').pluck().all() as string[]
  if (things.length > 0) db.transaction(() => takeBack(db, things)).immediate()
}
