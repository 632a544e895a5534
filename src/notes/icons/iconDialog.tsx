import { SmilePlus } from 'lucide-react'
import { t } from '@/i18n'
import { createValue, useValue } from '@/lib/value'
import { dialogOnFirstUse } from '@/ui/onFirstUse'
import type { NoteCommand } from '../commands/command'

const NoteIconDialog = dialogOnFirstUse(async () => (await import('./NoteIconDialog')).NoteIconDialog)
const askedFor = createValue<string | null>(null)

/** The sign is the user's own, so whoever may read a note may give it one. */
export const setIcon: NoteCommand = {
  id: 'set_icon',
  label: () => t('notes.setIcon'),
  icon: () => <SmilePlus />,
  isOffered: ([note, ...more]) =>
    note !== undefined && more.length === 0 && !note.isTrashed && (note.isLocked ? 'disabled' : true),
  run: (_, [note]) => askedFor.set(note?.id ?? null),
}

/** Where the dialog of `setIcon` opens. */
export function NoteIconPlace() {
  const noteId = useValue(askedFor)
  return noteId && <NoteIconDialog key={noteId} noteId={noteId} onClose={() => askedFor.set(null)} />
}
