/*
 * Registers the HTTP endpoints that list, create, change, move, reorder and trash notebooks. A
 * handler resolves the signed-in user, looks up the notebooks involved with the access level the
 * action needs, writes, and then tells connected clients. Creating, updating and moving write
 * inside a transaction and publish only after it has returned, so a rejected change is never
 * announced. These three also end in notifyAndReturn, which reads the result back from the
 * database.
 */
import type { Notebook } from '@/api/records'
import { mergeChange } from '@/lib/mergeChange'
import { forbidden, invalid, notFound } from '../httpError'
import type { StoredNotebook } from '../notes/folderFields'
import { iconWithinLimits, insertNotebook, listNotebooks, trashBranch, updateNotebook } from '../notes/folders'
import { createNodeLibrary } from '../notes/nodeLibrary'
import { moveNode, notebookKey } from '../notes/tree'
import { anyLength, type Input, idOf, inputOf, maxNameLength, numberOf, requiredText, textOf } from '../requests/input'
import { reorder } from '../requests/reorder'
import type { IdParams, RouteFamily, SpaceQuery } from '../services'
import type { SignedInUser, Space } from '../types'

const forWriting = { config: { scope: 'notebooks:write' } } as const

export const notebookRoutes: RouteFamily = (app, services) => {
  const { auth, access, db, transaction, realtime } = services
  const library = createNodeLibrary(services)

  // Call this after the transaction: it loads the notebook again, so both the message and the
  // answer show the stored state. The answer is picked from the full listing of the space, which
  // gives it the same form as an entry of GET /notebooks.
  function notifyAndReturn(user: SignedInUser, id: string): Notebook {
    const found = library.notebook(user, id, 'read')
    realtime.publishTreeChanged(found, 'folders-changed')
    const notebook = listNotebooks(services, user, found).find((listed) => listed.id === id)
    if (!notebook) throw notFound()
    return notebook
  }

  // Needs 'maintain' on the moved notebook but only 'write' on the new parent. Without a parentId
  // the target is the top level. Tree position and sort order are separate writes, so callers wrap
  // this in a transaction.
  function move(user: SignedInUser, id: string, parentId: string | undefined, sortOrder?: number): StoredNotebook {
    const notebook = library.notebook(user, id, 'maintain')
    const parent = parentId ? library.notebook(user, parentId, 'write') : undefined
    const target = parent?.node ?? null
    // With an unchanged parent only the sort order is written, and the move check is skipped.
    if (notebook.treeParent !== target) {
      library.checkMove(user, notebook, parent)
      moveNode(db, notebook.node, target)
    }
    setSortOrder(id, sortOrder)
    return notebook
  }

  function setSortOrder(id: string, sortOrder: number | undefined): void {
    // Zero and negative numbers are valid orders, so only undefined means "leave as is".
    if (sortOrder !== undefined) db.prepare('UPDATE notebooks SET sortOrder = ? WHERE id = ?').run(sortOrder, id)
  }

  app.get<SpaceQuery>('/notebooks', { config: { scope: 'notebooks:read' } }, (request) => {
    const user = auth.requireUser(request)
    return listNotebooks(services, user, library.access.openSpace(user, request.query.workspaceId))
  })

  /** Validates an icon. An existing one is kept regardless of its size. */
  function iconOf(input: Input, target: Space & { icon?: string }): string | undefined {
    // Any length is read here, because a stored icon above the limit must still reach the
    // comparison below.
    const icon = textOf(input, 'icon', anyLength)
    if (icon === undefined || icon === target.icon || iconWithinLimits(db, target, icon) === icon) return icon
    throw invalid('This picture is too large for an icon.', '图片过大，无法用作图标')
  }

  app.post('/notebooks', forWriting, (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    const parentId = idOf(input, 'parentId')
    const parent = parentId ? library.notebook(user, parentId, 'write') : undefined
    const { parent: parentKey, ...space } = library.locationForNewNode(user, parent, textOf(input, 'workspaceId'))
    // The access check needs the key of the new node, so it can only follow the insert. Throwing
    // inside the transaction takes the insert back.
    const id = transaction(() => {
      const id = insertNotebook(db, space, {
        id: idOf(input, 'id'),
        name: requiredText(input, 'name', maxNameLength),
        icon: iconOf(input, space),
        parent: parentKey,
      })
      // A token limited to one folder without subfolders could never see the new folder.
      if (!access.may(user, 'read', { ...space, node: notebookKey(id) })) throw forbidden()
      return id
    })
    return notifyAndReturn(user, id)
  })

  app.put<IdParams>('/notebooks/:id', forWriting, (request) => {
    const user = auth.requireUser(request)
    const { id } = request.params
    const input = mergeChange(inputOf(request.body))
    const notebook = library.notebook(user, id, 'write')
    const sortOrder = numberOf(input, 'sortOrder')
    transaction(() => {
      // A missing name stays undefined, while one that was sent must pass the checks of a required
      // text.
      const name = textOf(input, 'name') === undefined ? undefined : requiredText(input, 'name', maxNameLength)
      updateNotebook(db, id, { name, icon: iconOf(input, notebook) })
      // The presence of the key decides, not its value: a parentId that yields no id moves the
      // notebook to the top level, and a missing key leaves it in place.
      if ('parentId' in input) move(user, id, idOf(input, 'parentId'), sortOrder)
      else if (sortOrder !== undefined) {
        // The lookup above only asked for 'write'. Ordering needs 'maintain', which move() checks
        // itself in the other branch.
        access.require(user, 'maintain', notebook)
        setSortOrder(id, sortOrder)
      }
    })
    return notifyAndReturn(user, id)
  })

  app.put<IdParams>('/notebooks/:id/move', forWriting, (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    const moved = transaction(() =>
      move(user, request.params.id, idOf(input, 'parentId'), numberOf(input, 'sortOrder')),
    )
    realtime.publishMoved(moved)
    return notifyAndReturn(user, request.params.id)
  })

  app.put('/notebooks/reorder/batch', forWriting, async (request) => {
    const user = auth.requireUser(request)
    // The callback demands 'maintain' for an id of the batch.
    const { first, isJoined } = await reorder(services, user, 'notebooks', inputOf(request.body), (id) =>
      library.notebook(user, id, 'maintain'),
    )
    if (first) realtime.publishTreeChanged(first, 'folders-changed')
    return { success: true, isJoined }
  })

  app.delete<IdParams>('/notebooks/:id', forWriting, async (request) => {
    const user = auth.requireUser(request)
    const notebook = library.notebook(user, request.params.id, 'maintain')
    // The branch is checked before anything is trashed, and the messages wait for the ids of the
    // notes that really went to the trash.
    const trashedNoteIds = await trashBranch(services, user, library.requireDeletableBranch(user, notebook))
    realtime.publishNotesTrashed(notebook, trashedNoteIds, user)
    realtime.publishTreeChanged(notebook, 'folders-changed')
    return { success: true, trashedNoteIds }
  })
}
