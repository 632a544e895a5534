/*
 * Files a text that the server refused and answers whether a note still has such a conflict on
 * this page. A conflict is kept in several places: the merge base, the page's draft, a queue item
 * that is later resolved into a copy, and a record with both versions in local storage. The queue
 * item is what gets resolved; the record serves lookups and fills gaps in later saves. Further
 * saves of a conflicted note go through the same queue step but leave its record as it was. Queue
 * items and records are both looked up by page, so one window's conflict doesn't count as
 * another's.
 */
import { markQueuedResponse } from '@/api/offlineWrites'
import type { Note } from '@/api/records'
import { t } from '@/i18n'
import { pageId } from '../device/page'
import { getOfflineScope, getWriterScope } from '../device/scope'
import { conflictsKey, readJson, removeKey, storeText } from '../device/storageQuota'
import { saveDraftFromPayload } from '../drafts/drafts'
import { ancestryOf } from '../mergeBase/ancestry'
import type { NotePayload } from '../mergeBase/ancestryRecords'
import { keepMergeBase } from '../mergeBase/mergeBases'
import { enqueueConflict, findPredecessor } from '../queue/coalesce'
import {
  type ConflictCopy,
  changeQueue,
  isVersionConflictItem,
  loadOfflineQueue,
  type OfflineQueueItem,
} from '../queue/items'
import { isPastConflict } from '../rules'
import { traceStep } from '../trace'

export type ConflictReason = 'VERSION_CONFLICT' | 'STALE_OFFLINE_BASE'

/** Both versions of a text whose save the server refused because it had a newer version. */
export interface NoteConflictRecord {
  noteId: string
  baseVersion: number
  /**
   * Undefined if no server note was at hand when the conflict was filed.
   */
  serverVersion?: number
  serverUpdatedAt?: string
  localTitle?: string
  /**
   * Undefined if the save didn't include the content, which differs from an empty string: that
   * means the text was cleared.
   */
  localContent?: string
  localContentText?: string
  serverTitle?: string
  serverContent?: string
  serverContentText?: string
  createdAt: number
  reason: ConflictReason
  /**
   * Set together with `scope` when the record is stored; the object that `recordNoteConflict`
   * returns has neither.
   */
  page?: string
  scope?: string
}

/**
 * Applies to each text field separately, in UTF-16 units, so one record can hold four texts of
 * this size.
 */
const maxTextLength = 500_000
/**
 * Shared by all notes, pages and scopes in the list; the oldest records drop out first.
 */
const maxRecords = 20

// ---- the stored list: one record for each note and page, newest first ----

export function findConflictRecord(noteId: string, page: string | undefined = pageId): NoteConflictRecord | undefined {
  // An `undefined` page becomes this page's id through the default, so passing it on from an item
  // without a page finds this page's record.
  return readRecords().find(isRecordOf(noteId, page, getOfflineScope()))
}

function buildConflictRecord(
  noteId: string,
  payload: NotePayload,
  baseVersion: number,
  server: Note | null,
  reason: ConflictReason,
): NoteConflictRecord {
  return {
    noteId,
    baseVersion,
    serverVersion: typeof server?.version === 'number' ? server.version : undefined,
    serverUpdatedAt: server?.updatedAt,
    localTitle: typeof payload.title === 'string' ? payload.title : undefined,
    localContent: truncateText(payload.content),
    localContentText: truncateText(payload.contentText),
    serverTitle: server?.title,
    serverContent: truncateText(server?.content),
    serverContentText: truncateText(server?.contentText),
    createdAt: Date.now(),
    reason,
  }
}

/**
 * Of a text with 500,010 characters, the first 500,000 are kept and the marker is appended. Only
 * the record is shortened: the draft and the queue item are given the full payload.
 */
function truncateText(text: unknown): string | undefined {
  if (typeof text !== 'string') return undefined
  return text.length <= maxTextLength ? text : `${text.slice(0, maxTextLength)}\n\n[Snapshot truncated locally]`
}

/**
 * A missing value or one that isn't an array counts as an empty list. The entries themselves
 * aren't checked.
 */
function readRecords(): NoteConflictRecord[] {
  const records = readJson<unknown>(conflictsKey)
  return Array.isArray(records) ? (records as NoteConflictRecord[]) : []
}

function isRecordOf(noteId: string, page: string | undefined, scope: string): (record: NoteConflictRecord) => boolean {
  return (record) => record.noteId === noteId && record.page === page && record.scope === scope
}

/**
 * Replaces the record with the same note, page and scope, and puts the new one in front, which
 * keeps the list newest first. The cut comes after the replacement: in a full list of 20, a
 * repeated conflict pushes nothing out, while one of another note drops the last record.
 */
function storeConflictRecord(record: NoteConflictRecord): void {
  const stored = { ...record, page: pageId, scope: getWriterScope(record.noteId) }
  const isSame = isRecordOf(stored.noteId, stored.page, stored.scope)
  writeRecords([stored, ...readRecords().filter((other) => !isSame(other))].slice(0, maxRecords))
}

function writeRecords(records: readonly NoteConflictRecord[]): void {
  try {
    if (records.length === 0) removeKey(conflictsKey)
    else storeText(conflictsKey, JSON.stringify(records))
  } catch {
    // The text itself is in the queue: losing the record is harmless.
  }
}

export function removeConflictRecord(noteId: string, page: string | undefined = pageId): void {
  const isRemoved = isRecordOf(noteId, page, getOfflineScope())
  const records = readRecords()
  // The list is written back only if something is removed from it.
  if (records.some(isRemoved)) writeRecords(records.filter((record) => !isRemoved(record)))
}

// ---- open conflicts of this page ----

/** Whether a text of this page will become a copy. Saves based on the server's newer `version` are not in conflict. */
export function hasOpenConflict(noteId: string, version?: number): boolean {
  // The record still counts when no item is queued, for example because the queue couldn't be
  // changed while the conflict was filed.
  const conflict = queuedConflict(noteId) ?? findConflictRecord(noteId)
  return !!conflict && !isPastConflict(version, conflict)
}

function queuedConflict(noteId: string): OfflineQueueItem | undefined {
  return loadOfflineQueue().find(
    (item) => item.noteId === noteId && item.page === pageId && isVersionConflictItem(item),
  )
}

/**
 * Doesn't report whether the queue accepted the text; `holdConflictedSave` does check that.
 */
export function recordNoteConflict(
  noteId: string,
  payload: NotePayload,
  baseVersion: number,
  server: Note | null,
  reason: ConflictReason,
  copy?: ConflictCopy,
): NoteConflictRecord {
  const record = buildConflictRecord(noteId, payload, baseVersion, server, reason)
  const { serverVersion } = record
  traceStep(noteId, 'conflict.filed', { own: payload, base: ancestryOf(noteId, baseVersion)?.base, server })
  // Needed to merge the non-conflicting changes into the note, even after this page is closed.
  keepMergeBase(noteId, ancestryOf(noteId, baseVersion))
  // Draft and queue item get the same `baseVersion`. When the conflict is resolved, the draft's
  // text is used only if its base version equals the version in the item's body.
  saveDraftFromPayload(noteId, payload, baseVersion, { serverVersion })
  recordConflictQueueItem(noteId, { ...payload, version: baseVersion }, serverVersion, copy)
  storeConflictRecord(record)
  return record
}

/**
 * The result tells `holdConflictedSave` whether the text reached the queue.
 */
function recordConflictQueueItem(
  noteId: string,
  payload: NotePayload,
  serverVersion?: number,
  copy?: ConflictCopy,
): boolean {
  const conflict = { noteId, serverVersion, message: t('offline.conflict.kept'), ...(copy && { copy }) }
  // The predecessor is looked up in the queue handed to the callback, so that the search and the
  // change work on the same state.
  return changeQueue(
    (queue) => enqueueConflict(queue, findPredecessor(queue, noteId, payload), conflict, payload),
    getWriterScope(noteId),
  )
}

/** `copy`: the conflict copy of an earlier version of this text, which is extended with this one. */
export function recordVersionConflict(
  noteId: string,
  payload: NotePayload,
  baseVersion: number,
  server: Note | null,
  copy?: ConflictCopy,
): NoteConflictRecord {
  return recordNoteConflict(noteId, payload, baseVersion, server, 'VERSION_CONFLICT', copy)
}

/** Keeps a save of a conflicted note on the device. Returns a response that is marked as queued, not as saved. */
export function holdConflictedSave(noteId: string, payload: NotePayload, baseVersion: number): Partial<Note> {
  const record = findConflictRecord(noteId)
  // With a recorded server version of 7 and a base of 5 this gives 7; without a record or queued
  // item it falls back to 5.
  const serverVersion = record?.serverVersion ?? queuedConflict(noteId)?.serverVersion ?? baseVersion
  traceStep(noteId, 'conflict.held', { own: payload })
  const isDraft = saveDraftFromPayload(noteId, payload, baseVersion, { serverVersion })
  const isQueued = recordConflictQueueItem(noteId, { ...payload, version: baseVersion }, serverVersion)
  // One of the two places is enough to keep the text. The save fails only if both refused it,
  // since reporting it as queued would then lose the text.
  if (!isDraft && !isQueued) throw new DOMException('Local storage is full', 'QuotaExceededError')
  // Tests the type, not truthiness: a title the user has emptied stays empty instead of reverting
  // to the recorded one.
  const textOrRecorded = (value: unknown, recorded: string | undefined) =>
    typeof value === 'string' ? value : (recorded ?? '')
  return markQueuedResponse({
    id: noteId,
    title: textOrRecorded(payload.title, record?.localTitle),
    content: textOrRecorded(payload.content, record?.localContent),
    contentText: textOrRecorded(payload.contentText, record?.localContentText),
    contentFormat: payload.contentFormat ?? 'markdown',
    version: serverVersion,
    updatedAt: record?.serverUpdatedAt ?? new Date().toISOString(),
  })
}
