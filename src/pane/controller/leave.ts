import type { Note } from '@/api/records'
import { isNewerNoteVersion } from '@/editor/saveContract'
import { wait } from '@/lib/wait'
import { confirmNoteSave, isTextQueued, listMemoryOnlyNotes, saveDraft, saveTypedTitle } from '@/offline'
import { provideOpenNotes, type SettledNote } from '@/shell/openNotes'
import { flushEditor, showServerNote } from './remote'
import { baseVersionOf, queueText } from './save'
import { allSessions, draftOf, isMemoryOnly, type NoteSession, readSnapshot, readUncommittedText } from './state'

const settleTimeout = 8000
let isWatching = false

/** The editor hands over what it holds; what it keeps to itself goes into a draft. */
export function flushSession(session: NoteSession): void {
  flushEditor(session)
  session.shared?.takeText()
  const rest = readUncommittedText(session)
  if (rest?.isTitleAlone) saveTypedTitle(draftOf(session.note, rest), true)
  else if (rest) saveDraft(draftOf(session.note, rest))
}

/** Until the writer leaves the title, nothing but this draft has it. */
export function keepTypedTitle(session: NoteSession): void {
  const snapshot = readSnapshot(session)
  if (!snapshot) return
  const { note } = session
  const { title = note.title, content, contentText } = snapshot
  saveTypedTitle(draftOf(note, { title, content, contentText }), title !== note.title)
}

/** Hands over what the editor holds, and waits a few seconds at most until the saves under way have ended. */
export async function settle(session: NoteSession): Promise<void> {
  flushSession(session)
  const deadline = Date.now() + settleTimeout
  /** Markdown saved by blocks shows only in the status. */
  function isBusy(): boolean {
    return session.isSaving || session.shared?.isOnItsWay || session.store.getState().syncStatus === 'saving'
  }
  while (isBusy() && Date.now() < deadline) await wait(25)
}

/** The same for every note on screen, before they change places. */
export async function settleAll(): Promise<void> {
  await Promise.all(
    allSessions()
      .filter(({ isAttached }) => isAttached)
      .map(settle),
  )
}

/** From the first opened note on, also while no pane is on screen. */
export function watchPageLeave(): void {
  if (isWatching) return
  isWatching = true
  provideOpenNotes({ settle: settleOpenNote, settleAll, mergeAddition })
  window.addEventListener('pagehide', () => keepEverything({ isLeaving: true }))
  window.addEventListener('beforeunload', (event) => {
    if (!keepEverything({ isLeaving: true })) event.preventDefault()
  })
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'hidden') keepEverything({ isLeaving: false })
  })
}

/**
 * What was typed since then is merged in by the editor, and saved by it. Words that it has handed over already are no more
 * than the note's text to it, and would go: their own save finds the newer version.
 */
function mergeAddition(note: Note, askedAt: number): void {
  const session = allSessions().find(({ noteId }) => noteId === note.id)
  if (!session || session.unsaved || !isNewerNoteVersion(session.note, note)) return
  confirmNoteSave(note, askedAt)
  showServerNote(session, note)
}

async function settleOpenNote(noteId: string): Promise<SettledNote | null> {
  const session = allSessions().find((other) => other.noteId === noteId)
  if (!session) return null
  await settle(session)
  const rest = readUncommittedText(session)
  return { note: { ...session.note, ...rest }, isSaved: !session.unsaved && !rest && !session.shared?.isDirty }
}

/**
 * The page may never run again, and requests under way may not arrive. What the server has not confirmed goes into the
 * queue, which is sent with the next start even if nobody opens the note. Nothing is awaited here.
 * Gives whether everything has a place.
 */
function keepEverything({ isLeaving }: { isLeaving: boolean }): boolean {
  const open = allSessions().map(({ noteId }) => noteId)
  let isKept = listMemoryOnlyNotes().every((noteId) => open.includes(noteId))
  for (const session of allSessions()) {
    flushSession(session)
    const { unsaved, note, shared } = session
    isKept &&= shared?.isKept ?? true
    // Of a page that is only hidden, half a title is no edit yet: its draft is enough.
    const text = (isLeaving ? readUncommittedText(session) : null) ?? unsaved
    if (!text || (text === unsaved && unsaved.isQueued && isTextQueued(note.id))) continue
    const isQueued = queueText(session, text, baseVersionOf(session, text))
    isKept &&= isQueued || !isMemoryOnly(note.id, text)
  }
  return isKept
}
