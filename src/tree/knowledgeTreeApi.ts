import { getBaseUrl } from '@/api'
import { callServer } from '@/api/callServer'
import { readOpenSpace } from '@/api/routeHelpers'
import { getCurrentWorkspace } from '@/api/session'
import { t } from '@/i18n'
import { ownNodes, sharedNodes } from './listedNodes'
import { applyTreeSortOrder, type KnowledgeTreeNode, type NodeKind } from './model'
import { getTreeSortMode } from './treePrefs'

interface NewTreeNode {
  /** null for a root. */
  parentId: string | null
  nodeType: NodeKind
  title: string
  /** Of a document, which is then never made twice. */
  id?: string
}

export type NodeRole = 'readonly' | 'editor' | 'maintainer' | 'admin'

export interface NodeMember {
  userId: string
  displayName: string | null
  username: string
  email: string | null
  avatarUrl: string | null
  /** `none`: shut out, which no role that people choose says. */
  rolePreset: NodeRole | 'none'
}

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

const inSpace = (workspaceId = getCurrentWorkspace()) => new URLSearchParams({ workspaceId })

const sorted = (nodes: KnowledgeTreeNode[]) => ({ nodes: applyTreeSortOrder(nodes, getTreeSortMode()) })

export const knowledgeTreeApi = {
  async list(includeDeleted = false) {
    const workspaceId = getCurrentWorkspace()
    const listing = includeDeleted ? null : await readOpenSpace(workspaceId)
    return listing ? sorted(ownNodes(listing)) : listForWorkspace(workspaceId, includeDeleted)
  },
  listForWorkspace,
  /** What others shared with the user: the shared roots and everything below them. */
  async listShared() {
    const workspaceId = getCurrentWorkspace()
    const listing = await readOpenSpace(workspaceId)
    return listing ? sorted(sharedNodes(listing)) : listNodes(`/shared-with-me?${inSpace(workspaceId)}`)
  },

  create: (body: NewTreeNode) => createForWorkspace(getCurrentWorkspace(), body),
  createForWorkspace,
  update: (id: string, patch: { title?: string; isExpanded?: boolean }) =>
    knowledgeTreeRequest<unknown>(node(id, `?${inSpace()}`), 'PATCH', patch),
  move: (id: string, body: { parentId: string | null }) =>
    knowledgeTreeRequest<unknown>(node(id, '/move'), 'PUT', body),
  reorder: (items: readonly object[]) => knowledgeTreeRequest<unknown>('/reorder', 'PUT', { items }),
  /** `promote` takes only the node away; its children move up. */
  remove: (id: string, mode: 'subtree' | 'promote') =>
    knowledgeTreeRequest<unknown>(node(id, `?${new URLSearchParams({ mode })}`), 'DELETE'),
  restore: (id: string, includeSubtree = true) =>
    knowledgeTreeRequest<unknown>(node(id, '/restore'), 'POST', { includeSubtree }),
  history: (id: string) => knowledgeTreeRequest<unknown>(node(id, '/history')),

  getPermissions: (id: string) =>
    knowledgeTreeRequest<{ direct: NodeMember[]; inheritsFromParent: boolean }>(node(id, '/permissions')),
  setPermission: (id: string, subject: string, rolePreset: NodeRole) =>
    knowledgeTreeRequest<unknown>(node(id, '/permissions'), 'PUT', { subject, rolePreset }),
  clearPermission: (id: string, subject: string) =>
    knowledgeTreeRequest<unknown>(node(id, `/permissions/${encodeURIComponent(subject)}`), 'DELETE'),

  unlockFolder: (id: string, password: string) =>
    knowledgeTreeRequest<{ unlockToken: string }>(node(id, '/unlock'), 'POST', { password }),
  /** `currentPassword` is left out while the folder has none. */
  setFolderPassword: (id: string, body: { currentPassword?: string; newPassword: string }) =>
    knowledgeTreeRequest<unknown>(node(id, '/password'), 'PUT', body),
  removeFolderPassword: (id: string, currentPassword: string) =>
    knowledgeTreeRequest<unknown>(node(id, '/password'), 'DELETE', { currentPassword }),
}

const node = (id: string, rest = '') => `/nodes/${encodeURIComponent(id)}${rest}`

function listForWorkspace(workspaceId: string, includeDeleted = false): Promise<{ nodes: KnowledgeTreeNode[] }> {
  const query = inSpace(workspaceId)
  if (includeDeleted) query.set('includeDeleted', '1')
  return listNodes(`/?${query}`)
}

async function listNodes(path: string): Promise<{ nodes: KnowledgeTreeNode[] }> {
  const { nodes } = await knowledgeTreeRequest<{ nodes?: KnowledgeTreeNode[] }>(path)
  // A web page with status 200 must not pass for an empty tree.
  if (!Array.isArray(nodes)) throw new Error(t('tree.load.failed'))
  return sorted(nodes)
}

function createForWorkspace(workspaceId: string, body: NewTreeNode): Promise<KnowledgeTreeNode> {
  return knowledgeTreeRequest<KnowledgeTreeNode>(`/nodes?${inSpace(workspaceId)}`, 'POST', body)
}

/** Tree requests are never queued and never repeated: they work now or fail now. */
function knowledgeTreeRequest<T>(path: string, method = 'GET', body?: object): Promise<T> {
  const call = {
    method,
    headers: body && { 'Content-Type': 'application/json' },
    cache: 'no-store' as const,
    body: body && JSON.stringify(body),
  }
  return callServer(`${getBaseUrl()}/knowledge-tree${path}`, call, async (response) => {
    // A body that is no JSON, from a proxy for example, says nothing.
    const answer: unknown = await response.json().catch(() => ({}))
    if (!response.ok) throw new TreeRequestError(response.status, (answer ?? {}) as Record<string, unknown>)
    return answer as T
  })
}
