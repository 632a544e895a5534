import type { NoteController } from './controller'
import type { NoteActions } from './noteActions'
import type { NotePresence } from './presence/useNotePresence'

/** Props shared by headers and menus: the note's controller, its actions and the outline. */
export interface PaneView {
  controller: NoteController
  actions: NoteActions
  presence: NotePresence
  /** Notes are disabled in this workspace. Typed text is stored on this device; all other actions are disabled. */
  areNotesOff: boolean
  isOutlineShown: boolean
  toggleOutline(): void
}
