import { announce } from '@/lib/events'

/*
 * Events between the two editor panes. If both show the same note, the side pane mirrors the main editor: it requests
 * the current text and gets each change before the store does.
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

export function readEditorSplitMirrorUpdate(event: Event): { noteId: string; update: MirrorUpdate } | null {
  const detail: unknown = event instanceof CustomEvent ? event.detail : null
  const noteId = readNoteId(detail)
  const update = (detail as { update?: MirrorUpdate } | null)?.update
  return noteId && typeof update?.title === 'string' ? { noteId, update } : null
}

function readNoteId(detail: unknown): string | null {
  const noteId = (detail as { noteId?: unknown } | null)?.noteId
  return typeof noteId === 'string' && noteId !== '' ? noteId : null
}
