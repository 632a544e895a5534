import type { Note } from '@/api/records'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { dispatchToPage, pageId } from '../device/page'
import { confirmDrafts, forceClearDraft, readDraft } from '../drafts/drafts'
import { recallServerText } from '../mergeBase/mergeBases'
import { clearOfflineSnapshot } from '../mergeBase/snapshots'
import { detachedPage } from '../queue/coalesce'
import {
  type ConflictCopy,
  isCreationQueued,
  isVersionConflictItem,
  loadOfflineQueue,
  type OfflineQueueItem,
  payloadKey,
  queuedPayloadOf,
  removeQueueItem,
} from '../queue/items'
import { withQueueLock } from '../queue/replay'
import { isNoteInaccessible, readNoteFromServer } from '../reading/serverNote'
import { traceStep } from '../trace'
import { isContinuationOf, type LocalText, recordConflictCopy, storeInCopy } from './copies'
import { copyNotices, messageKeyFor } from './copyNotices'
import { removeConflictRecord } from './records'
import { sendNonConflictingText } from './sendNonConflictingText'

/* The local text becomes a copy, and its changes that don't conflict are also merged into the server's note. */

export interface ConflictResolvedDetail {
  noteId: string
  /** The server's version; null if the author can no longer read the note. */
  note: Note | null
  resolvedLocal: LocalText
  copy?: ConflictCopy
}

interface ConflictResolutionResult {
  attempted: number
  resolved: number
  failed: number
  failures: { noteId: string; message: string }[]
}

/** Resolves every conflicted text, oldest first, with one copy for each page that has written in a note. */
export function autoResolveVersionConflicts(): Promise<ConflictResolutionResult> {
  return withQueueLock(async () => {
    const items = loadOfflineQueue().filter(
      (item) => item.type === 'updateNote' && isVersionConflictItem(item) && !isCreationQueued(item.noteId),
    )
    const result: ConflictResolutionResult = { attempted: items.length, resolved: 0, failed: 0, failures: [] }
    for (const item of items.sort((a, b) => a.enqueuedAt - b.enqueuedAt)) {
      if (isOutdated(item)) {
        traceStep(item.noteId, 'conflict.outgrown', { own: item.body })
        removeQueueItem(item.id)
        result.resolved += 1
        continue
      }
      try {
        const detail = await resolveConflictItem(item)
        result.resolved += 1
        // Only the page that wrote the text may still show it.
        if (item.page !== detachedPage) dispatchToPage(item.page, 'sorna:note-conflict-auto-resolved', detail)
      } catch (error) {
        const message = messageOf(error, t('offline.conflict.failed'))
        result.failed += 1
        result.failures.push({ noteId: item.noteId, message })
      }
    }
    return result
  })
}

async function resolveConflictItem(item: OfflineQueueItem): Promise<ConflictResolvedDetail> {
  if (!isVersionConflictItem(item)) throw new Error(t('offline.conflict.notAConflict'))
  const server = await readNoteFromServer(item.noteId).catch((error) => {
    if (!isNoteInaccessible(error)) throw error
    return null
  })
  const resolvedLocal = resolveLocalConflictContent(item, server)
  const { note, copyNote, copy } = await storeBothVersions(item, server, resolvedLocal)
  if (copyNote) {
    const message = messageKeyFor(note, copyNote)
    copyNotices.save(copyNote.id, { noteId: item.noteId, title: resolvedLocal.title, message, page: item.page })
  }
  const stored = loadOfflineQueue().find(({ id }) => id === item.id)
  if (!stored || payloadKey(stored) !== payloadKey(item) || !removeQueueItem(item.id)) {
    if (copy) recordConflictCopy(item, copy)
    throw new Error(t('offline.conflict.changedMeanwhile'))
  }
  const draft = readDraft(item.noteId, item.page)
  if (draft?.conflicted) forceClearDraft(item.noteId, item.page)
  confirmDrafts(item.noteId, resolvedLocal, item.ancestry)
  removeConflictRecord(item.noteId, item.page)
  if (item.page === pageId) clearOfflineSnapshot(item.noteId)
  return { noteId: item.noteId, note, resolvedLocal, copy }
}

async function storeBothVersions(item: OfflineQueueItem, server: Note | null, local: LocalText) {
  if (server && isSameNote(local, server)) {
    traceStep(item.noteId, 'conflict.same', { own: local, server })
    return { note: server }
  }
  const hasNoNewText = await isWithoutNewText(item, server, local)
  traceStep(item.noteId, hasNoNewText ? 'conflict.saysNothingNew' : 'conflict.copied', { own: local, server })
  const copyResult = hasNoNewText ? {} : await storeInCopy({ item, note: server, local })
  const note = server && (await sendNonConflictingText(server, local, item))
  // Text added to an existing copy is limited to what the note lacks.
  const isPartlyMerged = note !== server && !!copyResult.copy?.kept
  return {
    note,
    ...(isPartlyMerged ? await storeInCopy({ item: { ...item, copy: copyResult.copy }, note, local }) : copyResult),
  }
}

/** Whether the author has only moved, removed or undone something, and written no new text. */
async function isWithoutNewText(
  { noteId, ancestry, copy }: OfflineQueueItem,
  note: Note | null,
  local: LocalText,
): Promise<boolean> {
  const titles = [note?.title, ancestry?.base?.titleText]
  if (!note || copy || !titles.includes(local.title)) return false
  const base = await recallServerText(noteId, ancestry)
  if (base === undefined) return false
  const { hasAdditionalText } = await import('./extendConflictCopy')
  return !hasAdditionalText(local, [base, note.content])
}

/** The item's text; its page's draft only if that holds the same edit, stored a moment later. */
function resolveLocalConflictContent(item: OfflineQueueItem, server: Note | null): LocalText {
  const queued = queuedPayloadOf(item)
  const draft = readDraft(item.noteId, item.page)
  const isSameEdit =
    !!draft?.conflicted &&
    draft.baseVersion === item.body?.version &&
    draft.savedAt > (item.writtenAt ?? item.enqueuedAt)
  const local = isSameEdit ? draft : queued
  return {
    title: local.title ?? server?.title ?? '',
    content: local.content ?? server?.content ?? '',
    contentText: local.contentText ?? server?.contentText ?? '',
    contentFormat: queued.contentFormat ?? server?.contentFormat,
  }
}

function isSameNote(local: LocalText, server: Note): boolean {
  return (
    local.title === server.title &&
    local.content === server.content &&
    local.contentText === server.contentText &&
    (local.contentFormat ?? server.contentFormat ?? 'tiptap-json') === (server.contentFormat ?? 'tiptap-json')
  )
}

/** Whether a later text in conflict continues this one: its copy then contains this text. */
function isOutdated(item: OfflineQueueItem): boolean {
  return loadOfflineQueue().some(
    (other) =>
      other.id !== item.id &&
      other.page === item.page &&
      other.writtenAt >= item.writtenAt &&
      other.body?.content !== item.body?.content &&
      isContinuationOf(other, item),
  )
}

/** Whether the editor shows neither the resolved local text nor the server's. Titles are merged separately. */
export function hasUnresolvedLocalEdits(content: string, { note, resolvedLocal }: ConflictResolvedDetail): boolean {
  return resolvedLocal.content !== content && note?.content !== content
}
