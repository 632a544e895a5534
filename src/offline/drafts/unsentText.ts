import type { ContentFormat } from '@/api/records'
import { removeConflictRecord } from '../conflicts/records'
import { pageId } from '../device/page'
import { descendsFrom, extendAncestry, forgetOwnTexts, hasContentFields, rememberAncestry } from '../mergeBase/ancestry'
import type { Ancestry, NotePayload } from '../mergeBase/ancestryRecords'
import { keepSent } from '../mergeBase/mergeBases'
import { detach, detachedPage, enqueueOfflineWrite, withoutText } from '../queue/coalesce'
import {
  changeQueue,
  isVersionConflictItem,
  loadOfflineQueue,
  type OfflineQueueItem,
  queuedPayloadOf,
} from '../queue/items'
import { findTextToResume, listWaitingTexts } from '../reading/notesWithUnsentText'
import { continuesText } from '../rules'
import { listWaitingSharedNotes } from '../shared/sharedNotes'
import { traceStep } from '../trace'
import {
  forceClearDraft,
  hasOnlyTitleChange,
  isNewerText,
  loadDraft,
  type NoteDraft,
  readDraft,
  takeOverDraft,
} from './drafts'

export interface QueuedText extends Omit<NotePayload, 'version'> {
  /** The server version the text was written against. Absent for a title alone, which fits any version. */
  baseVersion?: number
  /** Only set for a title without text. */
  ancestry?: Ancestry | undefined
}

/** Ids of notes with unsent changes. Their local copies must not be replaced. */
export function notesWithUnsentChanges(): ReadonlySet<string> {
  return new Set([...loadOfflineQueue().map(({ noteId }) => noteId), ...listWaitingSharedNotes()])
}

/**
 * Returns the note's newest unsent text, to be shown without asking, unless it belongs to another open window. It
 * belongs to this page from now on: later writes are merged into it, and a confirmed save removes it from the queue.
 */
export function takeOverQueuedText(noteId: string): QueuedText | null {
  detachConflicts(noteId)
  forgetOwnTexts(noteId)
  const waiting = findTextToResume(listWaitingTexts(noteId))
  const draft = loadDraft(noteId)
  const isOwnDraft = draft?.page === pageId
  const item = isOwnDraft && waiting?.page !== pageId ? undefined : waiting
  // Typed after the last write was queued, or being sent while the note was closed and opened again.
  const isNewerDraft =
    !!draft &&
    (isOwnDraft || draft.page === item?.page) &&
    (!item || isNewerText(draft, { ...item, ...queuedPayloadOf(item) }) || continuesText(draft, queuedPayloadOf(item)))
  // The text shown belongs to this page; its other queued texts of the note are sent separately.
  changeQueue((items) => {
    const updated = items.map((other) => {
      if (other.noteId !== noteId || isVersionConflictItem(other)) return other
      if (other.id === item?.id) return other.page === pageId ? other : { ...other, page: pageId }
      return other.page === pageId ? detach(other) : other
    })
    return updated.some((other, index) => other !== items[index]) ? updated : null
  })
  if (isNewerDraft) {
    takeOverDraft(draft)
    const { title, content, contentText, baseVersion, ancestry } = draft
    const contentFormat: ContentFormat = draft.editorMode === 'md' ? 'markdown' : 'tiptap-json'
    const isTitleAlone = hasOnlyTitleChange(draft)
    const text = isTitleAlone ? { title } : { title, content, contentText, contentFormat }
    // Queue it, so that it is sent even if the user doesn't type anything.
    const body = { ...text, version: baseVersion }
    enqueueOfflineWrite({ type: 'updateNote', noteId, url: `/notes/${noteId}`, method: 'PUT', body })
    return isTitleAlone ? { title, ancestry } : { ...text, baseVersion }
  }
  if (!item) return null
  traceStep(noteId, 'open.onQueued', { queued: item.body, base: item.ancestry?.base })
  const text = queuedPayloadOf(item)
  if (text.content === undefined) return { ...text, ancestry: item.ancestry }
  const baseVersion = item.type === 'createNote' ? 1 : Number(item.body?.version ?? 0)
  rememberAncestry(noteId, baseVersion, extendAncestry(item.ancestry, text))
  keepSent(noteId, text.content, item.ancestry)
  return { ...text, baseVersion }
}

/** Discards a draft that the user has rejected, and removes its text from the queue. */
export function discardDraft(draft: NoteDraft): void {
  const { noteId, content } = draft
  function isDiscarded(item: OfflineQueueItem): boolean {
    return (
      item.noteId === noteId &&
      item.type === 'updateNote' &&
      item.body?.content === content &&
      !isVersionConflictItem(item)
    )
  }
  traceStep(noteId, 'draft.discarded', { draft })
  changeQueue((items) =>
    items.some(isDiscarded) ? items.flatMap((item) => (isDiscarded(item) ? withoutText(item) : [item])) : null,
  )
  forceClearDraft(noteId)
}

/** Detaches text in conflict from this page: it becomes a copy, and later text doesn't continue it. */
function detachConflicts(noteId: string): void {
  const own = loadOfflineQueue().filter(
    (item) => item.noteId === noteId && item.page === pageId && isVersionConflictItem(item),
  )
  removeConflictRecord(noteId)
  if (own.length === 0) return
  const ids = own.map(({ id }) => id)
  const isDetached = changeQueue((items) =>
    items.map((item) => (ids.includes(item.id) ? { ...item, page: detachedPage } : item)),
  )
  const draft = readDraft(noteId)
  if (isDetached && own.some(({ body }) => body?.content === draft?.content)) forceClearDraft(noteId, pageId)
}

/** Returns the note's newest unsent text without taking it over. */
export function findUnsentText(noteId: string): Omit<NotePayload, 'version'> | null {
  const [item] = listWaitingTexts(noteId).sort((a, b) => b.writtenAt - a.writtenAt)
  return item ? queuedPayloadOf(item) : null
}

export function isTextQueued(noteId: string): boolean {
  return loadOfflineQueue().some((item) => item.noteId === noteId && hasContentFields(item.body))
}

/** Whether this text or a later version of it is stored as this page's draft or queued write. */
export function isTextStored(noteId: string, text: { title?: string; content?: string }): boolean {
  function containsText(stored: NotePayload, ancestry: Ancestry | undefined): boolean {
    return (['title', 'content'] as const).every((field) => {
      const written = text[field]
      return written === undefined || stored[field] === written || descendsFrom(ancestry, field, written)
    })
  }
  const draft = readDraft(noteId)
  return (
    (!!draft && containsText(draft, draft.ancestry)) ||
    loadOfflineQueue().some(
      (item) => item.noteId === noteId && item.page === pageId && containsText(queuedPayloadOf(item), item.ancestry),
    )
  )
}
