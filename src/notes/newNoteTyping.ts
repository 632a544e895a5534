import { whenIdle } from '@/lib/whenIdle'
import { isTouchDevice } from '@/platform/isTouchDevice'
import { type HiddenTextField, openHiddenTextField } from '@/ui/hiddenTextField'

/** Where the caret is placed in a new note: in the title while it is a default one, else in the text. */
type WritingStart = 'title' | 'text'

/**
 * The text area that receives what the user types while a note is being created. Its value can still change, and
 * contains pastes as in `hiddenTextField.ts`.
 */
export type CapturedTyping = Pick<HTMLTextAreaElement, 'value'>

/** Milliseconds, on busy pages and in browsers that don't report idle time. */
const [maxIdleDelay, checkDelay] = [500, 20]
const openDialog = '[aria-modal="true"]:not([data-state="closed"])'
const textFields = 'input, textarea, [contenteditable="true"]'
/** New notes by id, until their editor has taken the captured text. */
const unopenedNotes = new Map<string, { start: WritingStart; typing: CapturedTyping }>()
/** New notes that the user hasn't left since creating them. */
const newNoteIds = new Set<string>()
/** The new note that has just opened, until its editor takes the captured text. */
let openedNoteId: string | null = null
/** Text typed for a note that couldn't be created. The next attempt starts with it. */
let textForRetry = ''
let captureField: HiddenTextField | null = null
let captureListeners = new AbortController()
/** true after a click, Tab or a keyboard shortcut: a change of focus is then the user's intention. */
let mayMoveFocus = false

/** Call this after creating a note, before opening it. */
export function registerNewNote(noteId: string, start: WritingStart, typing: CapturedTyping): void {
  unopenedNotes.set(noteId, { start, typing })
  newNoteIds.add(noteId)
}

/** Whether the user has just created the note, and therefore wants to write rather than read. */
export const isNewNote = (noteId: string) => newNoteIds.has(noteId)

export function forgetNewNote(noteId: string): void {
  newNoteIds.delete(noteId)
}

export const getInitialCaretTarget = (noteId: string) => unopenedNotes.get(noteId)?.start

/** Call this when the note opens for the first time. */
export function markNewNoteOpened(noteId: string): void {
  if (unopenedNotes.has(noteId)) openedNoteId = noteId
}

/**
 * Captures what the user types while a note is being created. An invisible field has the focus, so that input methods
 * work too. When closing menus and dialogs restore the focus, the field takes it back; only the user can move it.
 */
export function captureTyping(): CapturedTyping {
  stopCapture()
  const typedBefore = textForRetry
  textForRetry = ''
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
  // On touch screens, the focus would open the on-screen keyboard.
  if (isTouchDevice()) return { value: typedBefore }
  captureField = openHiddenTextField(typedBefore)
  const field = captureField.element
  // Users often press Enter twice after typing a name.
  field.addEventListener('beforeinput', (event) => {
    if (event.inputType === 'insertLineBreak' && !field.value) event.preventDefault()
  })
  mayMoveFocus = false
  captureListeners = new AbortController()
  const options = { capture: true, signal: captureListeners.signal }
  window.addEventListener('pointerdown', allowFocusMove, options)
  window.addEventListener('keydown', handleKeyDown, options)
  window.addEventListener('focusin', () => setTimeout(restoreFocus), options)
  return field
}

/**
 * Calls `takeOver` as soon as the focus can move to the editor. Not before the editor is drawn: while the page is busy,
 * input methods lose the letters typed around a change of focus. But always before a click, which then places the caret
 * itself. Returns a function that cancels this.
 */
export function whenCaptureCanEnd(takeOver: () => void): () => void {
  const abortController = new AbortController()
  let cancelCheck = () => {}
  const cancel = () => {
    abortController.abort()
    cancelCheck()
  }
  const end = () => {
    cancel()
    takeOver()
  }
  const check = () => {
    if (captureField?.canLoseFocus() ?? true) end()
    else checkSoon()
  }
  const checkSoon = () => {
    cancelCheck = whenIdle(check, maxIdleDelay, checkDelay)
  }
  if (!captureField) takeOver()
  else {
    checkSoon()
    window.addEventListener('pointerdown', end, { capture: true, signal: abortController.signal })
  }
  return cancel
}

/** Returns and clears the text typed for the note that has just opened. */
export function takeCapturedTyping(): string {
  const typing = openedNoteId === null ? undefined : unopenedNotes.get(openedNoteId)?.typing
  if (openedNoteId !== null) unopenedNotes.delete(openedNoteId)
  openedNoteId = null
  if (typing === captureField?.element) stopCapture()
  return typing?.value ?? ''
}

/** Call this when the note couldn't be created. */
export function keepTypingForRetry(typing: CapturedTyping): void {
  textForRetry = typing.value
  if (typing === captureField?.element) stopCapture()
}

/** Whether the user still waits for the note. If they write elsewhere or have opened another note, it doesn't open. */
export const shouldOpenNewNote = (typing: CapturedTyping, hasOpenedOther = false) =>
  typing === captureField?.element || !(hasOpenedOther || document.activeElement?.matches(textFields))

function stopCapture(): void {
  const field = captureField
  captureListeners.abort()
  captureField = null
  // Ends an unfinished composition here, so that it doesn't continue in the next field.
  if (field?.isComposing()) field.element.blur()
  setTimeout(() => field?.element.remove())
}

function allowFocusMove(): void {
  mayMoveFocus = true
}

function handleKeyDown({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): void {
  restoreFocus()
  mayMoveFocus = key === 'Tab' || ctrlKey || metaKey || altKey
}

function restoreFocus(): void {
  const { activeElement } = document
  if (!captureField || activeElement === captureField.element) return
  const isFocusTaken = activeElement !== document.body && (mayMoveFocus || activeElement?.closest(openDialog))
  if (isFocusTaken) stopCapture()
  else captureField.element.focus({ preventScroll: true })
}
