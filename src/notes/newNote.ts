import { isTouchDevice } from '@/platform/isTouchDevice'
import { type HiddenTextField, openHiddenTextField } from '@/ui/hiddenTextField'

/** Where the caret is placed in a new note: in the title while it is a default one, else in the text. */
type WritingStart = 'title' | 'text'

/** The note that the user has created last, until they leave it. `startAt` is cleared once the caret is placed. */
let newNote: { id: string; startAt: WritingStart | undefined } | null = null
let earlyField: HiddenTextField | undefined
let earlyFieldTimer: ReturnType<typeof setTimeout> | undefined

/**
 * Call this when the user asks for a new note. It usually opens at once, but right after the start, its editor or the
 * folders may still be loading. Until then, an invisible field receives what the user types.
 */
export function catchEarlyTyping(): void {
  takeEarlyTyping()
  // On touch screens, the focus would open the on-screen keyboard.
  if (isTouchDevice()) return
  // Not before the next task: if the note is open by then, moving the focus twice would disturb input methods.
  earlyFieldTimer = setTimeout(() => {
    earlyField = openHiddenTextField()
  })
}

export const isCatchingEarlyTyping = () => earlyField !== undefined

/** false while the user writes a word with an input method in the invisible field. */
export const canTakeEarlyTyping = () => earlyField?.canLoseFocus() ?? true

/** Call this when the editor is ready, or if there will be no note. */
export function takeEarlyTyping(): string {
  clearTimeout(earlyFieldTimer)
  const typed = earlyField?.element.value ?? ''
  earlyField?.element.remove()
  earlyField = undefined
  return typed
}

/** Call this after creating a note, before opening it. */
export function registerNewNote(id: string, startAt: WritingStart): void {
  newNote = { id, startAt }
}

/** Whether the user has just created the note, and therefore wants to write rather than read. */
export const isNewNote = (id: string) => newNote?.id === id

export const getInitialCaretTarget = (id: string) => (newNote?.id === id ? newNote.startAt : undefined)

export function markNewNoteOpened(id: string): void {
  if (newNote?.id === id) newNote.startAt = undefined
}

export function forgetNewNote(id: string): void {
  if (newNote?.id === id) newNote = null
}
