import { announce } from '@/lib/events'

/*
 * What the two panes tell one another. The pane beside the main editor mirrors the open note when both show the same one:
 * it asks for the current text, and hears of each change before the store does.
 */

export interface MirrorUpdate {
  title: string
  content?: string
  contentText?: string
  _noteId: string
}

export function dispatchPrepareEditorSplitClose(noteId: string | undefined): void {
  announce('sorna:prepare-editor-split-close', { noteId })
}

export function requestEditorSplitMirror(noteId: string): void {
  announce('sorna:request-editor-split-mirror', { noteId })
}

export function dispatchEditorSplitMirrorUpdate(noteId: string, update: MirrorUpdate): void {
  announce('sorna:update-editor-split-mirror', { noteId, update })
}

/** The change that an event brings to a mirror, or null. */
export function readEditorSplitMirrorUpdate(event: Event): { noteId: string; update: MirrorUpdate } | null {
  const detail: unknown = event instanceof CustomEvent ? event.detail : null
  const noteId = noteIdOf(detail)
  const update = (detail as { update?: MirrorUpdate } | null)?.update
  return noteId && typeof update?.title === 'string' ? { noteId, update } : null
}

function noteIdOf(detail: unknown): string | null {
  const noteId = (detail as { noteId?: unknown } | null)?.noteId
  return typeof noteId === 'string' && noteId !== '' ? noteId : null
}
