import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import type { Selection, Transaction } from '@tiptap/pm/state'
import { joinAdjacentLists } from './joinLists'

const isListItem = ({ type }: Node) => type.name === 'listItem' || type.name === 'taskItem'

/** The first item in the innermost list around the selection: tasks can contain bullets, and bullets tasks. */
export function findListItem({ $from, to }: Selection): { node: Node; depth: number } | undefined {
  for (let depth = $from.depth; depth > 0; depth -= 1) {
    const node = $from.node(depth)
    if (isListItem(node) && to <= $from.end(depth - 1)) return { node, depth }
  }
  return undefined
}

/** Moves the selected items one level deeper or higher. Returns false if it can't, or outside of lists. */
export function moveListItem(editor: Editor, direction: 1 | -1): boolean {
  const { selection } = editor.state
  const item = findListItem(selection)
  if (!item) return false
  const { type } = item.node
  const chain = editor.chain()
  if (direction > 0) chain.sinkListItem(type)
  else chain.liftListItem(type).command(({ tr }) => leaveOuterItem(tr, selection, item.depth))
  return chain.command(joinAdjacentLists).run()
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
