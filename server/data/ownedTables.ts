import { resourcesWithFile } from '../files/fileUses'
import { revokeSharesBeforeTransfer } from '../notes/ownershipTransfer'
import { endedPublication } from '../rights/publications'
import { endedLink } from '../rights/shareLinks'
import type { Database, NodeKey, Space } from '../types'

/** Whose rows change hands. A step reads only the names of its own event. */
interface Parties {
  /** The workspace that is deleted, and its owner, who is also its receiver. */
  workspace: string
  owner: string
  /** The account that is deleted, and who receives its data. */
  user: string
  receiver: string
}

/** SQL with `@names`, or what SQL alone can't say. */
type Step = string | ((db: Database, parties: Parties) => void)

interface Fate {
  /** A deleted workspace leaves its content to its owner's personal space. */
  workspaceDeleted: Step
  /** Nobody receives the data: what is personal goes for good. */
  accountDeleted: Step
  handedOver: Step
}

/** The database itself drops these rows, or their owner's name, with the account or the workspace. */
const byItself = ''
const personal: Fate = { workspaceDeleted: byItself, accountDeleted: byItself, handedOver: byItself }

const isTheirs = `(userId = @user AND workspaceId IS NULL)
  OR workspaceId IN (SELECT workspaceId FROM workspace_members WHERE userId = @user AND role = 'owner')`
/** Folders and notes of `@user`, also in the workspaces that they own. */
export const ownNodes = `SELECT 'notebook:' || id FROM notebooks WHERE ${isTheirs}
  UNION ALL SELECT 'note:' || id FROM notes WHERE ${isTheirs}`

/** What somebody said beside others' notes stays, under the name it was said with. */
const keepName = `UPDATE note_comments SET userId = NULL,
  guestName = (SELECT COALESCE(NULLIF(displayName, ''), username) FROM users WHERE id = @user) WHERE userId = @user`

/**
 * Every table with a `userId` or a `workspaceId`, and what becomes of its rows. The steps run in this order: a table
 * stands before those that its rows point to.
 */
export const ownedTables: Readonly<Record<string, Fate>> = {
  notebook_invitations: { ...personal, workspaceDeleted: deletedWithFolders('notebook_invitations') },
  notebook_publications: {
    ...personal,
    workspaceDeleted: deletedWithFolders('notebook_publications'),
    // In folders of others, too: nothing there goes on in the receiver's name.
    handedOver: `UPDATE notebook_publications SET ${endedPublication} WHERE userId = @user`,
  },
  // Those that whoever is gone knew are over by now (`server/rights/invitationLimits.ts`).
  workspace_invites: personal,
  workspace_members: {
    ...personal,
    handedOver: `
      INSERT INTO workspace_members (workspaceId, userId, role, joinedAt)
        SELECT workspaceId, @receiver, role, joinedAt FROM workspace_members WHERE userId = @user AND role = 'owner'
        ON CONFLICT DO UPDATE SET role = 'owner';
      DELETE FROM workspace_members WHERE userId = @user`,
  },
  node_grants: {
    ...personal,
    workspaceDeleted: `DELETE FROM node_grants WHERE node IN (
      SELECT 'notebook:' || id FROM notebooks WHERE workspaceId = @workspace
      UNION ALL SELECT 'note:' || id FROM notes WHERE workspaceId = @workspace)`,
  },
  disabled_features: personal,
  invitation_limits: personal,
  sign_in_places: personal,
  note_comments: { workspaceDeleted: byItself, accountDeleted: keepName, handedOver: keepName },
  note_shares: {
    ...personal,
    // The owner's own go on.
    workspaceDeleted: `UPDATE note_shares SET ${endedLink} WHERE userId <> @receiver
      AND noteId IN (SELECT id FROM notes WHERE workspaceId = @workspace)`,
    handedOver: `UPDATE note_shares SET ${endedLink} WHERE userId = @user`,
  },
  notes: content('notes'),
  notebooks: content('notebooks'),
  task_reminders: {
    ...personal,
    // The others no longer see the tasks.
    workspaceDeleted: `DELETE FROM task_reminders WHERE userId <> @owner
      AND taskId IN (SELECT id FROM tasks WHERE workspaceId = @workspace)`,
    // Whoever receives the task is reminded of it.
    handedOver: `UPDATE OR IGNORE task_reminders SET userId = @receiver WHERE userId = @user
      AND taskId IN (SELECT id FROM tasks WHERE userId = @user AND (workspaceId IS NULL OR workspaceId IN (
        SELECT workspaceId FROM workspace_members WHERE userId = @receiver AND role = 'owner')))`,
  },
  tasks: content('tasks'),
  task_projects: content('task_projects'),
  task_templates: content('task_templates'),
  task_labels: content('task_labels'),
  task_views: personal,
  moments: content('moments'),
  journals: personal,
  journal_folders: personal,
  journal_old_folders: personal,
  journal_cleanups: personal,
  task_day_plans: personal,
  task_time_blocks: personal,
  task_calendars: personal,
  task_calendar_copies: personal,
  task_events: content('task_events'),
  habits: content('habits'),
  mindmap_folders: content('mindmap_folders'),
  mindmaps: content('mindmaps'),
  tags: {
    workspaceDeleted(db, parties) {
      run(db, content('tags').workspaceDeleted, parties)
      mergeTags(db, parties.owner)
    },
    accountDeleted: content('tags').accountDeleted,
    handedOver(db, parties) {
      run(db, content('tags').handedOver, parties)
      mergeTags(db, parties.receiver)
    },
  },
  attachments: {
    // Only what was uploaded for all has no note that brings it along.
    workspaceDeleted: `UPDATE attachments SET userId = @owner, folderId = NULL
      WHERE workspaceId = @workspace AND isDirect = 1 AND userId <> @owner`,
    accountDeleted: leaveFiles,
    handedOver: leaveFiles,
  },
  attachment_folders: personal,
  sessions: personal,
  last_sent: personal,
  recovery_codes: personal,
  user_preferences: personal,
  note_icons: personal,
  access_tokens: personal,
  offline_copies: personal,
  import_batches: personal,
  sync_sources: personal,
  image_jobs: personal,
  cloud_jobs: personal,
  ai_profiles: personal,
  ai_settings: personal,
  ai_conversations: personal,
  ai_messages: personal,
  ai_prompts: personal,
  fonts: personal,
}

/** Inside a transaction. All content goes to the owner's personal space. */
export function deleteWorkspace(db: Database, workspace: string): void {
  const owner = db
    .prepare("SELECT userId FROM workspace_members WHERE workspaceId = ? AND role = 'owner'")
    .pluck()
    .get(workspace) as string
  const parties = { workspace, owner, user: '', receiver: owner }
  for (const { workspaceDeleted } of Object.values(ownedTables)) run(db, workspaceDeleted, parties)
  db.prepare('DELETE FROM workspaces WHERE id = ?').run(workspace)
}

function content(table: string): Fate {
  return {
    workspaceDeleted: `UPDATE ${table} SET workspaceId = NULL, userId = @owner WHERE workspaceId = @workspace`,
    accountDeleted: `${leaveToOwners(table)} DELETE FROM ${table} WHERE userId = @user`,
    handedOver: `${leaveToOwners(table)} UPDATE ${table} SET userId = @receiver WHERE userId = @user`,
  }
}

/** What somebody wrote in other people's workspaces stays there, and goes to their owners. */
function leaveToOwners(table: string): string {
  return `UPDATE ${table} SET userId = (SELECT userId FROM workspace_members
     WHERE workspace_members.workspaceId = ${table}.workspaceId AND role = 'owner')
   WHERE userId = @user AND workspaceId IS NOT NULL;`
}

/** Whatever opened a workspace's folders to others ends with the workspace. */
function deletedWithFolders(table: string): string {
  return `DELETE FROM ${table} WHERE notebookId IN (SELECT id FROM notebooks WHERE workspaceId = @workspace)`
}

function run(db: Database, step: Step, parties: Parties): void {
  if (typeof step === 'function') {
    step(db, parties)
    return
  }
  for (const statement of step.split(';').filter((part) => part.trim())) db.prepare(statement).run(parties)
}

/** Two tags of one name in one personal space become one. */
function mergeTags(db: Database, userId: string): void {
  const twins = db
    .prepare(
      `SELECT tags.id AS gone, MIN(other.id) AS kept FROM tags
       JOIN tags AS other ON other.name = tags.name AND other.id < tags.id
         AND other.userId = tags.userId AND other.workspaceId IS NULL
       WHERE tags.userId = ? AND tags.workspaceId IS NULL GROUP BY tags.id`,
    )
    .all(userId) as { gone: string; kept: string }[]
  for (const { gone, kept } of twins) {
    db.prepare('UPDATE OR IGNORE note_tags SET tagId = ? WHERE tagId = ?').run(kept, gone)
    db.prepare('DELETE FROM tags WHERE id = ?').run(gone)
  }
}

/** A file goes along with the things that show it, or to the receiver. */
function leaveFiles(db: Database, { user, receiver }: Parties): void {
  const findOwner = db.prepare("SELECT userId FROM workspace_members WHERE workspaceId = ? AND role = 'owner'").pluck()
  for (const id of db.prepare('SELECT id FROM attachments WHERE userId = ?').pluck().all(user)) {
    const forAll = db.prepare('SELECT userId, workspaceId FROM attachments WHERE id = ? AND isDirect = 1')
    const things = [...(forAll.all(id) as Space[]).filter(({ workspaceId }) => workspaceId !== null)]
    for (const select of resourcesWithFile) things.push(...(db.prepare(select).all({ id }) as Space[]))
    // Whoever wrote a team's note may have left it.
    const owners = things.map((thing) => (thing.workspaceId ? findOwner.get(thing.workspaceId) : thing.userId))
    const heir = owners.length === 0 || owners.includes(receiver) ? receiver : owners[0]
    if (heir) db.prepare('UPDATE attachments SET userId = ? WHERE id = ?').run(heir, id)
    else db.prepare('DELETE FROM attachments WHERE id = ?').run(id)
  }
}

/**
 * Inside a transaction. Without a receiver, what is personal goes for good, workspaces of one's own included. Files that
 * nothing shows any more are left to `removeDeletedFiles`.
 */
export function deleteAccount(db: Database, user: string, receiver?: string): void {
  if (!receiver) {
    const owned = db.prepare("SELECT workspaceId FROM workspace_members WHERE userId = ? AND role = 'owner'")
    for (const workspace of owned.pluck().all(user) as string[]) deleteWorkspace(db, workspace)
  }
  if (receiver) revokeSharesBeforeTransfer(db, db.prepare(ownNodes).pluck().all({ user }) as NodeKey[], receiver)
  const parties = { workspace: '', owner: '', user, receiver: receiver ?? '' }
  for (const fate of Object.values(ownedTables)) run(db, receiver ? fate.handedOver : fate.accountDeleted, parties)
  db.prepare('DELETE FROM users WHERE id = ?').run(user)
}
