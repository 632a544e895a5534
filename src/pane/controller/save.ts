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
  type CodedError,
  clearDraft,
  confirmNoteSave,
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
  rememberNewTitle,
  rememberOwnText,
  rememberServerText,
  saveDraft,
  saveTypedTitle,
  traceStep,
} from '@/offline'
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

/*
 * From the editor's update to the server. The text is in the note on screen and in a draft before the request leaves;
 * `src/offline` queues what does not arrive and files what conflicts.
 */

const toastDelay = 30_000
/** How long a save may take before the pane says that nothing else holds its text. */
const saveTimeout = 2000

/** Resolves to whether the server has confirmed the text. Never rejects. */
export async function saveUpdate(owner: NoteSession, update: EditorUpdate): Promise<boolean> {
  const session = currentSession(owner)
  const before = session.note
  if (update._noteId !== session.noteId) {
    console.warn('[handleUpdate] noteId mismatch, skipping save', {
      scheduled: update._noteId,
      current: session.noteId,
    })
    return false
  }
  // Others may have renamed the note since the editor read its name.
  const baseTitle = titleMergeBase(update.title, update._baseTitle ?? before.title, session.halfWord)
  session.halfWord = null
  const typedTitle = mergeTexts(baseTitle, update.title, before.title)
  const typed = { ...update, title: typedTitle }
  if (isRedundantTitleUpdate(before.title, typed)) return session.unsaved === null
  // A lock is no reason to refuse: an editor that is still handing over was writing before it came.
  const written = withWrittenFormat(mergeEditorUpdate(before, typed), before)
  const version = Math.min(before.version, update._baseVersion ?? before.version)
  rememberNewTitle(before.id, version, baseTitle, update.title)
  const note = version === before.version ? written : { ...written, version }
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
  session.turn += 1
  session.unsaved = text
  if (note !== before) session.put(note)
  // Of a shared text, a draft would keep an old state.
  if (session.shared) saveTypedTitle(draftOf(note, text), true)
  else if (!saveDraft(draftOf(note, text))) setTimeout(() => checkKept(session), saveTimeout)
  return sendUnsaved(session, text, update._saveGeneration)
}

/** The rich-text editor can't write HTML: what it makes of a clipped page is stored as what it is. */
function withWrittenFormat(note: Note, before: Note): Note {
  if (note.contentFormat !== 'html' || note.content === before.content) return note
  return { ...note, contentFormat: 'tiptap-json' }
}

/** The note on screen may be newer than an unsaved text, until both are joined: its version must not pass for the text's. */
export function baseVersionOf({ note, unsaved }: NoteSession, text: NoteText): number {
  return text === unsaved && !unsaved.isTitleAlone ? unsaved.baseVersion : note.version
}

function sendUnsaved(session: NoteSession, text: UnsavedText, generation?: number): Promise<boolean> {
  const { contentFormat } = session.note
  const { title, content, contentText, isTitleAlone } = text
  const version = baseVersionOf(session, text)
  const body = { title, version, contentFormat, ...(!isTitleAlone && { content, contentText }) }
  session.store.actions.setSyncStatus('saving')
  return session.track(send(session, { turn: session.turn, generation, sentAt: Date.now(), body }))
}

interface Sent {
  turn: number
  generation?: number
  sentAt: number
  body: { title: string; version: number; contentFormat: Note['contentFormat'] } & Partial<NoteText>
}

async function send(session: NoteSession, sent: Sent): Promise<boolean> {
  try {
    takeAnswer(session, sent, await askServer(session, sent))
    return true
  } catch (error) {
    takeFailure(session, sent, error as CodedError)
    return false
  }
}

async function askServer(session: NoteSession, { body }: Sent): Promise<Note> {
  session.unanswered += 1
  try {
    return await api.updateNote(session.noteId, body)
  } finally {
    session.unanswered -= 1
  }
}

function takeAnswer(session: NoteSession, { turn, generation, sentAt, body }: Sent, saved: Note): void {
  const { actions } = session.store
  const { id, title, contentText, updatedAt, version } = saved
  session.failures = 0
  actions.updateNoteInList({ id, title, contentText, updatedAt, version, links: findListedLinks(saved) })
  actions.updateNoteTab({ id, title, updatedAt })
  // Typed on since: the next answer tells, and that save finds the server's version by itself.
  if (turn !== session.turn) return
  session.unsaved = null
  const { note } = session
  if (version >= note.version) {
    const text = body.content === undefined ? note : acknowledge(session, body as NoteText, saved, generation)
    const { content, contentText } = text
    // The answer may tell of words that the shared text on screen lacks: a later save must not write over them.
    const known = session.shared?.isInStep === false ? note : { version, title }
    session.put({ ...note, version: known.version, title: known.title, updatedAt, content, contentText })
  }
  const isTitleAlone = body.content === undefined
  const typed = isTitleAlone ? readDraft(id) : null
  // A title alone vouches for the draft's text only if the server has that, too.
  const isTextKnown = !typed || typed.isTitleAlone || typed.content === note.content
  if (isTitleAlone && isTextKnown && saved.content === note.content && title === note.title) {
    confirmNoteSave(saved, sentAt)
  }
  if (session.shared || typed?.isTitleAlone) saveTypedTitle(draftOf(note, session.note), false)
  else if (isTextKnown) clearDraft(id)
  session.setFlags({ isTextUnkept: false })
  reportSyncStatus(session, 'saved')
}

/** Tells a rich-text editor beforehand what the note will hold, so that it doesn't take its own text for a new one. */
function acknowledge(session: NoteSession, sent: NoteText, saved: Note, saveGeneration: number | undefined) {
  // Reading a long note out of its editor is slow; needed only when the server stored something else.
  const isAsSent = saved.content === sent.content
  const { preserveLocalEditor, ...text } = buildSaveAck({
    serverContent: saved.content,
    serverContentText: saved.contentText,
    sentContent: sent.content,
    sentContentText: sent.contentText,
    editorSnapshot: isAsSent ? sent : readSnapshot(session),
    fallbackContentText: session.note.contentText,
  })
  // A text with changes of others is a new one to its editor, which knows what was typed since.
  if (saveGeneration !== undefined && isAsSent) {
    const { id: noteId, version } = saved
    const ack = { noteId, version, content: text.content, saveGeneration, preserveLocalEditor }
    session.editor?.acknowledgeSave?.(ack)
  }
  return text
}

function takeFailure(session: NoteSession, { turn, body }: Sent, error: CodedError): void {
  // The newer save carries this text, too.
  if (turn !== session.turn || !session.unsaved) return
  if (error.server) {
    void followConversion(session, error.server)
    return
  }
  if (isVersionConflict(error)) {
    // Filed on this device: it becomes a copy with the next sync.
    const isQueued = !isMemoryOnly(session.noteId, session.unsaved)
    session.unsaved = { ...session.unsaved, isQueued }
    checkKept(session)
    reportSyncStatus(session, isQueued ? 'queued' : 'error')
    return
  }
  console.warn('[EditorPane] save failed:', error)
  const isQueued = error.queued || queueText(session, session.unsaved, error.saveBaseVersion ?? body.version)
  session.unsaved = { ...session.unsaved, isQueued }
  checkKept(session)
  if (isQueued) showInLists(session, session.unsaved)
  else retryLater(session)
  // Text in conflict waits for its copy, not for a better line.
  const isSwitchedOff = codeOf(error) === 'FEATURE_DISABLED'
  if (isSwitchedOff) markFeatureDisabled(session.noteId)
  // What waits in the queue goes by itself, and the page says so once it has waited for long.
  if (!error.queued && !isSwitchedOff && !hasOpenConflict(session.noteId, body.version)) {
    reportFailure(session, error.status === 413 ? messageOf(error, '') : '')
  }
  // Where notes are switched off, the text waits until they are on again.
  reportSyncStatus(session, error.queued || (isSwitchedOff && isQueued) ? 'queued' : 'error')
}

/** Waiting for the server counts as done. */
function showInLists({ noteId: id, note, store: { actions } }: NoteSession, text: NoteText): void {
  const { title, content, contentText } = text
  const links = findListedLinks({ content, contentText, contentFormat: note.contentFormat })
  actions.updateNoteInList({ id, title, contentText, links })
  actions.updateNoteTab({ id, title })
}

/** false: this device has no room for it. */
export function queueText(session: NoteSession, text: NoteText & { isTitleAlone?: boolean }, version: number): boolean {
  const { noteId, note } = session
  const { title, content, contentText, isTitleAlone } = text
  const body = { title, ...(!isTitleAlone && { content, contentText }), contentFormat: note.contentFormat, version }
  try {
    // Also words that stood here before: none of those between may pass for newer.
    rememberOwnText(noteId, version, body)
    return enqueueOfflineWrite({ type: 'updateNote', noteId, url: `/notes/${noteId}`, method: 'PUT', body })
  } catch (error) {
    console.warn('[EditorPane] enqueue offline fallback failed:', error)
    return false
  }
}

/** One hiccup is not worth a word, and a long break not one after the other. `reason`: why another try alone won't help. */
function reportFailure(session: NoteSession, reason: string): void {
  session.failures += 1
  const isSilent = session.lastFailureToast !== undefined && Date.now() - session.lastFailureToast <= toastDelay
  if ((session.failures < 2 && !reason) || isSilent || session.flags.isTextUnkept) return
  session.lastFailureToast = Date.now()
  toast.error(reason || t('editor.saveFailedDraftKept'))
}

function checkKept(session: NoteSession): void {
  session.setFlags({ isTextUnkept: isMemoryOnly(session.noteId, session.unsaved) })
}

// ---- text that only this page holds ----

function retryLater(session: NoteSession): void {
  clearTimeout(session.retryTimer)
  session.retryTimer = setTimeout(() => void saveAgain(session), retryDelay(session.failures))
}

/** Sends what is unsaved once more, unless that is under way or the queue's task. */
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

// ---- a note that has got another format meanwhile ----

/** Words that wait here were written in the note's older format: they move into the new editor, and no other way. */
export function rebaseOntoNewFormat(session: NoteSession, server: Note): boolean {
  const { unsaved } = session
  if (!unsaved || unsaved.isTitleAlone || !isOtherFormat(unsaved, server)) return false
  // A save that is under way is refused, and comes here with what was typed until then.
  if (!session.isSaving) void session.track(followConversion(session, server))
  return true
}

/** What was typed last moves into the new text. Where that can't be, it becomes a copy like everything in conflict. */
async function followConversion(session: NoteSession, server: Note): Promise<void> {
  const { noteId } = session
  const originOfUnsaved = () => ancestryOf(noteId, session.unsaved?.baseVersion) ?? { passed: [] }
  const join = await prepareMerge(noteId, originOfUnsaved(), { isOtherFormat: true })
  await waitForImeComposition(noteId)
  // From here on nothing is awaited: somebody types. What has been sent or queued until now is taken along, too.
  const ancestry = originOfUnsaved()
  const { unsaved } = session
  // A save that was refused a moment earlier may have taken everything along.
  if (!unsaved || !isOtherFormat(unsaved, server)) return
  const { baseVersion, contentFormat } = unsaved
  // Words of an earlier visit may have yet to come on the screen.
  const shown = session.flags.isCheckingDraft ? null : readSnapshot(session)
  const { title = unsaved.title, content, contentText } = shown ?? unsaved
  const typed = { title, content, contentText, contentFormat, version: baseVersion }
  traceStep(noteId, 'pane.takesAlong', { own: typed, server })
  const rebased = isWritableNote(server) && rebase(typed, ancestry, server, { isUnattended: true, join })
  if (!rebased || rebased.kind === 'conflict') {
    recordVersionConflict(noteId, typed, baseVersion, server)
    const isQueued = !isMemoryOnly(noteId, unsaved)
    session.unsaved = { ...unsaved, isQueued }
    reportSyncStatus(session, isQueued ? 'queued' : 'error')
    return
  }
  const taken = { ...server, ...(rebased.kind === 'send' && rebased.payload) }
  const text = { title: taken.title, content: taken.content, contentText: taken.contentText }
  // What waits on this device in the older format has arrived in this text.
  rememberServerText(server)
  rememberAncestry(
    noteId,
    server.version,
    mergeAncestry(extendAncestry(ancestry, typed), ancestryOf(noteId, server.version), true),
  )
  // This device's copy is still the older one: if the page dies now, nothing else tells what these words stand on.
  keepMergeBase(noteId, ancestryOf(noteId, server.version))
  session.editor?.discardPending()
  session.unsaved = null
  session.put({ ...server, ...text })
  void saveUpdate(session, { ...text, _noteId: noteId })
}
