import type { EditorView } from '@tiptap/pm/view'
import { isInternalDrag } from '@/lib/isInternalDrag'

/* To move dragged text, ProseMirror inserts a copy made when the drag began, and deletes the current selection. */

export const dragEvents = {
  /** Keeps the selection. Safari would start another one, since ProseMirror has handled the clicks before the drag. */
  selectstart(view: EditorView, event: Event): void {
    if (view.dragging) event.preventDefault()
  },

  dragenter: refuseDrag,
  dragover: refuseDrag,

  /** Moves the text with the changes that others made to it during the drag, instead of deleting them. */
  drop(view: EditorView, event: DragEvent): boolean {
    const { dragging, state } = view
    const isNode = dragging && 'node' in dragging && dragging.node
    if (dragging && !isNode && !state.selection.empty) {
      view.dragging = { ...dragging, slice: state.selection.content() }
    }
    // A quick drop has no `dragover`.
    return refuseDrag(view, event)
  },

  /** Browsers don't report the end of a drag if the dragged text was deleted in the meantime. */
  mousedown(view: EditorView): void {
    view.dragging = null
  },
}

/**
 * Refuses tabs and listed notes, whose text is only an id, and text that the browser hasn't received yet: an office
 * program would delete it after the drop, although nothing arrived here.
 */
function refuseDrag(_view: EditorView, event: DragEvent): boolean {
  const data = event.dataTransfer
  if (!data || (data.types.length > 0 && !isInternalDrag(data))) return false
  event.preventDefault()
  data.dropEffect = 'none'
  // The drop cursor has a listener of its own.
  event.stopImmediatePropagation()
  return true
}
