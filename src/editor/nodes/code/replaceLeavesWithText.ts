import type { Node } from '@tiptap/pm/model'
import type { EditorState, Transaction } from '@tiptap/pm/state'

/** Source text of the leaf nodes that can be converted to code. All others prevent the conversion. */
const leafSources: Record<string, (attrs: Node['attrs']) => string> = {
  hardBreak: () => '\n',
  horizontalRule: () => '---',
  mathInline: ({ latex }) => `$${latex}$`,
  mathBlock: ({ latex }) => `$$${latex}$$`,
}

export const leafToCode = ({ type, attrs }: Node): string => leafSources[type.name]?.(attrs) ?? ''

/** Whether the node can be converted to code without losing content. */
export function canBecomeCode(node: Node): boolean {
  if (node.isText) return true
  return node.isLeaf ? leafSources[node.type.name] !== undefined : node.children.every(canBecomeCode)
}

export const canReplaceLeavesWithText = (state: EditorState | Transaction) =>
  findNodesToConvert(state).every(({ node }) => canBecomeCode(node))

/** Replaces leaf nodes in the selected lines with text, before these become code. false if that is impossible. */
export function replaceLeavesWithText(tr: Transaction): boolean {
  if (!canReplaceLeavesWithText(tr)) return false
  for (const { node, position } of findNodesToConvert(tr).reverse()) {
    if (!node.isText) tr.replaceWith(position, position + 1, tr.doc.type.schema.text(leafToCode(node)))
  }
  return true
}

function findNodesToConvert({ doc, selection }: EditorState | Transaction): { node: Node; position: number }[] {
  const { codeBlock } = doc.type.schema.nodes
  const lines: { line: Node; start: number; canConvert: boolean }[] = []
  for (const { $from, $to } of selection.ranges) {
    doc.nodesBetween($from.pos, $to.pos, (line, start, parent, index) => {
      if (!line.isTextblock) return true
      const canConvert = !!codeBlock && line.type !== codeBlock && !!parent?.canReplaceWith(index, index + 1, codeBlock)
      lines.push({ line, start, canConvert })
      return false
    })
  }
  // The first line of a list item can't be code: it is skipped, or moved out of the list if no other is selected.
  const convertible = lines.filter(({ canConvert }) => canConvert)
  return (convertible.length > 0 ? convertible : lines).flatMap(({ line, start }) => {
    const parts: { node: Node; position: number }[] = []
    line.forEach((node, offset) => void parts.push({ node, position: start + 1 + offset }))
    return parts
  })
}
