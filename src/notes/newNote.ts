/** Where the caret is placed in a new note: in the title while it is a default one, else in the text. */
type WritingStart = 'title' | 'text'

/** The note that the user has created last, until they leave it. `startAt` is cleared once the caret is placed. */
let newNote: { id: string; startAt: WritingStart | undefined } | null = null

/** Call this after creating a note, before opening it. Without `startAt`, the focus stays where it is. */
export function registerNewNote(id: string, startAt?: WritingStart): void {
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
