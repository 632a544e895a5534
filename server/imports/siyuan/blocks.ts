import { childrenOf, type SiyuanNode, textIn, typeOf } from './nodes'

/** Blocks that links can lead to here. */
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
 * Which of these blocks the document holds, each with the block that links to it shall find: a list's first entry for the
 * list, an entry for its first paragraph. Empty: the document as a whole.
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
