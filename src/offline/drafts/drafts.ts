import type { ContentFormat, Note } from '@/api/records'
import { parseServerTimestamp } from '@/lib/serverTime'
import { areOtherPagesOpen, isOtherPageOpen, pageId } from '../device/page'
import { getOfflineScope, getWriterScope } from '../device/scope'
import {
  type ConfirmedFingerprints,
  confirmedPrefix,
  createTextPatch,
  type DraftChange,
  draftChangePrefix,
  draftIndexKey,
  draftPrefix,
  isConfirmedSlot,
  type LongTexts,
  listDraftSlots,
  readConfirmed,
  readDraftIndex,
  removeKey,
  removeStoredDraft,
  storeText,
  withDraftChange,
  writeKey,
} from '../device/storageQuota'
import {
  ancestryOf,
  extendAncestry,
  fingerprintsOf,
  hasRemoteChanges,
  isOtherFormat,
  rememberAncestry,
} from '../mergeBase/ancestry'
import type { Ancestry, NotePayload } from '../mergeBase/ancestryRecords'
import { flushMergeBase, keepMergeBaseSoon, rememberDraftMergeBase } from '../mergeBase/mergeBases'
import { isVersionConflictItem, loadOfflineQueue } from '../queue/items'
import { checkDraftDelivered, isOwnVersion } from '../rules'
import { traceStep } from '../trace'

/* Keeps each page's latest text of a note until the server has confirmed it. A slot is the end of a storage key. */

export interface DraftText {
  noteId: string
  editorMode: 'md' | 'tiptap'
  content: string
  contentText: string
  title: string
  /** The server version the text was written against. */
  baseVersion: number
  savedAt: number
}

export interface NoteDraft extends DraftText, Pick<LongTexts, 'grownFrom'> {
  /** The text is known to conflict with a newer server copy. */
  conflicted?: true
  serverVersion?: number
  /** Only the title was changed, and is still being typed. */
  isTitleAlone?: true
  page?: string
  scope?: string
  ancestry?: Ancestry
}

interface DraftSlot {
  slot: string
  draft: NoteDraft
}

type StoredDraft = NoteDraft & { record?: string }

const maxAgeMs = 30 * 86_400_000
const clearingDelay = 10_000 // ms
const minLongText = 50_000
const fullWriteDelay = 4000 // ms, after the last change of a long draft
/** Maximum length of the patch stored with each draft. Longer merge bases are written to IndexedDB at once. */
const maxPatchLength = 10_000
/** Caches the last draft: parsing a long note on every save would slow down typing. */
let lastRead: { raw: string; fullDraft: StoredDraft; change: string | null; draft: NoteDraft } | null = null
let longDraftCount = 0
const fullWriteTimers = new Map<string, ReturnType<typeof setTimeout>>()
const confirmedNotes = new Set<string>() // An unconfirmed draft of these was written after a confirmed save.
const clearTimers = new Map<string, ReturnType<typeof setTimeout>>()

const isOwn = ({ draft }: DraftSlot) => draft.page === pageId

const ownDraft = (noteId: string) => storedDrafts(noteId, getWriterScope(noteId)).find(isOwn) ?? null

function storedDrafts(noteId: string, scope = getOfflineScope()): DraftSlot[] {
  return listDraftSlots(noteId).flatMap((slot) => {
    const draft = readSlot(slot)
    return draft && (draft.scope ?? scope) === scope ? [{ slot, draft }] : []
  })
}

function readSlot(slot: string): NoteDraft | null {
  try {
    const raw = localStorage.getItem(draftPrefix + slot)
    if (!raw) return null
    const change = localStorage.getItem(draftChangePrefix + slot)
    if (lastRead?.raw !== raw || lastRead.change !== change) {
      const fullDraft: StoredDraft = lastRead?.raw === raw ? lastRead.fullDraft : JSON.parse(raw)
      lastRead = { raw, fullDraft, change, draft: withDraftChange(fullDraft, change) }
    }
    return lastRead.draft
  } catch {
    return null
  }
}

/** Two windows may store their first draft of a note at the same time, so each uses its own slot. */
function findFreeSlot(noteId: string): string {
  const isFree = (slot: string) => localStorage.getItem(draftPrefix + slot) === null
  if (!areOtherPagesOpen() && isFree(noteId)) return noteId
  let slot = `${noteId}~${pageId}`
  for (let n = 2; !isFree(slot); n += 1) slot = `${noteId}~${pageId}~${n}`
  return slot
}

function writeSlot(slot: string, draft: NoteDraft): boolean {
  try {
    const index = readDraftIndex()
    // The index first: an entry without a draft is harmless, a draft without an entry would be forgotten.
    if (!index.includes(slot)) storeText(draftIndexKey, JSON.stringify([...index, slot]))
    if (!writeChange(slot, draft)) writeFullDraft(slot, draft)
    // Returning to a text that was confirmed earlier doesn't make it the server's current text.
    removeKey(confirmedPrefix + slot)
    return true
  } catch (error) {
    // Without the merge base, the draft needs less room.
    if (draft.grownFrom) return writeSlot(slot, { ...draft, grownFrom: undefined })
    console.error('[draftStorage] saveDraft failed:', error)
    return false
  }
}

function writeFullDraft(slot: string, draft: NoteDraft): void {
  const isLong = draft.content.length >= minLongText
  const fullDraft: StoredDraft = { ...draft, record: isLong ? `${pageId}:${++longDraftCount}` : undefined }
  const raw = JSON.stringify(fullDraft)
  storeText(draftPrefix + slot, raw)
  removeKey(draftChangePrefix + slot)
  lastRead = { raw, fullDraft, change: null, draft: fullDraft }
}

/**
 * While the user types in a long note, stores only the changes to the last complete draft. Returns `false` if the draft
 * must be stored completely: there is none yet, most of it is new, or the change doesn't fit beside it.
 */
function writeChange(slot: string, draft: NoteDraft): boolean {
  clearTimeout(fullWriteTimers.get(slot))
  fullWriteTimers.delete(slot)
  const { raw = '', fullDraft } = lastRead ?? {}
  if (!fullDraft?.record || draft.content.length < minLongText) return false
  if (localStorage.getItem(draftPrefix + slot) !== raw) return false
  const { content, contentText, ...about } = draft
  const patches = {
    content: createTextPatch(fullDraft.content, content),
    contentText: createTextPatch(fullDraft.contentText, contentText),
  }
  if (patches.content[2].length > content.length / 8) return false
  const change: DraftChange = { record: fullDraft.record, about, ...patches }
  const text = JSON.stringify(change)
  try {
    storeText(draftChangePrefix + slot, text)
  } catch {
    return false
  }
  lastRead = { raw, fullDraft, change: text, draft }
  fullWriteTimers.set(
    slot,
    setTimeout(() => rewriteFullDraft(slot), fullWriteDelay),
  )
  return true
}

function rewriteFullDraft(slot: string): void {
  fullWriteTimers.delete(slot)
  const draft = readSlot(slot)
  if (draft?.page !== pageId || isConfirmedSlot(slot, draft)) return
  try {
    writeFullDraft(slot, draft)
  } catch (error) {
    console.warn('[draftStorage] a draft stays in two parts:', error)
  }
}

function removeSlot(slot: string): void {
  removeStoredDraft(slot)
  const index = readDraftIndex()
  if (!index.includes(slot)) return
  try {
    writeKey(draftIndexKey, JSON.stringify(index.filter((other) => other !== slot)))
  } catch {
    // An entry without a draft is harmless.
  }
}

// ---- saving ----

/** Returns false if the text could not be stored. */
export function saveDraft(text: NoteDraft): boolean {
  const { noteId } = text
  if (!noteId || noteId.startsWith('local-')) return false
  cancelDraftClear(noteId)
  const ancestry = ancestryOf(noteId, text.baseVersion)
  const scope = getWriterScope(noteId)
  const stored = storedDrafts(noteId, scope)
  const own = stored.find(isOwn)
  const drafts = stored.map(({ draft }) => draft)
  const draft: NoteDraft = {
    ...text,
    contentText: text.contentText ?? '',
    title: text.title ?? '',
    page: pageId,
    scope,
    ancestry,
    grownFrom: patchToMergeBase(text, keepMergeBaseSoon(noteId, ancestry, drafts)),
  }
  // No conflict: versions created by this text's own saves, or that appeared while only a title was typed.
  const isExpectedVersion =
    !!own && (own.draft.isTitleAlone || isConfirmedSlot(own.slot, own.draft) || isOwnVersion(own.draft, ancestry?.base))
  const merged = mergeDraftWithPrevious(draft, isExpectedVersion ? undefined : own?.draft)
  if (own && isSameText(own.draft, merged) && own.draft.baseVersion === merged.baseVersion) {
    const states = ['conflicted', 'serverVersion', 'isTitleAlone'] as const
    if (states.every((name) => own.draft[name] === merged[name])) return true
  }
  return writeSlot(own?.slot ?? findFreeSlot(noteId), merged)
}

/** Patch to the merge base, stored with the draft so that it survives if the page is closed. */
function patchToMergeBase({ noteId, content }: DraftText, base: string | undefined): NoteDraft['grownFrom'] {
  if (base === undefined) return undefined
  const patch = createTextPatch(content, base)
  if (patch[2].length <= maxPatchLength) return patch
  flushMergeBase(noteId)
  return undefined
}

/** A text that is saved again on a newer server version than it was written for is in conflict. */
function mergeDraftWithPrevious(draft: NoteDraft, previous: NoteDraft | undefined): NoteDraft {
  if (!previous || !isSameText(draft, previous)) return draft
  const isOnNewerVersion = draft.baseVersion > previous.baseVersion
  const isConflicted = previous.conflicted || draft.conflicted || isOnNewerVersion
  const versions = [previous.serverVersion, draft.serverVersion, isOnNewerVersion ? draft.baseVersion : undefined]
  const serverVersion = Math.max(0, ...versions.filter((version) => version !== undefined))
  return {
    ...draft,
    baseVersion: Math.min(draft.baseVersion, previous.baseVersion),
    ...(isOnNewerVersion && { ancestry: previous.ancestry, grownFrom: previous.grownFrom }),
    conflicted: isConflicted ? true : undefined,
    serverVersion: serverVersion || undefined,
  }
}

function isSameText(a: DraftText, b: DraftText): boolean {
  return a.content === b.content && a.title === b.title && a.contentText === b.contentText
}

/** Stores a title that is still being typed. If the user reverts it, its draft is removed. */
export function saveTypedTitle(text: DraftText, isChanged: boolean): void {
  const own = ownDraft(text.noteId)
  const hasUnsentText = own && !own.draft.isTitleAlone && !isConfirmedSlot(own.slot, own.draft)
  if (hasUnsentText) saveDraft(text)
  else if (isChanged) saveDraft({ ...text, isTitleAlone: true })
  else if (own?.draft.isTitleAlone) removeSlot(own.slot)
}

/** Removes this page's draft once its text is stored elsewhere. A draft with only a title is kept. */
export function dropDraftText(noteId: string): void {
  const own = ownDraft(noteId)
  if (own && !own.draft.isTitleAlone) removeSlot(own.slot)
}

export function saveDraftFromPayload(
  noteId: string,
  payload: NotePayload,
  baseVersion: number,
  conflict?: { serverVersion?: number },
): boolean {
  if (typeof payload.content !== 'string') return false
  return saveDraft({
    noteId,
    editorMode: payload.contentFormat === 'markdown' ? 'md' : 'tiptap',
    content: payload.content,
    contentText: payload.contentText ?? '',
    title: payload.title ?? '',
    baseVersion,
    savedAt: Date.now(),
    ...(conflict && { conflicted: true, serverVersion: conflict.serverVersion }),
  })
}

// ---- reading ----

/** Whether only the title was typed: the content is the server's at that time, and may have changed there since. */
export function hasOnlyTitleChange({ isTitleAlone, content, ancestry }: NoteDraft): boolean {
  const { content: fingerprint } = fingerprintsOf({ content })
  const isUntouched =
    ancestry?.base?.content === fingerprint &&
    ancestry?.passed.every(({ content }) => (content ?? fingerprint) === fingerprint)
  return isTitleAlone === true || !!isUntouched
}

/** The draft's text, ready to be merged into the note, whose format may have changed since. */
export function draftTextFor(
  { title, content, contentText, editorMode }: NoteDraft,
  note: Pick<Note, 'contentFormat'>,
) {
  const writtenFormat: ContentFormat = editorMode === 'md' ? 'markdown' : 'tiptap-json'
  const contentFormat = isOtherFormat({ contentFormat: writtenFormat }, note) ? writtenFormat : note.contentFormat
  return { title, content, contentText, contentFormat }
}

export function readDraft(noteId: string, page: string | undefined = pageId): NoteDraft | null {
  const drafts = storedDrafts(noteId).filter(({ draft }) => draft.page === page)
  return drafts[0]?.draft ?? null
}

/** Returns this page's draft, or else the newest of a closed page; none that is confirmed or in conflict. */
export function loadDraft(noteId: string): NoteDraft | null {
  const conflicts = new Set(
    loadOfflineQueue()
      .filter((item) => item.noteId === noteId && isVersionConflictItem(item))
      .map(({ page }) => page),
  )
  const candidates = storedDrafts(noteId).filter(({ slot, draft }) => {
    if (Date.now() - draft.savedAt > maxAgeMs) {
      removeSlot(slot)
      return false
    }
    if (isConfirmedSlot(slot, draft)) {
      // Its page was closed before it could clear the draft.
      if (draft.page !== pageId && !isOtherPageOpen(draft.page)) removeSlot(slot)
      return false
    }
    if (conflicts.has(draft.page)) return false
    return draft.page === pageId || !isOtherPageOpen(draft.page)
  })
  const rank = ({ draft }: DraftSlot) => (draft.page === pageId ? Number.POSITIVE_INFINITY : draft.savedAt)
  return candidates.sort((a, b) => rank(b) - rank(a))[0]?.draft ?? null
}

/** Removes orphaned drafts of notes that were permanently deleted, so that they aren't restored. */
export function dropOrphanedDrafts(noteIds: readonly string[]): void {
  for (const { noteId, page } of listOrphanedDrafts()) if (noteIds.includes(noteId)) forceClearDraft(noteId, page)
}

/** Drafts of closed pages that no other page sends to the server. */
export function listOrphanedDrafts(scope = getOfflineScope()): NoteDraft[] {
  return readDraftIndex().flatMap((slot) => {
    const draft = readSlot(slot)
    if (!draft?.ancestry || draft.isTitleAlone || draft.conflicted || (draft.scope ?? scope) !== scope) return []
    const isOrphaned = draft.page !== pageId && !isOtherPageOpen(draft.page) && !isConfirmedSlot(slot, draft)
    return isOrphaned && Date.now() - draft.savedAt <= maxAgeMs ? [draft] : []
  })
}

export function shouldOfferRestore(
  draft: NoteDraft | null,
  serverVersion: number,
  serverUpdatedAt: string,
  serverContent?: string,
  serverTitle?: string,
): boolean {
  if (!draft) return false
  if (draft.conflicted) return true
  if (draft.baseVersion > serverVersion) return false
  if (serverContent !== undefined) {
    return draft.content !== serverContent || (serverTitle !== undefined && draft.title !== serverTitle)
  }
  return parseServerTimestamp(serverUpdatedAt) < draft.savedAt
}

/** Makes a closed page's draft this page's own. */
export function takeOverDraft(draft: NoteDraft): void {
  traceStep(draft.noteId, 'draft.takenOver', { draft, base: draft.ancestry?.base })
  rememberDraftMergeBase(draft)
  rememberAncestry(draft.noteId, draft.baseVersion, extendAncestry(draft.ancestry, draft))
  if (draft.page === pageId) return
  const stored = storedDrafts(draft.noteId)
  const source = stored.find((other) => other.draft.page === draft.page)
  if (!source || !writeSlot(source.slot, { ...source.draft, page: pageId })) return
  // A page has one draft per note. This page's own is already confirmed, or it would have been preferred.
  for (const { slot, draft: own } of stored) if (own.page === pageId) removeSlot(slot)
}

// ---- confirmation and clearing ----

function cancelDraftClear(noteId: string): void {
  clearTimeout(clearTimers.get(noteId))
  clearTimers.delete(noteId)
}

type ServerText = Pick<Note, 'version' | 'title' | 'content'>

/** Call when the server has saved this text. Confirms all drafts of it, and of earlier versions of it. */
export function confirmDrafts(noteId: string, text: NotePayload, ancestry?: Ancestry, server?: ServerText): void {
  for (const stored of storedDrafts(noteId)) {
    const rule = checkDraftDelivered(stored.draft, text, ancestry)
    if (!rule) continue
    // Only unusual cases: the trace already has every save.
    if (rule === 'outgrown') traceStep(noteId, 'draft.outgrown', { draft: stored.draft, arrived: text })
    confirmSlot(stored, server)
  }
}

function confirmSlot({ slot, draft }: DraftSlot, server?: ServerText): void {
  const isComplete = server?.content === draft.content && server.title === draft.title
  const confirmed: ConfirmedFingerprints = {
    ...fingerprintsOf(draft),
    ...(isComplete && { version: server.version }),
  }
  try {
    writeKey(confirmedPrefix + slot, JSON.stringify(confirmed))
  } catch {
    // Storage is full: remove the draft instead of marking it as confirmed.
    removeSlot(slot)
  }
}

/** Returns the copy with text that the server has confirmed since: a page closed after a save hasn't updated it. */
export function withConfirmedText<T extends Note>(copy: T): T {
  let newest = copy
  for (const { slot, draft } of storedDrafts(copy.id)) {
    const { version = 0 } = readConfirmed(slot, draft) ?? {}
    const { title, content, contentText, editorMode } = draft
    const contentFormat = editorMode === 'md' ? 'markdown' : 'tiptap-json'
    if (version > newest.version) newest = { ...copy, version, title, content, contentText, contentFormat }
  }
  return newest
}

/** Whether the draft is newer than the other text. With equal timestamps, it is newer if the contents differ. */
export function isNewerText(draft: DraftText, other: { writtenAt: number; content?: string }): boolean {
  return draft.savedAt > other.writtenAt || (draft.savedAt === other.writtenAt && draft.content !== other.content)
}

/** Updates this page's draft after a confirmed save that was sent at `sentAt`. Text typed since stays unconfirmed. */
export function settleDraft(
  confirmed: ServerText & { id: string },
  sent: NotePayload,
  sentAt: number,
  ancestry?: Ancestry,
): void {
  if (sent.content === undefined) return
  cancelDraftClear(confirmed.id)
  confirmedNotes.add(confirmed.id)
  confirmDrafts(confirmed.id, sent, ancestry, confirmed)
  const own = ownDraft(confirmed.id)
  if (!own || own.draft.conflicted || isConfirmedSlot(own.slot, own.draft)) return
  if (own.draft.savedAt < sentAt) {
    traceStep(confirmed.id, 'draft.typedBefore', { draft: own.draft, sent })
    confirmSlot(own)
  } else if (hasRemoteChanges(confirmed, sent)) {
    writeSlot(own.slot, { ...own.draft, ancestry: extendAncestry(own.draft.ancestry, sent) })
  }
}

/** Removes the draft, after a delay if it is confirmed. Returns `false` if it must still be saved, and is kept. */
export function clearDraft(noteId: string): boolean {
  const own = ownDraft(noteId)
  if (!own) return true
  if (!isConfirmedSlot(own.slot, own.draft)) {
    if (confirmedNotes.has(noteId) || own.draft.conflicted) return false
    removeSlot(own.slot)
    return true
  }
  if (!clearTimers.has(noteId)) {
    const timer = setTimeout(() => {
      clearTimers.delete(noteId)
      const remaining = ownDraft(noteId)
      if (remaining && isConfirmedSlot(remaining.slot, remaining.draft)) removeSlot(remaining.slot)
    }, clearingDelay)
    clearTimers.set(noteId, timer)
  }
  return true
}

/** Removes the draft that `loadDraft` returns, even if it is unconfirmed. */
export function forceClearDraft(noteId: string, page = loadDraft(noteId)?.page ?? pageId): void {
  cancelDraftClear(noteId)
  confirmedNotes.delete(noteId)
  for (const { slot, draft } of storedDrafts(noteId)) {
    if (draft.page !== page) continue
    traceStep(noteId, 'draft.dropped', { draft })
    removeSlot(slot)
  }
}
