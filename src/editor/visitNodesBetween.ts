import type { Node } from '@tiptap/pm/model'

type Visit = Parameters<Node['nodesBetween']>[2]

/**
 * A faster `nodesBetween` for ranges within one top-level block, such as after a key press: it uses ProseMirror's cache
 * of resolved positions instead of iterating over all blocks before the range.
 */
export function visitNodesBetween(document: Node, from: number, to: number, visit: Visit): void {
  const $from = document.resolve(from)
  if ($from.depth === 0 || to > $from.end(1)) {
    document.nodesBetween(from, to, visit)
    return
  }
  const block = $from.node(1)
  const start = $from.start(1)
  if (visit(block, start - 1, document, $from.index(0)) === false) return
  block.nodesBetween(from - start, to - start, visit, start)
}
