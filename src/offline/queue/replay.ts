import { classifyFailure } from '@/api/failures'
import { getSendFailureReason } from '@/api/offlineWrites'
import type { Note } from '@/api/records'
import { isSessionOver } from '@/api/session'
import { t } from '@/i18n'
import { nameOf } from '@/lib/errors'
import { toast } from '@/shell/feedback'
import { notifyNoteTrashed } from '../conflicts/notifyNoteTrashed'
import { isOtherPageOpen, pageId } from '../device/page'
import { getOfflineScope } from '../device/scope'
import { confirmDrafts, dropOrphanedDrafts } from '../drafts/drafts'
import {
  descendsFrom,
  extendAncestry,
  hasContentFields,
  hasRemoteChanges,
  isOtherFormat,
  isTextField,
  mergeBaseOf,
  rememberServerText,
} from '../mergeBase/ancestry'
import type { NotePayload } from '../mergeBase/ancestryRecords'
import { keepMergeBase, keepReceived, keepSent, rememberLocalText, rememberText } from '../mergeBase/mergeBases'
import { rebaseOrMerge } from '../mergeBase/rebase'
import { runConversionHandler } from '../merging/conversions'
import { isNoteInaccessible } from '../reading/serverNote'
import { getNote } from '../store/notes'
import { traceStep } from '../trace'
import { enqueueConflict } from './coalesce'
import { isLocalNoteId, recordOfflineIdMapping } from './idMap'
import {
  changeQueue,
  isExpired,
  isVersionConflictItem,
  loadOfflineQueue,
  markFeatureDisabled,
  maxRetry,
  notifyQueueListeners,
  type OfflineQueueItem,
  payloadKey,
  removeQueueItem,
} from './items'
import { markAttemptFailed, markQueueItemFailed } from './retry'

export interface TransportAnswer {
  ok: boolean
  status: number
  /** The parsed body; absent when it can't be read. */
  data?: unknown
}

/** Returns HTTP errors with `ok: false`, and throws only if there is no response. Reads the session's token at once. */
export type QueueTransport = (
  path: string,
  method: string,
  body: unknown,
  context: { idempotencyKey: string; item: OfflineQueueItem },
) => Promise<TransportAnswer>

interface QueueReplayResult {
  success: number
  failed: number
  remaining: number
}

const maxRounds = 6
const lockedCode = 'NOTE_LOCKED'
const emptyContent = { content: '', contentText: '' }
let running: Promise<QueueReplayResult> | null = null

/**
 * Runs `work` in one window at a time. Pages on plain http run it without a lock. Inside, ordinary requests must not
 * name a note whose creation is queued, since they would wait for the queue (`sendNewNotes`).
 */
export function withQueueLock<T>(work: () => Promise<T>): Promise<T> {
  const locks = typeof navigator === 'undefined' ? undefined : navigator.locks
  return locks ? (locks.request(`sorna-offline-queue:${getOfflineScope()}`, work) as Promise<T>) : work()
}

export function replayOfflineQueue(transport: QueueTransport): Promise<QueueReplayResult> {
  running ??= withQueueLock(() => runOfflineQueueReplay(transport)).finally(() => {
    running = null
  })
  return running
}

async function runOfflineQueueReplay(transport: QueueTransport): Promise<QueueReplayResult> {
  const result: QueueReplayResult = { success: 0, failed: 0, remaining: 0 }
  const scope = getOfflineScope()
  try {
    for (const { id } of loadOfflineQueue(scope)) {
      const outcome = await new Delivery(id, transport, scope).run()
      if (outcome === 'delivered') result.success += 1
      if (outcome === 'failed' || outcome === 'failedAndStop') result.failed += 1
      if (outcome === 'failedAndStop' || outcome === 'later') break
    }
  } finally {
    result.remaining = loadOfflineQueue(scope).length
    notifyQueueListeners()
  }
  return result
}

/** `passed`: the item is skipped. `later`: the item stays queued, and this run ends. */
type Outcome = 'delivered' | 'failed' | 'passed' | 'failedAndStop' | 'later'

/** Sends one item to the server. Every step reads the stored item again, since the page may change it meanwhile. */
class Delivery {
  /** Explains why a new note is in another place than where the user created it. */
  private newPlaceMessage: 'offline.conflict.movedOut' | 'offline.queue.atTopLevel' | null = null

  constructor(
    private readonly id: string,
    private readonly transport: QueueTransport,
    private readonly scope: string,
  ) {}

  async run(): Promise<Outcome> {
    for (let round = 0; round < maxRounds; round += 1) {
      const item = this.stored()
      if (!item || isBlocked(item) || isVersionConflictItem(item)) return 'passed'
      if (this.waitsForCreate(item)) return 'passed'
      if (isExpired(item)) return this.fail(item, 'QUEUE_ITEM_EXPIRED', t('offline.queue.tooOld'), true)
      if (item.retryCount >= maxRetry) {
        const message = t('offline.queue.retriedOut', { count: item.retryCount })
        return this.fail(item, 'MAX_RETRY_REACHED', message, true)
      }
      const outcome = await this.send(item)
      if (outcome !== 'again') return outcome
    }
    return 'later'
  }

  private stored(): OfflineQueueItem | undefined {
    return loadOfflineQueue(this.scope).find(({ id }) => id === this.id)
  }

  /** Whether the page has neither changed nor removed the item since it was read. */
  private isUnchanged(item: OfflineQueueItem): boolean {
    const stored = this.stored()
    return !!stored && payloadKey(stored) === payloadKey(item)
  }

  /** An update fails with 404 while the request that creates its note is still queued. */
  private waitsForCreate(item: OfflineQueueItem): boolean {
    if (item.type !== 'updateNote') return false
    return loadOfflineQueue(this.scope).some((other) => other.noteId === item.noteId && other.type === 'createNote')
  }

  private fail(item: OfflineQueueItem, code: string, message: string, retryable: boolean, status?: number): Outcome {
    // If a newer write was merged in meanwhile, that one is sent next.
    if (this.isUnchanged(item)) markQueueItemFailed(item, code, message, { retryable, status }, this.scope)
    return 'failed'
  }

  private async request(item: OfflineQueueItem, method: string, url: string, body: unknown) {
    // The request uses the current user's token: never send another user's text with it.
    if (getOfflineScope() !== this.scope) return 'later' as const
    try {
      // The server refuses the text if the note was locked since it was written.
      const sent =
        method === 'PUT' && hasContentFields(body as object | null) ? { ...(body as object), unlessLocked: true } : body
      const answer = await this.transport(url, method, sent, { idempotencyKey: item.id, item })
      if (isTemporaryRefusal(answer)) {
        traceAnswer(item, 'queue.postponed', method, answer)
        return 'later' as const
      }
      // Notes are disabled in its workspace: the text stays queued until they are enabled, and blocks no other item.
      if (answer.status === 403 && fieldsOf(answer).code === 'FEATURE_DISABLED') {
        markFeatureDisabled(item.noteId, this.scope)
        traceAnswer(item, 'queue.postponed', method, answer)
        return 'passed' as const
      }
      // A captive portal answers every request with a web page.
      if (answer.ok && !isFromServer(answer, method)) throw new TypeError(t('offline.queue.foreignAnswer'))
      // It may also refuse requests with a web page: that doesn't mean that the note is deleted or inaccessible.
      const isWebPage = answer.data === undefined && [403, 404].includes(answer.status)
      if (answer.ok) return answer
      if (classifyFailure(answer) === 'rejected' && !isWebPage) {
        traceAnswer(item, 'queue.refused', method, answer)
        return answer
      }
      const status = answer.status || 500
      traceAnswer(item, 'queue.unanswered', method, answer)
      const message = describeHttpFailure({ ...answer, status })
      markAttemptFailed(item, { errorCode: `HTTP_${status}`, message, status, mayBlock: true }, this.scope)
    } catch (error) {
      const message = (error as Error | null)?.message || 'Network error'
      // The item itself may be the reason why the server doesn't finish the request.
      const mayBlock = nameOf(error) === 'AbortError'
      traceStep(item.noteId, 'queue.unanswered', { own: item.body, request: method, why: getSendFailureReason(error) })
      markAttemptFailed(item, { errorCode: 'NETWORK_ERROR', message, mayBlock }, this.scope)
    }
    return 'failedAndStop' as const
  }

  private async send(item: OfflineQueueItem): Promise<Outcome | 'again'> {
    keepSent(item.noteId, item.body?.content, item.ancestry)
    const body = bodyToSend(item)
    traceStep(item.noteId, 'queue.sent', { own: body, base: item.ancestry?.base, request: item.method })
    const answer = await this.request(item, item.method, item.url, body)
    if (typeof answer === 'string') return answer
    if (answer.ok && this.newPlaceMessage) {
      toast.info(t(this.newPlaceMessage, { title: String(item.body?.title || t('offline.conflict.untitled')) }), 8000)
      this.newPlaceMessage = null
    }
    if (answer.ok && item.type === 'createNote' && item.merged && !isLocalNoteId(item.noteId)) {
      const note = answer.data as Note
      this.changeItem((stored) => ({ ...asUpdate(stored, note), ancestry: extendAncestry(stored.ancestry, note) }))
      return 'again'
    }
    if (answer.ok) return this.complete(item, answer.data as Note | undefined)
    const code = fieldsOf(answer).code
    if (item.type === 'createNote' && answer.status === 409 && code === 'NOTE_ID_CONFLICT') {
      return item.merged || !this.isUnchanged(item) ? this.mergeWithServer(item) : this.complete(item, undefined)
    }
    if (item.type === 'deleteNote' && answer.status === 404) return this.complete(item, undefined)
    if (code === lockedCode) return this.handleRefusal(item, answer)
    const isConflict = answer.status === 409 || code === 'VERSION_CONFLICT'
    if (isConflict && item.type === 'updateNote' && hasContentFields(item.body)) return this.mergeWithServer(item)
    if (item.type === 'updateNote' && answer.status === 404 && item.body?.notebookId !== undefined) {
      // Either the note or its target folder was deleted.
      const note = await this.request(item, 'GET', `/notes/${item.noteId}`, undefined)
      if (typeof note === 'string') return note
      if (note.ok) notifyFolderDeleted(note.data as Note)
    }
    if (this.removeLostLocation(item, { status: answer.status, code })) return 'again'
    return this.handleRefusal(item, answer)
  }

  /** Removes a deleted folder, or a new note's inaccessible workspace, so that its text is saved in another place. */
  private removeLostLocation({ type, body }: OfflineQueueItem, refusal: { status: number; code: unknown }): boolean {
    const isNew = type === 'createNote'
    if (refusal.status !== 404 && !(isNew && isNoteInaccessible(refusal))) return false
    const locations = isNew ? (['parentId', 'notebookId', 'workspaceId'] as const) : (['notebookId'] as const)
    const field = locations.find((name) => body?.[name] !== undefined)
    if (!field) return false
    // The user has moved the note meanwhile.
    if (this.stored()?.body?.[field] !== body?.[field]) return true
    this.changeItem((stored) => {
      const { [field]: _lost, ...rest } = stored.body ?? {}
      return { ...stored, body: rest }
    })
    const isMovedToPersonalSpace =
      field === 'workspaceId' || (refusal.status === 403 && field === 'notebookId' && !body?.workspaceId)
    if (isMovedToPersonalSpace) this.newPlaceMessage = 'offline.conflict.movedOut'
    else if (isNew && field === 'notebookId') this.newPlaceMessage = 'offline.queue.atTopLevel'
    return true
  }

  private handleRefusal(item: OfflineQueueItem, answer: TransportAnswer): Outcome {
    const { status } = answer
    const isText = item.type === 'updateNote' && typeof item.body?.content === 'string'
    const { code: reason } = fieldsOf(answer)
    if (isText && (reason === lockedCode || isNoteInaccessible({ status, code: reason }))) {
      const message = reason === lockedCode ? 'offline.conflict.locked' : 'offline.conflict.outOfReach'
      this.markAsConflict(item, { message: t(message) })
      return 'failed'
    }
    if (answer.status === 404 && item.type !== 'deleteNote') {
      return this.fail(item, 'NOTE_NOT_FOUND', t('offline.queue.noteGone'), false, 404)
    }
    const { code, error } = fieldsOf(answer)
    // A 413 with an error code is from our own server, and final. A proxy's limit can be raised.
    if (status === 413 && !error) return this.fail(item, 'HTTP_413', t('api.proxyLimit'), true, status)
    return this.fail(item, String(code || `HTTP_${status}`), describeHttpFailure(answer), false, status)
  }

  private complete(item: OfflineQueueItem, note: Note | undefined): Outcome {
    if (item.type === 'createNote' && isLocalNoteId(item.noteId) && note?.id) {
      recordOfflineIdMapping(item.noteId, note.id, this.scope)
    }
    if (item.type === 'deleteNote') {
      // Permanently deleted: earlier writes to the note are obsolete.
      dropOrphanedDrafts([item.noteId])
      changeQueue((items) => {
        const end = items.findIndex(({ id }) => id === item.id)
        return end === -1 ? null : items.filter(({ noteId }, index) => noteId !== item.noteId || index > end)
      }, this.scope)
      return 'delivered'
    }
    if (typeof note?.version === 'number' && typeof note.content === 'string') rememberServerText(note)
    if (hasContentFields(item.body)) confirmDrafts(item.noteId, item.body as NotePayload, item.ancestry, note)
    if (note?.isTrashed && hasContentFields(item.body) && item.body?.isTrashed === undefined) notifyNoteTrashed(note)
    const isFullySent = this.isUnchanged(item)
    traceStep(item.noteId, isFullySent ? 'queue.delivered' : 'queue.typedOn', { own: item.body, server: note })
    if (isFullySent) removeQueueItem(item.id, this.scope)
    else this.rebaseNewerText(item, note)
    return 'delivered'
  }

  /** Text that was merged in during the request stays queued, based on the confirmed version. */
  private rebaseNewerText(sent: OfflineQueueItem, note: Note | undefined): void {
    if (typeof note?.version !== 'number' || !hasContentFields(sent.body)) return
    this.changeItem((item) => {
      // Others have changed the text beside the saved title: keep the older version, so that the conflict is detected.
      if (sent.body?.content === undefined && !descendsFrom(item.ancestry, 'content', note.content)) return item
      const update = asUpdate(item, note)
      if (hasRemoteChanges(note, sent.body ?? {})) {
        keepReceived(note.id, sent.body?.content)
        return { ...update, ancestry: extendAncestry(item.ancestry, sent.body ?? {}) }
      }
      const ancestry = { base: mergeBaseOf(note), passed: extendAncestry(item.ancestry, sent.body ?? {}).passed }
      return { ...update, body: { ...update.body, version: note.version }, ancestry }
    })
  }

  private changeItem(change: (item: OfflineQueueItem) => OfflineQueueItem): void {
    changeQueue((items) => items.map((item) => (item.id === this.id ? change(item) : item)), this.scope)
  }

  /** The server may have a newer text: merges the item with it, or marks the item as a conflict. */
  private async mergeWithServer(item: OfflineQueueItem): Promise<Outcome | 'again'> {
    const cachedNote = await getNote(item.noteId)
    if (cachedNote) rememberLocalText(cachedNote)
    const answer = await this.request(item, 'GET', `/notes/${item.noteId}`, undefined)
    if (typeof answer === 'string') return answer
    if (!answer.ok) return this.handleRefusal(item, answer)
    const server = answer.data as Note
    if (!this.isUnchanged(item)) return 'again'
    const update = asUpdate(item, server)
    const isConverted = typeof update.body?.content === 'string' && isOtherFormat(update.body, server)
    // A pane that still shows the note moves the text into the new format itself.
    if (isConverted && (item.page === pageId ? runConversionHandler(server) : isOtherPageOpen(item.page))) {
      traceStep(item.noteId, 'queue.leftToPane', { own: item.body, server })
      return 'passed'
    }
    const ancestry = item.type === 'createNote' ? extendAncestry(item.ancestry, emptyContent) : item.ancestry
    const result = await rebaseOrMerge(update.body ?? {}, ancestry, server, { isUnattended: true })
    if (!this.isUnchanged(item)) return 'again'
    if (result.kind === 'delivered') return this.complete(item, server)
    if (result.kind === 'send' && isConverted) return this.queueConverted(update, result.payload, server)
    if (result.kind === 'send' && result.isMerged) return this.sendMerged(update, result.payload)
    if (result.kind === 'send') {
      this.changeItem(() => ({ ...update, body: { ...result.payload, version: server.version } }))
      return 'again'
    }
    console.warn('[offlineQueue] VERSION_CONFLICT stopped auto overwrite:', {
      noteId: item.noteId,
      localVersion: item.body?.version,
      serverVersion: server.version,
    })
    this.markAsConflict(update, { serverVersion: server.version, message: t('offline.queue.conflict') })
    return 'failed'
  }

  private queueConverted(item: OfflineQueueItem, body: object, server: Note): Outcome | 'again' {
    rememberText(server.id, server.content)
    const { passed } = extendAncestry(item.ancestry, item.body ?? {})
    const ancestry = { base: mergeBaseOf(server), passed }
    keepMergeBase(server.id, ancestry)
    // Another page may have taken the text over meanwhile, and continue in the older format.
    this.changeItem((stored) => (stored.page === item.page ? { ...item, body: { ...body }, ancestry } : stored))
    return 'again'
  }

  /** Sends merged text. The item keeps the user's own text until then, since later edits lack the changes of others. */
  private async sendMerged(item: OfflineQueueItem, body: object): Promise<Outcome | 'again'> {
    const answer = await this.request(item, item.method, item.url, body)
    if (typeof answer === 'string') return answer
    if (answer.ok) return this.complete(item, answer.data as Note)
    return answer.status === 409 ? 'again' : this.handleRefusal(item, answer)
  }

  /** Marks the update as a conflict; the next sync creates a copy of it. */
  private markAsConflict(update: OfflineQueueItem, conflict: { serverVersion?: number; message: string }): void {
    const { noteId, page } = update
    traceStep(noteId, 'queue.filed', { own: update.body, base: update.ancestry?.base })
    changeQueue((items) => {
      const queue = items.map((other) => (other.id === update.id ? update : other))
      return enqueueConflict(queue, update, { noteId, page, ...conflict }, {})
    }, this.scope)
  }
}

/** Whether the item is blocked. Ignores the blocks that earlier clients set on text after a week. */
function isBlocked(item: OfflineQueueItem): boolean | undefined {
  return item.blocked && !(item.errorCode === 'QUEUE_ITEM_EXPIRED' && hasContentFields(item.body))
}

/** Whether the session or a temporary problem is the reason for the refusal, not the write itself. */
function isTemporaryRefusal(answer: TransportAnswer): boolean {
  const { status } = answer
  if (status === 403) return isSessionOver({ status, code: fieldsOf(answer).code })
  return status < 500 && classifyFailure({ status }) === 'temporary'
}

/** Whether the response is really from our server: only a note confirms that its text was saved. */
function isFromServer({ status, data }: TransportAnswer, method: string): boolean {
  if (method === 'DELETE') return data !== undefined || status === 204
  return typeof (data as Partial<Note> | null | undefined)?.version === 'number'
}

function describeHttpFailure(answer: TransportAnswer): string {
  const { error, message, code } = fieldsOf(answer)
  const reason = error || message || code
  return `HTTP ${answer.status}${reason ? `: ${reason}` : ''}`
}

type FailureRule = 'queue.postponed' | 'queue.unanswered' | 'queue.refused'

function traceAnswer(item: OfflineQueueItem, rule: FailureRule, request: string, answer: TransportAnswer): void {
  const { code } = fieldsOf(answer)
  traceStep(item.noteId, rule, { own: item.body, request, status: answer.status, code: code ? String(code) : null })
}

interface AnswerFields {
  code?: unknown
  error?: unknown
  message?: unknown
  currentVersion?: unknown
  id?: unknown
}

const fieldsOf = ({ data }: TransportAnswer) => (data && typeof data === 'object' ? data : {}) as AnswerFields

/** Notifies the user that the note wasn't moved because the folder was deleted. */
function notifyFolderDeleted({ title }: Note): void {
  const name = title || t('offline.conflict.untitled')
  toast.info(t('offline.queue.folderGone', { title: name }), 8000)
}

/** An edited new note is created blank, and its text follows: all pages then share a first version as merge base. */
function bodyToSend(item: OfflineQueueItem): Record<string, unknown> | null {
  if (item.type !== 'createNote' || isLocalNoteId(item.noteId)) return item.body
  return { ...item.body, id: item.body?.id ?? item.noteId, ...(item.merged && emptyContent) }
}

/** Turns a queued create into an update if the server already has the note: its text, and all fields that differ. */
function asUpdate(item: OfflineQueueItem, server: Note): OfflineQueueItem {
  if (item.type !== 'createNote') return item
  function differs([name, value]: [string, unknown]): boolean {
    const isLocation = ['id', 'parentId', 'workspaceId'].includes(name)
    return isTextField(name) || (!isLocation && value !== server[name as keyof Note])
  }
  const body = { ...Object.fromEntries(Object.entries(item.body ?? {}).filter(differs)), version: 1 }
  return { ...item, type: 'updateNote', method: 'PUT', url: `/notes/${item.noteId}`, body, merged: undefined }
}
