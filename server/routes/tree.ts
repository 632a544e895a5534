/*
 * Serves the tree of folders and notes: reading it, changing its nodes, and setting, checking or
 * removing folder passwords. A route that changes a node first fetches it with the right that the
 * action needs, then writes, and tells other clients only once the data is stored. Folders and
 * notes live in separate tables, and `isNote` decides which way a node goes. Checking and hashing
 * passwords is asynchronous and happens outside transactions, so `storePassword` writes only if
 * the hash is still the one read before.
 */
import { Readable } from 'node:stream'
import { createGunzip } from 'node:zlib'
import { HttpError, invalid } from '../httpError'
import type { StoredNotebook } from '../notes/folderFields'
import {
  dissolveNotebook,
  findNotebook,
  insertNotebook,
  omitLargeIcons,
  trashBranch,
  updateNotebook,
} from '../notes/folders'
import { createNodeLibrary } from '../notes/nodeLibrary'
import { findNote, insertNote, type StoredNote, saveText, trashNote } from '../notes/notes'
import { type ContentEncoding, createSpaceListing } from '../notes/spaceListing'
import { moveNode, notebookKey, splitNodeKey } from '../notes/tree'
import { readNewNode, readSharedTree, readTree } from '../notes/treeNodes'
import { idOf, inputOf, maxNameLength, requiredText, textOf } from '../requests/input'
import { type FolderUnlock, lockFingerprint } from '../rights/access'
import { hashResourcePassword, isResourcePasswordCorrect } from '../rights/passwords'
import { createThrottle } from '../rights/throttle'
import type { IdParams, RouteFamily, SpaceQuery } from '../services'
import type { NodeKey, SignedInUser } from '../types'

/**
 * 12 hours, or 43,200 seconds.
 */
const unlockSeconds = 12 * 60 * 60

export const treeRoutes: RouteFamily = (app, services) => {
  const { auth, db, transaction, realtime, secrets } = services
  const library = createNodeLibrary(services)
  const { access, node: requireNode } = library
  const listing = createSpaceListing(library)
  // Shared by unlocking, changing and removing a password, so attempts through these routes count
  // together.
  const unlockThrottle = createThrottle(10, 10 * 60)

  function requireFolder(user: SignedInUser, id: string): StoredNotebook {
    const node = requireNode(user, id, 'manage')
    if (isNote(node)) throw invalid('Only folders can have a password.', '只有文件夹可以设置密码')
    return node
  }

  /** Makes other clients reload their trees after a node was changed. For notes, also sends the new list item. */
  function notify(user: SignedInUser, key: NodeKey): void {
    const node = splitNodeKey(key)
    if (!node) return
    const note = node.table === 'notes' ? findNote(db, node.id) : undefined
    if (note) library.publishListItem(user, note)
    // The row is read again, so that clients hear of the state after the change. If the node is
    // gone, nothing is published.
    const changed = note ?? findNotebook(db, node.id)
    if (changed) realtime.publishTreeChanged(changed, 'tree-changed')
  }

  interface TreeQuery extends SpaceQuery {
    Querystring: Partial<Record<'workspaceId' | 'includeDeleted' | 'since' | 'rights' | 'client', string>>
  }

  /** With `since` (possibly empty), the answer contains the data for lists as well as the tree. */
  app.get<TreeQuery>('/knowledge-tree/', async (request, reply) => {
    const user = auth.requireUser(request)
    const space = access.openSpace(user, request.query.workspaceId)
    const { since, rights = '', client = '' } = request.query
    if (since !== undefined) {
      const acceptedEncodings = request.headers['accept-encoding'] ?? ''
      // Gzip is also the choice for clients that accept neither encoding; their answer is unpacked
      // again below.
      const encoding: ContentEncoding = /\bbr\b/.test(acceptedEncodings) ? 'br' : 'gzip'
      // `since` must have 1 to 15 digits, which a number holds exactly. Anything else, including
      // an empty value, becomes `undefined`.
      const clientState = {
        encoding,
        since: /^\d{1,15}$/.test(since) ? Number(since) : undefined,
        rights,
        client: client.slice(0, 100),
      }
      const answer = await listing.readListing(user, space, clientState)
      // A buffer holds the finished, compressed JSON. Other answers are left to the framework.
      if (!Buffer.isBuffer(answer)) return answer
      // Caches must keep the encodings apart, as one address gives different bytes.
      reply.type('application/json; charset=utf-8').header('Vary', 'Origin, Accept-Encoding')
      // For a header such as "identity", gzip was chosen above but isn't accepted, so the text is
      // sent unpacked and without a `Content-Encoding`.
      if (!acceptedEncodings.includes(encoding)) return Readable.from([answer]).pipe(createGunzip())
      return reply.header('Content-Encoding', encoding).send(answer)
    }
    return { nodes: readTree(services, user, space, request.query.includeDeleted === '1') }
  })

  /** Nodes shared with the user. They are shown only in the personal space. */
  app.get<SpaceQuery>('/knowledge-tree/shared-with-me', (request) => {
    const user = auth.requireUser(request)
    const { workspaceId = 'personal' } = request.query
    return { nodes: workspaceId === 'personal' ? omitLargeIcons(readSharedTree(services, user)) : [] }
  })

  app.post<SpaceQuery>('/knowledge-tree/nodes', (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    const title = requiredText(input, 'title', maxNameLength)
    const parentId = textOf(input, 'parentId')
    // The parent is checked and the node inserted in one transaction, so the parent can't change
    // in between.
    const key = transaction(() => {
      const parentNode = parentId ? requireNode(user, parentId, 'write') : undefined
      const { parent, ...space } = library.locationForNewNode(user, parentNode, request.query.workspaceId)
      if (input.nodeType === 'folder') {
        // The client chooses the id, so that it finds the folder in the tree even if it misses the answer.
        const id = idOf(input, 'id')
        const existing = id ? findNotebook(db, id) : undefined
        // A late retry: the user may have opened, renamed or deleted the folder since.
        if (existing && access.may(user, 'read', existing)) return existing.node
        // If the id belongs to a folder that the user can't read, it isn't used again; `undefined`
        // leaves the choice to `insertNotebook`.
        return notebookKey(insertNotebook(db, space, { id: existing ? undefined : id, name: title, parent }))
      }
      // Any other node type, even a missing one, makes a rich text note.
      const contentFormat = input.nodeType === 'markdown' ? 'markdown' : 'tiptap-json'
      return insertNote(library, user, { ...space, id: library.newNoteId(input), parent, title, contentFormat }).node
    })
    // Waits until the transaction is over, because clients that reload earlier would miss the new
    // node.
    notify(user, key)
    return readNewNode(library, user, key)
  })

  app.patch<IdParams>('/knowledge-tree/nodes/:id', (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    const node = requireNode(user, request.params.id, 'write')
    // An absent title leaves the name alone. An invalid one throws here, before `isExpanded` is
    // stored.
    const title = input.title === undefined ? undefined : requiredText(input, 'title', maxNameLength)
    transaction(() => {
      if (typeof input.isExpanded === 'boolean') {
        const table = isNote(node) ? 'notes' : 'notebooks'
        // The table name is one of two fixed words; the values are bound as parameters.
        db.prepare(`UPDATE ${table} SET isExpanded = ? WHERE id = ?`).run(input.isExpanded ? 1 : 0, node.id)
      }
      if (title === undefined) return
      if (isNote(node)) saveText(library, user, node, { title }, node.version)
      else updateNotebook(db, node.id, { name: title })
    })
    if (isNote(node) && title !== undefined) realtime.publishNoteUpdated(node, user)
    // Opening or closing a node is stored without telling anybody. Only a new title is announced.
    if (title !== undefined) notify(user, node.node)
    return { success: true }
  })

  app.put<IdParams>('/knowledge-tree/nodes/:id/move', (request) => {
    const user = auth.requireUser(request)
    // Moving takes more rights on the node than on its new parent, where 'write' is enough.
    // Without a `parentId`, the node goes to the top level.
    const node = requireNode(user, request.params.id, 'maintain')
    const parentId = textOf(inputOf(request.body), 'parentId')
    transaction(() => {
      const parent = parentId ? requireNode(user, parentId, 'write') : undefined
      library.checkMove(user, node, parent)
      moveNode(db, node.node, parent?.node ?? null)
    })
    // `node` still describes the old place, so the note is read again for the list item.
    const note = isNote(node) ? findNote(db, node.id) : undefined
    if (note) library.publishListItem(user, note)
    realtime.publishMoved(node)
    return { success: true }
  })

  app.delete<IdParams & { Querystring: { mode?: string } }>('/knowledge-tree/nodes/:id', async (request) => {
    const user = auth.requireUser(request)
    const node = requireNode(user, request.params.id, 'maintain')
    const isPromotion = request.query.mode === 'promote'
    // Moving content out of a locked folder would reveal it. The client may not know about the password yet.
    if (isPromotion && !isNote(node) && access.lockedFoldersFor(request, user).has(node.id)) throw folderLocked()
    // Removes only the node itself. The contents of a folder stay, so no notes are reported as
    // trashed; a note has no contents to keep and is trashed.
    function promote(): string[] {
      if (isNote(node)) trashNote(db, node.id)
      else dissolveNotebook(db, node.id)
      return isNote(node) ? [node.id] : []
    }
    // Without promotion, the whole branch goes to the trash. `requireDeletableBranch` runs before
    // `trashBranch` starts, so a refusal leaves the branch as it was.
    const trashedNoteIds = isPromotion
      ? transaction(promote)
      : await trashBranch(services, user, library.requireDeletableBranch(user, node))
    realtime.publishNotesTrashed(node, trashedNoteIds, user)
    realtime.publishTreeChanged(node, 'tree-changed')
    return { success: true, trashedNoteIds }
  })

  /**
   * Checks a folder password. Such passwords only hide notes on the screen; they don't change any rights, except of users
   * who joined a publication.
   */
  async function checkFolderPassword(
    user: SignedInUser,
    folder: StoredNotebook,
    password: string | undefined,
    createError = wrongPassword,
  ): Promise<void> {
    // A folder without a password accepts any input and doesn't use up attempts.
    if (!folder.passwordHash) return
    // Counts by user and folder, so one user's mistakes don't hold up others.
    const key = `${user.id} ${folder.id}`
    // Must come before the slow check. Otherwise, many guesses sent at once could all start before
    // the first one was counted.
    unlockThrottle.attempt(key)
    if (!(await isResourcePasswordCorrect(password ?? '', folder.passwordHash, user.id))) throw createError()
    unlockThrottle.recordSuccess(key)
  }

  app.post<IdParams>('/knowledge-tree/nodes/:id/unlock', { config: { skipsIdempotency: true } }, async (request) => {
    const user = auth.requireUser(request)
    const node = splitNodeKey(request.params.id)
    // The key of a note is treated like a missing folder. The right to read is enough, because
    // unlocking changes nothing in the folder.
    const folder = access.require(user, 'read', node?.table === 'notebooks' ? findNotebook(db, node.id) : undefined)
    await checkFolderPassword(user, folder, textOf(inputOf(request.body), 'password'))
    // In seconds, whereas `Date.now()` gives milliseconds.
    const exp = Math.floor(Date.now() / 1000) + unlockSeconds
    // Ties the unlock to the present password hash, so that it can be told apart from one made for
    // a later password.
    const lock = lockFingerprint(folder.passwordHash ?? '')
    const token: FolderUnlock = { userId: user.id, exp, folderId: notebookKey(folder.id), lock }
    return { unlockToken: secrets.signToken('folder-unlock', { ...token }) }
  })

  app.put<IdParams>('/knowledge-tree/nodes/:id/password', async (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    const password = textOf(input, 'newPassword')
    if (!password) throw invalid('Please enter a password.', '请输入密码')
    const current = textOf(input, 'currentPassword')
    const folder = requireFolder(user, request.params.id)
    // If the client missed the answer, it sends the first password again, which is the current one now.
    if (current === undefined) await checkFolderPassword(user, folder, password, passwordSetMeanwhile)
    else await checkFolderPassword(user, folder, current)
    const hash = await hashResourcePassword(password, user.id)
    if (storePassword(user, folder, hash)) return { success: true }
    // Somebody else has set or removed a password at the same time.
    const currentFolder = requireFolder(user, request.params.id)
    if (currentFolder.passwordHash) {
      // If the other request has set the same password, the goal is reached and nothing needs to
      // be written.
      await checkFolderPassword(user, currentFolder, password, passwordSetMeanwhile)
      return { success: true }
    }
    // The other request has removed the password, so the write is tried once more against an empty
    // hash. A second failure ends in a conflict instead of a loop.
    if (!storePassword(user, currentFolder, hash)) throw passwordSetMeanwhile()
    return { success: true }
  })

  app.delete<IdParams>('/knowledge-tree/nodes/:id/password', async (request) => {
    const user = auth.requireUser(request)
    const folder = requireFolder(user, request.params.id)
    await checkFolderPassword(user, folder, textOf(inputOf(request.body), 'currentPassword'))
    // Isn't retried, because the password checked above is no longer the one in force. Removing
    // the password of a folder that has none succeeds, as the update still matches its row.
    if (!storePassword(user, folder, null)) throw passwordSetMeanwhile()
    return { success: true }
  })

  /** Returns `false` if somebody else has changed the password since `folder` was read. */
  function storePassword(user: SignedInUser, folder: StoredNotebook, hash: string | null): boolean {
    // `IS` also matches when both sides are NULL, which `=` doesn't, so the same statement serves
    // folders without a password.
    const { changes } = db
      .prepare('UPDATE notebooks SET passwordHash = ? WHERE id = ? AND passwordHash IS ?')
      .run(hash, folder.id, folder.passwordHash ?? null)
    // Returns before anything is published, because this call has changed nothing.
    if (changes === 0) return false
    if (hash) realtime.publishFolderClosed(folder, user)
    else realtime.publishTreeChanged(folder, 'tree-changed')
    realtime.publishLocksChanged(folder.node)
    return true
  }
}

const wrongPassword = () =>
  new HttpError(403, 'FOLDER_PASSWORD_INVALID', { en: 'The folder password is wrong.', zh: '文件夹密码错误' })

function folderLocked(): HttpError {
  return new HttpError(403, 'FOLDER_LOCKED', {
    en: 'This folder is behind a password. Please unlock it first.',
    zh: '该文件夹已设置密码，请先解锁',
  })
}

/**
 * Used where the client sent no current password or its write came too late. The code of its own
 * lets the client tell this from a wrong password.
 */
function passwordSetMeanwhile(): HttpError {
  return new HttpError(409, 'FOLDER_PASSWORD_SET', {
    en: 'This folder has been given a password meanwhile. To change it, enter that one as well.',
    zh: '该文件夹已在此期间设置了密码。如需修改，请同时输入当前密码',
  })
}

/**
 * Only notes may have this field. If folders got one of the same name, they would be handled as
 * notes throughout these routes.
 */
const isNote = (node: StoredNotebook | StoredNote): node is StoredNote => 'contentFormat' in node
