/*
 * Keeps the command and its dialog apart: the command only stores a note id in a shared observable
 * value, and the host component shows the dialog while an id is set. The host therefore has to be
 * rendered for the command to have a visible effect.
 */
import { SmilePlus } from 'lucide-react'
import { t } from '@/i18n'
import { createObservableValue, useObservableValue } from '@/lib/observableValue'
import { lazyDialog } from '@/ui/lazyComponent'
import type { NoteCommand } from '../commands/command'

const NoteIconDialog = lazyDialog(async () => (await import('./NoteIconDialog')).NoteIconDialog)
const dialogNoteId = createObservableValue<string | null>(null)

/** Icons belong to the user, so reading rights are enough to set one. */
export const setIcon: NoteCommand = {
  id: 'set_icon',
  label: () => t('notes.setIcon'),
  icon: () => <SmilePlus />,
  isOffered: ([note, ...more]) =>
    note !== undefined && more.length === 0 && !note.isTrashed && (note.isLocked ? 'disabled' : true),
  run: (_, [note]) => dialogNoteId.set(note?.id ?? null),
}

export function NoteIconDialogHost() {
  const noteId = useObservableValue(dialogNoteId)
  // The key remounts the dialog for another note, so state from the previous one can't carry over.
  return noteId && <NoteIconDialog key={noteId} noteId={noteId} onClose={() => dialogNoteId.set(null)} />
}
