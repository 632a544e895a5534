/*
 * Gives the tree one object for its requests and decides where its nodes come from. Lists are
 * built from the space listing if there is one and are otherwise requested from the server. Both
 * ways end in `toSortedList`, so callers get the same shape and order.
 */
import { readCurrentSpaceListing } from '@/api/routeHelpers'
import { type NewTreeNode, treeRequests } from '@/api/routes/tree'
import { getCurrentWorkspace } from '@/api/session'
import { t } from '@/i18n'
import { sharedNodes, spaceNodes } from './listedNodes'
import { applyTreeSortOrder, type KnowledgeTreeNode } from './model'
import { getTreeSortMode } from './treePrefs'

/**
 * Reads the sort mode at each call, so a list has the order that applied when it was built.
 */
const toSortedList = (nodes: KnowledgeTreeNode[]) => ({ nodes: applyTreeSortOrder(nodes, getTreeSortMode()) })

/** The tree requests. For the open space, the tree comes from the space listing, which the page has already loaded. */
export const knowledgeTreeApi = {
  ...treeRequests,
  // Deleted nodes need a request, since `spaceNodes` leaves them out. The workspace is read once,
  // before the first `await`, so that listing and request are for the same one.
  async list(includeDeleted = false) {
    const workspaceId = getCurrentWorkspace()
    const listing = includeDeleted ? null : await readCurrentSpaceListing(workspaceId)
    return listing ? toSortedList(spaceNodes(listing)) : listForWorkspace(workspaceId, includeDeleted)
  },
  listForWorkspace,
  async listShared() {
    const workspaceId = getCurrentWorkspace()
    const listing = await readCurrentSpaceListing(workspaceId)
    return listing ? toSortedList(sharedNodes(listing)) : readNodes(await treeRequests.listShared(workspaceId))
  },

  create: (body: NewTreeNode) => createForWorkspace(getCurrentWorkspace(), body),
  createForWorkspace,
}

async function listForWorkspace(workspaceId: string, includeDeleted = false): Promise<{ nodes: KnowledgeTreeNode[] }> {
  return readNodes(await treeRequests.list(workspaceId, includeDeleted))
}

function readNodes({ nodes }: { nodes?: unknown }): { nodes: KnowledgeTreeNode[] } {
  // A proxy's web page with status 200 must not count as an empty tree.
  if (!Array.isArray(nodes)) throw new Error(t('tree.load.failed'))
  return toSortedList(nodes)
}

function createForWorkspace(workspaceId: string, body: NewTreeNode): Promise<KnowledgeTreeNode> {
  return treeRequests.create(workspaceId, body)
}
