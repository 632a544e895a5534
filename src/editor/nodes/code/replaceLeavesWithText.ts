import type { Node } from '@tiptap/pm/model'
import type { EditorState, Transaction } from '@tiptap/pm/state'

/** How things that aren't text are written in code. It can't hold any others. */
const sources: Record<string, (attrs: Node['attrs']) => string> = {
  hardBreak: () => '\n',
  horizontalRule: () => '---',
  mathInline: ({ latex }) => `$${latex}$`,
  mathBlock: ({ latex }) => `$$${latex}$$`,
}

export const codeSource = ({ type, attrs }: Node): string => sources[type.name]?.(attrs) ?? ''

/** Whether nothing would be lost if this became code. */
export function fitsCode(node: Node): boolean {
  if (node.isText) return true
  return node.isLeaf ? sources[node.type.name] !== undefined : node.children.every(fitsCode)
}

export const canReplaceLeavesWithText = (state: EditorState | Transaction) =>
  partsOfLines(state).every(({ node }) => fitsCode(node))

/** Before the selected lines become code: text takes the place of all else. false: they can't, and stay as they are. */
export function replaceLeavesWithText(tr: Transaction): boolean {
  if (!canReplaceLeavesWithText(tr)) return false
  for (const { node, position } of partsOfLines(tr).reverse()) {
    if (!node.isText) tr.replaceWith(position, position + 1, tr.doc.type.schema.text(codeSource(node)))
  }
  return true
}

/** All that stands in the lines that would become code. */
function partsOfLines({ doc, selection }: EditorState | Transaction): { node: Node; position: number }[] {
  const { codeBlock } = doc.type.schema.nodes
  const lines: { line: Node; start: number; mayChange: boolean }[] = []
  for (const { $from, $to } of selection.ranges) {
    doc.nodesBetween($from.pos, $to.pos, (line, start, parent, index) => {
      if (!line.isTextblock) return true
      const mayChange = !!codeBlock && line.type !== codeBlock && !!parent?.canReplaceWith(index, index + 1, codeBlock)
      lines.push({ line, start, mayChange })
      return false
    })
  }
  // An item's first line can't be code. Beside others it stays as it is, alone it leaves its list.
  const changing = lines.filter(({ mayChange }) => mayChange)
  return (changing.length > 0 ? changing : lines).flatMap(({ line, start }) => {
    const parts: { node: Node; position: number }[] = []
    line.forEach((node, offset) => void parts.push({ node, position: start + 1 + offset }))
    return parts
  })
}
