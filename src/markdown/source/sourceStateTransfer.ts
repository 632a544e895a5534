import { historyField } from '@codemirror/commands'
import { searchPanelOpen } from '@codemirror/search'
import { type EditorSelection, Facet } from '@codemirror/state'
import { EditorView } from '@codemirror/view'

interface Place {
  selection: EditorSelection
  /** Where the visible text begins. */
  top: number
  hasFocus: boolean
}

/** What can be undone in a text that others write in, too: for the next editor that joins it. */
export const sharedHistory = Facet.define<unknown, unknown>({ combine: ([history]) => history })

export type SourceStateTransfer = ReturnType<typeof createSourceStateTransfer>

/** Carries caret, scroll place and undo history from one editor of a note to the next, when the note outgrows the first. */
export function createSourceStateTransfer() {
  let undoHistory: unknown
  let ofSharedText: unknown
  let current: EditorView | null = null
  let place: Place | null = null
  return {
    getUndoHistory: () => undoHistory,
    getSharedHistory: () => ofSharedText,

    /** The editor that takes over, once it holds the text. */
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
     * false: the editor can't go now. It holds words that the note lacks, or one that is still being composed, or somebody
     * searches in it or writes beside its text, as in the title.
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

/** Also while another window is in front: this one is returned to. */
const isKeyboardIn = ({ contentDOM }: EditorView) => document.activeElement === contentDOM

function isKeyboardBeside(view: EditorView): boolean {
  return !isKeyboardIn(view) && !!view.dom.closest('[data-note-editor]')?.contains(document.activeElement)
}

/** What scrolls the text: the editor itself, or something around it. */
export function scrollerOf(view: EditorView): HTMLElement | null {
  let scroller: HTMLElement | null = view.scrollDOM
  while (scroller && !/auto|scroll/.test(getComputedStyle(scroller).overflowY)) scroller = scroller.parentElement
  return scroller
}

function findVisibleTop(view: EditorView): number {
  const above = (scrollerOf(view)?.getBoundingClientRect().top ?? 0) - view.documentTop
  return view.lineBlockAtHeight(Math.max(0, above)).from
}
