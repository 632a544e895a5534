import { api } from '@/api'
import type { Note } from '@/api/records'
import { retryUntilConfirmed } from '@/api/retryUntilConfirmed'
import { t } from '@/i18n'
import { wait } from '@/lib/wait'
import { openNotes } from '@/shell/openNotes'
import { isTextQueued } from './drafts/unsentText'
import { readNoteFromServer } from './reading/serverNote'
import { isVersionConflict } from './saveChain/safety'
import { sendWaitingNotes } from './sync/syncEngine'

type TextUpdate = Partial<Pick<Note, 'title' | 'content' | 'contentText' | 'contentFormat'>>

const maxAttempts = 4
const typingDelay = 700 // ms

/**
 * Changes a note's text from code, even while the note is open with unsaved text or edited on another device. `change`
 * gets the server's current text on every attempt, and returns null if there is nothing to change.
 */
export async function changeNoteText(noteId: string, change: (note: Note) => TextUpdate | null): Promise<void> {
  for (let attempt = 1; ; attempt += 1) {
    const openNote = await openNotes.flushEdits(noteId)
    if ((openNote && !openNote.isSaved) || isTextQueued(noteId)) {
      if (attempt < maxAttempts) {
        // The queued text may not be due for a while: send it now.
        if (isTextQueued(noteId)) await sendWaitingNotes()
        await wait(typingDelay)
        continue
      }
      throw new Error(t('changedNote.wordsWaiting'))
    }
    const requestedAt = Date.now()
    // What is added, such as an uploaded picture, may exist nowhere else.
    const note = await retryUntilConfirmed(() => readNoteFromServer(noteId))
    const text = change(note)
    if (!text) return
    try {
      openNotes.mergeAddition(await api.updateNoteConfirmed(noteId, { ...text, version: note.version }), requestedAt)
      return
    } catch (error) {
      if (!isVersionConflict(error) || attempt === maxAttempts) throw error
    }
  }
}
