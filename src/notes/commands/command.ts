import type { ReactNode } from 'react'
import type { Note, NoteListItem } from '@/api/records'
import type { NoteContext } from './context'

export type CommandNote = Note | NoteListItem

/** An action on notes. Menus, buttons and shortcuts refer to it by its id. */
export interface NoteCommand {
  id: string
  /** Label and icon may depend on the notes, for example "Pin" or "Unpin". */
  label(notes: readonly CommandNote[]): string
  icon(notes: readonly CommandNote[]): ReactNode
  /** `'disabled'` shows the command, but it can't be chosen. */
  isOffered(notes: readonly CommandNote[]): boolean | 'disabled'
  run(context: NoteContext, notes: readonly CommandNote[]): Promise<void> | void
}
