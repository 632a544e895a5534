import { type StoredShare, shareColumns } from '../rights/shareLinks'
import type { Access, Database, Principal } from '../types'
import { noteKey } from './tree'

/** A share link with its note's place. The fields are null if the note was deleted. */
export interface ListedShare extends StoredShare {
  noteOwner: string | null
  workspaceId: string | null
  notebookId: string | null
  noteTitle: string | null
  isTrashed: 0 | 1 | null
  workspaceName: string | null
  notebookName: string | null
}

interface Context {
  db: Database
  access: Pick<Access, 'rightsOn'>
}

export function findShares({ db }: Pick<Context, 'db'>, where: string, values: Record<string, string>): ListedShare[] {
  return db
    .prepare(
      `SELECT ${shareColumns}, notes.userId AS noteOwner, notes.workspaceId, notes.notebookId,
         notes.title AS noteTitle, notes.isTrashed, workspaces.name AS workspaceName,
         notebooks.name AS notebookName
       FROM note_shares LEFT JOIN notes ON notes.id = note_shares.noteId
         LEFT JOIN workspaces ON workspaces.id = notes.workspaceId
         LEFT JOIN notebooks ON notebooks.id = notes.notebookId
       WHERE ${where} ORDER BY note_shares.createdAt DESC, note_shares.rowid DESC`,
    )
    .all({ now: new Date().toISOString(), ...values }) as ListedShare[]
}

export function canManageShare({ access }: Pick<Context, 'access'>, user: Principal, row: ListedShare): boolean {
  if (row.noteOwner === null) return row.userId === user.id
  const userRights = access.rightsOn(user, {
    userId: row.noteOwner,
    workspaceId: row.workspaceId,
    node: noteKey(row.noteId),
  })
  return userRights?.right === 'manage' || (row.userId === user.id && userRights?.mayReshare === true)
}

/** The share links of all spaces that the user may manage. */
export function listShares(services: Context, user: Principal): ListedShare[] {
  const candidates = `note_shares.userId = @userId OR notes.userId = @userId
    OR notes.workspaceId IN (SELECT workspaceId FROM workspace_members WHERE userId = @userId)
    OR EXISTS (SELECT 1 FROM node_grants WHERE userId = @userId AND right = 'manage')`
  return findShares(services, candidates, { userId: user.id }).filter((row) => canManageShare(services, user, row))
}

export function listSharedNoteIds(services: Context, user: Principal): string[] {
  const valid = listShares(services, user).filter(
    ({ effectiveStatus }) => effectiveStatus === 'active' || effectiveStatus === 'exhausted',
  )
  return [...new Set(valid.map(({ noteId }) => noteId))]
}
