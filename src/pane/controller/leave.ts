import type { Note } from '@/api/records'
import { isUploading } from '@/api/upload'
import { isNewerNoteVersion } from '@/editor/saveContract'
import { wait } from '@/lib/wait'
import { confirmNoteSave, isTextQueued, listMemoryOnlyNotes, saveDraft } from '@/offline'
import { saveTypedTitle } from '@/offline/openNote'
import { provideOpenNotes, type SettledNote } from '@/shell/openNotes'
import { flushEditor, showServerNote } from './remote'
import { baseVersionOf, queueText } from './save'
import { allSessions, draftOf, isMemoryOnly, type NoteSession, readSnapshot, readUncommittedText } from './state'

const settleTimeout = 8000
let isWatching = false

/** Saves pending editor text. What the editor can't submit yet is stored in a draft. */
export function flushSession(session: NoteSession): void {
  flushEditor(session)
  session.collaboration?.copyTextToNote()
  const text = readUncommittedText(session)
  if (text?.isTitleAlone) saveTypedTitle(draftOf(session.note, text), true)
  else if (text) saveDraft(draftOf(session.note, text))
}

/** Stores a draft of a title that is still being edited: it is saved only when the field loses the focus. */
export function keepTypedTitle(session: NoteSession): void {
  const snapshot = readSnapshot(session)
  if (!snapshot) return
  const { note } = session
  const { title = note.title, content, contentText } = snapshot
  saveTypedTitle(draftOf(note, { title, content, contentText }), title !== note.title)
}

/** Saves pending editor text, then waits a few seconds at most for running saves. */
export async function settle(session: NoteSession): Promise<void> {
  flushSession(session)
  const deadline = Date.now() + settleTimeout
  /** Block-wise saves of Markdown are visible only in the sync status. */
  function isBusy(): boolean {
    return session.isSaving || session.collaboration?.isSending || session.store.getState().syncStatus === 'saving'
  }
  while (isBusy() && Date.now() < deadline) await wait(25)
}

/** Calls `settle` for all visible notes, before they swap panes. */
export async function settleAll(): Promise<void> {
  await Promise.all(
    allSessions()
      .filter(({ isAttached }) => isAttached)
      .map(settle),
  )
}

/** Starts with the first opened note and continues while no pane is mounted. */
export function watchPageLeave(): void {
  if (isWatching) return
  isWatching = true
  provideOpenNotes({ flushEdits, flushAllEdits: settleAll, mergeAddition })
  window.addEventListener('pagehide', () => storeAllUnsaved({ isLeaving: true }))
  window.addEventListener('beforeunload', (event) => {
    if (!storeAllUnsaved({ isLeaving: true }) || isUploading()) event.preventDefault()
  })
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'hidden') storeAllUnsaved({ isLeaving: false })
  })
}

/** Shows text added on the server, merged with what was typed since. Unsaved text is merged by its own save. */
function mergeAddition(note: Note, requestedAt: number): void {
  const session = allSessions().find(({ noteId }) => noteId === note.id)
  if (!session || session.unsaved || isTextQueued(note.id) || !isNewerNoteVersion(session.note, note)) return
  confirmNoteSave(note, requestedAt)
  showServerNote(session, note)
}

async function flushEdits(noteId: string): Promise<SettledNote | null> {
  const session = allSessions().find((other) => other.noteId === noteId)
  if (!session) return null
  await settle(session)
  const text = readUncommittedText(session)
  return {
    note: { ...session.note, ...text },
    isSaved: !session.unsaved && !text && !session.collaboration?.isDirty,
  }
}

/**
 * Queues all text that the server has not confirmed, since the page may never run again and pending requests may fail.
 * The queue is sent at the next start, even if the note isn't opened. Synchronous. Returns whether all text is stored.
 */
function storeAllUnsaved({ isLeaving }: { isLeaving: boolean }): boolean {
  const openIds = allSessions().map(({ noteId }) => noteId)
  let isAllStored = listMemoryOnlyNotes().every((noteId) => openIds.includes(noteId))
  for (const session of allSessions()) {
    flushSession(session)
    const { unsaved, note, collaboration } = session
    isAllStored &&= collaboration?.isStored ?? true
    // If the page is only hidden, an unfinished title stays a draft.
    const text = (isLeaving ? readUncommittedText(session) : null) ?? unsaved
    if (!text || (text === unsaved && unsaved.isQueued && isTextQueued(note.id))) continue
    const isQueued = queueText(session, text, baseVersionOf(session, text))
    isAllStored &&= isQueued || !isMemoryOnly(note.id, text)
  }
  return isAllStored
}
