import { childrenOf, type SiyuanNode, textIn, typeOf } from './nodes'

/** Blocks that can be link targets in notes. */
const linkTargetTypes = new Set([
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

/** Returns each link target: the first item for a list, the item for its first paragraph, '' for the document. */
export function findLinkTargets(root: SiyuanNode, blockIds: ReadonlySet<string>): Map<string, string> {
  const found = new Map<string, string>()
  function visit(node: SiyuanNode, parent?: SiyuanNode): void {
    const id = textIn(node, 'ID')
    if (blockIds.has(id)) found.set(id, node === root ? '' : findTarget(node, parent))
    for (const child of childrenOf(node)) visit(child, node)
  }
  visit(root)
  return found
}

function findTarget(node: SiyuanNode, parent?: SiyuanNode): string {
  if (typeOf(node) === 'NodeParagraph' && parent && typeOf(parent) === 'NodeListItem') return textIn(parent, 'ID')
  if (linkTargetTypes.has(typeOf(node))) return textIn(node, 'ID')
  for (const child of childrenOf(node)) {
    const target = findTarget(child, node)
    if (target) return target
  }
  return ''
}
