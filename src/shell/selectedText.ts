/* Remembers the selected text of a closed editor for pages that replace the note, such as the chat. */

let lastSelection = { noteId: '', text: '' }

/** Called when an editor closes. */
export function rememberSelectedText(noteId: string, text: string): void {
  // An editor without a selection doesn't overwrite that of another note.
  if (text.trim() || noteId === lastSelection.noteId) lastSelection = { noteId, text: text.trim() }
}

export const getSelectedText = (noteId: string | undefined) =>
  noteId === lastSelection.noteId ? lastSelection.text : ''
