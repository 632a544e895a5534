import { announce, type SornaEvents } from '@/lib/events'

/** Where a captured task comes from. */
export type CaptureSource = Required<SornaEvents['sorna:open-task-capture']>

/** A longer selection is cut. */
export const maxCaptureLength = 8000

/** The quick-capture dialog opens with it, wherever somebody is. */
export function openTaskCapture(source: Partial<CaptureSource>): void {
  announce('sorna:open-task-capture', source)
}

/** From an editor: the selected text becomes a task that names its note. */
export function captureFromNote(note: { id: string; title: string }, selectedText: string): void {
  const text = selectedText.trim().slice(0, maxCaptureLength)
  openTaskCapture({
    text,
    sourceType: text ? 'selection' : 'note',
    sourceId: note.id,
    sourceTitle: note.title,
    noteId: note.id,
  })
}

/** Tells the inbox that something came or went. */
export function notifyTaskInboxChanged(detail: { taskId: string; count?: number }): void {
  announce('sorna:task-inbox-changed', detail)
}

/** For the editors' content elements: selected text knows where it stands. */
export function taskCaptureAttributes({ id, title }: { id: string; title: string }): Record<string, string> {
  return { 'data-note-id': id, 'data-task-capture-title': title }
}
