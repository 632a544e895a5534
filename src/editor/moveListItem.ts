import type { ChainedCommands, Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import type { Selection, Transaction } from '@tiptap/pm/state'
import { joinAdjacentLists } from './joinLists'

interface ListItem {
  node: Node
  depth: number
}

const isListItem = ({ type }: Node) => type.name === 'listItem' || type.name === 'taskItem'

/** The first item in the innermost list around the selection: tasks can contain bullets, and bullets tasks. */
export function findListItem({ $from, to }: Selection): ListItem | undefined {
  for (let depth = $from.depth; depth > 0; depth -= 1) {
    const node = $from.node(depth)
    if (isListItem(node) && to <= $from.end(depth - 1)) return { node, depth }
  }
  return undefined
}

/** Moves the selected items one level deeper or higher. Returns false if it can't, or outside of lists. */
export function moveListItem(editor: Editor, direction: 1 | -1): boolean {
  const item = findListItem(editor.state.selection)
  if (!item) return false
  const { type } = item.node
  const chain = direction > 0 ? editor.chain().sinkListItem(type) : liftListItem(editor, item)
  if (type.name === 'listItem') chain.command(joinAdjacentLists)
  return chain.run()
}

/** `item` is the first of the selected items. */
export function liftListItem(editor: Editor, { node, depth }: ListItem): ChainedCommands {
  const { selection } = editor.state
  const chain = editor.chain().liftListItem(node.type)
  return chain.command(({ tr }) => leaveOuterItem(tr, selection, depth))
}

/** If an item of the other kind contains the list, the lifted items follow that item, and get its kind. */
function leaveOuterItem(tr: Transaction, { $from, $to }: Selection, depth: number): boolean {
  const [outerItem, list, item] = [$from.node(depth - 2), $from.node(depth - 1), $from.node(depth)]
  if (!tr.docChanged || !isListItem(outerItem) || outerItem.type === item.type) return true
  // Lifting has made the items' content a part of the outer item, which is split before each.
  let position = tr.mapping.map($from.start(depth))
  for (const { attrs, content } of list.children.slice($from.index(depth - 1), $to.index(depth - 1) + 1)) {
    tr.split(position, 1, [{ type: outerItem.type, attrs }])
    position += content.size + 2
  }
  return true
}
