import { announce } from '@/lib/events'

/** Sent before the split closes: the pane that shows the note hands over its latest text. */
export const PREPARE_EDITOR_SPLIT_CLOSE_EVENT = 'sorna:prepare-editor-split-close'

export function dispatchPrepareEditorSplitClose(noteId: string | undefined): void {
  announce(PREPARE_EDITOR_SPLIT_CLOSE_EVENT, { noteId })
}

/** The note that an event about the split names, or null. */
export function readEditorSplitNoteId(event: Event): string | null {
  const noteId: unknown = event instanceof CustomEvent ? event.detail?.noteId : null
  return typeof noteId === 'string' && noteId !== '' ? noteId : null
}
