import { type DBSchema, type IDBPDatabase, openDB } from 'idb'
import type { Note } from '@/api/records'
import type { LocalNote } from '@/api/services'
import { pageId } from '../device/page'
import { changed, type LongTexts, listDraftSlots, readStoredDraft } from '../device/storageQuota'
import type { Ancestry, MergeBaseTexts, MergeFunction, WrittenText } from './ancestryRecords'
import { contentFingerprint } from './snapshots'

/*
 * Texts that unsent words grew from, by their fingerprints (`ancestry.ts`): what the server held when
 * they were begun, and what was sent since without an answer. Two writers' changes can be joined only over them. They lie
 * in the browser's database until the server has the words, whatever happens to this page.
 */

interface Kept {
  noteId: string
  fingerprint: string
  content: string
  keptAt: number
  /** Typed on this device: the last text under it that wasn't. */
  writtenOn?: string
}

interface TextsSchema extends DBSchema {
  texts: { key: string; value: Kept; indexes: { 'by-note': string } }
}

const maxTexts = 12
const maxNotes = 10
/** Of one note by one page, of each kind. */
const textsKept = 4
/** Somebody else who signs in here may have words that wait, too. */
const usualMaxAge = 7 * 86_400_000
const baseTimeout = 3000
let opening: Promise<IDBPDatabase<TextsSchema>> | null = null
/** By note, the last ones used at the end. */
const held = new Map<string, Map<string, string>>()
/** What the server has held, by note: fingerprints of its versions. */
const serverTexts = new Map<string, Map<number, string>>()
/** By note. */
const dueBases = new Map<string, { fingerprint: string; content: string; timer: ReturnType<typeof setTimeout> }>()
/** What this page's own texts were written on, by note and fingerprint, the last ones at the end. */
const written = new Map<string, Map<string, string>>()
/** What this page has in the database, by place. `isThere`: beyond doubt, also if the page dies now. */
const kept = new Map<string, { fingerprint: string; isThere: boolean }[]>()

/** Costs no more than the reference, for as long as few others came since. */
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
 * Before the server's newer text takes its place on this device: words may wait that grew from it, of a page that was gone
 * before it had kept it for them.
 */
export function rememberLocalText({ id, content, __earlier }: LocalNote): void {
  rememberText(id, __earlier?.content ?? content)
}

interface TellingDraft extends Pick<LongTexts, 'content' | 'grownFrom'> {
  noteId: string
  ancestry?: Ancestry
}

/** Before words of a draft are gone on with, or queued: it may be all that knows what they grew from. */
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

/** Words that grew from it are kept on this device: the server's text has to outlive the page like them. */
export function keepMergeBase(noteId: string, ancestry: Ancestry | undefined): void {
  const { under, content: base } = ancestry?.base ?? {}
  for (const fingerprint of [under, base]) {
    const content = fingerprint && held.get(noteId)?.get(fingerprint)
    if (content) keepText('base', noteId, { fingerprint, content })
  }
}

/**
 * The same for words that are still being typed: most are on the server before it would matter, and with each of their
 * saves they grow from another text. Gives it until the database has it: so long, their draft has to tell it. `drafts`: what
 * lies there of the note already, and may be all that knows it.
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

/** At once: others' newer text has taken the place of this device's copy, or the draft can't tell so much. */
export function flushMergeBase(noteId: string): void {
  const due = dueBases.get(noteId)
  if (!due) return
  clearTimeout(due.timer)
  dueBases.delete(noteId)
  keepText('base', noteId, due)
}

/**
 * It may reach the server though its answer doesn't. `ancestry`, of what was typed here: all windows of this device know
 * their words again by what was under them.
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
 * The server has got it and joined it with changes of others, which its writer's editor lacks: what is typed there goes on from
 * it, however many texts are sent meanwhile.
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
    // Without it, two changes of this note end as a note and its copy.
    .catch((error) => console.warn('[offline] text not kept:', error))
}

/**
 * The server's text of a note that is written together, under words that wait in its document. Should the note get another
 * format before they arrive, this tells them from the rest, also after the page has gone.
 */
export async function keepSharedMergeBase(noteId: string, content: string): Promise<void> {
  rememberText(noteId, content)
  try {
    const text: Kept = { noteId, fingerprint: contentFingerprint(content) ?? '', content, keptAt: Date.now() }
    const transaction = (await openTexts()).transaction('texts', 'readwrite')
    const putting = transaction.store.put(text, sharedKey(noteId))
    // Said at once, it is done even if the page ends here.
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
    // It is forgotten after a week.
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

/** What the server held when an edit on this version of the note began. */
export async function recallMergeBase(noteId: string, ancestry: Ancestry | undefined): Promise<string | undefined> {
  return ancestry && (await recallTexts(noteId, ancestry)).base
}

/** The same without what other windows had yet to bring there. */
export function recallServerText(noteId: string, ancestry: Ancestry | undefined): Promise<string | undefined> {
  const { content, under = content } = ancestry?.base ?? {}
  return recallMergeBase(noteId, under ? { base: { content: under }, passed: [] } : undefined)
}

/** What is known of the texts that an edit grew from. */
export async function recallTexts(noteId: string, { base, passed }: Ancestry): Promise<MergeBaseTexts> {
  const wanted = new Set([base, ...passed].flatMap((mark) => mark?.content ?? []))
  // Nothing keeps the empty text: it is known by its fingerprint.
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

/** From the oldest on, what it held before it came to this text. */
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

/** `isUnsent`: something of the note still waits on this device. What was kept of others goes after a week, if not at once. */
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
