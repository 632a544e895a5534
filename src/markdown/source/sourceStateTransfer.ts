import { historyField } from '@codemirror/commands'
import { searchPanelOpen } from '@codemirror/search'
import { type EditorSelection, Facet } from '@codemirror/state'
import { EditorView } from '@codemirror/view'

interface Place {
  selection: EditorSelection
  top: number
  hasFocus: boolean
}

/** The undo history of a shared text, for the next editor that joins it. */
export const sharedHistory = Facet.define<unknown, unknown>({ combine: ([history]) => history })

export type SourceStateTransfer = ReturnType<typeof createSourceStateTransfer>

/** Transfers caret, scroll position and undo history when a note changes its editor because of its size. */
export function createSourceStateTransfer() {
  let undoHistory: unknown
  let ofSharedText: unknown
  let current: EditorView | null = null
  let place: Place | null = null
  return {
    getUndoHistory: () => undoHistory,
    getSharedHistory: () => ofSharedText,

    /** Called with the new editor after it contains the text. */
    enter(view: EditorView): void {
      current = view
      undoHistory = undefined
      if (!place) return
      const { selection, top, hasFocus } = place
      place = null
      view.dispatch({ selection, effects: EditorView.scrollIntoView(top, { y: 'start', yMargin: 0 }) })
      if (hasFocus) view.focus()
    },

    /**
     * Returns `false` if the editor can't be replaced now: it has unsaved text or an unfinished composition, its search
     * is open, or another field such as the title has the focus.
     */
    leave(text: string): boolean {
      const view = current
      if (!view || view.composing || searchPanelOpen(view.state) || isKeyboardBeside(view)) return false
      if (view.state.doc.length !== text.length || view.state.doc.toString() !== text) return false
      undoHistory = view.state.field(historyField, false)
      ofSharedText = view.state.facet(sharedHistory)
      place = { selection: view.state.selection, top: findVisibleTop(view), hasFocus: isKeyboardIn(view) }
      return true
    },
  }
}

/** Whether the editor has the focus within its window, even if the window isn't active. */
const isKeyboardIn = ({ contentDOM }: EditorView) => document.activeElement === contentDOM

function isKeyboardBeside(view: EditorView): boolean {
  return !isKeyboardIn(view) && !!view.dom.closest('[data-note-editor]')?.contains(document.activeElement)
}

/** The element that scrolls the text: the editor or one of its parents. */
export function scrollerOf(view: EditorView): HTMLElement | null {
  let scroller: HTMLElement | null = view.scrollDOM
  while (scroller && !/auto|scroll/.test(getComputedStyle(scroller).overflowY)) scroller = scroller.parentElement
  return scroller
}

export function findVisibleTop(view: EditorView): number {
  const above = (scrollerOf(view)?.getBoundingClientRect().top ?? 0) - view.documentTop
  return view.lineBlockAtHeight(Math.max(0, above)).from
}
