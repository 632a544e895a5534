import type { Notebook } from '@/api/records'
import type { SignedInUser } from '../auth'
import {
  insertNotebook,
  listNotebooks,
  moveNotebook,
  oneNotebook,
  renameNotebook,
  trashSubtree,
} from '../notes/folders'
import { idOf, inputOf, listOf, numberOf, requiredText, textOf } from '../notes/input'
import { createLibrary, crossWorkspace, sameSpace } from '../notes/library'
import { isInSubtree, notebookKey } from '../notes/tree'
import { invalid, notFound } from '../refusal'
import type { RouteFamily } from '../services'

type OneNotebook = { Params: { id: string } }

export const notebookRoutes: RouteFamily = (app, services) => {
  const { auth, access, db, transaction, realtime } = services
  const library = createLibrary(services)

  function tellAndAnswer(user: SignedInUser, id: string): Notebook {
    const found = library.notebook(user, id, 'read')
    realtime.publishNotesImported(found, 'folders-changed')
    const notebook = oneNotebook(db, found, id)
    if (!notebook) throw notFound()
    return notebook
  }

  function move(user: SignedInUser, id: string, parentId: string | undefined, sortOrder?: number) {
    const notebook = library.notebook(user, id, 'write')
    const parent = parentId ? library.notebook(user, parentId, 'write') : undefined
    if (parent && !sameSpace(notebook, parent)) throw crossWorkspace()
    if (parent && isInSubtree(db, notebookKey(parent.id), notebookKey(id))) throw belowItself()
    moveNotebook(db, notebook, id, parent ? notebookKey(parent.id) : null, library.makeFirst(notebook))
    setOrder(id, sortOrder)
  }

  function setOrder(id: string, sortOrder: number | undefined) {
    if (sortOrder !== undefined) db.prepare('UPDATE notebooks SET sortOrder = ? WHERE id = ?').run(sortOrder, id)
  }

  app.get<{ Querystring: { workspaceId?: string } }>('/notebooks', (request) =>
    listNotebooks(db, access.openSpace(auth.requireUser(request), request.query.workspaceId)),
  )

  app.post('/notebooks', (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    const parentId = idOf(input, 'parentId')
    const parent = parentId ? library.notebook(user, parentId, 'write') : undefined
    const space = parent ?? access.openSpace(user, textOf(input, 'workspaceId'), 'write')
    const id = transaction(() =>
      insertNotebook(
        db,
        { userId: user.id, workspaceId: space.workspaceId },
        {
          id: idOf(input, 'id'),
          name: requiredText(input, 'name', 200),
          icon: textOf(input, 'icon'),
          parent: parent ? notebookKey(parent.id) : null,
        },
      ),
    )
    return tellAndAnswer(user, id)
  })

  app.put<OneNotebook>('/notebooks/:id', (request) => {
    const user = auth.requireUser(request)
    const { id } = request.params
    const input = inputOf(request.body)
    library.notebook(user, id, 'write')
    transaction(() => {
      const name = textOf(input, 'name') === undefined ? undefined : requiredText(input, 'name', 200)
      renameNotebook(db, id, { name, icon: textOf(input, 'icon') })
      if ('parentId' in input) move(user, id, idOf(input, 'parentId'), numberOf(input, 'sortOrder'))
      else setOrder(id, numberOf(input, 'sortOrder'))
    })
    return tellAndAnswer(user, id)
  })

  app.put<OneNotebook>('/notebooks/:id/move', (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    transaction(() => move(user, request.params.id, idOf(input, 'parentId'), numberOf(input, 'sortOrder')))
    return tellAndAnswer(user, request.params.id)
  })

  app.put('/notebooks/reorder/batch', (request) => {
    const user = auth.requireUser(request)
    const items = listOf(inputOf(request.body), 'items')
    const touched = transaction(() =>
      items.map((item) => {
        const notebook = library.notebook(user, idOf(item, 'id') ?? '', 'write')
        setOrder(notebook.id, numberOf(item, 'sortOrder'))
        return notebook
      }),
    )
    if (touched[0]) realtime.publishNotesImported(touched[0], 'folders-changed')
    return { success: true }
  })

  app.delete<OneNotebook>('/notebooks/:id', (request) => {
    const user = auth.requireUser(request)
    const notebook = library.notebook(user, request.params.id, 'write')
    const trashedNoteIds = transaction(() =>
      trashSubtree(db, notebook, notebookKey(notebook.id), library.makeFirst(notebook)),
    )
    for (const id of trashedNoteIds) realtime.publishNoteDeleted({ ...notebook, id }, user, true)
    realtime.publishNotesImported(notebook, 'folders-changed')
    return { success: true, trashedNoteIds }
  })
}

export function belowItself() {
  return invalid('A folder cannot be moved into itself.', '不能移动到自身或其子级之下', 'INVALID_MOVE')
}
