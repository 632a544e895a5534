/*
 * Converts an open note between Markdown and rich text by rewriting the server's copy and then
 * showing the result in the pane. convertNote saves pending typing, then repeats reading,
 * converting and updating until no other change comes in between. The isConverting flag in the
 * session keeps a second conversion out meanwhile. If a request was sent but its outcome is
 * unknown, checkOutcomeLater keeps reading the note to decide between the success and the failure
 * message.
 */
import { api } from '@/api'
import { classifyFailure } from '@/api/failures'
import type { Note } from '@/api/records'
import { t } from '@/i18n'
import type { SornaEvents } from '@/lib/events'
import { wait } from '@/lib/wait'
import { readNoteFromServer } from '@/offline'
import { isVersionConflict } from '@/offline/openNote'
import { toast } from '@/shell/feedback'
import { dropEditorModeParam, writeEditorMode } from '../editorMode'
import { captureLastCaret, waitForImeComposition } from './caret'
import { checkVersion } from './remote'
import { saveAllToServer, showReplacedText } from './rewrite'
import { type NoteSession, reportSyncStatus } from './state'

export type TargetFormat = SornaEvents['sorna:request-note-format-conversion']['targetFormat']

/** Fast typing during a conversion can cause several version conflicts. */
const maxAttempts = 20
/** How long to check whether an unconfirmed conversion has succeeded, in ms. */
const checkTimeout = 30_000
/**
 * With a 30-second limit, this allows about 60 checks at most.
 */
const checkDelay = 500

/** Saves everything typed first and then converts the server's text, so that changes of other users are kept. */
export async function convertNote(session: NoteSession, target: TargetFormat, isLocked: boolean): Promise<void> {
  if (!session.isShown || session.flags.isConverting) return
  if (isLocked) {
    toast.warning(t('pane.unlockToConvert'))
    return
  }
  await waitForImeComposition(session.noteId)
  // The session may have changed during the wait, so both conditions are checked again. Nothing is
  // awaited from here until the flag is set, so two calls can't both get through.
  if (!session.isShown || session.flags.isConverting) return
  const { actions } = session.store
  let isRequestSent = false
  const startBuffering = captureLastCaret(session)
  session.setFlags({ isConverting: true })
  startBuffering?.()
  try {
    const { convertNoteText } = await import('@/notes/convertNote')
    await saveAllToServer(session)
    for (let attempt = 1; ; attempt += 1) {
      // Each attempt reads the note again, because after a conflict the previous text and version
      // are outdated.
      const server = await readNoteFromServer(session.noteId)
      // A note without a format counts as rich text.
      if ((server.contentFormat ?? 'tiptap-json') === target) {
        // Already converted by another client. Converting again would lose what Markdown can't represent.
        showResult(session, server, target)
        return
      }
      const converted = await convertNoteText(server, target)
      if (!converted || !session.isShown) return
      actions.setSyncStatus('saving')
      isRequestSent = true
      try {
        // Sending the version that was read makes a change in between show up as a version
        // conflict instead of being overwritten.
        showResult(session, await api.updateNoteConfirmed(server.id, { ...converted, version: server.version }), target)
        return
      } catch (error) {
        // Retry if another client has changed the note.
        if (!isVersionConflict(error) || attempt === maxAttempts) throw error
      }
    }
  } catch (error) {
    console.error('[EditorPane] convert note format failed:', error)
    if (!session.isShown) return
    reportSyncStatus(session, 'error')
    // The check isn't awaited, so the flag is cleared at once and doesn't stay set for up to 30
    // seconds.
    if (isRequestSent && classifyFailure(error) !== 'rejected') void checkOutcomeLater(session, target)
    else toast.error(t('pane.convertFailed'))
  } finally {
    // This also runs after the early returns in the loop, so the flag can't stay set.
    session.setFlags({ isConverting: false })
  }
}

/** Checks whether the note was converted although the response was lost. */
async function checkOutcomeLater(session: NoteSession, target: TargetFormat): Promise<void> {
  // The first check runs at once; the delay comes only between checks.
  for (const deadline = Date.now() + checkTimeout; session.isShown && Date.now() < deadline; await wait(checkDelay)) {
    try {
      const { contentFormat = 'tiptap-json' } = await readNoteFromServer(session.noteId)
      // A successful read that shows another format settles the question, so the failure is
      // reported without waiting for the deadline.
      if (contentFormat !== target) break
      await checkVersion(session, 'converted')
      notifyConverted(target)
      return
    } catch (error) {
      // Other failures, such as a lost connection, say nothing about the conversion, so the loop
      // goes on.
      if (classifyFailure(error) === 'rejected') break
    }
  }
  if (session.isShown) toast.error(t('pane.convertFailed'))
}

function notifyConverted(target: TargetFormat): void {
  toast.success(t(target === 'markdown' ? 'pane.convertedToMarkdown' : 'pane.convertedToRichText'))
}

function showResult(session: NoteSession, saved: Note, target: TargetFormat): void {
  // Only the main session changes the editor mode; other sessions just show the new text.
  if (session.isMain) {
    writeEditorMode(target === 'markdown' ? 'md' : 'tiptap')
    dropEditorModeParam()
  }
  showReplacedText(session, saved, 'note-format-converted')
  notifyConverted(target)
}
