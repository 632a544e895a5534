import { EditorView } from '@codemirror/view'
import { numberPassage } from '@/content/passageFootnotes'
import { isInCode } from './isInCode'

/** What is pasted or dropped has its footnotes numbered on. The selection is what it replaces, or where it was dragged from. */
export const pastedFootnotes = EditorView.clipboardInputFilter.of((text, state) =>
  isInCode(state, state.selection.main.from)
    ? text
    : numberPassage(text, () => state.update(state.replaceSelection('')).newDoc.toString()),
)
