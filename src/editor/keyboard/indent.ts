/*
 * Gives blocks an `indent` level, stored in HTML as `data-indent`, and adds the `changeIndent`
 * command. The command looks up the target blocks of the selection and moves their levels within 0
 * to `maxIndent`. A single code block is first offered a structural move, into the list above or
 * out of its own list, and its level changes only if that isn't possible. The command returns
 * false if nothing has changed.
 */
import { Extension } from '@tiptap/core'
import { Fragment, type Node } from '@tiptap/pm/model'
import { type EditorState, NodeSelection, Selection, TextSelection, type Transaction } from '@tiptap/pm/state'
import { liftTarget } from '@tiptap/pm/transform'
import { clamp } from '@/lib/clamp'
import { isEditorWritable } from '../isEditorWritable'

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    indent: {
      /** Indents the selected blocks by `delta` levels; code blocks also move into the list above and out again. */
      changeIndent(delta: number): ReturnType
    }
  }
}

const maxIndent = 8
const indentable = ['paragraph', 'heading', 'blockquote', 'codeBlock', 'bulletList', 'orderedList', 'taskList']

/**
 * Takes any value: "3" gives 3, 2.9 gives 2, 12 gives 8, and null or a text that isn't a number
 * gives 0.
 */
export function clampIndent(value: unknown): number {
  const level = Math.trunc(Number(value))
  return Number.isFinite(level) ? clamp(level, 0, maxIndent) : 0
}

export const indent = Extension.create({
  name: 'indent',

  addGlobalAttributes() {
    return [
      {
        types: indentable,
        attributes: {
          indent: {
            default: 0,
            parseHTML: (element) => clampIndent(element.getAttribute('data-indent')),
            // Level 0 writes no attribute; a missing one is read back as 0.
            renderHTML: ({ indent }) => (clampIndent(indent) > 0 ? { 'data-indent': String(clampIndent(indent)) } : {}),
          },
        },
      },
    ]
  },

  addCommands() {
    return {
      changeIndent:
        (delta) =>
        ({ editor, state, tr, dispatch }) => {
          if (!Number.isFinite(delta) || delta === 0 || !isEditorWritable(editor)) return false
          if (!changeBlockIndent(state, tr, delta)) return false
          if (dispatch) tr.scrollIntoView()
          return true
        },
    }
  },
})

function changeBlockIndent(state: EditorState, tr: Transaction, delta: number): boolean {
  const targets = findTargets(state)
  const [singleTarget] = targets
  const block = targets.length === 1 && singleTarget !== undefined ? tr.doc.nodeAt(singleTarget) : null
  if (singleTarget !== undefined && block?.type.name === 'codeBlock') {
    if (delta > 0 && moveIntoListAbove(tr, singleTarget, block)) return true
    // An indented code block loses its levels first and leaves the list only from level 0. If a
    // move fails, the code below still tries the level.
    if (delta < 0 && clampIndent(block.attrs.indent) === 0 && liftOutOfList(tr, singleTarget, block)) return true
  }
  let hasChanged = false
  for (const position of targets) {
    // Setting an attribute doesn't shift positions, so the remaining targets stay valid during the
    // loop.
    const node = tr.doc.nodeAt(position)
    if (!node || !isIndentable(node)) continue
    const before = clampIndent(node.attrs.indent)
    const level = clampIndent(before + delta)
    // At a limit nothing changes: 8 + 1 is clamped to 8 again. If this is so for all targets, the
    // result is false.
    if (level === before) continue
    tr.setNodeAttribute(position, 'indent', level)
    hasChanged = true
  }
  return hasChanged
}

const isIndentable = (node: Node | null | undefined) => !!(node && indentable.includes(node.type.name))

/**
 * A caret yields the innermost indentable block around it, a range the outermost ones. Returning
 * false below keeps the walk from descending, so a list shifts as a whole and the paragraphs in it
 * don't shift again.
 */
function findTargets({ selection, doc }: EditorState): number[] {
  const codeBlock = findCodeBlock(selection)
  if (codeBlock !== null) return [codeBlock]
  if (selection.empty) {
    const { $from } = selection
    for (let depth = $from.depth; depth > 0; depth -= 1)
      if (isIndentable($from.node(depth))) return [$from.before(depth)]
    return []
  }
  if (selection instanceof NodeSelection && isIndentable(selection.node)) return [selection.from]
  const targets: number[] = []
  doc.nodesBetween(selection.from, selection.to, (node, position) => {
    if (!isIndentable(node)) return true
    targets.push(position)
    return false
  })
  return targets
}

/** Position of the code block that contains the whole selection; null if there is none. */
function findCodeBlock(selection: Selection): number | null {
  if (selection instanceof NodeSelection && selection.node.type.name === 'codeBlock') return selection.from
  const { $from, $to, empty, from, to } = selection
  if ($from.parent.type.name !== 'codeBlock') return null
  const start = $from.before()
  if (empty) return start
  // Looks just before the end of the selection. Both ends must lie in the same node, so a range
  // that reaches into another block gives null.
  const end = to - 1 > from ? $to.doc.resolve(to - 1) : $from
  return end.parent === $from.parent ? start : null
}

/**
 * Rebuilds the list with the block as the last child of its last item and replaces the whole range
 * in one step. All checks come before that step, so `tr` is untouched when this returns false.
 */
function moveIntoListAbove(tr: Transaction, position: number, block: Node): boolean {
  const $block = tr.doc.resolve(position)
  const list = $block.nodeBefore
  const item = list?.lastChild
  if (!list || !item || !isList(list) || !isListItem(item)) return false
  const itemContent = item.content.addToEnd(block)
  if (!item.type.validContent(itemContent)) return false
  const next = $block.parent.maybeChild($block.index() + 1)
  // A list of the same type right below is taken in; otherwise two such lists would end up side by
  // side.
  const listBelow = next?.type === list.type ? next : null
  const content = list.content
    .replaceChild(list.childCount - 1, item.copy(itemContent))
    .append(listBelow?.content ?? Fragment.empty)
  if (!list.type.validContent(content)) return false
  const listStart = position - list.nodeSize
  const { selection } = tr
  tr.replaceWith(listStart, position + block.nodeSize + (listBelow?.nodeSize ?? 0), list.copy(content))
  // The block has moved before the two closing tokens of list and item, so its position is 2 less.
  restoreSelection(tr, selection, position, position - 2, block)
  return true
}

const isList = (node: Node | null | undefined) => /^(?:bullet|ordered|task)List$/.test(node?.type.name ?? '')

const isListItem = (node: Node | null | undefined) => /^(?:list|task)Item$/.test(node?.type.name ?? '')

function liftOutOfList(tr: Transaction, position: number, block: Node): boolean {
  const $inside = tr.doc.resolve(position + 1)
  // `$inside.depth` is the code block itself, so the search for the item starts at its parent.
  let itemDepth = $inside.depth - 1
  while (itemDepth > 0 && !isListItem($inside.node(itemDepth))) itemDepth -= 1
  // The document has depth 0, so an item inside a list has at least depth 2.
  if (itemDepth < 2 || !isList($inside.node(itemDepth - 1))) return false
  // The predicate accepts only the direct parent of the block, so the range holds the block alone
  // and its siblings stay in the item.
  const range = $inside.blockRange(tr.doc.resolve(position + block.nodeSize - 1), (node) => node === $inside.node(-1))
  const target = range && liftTarget(range)
  if (!range || target === null || target === undefined) return false
  tr.lift(range, target)
  return true
}

/**
 * Puts the selection back at the same offset in the moved block, since the replacement doesn't
 * keep it there. `from` and `to` are the old and new positions of the block: with 10 and 8, a
 * caret at 12 goes to 10. A selection that wasn't inside the block becomes a caret near its start.
 */
function restoreSelection(tr: Transaction, before: Selection, from: number, to: number, block: Node): void {
  if (before instanceof NodeSelection && before.from === from) tr.setSelection(NodeSelection.create(tr.doc, to))
  else if (before.from > from && before.to < from + block.nodeSize) {
    tr.setSelection(TextSelection.create(tr.doc, before.anchor - from + to, before.head - from + to))
  } else tr.setSelection(Selection.near(tr.doc.resolve(to + 1)))
}
