import type { ContentFormat } from '@/api/records'
import { removeConflictRecord } from '../conflicts/records'
import { pageId } from '../device/page'
import { descendsFrom, extendAncestry, forgetOwnTexts, hasContentFields, rememberAncestry } from '../mergeBase/ancestry'
import type { Ancestry, NotePayload } from '../mergeBase/ancestryRecords'
import { keepSent } from '../mergeBase/mergeBases'
import { disown, disowned, enqueueOfflineWrite, withoutText } from '../queue/coalesce'
import {
  changeQueue,
  isVersionConflictItem,
  loadOfflineQueue,
  type OfflineQueueItem,
  queuedPayloadOf,
} from '../queue/items'
import { findTextToResume, listWaitingTexts } from '../reading/notesWithUnsentText'
import { hasGoneOnFrom } from '../rules'
import { listWaitingSharedNotes } from '../shared/sharedNotes'
import { traceStep } from '../trace'
import {
  forceClearDraft,
  holdsTitleAlone,
  isNewerText,
  loadDraft,
  type NoteDraft,
  readDraft,
  takeOverDraft,
} from './drafts'

/** Text of a note that the server has not confirmed. */
export interface QueuedText extends Omit<NotePayload, 'version'> {
  /** The server version the text was written against. Absent for a title alone, which fits any version. */
  baseVersion?: number
  /** Of a title alone. */
  ancestry?: Ancestry | undefined
}

/** The notes for which something waits for the server, in this moment. What this device has of them is not to be replaced. */
export function notesWithUnsentChanges(): ReadonlySet<string> {
  return new Set([...loadOfflineQueue().map(({ noteId }) => noteId), ...listWaitingSharedNotes()])
}

/**
 * The newest text of the note that still waits for the server, to be shown without asking, unless another window looks
 * after it. From now on it is this page's: later writes merge into it, and a confirmed save ends its wait.
 */
export function takeOverQueuedText(noteId: string): QueuedText | null {
  leaveConflicts(noteId)
  forgetOwnTexts(noteId)
  const waiting = findTextToResume(listWaitingTexts(noteId))
  const draft = loadDraft(noteId)
  const isOwnDraft = draft?.page === pageId
  const item = isOwnDraft && waiting?.page !== pageId ? undefined : waiting
  // Typed after the last write was queued, or on its way while the note was left and opened again.
  const isNewerDraft =
    !!draft &&
    (isOwnDraft || draft.page === item?.page) &&
    (!item || isNewerText(draft, { ...item, ...queuedPayloadOf(item) }) || hasGoneOnFrom(draft, queuedPayloadOf(item)))
  // What this page shows is its own; its other texts of the note wait on their own account.
  changeQueue((items) => {
    const owned = items.map((other) => {
      if (other.noteId !== noteId || isVersionConflictItem(other)) return other
      if (other.id === item?.id) return other.page === pageId ? other : { ...other, page: pageId }
      return other.page === pageId ? disown(other) : other
    })
    return owned.some((other, index) => other !== items[index]) ? owned : null
  })
  if (isNewerDraft) {
    takeOverDraft(draft)
    const { title, content, contentText, baseVersion, ancestry } = draft
    const contentFormat: ContentFormat = draft.editorMode === 'md' ? 'markdown' : 'tiptap-json'
    const isTitleAlone = holdsTitleAlone(draft)
    const text = isTitleAlone ? { title } : { title, content, contentText, contentFormat }
    // It is sent even if nobody types on.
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

/** The writer doesn't want this text: it goes from the queue, too. */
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

/** Text in conflict is not shown again, it becomes a copy: what is typed now has nothing to do with it. */
function leaveConflicts(noteId: string): void {
  const own = loadOfflineQueue().filter(
    (item) => item.noteId === noteId && item.page === pageId && isVersionConflictItem(item),
  )
  removeConflictRecord(noteId)
  if (own.length === 0) return
  const ids = own.map(({ id }) => id)
  const isLeft = changeQueue((items) =>
    items.map((item) => (ids.includes(item.id) ? { ...item, page: disowned } : item)),
  )
  const draft = readDraft(noteId)
  if (isLeft && own.some(({ body }) => body?.content === draft?.content)) forceClearDraft(noteId, pageId)
}

/** The newest text of the note that still waits for the server, to be read only: it stays whose it is. */
export function waitingTextOf(noteId: string): Omit<NotePayload, 'version'> | null {
  const [item] = listWaitingTexts(noteId).sort((a, b) => b.writtenAt - a.writtenAt)
  return item ? queuedPayloadOf(item) : null
}

/** Whether text of the note waits for the server, whoever wrote it. */
export function isTextQueued(noteId: string): boolean {
  return loadOfflineQueue().some((item) => item.noteId === noteId && hasContentFields(item.body))
}

/** Whether this device holds this text, or one that its writer has gone on to, as this page's draft or queued write. */
export function isTextKept(noteId: string, text: { title?: string; content?: string }): boolean {
  function holds(stored: NotePayload, ancestry: Ancestry | undefined): boolean {
    return (['title', 'content'] as const).every((field) => {
      const written = text[field]
      return written === undefined || stored[field] === written || descendsFrom(ancestry, field, written)
    })
  }
  const draft = readDraft(noteId)
  return (
    (!!draft && holds(draft, draft.ancestry)) ||
    loadOfflineQueue().some(
      (item) => item.noteId === noteId && item.page === pageId && holds(queuedPayloadOf(item), item.ancestry),
    )
  )
}
