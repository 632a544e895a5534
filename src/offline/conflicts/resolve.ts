import { api } from '@/api/client'
import type { ContentFormat, Note } from '@/api/records'
import { t } from '@/i18n'
import { confirmDrafts, forceClearDraft, readDraft } from '../drafts'
import { dispatchToPage, pageId } from '../page'
import { DISOWNED } from '../queue/coalesce'
import {
  isVersionConflictItem,
  loadOfflineQueue,
  type OfflineQueueItem,
  payloadKey,
  queuedPayloadOf,
  removeQueueItem,
} from '../queue/items'
import { withQueueLock } from '../queue/replay'
import { markQueueItemFailed } from '../queue/retry'
import { readNoteFromServer } from '../serverNote'
import { clearOfflineSnapshot } from '../snapshots'
import { deriveConflictCopyId } from './copyId'
import { removeConflictRecord } from './records'

/*
 * A conflict ends with two notes: the server's stays, and the text written here becomes a copy beside it.
 */

export const CONFLICT_AUTO_RESOLVED_EVENT = 'sorna:note-conflict-auto-resolved'

export interface LocalSide {
  title: string
  content: string
  contentText: string
  contentFormat?: ContentFormat
}

export interface ConflictResolvedDetail {
  note: Note
  resolvedLocal: LocalSide
}

export interface ConflictResolutionResult {
  attempted: number
  resolved: number
  failed: number
  failures: { noteId: string; message: string }[]
}

export function conflictCopyTitle(title: string, date: Date): string {
  const two = (value: number) => String(value).padStart(2, '0')
  const day = `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`
  const time = `${day} ${two(date.getHours())}:${two(date.getMinutes())}`
  return t('fixed.offline.conflict.copyTitle', { title: title || t('fixed.offline.conflict.untitled'), time })
}

/** The item's text; its page's draft only if that holds the same edit, stored a moment later. */
export function resolveLocalConflictContent(item: OfflineQueueItem, server: Note): LocalSide {
  const queued = queuedPayloadOf(item)
  const draft = readDraft(item.noteId, item.page)
  const isSameEdit =
    !!draft?.conflicted &&
    draft.baseVersion === item.body?.version &&
    draft.savedAt > (item.writtenAt ?? item.enqueuedAt)
  const local = isSameEdit ? draft : queued
  return {
    title: local.title ?? server.title,
    content: local.content ?? server.content,
    contentText: local.contentText ?? server.contentText,
    contentFormat: queued.contentFormat ?? server.contentFormat,
  }
}

export async function createConflictCopy(item: OfflineQueueItem, server: Note, local: LocalSide): Promise<Note> {
  const id = deriveConflictCopyId(item.id)
  try {
    return await api.createNoteConfirmed({
      id,
      notebookId: server.notebookId,
      workspaceId: server.workspaceId,
      title: conflictCopyTitle(local.title, new Date()),
      content: local.content,
      contentText: local.contentText,
      contentFormat: local.contentFormat ?? server.contentFormat,
    })
  } catch (error) {
    if ((error as { code?: string }).code !== 'NOTE_ID_CONFLICT') throw error
    return readNoteFromServer(id) // from an attempt that broke off afterwards
  }
}

const isSameNote = (local: LocalSide, server: Note) =>
  local.title === server.title &&
  local.content === server.content &&
  local.contentText === server.contentText &&
  (local.contentFormat ?? server.contentFormat ?? 'tiptap-json') === (server.contentFormat ?? 'tiptap-json')

export async function resolveConflictItem(
  item: OfflineQueueItem,
): Promise<ConflictResolvedDetail & { conflictCopy?: Note }> {
  if (!isVersionConflictItem(item)) throw new Error(t('fixed.offline.conflict.notAConflict'))
  const note = await readNoteFromServer(item.noteId).catch((error: { status?: number }) => {
    if (error.status === 404) {
      const message = t('fixed.offline.queue.noteGone')
      markQueueItemFailed(item, 'NOTE_NOT_FOUND', message, { retryable: false, status: 404 })
    }
    throw error
  })
  const resolvedLocal = resolveLocalConflictContent(item, note)
  const conflictCopy = isSameNote(resolvedLocal, note) ? undefined : await createConflictCopy(item, note, resolvedLocal)

  const stored = loadOfflineQueue().find(({ id }) => id === item.id)
  if (!stored || payloadKey(stored) !== payloadKey(item) || !removeQueueItem(item.id)) {
    throw new Error(t('fixed.offline.conflict.changedMeanwhile'))
  }
  const draft = readDraft(item.noteId, item.page)
  if (draft?.conflicted) forceClearDraft(item.noteId, item.page)
  confirmDrafts(item.noteId, resolvedLocal, item.ancestry)
  removeConflictRecord(item.noteId, item.page)
  if (item.page === pageId) clearOfflineSnapshot(item.noteId)
  return { note, conflictCopy, resolvedLocal }
}

/** Resolves every conflicted text, oldest first, each with a copy of its own. */
export function autoResolveVersionConflicts(): Promise<ConflictResolutionResult> {
  return withQueueLock(async () => {
    const items = loadOfflineQueue().filter((item) => item.type === 'updateNote' && isVersionConflictItem(item))
    const result: ConflictResolutionResult = { attempted: items.length, resolved: 0, failed: 0, failures: [] }
    for (const item of items.sort((a, b) => a.enqueuedAt - b.enqueuedAt)) {
      try {
        const { note, resolvedLocal } = await resolveConflictItem(item)
        result.resolved++
        // Only the page that wrote the text may still show it.
        if (item.page !== DISOWNED) dispatchToPage(item.page, CONFLICT_AUTO_RESOLVED_EVENT, { note, resolvedLocal })
      } catch (error) {
        const message = (error as Error | null)?.message || String(error ?? '') || t('fixed.offline.conflict.failed')
        result.failed++
        result.failures.push({ noteId: item.noteId, message })
      }
    }
    return result
  })
}

/** Does the editor hold text that is neither the resolved local side nor the server's note? */
export function hasUnresolvedLocalEdits(
  state: { title?: string; content: string },
  title: string,
  { note, resolvedLocal }: ConflictResolvedDetail,
): boolean {
  const shown = state.title ?? title
  return [resolvedLocal, note].every((side) => side.content !== state.content || side.title !== shown)
}
