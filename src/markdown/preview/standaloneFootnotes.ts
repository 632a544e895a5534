/*
 * Turns the footnotes of one separately parsed block into ordinary nodes. Definitions from
 * `ownLength` on are read first, as a table from identifier to number; then references are
 * replaced, and at last the block's own definitions are rendered and the number-passing ones
 * dropped. A `FootnoteRenderer` decides how both look.
 */
import type { FootnoteDefinition, FootnoteReference, Link, List, Root, RootContent } from 'mdast'
import { visit } from 'unist-util-visit'

export interface FootnoteRenderer {
  reference(identifier: string, number: string): RootContent
  definition(node: FootnoteDefinition, number: string): RootContent
}

/** Numbers a single block's footnotes. Definitions after `ownLength` characters only pass numbers, like `[^a]: 3`. */
export function remarkStandaloneFootnotes({
  ownLength,
  look = defaultRenderer,
}: {
  ownLength: number
  look?: FootnoteRenderer
}): (tree: Root) => void {
  // A node without a position counts as offset 0, so it belongs to the block whenever `ownLength`
  // is above 0.
  const isInBlock = ({ position }: RootContent) => (position?.start.offset ?? 0) < ownLength
  return (tree: Root) => {
    const numbers = new Map<string, string>()
    for (const node of tree.children) {
      if (node.type !== 'footnoteDefinition' || isInBlock(node)) continue
      const [text] = node.children[0]?.type === 'paragraph' ? node.children[0].children : []
      if (text?.type === 'text') numbers.set(node.identifier, text.value)
    }
    function numberOf({ identifier, label }: FootnoteReference | FootnoteDefinition): string {
      // Without a passed number, the label as written is shown, or else the identifier.
      return numbers.get(identifier) ?? label ?? identifier
    }
    visit(tree, 'footnoteReference', (node, index, parent) => {
      if (parent && index !== undefined) parent.children[index] = look.reference(node.identifier, numberOf(node))
    })
    tree.children = tree.children.flatMap((node) => {
      if (node.type !== 'footnoteDefinition') return [node]
      return isInBlock(node) ? [look.definition(node, numberOf(node))] : []
    })
  }
}

const defaultRenderer: FootnoteRenderer = {
  reference(identifier, number) {
    const link: Link = {
      type: 'link',
      url: `#fn-${encodeURIComponent(identifier)}`,
      children: [{ type: 'text', value: number }],
      data: { hProperties: { dataFootnoteRef: true } },
    }
    return { type: 'emphasis', children: [link], data: { hName: 'sup' } }
  },
  definition({ children, position }, number) {
    // The list continues the numbering: `3` starts it at 3. A label such as `note` gives NaN, so
    // that list starts at 1.
    const list: List = {
      type: 'list',
      ordered: true,
      start: Number(number) || 1,
      children: [{ type: 'listItem', children }],
    }
    return {
      type: 'blockquote',
      children: [list],
      data: { hName: 'section', hProperties: { dataFootnotes: true } },
      position,
    }
  },
}
