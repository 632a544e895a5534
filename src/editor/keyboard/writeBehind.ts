import { Extension } from '@tiptap/core'
import { NodeSelection, Plugin, TextSelection, type Transaction } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'

/**
 * One click selects a formula, a footnote or a video, and the next letter would take its place. Whatever is typed or
 * inserted goes behind it instead; only Backspace, Delete and cutting remove it.
 */
export const writeBehind = Extension.create({
  name: 'sornaWriteBehind',
  // Before the typing rules: they see a caret, never a selected block.
  priority: 2000,

  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        handleTextInput(view, _from, _to, text) {
          const tr = caretBehindSelectedNode(view)
          if (!tr) return false
          view.dispatch(tr.insertText(text).scrollIntoView())
          return true
        },
        handleDOMEvents: {
          // An input method writes into the page by itself, wherever the caret stands when it begins.
          compositionstart(view) {
            leaveSelectedNode(view)
            return false
          },
        },
      },
    }),
  ],
})

/** Before something is inserted at the selection. */
export function leaveSelectedNode(view: EditorView): void {
  const tr = caretBehindSelectedNode(view)
  if (tr) view.dispatch(tr)
}

function caretBehindSelectedNode({ editable, state }: EditorView): Transaction | null {
  const { selection, schema, tr } = state
  if (!editable || !(selection instanceof NodeSelection)) return null
  const { node, to, $to } = selection
  if (node.isInline) return tr.setSelection(TextSelection.create(tr.doc, to))
  const { paragraph } = schema.nodes
  const isFree = $to.nodeAfter?.type === paragraph && $to.nodeAfter?.content.size === 0
  if (!paragraph || (!isFree && !$to.parent.canReplaceWith($to.index(), $to.index(), paragraph))) return null
  if (!isFree) tr.insert(to, paragraph.create())
  return tr.setSelection(TextSelection.create(tr.doc, to + 1))
}
