import { announce, type SornaEvents } from '@/lib/events'

export type CaptureSource = Required<SornaEvents['sorna:open-task-capture']>

/** Longer selections are truncated. */
export const maxCaptureLength = 8000

/** Opens the quick-capture dialog on any screen. */
export function openTaskCapture(source: Partial<CaptureSource>): void {
  announce('sorna:open-task-capture', source)
}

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

export function notifyTaskInboxChanged(detail: { taskId: string; count?: number }): void {
  announce('sorna:task-inbox-changed', detail)
}

/** Attributes for the editors' content elements, by which the capture finds the note of a selection. */
export function taskCaptureAttributes({ id, title }: { id: string; title: string }): Record<string, string> {
  return { 'data-note-id': id, 'data-task-capture-title': title }
}
