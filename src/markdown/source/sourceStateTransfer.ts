import { historyField } from '@codemirror/commands'
import { searchPanelOpen } from '@codemirror/search'
import { type EditorSelection, Facet } from '@codemirror/state'
import { EditorView } from '@codemirror/view'

interface ViewState {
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
  let sharedUndoHistory: unknown
  let currentView: EditorView | null = null
  let viewState: ViewState | null = null
  return {
    getUndoHistory: () => undoHistory,
    getSharedHistory: () => sharedUndoHistory,

    /** Called with the new editor after it contains the text. */
    restore(view: EditorView): void {
      currentView = view
      undoHistory = undefined
      if (!viewState) return
      const { selection, top, hasFocus } = viewState
      viewState = null
      view.dispatch({ selection, effects: EditorView.scrollIntoView(top, { y: 'start', yMargin: 0 }) })
      if (hasFocus) view.focus()
    },

    /** Returns `false` during a composition, with unsaved text, an open search, or the focus in another field. */
    tryCapture(text: string): boolean {
      const view = currentView
      if (!view || view.composing || searchPanelOpen(view.state) || isOtherFieldFocused(view)) return false
      if (view.state.doc.length !== text.length || view.state.doc.toString() !== text) return false
      undoHistory = view.state.field(historyField, false)
      sharedUndoHistory = view.state.facet(sharedHistory)
      viewState = { selection: view.state.selection, top: findVisibleTop(view), hasFocus: isFocused(view) }
      return true
    },
  }
}

/** Whether the editor has the focus within its window, even if the window isn't active. */
const isFocused = ({ contentDOM }: EditorView) => document.activeElement === contentDOM

function isOtherFieldFocused(view: EditorView): boolean {
  return !isFocused(view) && !!view.dom.closest('[data-note-editor]')?.contains(document.activeElement)
}

export function findScroller(view: EditorView): HTMLElement | null {
  let scroller: HTMLElement | null = view.scrollDOM
  while (scroller && !/auto|scroll/.test(getComputedStyle(scroller).overflowY)) scroller = scroller.parentElement
  return scroller
}

export function findVisibleTop(view: EditorView): number {
  const hiddenHeight = (findScroller(view)?.getBoundingClientRect().top ?? 0) - view.documentTop
  return view.lineBlockAtHeight(Math.max(0, hiddenHeight)).from
}
