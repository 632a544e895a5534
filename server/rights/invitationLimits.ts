import type { KnownInvitations, WorkspaceRole } from '@/api/routes/accounts'
import { findNotebook } from '../notes/folders'
import { serverTimestamp } from '../notes/time'
import { subtree } from '../notes/tree'
import type { Services } from '../services'
import type { NodeKey, Right } from '../types'
import { holds, rightOfRole } from './access'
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
 * When somebody leaves, is removed or gets less, the links and codes that they know go on for others. To them, each gives
 * from then on no more than they held at that moment; one made since knows no such limit.
 */
export function createInvitationLimits({ db, access }: Pick<Services, 'db' | 'access'>) {
  const keep = db.prepare(
    `INSERT INTO invitation_limits (userId, invitation, right) VALUES (?, ?, ?)
     ON CONFLICT DO UPDATE SET right = excluded.right`,
  )
  const find = db.prepare('SELECT right FROM invitation_limits WHERE userId = ? AND invitation = ?').pluck()

  const findLinked = db.prepare('SELECT DISTINCT noteId FROM note_shares WHERE userId = ? AND isActive = 1').pluck()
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
      keep.run(userId, token, (notebook && access.heldOn({ id: userId }, notebook)?.right) ?? 'none')
    }
  }

  /**
   * Once somebody is out. Their links and publications, which live by their rights, end for good: an address that is still
   * known must not wake up when they are let in again.
   */
  function endOwnLinks(userId: string): void {
    for (const noteId of findLinked.all(userId) as string[]) {
      const note = access.noteThing(noteId)
      if (note && !access.heldOn({ id: userId }, note)) endLinks.run({ receiver: userId, noteId })
    }
    for (const notebookId of findPublished.all(userId) as string[]) {
      const notebook = findNotebook(db, notebookId)
      if (notebook && !access.heldOn({ id: userId }, notebook)) endPublication.run({ receiver: userId, notebookId })
    }
  }

  /** Inside a transaction, as are all that limit something. */
  function limitBelow(userId: string, node: NodeKey): void {
    limitLinks(
      userId,
      "SELECT substr(value, 10) FROM json_each(?) WHERE value LIKE 'notebook:%'",
      JSON.stringify(subtree(db, node)),
    )
  }

  /** The codes of a workspace, and the links to its folders. */
  function limitInWorkspace(userId: string, workspaceId: string): void {
    const held = access.heldOn({ id: userId }, { userId: '', workspaceId, node: null })?.right ?? 'none'
    const codes = db.prepare('SELECT code FROM workspace_invites WHERE workspaceId = ?').pluck().all(workspaceId)
    for (const code of codes) keep.run(userId, code, held)
    limitLinks(userId, 'SELECT id FROM notebooks WHERE workspaceId = ?', workspaceId)
  }

  /**
   * What somebody could bring along who registers anew: of a team that they manage, every code; of others, which show them
   * no list, those that people came in by before them. Without a workspace, of all that they belong to.
   */
  function knownTo(userId: string, workspaceId: string | null = null) {
    const codes = findCodes.all({ userId, workspaceId, now: serverTimestamp() }) as string[]
    const links = (findLinks.all({ userId, workspaceId }) as KnownLink[]).flatMap(({ token, notebookId, isSeen }) => {
      const notebook = findNotebook(db, notebookId)
      const held = notebook && access.heldOn({ id: userId }, notebook)?.right
      return held && (isSeen || holds(held, 'manage')) ? { token, notebook } : []
    })
    return { codes, links }
  }

  /** For the question before it. Links to their own folders are no loss to others. */
  function countKnown(userId: string, workspaceId?: string): KnownInvitations {
    const { codes, links } = knownTo(userId, workspaceId)
    const ofOthers = links.filter(({ notebook }) => !access.isOwner({ id: userId }, notebook))
    return { knownCodes: codes.length, knownLinks: ofOthers.length }
  }

  /**
   * Inside a transaction, before an administrator puts somebody out: limits hold for an account alone, and they may come
   * with another. Folders keep their links, at addresses that nobody knows yet.
   */
  function endKnown(userId: string, workspaceId?: string): void {
    const { codes, links } = knownTo(userId, workspaceId)
    for (const code of codes) endCode.run(code)
    for (const { token } of links) readdress(token)
  }

  /** Whoever managed the team knows its codes: one that gives more than they hold now would bring them back. */
  function endCodesAbove(workspaceId: string, right: Right): void {
    const codes = db.prepare('SELECT code, role FROM workspace_invites WHERE workspaceId = ?').all(workspaceId)
    for (const { code, role } of codes as { code: string; role: WorkspaceRole }[]) {
      if (!holds(right, rightOfRole[role])) endCode.run(code)
    }
  }

  /** Links to a folder and to those below it, for `readdress` once somebody else has put them out. */
  function linksKnownBelow(userId: string, node: NodeKey): string[] {
    const below = new Set(subtree(db, node))
    return knownTo(userId).links.flatMap(({ token, notebook }) => (below.has(notebook.node) ? token : []))
  }

  function readdress(token: string): void {
    const moved = { token, next: newShareToken() }
    moveLink.run(moved)
    moveLimits.run(moved)
  }

  /** What is left to somebody of what a link or code offers. */
  function leftOf(userId: string, invitation: string, offered: Right): Right | 'none' {
    const most = find.get(userId, invitation) as Right | 'none' | undefined
    return most === undefined || holds(most, offered) ? offered : most
  }

  /** Whether they knew it when they left, or got less. */
  const isLimited = (userId: string, invitation: string): boolean => find.get(userId, invitation) !== undefined

  return {
    countKnown,
    endCodesAbove,
    endKnown,
    linksKnownBelow,
    readdress,
    endOwnLinks,
    limitBelow,
    limitInWorkspace,
    leftOf,
    isLimited,
  }
}
