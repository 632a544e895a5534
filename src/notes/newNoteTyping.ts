import { isTouchDevice } from '@/platform/isTouchDevice'

/** Where the caret goes in a note just made: to its title while that says nothing yet, else into the text. */
type WritingStart = 'title' | 'text'

/** What is typed for a new note while it is on its way: a field has it, which is told from others by nothing else. */
export type CapturedTyping = Pick<HTMLTextAreaElement, 'value'>

const openDialog = '[aria-modal="true"]:not([data-state="closed"])'
const texts = 'input, textarea, [contenteditable="true"]'
/** Notes on whose first words nobody has put the caret yet. */
const made = new Map<string, { start: WritingStart; typing: CapturedTyping }>()
/** Those that their writer hasn't left since. */
const unleft = new Set<string>()
let opened: string | null = null
/** What a note would have begun with that could not be made: the next try has it. */
let left = ''
let hearing: HTMLTextAreaElement | null = null
let listening = new AbortController()
/** The last key or press was no typing: what gets the keyboard now gets it from the writer. */
let isLeaving = false

/** For whoever makes a note, before opening it. */
export function setWritingStart(noteId: string, start: WritingStart, typing: CapturedTyping): void {
  made.set(noteId, { start, typing })
  unleft.add(noteId)
}

/** Whatever is true of notes that are opened to be read isn't of this one: its writer is in it to begin. */
export const isNewNote = (noteId: string) => unleft.has(noteId)

export function forgetNewNote(noteId: string): void {
  unleft.delete(noteId)
}

export const getWritingStart = (noteId: string) => made.get(noteId)?.start

/** It counts for the first time the note is opened. */
export function clearWritingStart(noteId: string): void {
  if (made.has(noteId)) opened = noteId
}

/**
 * For whoever begins to make a note: its writer goes on typing while the note is on its way. A field out of sight has the
 * keyboard meanwhile, so that input methods work, too. Closing menus and dialogs want to give it back to what had it
 * before; only the writer can take it away.
 */
export function captureTyping(): CapturedTyping {
  stopHearing()
  const field = document.createElement('textarea')
  field.value = left
  left = ''
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
  // Under a finger, its keyboard would come up for nothing.
  if (isTouchDevice()) return field
  field.className = 'pointer-events-none fixed top-0 left-0 size-px opacity-0'
  // A name is often confirmed twice.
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

/** What was typed for the note that has just opened, for the caret's place. */
export function takeCapturedTyping(): string {
  const typing = opened === null ? undefined : made.get(opened)?.typing
  if (opened !== null) made.delete(opened)
  opened = null
  if (typing === hearing) stopHearing()
  return typing?.value ?? ''
}

/** The note could not be made. */
export function keepTypingForRetry(typing: CapturedTyping): void {
  left = typing.value
  if (typing === hearing) stopHearing()
}

/** false: by now its writer writes elsewhere, or has opened another note, and isn't to be taken away from there. */
export const isWriterWaiting = (typing: CapturedTyping, hasOpenedOther = false) =>
  typing === hearing || !(hasOpenedOther || document.activeElement?.matches(texts))

function stopHearing(): void {
  const field = hearing
  listening.abort()
  hearing = null
  // A word that is being composed ends there, and whoever follows input methods hears of that: it is no part of the next field.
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
