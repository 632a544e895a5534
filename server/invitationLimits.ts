import { holds } from './access'
import { findNotebook } from './notes/folders'
import { subtree } from './notes/tree'
import type { Services } from './services'
import type { NodeKey, Right } from './types'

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

  function limitLinks(userId: string, folders: string, value: string): void {
    const links = db.prepare(`SELECT token, notebookId FROM (${folderLinks}) WHERE notebookId IN (${folders})`)
    for (const { token, notebookId } of links.all(value) as { token: string; notebookId: string }[]) {
      const notebook = findNotebook(db, notebookId)
      keep.run(userId, token, (notebook && access.heldOn({ id: userId }, notebook)?.right) ?? 'none')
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

  /** What is left to somebody of what a link or code offers. */
  function leftOf(userId: string, invitation: string, offered: Right): Right | 'none' {
    const most = find.get(userId, invitation) as Right | 'none' | undefined
    return most === undefined || holds(most, offered) ? offered : most
  }

  /** Whether they knew it when they left, or got less. */
  const isLimited = (userId: string, invitation: string): boolean => find.get(userId, invitation) !== undefined

  return { limitBelow, limitInWorkspace, leftOf, isLimited }
}
