import type { ReactNode } from 'react'
import type { Note, NoteListItem } from '@/api/records'
import type { NoteContext } from './context'

/** A note as a row of a list has it, or the whole record. */
export type CommandNote = Note | NoteListItem

/** Something one does with notes. Each stands in a file of its own; menus, buttons and keys name it by its id. */
export interface NoteCommand {
  id: string
  /** Both may follow the notes: "Pin", then "Unpin". */
  label(notes: readonly CommandNote[]): string
  icon(notes: readonly CommandNote[]): ReactNode
  /** "disabled": it stays in sight, and can't be chosen now. */
  isOffered(notes: readonly CommandNote[]): boolean | 'disabled'
  run(context: NoteContext, notes: readonly CommandNote[]): Promise<void> | void
}
