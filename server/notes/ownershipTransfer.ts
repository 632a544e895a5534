import { endedPublication } from '../rights/publications'
import { endedLink } from '../rights/shareLinks'
import type { Database, NodeKey } from '../types'
import type { StoredNotebook } from './folderFields'
import { findOrMakeTag } from './tags'
import { serverTimestamp } from './time'
import { placeNode, splitNodeKey, subtree } from './tree'

/**
 * Inside a transaction, before these nodes get another owner. Whatever opened them to others ends, since the receiver now
 * answers for it. Nobody but them manages the nodes, or passes them on: who may still open one is named in its list of
 * members, and whoever was shut out stays so.
 */
export function revokeSharesBeforeTransfer(db: Database, nodes: readonly NodeKey[], receiver: string): void {
  const names = {
    receiver,
    notes: idsIn('notes', nodes),
    notebooks: idsIn('notebooks', nodes),
    nodes: JSON.stringify(nodes),
  }
  const run = (sql: string) => db.prepare(sql).run(names)
  const among = (list: 'notes' | 'notebooks' | 'nodes') => `IN (SELECT value FROM json_each(@${list}))`

  // In a team, others answer for their own links, and are still there.
  run(
    `UPDATE note_shares SET ${endedLink}
     WHERE noteId IN (SELECT id FROM notes WHERE id ${among('notes')} AND workspaceId IS NULL)`,
  )
  run(`UPDATE attachments SET receivers = receivers + 1 WHERE workspaceId IS NULL AND noteId ${among('notes')}`)
  run(`DELETE FROM notebook_invitations WHERE notebookId ${among('notebooks')}`)
  // What guests said there hangs on the publication.
  run(`UPDATE notebook_publications SET ${endedPublication} WHERE notebookId ${among('notebooks')}`)

  run(
    `DELETE FROM node_grants WHERE node ${among('nodes')} AND (userId = @receiver OR (isAway = 1 AND right <> 'none'))`,
  )
  // A rule for a single user decides over what they hold as a member, which lists don't show.
  run(
    `DELETE FROM node_grants WHERE kind = 'member' AND node ${among('nodes')} AND EXISTS (
       SELECT 1 FROM node_grants AS rule
       WHERE rule.userId = node_grants.userId AND rule.node = node_grants.node AND rule.kind = 'override')`,
  )
  run(`UPDATE node_grants SET kind = 'member' WHERE kind = 'override' AND right <> 'none' AND node ${among('nodes')}`)
  // A workspace's administrators manage all of it in any case.
  run(
    `UPDATE node_grants SET right = 'maintain' WHERE right = 'manage' AND node ${among('nodes')} AND NOT EXISTS (
       SELECT 1 FROM workspace_members AS own WHERE own.userId = node_grants.userId AND role = 'admin' AND workspaceId IN (
         SELECT workspaceId FROM notebooks WHERE id = substr(node, 10)
         UNION ALL SELECT workspaceId FROM notes WHERE id = substr(node, 6)))`,
  )
  run(`UPDATE node_grants SET mayReshare = 0 WHERE node ${among('nodes')}`)
}

function idsIn(table: 'notes' | 'notebooks', nodes: readonly NodeKey[]): string {
  return JSON.stringify(nodes.flatMap((node) => (splitNodeKey(node)?.table === table ? splitNodeKey(node)?.id : [])))
}

/**
 * Inside a transaction. The folder and all below it, also what is in the recycle bin, go to another user's personal space
 * with their tags and files. The old owner stays as somebody who may write.
 */
export function transferNotebookOwnership(db: Database, notebook: StoredNotebook, receiver: string): void {
  const owner = notebook.userId
  const nodes = subtree(db, notebook.node)
  const names = {
    id: notebook.id,
    owner,
    receiver,
    notes: idsIn('notes', nodes),
    notebooks: idsIn('notebooks', nodes),
  }
  const among = (list: 'notes' | 'notebooks') => `IN (SELECT value FROM json_each(@${list}))`
  const run = (sql: string) => db.prepare(sql).run(names)

  revokeSharesBeforeTransfer(db, nodes, receiver)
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
  // A journal is a day of its owner's own.
  run(`DELETE FROM journals WHERE noteId ${among('notes')}`)
  run(`DELETE FROM journal_folders WHERE notebookId ${among('notebooks')}`)
  run(`DELETE FROM journal_old_folders WHERE notebookId ${among('notebooks')}`)
  db.prepare(
    "INSERT OR REPLACE INTO node_grants (node, userId, kind, right, createdAt) VALUES (?, ?, 'member', 'write', ?)",
  ).run(notebook.node, owner, serverTimestamp())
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
