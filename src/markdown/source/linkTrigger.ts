import type { Extension } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { findNoteLinkQuery, type NoteLinkQuery } from '@/content/noteLink'
import { isInCode } from './isInCode'

export interface OpenNoteLink extends NoteLinkQuery {
  position: { top: number; left: number }
}

/** Reports the `[[` that is being typed at the caret, and null when there is none any more. Never in code. */
export function noteLinkTrigger(report: (link: OpenNoteLink | null) => void): Extension {
  let isOpen = false
  const key = {}
  return EditorView.updateListener.of(({ view, docChanged, state }) => {
    if (!docChanged) return
    const { head } = state.selection.main
    const line = state.doc.lineAt(head)
    const query = findNoteLinkQuery(line.text.slice(0, head - line.from), head, line.from)
    const isTyped = query && view.hasFocus && !isInCode(state, head)
    if (!isTyped && !isOpen) return
    isOpen = Boolean(isTyped)
    if (!isTyped) {
      report(null)
      return
    }
    view.requestMeasure({
      key,
      read: () => view.coordsAtPos(head),
      write: (coords) => {
        if (isOpen && coords) report({ ...query, position: { top: coords.bottom + 8, left: coords.left } })
      },
    })
  })
}
