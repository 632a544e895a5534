import type { MindMapNode } from '../document'

/* Functions on immutable trees. They return a new tree in which unchanged branches keep their identity. */

export function findNodeById(node: MindMapNode, id: string): MindMapNode | null {
  if (node.id === id) return node
  for (const child of node.children) {
    const found = findNodeById(child, id)
    if (found) return found
  }
  return null
}

export function findParentNode(node: MindMapNode, id: string): MindMapNode | null {
  for (const child of node.children) {
    const found = child.id === id ? node : findParentNode(child, id)
    if (found) return found
  }
  return null
}

export function updateNodeById(node: MindMapNode, id: string, update: (node: MindMapNode) => MindMapNode): MindMapNode {
  if (node.id === id) return update(node)
  let isChanged = false
  const children = node.children.map((child) => {
    const next = updateNodeById(child, id, update)
    if (next !== child) isChanged = true
    return next
  })
  return isChanged ? { ...node, children } : node
}

/** Removes the nodes with these ids, including their descendants. `node` itself always stays. */
export function removeNodesByIds(node: MindMapNode, ids: ReadonlySet<string>): MindMapNode {
  let isChanged = false
  const children = node.children.flatMap((child) => {
    const next = ids.has(child.id) ? [] : [removeNodesByIds(child, ids)]
    if (next[0] !== child) isChanged = true
    return next
  })
  return isChanged ? { ...node, children } : node
}

export function countDescendants(node: MindMapNode): number {
  return node.children.reduce((sum, child) => sum + 1 + countDescendants(child), 0)
}

export function isDescendantNode(root: MindMapNode, ancestorId: string, id: string): boolean {
  const ancestor = ancestorId === id ? null : findNodeById(root, ancestorId)
  return ancestor !== null && findNodeById(ancestor, id) !== null
}

/** The nodes with these ids in tree order, without those that have an ancestor among them. */
export function topmostNodes(root: MindMapNode, ids: ReadonlySet<string>): MindMapNode[] {
  if (ids.has(root.id)) return [root]
  return root.children.flatMap((child) => topmostNodes(child, ids))
}

export function appendChildrenTo(root: MindMapNode, targetId: string, nodes: readonly MindMapNode[]): MindMapNode {
  return updateNodeById(root, targetId, (target) => ({
    ...target,
    collapsed: false,
    children: [...target.children, ...nodes],
  }))
}

/** Moves nodes without changing their ids, so that relations and frames remain valid. */
export function moveNodesUnder(root: MindMapNode, targetId: string, ids: readonly string[]): MindMapNode {
  const nodes = topmostNodes(root, new Set(ids))
  if (nodes.length === 0 || !findNodeById(root, targetId)) return root
  return appendChildrenTo(removeNodesByIds(root, new Set(ids)), targetId, nodes)
}

export function mapNodes(
  node: MindMapNode,
  change: (node: MindMapNode, depth: number) => MindMapNode,
  depth = 0,
): MindMapNode {
  return { ...change(node, depth), children: node.children.map((child) => mapNodes(child, change, depth + 1)) }
}

export const flattenTree = (node: MindMapNode): MindMapNode[] => [node, ...node.children.flatMap(flattenTree)]

/** The path from the root to the node, including both, or an empty list. */
export function pathTo(node: MindMapNode, id: string): MindMapNode[] {
  if (node.id === id) return [node]
  for (const child of node.children) {
    const path = pathTo(child, id)
    if (path.length > 0) return [node, ...path]
  }
  return []
}

/** Applies the collapsed state of this screen to a tree changed by others. Unchanged nodes keep their identity. */
export function withLocalCollapsedState(root: MindMapNode, shown: MindMapNode): MindMapNode {
  const shownById = new Map(flattenTree(shown).map((node) => [node.id, node]))
  function mergeNode(node: MindMapNode): MindMapNode {
    const children = node.children.map(mergeNode)
    const shownNode = shownById.get(node.id)
    if (!shownNode) return { ...node, children }
    const { children: shownChildren, collapsed } = shownNode
    const next = { ...node, collapsed, children }
    const isSame =
      children.length === shownChildren.length &&
      children.every((child, index) => child === shownChildren[index]) &&
      JSON.stringify({ ...next, children: [] }) === JSON.stringify({ ...shownNode, children: [] })
    return isSame ? shownNode : next
  }
  return mergeNode(root)
}
