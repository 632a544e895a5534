import type { Extension } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import type { TextChange } from '@/lib/textChanges'

/** A range where text will be inserted later, such as an uploaded file. All edits adjust it until it is released. */
export interface InsertPlace {
  from: number
  to: number
  /** Text was typed inside of the range: `insert` adds its text behind the range instead of replacing it. */
  isWrittenIn?: boolean
}

export type InsertPlaces = ReturnType<typeof createInsertPlaces>

export function createInsertPlaces() {
  const places = new Set<InsertPlace>()
  const extension: Extension = EditorView.updateListener.of(({ docChanged, changes }) => {
    if (!docChanged) return
    for (const place of places) {
      // If the whole range was replaced, there is nothing left to replace.
      changes.iterChanges((from, to, _start, _end, inserted) => {
        if (from <= place.from && to >= place.to) place.to = place.from
        else if (inserted.length > 0 && from < place.to && to > place.from) place.isWrittenIn = true
      })
      const isEmpty = place.from === place.to
      place.from = changes.mapPos(place.from, isEmpty ? -1 : 1)
      place.to = Math.max(place.from, changes.mapPos(place.to, -1))
    }
  })

  function isOpen({ dom, state }: EditorView, place: InsertPlace): boolean {
    return dom.isConnected && !state.readOnly && places.has(place)
  }

  return {
    extension,

    take({ from, to }: InsertPlace): InsertPlace {
      const place = { from, to }
      places.add(place)
      return place
    },

    release(place: InsertPlace): void {
      places.delete(place)
    },

    /** Replaces the range and moves it behind the new text. The caret only moves if the range was still selected. */
    insert(view: EditorView, place: InsertPlace, textFor: (view: EditorView, place: InsertPlace) => string): boolean {
      if (!isOpen(view, place)) return false
      if (place.isWrittenIn) place.from = place.to
      const { from, to } = place
      const insert = textFor(view, place)
      const { main } = view.state.selection
      const isCaretHere = main.from === from && main.to === to
      const end = from + insert.length
      view.dispatch({
        changes: { from, to, insert },
        ...(isCaretHere && { selection: { anchor: end }, scrollIntoView: true }),
        userEvent: 'input.insert',
      })
      place.from = end
      place.to = end
      return true
    },

    /** Applies changes relative to the start of the range, and moves the caret behind them. */
    change(view: EditorView, place: InsertPlace, parts: readonly TextChange[]): boolean {
      if (!isOpen(view, place)) return false
      const start = place.from
      const changes = view.state.changes(
        parts.map(({ from, to, insert }) => ({ from: start + from, to: start + to, insert })),
      )
      const end = Math.max(place.to, ...parts.map(({ to }) => start + to))
      const selection = { anchor: changes.mapPos(end, 1) }
      view.dispatch({ changes, selection, scrollIntoView: true, userEvent: 'input.insert' })
      return true
    },
  }
}
