import { replacedRange } from '@/lib/replacedRange'
import type { NotePayload, TextFingerprints } from '../mergeBase/ancestryRecords'
import { contentFingerprint } from '../mergeBase/snapshots'
import { copyToDisk } from './diskCopy'

/*
 * Queue, drafts and conflict records share a few megabytes of local storage. When a write is refused, make room with
 * what exists elsewhere, and never with the only copy of a text.
 */

export type TextPatch = [from: number, to: number, insert: string]

export interface LongTexts {
  content: string
  contentText: string
  /** Which draft it is, as it was written down. */
  record?: string
  /** Makes of the content the text that it grew from, until the browser's database has that (`mergeBase/mergeBases.ts`). */
  grownFrom?: TextPatch | undefined
}

/** The rest of the draft stands here as it is now. */
export interface DraftChange {
  record: string
  about: object
  content: TextPatch
  contentText: TextPatch
}

/** What the server has confirmed. */
export interface ConfirmedFingerprints extends TextFingerprints {
  /** The note's, if this text is all of it. */
  version?: number
}

export const draftPrefix = 'sorna-draft-'
export const draftIndexKey = 'sorna-draft-index'
/** Beside a draft's slot: the fingerprints that the server has confirmed. Spares writing the text again. */
export const confirmedPrefix = 'sorna-confirmed-draft-'
/** Beside a long draft: what was changed in it since it was written down as a whole. */
export const draftChangePrefix = 'sorna-typed-draft-'
export const conflictsKey = 'sorna-note-sync-conflicts:v1'
/** Words of all other features (`unsentStore.ts`). */
export const unsentStorePrefix = 'sorna-kept:v1:'
const lenders = new Set<() => void>()

export function readJson<T>(key: string): T | null {
  try {
    const text = localStorage.getItem(key)
    return text ? (JSON.parse(text) as T) : null
  } catch {
    return null
  }
}

/** Throws when there is no room. */
export function writeKey(key: string, text: string): void {
  localStorage.setItem(key, text)
  copyToDisk(key, text)
}

export function removeKey(key: string): void {
  try {
    if (localStorage.getItem(key) === null) return
    localStorage.removeItem(key)
    copyToDisk(key, null)
  } catch {
    // Unavailable storage holds nothing to remove.
  }
}

/** Windows that write the index in the same moment replace each other's entries: the drafts themselves tell the rest. */
export function readDraftIndex(): string[] {
  const listed = readJson<unknown>(draftIndexKey)
  const slots = new Set(Array.isArray(listed) ? listed.filter((slot): slot is string => typeof slot === 'string') : [])
  try {
    for (const key of Object.keys(localStorage)) {
      if (key.startsWith(draftPrefix) && key !== draftIndexKey) slots.add(key.slice(draftPrefix.length))
    }
  } catch {
    // Unavailable storage holds none.
  }
  return [...slots]
}

/** All that pages have of a note. */
export function listDraftSlots(noteId: string): string[] {
  return [...new Set([noteId, ...readDraftIndex().filter((slot) => slot.startsWith(`${noteId}~`))])]
}

/** `change`: as it is stored. One of an earlier draft says nothing about this one, which was written later. */
export function withDraftChange<T extends LongTexts>(whole: T, change: string | null): T {
  if (!change) return whole
  const { record, about, content, contentText } = JSON.parse(change) as DraftChange
  if (record !== whole.record) return whole
  const texts = { content: changed(whole.content, content), contentText: changed(whole.contentText, contentText) }
  return { ...about, ...texts, record } as T
}

export function createTextPatch(before: string, after: string): TextPatch {
  const { from, to, insert } = replacedRange(before, after)
  return [from, to, insert]
}

export const changed = (text: string, [from, to, insert]: TextPatch) => text.slice(0, from) + insert + text.slice(to)

export function readStoredDraft<T extends LongTexts>(slot: string): T | null {
  const whole = readJson<T>(draftPrefix + slot)
  return whole && withDraftChange(whole, localStorage.getItem(draftChangePrefix + slot))
}

/** Without its draft, a change says nothing: it goes last. */
export function removeStoredDraft(slot: string): void {
  for (const prefix of [draftPrefix, confirmedPrefix, draftChangePrefix]) removeKey(prefix + slot)
}

export function readConfirmed(slot: string, draft: { title?: string; content?: string }): ConfirmedFingerprints | null {
  const confirmed = readJson<ConfirmedFingerprints>(confirmedPrefix + slot)
  if (!confirmed) return null
  const isSame = (['title', 'content'] as const).every((field) => confirmed[field] === contentFingerprint(draft[field]))
  return isSame ? confirmed : null
}

/** Whether the server has confirmed the very text of this slot. */
export function isConfirmedSlot(slot: string, draft: { title?: string; content?: string }): boolean {
  return readConfirmed(slot, draft) !== null
}

/** `lend`: gives up some of what only mirrors the server, when words find no room. */
export function onStorageFull(lend: () => void): void {
  lenders.add(lend)
}

/** Stores a text under a key. Throws the storage's own error when there is no room left to make. */
export function storeText(
  key: string,
  text: string,
  alsoHolds: readonly { noteId: string; body: NotePayload | null }[] = [],
): void {
  let refusal: unknown

  function attempt(): boolean {
    try {
      writeKey(key, text)
      return true
    } catch (error) {
      refusal ??= error
      return false
    }
  }

  if (attempt()) return
  try {
    dropConflictTexts()
  } catch {
    // Nothing gained.
  }
  if (attempt()) return
  for (const lend of lenders) {
    lend()
    if (attempt()) return
  }

  const drafts = readDraftIndex()
    // A change says nothing without the draft that it belongs to.
    .filter((slot) => draftChangePrefix + slot !== key)
    .map((slot) => ({ slot, raw: localStorage.getItem(draftPrefix + slot) }))
    .filter((draft): draft is { slot: string; raw: string } => draft.raw !== null)
    .flatMap(({ slot, raw }) => {
      const draft = readStoredDraft<LongTexts & NotePayload & { noteId: string; savedAt: number }>(slot)
      return draft ? [{ slot, raw, draft }] : []
    })
    .sort((a, b) => a.draft.savedAt - b.draft.savedAt)
  for (const { slot, draft } of drafts) {
    if (!isConfirmedSlot(slot, draft)) continue
    removeStoredDraft(slot)
    if (attempt()) return
  }
  // A draft of the very text that is being stored goes only if that succeeds.
  const doubled = drafts.filter(({ draft }) =>
    alsoHolds.some(
      ({ noteId, body }) => noteId === draft.noteId && body?.content === draft.content && body?.title === draft.title,
    ),
  )
  for (const { slot } of doubled) removeKey(draftPrefix + slot)
  if (doubled.length > 0 && attempt()) {
    for (const { slot } of doubled) removeStoredDraft(slot)
    return
  }
  for (const { slot, raw } of doubled) writeKey(draftPrefix + slot, raw)
  throw refusal
}

/** Conflicted text is also in the queue, and the server's side on the server. */
function dropConflictTexts(): void {
  const records = readJson<Record<string, unknown>[]>(conflictsKey)
  if (!Array.isArray(records)) return
  const slim = records.map((record) =>
    Object.fromEntries(Object.entries(record).filter(([name]) => !/^(local|server)Content/.test(name))),
  )
  writeKey(conflictsKey, JSON.stringify(slim))
}
