import { api } from '@/api'
import type { Note } from '@/api/records'
import { t } from '@/i18n'
import { wait } from '@/lib/wait'
import { openNotes } from '@/shell/openNotes'
import { isTextQueued } from './drafts/unsent'
import { readNoteFromServer } from './reading/serverNote'
import { isVersionConflict } from './saveChain/safety'
import { sendWaitingNotes } from './sync/syncEngine'

type Change = Partial<Pick<Note, 'title' | 'content' | 'contentText' | 'contentFormat'>>

const maxAttempts = 4
const typingDelay = 700

/**
 * Adds to a note what nobody types: the note may be open, with words that are not saved yet, or written in elsewhere at
 * the same moment. `change` gets the server's text, each time anew, and gives null where nothing is left to do.
 */
export async function changeNoteText(noteId: string, change: (note: Note) => Change | null): Promise<void> {
  for (let attempt = 1; ; attempt += 1) {
    const shown = await openNotes.settle(noteId)
    if ((shown && !shown.isSaved) || isTextQueued(noteId)) {
      if (attempt < maxAttempts) {
        // It would wait for its own turn, which may be far.
        if (isTextQueued(noteId)) await sendWaitingNotes()
        await wait(typingDelay)
        continue
      }
      throw new Error(t('changedNote.wordsWaiting'))
    }
    const askedAt = Date.now()
    const note = await readNoteFromServer(noteId)
    const text = change(note)
    if (!text) return
    try {
      openNotes.mergeAddition(await api.updateNoteConfirmed(noteId, { ...text, version: note.version }), askedAt)
      return
    } catch (error) {
      if (!isVersionConflict(error) || attempt === maxAttempts) throw error
    }
  }
}
