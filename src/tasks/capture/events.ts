/** Where a captured task comes from. */
export interface CaptureSource {
  text: string
  /** "note", "diary", "selection", "share", "global", "manual", or what an element of the page declares. */
  sourceType: string
  sourceId: string | null
  sourceTitle: string | null
  noteId: string | null
}

/** The quick-capture dialog opens with it, wherever somebody is. */
export function openTaskCapture(source: Partial<CaptureSource>): void {
  window.dispatchEvent(new CustomEvent('sorna:open-task-capture', { detail: source }))
}

/** Tells the inbox that something came or went. */
export function notifyTaskInboxChanged(detail: { taskId: string; count: number }): void {
  window.dispatchEvent(new CustomEvent('sorna:task-inbox-changed', { detail }))
}
