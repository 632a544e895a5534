import { api } from '@/api'
import { isWritableNote, type Note } from '@/api/records'
import { findListedLinks } from '@/content/listedLinks'
import { buildSaveAck, type EditorUpdate, isRedundantTitleUpdate, mergeEditorUpdate } from '@/editor/saveContract'
import { titleMergeBase } from '@/editor/titleDraft'
import { t } from '@/i18n'
import { codeOf, messageOf } from '@/lib/errors'
import { retryDelay } from '@/lib/retryBackoff'
import { mergeTexts } from '@/lib/threeWayMerge'
import {
  ancestryOf,
  confirmNoteSave,
  rememberNewTitle,
  rememberOwnText,
  rememberServerText,
  saveDraft,
  traceStep,
} from '@/offline'
import {
  type CodedError,
  clearDraft,
  enqueueOfflineWrite,
  extendAncestry,
  hasOpenConflict,
  isOtherFormat,
  isVersionConflict,
  keepMergeBase,
  markFeatureDisabled,
  mergeAncestry,
  prepareMerge,
  readDraft,
  rebase,
  recordVersionConflict,
  rememberAncestry,
  saveTypedTitle,
} from '@/offline/openNote'
import { toast } from '@/shell/feedback'
import { waitForImeComposition } from './caret'
import {
  currentSession,
  draftOf,
  isMemoryOnly,
  type NoteSession,
  type NoteText,
  readSnapshot,
  reportSyncStatus,
  type UnsavedText,
} from './state'

/* The text is in the store and in a draft before the request is sent. `src/offline` queues failed requests. */

const toastInterval = 30_000
/** How long a save may take before the pane warns that the text is stored nowhere else, in ms. */
const storeTimeout = 2000

/** Resolves to whether the server has confirmed the text. Never rejects. */
export async function saveUpdate(originalSession: NoteSession, update: EditorUpdate): Promise<boolean> {
  const session = currentSession(originalSession)
  const before = session.note
  if (update._noteId !== session.noteId) {
    console.warn('[handleUpdate] noteId mismatch, skipping save', {
      scheduled: update._noteId,
      current: session.noteId,
    })
    return false
  }
  // The note may have been renamed since the editor read its title.
  const baseTitle = titleMergeBase(update.title, update._baseTitle ?? before.title, session.unfinishedWord)
  session.unfinishedWord = null
  const typedTitle = mergeTexts(baseTitle, update.title, before.title)
  const typed = { ...update, title: typedTitle }
  if (isRedundantTitleUpdate(before.title, typed)) return session.unsaved === null
  // Saved even if the note is locked by now: the text was typed before.
  const updatedNote = withEditorFormat(mergeEditorUpdate(before, typed), before)
  const version = Math.min(before.version, update._baseVersion ?? before.version)
  rememberNewTitle(before.id, version, baseTitle, update.title)
  const note = version === before.version ? updatedNote : { ...updatedNote, version }
  const { title, content, contentText, contentFormat } = note
  const isTitleAlone = update.content === undefined && (session.unsaved?.isTitleAlone ?? true)
  const text: UnsavedText = {
    title,
    content,
    contentText,
    contentFormat,
    isTitleAlone,
    isQueued: false,
    baseVersion: version,
  }
  traceStep(note.id, isTitleAlone ? 'pane.named' : 'pane.typed', {
    own: note,
    base: ancestryOf(note.id, version)?.base,
  })
  session.updateCount += 1
  session.unsaved = text
  if (note !== before) session.setNote(note)
  // For a shared text, only the title is drafted: a draft of the text would soon be outdated.
  if (session.collaboration) saveTypedTitle(draftOf(note, text), true)
  else if (!saveDraft(draftOf(note, text))) setTimeout(() => checkStored(session), storeTimeout)
  return sendUnsaved(session, text, update._saveGeneration)
}

/** An edited HTML note is stored as rich text, since the editor can't write HTML. */
function withEditorFormat(note: Note, before: Note): Note {
  if (note.contentFormat !== 'html' || note.content === before.content) return note
  return { ...note, contentFormat: 'tiptap-json' }
}

/** Unsaved text keeps its own base version until it is merged, since the open note may be newer. */
export function baseVersionOf({ note, unsaved }: NoteSession, text: NoteText): number {
  return text === unsaved && !unsaved.isTitleAlone ? unsaved.baseVersion : note.version
}

function sendUnsaved(session: NoteSession, text: UnsavedText, generation?: number): Promise<boolean> {
  const { contentFormat } = session.note
  const { title, content, contentText, isTitleAlone } = text
  const version = baseVersionOf(session, text)
  const body = { title, version, contentFormat, ...(!isTitleAlone && { content, contentText }) }
  session.store.actions.setSyncStatus('saving')
  return session.track(send(session, { updateCount: session.updateCount, generation, sentAt: Date.now(), body }))
}

interface SaveRequest {
  updateCount: number
  generation?: number
  sentAt: number
  body: { title: string; version: number; contentFormat: Note['contentFormat'] } & Partial<NoteText>
}

async function send(session: NoteSession, request: SaveRequest): Promise<boolean> {
  try {
    handleSaved(session, request, await requestSave(session, request))
    return true
  } catch (error) {
    handleFailure(session, request, error as CodedError)
    return false
  }
}

async function requestSave(session: NoteSession, { body }: SaveRequest): Promise<Note> {
  session.pendingRequests += 1
  try {
    return await api.updateNote(session.noteId, body)
  } finally {
    session.pendingRequests -= 1
  }
}

function handleSaved(session: NoteSession, { updateCount, generation, sentAt, body }: SaveRequest, saved: Note): void {
  const { actions } = session.store
  const { id, title, contentText, updatedAt, version } = saved
  session.failures = 0
  actions.updateNoteInList({ id, title, contentText, updatedAt, version, links: findListedLinks(saved) })
  actions.updateNoteTab({ id, title, updatedAt })
  // More was typed in the meantime: the next save will update the note.
  if (updateCount !== session.updateCount) return
  session.unsaved = null
  const { note } = session
  if (version >= note.version) {
    const text = body.content === undefined ? note : acknowledge(session, body as NoteText, saved, generation)
    const { content, contentText } = text
    // Keep the old version if the shared text isn't synced: with the new one, a later save could overwrite changes.
    const confirmed = session.collaboration?.isSynced === false ? note : { version, title }
    session.setNote({ ...note, version: confirmed.version, title: confirmed.title, updatedAt, content, contentText })
  }
  const isTitleAlone = body.content === undefined
  const draft = isTitleAlone ? readDraft(id) : null
  // After saving only a title, the draft may be cleared only if the server also has its text.
  const isTextKnown = !draft || draft.isTitleAlone || draft.content === note.content
  if (isTitleAlone && isTextKnown && saved.content === note.content && title === note.title) {
    confirmNoteSave(saved, sentAt)
  }
  if (session.collaboration || draft?.isTitleAlone) saveTypedTitle(draftOf(note, session.note), false)
  else if (isTextKnown) clearDraft(id)
  session.setFlags({ hasUnstoredText: false })
  reportSyncStatus(session, 'saved')
}

/** Reports the saved text to the rich-text editor, which would otherwise treat it as a remote change. */
function acknowledge(session: NoteSession, sentText: NoteText, saved: Note, saveGeneration: number | undefined) {
  // Serializing a long note is slow, and needed only if the server stored a different text.
  const isStoredUnchanged = saved.content === sentText.content
  const { preserveLocalEditor, ...text } = buildSaveAck({
    serverContent: saved.content,
    serverContentText: saved.contentText,
    sentContent: sentText.content,
    sentContentText: sentText.contentText,
    editorSnapshot: isStoredUnchanged ? sentText : readSnapshot(session),
    fallbackContentText: session.note.contentText,
  })
  // Text that includes remote changes isn't acknowledged: the editor merges it with what was typed since.
  if (saveGeneration !== undefined && isStoredUnchanged) {
    const { id: noteId, version } = saved
    const ack = { noteId, version, content: text.content, saveGeneration, preserveLocalEditor }
    session.editor?.acknowledgeSave?.(ack)
  }
  return text
}

function handleFailure(session: NoteSession, { updateCount, body }: SaveRequest, error: CodedError): void {
  // The newer save carries this text, too.
  if (updateCount !== session.updateCount || !session.unsaved) return
  if (error.server) {
    void mergeIntoConverted(session, error.server)
    return
  }
  if (isVersionConflict(error)) {
    // The conflict is recorded on this device. The next sync merges the text or saves it as a copy.
    const isQueued = !isMemoryOnly(session.noteId, session.unsaved)
    session.unsaved = { ...session.unsaved, isQueued }
    checkStored(session)
    reportSyncStatus(session, isQueued ? 'queued' : 'error')
    return
  }
  console.warn('[EditorPane] save failed:', error)
  const isQueued = error.queued || queueText(session, session.unsaved, error.saveBaseVersion ?? body.version)
  session.unsaved = { ...session.unsaved, isQueued }
  checkStored(session)
  if (isQueued) showInLists(session, session.unsaved)
  else retryLater(session)
  // Conflicting text needs a copy, not a retry.
  const isFeatureDisabled = codeOf(error) === 'FEATURE_DISABLED'
  if (isFeatureDisabled) markFeatureDisabled(session.noteId)
  // Queued text is sent automatically; the page reports it if that takes long.
  if (!error.queued && !isFeatureDisabled && !hasOpenConflict(session.noteId, body.version)) {
    reportFailure(session, error.status === 413 ? messageOf(error, '') : '')
  }
  // While notes are disabled, the text stays queued.
  reportSyncStatus(session, error.queued || (isFeatureDisabled && isQueued) ? 'queued' : 'error')
}

/** Shows queued text in lists and tabs as if it were saved. */
function showInLists({ noteId: id, note, store: { actions } }: NoteSession, text: NoteText): void {
  const { title, content, contentText } = text
  const links = findListedLinks({ content, contentText, contentFormat: note.contentFormat })
  actions.updateNoteInList({ id, title, contentText, links })
  actions.updateNoteTab({ id, title })
}

/** Returns false if the text can't be stored on this device. */
export function queueText(session: NoteSession, text: NoteText & { isTitleAlone?: boolean }, version: number): boolean {
  const { noteId, note } = session
  const { title, content, contentText, isTitleAlone } = text
  const body = { title, ...(!isTitleAlone && { content, contentText }), contentFormat: note.contentFormat, version }
  try {
    // Also remembers text that was already shown, so that no version in between is taken for a newer one.
    rememberOwnText(noteId, version, body)
    return enqueueOfflineWrite({ type: 'updateNote', noteId, url: `/notes/${noteId}`, method: 'PUT', body })
  } catch (error) {
    console.warn('[EditorPane] enqueue offline fallback failed:', error)
    return false
  }
}

/** Reports the second failure in a row, at most every 30 s. With a `reason` why retrying won't help, the first one. */
function reportFailure(session: NoteSession, reason: string): void {
  session.failures += 1
  const isToastRecent = session.lastFailureToast !== undefined && Date.now() - session.lastFailureToast <= toastInterval
  if ((session.failures < 2 && !reason) || isToastRecent || session.flags.hasUnstoredText) return
  session.lastFailureToast = Date.now()
  toast.error(reason || t('editor.saveFailedDraftKept'))
}

function checkStored(session: NoteSession): void {
  session.setFlags({ hasUnstoredText: isMemoryOnly(session.noteId, session.unsaved) })
}

// ---- text that only this page holds ----

function retryLater(session: NoteSession): void {
  clearTimeout(session.retryTimer)
  session.retryTimer = setTimeout(() => void saveAgain(session), retryDelay(session.failures))
}

/** Sends unsaved text again, unless it is being saved or queued. */
export async function saveAgain(
  session: NoteSession,
  { mayBeQueued = false, mayBeSaving = false } = {},
): Promise<boolean> {
  clearTimeout(session.retryTimer)
  const { unsaved } = session
  if (!unsaved) return true
  if ((session.isSaving && !mayBeSaving) || (unsaved.isQueued && !mayBeQueued)) return false
  return sendUnsaved(session, unsaved)
}

// ---- notes converted elsewhere ----

/** Merges unsaved text of the old format into the converted note. Returns false if there is none. */
export function rebaseOntoNewFormat(session: NoteSession, server: Note): boolean {
  const { unsaved } = session
  if (!unsaved || unsaved.isTitleAlone || !isOtherFormat(unsaved, server)) return false
  // A running save will be rejected and then calls `mergeIntoConverted` itself.
  if (!session.isSaving) void session.track(mergeIntoConverted(session, server))
  return true
}

/** Merges unsaved text into the converted note. If that is impossible, records a conflict, which creates a copy. */
async function mergeIntoConverted(session: NoteSession, server: Note): Promise<void> {
  const { noteId } = session
  const getUnsavedAncestry = () => ancestryOf(noteId, session.unsaved?.baseVersion) ?? { passed: [] }
  const merge = await prepareMerge(noteId, getUnsavedAncestry(), { isOtherFormat: true })
  await waitForImeComposition(noteId)
  // No `await` below this line, since the user may be typing. Text sent or queued until now is included.
  const ancestry = getUnsavedAncestry()
  const { unsaved } = session
  // Another rejected save may have merged everything already.
  if (!unsaved || !isOtherFormat(unsaved, server)) return
  const { baseVersion, contentFormat } = unsaved
  // While a draft is being merged, the editor doesn't show all text yet.
  const snapshot = session.flags.isCheckingDraft ? null : readSnapshot(session)
  const { title = unsaved.title, content, contentText } = snapshot ?? unsaved
  const typed = { title, content, contentText, contentFormat, version: baseVersion }
  traceStep(noteId, 'pane.takesAlong', { own: typed, server })
  const rebased = isWritableNote(server) && rebase(typed, ancestry, server, { isUnattended: true, merge })
  if (!rebased || rebased.kind === 'conflict') {
    recordVersionConflict(noteId, typed, baseVersion, server)
    const isQueued = !isMemoryOnly(noteId, unsaved)
    session.unsaved = { ...unsaved, isQueued }
    reportSyncStatus(session, isQueued ? 'queued' : 'error')
    return
  }
  const mergedNote = { ...server, ...(rebased.kind === 'send' && rebased.payload) }
  const text = { title: mergedNote.title, content: mergedNote.content, contentText: mergedNote.contentText }
  // This text includes unsent text of the old format.
  rememberServerText(server)
  rememberAncestry(
    noteId,
    server.version,
    mergeAncestry(extendAncestry(ancestry, typed), ancestryOf(noteId, server.version), true),
  )
  // Store the merge base: the offline copy is still in the old format, and the page may be closed now.
  keepMergeBase(noteId, ancestryOf(noteId, server.version))
  session.editor?.discardPending()
  session.unsaved = null
  session.setNote({ ...server, ...text })
  void saveUpdate(session, { ...text, _noteId: noteId })
}
