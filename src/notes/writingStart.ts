/** Where the caret goes in a note just made: to its title while that says nothing yet, else into the text. */
export type WritingStart = 'title' | 'text'

let made: { noteId: string; start: WritingStart } | null = null

/** For whoever makes a note, before opening it. */
export function setWritingStart(noteId: string, start: WritingStart): void {
  made = { noteId, start }
}

export function getWritingStart(noteId: string): WritingStart | undefined {
  return made?.noteId === noteId ? made.start : undefined
}

/** It counts for the first time the note is opened. */
export function clearWritingStart(noteId: string): void {
  if (made?.noteId === noteId) made = null
}
