/*
 * Watches document changes and replaces the paragraph or bullet list around the caret with a task
 * list, in a transaction appended to the typing. `convertTaskBox` decides between the two cases;
 * both remove the typed box and put the caret at the end of that task's text.
 */
import { Extension } from '@tiptap/core'
import { isHistoryTransaction } from '@tiptap/pm/history'
import type { Node } from '@tiptap/pm/model'
import { type EditorState, Plugin, PluginKey, TextSelection, type Transaction } from '@tiptap/pm/state'

/** Converts a paragraph that starts with `[ ] ` or `[x] ` to a task; in a bullet list, the whole list. */
export const taskListMarkdownRule = Extension.create({
  name: 'taskListMarkdownRule',

  addProseMirrorPlugins() {
    return [
      new Plugin({
        key: new PluginKey('taskListAutoConvert'),
        appendTransaction(transactions, _before, state) {
          const isTyped = transactions.some(({ docChanged }) => docChanged)
          // Undoing a conversion brings the typed box back, which would be converted again at once
          // without this check.
          return isTyped && !transactions.some(isHistoryTransaction) ? convertTaskBox(state) : null
        },
      }),
    ]
  },
})

function convertTaskBox(state: EditorState): Transaction | null {
  const { taskList, taskItem, paragraph } = state.schema.nodes
  const { $from, empty } = state.selection
  if (!taskList || !taskItem || !empty || $from.parent.type !== paragraph) return null
  // Only the first text node is examined. The match includes the white space, so `[x] ` removes 4
  // characters.
  const box = /^\[([ xX])\]\s+/.exec($from.parent.firstChild?.text ?? '')
  if (!box) return null

  const isChecked = box[1] !== ' '
  const withoutBox = (text: Node) => text.copy(text.content.cut(box[0].length))

  function insertList(from: number, to: number, list: Node, textEnd: number): Transaction {
    const transaction = state.tr.replaceWith(from, to, list)
    return transaction.setSelection(TextSelection.create(transaction.doc, textEnd))
  }

  if ($from.depth === 1) {
    const text = withoutBox($from.parent)
    const list = taskList.create(null, taskItem.create({ checked: isChecked }, text))
    // The 3 steps over the openings of list, item and paragraph. For a paragraph at 0 with "ab"
    // left, the caret goes to 5.
    return insertList($from.before(), $from.after(), list, $from.before() + 3 + text.content.size)
  }

  const item = $from.depth > 2 ? $from.node(-1) : null
  const list = $from.depth > 2 ? $from.node(-2) : null
  // The box must be in the item's first child, because child 0 is replaced below.
  if (item?.type.name !== 'listItem' || list?.type.name !== 'bulletList' || $from.index(-1) !== 0) return null
  const items = list.children.map((child) => {
    if (child !== item) return taskItem.create({ checked: false, blockId: child.attrs.blockId }, child.content)
    const content = child.content.replaceChild(0, withoutBox($from.parent))
    return taskItem.create({ checked: isChecked, blockId: child.attrs.blockId }, content)
  })
  // List, items and paragraphs are replaced one for one, so positions before the box don't shift.
  // Only the box's length is subtracted.
  const textEnd = $from.end() - box[0].length
  return insertList($from.before(-2), $from.after(-2), taskList.create({ blockId: list.attrs.blockId }, items), textEnd)
}
