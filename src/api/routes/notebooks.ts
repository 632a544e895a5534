import { classifyFailure } from '@/api/failures'
import type { Notebook, SuccessResponse } from '../records'
import { apiRequest } from '../request'
import { retryUntilConfirmed } from '../retryUntilConfirmed'
import {
  getList,
  readCurrentSpaceListing,
  readNetworkFirst,
  route,
  sendJson,
  withQuery,
  withWorkspace,
  workspaceQuery,
} from '../routeHelpers'
import { apiServices, type OnSlowResponse } from '../services'
import { getCurrentWorkspace, personalWorkspace } from '../session'
import { getListedNotebooks } from '../spaceListing'
import { type UpdateMergeBase, withBase } from '../updateBody'

type NewNotebook = Pick<Notebook, 'name'> & Partial<Pick<Notebook, 'icon' | 'parentId' | 'workspaceId'>>
type NotebookChange = Partial<Pick<Notebook, 'name' | 'icon' | 'parentId' | 'sortOrder'>>

interface NotebookMove {
  parentId: string | null
  sortOrder?: number
}

export interface SortPosition {
  id: string
  sortOrder: number
}

export interface Reordered extends SuccessResponse {
  /** The order was merged with changes by others, so it differs from the one that was sent. */
  isJoined?: boolean
}

/** The last request that changed an order. The next one waits for it, since it may have to be repeated. */
let lastOrderRequest: Promise<unknown> = Promise.resolve()

/** `before`: the order that the user saw, as merge base. A lost request is repeated, which is safe for an order. */
export function sendOrder(
  path: string,
  items: readonly SortPosition[],
  before: readonly { id: string }[],
): Promise<Reordered> {
  const body = withBase({ items }, { items: before.map(({ id }, sortOrder) => ({ id, sortOrder })) })
  const request = { method: 'PUT', body: JSON.stringify(body), isRetriedByCaller: true }
  const send = () =>
    retryUntilConfirmed(
      () => apiRequest<Reordered>(path, request),
      (error) => classifyFailure(error) === 'offline',
    )
  const response = lastOrderRequest.then(send, send)
  lastOrderRequest = response
  return response
}

export const notebookRoutes = {
  getNotebooks: (workspaceId: string = getCurrentWorkspace(), onSlowResponse?: OnSlowResponse<Notebook[]>) =>
    readNetworkFirst(
      async () => {
        const listing = await readCurrentSpaceListing(workspaceId)
        return listing
          ? getListedNotebooks(listing.parts)
          : getList<Notebook>(withQuery('/notebooks', workspaceQuery(workspaceId)))
      },
      async () => {
        const notebooks = (await apiServices().getAllNotebooks?.()) ?? []
        return notebooks.filter((notebook) => (notebook.workspaceId || personalWorkspace) === workspaceId)
      },
      onSlowResponse,
    ),
  createNotebook: (notebook: NewNotebook) => sendJson<Notebook>('POST', '/notebooks', withWorkspace(notebook)),
  updateNotebook: (id: string, changes: NotebookChange, base: UpdateMergeBase<NotebookChange>) =>
    sendJson<Notebook>('PUT', route`/notebooks/${id}`, withBase(changes, base)),
  /** `trashedNoteIds`: the notes that went to the trash with it. */
  deleteNotebook: (id: string) =>
    sendJson<SuccessResponse & { trashedNoteIds: string[] }>('DELETE', route`/notebooks/${id}`),
  moveNotebook: (id: string, move: NotebookMove) =>
    sendJson<Notebook>('PUT', route`/notebooks/${id}/move`, withBase(move, 'one value')),
  reorderNotebooks: (items: readonly SortPosition[]) =>
    sendJson<SuccessResponse>('PUT', '/notebooks/reorder/batch', withBase({ items }, 'one value')),
}
