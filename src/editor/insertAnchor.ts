import { type Node, Slice } from '@tiptap/pm/model'
import { NodeSelection, type Selection, type Transaction } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { setCaretAfter } from '@/content/schema/typedBlock'
import { renumberPassage } from './renumberFootnotes'

/** The position of a later insertion, mapped through every change. Invalid once the editor shows another note. */
export interface InsertAnchor {
  readonly noteId: string
  from: number
  to: number
  active: boolean
  /** The selected text to replace. If it was changed since, the content is inserted after it. */
  readonly selected?: string
}

export interface InsertAnchors {
  /** Creates an anchor at a position or range, by default the selection. Returns null without an editor. */
  create(position?: number, end?: number): InsertAnchor | null
  /**
   * Inserts content at the anchor; later content is inserted after it. Moves the caret only if the user hasn't moved it
   * since. Returns false if the anchor is invalid and nothing was inserted.
   */
  insert(anchor: InsertAnchor | null, content: Node | Slice): boolean
  /** Always call this when done: after inserting, cancelling and errors. */
  release(anchor: InsertAnchor | null): void
  releaseAll(): void
  /** Called by the editor after each dispatch. */
  map(transactions: readonly Transaction[]): void
}

/** Clamps a position to the document, which may have become shorter since the position was stored. */
export function clampPosition(document: Node, position: number): number {
  const { size } = document.content
  if (position >= 0 && position <= size) return position
  console.warn(`Position ${position} is outside the document (0 to ${size}); using the nearest one.`)
  return position < 0 ? 0 : size
}

export function createInsertAnchors(getView: () => EditorView | null, getNoteId: () => string): InsertAnchors {
  const anchors = new Set<InsertAnchor>()
  let currentInsertion: { anchor: InsertAnchor; transaction: Transaction; end: number } | null = null

  function release(anchor: InsertAnchor | null): void {
    if (!anchor) return
    anchor.active = false
    anchors.delete(anchor)
  }

  return {
    create(position, end = position) {
      const view = getView()
      if (!view) return null
      const { selection } = view.state
      const insertPosition = position ?? (selection instanceof NodeSelection ? selection.to : null)
      const from = insertPosition ?? selection.from
      const to = end ?? insertPosition ?? selection.to
      const selected = insertPosition === null ? getTextBetween(view.state.doc, from, to) : undefined
      const anchor = { noteId: getNoteId(), from, to, active: true, selected }
      anchors.add(anchor)
      return anchor
    },

    insert(anchor, content) {
      const view = getView()
      if (!view || !anchor?.active || anchor.noteId !== getNoteId()) return false
      const { state } = view
      const to = clampPosition(state.doc, anchor.to)
      const start = clampPosition(state.doc, anchor.from)
      const isUnchanged = anchor.selected === undefined || anchor.selected === getTextBetween(state.doc, start, to)
      const from = isUnchanged ? start : to
      const isCaretAtAnchor = isSelectionAt(state.selection, from, to)
      try {
        const transaction = state.tr
        if (content instanceof Slice)
          transaction.replaceRange(from, to, renumberPassage(content, state.doc, { from, to }))
        else transaction.replaceRangeWith(from, to, content)
        const end = insertionEnd(transaction, to)
        if (isCaretAtAnchor) setCaretAfter(transaction, end)
        currentInsertion = { anchor, transaction, end }
        view.dispatch(transaction)
        if (isCaretAtAnchor) focusCaret(view)
        return true
      } catch (error) {
        console.warn('Failed to restore async editor insert anchor:', error)
        return false
      } finally {
        currentInsertion = null
      }
    },

    release,
    releaseAll: () => anchors.forEach(release),

    map(transactions) {
      for (const transaction of transactions) {
        if (!transaction.docChanged) continue
        const insertion = currentInsertion?.transaction === transaction ? currentInsertion : null
        let isAfterInserted = false
        for (const anchor of anchors) {
          if (insertion?.anchor === anchor) {
            anchor.from = insertion.end
            anchor.to = insertion.end
            isAfterInserted = true
            continue
          }
          if (anchor.from === anchor.to) {
            // Text typed at the anchor stays after it; insertions at the same position keep their order.
            anchor.from = transaction.mapping.map(anchor.from, isAfterInserted ? 1 : -1)
            anchor.to = anchor.from
            continue
          }
          // Text typed at either edge isn't part of the range and isn't replaced.
          anchor.from = transaction.mapping.map(anchor.from, 1)
          anchor.to = Math.max(anchor.from, transaction.mapping.map(anchor.to, -1))
        }
      }
    },
  }
}

const getTextBetween = (document: Node, from: number, to: number) => document.textBetween(from, to, '\n', '\ufffc')

function isSelectionAt(selection: Selection, from: number, to: number): boolean {
  if (selection instanceof NodeSelection) return from === to && selection.to === from
  return selection.from === from && selection.to === to
}

/** Focuses the text with the new caret: after a dialog, the browser would restore the one from before the insertion. */
function focusCaret(view: EditorView): void {
  if (document.activeElement === document.body) view.focus()
  else if (!view.hasFocus()) view.dom.addEventListener('focus', () => view.focus(), { once: true })
}

/** End of the content inserted by the last step. Only the first range of its map is the insertion. */
export function insertionEnd(transaction: Transaction, to: number): number {
  let end: number | undefined
  transaction.mapping.maps.at(-1)?.forEach((_from, _to, _newFrom, newTo) => {
    end ??= newTo
  })
  return end ?? transaction.mapping.map(to)
}
