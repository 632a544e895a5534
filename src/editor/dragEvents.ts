import type { EditorView } from '@tiptap/pm/view'
import { isInternalDrag } from '@/lib/isInternalDrag'

/* To move dragged text, ProseMirror inserts a copy made when the drag began, and deletes the current selection. */

export const dragEvents = {
  /** Keeps the selection. Safari would start another one, since ProseMirror has handled the clicks before the drag. */
  selectstart(view: EditorView, event: Event): void {
    if (view.dragging) event.preventDefault()
  },

  /** Refuses tabs and listed notes: the browser would insert their ids. */
  dragover(_view: EditorView, event: DragEvent): boolean {
    if (!isInternalDrag(event.dataTransfer)) return false
    event.preventDefault()
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'none'
    // The drop cursor has a listener of its own.
    event.stopImmediatePropagation()
    return true
  },

  /** Moves the text with the changes that others made to it during the drag, instead of deleting them. */
  drop(view: EditorView): void {
    const { dragging, state } = view
    const isNode = dragging && 'node' in dragging && dragging.node
    if (dragging && !isNode && !state.selection.empty) {
      view.dragging = { ...dragging, slice: state.selection.content() }
    }
  },

  /** Browsers don't report the end of a drag if the dragged text was deleted in the meantime. */
  mousedown(view: EditorView): void {
    view.dragging = null
  },
}
