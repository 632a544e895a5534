import { replacedRange } from '@/lib/replacedRange'
import type { NotePayload, TextFingerprints } from '../mergeBase/ancestryRecords'
import { contentFingerprint } from '../mergeBase/snapshots'
import { copyToDisk } from './diskCopy'

/*
 * Queue, drafts and conflict records share a few megabytes of local storage. When it is full, data that also exists
 * elsewhere is removed, but never the only copy of a text.
 */

export type TextPatch = [from: number, to: number, insert: string]

export interface LongTexts {
  content: string
  contentText: string
  /** Id of the stored draft, to which later changes refer. */
  record?: string
  /** Patch from the content back to its merge base, until IndexedDB has that (`mergeBase/mergeBases.ts`). */
  grownFrom?: TextPatch | undefined
}

/** A patch to a stored draft. `about` contains all of its fields except the long texts. */
export interface DraftChange {
  record: string
  about: object
  content: TextPatch
  contentText: TextPatch
}

export interface ConfirmedFingerprints extends TextFingerprints {
  /** The note's version, if this is its complete text. */
  version?: number
}

export const draftPrefix = 'sorna-draft-'
export const draftIndexKey = 'sorna-draft-index'
/** Fingerprints of a draft's text that the server has confirmed. Stored separately, to avoid rewriting the text. */
export const confirmedPrefix = 'sorna-confirmed-draft-'
/** Changes to a long draft since it was last stored in full. */
export const draftChangePrefix = 'sorna-typed-draft-'
export const conflictsKey = 'sorna-note-sync-conflicts:v1'
/** Unsent content of all other features (`unsentStore.ts`). */
export const unsentStorePrefix = 'sorna-kept:v1:'
const cacheCleaners = new Set<() => void>()

export function readJson<T>(key: string): T | null {
  try {
    const text = localStorage.getItem(key)
    return text ? (JSON.parse(text) as T) : null
  } catch {
    return null
  }
}

/** Throws if the storage is full. */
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

/** Windows that write the index at the same time may lose entries, so the keys of the drafts are listed too. */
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

export function listDraftSlots(noteId: string): string[] {
  return [...new Set([noteId, ...readDraftIndex().filter((slot) => slot.startsWith(`${noteId}~`))])]
}

/** Applies a stored change to its draft. A change that belongs to an earlier draft is ignored. */
export function withDraftChange<T extends LongTexts>(fullDraft: T, change: string | null): T {
  if (!change) return fullDraft
  const { record, about, content, contentText } = JSON.parse(change) as DraftChange
  if (record !== fullDraft.record) return fullDraft
  const texts = {
    content: patch(fullDraft.content, content),
    contentText: patch(fullDraft.contentText, contentText),
  }
  return { ...about, ...texts, record } as T
}

export function createTextPatch(before: string, after: string): TextPatch {
  const { from, to, insert } = replacedRange(before, after)
  return [from, to, insert]
}

export const patch = (text: string, [from, to, insert]: TextPatch) => text.slice(0, from) + insert + text.slice(to)

export function readStoredDraft<T extends LongTexts>(slot: string): T | null {
  const fullDraft = readJson<T>(draftPrefix + slot)
  return fullDraft && withDraftChange(fullDraft, localStorage.getItem(draftChangePrefix + slot))
}

/** Removes a draft, then its change: a change without a draft is ignored. */
export function removeStoredDraft(slot: string): void {
  for (const prefix of [draftPrefix, confirmedPrefix, draftChangePrefix]) removeKey(prefix + slot)
}

export function readConfirmed(slot: string, draft: { title?: string; content?: string }): ConfirmedFingerprints | null {
  const confirmed = readJson<ConfirmedFingerprints>(confirmedPrefix + slot)
  if (!confirmed) return null
  const isSame = (['title', 'content'] as const).every((field) => confirmed[field] === contentFingerprint(draft[field]))
  return isSame ? confirmed : null
}

/** Whether the server has confirmed exactly the text in this slot. */
export function isConfirmedSlot(slot: string, draft: { title?: string; content?: string }): boolean {
  return readConfirmed(slot, draft) !== null
}

/** Registers a function that removes cached server data when there is no room for unsent text. */
export function onStorageFull(clearCache: () => void): void {
  cacheCleaners.add(clearCache)
}

/** Stores a text, removing other data if necessary. Throws the storage's own error if there still isn't enough room. */
export function storeText(
  key: string,
  text: string,
  containedTexts: readonly { noteId: string; body: NotePayload | null }[] = [],
): void {
  let firstError: unknown

  function attempt(): boolean {
    try {
      writeKey(key, text)
      return true
    } catch (error) {
      firstError ??= error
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
  for (const clearCache of cacheCleaners) {
    clearCache()
    if (attempt()) return
  }

  const drafts = readDraftIndex()
    // A change is useless without its draft, which must stay.
    .filter((slot) => draftChangePrefix + slot !== key)
    .flatMap((slot) => {
      const raw = localStorage.getItem(draftPrefix + slot)
      const draft = readStoredDraft<LongTexts & NotePayload & { noteId: string; savedAt: number }>(slot)
      return raw && draft ? [{ slot, raw, draft, isConfirmed: isConfirmedSlot(slot, draft) }] : []
    })
    .sort((a, b) => a.draft.savedAt - b.draft.savedAt)
  for (const { slot, isConfirmed } of drafts) {
    if (!isConfirmed) continue
    removeStoredDraft(slot)
    if (attempt()) return
  }
  // A draft with the same text as the one being stored is removed only if storing succeeds.
  const duplicates = drafts.filter(
    ({ draft, isConfirmed }) =>
      !isConfirmed &&
      containedTexts.some(
        ({ noteId, body }) => noteId === draft.noteId && body?.content === draft.content && body?.title === draft.title,
      ),
  )
  for (const { slot } of duplicates) removeKey(draftPrefix + slot)
  if (duplicates.length > 0 && attempt()) {
    for (const { slot } of duplicates) removeStoredDraft(slot)
    return
  }
  for (const { slot, raw } of duplicates) writeKey(draftPrefix + slot, raw)
  throw firstError
}

/** Removes the texts from conflict records: the local one is also in the queue, the other one on the server. */
function dropConflictTexts(): void {
  const records = readJson<Record<string, unknown>[]>(conflictsKey)
  if (!Array.isArray(records)) return
  const withoutTexts = records.map((record) =>
    Object.fromEntries(Object.entries(record).filter(([name]) => !/^(local|server)Content/.test(name))),
  )
  writeKey(conflictsKey, JSON.stringify(withoutTexts))
}
