import { EditorView } from '@codemirror/view'
import { renumberPassage } from '@/content/passageFootnotes'
import { isInCode } from './isInCode'

/** Renumbers footnotes in pasted or dropped text to avoid conflicts with the rest of the note. */
export const pastedFootnotes = EditorView.clipboardInputFilter.of((text, state) =>
  isInCode(state, state.selection.main.from)
    ? text
    : renumberPassage(text, () => state.update(state.replaceSelection('')).newDoc.toString()),
)
