import type { Note } from '@/api/records'
import { takeUnsentText } from '@/editor/unsentText'
import { t } from '@/i18n'
import { formatDayAndTime } from '@/lib/formatDate'
import { isCompletelyRenamed } from '@/lib/textWords'
import {
  ancestryOf,
  forceClearDraft,
  loadDraft,
  type NoteDraft,
  pageId,
  readNoteFromServer,
  traceStep,
} from '@/offline'
import {
  addUnsentToAncestry,
  descendsFrom,
  discardDraft,
  draftTextFor,
  extendAncestry,
  hasOnlyTitleChange,
  hasTextOfOtherWindows,
  isQueuedByOtherWindow,
  mergeAncestry,
  mergeNoteTitle,
  mergeNoteTitleUnlessOlder,
  type NotePayload,
  readAgainIfChanged,
  rebaseOrMerge,
  rememberAncestry,
  setMergeBaseToShown,
  shouldOfferRestore,
  takeOverDraft,
  takeOverQueuedText,
} from '@/offline/openNote'
import { showConfirmDialog } from '@/shell/feedback'
import { getEditorKind, getEditorModeForKind } from '../editorMode'
import { checkVersion, showServerNote } from './remote'
import { saveAgain } from './save'
import type { NoteSession, NoteText, UnsavedText } from './state'

/* Queued text of an earlier visit is shown at once; for drafts that can't be merged, the user is asked. */

const serverTimeout = 4000
/** The dialog shows the end of a draft, which was usually typed last. */
const maxExcerptLength = 120

/** Call before the first paint. `mayBeShown`: sends the queued text even if the local copy already contains it. */
export function showUnsentText(session: NoteSession, { mayBeShown = false } = {}): void {
  const { note, noteId } = session
  // The note was left during a save, so this text may be newer than both the loaded copy and `session.unsaved`.
  const editorText = takeUnsentText(noteId)
  if (editorText) setUnsaved(session, { ...editorText, title: editorText.title ?? note.title, isTitleAlone: false })
  else if (!session.unsaved) {
    const noteRequest = readAgainIfChanged(note)
    if (noteRequest) {
      void showFreshNote(session, noteRequest)
      return
    }
    setMergeBaseToShown(note)
    const queued = takeOverQueuedText(noteId)
    if (!queued) return
    const { content = note.content, contentText = note.contentText } = queued
    const isTitleAlone = queued.content === undefined
    const queuedTitle = queued.title ?? note.title
    const title = (isTitleAlone && mergeNoteTitle(note, queuedTitle, queued.ancestry)) || queuedTitle
    const text = { title, content, contentText }
    if (isSameText(note, text) && !mayBeShown) return
    const baseVersion = queued.baseVersion ?? note.version
    const contentFormat = (!isTitleAlone && queued.contentFormat) || note.contentFormat
    setUnsaved(session, { ...text, baseVersion, contentFormat, isTitleAlone })
    const isOlder = baseVersion < note.version || hasTextOfOtherWindows(note)
    if (isOlder && contentFormat === note.contentFormat && !isTitleAlone) {
      void mergeAndShow(session, note)
      return
    }
  }
  showUnsaved(session)
}

async function showFreshNote(session: NoteSession, noteRequest: Promise<Note>): Promise<void> {
  const { updateCount } = session
  session.setFlags({ isCheckingDraft: true })
  const note = await noteRequest.catch(() => session.note)
  session.setFlags({ isCheckingDraft: false })
  if (session.updateCount !== updateCount || session.unsaved || !session.isShown) return
  session.setNote(note)
  showUnsentText(session)
  // The server may have a newer version by now.
  void checkVersion(session, 'queue')
}

/** Merges unsent text with changes made elsewhere before the note can be edited. */
async function mergeAndShow(session: NoteSession, note: Note): Promise<void> {
  const { unsaved, updateCount } = session
  if (!unsaved) return
  session.setFlags({ isCheckingDraft: true })
  const { title, content, contentText, contentFormat, baseVersion } = unsaved
  const text: NotePayload = { title, content, contentText, contentFormat }
  const ancestry = ancestryOf(note.id, baseVersion)
  const rebased = await rebaseOrMerge(text, ancestry, note, { isUnattended: true }).catch(() => null)
  session.setFlags({ isCheckingDraft: false })
  // A save of this text may have finished or failed in the meantime.
  if (session.updateCount !== updateCount || !session.unsaved) return
  if (rebased && rebased.kind !== 'conflict' && hasTextOfOtherWindows(note)) addUnsentToAncestry(note.id, note.version)
  if (rebased?.kind === 'delivered') session.unsaved = null
  if (rebased?.kind === 'send') {
    // Parts of it may be on the server already, unknown to this device's copy.
    const extended = ancestry && extendAncestry(ancestry, text)
    rememberAncestry(note.id, note.version, mergeAncestry(extended, ancestryOf(note.id, note.version), true))
    const { title = note.title, content = note.content, contentText = note.contentText } = rebased.payload
    setUnsaved(session, { ...unsaved, title, content, contentText, baseVersion: note.version })
  }
  showUnsaved(session)
}

const isSameText = (a: NoteText, b: NoteText) => a.title === b.title && a.content === b.content

function setUnsaved(session: NoteSession, text: Omit<UnsavedText, 'isQueued'>): void {
  session.updateCount += 1
  session.unsaved = { ...text, isQueued: false }
}

/** Uses the text's own base version, to detect newer text on the server, and its format: the note may be converted. */
function showUnsaved(session: NoteSession): void {
  if (!session.unsaved) return
  const { title, content, contentText, contentFormat, baseVersion } = session.unsaved
  session.setNote({ ...session.note, title, content, contentText, contentFormat, version: baseVersion })
  void saveAgain(session, { mayBeQueued: true, mayBeSaving: true })
}

/** Merges or offers a draft when a note opens. Returns a function to cancel; an open question is asked next time. */
export function offerDraft(session: NoteSession): () => void {
  let isCurrent = true
  const draft = session.unsaved ? null : loadDraft(session.noteId)
  // Skip drafts that this page or another open window is still saving.
  if (!draft || draft.page === pageId || (!hasOnlyTitleChange(draft) && isQueuedByOtherWindow(draft))) return () => {}
  const compareWithServer = async () => {
    session.setFlags({ isCheckingDraft: true })
    const server = await readServerCopy(session.noteId)
    // Titles can be merged offline.
    const compared = server ?? (isOnlyTitleUnsaved(draft, session.note) ? session.note : null)
    const undelivered = compared && (await findUndelivered(draft, compared))
    if (!isCurrent) return
    const { version, updatedAt, content, title } = server ?? session.note
    if (server && version > session.note.version) showServerNote(session, server)
    const isDelivered = undelivered?.kind === 'delivered' || (draft.content === content && draft.title === title)
    /** false if another window has taken over the draft in the meantime. */
    const isStillOffered = () => loadDraft(session.noteId)?.savedAt === draft.savedAt
    if (isDelivered) forceClearDraft(session.noteId, draft.page)
    // No conflicting changes: merge without asking.
    else if (compared && undelivered) isStillOffered() && continueDraft(session, draft, compared, undelivered.payload)
    else if (shouldOfferRestore(draft, version, updatedAt, content, title)) {
      traceStep(draft.noteId, 'draft.offered', { draft, server: server ?? session.note })
      // The note is visible behind the dialog.
      session.revealText()
      const isDiscarded = await askToDiscard(draft, server ?? session.note)
      if (!isCurrent) return
      if (isStillOffered() && !isDiscarded) restoreDraft(session, draft)
      else if (isStillOffered()) {
        discardDraft(draft)
        // The offline copy of the note may already contain the discarded text.
        if (server && isSameText(session.note, draft)) showServerNote(session, server)
      }
    }
    session.setFlags({ isCheckingDraft: false })
  }
  void compareWithServer()
  return () => {
    isCurrent = false
    session.setFlags({ isCheckingDraft: false })
  }
}

async function readServerCopy(noteId: string): Promise<Note | null> {
  const timeout = new Promise<null>((resolve) => setTimeout(() => resolve(null), serverTimeout))
  return Promise.race([readNoteFromServer(noteId).catch(() => null), timeout])
}

type UndeliveredText = { kind: 'delivered'; payload?: undefined } | { kind: 'send'; payload: Partial<NoteText> }

/** Returns null if the changes conflict, or if an unfinished title belongs to a note that was completely renamed. */
async function findUndelivered(draft: NoteDraft, server: Note): Promise<UndeliveredText | null> {
  const { ancestry, title } = draft
  if (isOnlyTitleUnsaved(draft, server)) {
    if (title === server.title) return { kind: 'delivered' }
    const mergedTitle = mergeNoteTitleUnlessOlder(server, title, draft)
    if (mergedTitle === null || isCompletelyRenamed(ancestry?.base?.titleText ?? '', server.title)) return null
    return mergedTitle === server.title ? { kind: 'delivered' } : { kind: 'send', payload: { title: mergedTitle } }
  }
  const text: Partial<NoteText> = draftTextFor(draft, server)
  const rebased = await rebaseOrMerge(text, ancestry, server, { isUnattended: true })
  return rebased.kind === 'conflict' ? null : rebased
}

const isOnlyTitleUnsaved = (draft: NoteDraft, note: Note) => hasOnlyTitleChange(draft) || draft.content === note.content

function askToDiscard(draft: NoteDraft, note: Note): Promise<boolean> {
  const { savedAt, contentText, title, ancestry } = draft
  const time = formatDayAndTime(savedAt)
  if (isOnlyTitleUnsaved(draft, note)) {
    const isRenamed = !descendsFrom(ancestry, 'title', note.title)
    return showConfirmDialog({
      title: t('pane.titleDraftFound'),
      description: t('pane.titleDraft', { time, typed: title, title: note.title }),
      confirmText: t('pane.titleDraftDiscard'),
      cancelText: t(isRenamed ? 'pane.titleDraftRestore' : 'editor.draftRestore'),
      danger: true,
    })
  }
  const text = contentText.trim()
  const excerpt = text.length > maxExcerptLength ? `…${text.slice(-maxExcerptLength)}` : text
  const dateText = t('pane.draftWritten', { time })
  return showConfirmDialog({
    title: t('editor.draftFound'),
    description: excerpt ? `${dateText}\n\n${excerpt}` : dateText,
    confirmText: t('editor.draftDiscard'),
    cancelText: t('editor.draftRestore'),
    danger: true,
  })
}

/** `mergedText`: the draft merged with changes made elsewhere. */
function continueDraft(session: NoteSession, draft: NoteDraft, server: Note, mergedText: Partial<NoteText>): void {
  takeOverDraft(draft)
  const { title, content, contentText, contentFormat, version: baseVersion } = { ...server, ...mergedText }
  const isTitleAlone = mergedText.content === undefined
  setUnsaved(session, { title, content, contentText, contentFormat, baseVersion, isTitleAlone })
  showUnsaved(session)
}

function restoreDraft(session: NoteSession, draft: NoteDraft): void {
  takeOverDraft(draft)
  const { note } = session
  const { title, editorMode } = draft
  const isTitleAlone = isOnlyTitleUnsaved(draft, note)
  const { content, contentText } = isTitleAlone ? note : draft
  const baseVersion = isTitleAlone ? note.version : draft.baseVersion
  const isSameEditor = editorMode === getEditorModeForKind(getEditorKind(note))
  const isReserialized = !isSameEditor || (note.contentFormat === 'html' && content !== note.content)
  const contentFormat = isReserialized ? (editorMode === 'md' ? 'markdown' : 'tiptap-json') : note.contentFormat
  setUnsaved(session, { title, content, contentText, contentFormat, baseVersion, isTitleAlone })
  showUnsaved(session)
}
