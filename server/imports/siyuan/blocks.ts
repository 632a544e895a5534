import { childrenOf, type SiyuanNode, textIn, typeOf } from './nodes'

/** Blocks that can be link targets in notes. */
const targets = new Set([
  'NodeParagraph',
  'NodeHeading',
  'NodeListItem',
  'NodeBlockquote',
  'NodeCallout',
  'NodeCodeBlock',
  'NodeTable',
  'NodeVideo',
  'NodeMathBlock',
])

/**
 * Finds those of the wanted blocks that the document contains. Returns the link target for each: the first item for a list,
 * the item for its first paragraph, '' for the document itself.
 */
export function findBlocks(root: SiyuanNode, wanted: ReadonlySet<string>): Map<string, string> {
  const found = new Map<string, string>()
  function look(node: SiyuanNode, parent?: SiyuanNode): void {
    const id = textIn(node, 'ID')
    if (wanted.has(id)) found.set(id, node === root ? '' : targetOf(node, parent))
    for (const child of childrenOf(node)) look(child, node)
  }
  look(root)
  return found
}

function targetOf(node: SiyuanNode, parent?: SiyuanNode): string {
  if (typeOf(node) === 'NodeParagraph' && parent && typeOf(parent) === 'NodeListItem') return textIn(parent, 'ID')
  if (targets.has(typeOf(node))) return textIn(node, 'ID')
  for (const child of childrenOf(node)) {
    const target = targetOf(child, node)
    if (target) return target
  }
  return ''
}
