import { type CaptureSource, maxCaptureLength } from '@/shell/taskCapture'

export const emptySource: CaptureSource = {
  text: '',
  sourceType: 'global',
  sourceId: null,
  sourceTitle: null,
  noteId: null,
}

const containerSelector =
  '[data-task-capture-source], [data-note-id], [data-diary-id], .ProseMirror, .cm-content, [contenteditable="true"]'

export const maxTitleLength = 180

/** Markdown prefixes of list items, headings and quotes, which are removed from task titles. */
const linePrefixes = /^(?:(?:>|#{1,6}(?=\s)|[-*+](?=\s)|\d{1,9}[.)](?=\s+\[[ x]\]\s))\s*)*(?:\[[ x]\](?:\s+|$))?/i

/** The first line that isn't empty without its Markdown prefix. */
export function titleFrom(text: string): string {
  for (const line of text.split(/\r?\n/)) {
    const text = line.trim().replace(linePrefixes, '')
    if (text) return text.slice(0, maxTitleLength)
  }
  return ''
}

/** A source that refers to the current page, without selected text. */
export function globalSource(): CaptureSource {
  return { ...emptySource, sourceId: location.pathname || null, sourceTitle: document.title || null }
}

/** The current selection and its source; null if nothing is selected or the field may be private. */
export function readSelection(target: EventTarget | null): CaptureSource | null {
  const field = target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement ? target : null
  if (field instanceof HTMLInputElement && !['text', 'search', 'url', 'email'].includes(field.type)) return null
  const selection = getSelection()
  const element = field ?? elementOf(selection?.anchorNode) ?? (target instanceof Element ? target : null)
  if (element?.closest('[data-task-capture-dialog]')) return null
  const selected = field
    ? field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0)
    : (selection?.toString() ?? '')
  const text = selected.trim().slice(0, maxCaptureLength)
  return text ? sourceOf(element, text) : null
}

const elementOf = (node: Node | null | undefined) => (node instanceof Element ? node : (node?.parentElement ?? null))

function sourceOf(element: Element | null, text: string): CaptureSource {
  const container = element?.closest<HTMLElement>(containerSelector)
  const { noteId, diaryId, taskCaptureSource, taskCaptureTitle } = container?.dataset ?? {}
  const isEditor = container?.matches('.ProseMirror, .cm-content, [contenteditable="true"]')
  const path = location.pathname
  const type = noteId || isEditor ? 'note' : diaryId ? 'diary' : path.startsWith('/share/') ? 'share' : 'selection'
  return {
    text,
    sourceType: taskCaptureSource || type,
    sourceId: noteId || diaryId || path || null,
    sourceTitle: taskCaptureTitle || document.title || null,
    noteId: noteId || null,
  }
}
