import { Extension } from '@tiptap/core'
import { isHistoryTransaction } from '@tiptap/pm/history'
import { type EditorState, NodeSelection, Plugin, Selection, TextSelection, type Transaction } from '@tiptap/pm/state'
import { insertPoint } from '@tiptap/pm/transform'
import type { EditorView } from '@tiptap/pm/view'
import { createCaretAfterFormattedText, formattedSelection } from './formattedSelection'

/** `keyCode` of all keys that go to an input method. */
const inputMethodKey = 229

/**
 * A click selects a formula, a footnote, a video or a divider, and typed or pasted content would replace it. This
 * extension inserts the content after the node instead. Only Backspace, Delete, cut and "Replace" commands remove it.
 * Typing after a command keeps the selected text, too.
 */
export const typeAfterSelectedNode = Extension.create({
  name: 'sornaWriteBehind',
  // Runs before the input rules, which expect a caret instead of a selected block.
  priority: 2000,

  addProseMirrorPlugins: () => [
    formattedSelection,
    new Plugin({
      props: {
        handleTextInput(view, from, to, text) {
          const { selection } = view.state
          return typeAfterSelection(view, text, from === selection.from && to === selection.to)
        },
        handleKeyDown(view, { key, keyCode }) {
          // A caret that moves once the composition has started would end it. On phones, even Backspace has this code.
          if (keyCode === inputMethodKey && key !== 'Unidentified') leaveSelectedNode(view)
          if (key === 'Enter') leaveFormattedText(view)
          return false
        },
        handleDOMEvents: {
          // An input method writes into the DOM directly, at the caret position when the composition starts.
          compositionstart(view) {
            leaveSelectedNode(view)
            leaveFormattedText(view)
            return false
          },
          // Dictation, emoji panels and phone clipboards send no key events: the browser would edit the DOM directly.
          beforeinput(view, event) {
            const text = event.inputType.startsWith('insert') && !event.isComposing && insertedText(event)
            if (!text || !typeAfterSelection(view, text, event.inputType === 'insertText')) return false
            event.preventDefault()
            return true
          },
          paste(view) {
            leaveSelectedNode(view)
            return false
          },
        },
      },
      appendTransaction: (transactions, before, after) => restoreReplacedNode(transactions, before, after),
      view: () => ({ update: (view, before) => syncDomSelection(view, before) }),
    }),
  ],
})

/** Moves the caret after the selected node. Call before inserting something at the selection. */
export function leaveSelectedNode(view: EditorView): void {
  const tr = createCaretAfterNode(view)
  if (tr) view.dispatch(tr)
}

export const insertedText = ({ data, dataTransfer }: InputEvent) => data ?? dataTransfer?.getData('text/plain')

function leaveFormattedText(view: EditorView): void {
  const tr = createCaretAfterFormattedText(view.state)
  if (tr) view.dispatch(tr)
}

/** `isTyped`: not inserted by a spell checker, which corrects a selected word. */
function typeAfterSelection(view: EditorView, text: string, isTyped: boolean): boolean {
  const tr = createCaretAfterNode(view) ?? (isTyped ? createCaretAfterFormattedText(view.state) : null)
  if (tr) view.dispatch(tr.insertText(text).scrollIntoView())
  return tr !== null
}

function createCaretAfterNode({ editable, state }: EditorView): Transaction | null {
  const { selection, schema, tr } = state
  if (!editable || !(selection instanceof NodeSelection)) return null
  const { node, to, $to } = selection
  if (node.isInline) return tr.setSelection(TextSelection.create(tr.doc, to))
  const { paragraph } = schema.nodes
  const hasEmptyParagraphBelow = $to.nodeAfter?.type === paragraph && $to.nodeAfter?.content.size === 0
  if (!paragraph || (!hasEmptyParagraphBelow && !$to.parent.canReplaceWith($to.index(), $to.index(), paragraph))) {
    // Only another item or row may follow a list item or a table row, so the text is added at its end.
    const inside = Selection.findFrom(tr.doc.resolve(to), -1, true)
    return inside && inside.from > selection.from ? tr.setSelection(inside) : null
  }
  if (!hasEmptyParagraphBelow) tr.insert(to, paragraph.create())
  return tr.setSelection(TextSelection.create(tr.doc, to + 1))
}

/** After a paste without focus, ProseMirror leaves the DOM selection around the block: dictation would replace it. */
function syncDomSelection(view: EditorView, before: EditorState): void {
  const { selection } = view.state
  const domSelection = view.dom.ownerDocument.getSelection()
  if (view.hasFocus()) {
    // Chromium removes the caret when a composition behind an image is cancelled, and the next letters would be lost.
    if (domSelection?.rangeCount === 0) view.focus()
    return
  }
  if (!(before.selection instanceof NodeSelection) || !(selection instanceof TextSelection)) return
  if (!domSelection || domSelection.isCollapsed || !view.dom.contains(domSelection.anchorNode)) return
  const { node, offset } = view.domAtPos(selection.head)
  domSelection.collapse(node, offset)
}

/** Restores a selected node that a command has replaced with its content, in front of that content. */
function restoreReplacedNode(
  transactions: readonly Transaction[],
  { selection }: EditorState,
  { doc, tr }: EditorState,
): Transaction | null {
  if (!(selection instanceof NodeSelection) || !selection.node.isAtom) return null
  if (transactions.some((transaction) => isHistoryTransaction(transaction) || isRemote(transaction))) return null
  const replacement = findReplacement(transactions, selection)
  if (!replacement) return null
  const { node } = selection
  let hasNewContent = false
  let hasSameType = false
  doc.nodesBetween(replacement.from, replacement.to, (child, position) => {
    if (position < replacement.from) return
    if (child.type === node.type) hasSameType = true
    if (child.isText || child.isAtom || child.type.name !== 'paragraph') hasNewContent = true
  })
  const point = hasNewContent && !hasSameType ? insertPoint(doc, replacement.from, node.type) : null
  return point === null ? null : tr.insert(point, node)
}

const isRemote = (transaction: Transaction) => transaction.getMeta('addToHistory') === false

/** The range that replaced the selected node; null if the node still exists or was only deleted. */
function findReplacement(
  transactions: readonly Transaction[],
  selection: Selection,
): { from: number; to: number } | null {
  let { from, to } = selection
  let replacement: { from: number; to: number } | null = null
  for (const map of transactions.flatMap(({ mapping }) => mapping.maps)) {
    if (replacement) {
      replacement = { from: map.map(replacement.from, -1), to: map.map(replacement.to, 1) }
      continue
    }
    map.forEach((oldFrom, oldTo, newFrom, newTo) => {
      if (oldFrom <= from && oldTo >= to) replacement = { from: newFrom, to: newTo }
    })
    from = map.map(from, 1)
    to = map.map(to, -1)
  }
  return replacement && replacement.from < replacement.to ? replacement : null
}
