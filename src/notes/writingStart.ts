import { isComposing } from '@/lib/isComposing'
import { isTouchDevice } from '@/platform/isTouchDevice'

/** Where the caret goes in a note just made: to its title while that says nothing yet, else into the text. */
type WritingStart = 'title' | 'text'

const endings = ['focusin', 'pointerdown'] as const
let made: { noteId: string; start: WritingStart } | null = null
let typed = ''

/** For whoever makes a note, before opening it. */
export function setWritingStart(noteId: string, start: WritingStart): void {
  made = { noteId, start }
}

export const getWritingStart = (noteId: string) => (made?.noteId === noteId ? made.start : undefined)

/** It counts for the first time the note is opened. */
export function clearWritingStart(noteId: string): void {
  if (made?.noteId === noteId) made = null
}

/**
 * For whoever begins to make a note: its writer goes on typing while the note is on its way. Nothing on the page has the
 * keyboard then, so the words are kept here, until something else takes it.
 */
export function hearTyping(): void {
  typed = ''
  if (isTouchDevice()) return
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
  window.addEventListener('keydown', hear, true)
  for (const ending of endings) window.addEventListener(ending, stopHearing, true)
}

/** What was typed since, for the caret's place. */
export function takeTyping(): string {
  const text = typed
  typed = ''
  stopHearing()
  return text
}

function stopHearing(): void {
  window.removeEventListener('keydown', hear, true)
  for (const ending of endings) window.removeEventListener(ending, stopHearing, true)
}

function hear(event: KeyboardEvent): void {
  const { key } = event
  if (event.ctrlKey || event.metaKey || event.altKey || isComposing(event)) return
  if (key === 'Backspace') typed = typed.slice(0, -1)
  // A name is often confirmed twice.
  else if (key === 'Enter') typed &&= `${typed}\n`
  else if (key.length === 1) typed += key
  else return
  event.preventDefault()
  event.stopPropagation()
}
