import { endedPublication } from '../rights/publications'
import { endedLink } from '../rights/shareLinks'
import type { Database, NodeKey } from '../types'
import type { StoredNotebook } from './folderFields'
import { findOrCreateTag } from './tags'
import { serverTimestamp } from './time'
import { moveNode, splitNodeKey, subtree } from './tree'

/**
 * Ends all share links, invitations and publications. Call in the transaction that transfers these nodes to another
 * owner. Other users stay as visible members, but lose the rights to manage and reshare. Denials stay.
 */
export function revokeSharesBeforeTransfer(db: Database, nodes: readonly NodeKey[], receiver: string): void {
  const parameters = {
    receiver,
    notes: idsIn('notes', nodes),
    notebooks: idsIn('notebooks', nodes),
    nodes: JSON.stringify(nodes),
  }
  const run = (sql: string) => db.prepare(sql).run(parameters)
  const inList = (list: 'notes' | 'notebooks' | 'nodes') => `IN (SELECT value FROM json_each(@${list}))`

  // Links in workspaces stay: their creators are still members.
  run(
    `UPDATE note_shares SET ${endedLink}
     WHERE noteId IN (SELECT id FROM notes WHERE id ${inList('notes')} AND workspaceId IS NULL)`,
  )
  // Part of the signature of permanent file URLs, so the old ones end.
  run(`UPDATE attachments SET receivers = receivers + 1 WHERE workspaceId IS NULL AND noteId ${inList('notes')}`)
  run(`DELETE FROM notebook_invitations WHERE notebookId ${inList('notebooks')}`)
  // Disabled, not deleted: the comments of its guests belong to it.
  run(`UPDATE notebook_publications SET ${endedPublication} WHERE notebookId ${inList('notebooks')}`)

  run(
    `DELETE FROM node_grants WHERE node ${inList('nodes')} AND (userId = @receiver OR (isAway = 1 AND right <> 'none'))`,
  )
  // Where a user has an override and a membership, only the override was in force. It becomes the membership below.
  run(
    `DELETE FROM node_grants WHERE kind = 'member' AND node ${inList('nodes')} AND EXISTS (
       SELECT 1 FROM node_grants AS rule
       WHERE rule.userId = node_grants.userId AND rule.node = node_grants.node AND rule.kind = 'override')`,
  )
  run(`UPDATE node_grants SET kind = 'member' WHERE kind = 'override' AND right <> 'none' AND node ${inList('nodes')}`)
  // Except administrators of the workspace, who manage all of it anyway.
  run(
    `UPDATE node_grants SET right = 'maintain' WHERE right = 'manage' AND node ${inList('nodes')} AND NOT EXISTS (
       SELECT 1 FROM workspace_members AS own WHERE own.userId = node_grants.userId AND role = 'admin' AND workspaceId IN (
         SELECT workspaceId FROM notebooks WHERE id = substr(node, 10)
         UNION ALL SELECT workspaceId FROM notes WHERE id = substr(node, 6)))`,
  )
  run(`UPDATE node_grants SET mayReshare = 0 WHERE node ${inList('nodes')}`)
}

function idsIn(table: 'notes' | 'notebooks', nodes: readonly NodeKey[]): string {
  return JSON.stringify(nodes.flatMap((node) => (splitNodeKey(node)?.table === table ? splitNodeKey(node)?.id : [])))
}

/**
 * Moves a folder to another user's personal space, with its descendants (even in the recycle bin), tags and files.
 * The former owner becomes a member who may write. Call inside a transaction.
 */
export function transferNotebookOwnership(db: Database, notebook: StoredNotebook, receiver: string): void {
  const owner = notebook.userId
  const nodes = subtree(db, notebook.node)
  const parameters = {
    id: notebook.id,
    owner,
    receiver,
    notes: idsIn('notes', nodes),
    notebooks: idsIn('notebooks', nodes),
  }
  const inList = (list: 'notes' | 'notebooks') => `IN (SELECT value FROM json_each(@${list}))`
  const run = (sql: string) => db.prepare(sql).run(parameters)

  revokeSharesBeforeTransfer(db, nodes, receiver)
  moveNode(db, notebook.node, null)
  run(`UPDATE notes SET userId = @receiver WHERE id ${inList('notes')}`)
  run(`UPDATE notebooks SET userId = @receiver WHERE id ${inList('notebooks')}`)
  run(
    `UPDATE notebooks SET sortOrder = (
       SELECT COALESCE(MAX(sortOrder), -1) + 1 FROM notebooks AS other
       WHERE userId = @receiver AND workspaceId IS NULL AND treeParent IS NULL AND id <> @id)
     WHERE id = @id`,
  )
  run(`UPDATE attachments SET userId = @receiver, folderId = NULL WHERE userId = @owner AND noteId ${inList('notes')}`)
  // The notes are no journals of the new owner.
  run(`DELETE FROM journals WHERE noteId ${inList('notes')}`)
  run(`DELETE FROM journal_folders WHERE notebookId ${inList('notebooks')}`)
  run(`DELETE FROM journal_old_folders WHERE notebookId ${inList('notebooks')}`)
  db.prepare(
    "INSERT OR REPLACE INTO node_grants (node, userId, kind, right, createdAt) VALUES (?, ?, 'member', 'write', ?)",
  ).run(notebook.node, owner, serverTimestamp())
  replaceTags(db, receiver, parameters.notes)
}

/** Replaces the tags of the notes with tags of the same name in the receiver's space. */
function replaceTags(db: Database, receiver: string, notes: string): void {
  const usedTags = db
    .prepare(
      `SELECT DISTINCT tags.id, tags.name, tags.color FROM note_tags JOIN tags ON tags.id = tagId
       WHERE noteId IN (SELECT value FROM json_each(?)) AND (userId <> ? OR workspaceId IS NOT NULL)`,
    )
    .all(notes, receiver) as { id: string; name: string; color: string }[]
  for (const { id, ...tag } of usedTags) {
    const newTagId = findOrCreateTag(db, { userId: receiver, workspaceId: null }, tag).id
    const where = 'tagId = ? AND noteId IN (SELECT value FROM json_each(?))'
    db.prepare(`UPDATE OR IGNORE note_tags SET tagId = ? WHERE ${where}`).run(newTagId, id, notes)
    db.prepare(`DELETE FROM note_tags WHERE ${where}`).run(id, notes)
  }
}
