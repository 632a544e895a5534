import type { Note, NoteListItem } from '@/api/records'
import { wordChanges } from '@/lib/textChanges'
import { mergeTexts } from '@/lib/threeWayMerge'
import { wait } from '@/lib/wait'
import { isOtherPageOpen, pageId } from '../device/page'
import { queueOrphanedDraftsOf } from '../drafts/orphanedDrafts'
import {
  ancestryOf,
  fingerprintsOf,
  hasContentFields,
  mergeAncestry,
  mergeBaseOf,
  mergeNoteTitle,
  rememberAncestry,
  rememberServerText,
  rememberTypedTitle,
} from '../mergeBase/ancestry'
import type { Ancestry } from '../mergeBase/ancestryRecords'
import { keepSent, prepareMerge, recallServerText, recallSharedMergeBase, rememberText } from '../mergeBase/mergeBases'
import {
  hasLeftQueue,
  isVersionConflictItem,
  loadOfflineQueue,
  type OfflineQueueItem,
  queuedPayloadOf,
} from '../queue/items'
import { hasUnsentSharedText } from '../shared/sharedNotes'
import { getNote, toCompleteNote } from '../store/notes'
import { traceStep } from '../trace'

/* Notes with the unsent text of all windows. Each window sends only its own; the others' text is its merge base. */

type TitledNote = Pick<Note, 'id' | 'version' | 'title'>

interface MergedNote {
  note: Note
  ancestry: Ancestry
}

const documentTimeout = 1500
/** The notes last read here with unsent text of other windows, by note id. */
const mergedNotes = new Map<string, MergedNote>()
/** By note id: the note as it was last read, and the id of the queued text that this page continues. */
const lastReads = new Map<string, { copy: Note; resumedId: string | undefined }>()

/** The note's unsent texts, in the order in which they are sent. */
export function listWaitingTexts(noteId: string): OfflineQueueItem[] {
  return loadOfflineQueue().filter(
    (item) => item.noteId === noteId && !isVersionConflictItem(item) && hasContentFields(item.body),
  )
}

/** Returns the text that this page continues when it opens the note: its own, or else the newest of a closed page. */
export function findTextToResume(waiting: readonly OfflineQueueItem[]): OfflineQueueItem | undefined {
  const byTime = [...waiting].sort((a, b) => a.writtenAt - b.writtenAt)
  return byTime.findLast(({ page }) => page === pageId) ?? byTime.findLast(({ page }) => !isOtherPageOpen(page))
}

/**
 * Returns the local copy of a note, merged with all unsent text except the one that this page continues. If closed
 * windows have left drafts, try the server first: its text shows whether they still apply.
 */
export async function localNoteWithUnsentText(localNote: Note): Promise<Note> {
  const copy = await withUnsentDocumentText(localNote)
  mergedNotes.delete(copy.id)
  await queueOrphanedDraftsOf(copy)
  const waiting = listWaitingTexts(copy.id)
  const merged = await mergeUnsentTexts(copy, waiting)
  if (merged) return merged
  /** Whether this page can continue the text. A copy that contains part of it doesn't have the server's text. */
  function isResumable({ page, body }: OfflineQueueItem): boolean {
    return (
      typeof body?.content === 'string' &&
      !isOtherPageOpen(page) &&
      Number(body.version ?? copy.version) >= copy.version
    )
  }
  const content = waiting.some(isResumable) ? undefined : await serverContentOf(copy)
  if (content !== undefined) rememberServerText({ ...copy, content, title: serverTitleOf(copy, waiting) })
  const title = mergeQueuedTitles(copy, waiting)
  return title === copy.title ? copy : { ...copy, title }
}

/** Merges in the shared document's unsent text. Otherwise it would appear when the document opens, a moment later. */
async function withUnsentDocumentText(copy: Note): Promise<Note> {
  if (copy.contentFormat !== 'markdown' || !hasUnsentSharedText(copy.id)) return copy
  // A queued text is sent first and must not include the document's text, or that would be sent twice.
  if (listWaitingTexts(copy.id).some(({ body }) => typeof body?.content === 'string')) return copy
  try {
    const reading = import('../shared/unsentSharedText').then(({ withUnsentSharedText }) => withUnsentSharedText(copy))
    return await Promise.race([reading, wait(documentTimeout).then(() => copy)])
  } catch (error) {
    console.warn('[offline] words still wait in their document:', error)
    return copy
  }
}

/** Returns the server's note merged with all unsent text. On a slow connection, a long text may still be on its way. */
export const serverNoteWithUnsentText = async (server: Note) =>
  (await mergeUnsentTexts(server, listWaitingTexts(server.id))) ?? server

/** The server's content without unsent text of the shared document, which the copy contains; undefined if unknown. */
async function serverContentOf({ id, content }: Note): Promise<string | undefined> {
  return hasUnsentSharedText(id) ? recallSharedMergeBase(id) : content
}

/** The server's title: the copy may have a newer one that wasn't sent yet. */
function serverTitleOf(copy: TitledNote, waiting: readonly OfflineQueueItem[]): string {
  const renames = waiting.filter((item) => typeof item.body?.title === 'string' && versionOf(item) >= copy.version)
  const newest = Math.max(...renames.map(versionOf))
  return renames.findLast((item) => versionOf(item) === newest)?.ancestry?.base?.titleText ?? copy.title
}

const versionOf = ({ body }: OfflineQueueItem) => Number(body?.version ?? 0)

/** Adds unsent titles and texts. Omits notes that an unsent change moves into or out of the trash. */
export function listItemsWithUnsentText(rows: readonly NoteListItem[]): NoteListItem[] {
  const waiting = new Map(loadOfflineQueue().map((item) => [item.noteId, item.blocked ? null : item.body?.isTrashed]))
  const isListed = ({ id, isTrashed }: NoteListItem) => !!(waiting.get(id) ?? isTrashed) === !!isTrashed
  return rows.filter(isListed).map((row) => {
    const texts = waiting.has(row.id) ? listWaitingTexts(row.id) : []
    const newest = texts.findLast(({ body }) => typeof body?.contentText === 'string')
    if (texts.length === 0) return row
    const text = newest && {
      contentText: String(newest.body?.contentText),
      textLength: undefined,
      updatedAt: new Date(newest.writtenAt).toISOString(),
    }
    return { ...row, ...text, title: mergeQueuedTitles(row, texts) }
  })
}

/** Merges a changed title with titles that were entered on this device and not sent yet. */
export function mergeTitleWithUnsent(note: TitledNote, title: string): string {
  return mergeTexts(note.title, title, mergeQueuedTitles(note, listWaitingTexts(note.id)))
}

/** Records a title that was typed on `base`, which may contain unsent words of other windows. */
export function rememberNewTitle(noteId: string, version: number, base: string, title: string): void {
  if (title === base) return
  const takenIn: string[] = []
  let mergedTitle = ancestryOf(noteId, version)?.base?.titleText ?? base
  for (const item of listWaitingTexts(noteId)) {
    const before = mergedTitle
    mergedTitle = applyQueuedTitle({ id: noteId, title: before }, item)
    // Other windows send their words themselves.
    if (item.page !== pageId) takenIn.push(...wordChanges(before, mergedTitle).map(({ insert }) => insert.trim()))
  }
  rememberTypedTitle(noteId, version, { base, title, takenIn: takenIn.filter(Boolean) })
}

/** The title that the server will have once all queued titles were sent and merged in order. */
const mergeQueuedTitles = (copy: TitledNote, waiting: readonly OfflineQueueItem[]): string =>
  waiting.reduce((title, item) => applyQueuedTitle({ id: copy.id, title }, item), serverTitleOf(copy, waiting))

function applyQueuedTitle(note: Pick<Note, 'id' | 'title'>, { body, ancestry }: OfflineQueueItem): string {
  return typeof body?.title === 'string' ? (mergeNoteTitle(note, body.title, ancestry) ?? body.title) : note.title
}

/** Returns null if nothing has changed. Another window may have taken over the text that this page was to continue. */
export function readAgainIfChanged(note: Note): Promise<Note> | null {
  const lastRead = lastReads.get(note.id)
  lastReads.delete(note.id)
  const waiting = listWaitingTexts(note.id)
  const resumed = findTextToResume(waiting)
  const isUnchanged = lastRead
    ? resumed?.id === lastRead.resumedId
    : waiting.every((item) => item === resumed) && !hasLeftQueue(note.id)
  if (isUnchanged) return null
  traceStep(note.id, 'open.again', { shown: note })
  return readNewest(lastRead && hasTextOfOtherWindows(note) ? lastRead.copy : note)
}

async function readNewest(copy: Note): Promise<Note> {
  const stored = toCompleteNote(await getNote(copy.id))
  return localNoteWithUnsentText(stored && stored.version > copy.version ? stored : copy)
}

/** Returns null if the only unsent text is the one that this page continues. */
async function mergeUnsentTexts(copy: Note, waiting: readonly OfflineQueueItem[]): Promise<Note | null> {
  const resumed = findTextToResume(waiting)
  if (waiting.length > 0) lastReads.set(copy.id, { copy, resumedId: resumed?.id })
  else lastReads.delete(copy.id)
  if (!waiting.some((item) => item !== resumed)) return null
  const version = Math.max(copy.version, ...waiting.map(versionOf))
  // The copy may contain this text already. Begin with the text of the server that it is based on.
  const newest = waiting.find((item) => versionOf(item) === version)
  const initialContent = newest ? await recallServerText(copy.id, newest.ancestry) : copy.content
  if (initialContent === undefined) return null
  let note: Note = { ...copy, title: mergeQueuedTitles(copy, waiting), version, content: initialContent }
  let ancestry: Ancestry | undefined
  for (const item of waiting) {
    if (item === resumed || !item.ancestry || typeof item.body?.content !== 'string') continue
    const merged = (await prepareMerge(copy.id, item.ancestry, { skipsUnchanged: true }))(queuedPayloadOf(item), note)
    // If two texts have changed one block, the second one becomes a copy.
    traceStep(copy.id, merged ? 'open.withWaiting' : 'open.withoutClashing', { waiting: item.body, shown: note })
    if (!merged) continue
    note = { ...note, content: merged.content, contentText: merged.contentText }
    keepSent(copy.id, note.content, { base: fingerprintsOf({ content: initialContent }), passed: [] })
    ancestry = mergeAncestry(ancestry, item.ancestry, true)
  }
  if (!ancestry || note.content === initialContent) return null
  rememberText(copy.id, note.content)
  // The server may still have this text when it receives text that is based on that of other windows.
  keepSent(copy.id, initialContent)
  const base = {
    ...mergeBaseOf({ ...note, title: serverTitleOf(copy, waiting) }),
    under: fingerprintsOf({ content: initialContent }).content,
  }
  mergedNotes.set(copy.id, { note, ancestry: mergeAncestry(ancestry, { base, passed: [] }, true) })
  return note
}

/** Whether the note was read with text of other windows that the server may not have yet. */
export function hasTextOfOtherWindows({ id, version, content }: Note): boolean {
  const { note } = mergedNotes.get(id) ?? {}
  return note?.version === version && note.content === content
}

/** Call when the note is shown, not when it is read for a menu or export: later edits are then based on this text. */
export function setMergeBaseToShown(note: Note): void {
  const merged = mergedNotes.get(note.id)
  if (merged && hasTextOfOtherWindows(note)) rememberAncestry(note.id, note.version, merged.ancestry)
}

/** Whether other windows still have to send text that this page's text is based on. */
export function isMergeBaseUnsent(noteId: string): boolean {
  if (!mergedNotes.has(noteId)) return false
  const isWaiting = listWaitingTexts(noteId).some(({ page, blocked }) => page !== pageId && !blocked)
  if (!isWaiting) mergedNotes.delete(noteId)
  return isWaiting
}

/** Call when this page's text was merged with that of other windows, so that theirs isn't treated as its own. */
export function addUnsentToAncestry(noteId: string, version: number): void {
  const merged = mergedNotes.get(noteId)
  if (merged) rememberAncestry(noteId, version, mergeAncestry(ancestryOf(noteId, version), merged.ancestry, true))
}
