import type { Note } from '@/api/records'
import { forbidden, HttpError, invalid, notFound } from '../httpError'
import { type Input, idOf } from '../requests/input'
import { noteRightsFieldsOf } from '../rights/access'
import type { Services } from '../services'
import type { NodeKey, Resource, Right, SignedInUser, Space } from '../types'
import type { StoredNotebook } from './folderFields'
import { findNotebook } from './folders'
import { completeNote, findNote, type StoredNote } from './notes'
import { clientFolderId, isInSubtree, isSameSpace, splitNodeKey, subtree } from './tree'

export type NodeLibrary = ReturnType<typeof createNodeLibrary>

/** Shared by the routes of notes, folders and the tree: finds nodes with a permission check, and publishes changes. */
export function createNodeLibrary({ db, access: allAccess, realtime, transaction, documents }: Services) {
  const access = { ...allAccess, ...allAccess.forFeature('notes') }

  /** Includes the latest changes of collaborative editing. */
  function find(id: string): StoredNote | undefined {
    documents.flush(id)
    return findNote(db, id)
  }

  const note = (user: SignedInUser, id: string, right: Right): StoredNote => access.require(user, right, find(id))

  function notebook(user: SignedInUser, id: string, right: Right): StoredNotebook {
    const found = access.require(user, right, findNotebook(db, id))
    if (found.isDeleted) throw notFound()
    return found
  }

  /** The folder or note of a node key. Throws 404 if it is in the recycle bin. */
  function node(user: SignedInUser, key: string, right: Right): StoredNotebook | StoredNote {
    const { table, id } = splitNodeKey(key) ?? {}
    if (!table || !id) throw notFound()
    if (table === 'notebooks') return notebook(user, id, right)
    const found = note(user, id, right)
    if (found.isTrashed) throw notFound()
    return found
  }

  /** New nodes in a shared personal folder belong to the folder's owner, since they are part of that space. */
  function locationForNewNode(
    user: SignedInUser,
    parent: Resource | undefined,
    workspaceId?: string | null,
  ): Space & { parent: NodeKey | null } {
    if (!parent && user.token?.notebooks) throw forbidden()
    const space = parent ? access.require(user, 'write', parent) : access.openSpace(user, workspaceId, 'write')
    const userId = space.workspaceId === null ? space.userId : user.id
    return { userId, workspaceId: space.workspaceId, parent: parent?.node ?? null }
  }

  /** Throws if the move isn't allowed. Users can't move a node out of the branch that was shared with them. */
  function checkMove(user: SignedInUser, moved: Resource & { node: NodeKey }, parent: Resource | undefined): void {
    access.require(user, 'maintain', moved)
    if (parent && !isSameSpace(moved, parent)) throw crossWorkspace()
    if (parent?.node && isInSubtree(db, parent.node, moved.node)) throw moveIntoItself()
    const target = parent ?? { ...moved, node: null }
    const root = access.sharedRoot(user, moved)
    const isOutside = root !== null && (root === moved.node || access.sharedRoot(user, target) !== root)
    if (isOutside || (!parent && user.token?.notebooks)) throw forbidden()
    access.require(user, 'write', target)
    if (!access.may(user, 'manage', moved) && access.may(user, 'manage', target) && affectsOthers(user, moved.node)) {
      throw new HttpError(403, 'MOVE_NEEDS_MANAGER', {
        en: 'Moving this would make you its manager. Please ask a current manager to move it.',
        zh: '移动后你将成为其管理者，请联系当前的管理者来移动',
      })
    }
  }

  /**
   * Whether the move would give the user power over others: the branch has grants, or it is a folder with nodes of
   * other users. A folder's manager can publish it, or deny single users access.
   */
  function affectsOthers(user: SignedInUser, moved: NodeKey): boolean {
    const nodes = JSON.stringify(subtree(db, moved))
    if (db.prepare('SELECT 1 FROM node_grants WHERE node IN (SELECT value FROM json_each(?)) LIMIT 1').get(nodes))
      return true
    if (splitNodeKey(moved)?.table !== 'notebooks') return false
    const ofOthers = db.prepare(
      `SELECT 1 FROM json_each(@nodes) WHERE
         EXISTS (SELECT 1 FROM notebooks WHERE id = substr(value, 10) AND value LIKE 'notebook:%' AND userId <> @user)
         OR EXISTS (SELECT 1 FROM notes WHERE id = substr(value, 6) AND value LIKE 'note:%' AND userId <> @user) LIMIT 1`,
    )
    return ofOthers.get({ nodes, user: user.id }) !== undefined
  }

  /** The node and its descendants. Throws 403 unless the user may delete all of them. */
  function requireDeletableBranch(user: SignedInUser, root: Resource & { node: NodeKey }): NodeKey[] {
    const nodes = subtree(db, root.node)
    const deletableCounts = (['notebooks', 'notes'] as const).map((table) => {
      const { where, values } = access.rowFilter(user, root, 'maintain', { table })
      const ids = nodes.flatMap((node) => {
        const { table: nodeTable, id } = splitNodeKey(node) ?? {}
        return nodeTable === table ? id : []
      })
      return db
        .prepare(`SELECT COUNT(*) FROM ${table} WHERE id IN (SELECT value FROM json_each(?)) AND ${where}`)
        .pluck()
        .get(JSON.stringify(ids), ...values) as number
    })
    if (deletableCounts.reduce((sum, count) => sum + count, 0) < nodes.length) throw forbidden()
    return nodes
  }

  /** The id that the client chose for a new note. Throws 409 if it exists, so that a retry creates no second note. */
  function newNoteId(input: Input): string | undefined {
    const id = idOf(input, 'id')
    if (!id || !findNote(db, id)) return id
    throw new HttpError(409, 'NOTE_ID_CONFLICT', { en: 'This note exists already.', zh: '该笔记已存在' })
  }

  function toResponse(user: SignedInUser, stored: StoredNote): Note {
    const userRights = access.rightsOn(user, stored)
    return { ...completeNote(db, stored), ...(userRights && noteRightsFieldsOf(user, stored, userRights)) }
  }

  function publishListItem(user: Pick<SignedInUser, 'id' | 'connectionId'>, stored: StoredNote): void {
    const { content: _, treeParent: __, ...row } = stored
    realtime.publishListUpdated(
      { ...row, notebookId: clientFolderId(stored), contentText: row.contentText.slice(0, 300) },
      user,
    )
  }

  return {
    db,
    access,
    realtime,
    transaction,
    documents,
    find,
    note,
    notebook,
    node,
    locationForNewNode,
    newNoteId,
    checkMove,
    requireDeletableBranch,
    toResponse,
    publishListItem,
  }
}

const moveIntoItself = () =>
  invalid('A folder cannot be moved into itself.', '不能移动到自身或其子级之下', 'INVALID_MOVE')

export function crossWorkspace(): HttpError {
  return invalid(
    'CROSS_WORKSPACE_MOVE_FORBIDDEN: notes and folders stay in their space.',
    'CROSS_WORKSPACE_MOVE_FORBIDDEN：不能跨空间移动笔记或文件夹',
    'CROSS_WORKSPACE_MOVE_FORBIDDEN',
  )
}
