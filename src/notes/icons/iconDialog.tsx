import { SmilePlus } from 'lucide-react'
import { useSyncExternalStore } from 'react'
import { t } from '@/i18n'
import { dialogOnFirstUse } from '@/ui/onFirstUse'
import type { NoteCommand } from '../commands/command'

const NoteIconDialog = dialogOnFirstUse(async () => (await import('./NoteIconDialog')).NoteIconDialog)

let askedFor: string | null = null
const listeners = new Set<() => void>()

function ask(noteId: string | null): void {
  askedFor = noteId
  for (const listener of listeners) listener()
}

/** The sign is the user's own, so whoever may read a note may give it one. */
export const setIcon: NoteCommand = {
  id: 'set_icon',
  label: () => t('notes.setIcon'),
  icon: () => <SmilePlus />,
  isOffered: ([note, ...more]) =>
    note !== undefined && more.length === 0 && note.isTrashed !== 1 && (note.isLocked === 1 ? 'disabled' : true),
  run: (_, [note]) => ask(note?.id ?? null),
}

/** Where the dialog of `setIcon` opens. */
export function NoteIconPlace() {
  const noteId = useSyncExternalStore(
    (listener) => {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    () => askedFor,
  )
  return noteId && <NoteIconDialog key={noteId} noteId={noteId} onClose={() => ask(null)} />
}
