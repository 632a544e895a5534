import type { NoteController } from './controller'
import type { NoteActions } from './noteActions'
import type { NotePresence } from './presence/useNotePresence'

/** What headers and menus are given: the note's controller, what can be done with the note, and the outline. */
export interface PaneView {
  controller: NoteController
  actions: NoteActions
  presence: NotePresence
  /** The note takes words, which wait here, but nothing else can be done with it. */
  areNotesOff: boolean
  isOutlineShown: boolean
  toggleOutline(): void
}
