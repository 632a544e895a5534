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
 * A note as it will stand once the server has all that this device's windows have written in it. Each window brings its
 * own words there: what is typed on those of others grows from them, and doesn't have to bring them along.
 */

type Named = Pick<Note, 'id' | 'version' | 'title'>

interface Joined {
  note: Note
  ancestry: Ancestry
}

const documentTimeout = 1500
/** By note, as it was last read here with words of others. */
const joinedNotes = new Map<string, Joined>()
/** By note, the copy that was last read, and the waiting text that this page was to go on with. */
const plans = new Map<string, { copy: Note; own: string | undefined }>()

/** Texts of the note that wait for the server, in the order in which they go there. */
export function listWaitingTexts(noteId: string): OfflineQueueItem[] {
  return loadOfflineQueue().filter(
    (item) => item.noteId === noteId && !isVersionConflictItem(item) && hasContentFields(item.body),
  )
}

/** The one of them that this page goes on with when it opens the note: its own, else the newest that nobody looks after. */
export function findTextToResume(waiting: readonly OfflineQueueItem[]): OfflineQueueItem | undefined {
  const byTime = [...waiting].sort((a, b) => a.writtenAt - b.writtenAt)
  return byTime.findLast(({ page }) => page === pageId) ?? byTime.findLast(({ page }) => !isOtherPageOpen(page))
}

/**
 * The device's copy of a note, with all that waits for the server beside the text that this page goes on with. Where windows
 * have left drafts, ask the server first: if it is there, it says whether they still fit.
 */
export async function localNoteWithUnsentText(read: Note): Promise<Note> {
  const copy = await withDocument(read)
  joinedNotes.delete(copy.id)
  await queueOrphanedDraftsOf(copy)
  const waiting = listWaitingTexts(copy.id)
  const joined = await joinWaiting(copy, waiting)
  if (joined) return joined
  /**
   * Words of a page that is gone are about to be this page's own, and the copy may hold some of them, too: then only the
   * queue knows what the server had.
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

/** Words that wait in the note's document: it is opened right after the note, whose text is not to change by that. */
async function withDocument(copy: Note): Promise<Note> {
  if (copy.contentFormat !== 'markdown' || !hasUnsentSharedText(copy.id)) return copy
  // A text of the note goes first, and must not take them along: they would arrive twice.
  if (listWaitingTexts(copy.id).some(({ body }) => typeof body?.content === 'string')) return copy
  try {
    const reading = import('../shared/unsentSharedText').then(({ withUnsentSharedText }) => withUnsentSharedText(copy))
    return await Promise.race([reading, wait(documentTimeout).then(() => copy)])
  } catch (error) {
    console.warn('[offline] words still wait in their document:', error)
    return copy
  }
}

/** The server's own copy, with all that it hasn't got yet though it answers: the line may be too weak for a long text. */
export const serverNoteWithUnsentText = async (server: Note) =>
  (await joinWaiting(server, listWaitingTexts(server.id))) ?? server

/** Words that wait in a shared document stand in the copy, too. undefined: nobody knows what the server had under them. */
async function serverContentOf({ id, content }: Note): Promise<string | undefined> {
  return hasUnsentSharedText(id) ? recallSharedMergeBase(id) : content
}

/** The copy may have a name that somebody gave the note here, and that is still news to the server. */
function serverTitleOf(copy: Named, waiting: readonly OfflineQueueItem[]): string {
  const named = waiting.filter((item) => typeof item.body?.title === 'string' && versionOf(item) >= copy.version)
  const newest = Math.max(...named.map(versionOf))
  return named.findLast((item) => versionOf(item) === newest)?.ancestry?.base?.titleText ?? copy.title
}

const versionOf = ({ body }: OfflineQueueItem) => Number(body?.version ?? 0)

/** Rows of a list as the server has them, with the words over them that it hasn't got yet. */
export function listItemsWithUnsentText(rows: readonly NoteListItem[]): NoteListItem[] {
  const waiting = new Set(loadOfflineQueue().map(({ noteId }) => noteId))
  return rows.map((row) => {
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

/** What somebody has made of a note's title, with the names that it was given here and that wait for the server. */
export function mergeTitleWithUnsent(note: Named, title: string): string {
  return mergeTexts(note.title, title, titleAsWritten(note, listWaitingTexts(note.id)))
}

/** `title` was typed on `base`, in which names may stand that other windows have yet to bring to the server. */
export function rememberNewTitle(noteId: string, version: number, base: string, title: string): void {
  if (title === base) return
  const takenIn: string[] = []
  let named = ancestryOf(noteId, version)?.base?.titleText ?? base
  for (const item of listWaitingTexts(noteId)) {
    const before = named
    named = nameAfter({ id: noteId, title: before }, item)
    // Those before it bring their words themselves.
    if (item.page !== pageId) takenIn.push(...wordChanges(before, named).map(({ insert }) => insert.trim()))
  }
  rememberTypedTitle(noteId, version, { base, title, takenIn: takenIn.filter(Boolean) })
}

/** As the server will have it: each name comes there in its turn, and is joined with what it finds. */
const titleAsWritten = (copy: Named, waiting: readonly OfflineQueueItem[]): string =>
  waiting.reduce((title, item) => nameAfter({ id: copy.id, title }, item), serverTitleOf(copy, waiting))

function nameAfter(note: Pick<Note, 'id' | 'title'>, { body, ancestry }: OfflineQueueItem): string {
  return typeof body?.title === 'string' ? (mergeNoteTitle(note, body.title, ancestry) ?? body.title) : note.title
}

/**
 * Windows open, close and send while a note is being read. What this page was to go on with may be another's by now, or have
 * arrived, and the words of a window that has closed meanwhile are this page's own: then the note is read again. null: nothing
 * has changed.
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

/** null: there is nothing beside what this page goes on with. */
async function joinWaiting(copy: Note, waiting: readonly OfflineQueueItem[]): Promise<Note | null> {
  const own = findTextToResume(waiting)
  if (waiting.length > 0) plans.set(copy.id, { copy, own: own?.id })
  else plans.delete(copy.id)
  if (!waiting.some((item) => item !== own)) return null
  const version = Math.max(copy.version, ...waiting.map(versionOf))
  // The copy may hold words that were written on its version.
  const newest = waiting.find((item) => versionOf(item) === version)
  const start = newest ? await recallServerText(copy.id, newest.ancestry) : copy.content
  if (start === undefined) return null
  let note: Note = { ...copy, title: titleAsWritten(copy, waiting), version, content: start }
  let ancestry: Ancestry | undefined
  for (const item of waiting) {
    if (item === own || !item.ancestry || typeof item.body?.content !== 'string') continue
    const joined = (await prepareMerge(copy.id, item.ancestry, { isChangeAlone: true }))(queuedPayloadOf(item), note)
    // Where two have written in one block, the second text becomes a copy.
    traceStep(copy.id, joined ? 'open.withWaiting' : 'open.withoutClashing', { waiting: item.body, shown: note })
    if (!joined) continue
    note = { ...note, content: joined.content, contentText: joined.contentText }
    keepSent(copy.id, note.content, { base: fingerprintsOf({ content: start }), passed: [] })
    ancestry = mergeAncestry(ancestry, item.ancestry, true)
  }
  if (!ancestry || note.content === start) return null
  rememberText(copy.id, note.content)
  // The server may still have it when words come that were typed on those of others.
  keepSent(copy.id, start)
  const base = {
    ...mergeBaseOf({ ...note, title: serverTitleOf(copy, waiting) }),
    under: fingerprintsOf({ content: start }).content,
  }
  joinedNotes.set(copy.id, { note, ancestry: mergeAncestry(ancestry, { base, passed: [] }, true) })
  return note
}

/** Whether the note on screen, as it was read here, holds words of others that the server may lack. */
export function hasUnsentTextOfOthers({ id, version, content }: Note): boolean {
  const { note } = joinedNotes.get(id) ?? {}
  return note?.version === version && note.content === content
}

/**
 * The note comes on screen as it was read here: what is typed on it grows from the words of others. Who only reads it, for a
 * menu or an export, changes nothing for the text on screen, which may lack them.
 */
export function setMergeBaseToShown(note: Note): void {
  const joined = joinedNotes.get(note.id)
  if (joined && hasUnsentTextOfOthers(note)) rememberAncestry(note.id, note.version, joined.ancestry)
}

/** Whether other windows still have to send words that this page's text grew from. */
export function isMergeBaseUnsent(noteId: string): boolean {
  if (!joinedNotes.has(noteId)) return false
  const isWaiting = listWaitingTexts(noteId).some(({ page, blocked }) => page !== pageId && !blocked)
  if (!isWaiting) joinedNotes.delete(noteId)
  return isWaiting
}

/** This page's own text has been joined with the words of others: they aren't its own for that. */
export function addUnsentToAncestry(noteId: string, version: number): void {
  const joined = joinedNotes.get(noteId)
  if (joined) rememberAncestry(noteId, version, mergeAncestry(ancestryOf(noteId, version), joined.ancestry, true))
}
