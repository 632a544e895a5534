/*
 * Pages such as the chat take the place of the note that they are asked about. What was selected there goes along: nobody
 * can select it any more.
 */

let kept = { noteId: '', text: '' }

/** From an editor that closes. */
export function keepSelectedText(noteId: string, text: string): void {
  // Of two editors side by side, the one without a selection takes nothing from the other.
  if (text.trim() || noteId === kept.noteId) kept = { noteId, text: text.trim() }
}

export const selectedTextOf = (noteId: string | undefined) => (noteId === kept.noteId ? kept.text : '')
