import { type DBSchema, type IDBPDatabase, openDB } from 'idb'
import type { Note } from '@/api/records'
import type { LocalNote } from '@/api/services'
import { pageId } from '../device/page'
import { type LongTexts, listDraftSlots, patch, readStoredDraft } from '../device/storageQuota'
import type { Ancestry, MergeBaseTexts, MergeFunction, TypedText } from './ancestryRecords'
import { contentFingerprint } from './snapshots'

/*
 * Merge bases of unsent text, by fingerprint: the server's text when the edit began, and texts sent since without a
 * response. Kept in IndexedDB until the server has the text: without them, changes of two authors can't be merged.
 */

interface StoredText {
  noteId: string
  fingerprint: string
  content: string
  keptAt: number
  /** For text typed on this device: fingerprint of the latest text by others that it is based on. */
  writtenOn?: string
}

interface TextsSchema extends DBSchema {
  texts: { key: string; value: StoredText; indexes: { 'by-note': string } }
}

const maxTexts = 12
const maxNotes = 10
/** Texts to keep per note, page and kind. */
const maxEntries = 4
/** In ms. Another user of this device may have unsent text that still needs them. */
const defaultMaxAge = 7 * 86_400_000
const baseWriteDelay = 3000 // ms
let opening: Promise<IDBPDatabase<TextsSchema>> | null = null
/** Texts by note and fingerprint, most recently used last. */
const textsByNote = new Map<string, Map<string, string>>()
const serverFingerprints = new Map<string, Map<number, string>>()
/** Merge bases that are about to be written to the database, by note. */
const pendingBases = new Map<string, { fingerprint: string; content: string; timer: ReturnType<typeof setTimeout> }>()
/** The texts that this page's own texts are based on, by note and fingerprint, most recent last. */
const typedTextBases = new Map<string, Map<string, string>>()
/** This page's entries in the database, by slot. `isStored`: the write has completed. */
const storedEntries = new Map<string, { fingerprint: string; isStored: boolean }[]>()

/** Keeps a text in memory until several newer ones of the note have replaced it. */
export function rememberText(noteId: string, content: unknown): void {
  if (typeof content !== 'string') return
  const texts = textsByNote.get(noteId) ?? new Map<string, string>()
  const fingerprint = contentFingerprint(content)
  moveToEnd(texts, fingerprint, content, maxTexts)
  moveToEnd(textsByNote, noteId, texts, maxNotes)
}

export function rememberServerVersion({ id, version, content }: Pick<Note, 'id' | 'version' | 'content'>): void {
  rememberText(id, content)
  const fingerprint = contentFingerprint(content)
  if (!fingerprint) return
  const versions = serverFingerprints.get(id) ?? new Map<number, string>()
  moveToEnd(versions, version, fingerprint, maxTexts)
  moveToEnd(serverFingerprints, id, versions, maxNotes)
}

/** Call before the local copy is replaced: it may be the merge base of unsent text that a closed page hasn't stored. */
export function rememberLocalText({ id, content, __earlier }: LocalNote): void {
  rememberText(id, __earlier?.content ?? content)
}

interface DraftWithMergeBase extends Pick<LongTexts, 'content' | 'grownFrom'> {
  noteId: string
  ancestry?: Ancestry
}

/** Call before a draft is continued or queued: only the draft may contain its merge base. */
export function rememberDraftMergeBase({ noteId, content, grownFrom }: DraftWithMergeBase): void {
  if (grownFrom) rememberText(noteId, patch(content, grownFrom))
}

function moveToEnd<Key, T>(map: Map<Key, T>, key: Key, value: T, maxSize: number): void {
  map.delete(key)
  map.set(key, value)
  for (const oldest of map.keys()) {
    if (map.size <= maxSize) break
    map.delete(oldest)
  }
}

/** Stores the merge base of unsent text in the database, so that it survives the page like the text itself. */
export function keepMergeBase(noteId: string, ancestry: Ancestry | undefined): void {
  const { under, content: base } = ancestry?.base ?? {}
  for (const fingerprint of [under, base]) {
    const content = fingerprint && textsByNote.get(noteId)?.get(fingerprint)
    if (content) keepText('base', noteId, { fingerprint, content })
  }
}

/**
 * Like `keepMergeBase`, but delayed: most saves succeed before it is needed. Returns the merge base until the database
 * has it; the draft must contain it until then. `drafts`: the stored ones, which may be the only place that has it.
 */
export function keepMergeBaseSoon(
  noteId: string,
  ancestry: Ancestry | undefined,
  drafts: readonly DraftWithMergeBase[],
): string | undefined {
  const fingerprint = ancestry?.base?.content
  const pending = pendingBases.get(noteId)
  if (pending && pending.fingerprint === fingerprint) return pending.content
  clearTimeout(pending?.timer)
  pendingBases.delete(noteId)
  if (!fingerprint || hasEntry('base', noteId, fingerprint)) return undefined
  if (!textsByNote.get(noteId)?.has(fingerprint)) {
    const draftWithBase = drafts.find((draft) => draft.grownFrom && draft.ancestry?.base?.content === fingerprint)
    if (draftWithBase) rememberDraftMergeBase(draftWithBase)
  }
  const content = textsByNote.get(noteId)?.get(fingerprint)
  if (!content) return undefined
  const timer = setTimeout(() => flushMergeBase(noteId), baseWriteDelay)
  pendingBases.set(noteId, { fingerprint, content, timer })
  return content
}

/** Writes a delayed merge base at once. Call if the local copy was replaced, or the draft has no room for it. */
export function flushMergeBase(noteId: string): void {
  const pending = pendingBases.get(noteId)
  if (!pending) return
  clearTimeout(pending.timer)
  pendingBases.delete(noteId)
  keepText('base', noteId, pending)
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
  const bases = typedTextBases.get(noteId) ?? new Map<string, string>()
  const writtenOn = bases.get(base) ?? base
  moveToEnd(bases, fingerprint, writtenOn, maxTexts)
  moveToEnd(typedTextBases, noteId, bases, maxNotes)
  const othersText = textsByNote.get(noteId)?.get(writtenOn)
  if (othersText !== undefined) keepText('under', noteId, { fingerprint: writtenOn, content: othersText })
  keepText('sent', noteId, { fingerprint, content, writtenOn })
}

/**
 * Stores a text that the server has received and merged with others' changes. The editor doesn't show these yet, so
 * later edits are still based on this text, however many are sent in the meantime.
 */
export function keepReceived(noteId: string, content: unknown): void {
  const fingerprint = contentFingerprint(content)
  if (typeof content === 'string' && fingerprint) keepText('arrived', noteId, { fingerprint, content })
}

type EntryKind = 'base' | 'sent' | 'under' | 'arrived' // 'under': text by others that a sent text is based on

const slotOf = (kind: EntryKind, noteId: string) => `${noteId}:${pageId}:${kind}`

function hasEntry(kind: EntryKind, noteId: string, fingerprint: string): boolean {
  const entries = storedEntries.get(slotOf(kind, noteId))?.slice(-maxEntries)
  return !!entries?.some((text) => text.fingerprint === fingerprint && text.isStored)
}

function keepText(
  kind: EntryKind,
  noteId: string,
  { fingerprint, content, writtenOn }: Omit<StoredText, 'noteId' | 'keptAt'>,
): void {
  const slot = slotOf(kind, noteId)
  const entries = storedEntries.get(slot) ?? []
  if (entries.slice(-maxEntries).some((text) => text.fingerprint === fingerprint)) return
  const entry = { fingerprint, isStored: false }
  storedEntries.set(slot, [...entries, entry])
  const text: StoredText = { noteId, fingerprint, content, keptAt: Date.now(), ...(writtenOn && { writtenOn }) }
  const key = `${slot}:${entries.length % maxEntries}`
  async function write(): Promise<void> {
    const transaction = (await openTexts()).transaction('texts', 'readwrite', { durability: 'strict' })
    await Promise.all([transaction.store.put(text, key), transaction.done])
    entry.isStored = true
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
    const text: StoredText = { noteId, fingerprint: contentFingerprint(content) ?? '', content, keptAt: Date.now() }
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

interface MergeOptions extends Pick<MergeBaseTexts, 'skipsUnchanged'> {
  isOtherFormat?: boolean
}

export async function prepareMerge(
  noteId: string,
  ancestry: Ancestry,
  { isOtherFormat, skipsUnchanged }: MergeOptions = {},
): Promise<MergeFunction> {
  const loading = isOtherFormat
    ? import('../merging/mergeWithConvertedNote').then(({ mergeWithConvertedNote }) => mergeWithConvertedNote)
    : import('../merging/mergeWithServerNote').then(({ mergeWithServerNote }) => mergeWithServerNote)
  const [texts, typedTexts, merge] = await Promise.all([recallTexts(noteId, ancestry), recallTyped(noteId), loading])
  return (mine, server, canOmitConflicts) =>
    merge(mine, server, { ...texts, typedTexts, skipsUnchanged }, canOmitConflicts)
}

async function recallTyped(noteId: string): Promise<TypedText[]> {
  const texts = await readStoredTexts(noteId)
  const byFingerprint = new Map(texts.map(({ fingerprint, content }) => [fingerprint, content]))
  return texts.flatMap(({ content, writtenOn = '' }) => {
    const base = byFingerprint.get(writtenOn)
    return base === undefined ? [] : { content, base }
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
  const wanted = new Set([base, ...passed].flatMap((fingerprints) => fingerprints?.content ?? []))
  // The empty text is never stored: its fingerprint is enough.
  const texts = new Map(textsByNote.get(noteId)).set(contentFingerprint(''), '')
  const pending = pendingBases.get(noteId)
  if (pending) texts.set(pending.fingerprint, pending.content)
  if ([...wanted].some((fingerprint) => !texts.has(fingerprint))) {
    for (const text of readMergeBasesOfDrafts(noteId)) texts.set(contentFingerprint(text), text)
    for (const { fingerprint, content } of await readStoredTexts(noteId)) texts.set(fingerprint, content)
  }
  const find = (fingerprint: string | undefined) => (fingerprint === undefined ? undefined : texts.get(fingerprint))
  return {
    base: find(base?.content),
    sent: passed.flatMap(({ content }) => find(content) ?? []),
    earlier: listEarlier(noteId, base?.content),
  }
}

function readMergeBasesOfDrafts(noteId: string): string[] {
  return listDraftSlots(noteId).flatMap((slot) => {
    const draft = readStoredDraft<LongTexts>(slot)
    return draft?.grownFrom ? patch(draft.content, draft.grownFrom) : []
  })
}

/** The server's texts before this one, oldest first. */
function listEarlier(noteId: string, fingerprint: string | undefined): string[] {
  const versions = [...(serverFingerprints.get(noteId) ?? [])].sort(([one], [other]) => one - other)
  const index = versions.findLastIndex(([, hash]) => hash === fingerprint)
  return versions.slice(0, Math.max(index, 0)).flatMap(([, hash]) => textsByNote.get(noteId)?.get(hash) ?? [])
}

async function readStoredTexts(noteId: string): Promise<StoredText[]> {
  try {
    return await (await openTexts()).getAllFromIndex('texts', 'by-note', noteId)
  } catch {
    return []
  }
}

/** Deletes entries of notes without unsent changes (`isUnsent`) once they are older than `maxAge` (ms). */
export async function dropMergeBases(isUnsent: (noteId: string) => boolean, maxAge = defaultMaxAge): Promise<void> {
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
