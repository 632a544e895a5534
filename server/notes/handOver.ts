import { endedPublication } from '../publications'
import type { Database } from '../types'
import type { StoredNotebook } from './folders'
import { findOrMakeTag } from './tags'
import { serverTimestamp } from './time'
import { placeNode, splitNodeKey, subtree } from './tree'

/**
 * Inside a transaction. The folder and all below it, also what is in the recycle bin, go to another user's personal space
 * with their tags and files. Whatever opened them to others ends, since the receiver now answers for it, and nobody but
 * them manages the folder: the old owner, too, stays as somebody who may write.
 */
export function handOverNotebook(db: Database, notebook: StoredNotebook, receiver: string): void {
  const owner = notebook.userId
  const nodes = subtree(db, notebook.node)

  function idsIn(table: 'notes' | 'notebooks'): string {
    return JSON.stringify(nodes.flatMap((node) => (splitNodeKey(node)?.table === table ? splitNodeKey(node)?.id : [])))
  }

  const names = {
    id: notebook.id,
    owner,
    receiver,
    notes: idsIn('notes'),
    notebooks: idsIn('notebooks'),
    nodes: JSON.stringify(nodes),
  }
  const among = (list: 'notes' | 'notebooks' | 'nodes') => `IN (SELECT value FROM json_each(@${list}))`
  const run = (sql: string) => db.prepare(sql).run(names)

  placeNode(db, notebook.node, null)
  run(`UPDATE notes SET userId = @receiver WHERE id ${among('notes')}`)
  run(`UPDATE notebooks SET userId = @receiver WHERE id ${among('notebooks')}`)
  run(
    `UPDATE notebooks SET sortOrder = (
       SELECT COALESCE(MAX(sortOrder), -1) + 1 FROM notebooks AS other
       WHERE userId = @receiver AND workspaceId IS NULL AND treeParent IS NULL AND id <> @id)
     WHERE id = @id`,
  )
  run(`UPDATE attachments SET userId = @receiver, folderId = NULL WHERE userId = @owner AND noteId ${among('notes')}`)
  run(`DELETE FROM note_shares WHERE noteId ${among('notes')}`)
  run(`DELETE FROM notebook_invitations WHERE notebookId ${among('notebooks')}`)
  // What guests said there hangs on the publication.
  run(`UPDATE notebook_publications SET ${endedPublication} WHERE notebookId ${among('notebooks')}`)
  // A journal is a day of its owner's own.
  run(`DELETE FROM journals WHERE noteId ${among('notes')}`)
  run(`DELETE FROM journal_folders WHERE notebookId ${among('notebooks')}`)
  run(`DELETE FROM journal_old_folders WHERE notebookId ${among('notebooks')}`)
  run(`DELETE FROM node_grants WHERE userId IN (@receiver, @owner) AND node ${among('nodes')}`)
  run(`UPDATE node_grants SET right = 'maintain' WHERE right = 'manage' AND node ${among('nodes')}`)
  db.prepare("INSERT INTO node_grants (node, userId, kind, right, createdAt) VALUES (?, ?, 'member', 'write', ?)").run(
    notebook.node,
    owner,
    serverTimestamp(),
  )
  takeTagsAlong(db, receiver, names.notes)
}

/** The notes keep the names of their tags, which are now the receiver's own. */
function takeTagsAlong(db: Database, receiver: string, notes: string): void {
  const used = db
    .prepare(
      `SELECT DISTINCT tags.id, tags.name, tags.color FROM note_tags JOIN tags ON tags.id = tagId
       WHERE noteId IN (SELECT value FROM json_each(?)) AND (userId <> ? OR workspaceId IS NOT NULL)`,
    )
    .all(notes, receiver) as { id: string; name: string; color: string }[]
  for (const { id, ...tag } of used) {
    const own = findOrMakeTag(db, { userId: receiver, workspaceId: null }, tag).id
    const where = 'tagId = ? AND noteId IN (SELECT value FROM json_each(?))'
    db.prepare(`UPDATE OR IGNORE note_tags SET tagId = ? WHERE ${where}`).run(own, id, notes)
    db.prepare(`DELETE FROM note_tags WHERE ${where}`).run(id, notes)
  }
}
