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
import { asCurrentWriter } from '../device/scope'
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
import type { Rebased } from '../rules'
import { isSharedHere } from '../shared/sharedNotes'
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

/** No save overwrites newer text on the server, and none is lost on the way there. */
export function syncSafety(next: UpdateNote): UpdateNote {
  return async (noteId, payload) => {
    if (!hasContentFields(payload)) return next(noteId, payload)
    const version = Number(payload.version ?? Number.NaN)
    if (!Number.isFinite(version)) {
      throw makeCodedError('VERSION_REQUIRED_CLIENT', t('offline.save.noVersion'), {
        status: 400,
      })
    }
    // The response guard tells the caller that the text waits.
    if (hasOpenConflict(noteId, version)) return holdConflictedSave(noteId, payload, version) as Note
    saveDraftFromPayload(noteId, payload, version)
    return asCurrentWriter(noteId, () => new Save(next, noteId, payload, version).run())
  }
}

class Save {
  private readonly startedAt = Date.now()
  /** What the caller asked for. Fields left to somebody else are settled with it. */
  private readonly asked: NoteChange
  /** What is sent holds changes of others, too. */
  private isJoined = false
  /** Words of it were typed while the server was away. */
  private hasWaited = false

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
    if (queued.some(({ type }) => type === 'createNote')) return this.queue(new TypeError('network'), 'newNote')
    // What already waits for the server gets the new text first: whoever sends it then sends the newest.
    const ownWait = queued.find(
      (item) => item.page === pageId && !isVersionConflictItem(item) && hasContentFields(item.body),
    )
    if (ownWait && !this.isOutdatedBy(ownWait)) this.enqueue()
    this.hasWaited = ownWait !== undefined
    if (isMergeBaseUnsent(this.noteId) && navigator.onLine !== false) {
      // Each window's words are best brought by itself, in their order. Without a server, all wait.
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
        if (!isVersionConflict(error) || attempt > maxAttempts) throw this.asRefusal(error)
        const settled = await this.meetNewerVersion(error as CodedError)
        if (settled) return settled
      }
    }
  }

  /** This save had to wait for its turn, and the writer's last words were kept meanwhile. */
  private isOutdatedBy({ body, ancestry }: OfflineQueueItem, { content } = this.payload): boolean {
    return content !== undefined && body?.content !== content && descendsFrom(ancestry, 'content', content)
  }

  /** While this save was on its way, the queue has got newer words that hold it, or a newer title. */
  private isOvertaken(): boolean {
    const { own, noteId, startedAt } = this
    return loadOfflineQueue().some((item) => {
      const isNewer = item.noteId === noteId && item.page === pageId && item.writtenAt > startedAt
      return isNewer && (own.content === undefined ? item.body?.title !== undefined : this.isOutdatedBy(item, own))
    })
  }

  private async send(): Promise<Note> {
    // The request may arrive though its answer does not. The editor goes on from this text, on the version it knows.
    if (navigator.onLine !== false) {
      const asked = Number(this.asked.version)
      if (this.version !== asked) rememberSentText(this.noteId, this.version, this.payload)
      // The editor doesn't know what others have changed, and must not pass for having changed it back.
      rememberSentText(this.noteId, asked, this.isJoined ? this.asked : this.payload)
      if (this.isJoined) keepSent(this.noteId, this.asked.content, ancestryOf(this.noteId, asked))
      keepSent(this.noteId, this.payload.content, ancestryOf(this.noteId, this.version))
    }
    const payload = { ...this.payload, version: this.version }
    traceStep(this.noteId, this.isJoined ? 'save.sentJoined' : 'save.sent', {
      own: payload,
      base: ancestryOf(this.noteId, this.version)?.base,
    })
    const sending = this.isJoined ? this.sendJoined(payload) : this.next(this.noteId, payload)
    const answer = readSaveAnswer(await sending, this.noteId)
    if (answer.state === 'waiting') return this.reportQueued(answer.updatedAt)
    return isConfirmedSave(answer.note, this.payload, this.version) ? this.confirm(answer.note) : answer.note
  }

  /** Never left to the queue: the writer's next words would join it there, and those of others be gone. */
  private async sendJoined(payload: NoteChange): Promise<Note> {
    try {
      return await api.updateNoteConfirmed(this.noteId, payload)
    } catch (error) {
      if (classifyFailure(error) !== 'rejected') return this.queue(error)
      throw error
    }
  }

  private confirm(note: Note): Note {
    traceStep(this.noteId, 'save.confirmed', { asked: this.asked, server: note })
    settleSave(note, this.asked as NotePayload, this.startedAt)
    return note
  }

  /** The note was read from this device. null: the server's text is still the one this edit began with. */
  private async verifyBase(): Promise<Note | null> {
    const mark = getOfflineSnapshot(this.noteId)
    const server = await this.readServer()
    clearOfflineSnapshot(this.noteId)
    const { content = server.content } = this.payload
    if (server.isLocked && this.hasWaited && content !== server.content) {
      this.file(server, 'VERSION_CONFLICT')
      throw makeCodedError('VERSION_CONFLICT', t('offline.conflict.locked'), { status: 409 })
    }
    const isOtherText = !!mark?.contentFingerprint && contentFingerprint(server.content) !== mark.contentFingerprint
    if (server.version === this.version && !isOtherText) return null
    return this.continueOn(server, () => {
      this.file(server, 'STALE_OFFLINE_BASE')
      return makeCodedError('VERSION_CONFLICT', 'Version conflict', {
        status: 409,
        currentVersion: server.version,
        baseContentMismatch: isOtherText,
      })
    })
  }

  private file(server: Note | null, reason: ConflictReason): void {
    const { own } = this
    recordNoteConflict(this.noteId, own as NotePayload, Number(own.version), server, reason)
  }

  /** What can't be written there any more ends as text in conflict does, in a note of its own. */
  private asRefusal(error: unknown): unknown {
    if (!isNoteInaccessible(error) || this.payload.content === undefined) return error
    this.file(null, 'VERSION_CONFLICT')
    return makeCodedError('VERSION_CONFLICT', t('offline.conflict.outOfReach'), { status: 409 })
  }

  private async meetNewerVersion(refusal: CodedError): Promise<Note | null> {
    const server = await this.readServer()
    clearOfflineSnapshot(this.noteId)
    return this.continueOn(server, () => {
      this.file(server, 'VERSION_CONFLICT')
      refusal.currentVersion ??= server.version
      return refusal
    })
  }

  /** The server's real copy. Without it there is no conflict, only a save that waits. */
  private async readServer(): Promise<Note> {
    const written = ancestryOf(this.noteId, this.version)
    try {
      const server = await readNoteFromServer(this.noteId)
      // The words of other windows that this text grew from may still be on their way to the same version.
      const isAhead =
        server.version === this.version && hasNewerMergeBase({ base: mergeBaseOf(server), passed: [] }, written)
      if (written && isAhead) {
        traceStep(this.noteId, 'save.aheadOfServer', { server, base: written.base })
        rememberAncestry(this.noteId, this.version, written)
      }
      return server
    } catch (error) {
      if (classifyFailure(error) !== 'rejected') return this.queue(error)
      this.traceRefusal('GET', error)
      throw this.asRefusal(error)
    }
  }

  private traceRefusal(request: string, error: unknown): void {
    const status = statusOf(error)
    if (status) traceStep(this.noteId, 'save.refused', { request, status, code: codeOf(error) })
  }

  private async continueOn(server: Note, refuse: () => Error): Promise<Note | null> {
    const ancestry = ancestryOf(this.noteId, this.version)
    const isTitleAlone = this.payload.content === undefined
    // The pane would take the new version for its own text and write that over somebody else's. A shared text isn't saved.
    if (isTitleAlone && !isSharedHere(this.noteId) && !descendsFrom(ancestry, 'content', server.content)) {
      // The queue brings it at once: until then the pane shows nothing of what others write.
      setTimeout(sendQueue)
      return this.queue(new TypeError('network'), 'nameAlone')
    }
    // The pane sees to the words. Until then, they are in their draft.
    if (isOtherFormat(this.payload, server) && !isTitleAlone && hasConversionHandler(this.noteId)) {
      throw makeCodedError('NOTE_CONVERTED', '', { status: 409, server })
    }
    const result: Rebased<NoteChange> = await rebaseOrMerge(this.payload, ancestry, server, { isUnattended: false })
    if (result.kind === 'conflict') throw refuse()
    if (result.kind === 'delivered') return this.confirm(cacheNoteAnswer(server))
    this.payload = result.payload
    this.version = server.version
    this.isJoined ||= result.isJoined
    return null
  }

  /** The writer's own text, and the version that it was written on. */
  private get own(): NoteChange {
    return this.isJoined ? this.asked : { ...this.payload, version: this.version }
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

  private queue(error: unknown, why = getSendFailureReason(error)): never {
    if (this.isOvertaken()) traceStep(this.noteId, 'save.overtaken', { own: this.own })
    else if (!this.enqueue(why)) throw error
    announce('sorna:offline-queued')
    return this.reportQueued()
  }

  private reportQueued(updatedAt?: string): never {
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
