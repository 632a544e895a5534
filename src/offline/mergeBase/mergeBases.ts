import { type DBSchema, type IDBPDatabase, openDB } from 'idb'
import type { Note } from '@/api/records'
import type { LocalNote } from '@/api/services'
import { pageId } from '../device/page'
import { changed, type LongTexts, listDraftSlots, readStoredDraft } from '../device/storageQuota'
import type { Ancestry, MergeBaseTexts, MergeFunction, WrittenText } from './ancestryRecords'
import { contentFingerprint } from './snapshots'

/*
 * Merge bases of unsent text, by fingerprint (`ancestry.ts`): the server's text when the edit began, and texts sent
 * since without a response. Changes of two authors can't be merged without them. They are kept in IndexedDB until the
 * server has the text, so that they survive this page.
 */

interface Kept {
  noteId: string
  fingerprint: string
  content: string
  keptAt: number
  /** For text typed on this device: fingerprint of the latest text by others that it is based on. */
  writtenOn?: string
}

interface TextsSchema extends DBSchema {
  texts: { key: string; value: Kept; indexes: { 'by-note': string } }
}

const maxTexts = 12
const maxNotes = 10
/** Texts to keep per note, page and kind. */
const textsKept = 4
/** In ms. Another user of this device may have unsent text that still needs them. */
const usualMaxAge = 7 * 86_400_000
const baseTimeout = 3000 // ms
let opening: Promise<IDBPDatabase<TextsSchema>> | null = null
/** Texts by note and fingerprint, most recently used last. */
const held = new Map<string, Map<string, string>>()
const serverTexts = new Map<string, Map<number, string>>()
/** Merge bases that are about to be written to the database, by note. */
const dueBases = new Map<string, { fingerprint: string; content: string; timer: ReturnType<typeof setTimeout> }>()
/** The texts that this page's own texts are based on, by note and fingerprint, most recent last. */
const written = new Map<string, Map<string, string>>()
/** This page's entries in the database, by slot. `isThere`: the write has completed. */
const kept = new Map<string, { fingerprint: string; isThere: boolean }[]>()

/** Keeps a text in memory until several newer ones of the note have replaced it. */
export function rememberText(noteId: string, content: unknown): void {
  if (typeof content !== 'string') return
  const texts = held.get(noteId) ?? new Map<string, string>()
  const fingerprint = contentFingerprint(content)
  moveToEnd(texts, fingerprint, content, maxTexts)
  moveToEnd(held, noteId, texts, maxNotes)
}

export function rememberServerVersion({ id, version, content }: Pick<Note, 'id' | 'version' | 'content'>): void {
  rememberText(id, content)
  const fingerprint = contentFingerprint(content)
  if (!fingerprint) return
  const versions = serverTexts.get(id) ?? new Map<number, string>()
  moveToEnd(versions, version, fingerprint, maxTexts)
  moveToEnd(serverTexts, id, versions, maxNotes)
}

/**
 * Call before the server's newer text replaces the local copy: it may be the merge base of unsent text whose page was
 * closed before it had stored it.
 */
export function rememberLocalText({ id, content, __earlier }: LocalNote): void {
  rememberText(id, __earlier?.content ?? content)
}

interface TellingDraft extends Pick<LongTexts, 'content' | 'grownFrom'> {
  noteId: string
  ancestry?: Ancestry
}

/** Call before a draft is continued or queued: only the draft may contain its merge base. */
export function rememberDraftMergeBase({ noteId, content, grownFrom }: TellingDraft): void {
  if (grownFrom) rememberText(noteId, changed(content, grownFrom))
}

function moveToEnd<Key, T>(map: Map<Key, T>, key: Key, value: T, most: number): void {
  map.delete(key)
  map.set(key, value)
  for (const oldest of map.keys()) {
    if (map.size <= most) break
    map.delete(oldest)
  }
}

/** Stores the merge base of unsent text in the database, so that it survives the page like the text itself. */
export function keepMergeBase(noteId: string, ancestry: Ancestry | undefined): void {
  const { under, content: base } = ancestry?.base ?? {}
  for (const fingerprint of [under, base]) {
    const content = fingerprint && held.get(noteId)?.get(fingerprint)
    if (content) keepText('base', noteId, { fingerprint, content })
  }
}

/**
 * Like `keepMergeBase`, but delayed, for text that is still being typed: every save changes its merge base, and most
 * saves succeed before it is needed. Returns the merge base until the database has it; the draft must contain it until
 * then. `drafts`: the note's stored drafts, which may be the only place that has it.
 */
export function keepMergeBaseSoon(
  noteId: string,
  ancestry: Ancestry | undefined,
  drafts: readonly TellingDraft[],
): string | undefined {
  const fingerprint = ancestry?.base?.content
  const due = dueBases.get(noteId)
  if (due && due.fingerprint === fingerprint) return due.content
  clearTimeout(due?.timer)
  dueBases.delete(noteId)
  if (!fingerprint || isKept('base', noteId, fingerprint)) return undefined
  if (!held.get(noteId)?.has(fingerprint)) {
    const telling = drafts.find((draft) => draft.grownFrom && draft.ancestry?.base?.content === fingerprint)
    if (telling) rememberDraftMergeBase(telling)
  }
  const content = held.get(noteId)?.get(fingerprint)
  if (!content) return undefined
  const timer = setTimeout(() => flushMergeBase(noteId), baseTimeout)
  dueBases.set(noteId, { fingerprint, content, timer })
  return content
}

/**
 * Writes a delayed merge base at once: a newer text has replaced the local copy, or the base is too long for the draft.
 */
export function flushMergeBase(noteId: string): void {
  const due = dueBases.get(noteId)
  if (!due) return
  clearTimeout(due.timer)
  dueBases.delete(noteId)
  keepText('base', noteId, due)
}

/**
 * Stores a text that is being sent: the server may receive it even if the response is lost. `ancestry`: for text typed
 * on this device, so that all of its windows recognise their own changes.
 */
export function keepSent(noteId: string, content: unknown, ancestry?: Ancestry): void {
  if (typeof content !== 'string') return
  rememberText(noteId, content)
  const base = ancestry?.base?.content
  const fingerprint = contentFingerprint(content)
  if (!base || fingerprint === base) {
    keepText('sent', noteId, { fingerprint, content })
    return
  }
  const own = written.get(noteId) ?? new Map<string, string>()
  const writtenOn = own.get(base) ?? base
  moveToEnd(own, fingerprint, writtenOn, maxTexts)
  moveToEnd(written, noteId, own, maxNotes)
  const others = held.get(noteId)?.get(writtenOn)
  if (others !== undefined) keepText('under', noteId, { fingerprint: writtenOn, content: others })
  keepText('sent', noteId, { fingerprint, content, writtenOn })
}

/**
 * Stores a text that the server has received and merged with others' changes. The editor doesn't show these yet, so
 * later edits are still based on this text, however many are sent in the meantime.
 */
export function keepArrived(noteId: string, content: unknown): void {
  const fingerprint = contentFingerprint(content)
  if (typeof content === 'string' && fingerprint) keepText('arrived', noteId, { fingerprint, content })
}

type Kind = 'base' | 'sent' | 'under' | 'arrived'

const placeOf = (kind: Kind, noteId: string) => `${noteId}:${pageId}:${kind}`

function isKept(kind: Kind, noteId: string, fingerprint: string): boolean {
  const known = kept.get(placeOf(kind, noteId))?.slice(-textsKept)
  return !!known?.some((text) => text.fingerprint === fingerprint && text.isThere)
}

function keepText(
  kind: Kind,
  noteId: string,
  { fingerprint, content, writtenOn }: Omit<Kept, 'noteId' | 'keptAt'>,
): void {
  const place = placeOf(kind, noteId)
  const known = kept.get(place) ?? []
  if (known.slice(-textsKept).some((text) => text.fingerprint === fingerprint)) return
  const now = { fingerprint, isThere: false }
  kept.set(place, [...known, now])
  const text: Kept = { noteId, fingerprint, content, keptAt: Date.now(), ...(writtenOn && { writtenOn }) }
  const key = `${place}:${known.length % textsKept}`
  async function write(): Promise<void> {
    const transaction = (await openTexts()).transaction('texts', 'readwrite', { durability: 'strict' })
    await Promise.all([transaction.store.put(text, key), transaction.done])
    now.isThere = true
  }
  write()
    // Without it, conflicting changes can't be merged and lead to a copy.
    .catch((error) => console.warn('[offline] text not kept:', error))
}

/**
 * Stores the server's text of a collaboratively edited note whose document has unsent changes. If the note is converted
 * to another format before they are sent, they can still be told from the rest, even after the page is closed.
 */
export async function keepSharedMergeBase(noteId: string, content: string): Promise<void> {
  rememberText(noteId, content)
  try {
    const text: Kept = { noteId, fingerprint: contentFingerprint(content) ?? '', content, keptAt: Date.now() }
    const transaction = (await openTexts()).transaction('texts', 'readwrite')
    const putting = transaction.store.put(text, sharedKey(noteId))
    // An explicit commit completes even if the page is closed now.
    transaction.commit()
    await Promise.all([putting, transaction.done])
  } catch (error) {
    console.warn('[offline] text not kept:', error)
  }
}

const sharedKey = (noteId: string) => `${noteId}:shared`

export async function recallSharedMergeBase(noteId: string): Promise<string | undefined> {
  try {
    return (await (await openTexts()).get('texts', sharedKey(noteId)))?.content
  } catch {
    return undefined
  }
}

export async function dropSharedMergeBase(noteId: string): Promise<void> {
  try {
    await (await openTexts()).delete('texts', sharedKey(noteId))
  } catch {
    // The entry expires after a week.
  }
}

function openTexts(): Promise<IDBPDatabase<TextsSchema>> {
  function forget(): void {
    opening = null
  }
  opening ??= openDB<TextsSchema>('sorna-grown-from', 1, {
    upgrade: (db) => void db.createObjectStore('texts').createIndex('by-note', 'noteId'),
    terminated: forget,
  })
  opening.catch(forget)
  return opening
}

interface JoinKind extends Pick<MergeBaseTexts, 'isChangeAlone'> {
  isOtherFormat?: boolean
}

export async function prepareMerge(
  noteId: string,
  ancestry: Ancestry,
  { isOtherFormat, isChangeAlone }: JoinKind = {},
): Promise<MergeFunction> {
  const loading = isOtherFormat
    ? import('../merging/mergeWithConvertedNote').then(({ mergeWithConvertedNote }) => mergeWithConvertedNote)
    : import('../merging/mergeWithServerNote').then(({ mergeWithServerNote }) => mergeWithServerNote)
  const [texts, written, join] = await Promise.all([recallTexts(noteId, ancestry), recallWritten(noteId), loading])
  return (mine, server, isRestEnough) => join(mine, server, { ...texts, written, isChangeAlone }, isRestEnough)
}

async function recallWritten(noteId: string): Promise<WrittenText[]> {
  const texts = await readKept(noteId)
  const byFingerprint = new Map(texts.map(({ fingerprint, content }) => [fingerprint, content]))
  return texts.flatMap(({ content, writtenOn = '' }) => {
    const under = byFingerprint.get(writtenOn)
    return under === undefined ? [] : { content, under }
  })
}

/** Returns the server's text when the edit began. */
export async function recallMergeBase(noteId: string, ancestry: Ancestry | undefined): Promise<string | undefined> {
  return ancestry && (await recallTexts(noteId, ancestry)).base
}

/** Like `recallMergeBase`, without unsent changes of other windows. */
export function recallServerText(noteId: string, ancestry: Ancestry | undefined): Promise<string | undefined> {
  const { content, under = content } = ancestry?.base ?? {}
  return recallMergeBase(noteId, under ? { base: { content: under }, passed: [] } : undefined)
}

/** Returns all known texts that an edit is based on. */
export async function recallTexts(noteId: string, { base, passed }: Ancestry): Promise<MergeBaseTexts> {
  const wanted = new Set([base, ...passed].flatMap((mark) => mark?.content ?? []))
  // The empty text is never stored: its fingerprint is enough.
  const texts = new Map(held.get(noteId)).set(contentFingerprint(''), '')
  const due = dueBases.get(noteId)
  if (due) texts.set(due.fingerprint, due.content)
  if ([...wanted].some((fingerprint) => !texts.has(fingerprint))) {
    for (const text of readTextsUnderDrafts(noteId)) texts.set(contentFingerprint(text), text)
    for (const { fingerprint, content } of await readKept(noteId)) texts.set(fingerprint, content)
  }
  const find = (fingerprint: string | undefined) => (fingerprint === undefined ? undefined : texts.get(fingerprint))
  return {
    base: find(base?.content),
    sent: passed.flatMap(({ content }) => find(content) ?? []),
    earlier: listEarlier(noteId, base?.content),
  }
}

function readTextsUnderDrafts(noteId: string): string[] {
  return listDraftSlots(noteId).flatMap((slot) => {
    const draft = readStoredDraft<LongTexts>(slot)
    return draft?.grownFrom ? changed(draft.content, draft.grownFrom) : []
  })
}

/** The server's texts before this one, oldest first. */
function listEarlier(noteId: string, fingerprint: string | undefined): string[] {
  const versions = [...(serverTexts.get(noteId) ?? [])].sort(([one], [other]) => one - other)
  const at = versions.findLastIndex(([, text]) => text === fingerprint)
  return versions.slice(0, Math.max(at, 0)).flatMap(([, text]) => held.get(noteId)?.get(text) ?? [])
}

async function readKept(noteId: string): Promise<Kept[]> {
  try {
    return await (await openTexts()).getAllFromIndex('texts', 'by-note', noteId)
  } catch {
    return []
  }
}

/** Deletes entries of notes without unsent changes (`isUnsent`) once they are older than `maxAge` (ms). */
export async function dropMergeBases(isUnsent: (noteId: string) => boolean, maxAge = usualMaxAge): Promise<void> {
  try {
    const { store, done } = (await openTexts()).transaction('texts', 'readwrite')
    for (let cursor = await store.openCursor(); cursor; cursor = await cursor.continue()) {
      const { noteId, keptAt } = cursor.value
      if (!isUnsent(noteId) && keptAt <= Date.now() - maxAge) await cursor.delete()
    }
    await done
  } catch (error) {
    console.warn('[offline] old texts stay:', error)
  }
}
