import type { Note } from '@/api/records'
import { takeUnsentText } from '@/editor/unsentText'
import { t } from '@/i18n'
import { formatDayAndTime } from '@/lib/formatDate'
import { isCompletelyRenamed } from '@/lib/textWords'
import {
  addUnsentToAncestry,
  ancestryOf,
  descendsFrom,
  discardDraft,
  draftTextFor,
  extendAncestry,
  forceClearDraft,
  hasUnsentTextOfOthers,
  holdsTitleAlone,
  isTakenElsewhere,
  loadDraft,
  mergeAncestry,
  mergeNoteTitle,
  mergeNoteTitleUnlessOlder,
  type NoteDraft,
  type NotePayload,
  pageId,
  readAgainIfChanged,
  readNoteFromServer,
  rebaseOrMerge,
  rememberAncestry,
  setMergeBaseToShown,
  shouldOfferRestore,
  takeOverDraft,
  takeOverQueuedText,
  traceStep,
} from '@/offline'
import { showConfirmDialog } from '@/shell/feedback'
import { getEditorKind, getEditorModeForKind } from '../editorMode'
import { checkVersion, showServerNote } from './remote'
import { saveAgain } from './save'
import type { NoteSession, NoteText, UnsavedText } from './state'

/*
 * Text of an earlier visit. What still waits for the server is shown at once; what a page left behind without a way to
 * the server is offered.
 */

const serverTimeout = 4000
/** The end of a draft is what the last visit was about. */
const maxExcerptLength = 120

/**
 * Before the note is painted for the first time. `mayBeShown`: nobody else sends it soon, so it leaves from here, though the
 * note on screen, read from this device, has it already.
 */
export function showUnsentText(session: NoteSession, { mayBeShown = false } = {}): void {
  const { note, noteId } = session
  // Left with text on its way: the copy just loaded may be older than it, and so may be what the pane has to send.
  const left = takeUnsentText(noteId)
  if (left) adopt(session, { ...left, title: left.title ?? note.title, isTitleAlone: false })
  else if (!session.unsaved) {
    const reading = readAgainIfChanged(note)
    if (reading) {
      void showReadAgain(session, reading)
      return
    }
    setMergeBaseToShown(note)
    const waiting = takeOverQueuedText(noteId)
    if (!waiting) return
    const { content = note.content, contentText = note.contentText } = waiting
    const isTitleAlone = waiting.content === undefined
    const named = waiting.title ?? note.title
    const title = (isTitleAlone && mergeNoteTitle(note, named, waiting.ancestry)) || named
    const text = { title, content, contentText }
    if (isSameText(note, text) && !mayBeShown) return
    const baseVersion = waiting.baseVersion ?? note.version
    const contentFormat = (!isTitleAlone && waiting.contentFormat) || note.contentFormat
    adopt(session, { ...text, baseVersion, contentFormat, isTitleAlone })
    const isOlder = baseVersion < note.version || hasUnsentTextOfOthers(note)
    if (isOlder && contentFormat === note.contentFormat && !isTitleAlone) {
      void showJoined(session, note)
      return
    }
  }
  showUnsaved(session)
}

async function showReadAgain(session: NoteSession, reading: Promise<Note>): Promise<void> {
  const { turn } = session
  session.setFlags({ isCheckingDraft: true })
  const note = await reading.catch(() => session.note)
  session.setFlags({ isCheckingDraft: false })
  if (session.turn !== turn || session.unsaved || !session.isShown) return
  session.put(note)
  showUnsentText(session)
  // What has arrived meanwhile may be newer than this device knows.
  void checkVersion(session, 'queue')
}

/** Others have written in the note, too, here or elsewhere: nobody is to write in a text that lacks the rest. */
async function showJoined(session: NoteSession, note: Note): Promise<void> {
  const { unsaved, turn } = session
  if (!unsaved) return
  session.setFlags({ isCheckingDraft: true })
  const { title, content, contentText, contentFormat, baseVersion } = unsaved
  const text: NotePayload = { title, content, contentText, contentFormat }
  const ancestry = ancestryOf(note.id, baseVersion)
  const rebased = await rebaseOrMerge(text, ancestry, note, { isUnattended: true }).catch(() => null)
  session.setFlags({ isCheckingDraft: false })
  // A save of it may have ended meanwhile, well or not.
  if (session.turn !== turn || !session.unsaved) return
  if (rebased && rebased.kind !== 'conflict' && hasUnsentTextOfOthers(note)) addUnsentToAncestry(note.id, note.version)
  if (rebased?.kind === 'delivered') session.unsaved = null
  if (rebased?.kind === 'send') {
    // Some of it may be on the server already, which this device's copy can't know.
    const passed = ancestry && extendAncestry(ancestry, text)
    rememberAncestry(note.id, note.version, mergeAncestry(passed, ancestryOf(note.id, note.version), true))
    const { title = note.title, content = note.content, contentText = note.contentText } = rebased.payload
    adopt(session, { ...unsaved, title, content, contentText, baseVersion: note.version })
  }
  showUnsaved(session)
}

const isSameText = (a: NoteText, b: NoteText) => a.title === b.title && a.content === b.content

function adopt(session: NoteSession, text: Omit<UnsavedText, 'isQueued'>): void {
  session.turn += 1
  session.unsaved = { ...text, isQueued: false }
}

/**
 * On the version it was written against, so that newer text on the server is noticed, and in its own format: the note may
 * have been converted since, and then gets another editor here.
 */
function showUnsaved(session: NoteSession): void {
  if (!session.unsaved) return
  const { title, content, contentText, contentFormat, baseVersion } = session.unsaved
  session.put({ ...session.note, title, content, contentText, contentFormat, version: baseVersion })
  void saveAgain(session, { mayBeQueued: true, mayBeSaving: true })
}

/** When the note opens for editing. The function returned ends it; an unanswered question comes again next time. */
export function offerDraft(session: NoteSession): () => void {
  let isCurrent = true
  const draft = session.unsaved ? null : loadDraft(session.noteId)
  // This page's own text is on its way.
  if (!draft || draft.page === pageId || (!holdsTitleAlone(draft) && isTakenElsewhere(draft))) return () => {}
  const compare = async () => {
    session.setFlags({ isCheckingDraft: true })
    const server = await readServerCopy(session.noteId)
    // A title needs no server to be joined.
    const known = server ?? (isAboutTitle(draft, session.note) ? session.note : null)
    const rest = known && (await findRest(draft, known))
    if (!isCurrent) return
    const { version, updatedAt, content, title } = server ?? session.note
    if (server && version > session.note.version) showServerNote(session, server)
    const isArrived = rest?.kind === 'delivered' || (draft.content === content && draft.title === title)
    /** Another window may have taken it by now: its words come from there. */
    const isLeft = () => loadDraft(session.noteId)?.savedAt === draft.savedAt
    if (isArrived) forceClearDraft(session.noteId, draft.page)
    // Nobody else has written in the same place: there is nothing to decide.
    else if (known && rest) isLeft() && goOnFrom(session, draft, known, rest.payload)
    else if (shouldOfferRestore(draft, version, updatedAt, content, title)) {
      traceStep(draft.noteId, 'draft.offered', { draft, server: server ?? session.note })
      // Behind the question, its writer looks at the note.
      session.show()
      const discards = await askToDiscard(draft, server ?? session.note)
      if (!isCurrent) return
      if (isLeft() && !discards) restore(session, draft)
      else if (isLeft()) {
        discardDraft(draft)
        // This device's copy of the note may hold that text already.
        if (server && isSameText(session.note, draft)) showServerNote(session, server)
      }
    }
    session.setFlags({ isCheckingDraft: false })
  }
  void compare()
  return () => {
    isCurrent = false
    session.setFlags({ isCheckingDraft: false })
  }
}

async function readServerCopy(noteId: string): Promise<Note | null> {
  const patience = new Promise<null>((resolve) => setTimeout(() => resolve(null), serverTimeout))
  return Promise.race([readNoteFromServer(noteId).catch(() => null), patience])
}

type Rest = { kind: 'delivered'; payload?: undefined } | { kind: 'send'; payload: Partial<NoteText> }

/**
 * What of the draft the server lacks, beside what others have written since. null: both wrote in the same place, or half a
 * title has nothing left to go on from.
 */
async function findRest(draft: NoteDraft, server: Note): Promise<Rest | null> {
  const { ancestry, title } = draft
  if (isAboutTitle(draft, server)) {
    const joined = mergeNoteTitleUnlessOlder(server, title, draft)
    if (joined === null || isCompletelyRenamed(ancestry?.base?.titleText ?? '', server.title)) return null
    return joined === server.title ? { kind: 'delivered' } : { kind: 'send', payload: { title: joined } }
  }
  const text: Partial<NoteText> = draftTextFor(draft, server)
  const rebased = await rebaseOrMerge(text, ancestry, server, { isUnattended: true })
  return rebased.kind === 'conflict' ? null : rebased
}

/** The text has long been saved, and the title was still being typed. */
const isAboutTitle = (draft: NoteDraft, note: Note) => holdsTitleAlone(draft) || draft.content === note.content

function askToDiscard(draft: NoteDraft, note: Note): Promise<boolean> {
  const { savedAt, contentText, title, ancestry } = draft
  const time = formatDayAndTime(savedAt)
  if (isAboutTitle(draft, note)) {
    const isNamedAnew = !descendsFrom(ancestry, 'title', note.title)
    return showConfirmDialog({
      title: t('pane.titleDraftFound'),
      description: t('pane.titleDraft', { time, typed: title, title: note.title }),
      confirmText: t('pane.titleDraftDiscard'),
      cancelText: t(isNamedAnew ? 'pane.titleDraftRestore' : 'editor.draftRestore'),
      danger: true,
    })
  }
  const text = contentText.trim()
  const excerpt = text.length > maxExcerptLength ? `…${text.slice(-maxExcerptLength)}` : text
  const written = t('pane.draftWritten', { time })
  return showConfirmDialog({
    title: t('editor.draftFound'),
    description: excerpt ? `${written}\n\n${excerpt}` : written,
    confirmText: t('editor.draftDiscard'),
    cancelText: t('editor.draftRestore'),
    danger: true,
  })
}

/** `rest`: the draft's words as they stand beside the changes of others. */
function goOnFrom(session: NoteSession, draft: NoteDraft, server: Note, rest: Partial<NoteText>): void {
  takeOverDraft(draft)
  const { title, content, contentText, contentFormat, version: baseVersion } = { ...server, ...rest }
  const isTitleAlone = rest.content === undefined
  adopt(session, { title, content, contentText, contentFormat, baseVersion, isTitleAlone })
  showUnsaved(session)
}

function restore(session: NoteSession, draft: NoteDraft): void {
  takeOverDraft(draft)
  const { note } = session
  const { title, editorMode } = draft
  const isTitleAlone = isAboutTitle(draft, note)
  const { content, contentText } = isTitleAlone ? note : draft
  const baseVersion = isTitleAlone ? note.version : draft.baseVersion
  const isSameEditor = editorMode === getEditorModeForKind(getEditorKind(note))
  const isWritten = !isSameEditor || (note.contentFormat === 'html' && content !== note.content)
  const contentFormat = isWritten ? (editorMode === 'md' ? 'markdown' : 'tiptap-json') : note.contentFormat
  adopt(session, { title, content, contentText, contentFormat, baseVersion, isTitleAlone })
  showUnsaved(session)
}
