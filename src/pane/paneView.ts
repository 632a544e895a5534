import type { NoteController } from './controller'
import type { NoteActions } from './noteActions'
import type { NotePresence } from './presence/useNotePresence'

/** Props shared by headers and menus: the note's controller, its actions and the outline. */
export interface PaneView {
  controller: NoteController
  actions: NoteActions
  presence: NotePresence
  /** Notes are disabled on the server. Text can still be typed and is stored here; all other actions are disabled. */
  areNotesOff: boolean
  isOutlineShown: boolean
  toggleOutline(): void
}
