import { api } from '@/api/client'
import { classifyFailure } from '@/api/failures'
import { getSendFailureReason } from '@/api/offlineWrites'
import type { Note } from '@/api/records'
import { cacheNoteAnswer } from '@/api/routeHelpers'
import type { NoteChange } from '@/api/routes/notes'
import { t } from '@/i18n'
import { codeOf, statusOf } from '@/lib/errors'
import { announce } from '@/lib/events'
import { type ConflictReason, hasOpenConflict, holdConflictedSave, recordNoteConflict } from '../conflicts/records'
import { pageId } from '../device/page'
import { withWriterScope } from '../device/scope'
import { saveDraftFromPayload } from '../drafts/drafts'
import {
  ancestryOf,
  descendsFrom,
  hasContentFields,
  hasNewerMergeBase,
  isOtherFormat,
  mergeBaseOf,
  rememberAncestry,
  rememberSentText,
} from '../mergeBase/ancestry'
import type { NotePayload } from '../mergeBase/ancestryRecords'
import { keepSent } from '../mergeBase/mergeBases'
import { rebaseOrMerge } from '../mergeBase/rebase'
import {
  clearOfflineSnapshot,
  contentFingerprint,
  getOfflineSnapshot,
  recordOfflineNoteSnapshot,
} from '../mergeBase/snapshots'
import { hasConversionHandler } from '../merging/conversions'
import { enqueueOfflineWrite } from '../queue/coalesce'
import { isVersionConflictItem, loadOfflineQueue, type OfflineQueueItem } from '../queue/items'
import { isMergeBaseUnsent } from '../reading/notesWithUnsentText'
import { isNoteInaccessible, readNoteFromServer } from '../reading/serverNote'
import type { Rebase } from '../rules'
import { isEditedInDocument } from '../shared/sharedNotes'
import { sendQueue } from '../sync/syncEngine'
import { traceStep } from '../trace'
import { type CodedError, makeCodedError } from './codedError'
import { announcePendingSave, readSaveAnswer } from './response'
import { isConfirmedSave } from './serialQueue'
import { settleSave } from './settle'
import type { UpdateNote } from './updateNote'

const maxAttempts = 3

export function isVersionConflict(error: unknown): boolean {
  const { status, code } = (error ?? {}) as CodedError
  return status === 409 || code === 'VERSION_CONFLICT'
}

/** Ensures that no save overwrites newer text on the server, and that failed saves are queued. */
export function syncSafety(next: UpdateNote): UpdateNote {
  return async (noteId, payload) => {
    if (!hasContentFields(payload)) return next(noteId, payload)
    const version = Number(payload.version ?? Number.NaN)
    if (!Number.isFinite(version)) {
      throw makeCodedError('VERSION_REQUIRED_CLIENT', t('offline.save.noVersion'), {
        status: 400,
      })
    }
    // The response guard reports to the caller that the text is queued.
    if (hasOpenConflict(noteId, version)) return holdConflictedSave(noteId, payload, version) as Note
    saveDraftFromPayload(noteId, payload, version)
    return withWriterScope(noteId, () => new Save(next, noteId, payload, version).run())
  }
}

class Save {
  private readonly startedAt = Date.now()
  /** The caller's payload. Settled as a whole, even if others' changes have replaced some of its fields. */
  private readonly asked: NoteChange
  /** The payload includes merged changes of others. */
  private isMerged = false
  /** This page had queued text of the note when the save began. */
  private hasQueuedText = false

  constructor(
    private readonly next: UpdateNote,
    private readonly noteId: string,
    private payload: NoteChange,
    private version: number,
  ) {
    this.asked = payload
  }

  async run(): Promise<Note> {
    const queued = loadOfflineQueue().filter(({ noteId }) => noteId === this.noteId)
    if (queued.some(({ type }) => type === 'createNote')) return this.queueAndThrow(new TypeError('network'), 'newNote')
    // Update the queued text first, so that a queue run sends the newest text.
    const queuedText = queued.find(
      (item) => item.page === pageId && !isVersionConflictItem(item) && hasContentFields(item.body),
    )
    if (queuedText && !this.isOutdatedBy(queuedText)) this.enqueue()
    this.hasQueuedText = queuedText !== undefined
    if (isMergeBaseUnsent(this.noteId) && navigator.onLine !== false) {
      // Send the queued texts of all windows first, in their order. If the server can't be reached, all stay queued.
      await this.readServer()
      await sendQueue()
    }
    if (getOfflineSnapshot(this.noteId) && navigator.onLine !== false) {
      const settled = await this.verifyBase()
      if (settled) return settled
    }
    for (let attempt = 1; ; attempt += 1) {
      try {
        return await this.send()
      } catch (error) {
        this.traceRefusal('PUT', error)
        if (!isVersionConflict(error) || attempt > maxAttempts) throw this.toConflictIfInaccessible(error)
        const settled = await this.rebaseOnNewerVersion(error as CodedError)
        if (settled) return settled
      }
    }
  }

  /** Whether newer text was queued while this save was waiting for an earlier one. */
  private isOutdatedBy({ body, ancestry }: OfflineQueueItem, { content } = this.payload): boolean {
    return content !== undefined && body?.content !== content && descendsFrom(ancestry, 'content', content)
  }

  /** Whether newer text that includes this save, or a newer title, was queued during the request. */
  private isSuperseded(): boolean {
    const { own, noteId, startedAt } = this
    return loadOfflineQueue().some((item) => {
      const isNewer = item.noteId === noteId && item.page === pageId && item.writtenAt > startedAt
      return isNewer && (own.content === undefined ? item.body?.title !== undefined : this.isOutdatedBy(item, own))
    })
  }

  private async send(): Promise<Note> {
    // The server may receive the request even if the response is lost. The editor continues on the version it knows.
    if (navigator.onLine !== false) {
      const asked = Number(this.asked.version)
      if (this.version !== asked) rememberSentText(this.noteId, this.version, this.payload)
      // The editor lacks the changes of others, which must not look as if the user had undone them.
      rememberSentText(this.noteId, asked, this.isMerged ? this.asked : this.payload)
      if (this.isMerged) keepSent(this.noteId, this.asked.content, ancestryOf(this.noteId, asked))
      keepSent(this.noteId, this.payload.content, ancestryOf(this.noteId, this.version))
    }
    const payload = { ...this.payload, version: this.version }
    traceStep(this.noteId, this.isMerged ? 'save.sentJoined' : 'save.sent', {
      own: payload,
      base: ancestryOf(this.noteId, this.version)?.base,
    })
    const sending = this.isMerged ? this.sendMerged(payload) : this.next(this.noteId, payload)
    const answer = readSaveAnswer(await sending, this.noteId)
    if (answer.state === 'waiting') return this.throwQueuedError(answer.updatedAt)
    return isConfirmedSave(answer.note, this.payload, this.version) ? this.confirm(answer.note) : answer.note
  }

  /** Merged text is never queued: the user's next text would replace it there, and undo the changes of others. */
  private async sendMerged(payload: NoteChange): Promise<Note> {
    try {
      return await api.updateNoteConfirmed(this.noteId, payload)
    } catch (error) {
      if (classifyFailure(error) !== 'rejected') return this.queueAndThrow(error)
      throw error
    }
  }

  private confirm(note: Note): Note {
    traceStep(this.noteId, 'save.confirmed', { asked: this.asked, server: note })
    settleSave(note, this.asked as NotePayload, this.startedAt)
    return note
  }

  /** Checks an edit of a local copy. Returns null if the server still has the text that the edit is based on. */
  private async verifyBase(): Promise<Note | null> {
    const snapshot = getOfflineSnapshot(this.noteId)
    const server = await this.readServer()
    clearOfflineSnapshot(this.noteId)
    const { content = server.content } = this.payload
    if (server.isLocked && this.hasQueuedText && content !== server.content) {
      this.recordConflict(server, 'VERSION_CONFLICT')
      throw makeCodedError('VERSION_CONFLICT', t('offline.conflict.locked'), { status: 409 })
    }
    const isOtherText =
      !!snapshot?.contentFingerprint && contentFingerprint(server.content) !== snapshot.contentFingerprint
    if (server.version === this.version && !isOtherText) return null
    return this.rebaseOn(server, () => {
      this.recordConflict(server, 'STALE_OFFLINE_BASE')
      return makeCodedError('VERSION_CONFLICT', 'Version conflict', {
        status: 409,
        currentVersion: server.version,
        baseContentMismatch: isOtherText,
      })
    })
  }

  private recordConflict(server: Note | null, reason: ConflictReason): void {
    const { own } = this
    recordNoteConflict(this.noteId, own as NotePayload, Number(own.version), server, reason)
  }

  /** Returns the error to throw. If the note can't be edited any more, the text becomes a conflict copy. */
  private toConflictIfInaccessible(error: unknown): unknown {
    if (!isNoteInaccessible(error) || this.payload.content === undefined) return error
    this.recordConflict(null, 'VERSION_CONFLICT')
    return makeCodedError('VERSION_CONFLICT', t('offline.conflict.outOfReach'), { status: 409 })
  }

  private async rebaseOnNewerVersion(refusal: CodedError): Promise<Note | null> {
    const server = await this.readServer()
    clearOfflineSnapshot(this.noteId)
    return this.rebaseOn(server, () => {
      this.recordConflict(server, 'VERSION_CONFLICT')
      refusal.currentVersion ??= server.version
      return refusal
    })
  }

  /** Reads the note from the server. If that fails, there is no conflict, and the save is queued. */
  private async readServer(): Promise<Note> {
    const ancestry = ancestryOf(this.noteId, this.version)
    try {
      const server = await readNoteFromServer(this.noteId)
      // The text of other windows that this text is based on may not have been sent yet.
      const isAhead =
        server.version === this.version && hasNewerMergeBase({ base: mergeBaseOf(server), passed: [] }, ancestry)
      if (ancestry && isAhead) {
        traceStep(this.noteId, 'save.aheadOfServer', { server, base: ancestry.base })
        rememberAncestry(this.noteId, this.version, ancestry)
      }
      return server
    } catch (error) {
      if (classifyFailure(error) !== 'rejected') return this.queueAndThrow(error)
      this.traceRefusal('GET', error)
      throw this.toConflictIfInaccessible(error)
    }
  }

  private traceRefusal(request: string, error: unknown): void {
    const status = statusOf(error)
    if (status) traceStep(this.noteId, 'save.refused', { request, status, code: codeOf(error) })
  }

  private async rebaseOn(server: Note, createConflictError: () => Error): Promise<Note | null> {
    const ancestry = ancestryOf(this.noteId, this.version)
    const isTitleAlone = this.payload.content === undefined
    // On the new version, the pane's next save would overwrite others' text. Shared documents have no such saves.
    if (isTitleAlone && !isEditedInDocument(this.noteId) && !descendsFrom(ancestry, 'content', server.content)) {
      // The queue sends it at once: until then, the pane shows no changes of others.
      setTimeout(sendQueue)
      return this.queueAndThrow(new TypeError('network'), 'nameAlone')
    }
    // The pane moves the text into the new format. Until then, it is kept in its draft.
    if (isOtherFormat(this.payload, server) && !isTitleAlone && hasConversionHandler(this.noteId)) {
      throw makeCodedError('NOTE_CONVERTED', '', { status: 409, server })
    }
    const result: Rebase<NoteChange> = await rebaseOrMerge(this.payload, ancestry, server, {
      isUnattended: false,
    })
    if (result.kind === 'conflict') throw createConflictError()
    if (result.kind === 'delivered') return this.confirm(cacheNoteAnswer(server))
    this.payload = result.payload
    this.version = server.version
    this.isMerged ||= result.isMerged
    return null
  }

  /** The user's own text, with the version that it is based on. */
  private get own(): NoteChange {
    return this.isMerged ? this.asked : { ...this.payload, version: this.version }
  }

  private enqueue(why?: string | number): boolean {
    return enqueueOfflineWrite({
      type: 'updateNote',
      noteId: this.noteId,
      url: `/notes/${this.noteId}`,
      method: 'PUT',
      body: this.own,
      ...(why && { why }),
    })
  }

  private queueAndThrow(error: unknown, why = getSendFailureReason(error)): never {
    if (this.isSuperseded()) traceStep(this.noteId, 'save.overtaken', { own: this.own })
    else if (!this.enqueue(why)) throw error
    announce('sorna:offline-queued')
    return this.throwQueuedError()
  }

  private throwQueuedError(updatedAt?: string): never {
    const { version } = this.own
    traceStep(this.noteId, 'save.waits', { own: this.own })
    recordOfflineNoteSnapshot({ id: this.noteId, version, updatedAt })
    announcePendingSave({ noteId: this.noteId, baseVersion: version })
    throw makeCodedError('OFFLINE_WRITE_QUEUED', t('offline.save.waiting'), {
      queued: true,
      noteId: this.noteId,
    })
  }
}
