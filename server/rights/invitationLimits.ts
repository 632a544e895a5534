import type { KnownInvitations, WorkspaceRole } from '@/api/routes/accounts'
import { findNotebook } from '../notes/folders'
import { serverTimestamp } from '../notes/time'
import { subtree } from '../notes/tree'
import type { Services } from '../services'
import type { NodeKey, Right } from '../types'
import { hasRight, rightOfRole } from './access'
import { endedPublication } from './publications'
import { endedLink, newShareToken } from './shareLinks'

interface KnownLink {
  token: string
  notebookId: string
  isSeen: 0 | 1
}

const folderLinks = `
  SELECT token, notebookId FROM notebook_invitations UNION ALL SELECT token, notebookId FROM notebook_publications`

/**
 * Prevents users from restoring withdrawn rights through invitations that they know. When a user leaves, is removed or
 * demoted, their remaining right is recorded for each link and code, which then give that user no more. Other users and
 * new invitations aren't limited.
 */
export function createInvitationLimits({ db, access }: Pick<Services, 'db' | 'access'>) {
  const insertLimit = db.prepare(
    `INSERT INTO invitation_limits (userId, invitation, right) VALUES (?, ?, ?)
     ON CONFLICT DO UPDATE SET right = excluded.right`,
  )
  const findLimit = db.prepare('SELECT right FROM invitation_limits WHERE userId = ? AND invitation = ?').pluck()

  const findShared = db.prepare('SELECT DISTINCT noteId FROM note_shares WHERE userId = ? AND isActive = 1').pluck()
  const endLinks = db.prepare(`UPDATE note_shares SET ${endedLink} WHERE userId = @receiver AND noteId = @noteId`)
  const findPublished = db
    .prepare('SELECT notebookId FROM notebook_publications WHERE userId = ? AND isActive = 1')
    .pluck()
  const endPublication = db.prepare(
    `UPDATE notebook_publications SET ${endedPublication} WHERE userId = @receiver AND notebookId = @notebookId`,
  )

  const findCodes = db
    .prepare(
      `SELECT code FROM workspace_invites AS invites
       JOIN workspace_members AS own ON own.workspaceId = invites.workspaceId AND own.userId = @userId
       WHERE own.workspaceId = COALESCE(@workspaceId, own.workspaceId)
         AND (maxUses = 0 OR useCount < maxUses) AND (expiresAt IS NULL OR expiresAt > @now)
         AND (own.role IN ('owner', 'admin') OR (useCount > 0 AND createdAt <= joinedAt)
           OR code IN (SELECT invitation FROM invitation_limits WHERE userId = @userId AND isSeen = 1))`,
    )
    .pluck()
  const findLinks = db.prepare(
    `SELECT token, notebookId,
       (token IN (SELECT invitation FROM invitation_limits WHERE userId = @userId AND isSeen = 1)
         OR 'notebook:' || notebookId IN (
           SELECT node FROM node_grants WHERE userId = @userId AND source = 'invite_link')) AS isSeen
     FROM notebook_invitations JOIN notebooks ON notebooks.id = notebookId
     WHERE @workspaceId IS NULL OR workspaceId = @workspaceId`,
  )
  const endCode = db.prepare('DELETE FROM workspace_invites WHERE code = ?')
  const moveLink = db.prepare('UPDATE notebook_invitations SET token = @next WHERE token = @token')
  const moveLimits = db.prepare('UPDATE invitation_limits SET invitation = @next, isSeen = 0 WHERE invitation = @token')

  function limitLinks(userId: string, folders: string, value: string): void {
    const links = db.prepare(`SELECT token, notebookId FROM (${folderLinks}) WHERE notebookId IN (${folders})`)
    for (const { token, notebookId } of links.all(value) as { token: string; notebookId: string }[]) {
      const notebook = findNotebook(db, notebookId)
      insertLimit.run(userId, token, (notebook && access.rightsOn({ id: userId }, notebook)?.right) ?? 'none')
    }
  }

  /** Ends the user's own links to nodes that they can't read any more: with new access, these would work again. */
  function endOwnLinks(userId: string): void {
    for (const noteId of findShared.all(userId) as string[]) {
      const note = access.noteResource(noteId)
      if (note && !access.rightsOn({ id: userId }, note)) endLinks.run({ receiver: userId, noteId })
    }
    for (const notebookId of findPublished.all(userId) as string[]) {
      const notebook = findNotebook(db, notebookId)
      if (notebook && !access.rightsOn({ id: userId }, notebook)) endPublication.run({ receiver: userId, notebookId })
    }
  }

  /** Limits the links of all folders in a branch. Call inside a transaction, like all functions here that write. */
  function limitLinksBelow(userId: string, node: NodeKey): void {
    limitLinks(
      userId,
      "SELECT substr(value, 10) FROM json_each(?) WHERE value LIKE 'notebook:%'",
      JSON.stringify(subtree(db, node)),
    )
  }

  function limitInWorkspace(userId: string, workspaceId: string): void {
    const right = access.rightsOn({ id: userId }, { userId: '', workspaceId, node: null })?.right ?? 'none'
    const codes = db.prepare('SELECT code FROM workspace_invites WHERE workspaceId = ?').pluck().all(workspaceId)
    for (const code of codes) insertLimit.run(userId, code, right)
    limitLinks(userId, 'SELECT id FROM notebooks WHERE workspaceId = ?', workspaceId)
  }

  /**
   * Invitations that the user may know, and could use with a new account. In workspaces that they manage: all codes.
   * In others: codes that were in use when they joined. `workspaceId` null: in all their workspaces.
   */
  function findKnownInvitations(userId: string, workspaceId: string | null = null) {
    const codes = findCodes.all({ userId, workspaceId, now: serverTimestamp() }) as string[]
    const links = (findLinks.all({ userId, workspaceId }) as KnownLink[]).flatMap(({ token, notebookId, isSeen }) => {
      const notebook = findNotebook(db, notebookId)
      const right = notebook && access.rightsOn({ id: userId }, notebook)?.right
      return right && (isSeen || hasRight(right, 'manage')) ? { token, notebook } : []
    })
    return { codes, links }
  }

  /** How many `endKnownInvitations` would end, for a confirmation. Excludes links to the user's own folders. */
  function countKnownInvitations(userId: string, workspaceId?: string): KnownInvitations {
    const { codes, links } = findKnownInvitations(userId, workspaceId)
    const ofOthers = links.filter(({ notebook }) => !access.isOwner({ id: userId }, notebook))
    return { knownCodes: codes.length, knownLinks: ofOthers.length }
  }

  /**
   * Ends the invitations that a user may know, since limits don't apply to another account. Call inside a transaction,
   * before an administrator removes the user. Codes are deleted; links to folders get a new address.
   */
  function endKnownInvitations(userId: string, workspaceId?: string): void {
    const { codes, links } = findKnownInvitations(userId, workspaceId)
    for (const code of codes) endCode.run(code)
    for (const { token } of links) replaceLinkToken(token)
  }

  /** Deletes codes that give more than `right`. Call when a manager is demoted, who knows all codes. */
  function endCodesAbove(workspaceId: string, right: Right): void {
    const codes = db.prepare('SELECT code, role FROM workspace_invites WHERE workspaceId = ?').all(workspaceId)
    for (const { code, role } of codes as { code: string; role: WorkspaceRole }[]) {
      if (!hasRight(right, rightOfRole[role])) endCode.run(code)
    }
  }

  /** Links to folders of a branch that the user may know. For `replaceLinkToken` after others have removed the user. */
  function linksKnownBelow(userId: string, node: NodeKey): string[] {
    const below = new Set(subtree(db, node))
    return findKnownInvitations(userId).links.flatMap(({ token, notebook }) => (below.has(notebook.node) ? token : []))
  }

  function replaceLinkToken(token: string): void {
    const tokens = { token, next: newShareToken() }
    moveLink.run(tokens)
    moveLimits.run(tokens)
  }

  function limitedRight(userId: string, invitation: string, offered: Right): Right | 'none' {
    const maxRight = findLimit.get(userId, invitation) as Right | 'none' | undefined
    return maxRight === undefined || hasRight(maxRight, offered) ? offered : maxRight
  }

  /** Whether the invitation existed when the user left or was demoted. */
  const isLimited = (userId: string, invitation: string): boolean => findLimit.get(userId, invitation) !== undefined

  return {
    countKnownInvitations,
    endCodesAbove,
    endKnownInvitations,
    linksKnownBelow,
    replaceLinkToken,
    endOwnLinks,
    limitLinksBelow,
    limitInWorkspace,
    limitedRight,
    isLimited,
  }
}
