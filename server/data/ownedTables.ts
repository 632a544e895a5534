import { resourcesWithFile } from '../files/fileUses'
import { revokeSharesBeforeTransfer } from '../notes/ownershipTransfer'
import { endedPublication } from '../rights/publications'
import { endedLink } from '../rights/shareLinks'
import type { Database, NodeKey, Space } from '../types'

/** Parameters of the SQL steps. Those of the other event are ''. */
interface StepParameters {
  /** The deleted workspace, and its owner, who receives its content and is also the `receiver`. */
  workspace: string
  owner: string
  /** The deleted account, and the account that receives its data. */
  user: string
  receiver: string
}

type Step = string | ((db: Database, parameters: StepParameters) => void)

interface OwnershipRules {
  /** The content of the workspace moves to its owner's personal space. */
  workspaceDeleted: Step
  /** No other account receives the data: personal rows are deleted. */
  accountDeleted: Step
  accountTransferred: Step
}

/** A foreign key deletes the rows, or clears their owner. */
const cascade = ''
const personal: OwnershipRules = {
  workspaceDeleted: cascade,
  accountDeleted: cascade,
  accountTransferred: cascade,
}

const belongsToUser = `(userId = @user AND workspaceId IS NULL)
  OR workspaceId IN (SELECT workspaceId FROM workspace_members WHERE userId = @user AND role = 'owner')`
export const ownedNodes = `SELECT 'notebook:' || id FROM notebooks WHERE ${belongsToUser}
  UNION ALL SELECT 'note:' || id FROM notes WHERE ${belongsToUser}`

const nameOfUser = "(SELECT COALESCE(NULLIF(displayName, ''), username) FROM users WHERE id = @user)"
const keepAuthorName = `UPDATE note_comments SET userId = NULL, guestName = ${nameOfUser} WHERE userId = @user`

/**
 * What happens to the rows of each table with a `userId` or `workspaceId` when the account or the workspace is deleted.
 * The steps run in this order: a table comes before those that it refers to.
 */
export const ownedTables: Readonly<Record<string, OwnershipRules>> = {
  notebook_invitations: { ...personal, workspaceDeleted: deleteRowsOfFolders('notebook_invitations') },
  notebook_publications: {
    ...personal,
    workspaceDeleted: deleteRowsOfFolders('notebook_publications'),
    // Also in others' folders: no publication continues in the receiver's name.
    accountTransferred: `UPDATE notebook_publications SET ${endedPublication} WHERE userId = @user`,
  },
  // `server/rights/invitationLimits.ts` ends the invitations that the deleted user knew.
  workspace_invites: personal,
  workspace_members: {
    ...personal,
    accountTransferred: `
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
  note_comments: { workspaceDeleted: cascade, accountDeleted: keepAuthorName, accountTransferred: keepAuthorName },
  note_shares: {
    ...personal,
    // Links that the owner made stay valid.
    workspaceDeleted: `UPDATE note_shares SET ${endedLink} WHERE userId <> @receiver
      AND noteId IN (SELECT id FROM notes WHERE workspaceId = @workspace)`,
    accountTransferred: `UPDATE note_shares SET ${endedLink} WHERE userId = @user`,
  },
  notes: contentRules('notes'),
  notebooks: contentRules('notebooks'),
  task_reminders: {
    ...personal,
    // The former members can't see the tasks any more.
    workspaceDeleted: `DELETE FROM task_reminders WHERE userId <> @owner
      AND taskId IN (SELECT id FROM tasks WHERE workspaceId = @workspace)`,
    // Reminders of tasks that the receiver gets go to them.
    accountTransferred: `UPDATE OR IGNORE task_reminders SET userId = @receiver WHERE userId = @user
      AND taskId IN (SELECT id FROM tasks WHERE userId = @user AND (workspaceId IS NULL OR workspaceId IN (
        SELECT workspaceId FROM workspace_members WHERE userId = @receiver AND role = 'owner')))`,
  },
  tasks: contentRules('tasks'),
  task_projects: contentRules('task_projects'),
  task_templates: contentRules('task_templates'),
  task_labels: contentRules('task_labels'),
  task_views: personal,
  moments: contentRules('moments'),
  journals: personal,
  journal_folders: personal,
  journal_old_folders: personal,
  journal_cleanups: personal,
  task_day_plans: personal,
  task_time_blocks: personal,
  task_calendars: personal,
  task_calendar_copies: personal,
  task_events: contentRules('task_events'),
  habits: contentRules('habits'),
  mindmap_folders: contentRules('mindmap_folders'),
  mindmaps: contentRules('mindmaps'),
  tags: {
    workspaceDeleted(db, parameters) {
      runStep(db, contentRules('tags').workspaceDeleted, parameters)
      mergeTags(db, parameters.owner)
    },
    accountDeleted: contentRules('tags').accountDeleted,
    accountTransferred(db, parameters) {
      runStep(db, contentRules('tags').accountTransferred, parameters)
      mergeTags(db, parameters.receiver)
    },
  },
  attachments: {
    // Other files follow their notes.
    workspaceDeleted: `UPDATE attachments SET userId = @owner, folderId = NULL
      WHERE workspaceId = @workspace AND isDirect = 1 AND userId <> @owner`,
    accountDeleted: reassignFiles,
    accountTransferred: reassignFiles,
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

/** Call in a transaction. All content moves to the owner's personal space. */
export function deleteWorkspace(db: Database, workspace: string): void {
  const owner = db
    .prepare("SELECT userId FROM workspace_members WHERE workspaceId = ? AND role = 'owner'")
    .pluck()
    .get(workspace) as string
  const parameters = { workspace, owner, user: '', receiver: owner }
  for (const { workspaceDeleted } of Object.values(ownedTables)) runStep(db, workspaceDeleted, parameters)
  db.prepare('DELETE FROM workspaces WHERE id = ?').run(workspace)
}

function contentRules(table: string): OwnershipRules {
  return {
    workspaceDeleted: `UPDATE ${table} SET workspaceId = NULL, userId = @owner WHERE workspaceId = @workspace`,
    accountDeleted: `${giveToWorkspaceOwners(table)} DELETE FROM ${table} WHERE userId = @user`,
    accountTransferred: `${giveToWorkspaceOwners(table)} UPDATE ${table} SET userId = @receiver WHERE userId = @user`,
  }
}

/**
 * Content that the user wrote in others' workspaces stays there, and is given to their owners. Tasks and moments keep the
 * name of their first author.
 */
function giveToWorkspaceOwners(table: string): string {
  const keepsName = table === 'tasks' || table === 'moments'
  return `UPDATE ${table} SET ${keepsName ? `authorName = COALESCE(authorName, ${nameOfUser}),` : ''}
     userId = (SELECT userId FROM workspace_members
       WHERE workspace_members.workspaceId = ${table}.workspaceId AND role = 'owner')
   WHERE userId = @user AND workspaceId IS NOT NULL;`
}

function deleteRowsOfFolders(table: string): string {
  return `DELETE FROM ${table} WHERE notebookId IN (SELECT id FROM notebooks WHERE workspaceId = @workspace)`
}

function runStep(db: Database, step: Step, parameters: StepParameters): void {
  if (typeof step === 'function') {
    step(db, parameters)
    return
  }
  for (const statement of step.split(';').filter((part) => part.trim())) db.prepare(statement).run(parameters)
}

/** Merges tags of the same name in the user's personal space. */
function mergeTags(db: Database, userId: string): void {
  const counterparts = db
    .prepare(
      `SELECT tags.id AS gone, MIN(other.id) AS kept FROM tags
       JOIN tags AS other ON other.name = tags.name AND other.id < tags.id
         AND other.userId = tags.userId AND other.workspaceId IS NULL
       WHERE tags.userId = ? AND tags.workspaceId IS NULL GROUP BY tags.id`,
    )
    .all(userId) as { gone: string; kept: string }[]
  for (const { gone, kept } of counterparts) {
    db.prepare('UPDATE OR IGNORE note_tags SET tagId = ? WHERE tagId = ?').run(kept, gone)
    db.prepare('DELETE FROM tags WHERE id = ?').run(gone)
  }
}

/** Gives files to an owner of the resources that show them. Unused files go to the receiver, or are deleted. */
function reassignFiles(db: Database, { user, receiver }: StepParameters): void {
  const findOwner = db.prepare("SELECT userId FROM workspace_members WHERE workspaceId = ? AND role = 'owner'").pluck()
  for (const id of db.prepare('SELECT id FROM attachments WHERE userId = ?').pluck().all(user)) {
    const findLibraryFile = db.prepare('SELECT userId, workspaceId FROM attachments WHERE id = ? AND isDirect = 1')
    const resources = [...(findLibraryFile.all(id) as Space[]).filter(({ workspaceId }) => workspaceId !== null)]
    for (const select of resourcesWithFile) resources.push(...(db.prepare(select).all({ id }) as Space[]))
    // In workspaces, the owner: the author of the note may have left.
    const owners = resources.map((resource) =>
      resource.workspaceId ? findOwner.get(resource.workspaceId) : resource.userId,
    )
    const newOwner = owners.length === 0 || owners.includes(receiver) ? receiver : owners[0]
    if (newOwner) db.prepare('UPDATE attachments SET userId = ? WHERE id = ?').run(newOwner, id)
    else db.prepare('DELETE FROM attachments WHERE id = ?').run(id)
  }
}

/** Call in a transaction, and `removeDeletedFiles` afterwards. Without a receiver, personal content is deleted. */
export function deleteAccount(db: Database, user: string, receiver?: string): void {
  if (!receiver) {
    const owned = db.prepare("SELECT workspaceId FROM workspace_members WHERE userId = ? AND role = 'owner'")
    for (const workspace of owned.pluck().all(user) as string[]) deleteWorkspace(db, workspace)
  }
  if (receiver) revokeSharesBeforeTransfer(db, db.prepare(ownedNodes).pluck().all({ user }) as NodeKey[], receiver)
  const parameters = { workspace: '', owner: '', user, receiver: receiver ?? '' }
  for (const rules of Object.values(ownedTables))
    runStep(db, receiver ? rules.accountTransferred : rules.accountDeleted, parameters)
  db.prepare('DELETE FROM users WHERE id = ?').run(user)
}
