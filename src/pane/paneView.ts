import type { NoteController } from './controller'
import type { NoteActions } from './noteActions'

/** What headers and menus are given: the note's controller, what can be done with the note, and the outline. */
export interface PaneView {
  controller: NoteController
  actions: NoteActions
  isOutlineShown: boolean
  toggleOutline(): void
}
