import { t } from '@/i18n'
import { callServer, type ServerCall } from '../callServer'
import { folderUnlockHeaders } from '../folderUnlock'
import { readConnectionId } from '../request'
import { alwaysWorkspaceQuery, keepEmpty, route, withQuery } from '../routeHelpers'
import { getBaseUrl } from '../serverAddress'
import { type JsonRequestArguments, withBase } from '../updateBody'

export interface NewTreeNode {
  /** null for a root. */
  parentId: string | null
  nodeType: 'folder' | 'note' | 'markdown'
  title: string
  /** Chosen by the client, so that a repeated request creates no second note. */
  id?: string
}

export type NodeRole = 'readonly' | 'editor' | 'maintainer' | 'admin'

export interface NodeMember {
  userId: string
  displayName: string | null
  username: string
  email: string | null
  avatarUrl: string | null
  /** `none`: no access. It can't be chosen in the interface. */
  rolePreset: NodeRole | 'none'
}

/** Milliseconds. */
const writeTimeout = 30_000

class TreeRequestError extends Error {
  override readonly name = 'TreeRequestError'
  status: number
  code?: string
  payload: Record<string, unknown>

  constructor(status: number, payload: Record<string, unknown>) {
    const { error, code } = payload
    super(typeof error === 'string' && error ? error : t('app.requestFailed', { status }))
    this.status = status
    this.code = typeof code === 'string' ? code : undefined
    this.payload = payload
  }
}

/** The nodes are described in `src/tree/model.ts`. */
interface TreeAnswer {
  nodes?: unknown
}

/** Plain requests. `knowledgeTreeApi` (`src/tree`) adds sorting and uses the listing of the open workspace. */
export const treeRequests = {
  list: (workspaceId: string, includeDeleted: boolean) =>
    send<TreeAnswer>(withQuery('/', { workspaceId: keepEmpty(workspaceId), includeDeleted: includeDeleted ? 1 : 0 })),
  /** The roots that others share with the user, and everything below them. */
  listShared: (workspaceId: string) =>
    send<TreeAnswer>(withQuery('/shared-with-me', { workspaceId: keepEmpty(workspaceId) })),

  create: <Node>(workspaceId: string, body: NewTreeNode) =>
    send<Node>(withQuery('/nodes', { workspaceId: keepEmpty(workspaceId) }), 'POST', body),
  update: (id: string, patch: { title?: string; isExpanded?: boolean }) =>
    send<unknown>(withQuery(route`/nodes/${id}`, alwaysWorkspaceQuery()), 'PATCH', withBase(patch, 'one value')),
  move: (id: string, body: { parentId: string | null }) =>
    send<unknown>(route`/nodes/${id}/move`, 'PUT', withBase(body, 'one value')),
  reorder: (items: readonly object[]) => send<unknown>('/reorder', 'PUT', withBase({ items }, 'one value')),
  /** `promote` deletes only the node and moves its children up. */
  remove: (id: string, mode: 'subtree' | 'promote') =>
    sendWith<unknown>(withQuery(route`/nodes/${id}`, { mode }), withConnectionId(), 'DELETE'),
  restore: (id: string, includeSubtree = true) =>
    send<unknown>(route`/nodes/${id}/restore`, 'POST', { includeSubtree }),
  history: (id: string) => send<unknown>(route`/nodes/${id}/history`),

  getPermissions: (id: string) =>
    send<{ direct: NodeMember[]; inheritsFromParent: boolean }>(route`/nodes/${id}/permissions`),
  /** `before`: the role that the user saw, as merge base. null adds a new member. */
  setPermission: (id: string, userId: string, rolePreset: NodeRole, before: NodeMember['rolePreset'] | null) =>
    send<unknown>(
      route`/nodes/${id}/permissions`,
      'PUT',
      withBase<object>({ subject: userId, rolePreset }, { rolePreset: before }),
    ),
  /** `before`: as above. Not needed to leave. */
  clearPermission: (id: string, userId: string, before?: NodeMember['rolePreset']) =>
    send<unknown>(route`/nodes/${id}/permissions/${userId}`, 'DELETE', before && { base: { rolePreset: before } }),

  unlockFolder: (id: string, password: string) =>
    send<{ unlockToken: string }>(route`/nodes/${id}/unlock`, 'POST', { password }),
  /** Omit `currentPassword` if the folder has no password. */
  setFolderPassword: (id: string, body: { currentPassword?: string; newPassword: string }) =>
    sendWith<unknown>(route`/nodes/${id}/password`, withConnectionId(), 'PUT', withBase(body, 'one value')),
  removeFolderPassword: (id: string, currentPassword: string) =>
    send<unknown>(route`/nodes/${id}/password`, 'DELETE', { currentPassword }),
}

/** Lets this page recognize its change when the server reports it to all pages. */
function withConnectionId(): Pick<ServerCall, 'headers'> {
  const connectionId = readConnectionId()
  return connectionId ? { headers: { 'X-Connection-Id': connectionId } } : {}
}

/** Tree requests are never queued and never repeated. */
const send = <T>(path: string, ...args: JsonRequestArguments) => sendWith<T>(path, {}, ...args)

function sendWith<T>(
  path: string,
  options: Pick<ServerCall, 'headers' | 'isStoredLocally' | 'timeout'>,
  ...[method = 'GET', body]: JsonRequestArguments
): Promise<T> {
  const call = {
    ...(method !== 'GET' && { timeout: writeTimeout }),
    ...options,
    method,
    headers: { ...(body && { 'Content-Type': 'application/json' }), ...folderUnlockHeaders(), ...options.headers },
    cache: 'no-store' as const,
    body: body && JSON.stringify(body),
  }
  return callServer(`${getBaseUrl()}/knowledge-tree${path}`, call, async (response) => {
    // Ignores bodies that aren't JSON, as from a proxy.
    const answer: unknown = await response.json().catch(() => ({}))
    if (!response.ok) throw new TreeRequestError(response.status, (answer ?? {}) as Record<string, unknown>)
    return answer as T
  })
}
