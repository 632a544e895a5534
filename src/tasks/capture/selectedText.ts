import { getShortcutKey } from '@/lib/shortcutKey'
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
export function readSelection(): CaptureSource | null {
  const field = document.activeElement
  const isField = isTextField(field)
  if (field instanceof HTMLInputElement && !isPublic(field)) return null
  const selection = getSelection()
  const element = isField ? field : elementOf(selection?.anchorNode)
  if (element?.closest('[data-task-capture-dialog]')) return null
  const selected = isField
    ? field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0)
    : (selection?.toString() ?? '')
  const text = selected.trim().slice(0, maxCaptureLength)
  return text ? sourceOf(element, text) : null
}

/**
 * Returns the user's selection after each event of `selectionEvents`. Many fields open with their text selected by a
 * script: there, only text selected with the mouse or the keyboard counts.
 */
export function createSelectionReader(): (event: Event) => CaptureSource | null {
  let isSelectedByUser = false
  let pressed = { x: 0, y: 0 }
  return (event) => {
    if (event.type === 'focusin') isSelectedByUser = false
    else if (event instanceof KeyboardEvent) isSelectedByUser ||= isSelectingKey(event)
    else if (event instanceof MouseEvent) {
      const { x, y, detail, shiftKey } = event
      if (event.type === 'mousedown') pressed = { x, y }
      isSelectedByUser ||= detail > 1 || shiftKey || Math.hypot(x - pressed.x, y - pressed.y) > minDragDistance
    }
    return isSelectedByUser || !isTextField(document.activeElement) ? readSelection() : null
  }
}

export const selectionEvents = ['selectionchange', 'select', 'focusin', 'mousedown', 'mouseup', 'keydown', 'keyup']

/** In px. A shorter movement is a click. */
const minDragDistance = 3

function isSelectingKey(event: KeyboardEvent): boolean {
  if (event.shiftKey) return /^(?:Arrow|Page|Home|End)/.test(event.key)
  return (event.ctrlKey || event.metaKey) && getShortcutKey(event) === 'a'
}

const isTextField = (element: Element | null) =>
  element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement

/** Passwords and codes may be shown as text. */
const isPublic = ({ type, autocomplete }: HTMLInputElement) =>
  ['text', 'search', 'url', 'email'].includes(type) && !/password|one-time-code/.test(autocomplete)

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
