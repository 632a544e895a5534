import type { Node } from '@tiptap/pm/model'

type Visit = Parameters<Node['nodesBetween']>[2]

/**
 * A faster `nodesBetween` for ranges within one top-level block, such as after a key press: it uses ProseMirror's cache
 * of resolved positions instead of iterating over all blocks before the range.
 */
export function nodesNear(document: Node, from: number, to: number, visit: Visit): void {
  const place = document.resolve(from)
  if (place.depth === 0 || to > place.end(1)) {
    document.nodesBetween(from, to, visit)
    return
  }
  const block = place.node(1)
  const start = place.start(1)
  if (visit(block, start - 1, document, place.index(0)) === false) return
  block.nodesBetween(from - start, to - start, visit, start)
}
