import type { ContextMenuItem } from '@/ui/ContextMenu'
import { setIcon } from '../icons/setIcon'
import type { CommandNote, NoteCommand } from './command'
import type { NoteContext } from './context'
import { convertFormat } from './convertFormat'
import { exportCommands } from './exports'
import { favorite, lock, pin } from './flags'

export type { CommandNote, NoteCommand } from './command'
export { type NoteContext, useNoteContext } from './context'

/** All note commands by id. Menus list the ids that they offer. */
const commands = new Map<string, NoteCommand>(
  [setIcon, pin, favorite, lock, convertFormat, ...exportCommands].map((command) => [command.id, command]),
)

export function getNoteCommandItems(ids: readonly string[], notes: readonly CommandNote[]): ContextMenuItem[] {
  return ids.flatMap((id) => {
    const command = commands.get(id)
    const offer = command?.isOffered(notes)
    if (!command || !offer) return []
    return { id, label: command.label(notes), icon: command.icon(notes), disabled: offer === 'disabled' }
  })
}

/** Runs a command. Returns `false` when the id is none of these commands, so that the menu handles it itself. */
export function runNoteCommand(id: string, context: NoteContext, notes: readonly CommandNote[]): boolean {
  const command = commands.get(id)
  if (!command) return false
  void command.run(context, notes)
  return true
}
