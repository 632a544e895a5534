import type { MindMapNode } from '../document'
import { isDescendantNode, topmostNodes } from './tree'

interface NodeMovePlan {
  nodeIds: string[]
  reason?: 'self' | 'target-selected' | 'descendant'
}

/** Determines which nodes move when a node is dropped: the whole selection if the node belongs to it. */
export function planNodeMove(
  root: MindMapNode,
  draggedId: string,
  targetId: string,
  selection: readonly string[],
): NodeMovePlan {
  if (draggedId === targetId) return { nodeIds: [], reason: 'self' }
  const movedIds = new Set(selection.length > 1 && selection.includes(draggedId) ? selection : [draggedId])
  if (movedIds.has(targetId)) return { nodeIds: [], reason: 'target-selected' }
  movedIds.delete(root.id)
  if ([...movedIds].some((id) => isDescendantNode(root, id, targetId))) return { nodeIds: [], reason: 'descendant' }
  return { nodeIds: topmostNodes(root, movedIds).map(({ id }) => id) }
}
