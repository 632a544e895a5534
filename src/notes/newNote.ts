import { announce } from '@/lib/events'
import { isTouchDevice } from '@/platform/isTouchDevice'
import { type HiddenTextField, openHiddenTextField } from '@/ui/hiddenTextField'

/** Where the caret is placed in a new note: in the title while it is a default one, else in the text. */
type WritingStart = 'title' | 'text'

/** The note that the user has created last, until they leave it. `startAt` is cleared once the caret is placed. */
let newNote: { id: string; startAt: WritingStart | undefined } | null = null
let earlyField: (HiddenTextField & { noteId?: string }) | undefined

let isEditorLoaded: (contentFormat?: string) => boolean = () => false

/** The pane loads the editors, and knows whether a new note can be written in at once. */
export function provideEditorCheck(check: typeof isEditorLoaded): void {
  isEditorLoaded = check
}

export const canWriteAtOnce = (contentFormat?: string) => isEditorLoaded(contentFormat)

/**
 * Call this when the user asks for a new note that can't open at once: right after the start, its editor or the folders
 * may still be loading. Until then, an invisible field receives what the user types.
 */
export function catchEarlyTyping(): void {
  closeEarlyField()
  // On touch screens, the focus would open the on-screen keyboard.
  if (isTouchDevice()) return
  earlyField = openHiddenTextField()
}

/** What was typed for a note that is still loading. */
export const readEarlyTyping = (noteId: string) => (earlyField?.noteId === noteId ? earlyField.element.value : '')

export const hasEarlyTyping = () => !!earlyField?.element.value || !canTakeEarlyTyping()

/** Saves what was typed for another note, which is still loading. */
function closeEarlyField(): void {
  if (earlyField?.noteId) announce('sorna:before-note-switch')
  takeEarlyTyping()
}

/** false while the user writes a word with an input method in the invisible field. */
export const canTakeEarlyTyping = () => earlyField?.canLoseFocus() ?? true

/** Call this when the editor is ready, or if there will be no note. */
export function takeEarlyTyping(): string {
  const typed = earlyField?.element.value ?? ''
  earlyField?.element.remove()
  earlyField = undefined
  return typed
}

/** Call this after creating a note, before opening it. */
export function registerNewNote(id: string, startAt: WritingStart): void {
  if (earlyField?.noteId) closeEarlyField()
  else if (earlyField) earlyField.noteId = id
  newNote = { id, startAt }
}

/** Whether the user has just created the note, and therefore wants to write rather than read. */
export const isNewNote = (id: string) => newNote?.id === id

export const getInitialCaretTarget = (id: string) => (newNote?.id === id ? newNote.startAt : undefined)

export function markNewNoteOpened(id: string): void {
  if (newNote?.id === id) newNote.startAt = undefined
}

export function forgetNewNote(id: string): void {
  if (earlyField?.noteId === id) takeEarlyTyping()
  if (newNote?.id === id) newNote = null
}
