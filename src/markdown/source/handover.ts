import { historyField } from '@codemirror/commands'
import type { EditorSelection } from '@codemirror/state'
import { EditorView } from '@codemirror/view'

interface Place {
  selection: EditorSelection
  /** Where the visible text begins. */
  top: number
  hasFocus: boolean
}

/** Carries caret, scroll place and undo history from one editor of a note to the next, when the note outgrows the first. */
export class Handover {
  undoHistory: unknown
  private view: EditorView | null = null
  private place: Place | null = null

  /** The editor that takes over, once it holds the text. */
  enter(view: EditorView): void {
    this.view = view
    this.undoHistory = undefined
    if (!this.place) return
    const { selection, top, hasFocus } = this.place
    this.place = null
    view.dispatch({ selection, effects: EditorView.scrollIntoView(top, { y: 'start', yMargin: 0 }) })
    if (hasFocus) view.focus()
  }

  /** false: the editor can't go now. It holds words that the note lacks, or one that is still being composed. */
  leave(text: string): boolean {
    const view = this.view
    if (!view || view.composing || view.state.doc.length !== text.length || view.state.doc.toString() !== text) {
      return false
    }
    this.undoHistory = view.state.field(historyField, false)
    this.place = { selection: view.state.selection, top: findVisibleTop(view), hasFocus: view.hasFocus }
    return true
  }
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
