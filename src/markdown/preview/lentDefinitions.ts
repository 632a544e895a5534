import type { FootnoteDefinition, FootnoteReference, Link, List, Root, RootContent } from 'mdast'
import { visit } from 'unist-util-visit'

/**
 * For a block that is drawn without its note: behind its own text stand the definitions that it needs, where a footnote
 * has its number for text. References show these numbers, and a definition is drawn where it is written.
 */
export function remarkLentDefinitions({ ownLength }: { ownLength: number }) {
  const isOwn = ({ position }: RootContent) => (position?.start.offset ?? 0) < ownLength
  return (tree: Root) => {
    const numbers = new Map<string, string>()
    for (const node of tree.children) {
      if (node.type !== 'footnoteDefinition' || isOwn(node)) continue
      const [text] = node.children[0]?.type === 'paragraph' ? node.children[0].children : []
      if (text?.type === 'text') numbers.set(node.identifier, text.value)
    }
    visit(tree, 'footnoteReference', (node, index, parent) => {
      if (parent && index !== undefined) parent.children[index] = drawReference(node, numbers)
    })
    tree.children = tree.children.flatMap((node) => {
      if (node.type !== 'footnoteDefinition') return [node]
      return isOwn(node) ? [drawDefinition(node, numbers)] : []
    })
  }
}

function drawReference({ identifier, label }: FootnoteReference, numbers: ReadonlyMap<string, string>): RootContent {
  const link: Link = {
    type: 'link',
    url: `#fn-${encodeURIComponent(identifier)}`,
    children: [{ type: 'text', value: numbers.get(identifier) ?? label ?? identifier }],
    data: { hProperties: { dataFootnoteRef: true } },
  }
  return { type: 'emphasis', children: [link], data: { hName: 'sup' } }
}

function drawDefinition(node: FootnoteDefinition, numbers: ReadonlyMap<string, string>): RootContent {
  const list: List = {
    type: 'list',
    ordered: true,
    start: Number(numbers.get(node.identifier)) || 1,
    children: [{ type: 'listItem', children: node.children }],
  }
  return {
    type: 'blockquote',
    children: [list],
    data: { hName: 'section', hProperties: { dataFootnotes: true } },
    position: node.position,
  }
}
