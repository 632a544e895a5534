import type { Space } from '../access'
import type { SignedInUser } from '../auth'
import {
  dissolveNotebook,
  findNotebook,
  insertNotebook,
  renameNotebook,
  type StoredNotebook,
  trashSubtree,
} from '../notes/folders'
import { inputOf, requiredText, textOf } from '../notes/input'
import { createLibrary, crossWorkspace, sameSpace } from '../notes/library'
import { findNote, insertNote, type StoredNote, saveText, trashNote } from '../notes/notes'
import {
  isInSubtree,
  leaveLostNotebooks,
  type NodeKey,
  notebookKey,
  noteKey,
  placeNode,
  splitNodeKey,
} from '../notes/tree'
import { readNewNode, readTree } from '../notes/treeNodes'
import { hashPassword, isPassword } from '../passwords'
import { invalid, notFound, Refusal } from '../refusal'
import type { RouteFamily } from '../services'
import { createThrottle } from '../throttle'
import { belowItself } from './notebooks'

type InSpace = { Querystring: { workspaceId?: string } }
type OneNode = { Params: { id: string } }

const unlockSeconds = 12 * 60 * 60

export const treeRoutes: RouteFamily = (app, services) => {
  const { auth, access, db, transaction, realtime, secrets } = services
  const library = createLibrary(services)
  const unlocking = createThrottle(10, 10 * 60)

  /** The notebook or the note behind a node, with the right to change it. */
  function nodeOf(user: SignedInUser, id: string): { key: NodeKey; notebook?: StoredNotebook; note?: StoredNote } {
    const node = splitNodeKey(id)
    if (!node) throw notFound()
    if (node.table === 'notebooks') {
      return { key: notebookKey(node.id), notebook: library.notebook(user, node.id, 'write') }
    }
    const note = library.note(user, node.id, 'write')
    if (note.isTrashed) throw notFound()
    return { key: noteKey(node.id), note }
  }

  function folderOf(user: SignedInUser, id: string): StoredNotebook {
    const { notebook } = nodeOf(user, id)
    if (!notebook) throw invalid('Only folders can have a password.', '只有文件夹可以设置密码')
    return notebook
  }

  function parentOf(user: SignedInUser, space: Space, id: string | undefined): NodeKey | null {
    if (!id) return null
    const parent = nodeOf(user, id)
    if (!sameSpace(space, parent.notebook ?? (parent.note as StoredNote))) throw crossWorkspace()
    return parent.key
  }

  /** Tells what a list row shows of the note; folders make lists and trees load again. */
  function tell(user: SignedInUser, key: NodeKey, space: Space) {
    const node = splitNodeKey(key)
    const note = node?.table === 'notes' ? findNote(db, node.id) : undefined
    if (note) library.tellListed(user, note)
    realtime.publishNotesImported(space, 'tree-changed')
  }

  app.get<InSpace & { Querystring: { includeDeleted?: string } }>('/knowledge-tree/', (request) => {
    const user = auth.requireUser(request)
    const space = access.openSpace(user, request.query.workspaceId)
    return { nodes: readTree(db, space, () => access.may(user, 'write', space), request.query.includeDeleted === '1') }
  })

  /** Nothing can be shared with other users yet. */
  app.get('/knowledge-tree/shared-with-me', (request) => {
    auth.requireUser(request)
    return { nodes: [] }
  })

  app.post<InSpace>('/knowledge-tree/nodes', (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    const space = { ...access.openSpace(user, request.query.workspaceId, 'write'), userId: user.id }
    const title = requiredText(input, 'title', 500)
    const key = transaction(() => {
      const parent = parentOf(user, space, textOf(input, 'parentId'))
      if (input.nodeType === 'folder') return notebookKey(insertNotebook(db, space, { name: title, parent }))
      const note = insertNote(db, {
        id: crypto.randomUUID(),
        ...space,
        parent,
        notebookId: library.notebookOf(space, parent),
        title,
        contentFormat: input.nodeType === 'markdown' ? 'markdown' : 'tiptap-json',
      })
      return noteKey(note.id)
    })
    tell(user, key, space)
    return readNewNode(db, key, true)
  })

  app.patch<OneNode>('/knowledge-tree/nodes/:id', (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    const { key, notebook, note } = nodeOf(user, request.params.id)
    const title = input.title === undefined ? undefined : requiredText(input, 'title', 500)
    transaction(() => {
      if (notebook) {
        if (title !== undefined) renameNotebook(db, notebook.id, { name: title })
        if (typeof input.isExpanded === 'boolean') {
          db.prepare('UPDATE notebooks SET isExpanded = ? WHERE id = ?').run(input.isExpanded ? 1 : 0, notebook.id)
        }
      } else if (note && title !== undefined) saveText(db, note, { title }, note.version)
    })
    const space = notebook ?? (note as StoredNote)
    if (note && title !== undefined) realtime.publishNoteUpdated(note, user)
    if (title !== undefined) tell(user, key, space)
    return { success: true }
  })

  app.put<OneNode>('/knowledge-tree/nodes/:id/move', (request) => {
    const user = auth.requireUser(request)
    const { key, notebook, note } = nodeOf(user, request.params.id)
    const space = notebook ?? (note as StoredNote)
    transaction(() => {
      const parent = parentOf(user, space, textOf(inputOf(request.body), 'parentId'))
      if (parent && isInSubtree(db, parent, key)) throw belowItself()
      placeNode(db, space, key, parent, library.makeFirst(space))
    })
    tell(user, key, space)
    return { success: true }
  })

  app.delete<OneNode & { Querystring: { mode?: string } }>('/knowledge-tree/nodes/:id', (request) => {
    const user = auth.requireUser(request)
    const { key, notebook, note } = nodeOf(user, request.params.id)
    const space = notebook ?? (note as StoredNote)
    const trashedNoteIds = transaction(() => {
      if (request.query.mode !== 'promote') return trashSubtree(db, space, key, library.makeFirst(space))
      if (notebook) dissolveNotebook(db, notebook, notebook.id, library.makeFirst(space))
      else if (note) trashNote(db, note, note.id, library.makeFirst(space))
      return note ? [note.id] : []
    })
    for (const id of trashedNoteIds) realtime.publishNoteDeleted({ ...space, id }, user, true)
    realtime.publishNotesImported(space, 'tree-changed')
    return { success: true, trashedNoteIds }
  })

  /** The password of a folder hides its notes from people at the same screen; rights on them stay as they are. */
  async function checkFolderPassword(user: SignedInUser, folder: StoredNotebook, given: string | undefined) {
    if (!folder.passwordHash) return
    const attempt = `${user.id} ${folder.id}`
    unlocking.attempt(attempt)
    if (!(await isPassword(given ?? '', folder.passwordHash))) {
      throw new Refusal(403, 'FOLDER_PASSWORD_INVALID', { en: 'The folder password is wrong.', zh: '文件夹密码错误' })
    }
    unlocking.succeeded(attempt)
  }

  app.post<OneNode>('/knowledge-tree/nodes/:id/unlock', async (request) => {
    const user = auth.requireUser(request)
    const node = splitNodeKey(request.params.id)
    const folder = access.require(user, 'read', node?.table === 'notebooks' ? findNotebook(db, node.id) : undefined)
    await checkFolderPassword(user, folder, textOf(inputOf(request.body), 'password'))
    const exp = Math.floor(Date.now() / 1000) + unlockSeconds
    const token = { userId: user.id, exp, folderId: notebookKey(folder.id) }
    return { unlockToken: secrets.signToken('folder-unlock', token, user.sessionId) }
  })

  app.put<OneNode>('/knowledge-tree/nodes/:id/password', async (request) => {
    const user = auth.requireUser(request)
    const folder = folderOf(user, request.params.id)
    const input = inputOf(request.body)
    await checkFolderPassword(user, folder, textOf(input, 'currentPassword'))
    const password = textOf(input, 'newPassword')
    if (!password) throw invalid('Please enter a password.', '请输入密码')
    storePassword(folder, await hashPassword(password))
    return { success: true }
  })

  app.delete<OneNode>('/knowledge-tree/nodes/:id/password', async (request) => {
    const user = auth.requireUser(request)
    const folder = folderOf(user, request.params.id)
    await checkFolderPassword(user, folder, textOf(inputOf(request.body), 'currentPassword'))
    storePassword(folder, null)
    return { success: true }
  })

  function storePassword(folder: StoredNotebook, hash: string | null) {
    transaction(() => {
      db.prepare('UPDATE notebooks SET passwordHash = ? WHERE id = ?').run(hash, folder.id)
      leaveLostNotebooks(db, folder, library.makeFirst(folder))
    })
    realtime.publishNotesImported(folder, 'tree-changed')
  }
}
