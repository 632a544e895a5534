import { type EditorState, type Extension, StateEffect } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { findNoteLinkQuery, type NoteLinkQuery } from '@/content/noteLink'
import { isInCode } from './isInCode'

export interface OpenNoteLink extends NoteLinkQuery {
  position: { top: number; left: number; lineTop: number }
}

/** The `[[` at this position is no link: its picker stays away until another one is typed. */
export const dismissNoteLink = StateEffect.define<number>()

/** Reports the `[[` that is being typed at the caret, and null when there is none any more. Never in code. */
export function noteLinkTrigger(report: (link: OpenNoteLink | null) => void): Extension {
  let isOpen = false
  let dismissed = -1
  let position: OpenNoteLink['position'] | null = null
  const key = {}
  return EditorView.updateListener.of(({ view, docChanged, changes, state, transactions }) => {
    for (const effect of transactions.flatMap(({ effects }) => effects)) {
      if (!effect.is(dismissNoteLink)) continue
      dismissed = effect.value
      isOpen = false
      position = null
    }
    if (!docChanged) return
    if (dismissed !== -1) dismissed = changes.mapPos(dismissed, 1)
    const { head } = state.selection.main
    const query = queryAtCaret(state)
    if (!query) dismissed = -1
    // Whoever takes a link back goes on with their text.
    else if (!isOpen && !transactions.some((one) => one.isUserEvent('input') || one.isUserEvent('delete'))) {
      dismissed = query.from
    }
    // While it is open, the keyboard may be in one of its fields, and others write in the text.
    const isTyped = query && query.from !== dismissed && (isOpen || view.hasFocus) && !isInCode(state, head)
    if (!isTyped && !isOpen) return
    isOpen = !!isTyped
    if (!isTyped) {
      position = null
      report(null)
      return
    }
    // An Enter may come before the next frame: the picker has to know by then what was typed.
    if (position) report({ ...query, position })
    view.requestMeasure({
      key,
      read: () => view.coordsAtPos(head),
      write(coords) {
        if (!isOpen || !coords) return
        position = { top: coords.bottom + 8, left: coords.left, lineTop: coords.top }
        report({ ...query, position })
      },
    })
  })
}

function queryAtCaret({ doc, selection }: EditorState): NoteLinkQuery | null {
  const { head } = selection.main
  const line = doc.lineAt(head)
  return findNoteLinkQuery(line.text.slice(0, head - line.from), head, line.from)
}

/**
 * Puts a link in the place of its `[[` and the query behind it; what was typed since stays. false: while its note was being
 * made, the writer has gone on elsewhere, and other text stands there now.
 */
export function insertNoteLink(view: EditorView, typed: Pick<NoteLinkQuery, 'from' | 'query'>, link: string): boolean {
  const { state } = view
  const written = `[[${typed.query}`
  // Text above it may have changed a moment ago, as when a paragraph of this very note has been marked for the link.
  const from = [typed.from, queryAtCaret(state)?.from].find(
    (place) => place !== undefined && state.sliceDoc(place, place + written.length) === written,
  )
  if (from === undefined) return false
  const to = from + written.length
  // The caret goes behind the link, unless it has moved on.
  const { head } = state.selection.main
  const isCaretHere = from <= head && head <= to
  view.dispatch({
    changes: { from, to, insert: link },
    ...(isCaretHere && { selection: { anchor: from + link.length } }),
    userEvent: 'input.insert',
  })
  return true
}
