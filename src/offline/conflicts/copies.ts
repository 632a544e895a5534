import { api } from '@/api/client'
import { type ContentFormat, isWritableNote, type Note } from '@/api/records'
import { codeOf, statusOf } from '@/lib/errors'
import { parseServerTimestamp } from '@/lib/serverTime'
import { getOfflineScope } from '../device/scope'
import { fingerprintsOf } from '../mergeBase/ancestry'
import type { MergedText, TextFingerprints } from '../mergeBase/ancestryRecords'
import { keepSent, prepareMerge, recallMergeBase, recallTexts } from '../mergeBase/mergeBases'
import { type ConflictCopy, changeQueue, isVersionConflictItem, type OfflineQueueItem } from '../queue/items'
import { isNoteInaccessible, readNoteFromServer } from '../reading/serverNote'
import { traceStep } from '../trace'
import { conflictCopyTitle, deriveConflictCopyId, withoutCopySuffix } from './copyId'

/*
 * Keeps text that can't be merged in a copy beside the note. Users who edit at the same time share one copy, whose id
 * every page derives alike. The first stores their whole text in it, the others append only what they have written.
 */

export interface LocalText {
  title: string
  content: string
  contentText: string
  contentFormat?: ContentFormat
}

interface UnmergedEdit {
  item: OfflineQueueItem
  /** null: the author can no longer read the note. */
  note: Note | null
  local: LocalText
}

/** Empty if the note and the shared copy already contain all of the text. */
interface CopyResult {
  copyNote?: Note
  copy?: ConflictCopy
}

/** A copy that was last changed longer ago (ms) isn't extended: nobody would look for new text in it. */
const maxCopyAge = 3_600_000
/** Per note and day. The next copy is created when the previous one can't be extended. */
const maxSharedCopies = 5
const maxAttempts = 5

export async function storeInCopy(edit: UnmergedEdit): Promise<CopyResult> {
  const { item, note } = edit
  const result = item.copy && (await extendOwnCopy(item.copy, edit))
  if (result) return result
  if (note && isWritableNote(note)) {
    const { notebookId, workspaceId } = note
    try {
      return await storeInCopyAt({ notebookId, workspaceId }, item.noteId, edit)
    } catch (error) {
      if (!isNoteInaccessible(error)) throw error
    }
  }
  return storeInCopyAt({ notebookId: '' }, `${item.noteId} ${getOfflineScope()}`, edit)
}

type CopyLocation = Pick<Note, 'notebookId'> & Partial<Pick<Note, 'workspaceId'>>

async function storeInCopyAt(location: CopyLocation, key: string, edit: UnmergedEdit): Promise<CopyResult> {
  for (const id of listSharedIds(key)) {
    let copy = await readCopy(id)
    if (!copy) {
      const created = await createCopy(location, id, edit)
      if (created) return created
      // Another client has created it at the same moment.
      copy = await readCopy(id)
    }
    const result = copy && canBeExtended(copy, location) && (await extendCopy(copy, edit))
    if (result) return result
  }
  const id = deriveConflictCopyId(edit.item.id)
  const created = await createCopy(location, id, edit)
  if (created) return created
  // Created by an earlier attempt that was interrupted afterwards.
  const copyNote = await readNoteFromServer(id)
  return { copyNote, copy: { id, made: [fingerprintsOf(copyNote)], kept: 0 } }
}

function listSharedIds(key: string): string[] {
  const day = new Date().toISOString().slice(0, 10)
  return Array.from({ length: maxSharedCopies }, (_, count) => deriveConflictCopyId(`${key} ${day} ${count}`))
}

/** Whether `item` continues the other item's text, in the same conflict. */
export function isContinuationOf({ noteId, ancestry, ...other }: OfflineQueueItem, item: OfflineQueueItem): boolean {
  const { content } = fingerprintsOf(item.body ?? {})
  return (
    noteId === item.noteId &&
    isVersionConflictItem(other) &&
    !!content &&
    !!ancestry?.passed.some((mark) => mark.content === content)
  )
}

/** Stores the copy with the queued texts, so that later text finds it even if the response is lost. */
export function recordConflictCopy(item: OfflineQueueItem, copy: ConflictCopy): void {
  const belongsToCopy = (other: OfflineQueueItem) => other.id === item.id || isContinuationOf(other, item)
  changeQueue((items) => items.map((other) => (belongsToCopy(other) ? { ...other, copy } : other)))
}

async function readCopy(id: string): Promise<Note | null> {
  try {
    return await readNoteFromServer(id)
  } catch (error) {
    if (isNoteInaccessible(error)) return null
    throw error
  }
}

/** Whether the copy is still in its original place and was changed recently. */
function canBeExtended({ notebookId, workspaceId, updatedAt }: Note, location: CopyLocation): boolean {
  const isInPlace = !location.notebookId || notebookId === location.notebookId
  const isInSpace = (workspaceId ?? null) === (location.workspaceId ?? null)
  return isInPlace && isInSpace && Date.now() - parseServerTimestamp(updatedAt) <= maxCopyAge
}

/** Returns null if the id belongs to another user's note. */
async function createCopy(
  location: CopyLocation,
  id: string,
  { item, note, local }: UnmergedEdit,
): Promise<CopyResult | null> {
  const { content, contentText, contentFormat = note?.contentFormat } = local
  const copy = { id, title: conflictCopyTitle(local.title, new Date()), content, contentText, contentFormat }
  const made = [fingerprintsOf(copy)]
  traceStep(id, 'copy.made', { own: copy, of: item.noteId })
  keepSent(id, content)
  recordConflictCopy(item, { id, made })
  try {
    const copyNote = await api.createNoteConfirmed({ ...copy, ...location, copyOf: item.noteId })
    return { copyNote, copy: { id, made, kept: 0 } }
  } catch (error) {
    // Browsers repeat a request when the connection breaks: the existing note may be this very copy.
    if (codeOf(error) === 'NOTE_ID_CONFLICT') return extendOwnCopy({ id, made }, { item, note, local })
    throw error
  }
}

/** Extends the author's existing copy with later text, instead of creating another one or repeating text. */
async function extendOwnCopy({ id, ...copy }: ConflictCopy, edit: UnmergedEdit): Promise<CopyResult | null> {
  const stored = await readCopy(id)
  if (!stored) return null
  const { made = [copy], kept } = copy
  const { content } = fingerprintsOf(stored)
  if (made.some((mark) => mark.content === content)) {
    return extendCopy(stored, edit, { text: stored.content, blocksBefore: kept ?? 0, sentFingerprints: made })
  }
  const text = await recallMergeBase(id, { base: made.at(-1), passed: [] })
  if (text === undefined) return null
  // Until the first response, the copy may be another user's.
  const isOwn = kept !== undefined || (await import('./extendConflictCopy')).beginsWith(stored, text)
  return isOwn ? extendCopy(stored, edit, { text, blocksBefore: kept ?? 0, sentFingerprints: made }) : null
}

/** The copy as it would be if only this author had written in it. */
interface OwnVersion {
  text: string
  blocksBefore: number
  /** The first is a text that the server had; the others were sent, but may not have been received. */
  sentFingerprints: TextFingerprints[]
}

/** Returns null if the copy can't be extended. Never overwrites another user's changes to it. */
async function extendCopy(copyNote: Note, edit: UnmergedEdit, ownVersion?: OwnVersion): Promise<CopyResult | null> {
  const { item, note, local } = edit
  const { base, sent } = await recallTexts(item.noteId, item.ancestry ?? { passed: [] })
  const copyTexts = await recallTexts(copyNote.id, { passed: item.copy?.made ?? [] })
  const mergeBase = { base, sent: [...sent, ...copyTexts.sent] }
  const { countBlocks, extendConflictCopy } = await import('./extendConflictCopy')
  const { noteId, page = '' } = item
  const unmerged = { noteId, page, own: local.content, note: note?.content ?? '', mergeBase }
  let stored = copyNote
  for (let attempt = 1; attempt <= maxAttempts && acceptsText(stored, edit); attempt += 1) {
    const { id, version, contentFormat } = stored
    const previous = ownVersion ?? {
      text: stored.content,
      blocksBefore: countBlocks(stored),
      sentFingerprints: [fingerprintsOf(stored)],
    }
    const title = titleFor(stored, edit, previous)
    const next =
      ownVersion?.blocksBefore === 0
        ? local
        : extendConflictCopy({ ...stored, content: previous.text }, previous.blocksBefore, unmerged)
    const merged = next && (previous.text === stored.content ? next : await mergeWithStored(stored, previous, next))
    if (title === null || !merged) return null
    const fingerprints = fingerprintsOf({ title, content: next.content })
    const copy = { id, made: [fingerprints], kept: previous.blocksBefore }
    if (merged.content === stored.content) return ownVersion || item.copy ? { copyNote: stored, copy } : {}
    for (const text of [stored, next]) keepSent(id, text.content)
    recordConflictCopy(item, { ...copy, made: [...previous.sentFingerprints, fingerprints] })
    const { content, contentText } = merged
    traceStep(id, 'copy.grows', { own: local, joined: merged, copy: stored })
    try {
      const change = { title, content, contentText, contentFormat, version }
      return { copyNote: await api.updateNoteConfirmed(id, change), copy }
    } catch (error) {
      const status = statusOf(error) ?? 0
      if (isNoteInaccessible(error) || status === 413) return null
      if (status !== 409) throw error
      stored = await readNoteFromServer(id)
    }
  }
  return null
}

function acceptsText(copy: Note, { note, local }: UnmergedEdit): boolean {
  return !copy.isTrashed && !copy.isLocked && formatOf(copy) === (local.contentFormat ?? formatOf(note ?? {}))
}

const formatOf = ({ contentFormat }: Partial<Note>) => contentFormat ?? 'tiptap-json'

/** The copy's title, updated if the note was renamed since. null: the copy was renamed, or is another user's. */
function titleFor(
  { title }: Note,
  { note, local }: UnmergedEdit,
  { blocksBefore, sentFingerprints }: OwnVersion,
): string | null {
  if (title.includes(withoutCopySuffix(local.title)) || local.title === note?.title) return title
  const isOwn = blocksBefore === 0 && sentFingerprints.some((mark) => mark.title === fingerprintsOf({ title }).title)
  return isOwn ? conflictCopyTitle(local.title, new Date()) : null
}

async function mergeWithStored(
  stored: Note,
  { sentFingerprints }: OwnVersion,
  { content, contentText }: Pick<Note, 'content' | 'contentText'>,
): Promise<MergedText | null> {
  const [base, ...passed] = sentFingerprints
  const merge = await prepareMerge(stored.id, { base, passed })
  return merge({ content, contentText, contentFormat: stored.contentFormat }, stored)
}
