import { isTouchDevice } from '@/platform/isTouchDevice'

/** Where the caret is placed in a new note: in the title while it is a default one, else in the text. */
type WritingStart = 'title' | 'text'

/** Text typed for a new note while it is being created. It is the field that receives the text. */
export type CapturedTyping = Pick<HTMLTextAreaElement, 'value'>

const openDialog = '[aria-modal="true"]:not([data-state="closed"])'
const texts = 'input, textarea, [contenteditable="true"]'
/** New notes in which the caret hasn't been placed yet. */
const made = new Map<string, { start: WritingStart; typing: CapturedTyping }>()
/** New notes that the user hasn't left since creating them. */
const unleft = new Set<string>()
let opened: string | null = null
/** Text typed for a note that couldn't be created. The next attempt starts with it. */
let left = ''
let hearing: HTMLTextAreaElement | null = null
let listening = new AbortController()
/** The last key or click wasn't typing, so the user moves the focus on purpose. */
let isLeaving = false

/** Call this after creating a note, before opening it. */
export function setWritingStart(noteId: string, start: WritingStart, typing: CapturedTyping): void {
  made.set(noteId, { start, typing })
  unleft.add(noteId)
}

/** Whether the user has just created the note, and therefore wants to write rather than read. */
export const isNewNote = (noteId: string) => unleft.has(noteId)

export function forgetNewNote(noteId: string): void {
  unleft.delete(noteId)
}

export const getWritingStart = (noteId: string) => made.get(noteId)?.start

/** Call this when the note opens for the first time. */
export function clearWritingStart(noteId: string): void {
  if (made.has(noteId)) opened = noteId
}

/**
 * Captures what the user types while a note is being created. An invisible field has the focus, so that input methods work
 * too. When closing menus and dialogs restore the focus, the field takes it back; only the user can move it.
 */
export function captureTyping(): CapturedTyping {
  stopHearing()
  const field = document.createElement('textarea')
  field.value = left
  left = ''
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
  // On touch screens, the focus would open the on-screen keyboard.
  if (isTouchDevice()) return field
  field.className = 'pointer-events-none fixed top-0 left-0 size-px opacity-0'
  // Users often press Enter twice after typing a name.
  field.addEventListener('beforeinput', (event) => {
    if (event.inputType === 'insertLineBreak' && !field.value) event.preventDefault()
  })
  document.body.append(field)
  field.focus({ preventScroll: true })
  hearing = field
  isLeaving = false
  listening = new AbortController()
  const options = { capture: true, signal: listening.signal }
  window.addEventListener('pointerdown', leave, options)
  window.addEventListener('keydown', follow, options)
  window.addEventListener('focusin', () => setTimeout(holdKeyboard), options)
  return field
}

/** Returns and clears the text typed for the note that has just opened. */
export function takeCapturedTyping(): string {
  const typing = opened === null ? undefined : made.get(opened)?.typing
  if (opened !== null) made.delete(opened)
  opened = null
  if (typing === hearing) stopHearing()
  return typing?.value ?? ''
}

/** Call this when the note couldn't be created. */
export function keepTypingForRetry(typing: CapturedTyping): void {
  left = typing.value
  if (typing === hearing) stopHearing()
}

/** Whether the user still waits for the note. If they write elsewhere or have opened another note, it doesn't open. */
export const isWriterWaiting = (typing: CapturedTyping, hasOpenedOther = false) =>
  typing === hearing || !(hasOpenedOther || document.activeElement?.matches(texts))

function stopHearing(): void {
  const field = hearing
  listening.abort()
  hearing = null
  // Ends an unfinished composition here, so that it doesn't continue in the next field.
  field?.blur()
  setTimeout(() => field?.remove())
}

function leave(): void {
  isLeaving = true
}

function follow({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): void {
  holdKeyboard()
  isLeaving = key === 'Tab' || ctrlKey || metaKey || altKey
}

function holdKeyboard(): void {
  const { activeElement } = document
  if (!hearing || activeElement === hearing) return
  const isTaken = activeElement !== document.body && (isLeaving || activeElement?.closest(openDialog))
  if (isTaken) stopHearing()
  else hearing.focus({ preventScroll: true })
}
