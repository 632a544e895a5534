import { type EditorState, type Extension, StateEffect } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { findNoteLinkQuery, type NoteLinkQuery } from '@/content/noteLink'
import { isInCode } from './isInCode'

export interface TypedNoteLink extends NoteLinkQuery {
  position: { top: number; left: number; lineTop: number }
}

/** Closes the picker for the `[[` at this position until another one is typed. */
export const dismissNoteLink = StateEffect.define<number>()

/** Reports a typed `[[` before the caret, or `null` when there is none. Ignores code. */
export function noteLinkTrigger(report: (link: TypedNoteLink | null) => void): Extension {
  let isOpen = false
  let dismissedFrom = -1
  let position: TypedNoteLink['position'] | null = null
  const key = {}
  return EditorView.updateListener.of(({ view, docChanged, changes, state, transactions }) => {
    for (const effect of transactions.flatMap(({ effects }) => effects)) {
      if (!effect.is(dismissNoteLink)) continue
      dismissedFrom = effect.value
      isOpen = false
      position = null
    }
    if (!docChanged) return
    if (dismissedFrom !== -1) dismissedFrom = changes.mapPos(dismissedFrom, 1)
    const { head } = state.selection.main
    const query = findQueryAtCaret(state)
    if (!query) dismissedFrom = -1
    // Undo and other changes without typing don't open the picker.
    else if (!isOpen && !transactions.some((one) => one.isUserEvent('input') || one.isUserEvent('delete'))) {
      dismissedFrom = query.from
    }
    // While it is open, one of its fields may have the focus, and others may change the text.
    const isActive = query && query.from !== dismissedFrom && (isOpen || view.hasFocus) && !isInCode(state, head)
    if (!isActive && !isOpen) return
    isOpen = !!isActive
    if (!isActive) {
      position = null
      report(null)
      return
    }
    // Reported immediately, because Enter may be pressed before the next frame.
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

function findQueryAtCaret({ doc, selection }: EditorState): NoteLinkQuery | null {
  const { head } = selection.main
  const line = doc.lineAt(head)
  return findNoteLinkQuery(line.text.slice(0, head - line.from), head, line.from)
}

/**
 * Replaces `[[` and the query with a link, and keeps text typed since. Returns `false` if this text has changed while
 * the linked note was being created.
 */
export function insertNoteLink(view: EditorView, typed: Pick<NoteLinkQuery, 'from' | 'query'>, link: string): boolean {
  const { state } = view
  const typedText = `[[${typed.query}`
  // The position may have changed, for example if the link has just added a block marker to this note.
  const from = [typed.from, findQueryAtCaret(state)?.from].find(
    (position) => position !== undefined && state.sliceDoc(position, position + typedText.length) === typedText,
  )
  if (from === undefined) return false
  const to = from + typedText.length
  // Places the caret after the link, unless it was moved elsewhere.
  const { head } = state.selection.main
  const isCaretInside = from <= head && head <= to
  view.dispatch({
    changes: { from, to, insert: link },
    ...(isCaretInside && { selection: { anchor: from + link.length } }),
    userEvent: 'input.insert',
  })
  return true
}
