import type { ResolvedPos } from '@tiptap/pm/model'
import { type EditorState, Plugin, Selection, TextSelection, type Transaction } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { parseCalloutHeader } from '@/content/callouts'

/*
 * Editing of callout titles. The marker, such as `[!note]`, is at the start of the same line and normally hidden. It is
 * shown and can be edited only while the caret is in it.
 */

export function calloutTitles(): Plugin {
  return new Plugin({
    props: {
      handleTextInput: (view, from, to, text) => from === to && /^[^\s+-]/.test(text) && typeAfterMarker(view, text),
      handleDOMEvents: {
        compositionstart(view) {
          typeAfterMarker(view, '')
          return false
        },
      },
      handleKeyDown(view, { key }) {
        return (key === 'Backspace' && removeMarker(view)) || (key === 'Delete' && joinTitle(view))
      },
      handleTripleClick(view, position) {
        const { doc, tr } = view.state
        const $clicked = doc.resolve(position)
        const start = titleStart($clicked)
        // The callout shows the default title of its kind, which isn't part of the text.
        if (start === null || start < $clicked.end()) return false
        view.dispatch(tr.setSelection(TextSelection.create(doc, start)))
        return true
      },
    },
    appendTransaction: (_transactions, before, after) => keepCaretBehindMarker(before, after),
  })
}

/** Position after the marker in the line of `$pos`; null if the line isn't the title of a callout. */
function titleStart($pos: ResolvedPos): number | null {
  const { parent, depth } = $pos
  if (depth < 2 || parent.type.name !== 'paragraph' || $pos.index(-1) > 0) return null
  if ($pos.node(-1).type.name !== 'blockquote') return null
  const callout = parseCalloutHeader(parent.textContent)
  return callout && $pos.start() + callout.titleStart
}

/** Typing right after the marker inserts a space first: without it, the marker would be invalid. */
function typeAfterMarker(view: EditorView, text: string): boolean {
  const { selection, doc, tr } = view.state
  const { $head, head, empty } = selection
  const start = empty ? titleStart($head) : null
  if (start === null || head > start || !/\][+-]?$/.test(doc.textBetween($head.start(), head))) return false
  if (start > head) tr.setSelection(TextSelection.create(doc, start)).insertText(text)
  else tr.insertText(` ${text}`)
  view.dispatch(tr.scrollIntoView())
  return true
}

/** Backspace at the start of the title removes the marker, which turns the callout into a plain quote. */
function removeMarker(view: EditorView): boolean {
  const { $head, head, empty } = view.state.selection
  if (!view.editable || !empty || head === $head.end() || titleStart($head) !== head) return false
  view.dispatch(view.state.tr.delete($head.start(), head).scrollIntoView())
  return true
}

/** Delete at the end of a line joins the callout title after it, without the marker. */
function joinTitle(view: EditorView): boolean {
  const { selection, doc, tr } = view.state
  const { $head, head, empty } = selection
  const { inlineContent, content } = $head.parent
  if (!view.editable || !empty || !inlineContent || content.size === 0 || head < $head.end()) return false
  const next = Selection.findFrom(doc.resolve($head.after()), 1)
  const start = next instanceof TextSelection ? titleStart(next.$head) : null
  if (start === null) return false
  view.dispatch(tr.delete(head, start).scrollIntoView())
  return true
}

function keepCaretBehindMarker(before: EditorState, { selection, doc, tr }: EditorState): Transaction | null {
  if (!(selection instanceof TextSelection)) return null
  const { $from, $to, empty } = selection
  const start = $from.parentOffset === 0 && $from.sameParent($to) ? titleStart($from) : null
  if (start === null || (!empty && $to.pos <= start)) return null
  // A caret that comes from within the marker may move to its start.
  const previousHead = before.selection.head
  if (before.doc !== doc || (previousHead > $from.pos && previousHead < start)) return null
  const [anchor, head] = [selection.anchor, selection.head].map((end) => Math.max(end, start))
  return tr.setSelection(TextSelection.create(doc, anchor ?? start, head))
}
