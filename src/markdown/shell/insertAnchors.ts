import type { Extension } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import type { TextChange } from '@/lib/textChanges'

/** A range where text will be inserted later, such as an uploaded file. All edits adjust it until it is released. */
export interface InsertAnchor {
  from: number
  to: number
  /** Text was typed inside of the range: `insert` adds its text behind the range instead of replacing it. */
  hasTypedText?: boolean
}

export type InsertAnchors = ReturnType<typeof createInsertAnchors>

export function createInsertAnchors() {
  const anchors = new Set<InsertAnchor>()
  const extension: Extension = EditorView.updateListener.of(({ docChanged, changes }) => {
    if (!docChanged) return
    for (const anchor of anchors) {
      // If the whole range was replaced, there is nothing left to replace.
      changes.iterChanges((from, to, _start, _end, inserted) => {
        if (from <= anchor.from && to >= anchor.to) anchor.to = anchor.from
        else if (inserted.length > 0 && from < anchor.to && to > anchor.from) anchor.hasTypedText = true
      })
      const isEmpty = anchor.from === anchor.to
      anchor.from = changes.mapPos(anchor.from, isEmpty ? -1 : 1)
      anchor.to = Math.max(anchor.from, changes.mapPos(anchor.to, -1))
    }
  })

  function isUsable({ dom, state }: EditorView, anchor: InsertAnchor): boolean {
    return dom.isConnected && !state.readOnly && anchors.has(anchor)
  }

  return {
    extension,

    create({ from, to }: InsertAnchor): InsertAnchor {
      const anchor = { from, to }
      anchors.add(anchor)
      return anchor
    },

    release(anchor: InsertAnchor): void {
      anchors.delete(anchor)
    },

    /** Replaces the range and moves it behind the new text. The caret only moves if the range was still selected. */
    insert(
      view: EditorView,
      anchor: InsertAnchor,
      createText: (view: EditorView, anchor: InsertAnchor) => string,
    ): boolean {
      if (!isUsable(view, anchor)) return false
      if (anchor.hasTypedText) anchor.from = anchor.to
      const { from, to } = anchor
      const insert = createText(view, anchor)
      const { main } = view.state.selection
      const isSelected = main.from === from && main.to === to
      const end = from + insert.length
      view.dispatch({
        changes: { from, to, insert },
        ...(isSelected && { selection: { anchor: end }, scrollIntoView: true }),
        userEvent: 'input.insert',
      })
      anchor.from = end
      anchor.to = end
      return true
    },

    /** Applies changes relative to the start of the range, and moves the caret behind them. */
    applyChanges(view: EditorView, anchor: InsertAnchor, relativeChanges: readonly TextChange[]): boolean {
      if (!isUsable(view, anchor)) return false
      const start = anchor.from
      const changes = view.state.changes(
        relativeChanges.map(({ from, to, insert }) => ({ from: start + from, to: start + to, insert })),
      )
      const end = Math.max(anchor.to, ...relativeChanges.map(({ to }) => start + to))
      const selection = { anchor: changes.mapPos(end, 1) }
      view.dispatch({ changes, selection, scrollIntoView: true, userEvent: 'input.insert' })
      return true
    },
  }
}
