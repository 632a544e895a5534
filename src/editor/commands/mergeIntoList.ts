/*
 * Replaces the list toggle command so that a selection mixing lists with other blocks becomes a
 * single list. `toList` builds the new list without touching the document, and `replaceRange` then
 * swaps it in and restores the selection. Whenever `toList` returns null, Tiptap's own command
 * runs instead.
 */
import { commands, Extension, getNodeType } from '@tiptap/core'
import { Fragment, type Node, type NodeRange, type NodeType } from '@tiptap/pm/model'
import { TextSelection, type Transaction } from '@tiptap/pm/state'

/* Converts the selection to one list; Tiptap's own command would nest existing lists below the paragraph above. */
export const mergeIntoList = Extension.create({
  name: 'oneList',
  addCommands() {
    return {
      toggleList: (list, item, keepMarks, attributes) => (props) => {
        const { state, tr, dispatch } = props
        const range = tr.selection.$from.blockRange(tr.selection.$to)
        const types = { list: getNodeType(list, state.schema), item: getNodeType(item, state.schema) }
        const mergedList = range && toList(range, types)
        if (!mergedList) return commands.toggleList(list, item, keepMarks, attributes)(props)
        // Without `dispatch` the command is only being tested, so it reports success and changes
        // nothing.
        if (dispatch) replaceRange(tr, range, mergedList)
        return true
      },
    }
  },
})

const isList = ({ type }: Node) => /^(?:bullet|ordered|task)List$/.test(type.name)

/** null if there is nothing to join, or if a block can't be part of a list. */
function toList({ parent, startIndex, endIndex }: NodeRange, types: { list: NodeType; item: NodeType }): Node | null {
  const blocks = parent.children.slice(startIndex, endIndex)
  const lists = blocks.filter(isList)
  // A selection without lists, or within one block, is left to Tiptap's command.
  if (lists.length === 0 || blocks.length === 1) return null
  if (!parent.canReplaceWith(startIndex, endIndex, types.list)) return null
  const items: Node[] = []
  for (const block of blocks) {
    if (isList(block)) {
      for (const item of block.children) {
        // Items of another list type are rebuilt with default attributes but keep their content.
        items.push(item.type === types.item ? item : types.item.create(null, item.content, item.marks))
      }
    } else if (/^(?:paragraph|heading)$/.test(block.type.name)) {
      const { paragraph } = types.list.schema.nodes
      items.push(types.item.create(null, paragraph?.create(block.attrs, block.content)))
    } else {
      // Images, tables and code become part of the item before them.
      const last = items.pop()
      // Such a block at the very start has no item to join, so the merge is given up.
      if (!last) return null
      items.push(last.copy(last.content.addToEnd(block)))
    }
  }
  const sameTypeList = lists.find(({ type }) => type === types.list)
  const isValid = items.every(({ type, content }) => type.validContent(content))
  return isValid ? types.list.create(sameTypeList?.attrs, Fragment.from(items)) : null
}

/** Replaces the range with the list, and keeps the same text selected. */
function replaceRange(tr: Transaction, { start, end }: NodeRange, list: Node): void {
  const { selection } = tr
  // Both ends are recorded before the replacement, since list wrappers shift the positions. An end
  // is stored as the number of its text block within the range plus its offset there: the second
  // block gives index 1.
  const ends = [selection.anchor, selection.head].map((position) => {
    const { parentOffset } = tr.doc.resolve(position)
    return { index: textBlocks(tr.doc, start, position).length - 1, parentOffset }
  })
  tr.replaceWith(start, end, list)
  if (!(selection instanceof TextSelection)) return
  const blocks = textBlocks(tr.doc, start, start + list.nodeSize)
  // Merging keeps the order of the text blocks, so the index still fits. A block now at 12 with
  // offset 3 gives 16, where the 1 steps inside the block.
  const [anchor, head] = ends.map(({ index, parentOffset }) => (blocks[index] ?? start) + 1 + parentOffset)
  tr.setSelection(TextSelection.between(tr.doc.resolve(anchor ?? start), tr.doc.resolve(head ?? start)))
}

function textBlocks(doc: Node, from: number, to: number): number[] {
  const found: number[] = []
  doc.nodesBetween(from, to, (node, position) => {
    if (node.isTextblock) found.push(position)
  })
  return found
}
