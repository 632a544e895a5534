/*
 * Makes the commands that switch a flag of notes on or off. One factory builds them from an id,
 * the name of the flag and a label with icon for each state. Label, icon and the value to write
 * all derive from the first note, so a menu entry names what happens to the whole selection.
 */
import { Lock, LockOpen, type LucideIcon, Pin, PinOff, Star, StarOff } from 'lucide-react'
import { type Flag, isWritableNote } from '@/api/records'
import { type TextKey, t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { toast } from '@/shell/feedback'
import { isInCurrentSpace } from '../notebookPaths'
import { changeNotes } from './changeNotes'
import type { CommandNote, NoteCommand } from './command'
import type { NoteFlag } from './updateNoteOnPage'

/**
 * Describes the action that is possible in a state, not the state itself: the one for "off" says
 * "pin".
 */
type State = readonly [labelKey: TextKey, icon: LucideIcon]

export const pin = createFlagCommand('toggle_pin', 'isPinned', ['noteList.pin', Pin], ['noteList.unpin', PinOff])
export const favorite = createFlagCommand(
  'toggle_favorite',
  'isFavorite',
  ['noteList.favorite', Star],
  ['noteList.unfavorite', StarOff],
)
export const lock = createFlagCommand('toggle_lock', 'isLocked', ['noteList.lock', Lock], ['noteList.unlock', LockOpen])

/** With several notes, the first one decides. Notes shared by others carry their owner's flags, which stay. */
function createFlagCommand(id: string, flag: NoteFlag, off: State, on: State): NoteCommand {
  const isOn = ([note]: readonly CommandNote[]) => !!note?.[flag]
  const stateOf = (notes: readonly CommandNote[]) => (isOn(notes) ? on : off)
  return {
    id,
    label: (notes) => t(stateOf(notes)[0]),
    icon(notes) {
      const Icon = stateOf(notes)[1]
      return <Icon />
    },
    // `false` hides the entry, and `'disabled'` shows it greyed out, as when one of several notes
    // in this space isn't writable.
    isOffered: (notes) =>
      notes.length > 0 &&
      notes.every((note) => note.isTrashed !== 1 && isInCurrentSpace(note)) &&
      (notes.every(isWritableNote) || 'disabled'),
    async run(context, notes) {
      // If the notes have the flags 1, 0 and 0, all of them get 0.
      const value: Flag = isOn(notes) ? 0 : 1
      const { errors } = await changeNotes(
        context,
        notes.map(({ id }) => id),
        { [flag]: value },
      )
      if (errors.length === 0) return
      console.error(`[notes] ${flag} not changed:`, errors)
      // Several notes can fail, but one message is enough. An error without a text falls back to
      // the general one.
      toast.error(messageOf(errors[0], '') || t('notes.actionFailed'))
    },
  }
}
