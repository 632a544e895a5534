/*
 * Reads share links together with the place of their notes, and decides who may manage a link and
 * whether it opens. One query collects candidate rows; the rights on each note are then checked
 * row by row in code, because they come from `access` and not from the query. Links of deleted
 * notes stay in the results, so each check handles a missing note first.
 */
import { type StoredShare, shareColumns } from '../rights/shareLinks'
import type { Access, Database, Principal } from '../types'
import { noteKey } from './tree'

/** A share link with its note's place. The fields are null if the note was deleted. */
export interface ListedShare extends StoredShare {
  noteOwner: string | null
  /**
   * Also null for notes in a personal space. Only `noteOwner` tells whether the note still exists.
   */
  workspaceId: string | null
  notebookId: string | null
  noteTitle: string | null
  isTrashed: 0 | 1 | null
  workspaceName: string | null
  notebookName: string | null
  creatorName: string
  isCreatorDisabled: 0 | 1
}

interface Context {
  db: Database
  access: Pick<Access, 'rightsOn'>
}

/**
 * `where` becomes part of the SQL, so it must be fixed text; anything variable belongs in
 * `values`, as named parameters. The left joins keep links whose note is gone. `rowid` settles the
 * order of links created in the same millisecond.
 */
export function findShares({ db }: Pick<Context, 'db'>, where: string, values: Record<string, string>): ListedShare[] {
  return db
    .prepare(
      `SELECT ${shareColumns}, notes.userId AS noteOwner, notes.workspaceId, notes.notebookId,
         notes.title AS noteTitle, notes.isTrashed, workspaces.name AS workspaceName,
         notebooks.name AS notebookName, creators.isDisabled AS isCreatorDisabled,
         COALESCE(NULLIF(creators.displayName, ''), creators.username) AS creatorName
       FROM note_shares JOIN users AS creators ON creators.id = note_shares.userId
         LEFT JOIN notes ON notes.id = note_shares.noteId
         LEFT JOIN workspaces ON workspaces.id = notes.workspaceId
         LEFT JOIN notebooks ON notebooks.id = notes.notebookId
       WHERE ${where} ORDER BY note_shares.createdAt DESC, note_shares.rowid DESC`,
    )
    .all({ now: new Date().toISOString(), ...values }) as ListedShare[]
}

export function canManageShare({ access }: Pick<Context, 'access'>, user: Principal, row: ListedShare): boolean {
  // A deleted note has no rights to check, so its link is left to the user who created it.
  if (row.noteOwner === null) return row.userId === user.id
  const userRights = access.rightsOn(user, noteOf(row, row.noteOwner))
  return userRights?.right === 'manage' || (row.userId === user.id && userRights?.mayReshare === true)
}

/** Whether the link's creator may still share the note. If not, the link doesn't open. */
export function mayCreatorShare({ access }: Pick<Context, 'access'>, row: ListedShare): boolean {
  if (row.noteOwner === null) return true
  // Checks the creator's present rights, not those of the user who asks. A link thus stops opening
  // when its creator is disabled or loses the right to reshare.
  return !row.isCreatorDisabled && access.rightsOn({ id: row.userId }, noteOf(row, row.noteOwner))?.mayReshare === true
}

/** Whether the link opens, at least for the browser tabs that were counted before it was exhausted. */
export function isShareOpen(services: Pick<Context, 'access'>, row: ListedShare): boolean {
  return (row.effectiveStatus === 'active' || row.effectiveStatus === 'exhausted') && mayCreatorShare(services, row)
}

/** The share links of all spaces that the user may manage. */
export function listShares(services: Context, user: Principal): ListedShare[] {
  // Deliberately wider than the result. The last condition doesn't refer to the row: a single
  // `manage` grant makes every link a candidate, and `canManageShare` then decides.
  const candidates = `note_shares.userId = @userId OR notes.userId = @userId
    OR notes.workspaceId IN (SELECT workspaceId FROM workspace_members WHERE userId = @userId)
    OR EXISTS (SELECT 1 FROM node_grants WHERE userId = @userId AND right = 'manage')`
  return findShares(services, candidates, { userId: user.id }).filter((row) => canManageShare(services, user, row))
}

export function listSharedNoteIds(services: Context, user: Principal): string[] {
  const open = listShares(services, user).filter((row) => isShareOpen(services, row))
  // A note with several open links is listed once.
  return [...new Set(open.map(({ noteId }) => noteId))]
}

/**
 * The owner is passed separately because `noteOwner` can be null; callers rule that out first.
 */
const noteOf = ({ workspaceId, noteId }: ListedShare, userId: string) => ({
  userId,
  workspaceId,
  node: noteKey(noteId),
})
