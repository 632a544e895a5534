import type { OfflineWrite } from '@/api/services'
import { randomUuid } from '@/lib/randomUuid'
import { pageId } from '../device/page'
import { getWriterScope } from '../device/scope'
import {
  ancestryOf,
  ancestryOfText,
  descendsFrom,
  extendAncestry,
  hasContentFields,
  hasNewerMergeBase,
  hasRemoteChanges,
  isTextField,
  mergeAncestry,
  mergeBaseOf,
  rememberSentText,
} from '../mergeBase/ancestry'
import type { Ancestry, NotePayload } from '../mergeBase/ancestryRecords'
import { keepMergeBase } from '../mergeBase/mergeBases'
import { decideEnqueue, isContinued, isOfSamePage, isPastConflict, versionOf } from '../rules'
import { traceStep } from '../trace'
import {
  type ConflictCopy,
  changeQueue,
  isFeatureDisabledItem,
  isVersionConflictItem,
  newQueueItemId,
  type OfflineQueueItem,
  stripQueueFailureFields,
} from './items'

type Body = Record<string, unknown>

/** The `page` of a queued text that its page no longer continues. */
export const detachedPage = 'none'

/** Adds a write to the queue. Pages merge only into their own texts, so that windows never replace each other's. */
export function addWrite(
  queue: readonly OfflineQueueItem[],
  item: OfflineQueueItem,
  why?: OfflineWrite['why'],
): OfflineQueueItem[] {
  if (item.type === 'createNote') {
    traceStep(item.noteId, 'queue.creates', { own: item.body, why })
    return [...queue, item]
  }
  if (item.type === 'deleteNote') {
    traceStep(item.noteId, 'queue.deletes', { why })
    return [...queue.filter((other) => !(other.noteId === item.noteId && other.type === 'updateNote')), item]
  }
  const { rule, queuedItem } = decideEnqueue(queue, item)
  const hasText = hasContentFields(item.body)
  if (hasText) {
    const texts = { own: item.body, base: item.ancestry?.base, queued: queuedItem?.body }
    traceStep(item.noteId, `queue.${rule}`, { ...texts, why })
  }
  if (!queuedItem || rule === 'added') {
    // A text that this one doesn't continue is detached from its page: no later save may confirm it.
    const others = hasText ? queue.map((other) => (isOfSamePage(other, item) ? detach(other) : other)) : queue
    return [...others, item]
  }

  function replaceQueued(merged: OfflineQueueItem): OfflineQueueItem[] {
    return queue.map((other) => (other === queuedItem ? merged : other))
  }

  if (rule === 'joinsCreate') {
    const body = pickFields(item.body, (name) => name !== 'version')
    return replaceQueued(mergeInto(queuedItem, item, body))
  }
  if (rule === 'heldInConflict') {
    const withConflict = replaceQueued(extendConflict(queuedItem, item.body ?? {}))
    const metadata = pickFields(item.body, isMetadata)
    return Object.keys(metadata).length > 0 ? addWrite(withConflict, { ...item, body: metadata }) : withConflict
  }
  if (rule === 'goesFirst') {
    const earlier = { ...detach(item), writtenAt: queuedItem.writtenAt - 1 }
    return queue.flatMap((other) => (other === queuedItem ? [earlier, other] : [other]))
  }
  const body: Body = { ...queuedItem.body, ...item.body }
  // A version that was reached without the content is no valid base for it.
  if (queuedItem.body?.content !== undefined) {
    const versions = [versionOf(queuedItem.body), versionOf(item.body)].filter((version) => version !== undefined)
    if (versions.length > 0) body.version = Math.max(...versions)
  }
  return replaceQueued({ ...mergeInto(queuedItem, item, body), url: item.url, method: item.method })
}

function pickFields(body: Body | null, matches: (name: string) => boolean): Body {
  return Object.fromEntries(Object.entries(body ?? {}).filter(([name]) => matches(name)))
}

const isMetadata = (name: string) => !isTextField(name) && name !== 'version'

export function detach(item: OfflineQueueItem): OfflineQueueItem {
  return hasContentFields(item.body) ? { ...item, page: detachedPage } : item
}

function mergeInto(queued: OfflineQueueItem, item: OfflineQueueItem, body: Body): OfflineQueueItem {
  const isNewer = (versionOf(item.body) ?? 0) > (versionOf(queued.body) ?? 0)
  const hasNewerBase = queued.type === 'updateNote' && (isNewer || hasNewerMergeBase(queued.ancestry, item.ancestry))
  const ancestry = mergeAncestry(extendAncestry(queued.ancestry, queued.body ?? {}), item.ancestry, hasNewerBase)
  // A queued title has no text. The shared document may have sent text since it was queued.
  if (queued.body?.content === undefined && ancestry.base && item.ancestry?.base) {
    const { content, under } = item.ancestry.base
    ancestry.base = { ...ancestry.base, content, under }
  }
  return {
    ...stripQueueFailureFields(queued),
    body: queued.type === 'createNote' ? { ...queued.body, ...body } : body,
    retryCount: 0,
    // Keep this code: notes are still disabled, and new text doesn't change that.
    ...(isFeatureDisabledItem(queued) && { errorCode: queued.errorCode }),
    // The time of the text: changing a flag must not make it look newer.
    ...(hasContentFields(item.body) && { writtenAt: item.writtenAt, ancestry }),
    ...(queued.type === 'createNote' && { merged: true }),
  }
}

function extendConflict(conflicted: OfflineQueueItem, payload: Body): OfflineQueueItem {
  return {
    ...conflicted,
    ancestry: extendAncestry(conflicted.ancestry, conflicted.body ?? {}),
    id: newQueueItemId(),
    enqueuedAt: Date.now(),
    writtenAt: Date.now(),
    body: { ...conflicted.body, ...pickFields(payload, isTextField) },
  }
}

/**
 * Queues a write. Returns false if storage is full: the caller must report it. Text of an earlier session is kept
 * separate from what this page has written since, so that neither replaces the other.
 */
export function enqueueOfflineWrite(
  write: OfflineWrite,
  { isFromEarlierSession = false, ancestry }: { isFromEarlierSession?: boolean; ancestry?: Ancestry | undefined } = {},
): boolean {
  const now = Date.now()
  const body = (write.body as Body | undefined) ?? null
  const version = write.type === 'createNote' ? 1 : versionOf(body)
  const item: OfflineQueueItem = {
    type: write.type,
    noteId: write.noteId,
    url: write.url,
    method: write.method,
    body,
    id: newQueueItemId(),
    enqueuedAt: now,
    writtenAt: now,
    retryCount: 0,
    page: isFromEarlierSession ? randomUuid() : pageId,
    ...(write.type === 'updateNote' &&
      hasContentFields(body) && {
        ancestry: ancestry ?? (isFromEarlierSession ? undefined : ancestryOfText(write.noteId, version, body ?? {})),
      }),
  }
  keepMergeBase(write.noteId, item.ancestry)
  const isStored = changeQueue((queue) => addWrite(queue, item, write.why), getWriterScope(write.noteId))
  if (isStored && !isFromEarlierSession && version !== undefined && hasContentFields(body)) {
    rememberSentText(write.noteId, version, body as NotePayload)
  }
  return isStored
}

// ---- conflicts ----

/** Returns this page's queued update that the text continues, whether it is unsent or in conflict. */
export function findPredecessor(
  queue: readonly OfflineQueueItem[],
  noteId: string,
  payload: NotePayload,
): OfflineQueueItem | undefined {
  const next = { body: payload as Body, ancestry: ancestryOf(noteId, payload.version) }
  return queue.findLast(
    (item) =>
      item.noteId === noteId &&
      item.type === 'updateNote' &&
      item.page === pageId &&
      hasContentFields(item.body) &&
      (isVersionConflictItem(item) ? !isPastConflict(payload.version, item) : isContinued(item, next)),
  )
}

interface NewConflict {
  noteId: string
  page?: string
  serverVersion?: number
  message: string
  copy?: ConflictCopy
}

/** Replaces an update by its text in conflict. The update's other fields stay queued. */
export function enqueueConflict(
  queue: readonly OfflineQueueItem[],
  earlier: OfflineQueueItem | undefined,
  { noteId, page = pageId, ...conflict }: NewConflict,
  payload: NotePayload,
): OfflineQueueItem[] {
  const now = Date.now()
  const conflictItem: OfflineQueueItem = {
    type: 'updateNote',
    noteId,
    url: `/notes/${noteId}`,
    method: 'PUT',
    ...(earlier && stripQueueFailureFields(earlier)),
    ancestry: extendAncestry(earlier?.ancestry ?? ancestryOf(noteId, payload.version), earlier?.body ?? {}),
    id: newQueueItemId(),
    body: pickFields({ ...earlier?.body, ...payload }, (name) => !isMetadata(name)),
    enqueuedAt: now,
    writtenAt: now,
    retryCount: 0,
    page,
    conflict: true,
    blocked: true,
    retryable: false,
    errorCode: 'VERSION_CONFLICT',
    failedAt: now,
    lastAttemptAt: now,
    lastHttpStatus: 409,
    ...conflict,
  }
  if (!earlier) return [...queue, conflictItem]
  const updatedQueue = queue.map((item) => (item === earlier ? conflictItem : item))
  const metadata = pickFields(earlier.body, isMetadata)
  if (Object.keys(metadata).length === 0) return updatedQueue
  return [
    ...updatedQueue,
    { ...stripQueueFailureFields(earlier), id: newQueueItemId(), body: metadata, ancestry: undefined },
  ]
}

// ---- confirmed saves ----

/** Returns the update without its text, or nothing if it has no other fields. */
export function withoutText(item: OfflineQueueItem): OfflineQueueItem[] {
  const metadata = pickFields(item.body, isMetadata)
  if (Object.keys(metadata).length === 0) return []
  return [{ ...stripQueueFailureFields(item), body: metadata, ancestry: undefined }]
}

/** Removes the text of a confirmed save from the queued update. Text written since stays, on the confirmed version. */
export function settleQueuedText(
  queue: readonly OfflineQueueItem[],
  confirmed: { id: string; version: number; title: string; content: string },
  sent: NotePayload,
  sentAt: number,
  page: string,
): OfflineQueueItem[] {
  return queue.flatMap((item) => {
    if (item.noteId !== confirmed.id || item.page !== page || item.type !== 'updateNote') return [item]
    if (isVersionConflictItem(item) || !hasContentFields(item.body)) return [item]

    const isNewer = (name: string) => item.writtenAt >= sentAt && item.body?.[name] !== sent[name as keyof NotePayload]
    const isTextNewer = isNewer('title') || isNewer('content')

    function wasSent(name: string): boolean {
      return sent[name === 'contentText' ? 'content' : (name as keyof NotePayload)] !== undefined
    }

    const remaining = pickFields(item.body, (name) => !isTextField(name) || !wasSent(name) || isTextNewer)
    if (!hasContentFields(remaining)) return withoutText(item)
    // Others may have changed the field that wasn't saved: keep the older version, so that the conflict is detected.
    const isBasedOnSaved = sent.content !== undefined || descendsFrom(item.ancestry, 'content', confirmed.content)
    if (!isBasedOnSaved) return [{ ...item, body: remaining }]
    if (hasRemoteChanges(confirmed, sent))
      return [{ ...item, body: remaining, ancestry: extendAncestry(item.ancestry, sent) }]
    const ancestry: Ancestry = { base: mergeBaseOf(confirmed), passed: extendAncestry(item.ancestry, sent).passed }
    return [{ ...item, body: { ...remaining, version: confirmed.version }, ancestry }]
  })
}
