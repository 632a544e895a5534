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
import { asComplete, getNote } from '../store/notes'
import { traceStep } from '../trace'

/*
 * Reads notes merged with the unsent text of all windows of this device. Each window still sends only its own text: the
 * text of other windows becomes part of its merge base.
 */

type Named = Pick<Note, 'id' | 'version' | 'title'>

interface Joined {
  note: Note
  ancestry: Ancestry
}

const documentTimeout = 1500
/** The notes last read here with unsent text of other windows, by note id. */
const joinedNotes = new Map<string, Joined>()
/** By note id: the note as it was last read, and the id of the queued text that this page continues. */
const plans = new Map<string, { copy: Note; own: string | undefined }>()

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
export async function localNoteWithUnsentText(read: Note): Promise<Note> {
  const copy = await withDocument(read)
  joinedNotes.delete(copy.id)
  await queueOrphanedDraftsOf(copy)
  const waiting = listWaitingTexts(copy.id)
  const joined = await joinWaiting(copy, waiting)
  if (joined) return joined
  /**
   * Whether this page can continue the queued text. The copy may contain part of it: then it doesn't have the server's
   * text.
   */
  function isOwn({ page, body }: OfflineQueueItem): boolean {
    return (
      typeof body?.content === 'string' &&
      !isOtherPageOpen(page) &&
      Number(body.version ?? copy.version) >= copy.version
    )
  }
  const content = waiting.some(isOwn) ? undefined : await serverContentOf(copy)
  if (content !== undefined) rememberServerText({ ...copy, content, title: serverTitleOf(copy, waiting) })
  const title = titleAsWritten(copy, waiting)
  return title === copy.title ? copy : { ...copy, title }
}

/** Merges in the shared document's unsent text. Otherwise it would appear when the document opens, a moment later. */
async function withDocument(copy: Note): Promise<Note> {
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
  (await joinWaiting(server, listWaitingTexts(server.id))) ?? server

/** The server's content without unsent text of the shared document, which the copy contains; undefined if unknown. */
async function serverContentOf({ id, content }: Note): Promise<string | undefined> {
  return hasUnsentSharedText(id) ? recallSharedMergeBase(id) : content
}

/** The server's title: the copy may have a newer one that wasn't sent yet. */
function serverTitleOf(copy: Named, waiting: readonly OfflineQueueItem[]): string {
  const named = waiting.filter((item) => typeof item.body?.title === 'string' && versionOf(item) >= copy.version)
  const newest = Math.max(...named.map(versionOf))
  return named.findLast((item) => versionOf(item) === newest)?.ancestry?.base?.titleText ?? copy.title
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
    return { ...row, ...text, title: titleAsWritten(row, texts) }
  })
}

/** Merges a changed title with titles that were entered on this device and not sent yet. */
export function mergeTitleWithUnsent(note: Named, title: string): string {
  return mergeTexts(note.title, title, titleAsWritten(note, listWaitingTexts(note.id)))
}

/** Records a title that was typed on `base`, which may contain unsent words of other windows. */
export function rememberNewTitle(noteId: string, version: number, base: string, title: string): void {
  if (title === base) return
  const takenIn: string[] = []
  let named = ancestryOf(noteId, version)?.base?.titleText ?? base
  for (const item of listWaitingTexts(noteId)) {
    const before = named
    named = nameAfter({ id: noteId, title: before }, item)
    // Other windows send their words themselves.
    if (item.page !== pageId) takenIn.push(...wordChanges(before, named).map(({ insert }) => insert.trim()))
  }
  rememberTypedTitle(noteId, version, { base, title, takenIn: takenIn.filter(Boolean) })
}

/** The title that the server will have once all queued titles were sent and merged in order. */
const titleAsWritten = (copy: Named, waiting: readonly OfflineQueueItem[]): string =>
  waiting.reduce((title, item) => nameAfter({ id: copy.id, title }, item), serverTitleOf(copy, waiting))

function nameAfter(note: Pick<Note, 'id' | 'title'>, { body, ancestry }: OfflineQueueItem): string {
  return typeof body?.title === 'string' ? (mergeNoteTitle(note, body.title, ancestry) ?? body.title) : note.title
}

/**
 * Reads the note again if other windows have opened, closed or sent text in the meantime: another window may have taken
 * over the text that this page was to continue, or left text for it. Returns null if nothing has changed.
 */
export function readAgainIfChanged(note: Note): Promise<Note> | null {
  const plan = plans.get(note.id)
  plans.delete(note.id)
  const waiting = listWaitingTexts(note.id)
  const own = findTextToResume(waiting)
  const isSame = plan ? own?.id === plan.own : waiting.every((item) => item === own) && !hasLeftQueue(note.id)
  if (isSame) return null
  traceStep(note.id, 'open.again', { shown: note })
  return readNewest(plan && hasUnsentTextOfOthers(note) ? plan.copy : note)
}

async function readNewest(copy: Note): Promise<Note> {
  const here = asComplete(await getNote(copy.id))
  return localNoteWithUnsentText(here && here.version > copy.version ? here : copy)
}

/** Returns null if the only unsent text is the one that this page continues. */
async function joinWaiting(copy: Note, waiting: readonly OfflineQueueItem[]): Promise<Note | null> {
  const own = findTextToResume(waiting)
  if (waiting.length > 0) plans.set(copy.id, { copy, own: own?.id })
  else plans.delete(copy.id)
  if (!waiting.some((item) => item !== own)) return null
  const version = Math.max(copy.version, ...waiting.map(versionOf))
  // The copy may contain this text already. Begin with the text of the server that it is based on.
  const newest = waiting.find((item) => versionOf(item) === version)
  const start = newest ? await recallServerText(copy.id, newest.ancestry) : copy.content
  if (start === undefined) return null
  let note: Note = { ...copy, title: titleAsWritten(copy, waiting), version, content: start }
  let ancestry: Ancestry | undefined
  for (const item of waiting) {
    if (item === own || !item.ancestry || typeof item.body?.content !== 'string') continue
    const joined = (await prepareMerge(copy.id, item.ancestry, { isChangeAlone: true }))(queuedPayloadOf(item), note)
    // If two texts have changed one block, the second one becomes a copy.
    traceStep(copy.id, joined ? 'open.withWaiting' : 'open.withoutClashing', { waiting: item.body, shown: note })
    if (!joined) continue
    note = { ...note, content: joined.content, contentText: joined.contentText }
    keepSent(copy.id, note.content, { base: fingerprintsOf({ content: start }), passed: [] })
    ancestry = mergeAncestry(ancestry, item.ancestry, true)
  }
  if (!ancestry || note.content === start) return null
  rememberText(copy.id, note.content)
  // The server may still have this text when it receives text that is based on that of other windows.
  keepSent(copy.id, start)
  const base = {
    ...mergeBaseOf({ ...note, title: serverTitleOf(copy, waiting) }),
    under: fingerprintsOf({ content: start }).content,
  }
  joinedNotes.set(copy.id, { note, ancestry: mergeAncestry(ancestry, { base, passed: [] }, true) })
  return note
}

/** Whether the note was read with text of other windows that the server may not have yet. */
export function hasUnsentTextOfOthers({ id, version, content }: Note): boolean {
  const { note } = joinedNotes.get(id) ?? {}
  return note?.version === version && note.content === content
}

/**
 * Call when the note is shown as it was read here: later edits are based on the text of other windows. Don't call it
 * when the note is only read for a menu or an export, since the editor's text may lack that text.
 */
export function setMergeBaseToShown(note: Note): void {
  const joined = joinedNotes.get(note.id)
  if (joined && hasUnsentTextOfOthers(note)) rememberAncestry(note.id, note.version, joined.ancestry)
}

/** Whether other windows still have to send text that this page's text is based on. */
export function isMergeBaseUnsent(noteId: string): boolean {
  if (!joinedNotes.has(noteId)) return false
  const isWaiting = listWaitingTexts(noteId).some(({ page, blocked }) => page !== pageId && !blocked)
  if (!isWaiting) joinedNotes.delete(noteId)
  return isWaiting
}

/** Call when this page's text was merged with that of other windows, so that theirs isn't treated as its own. */
export function addUnsentToAncestry(noteId: string, version: number): void {
  const joined = joinedNotes.get(noteId)
  if (joined) rememberAncestry(noteId, version, mergeAncestry(ancestryOf(noteId, version), joined.ancestry, true))
}
