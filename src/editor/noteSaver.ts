import { classifyFailure } from '@/api/failures'
import { getSendFailureReason } from '@/api/offlineWrites'
import type { Note } from '@/api/records'
import {
  type BlockPatchRequest,
  type BlockPatchResult,
  createBlockPatchOperationId,
  isBlockPatchFallbackError,
  isBlockPatchTimeout,
  isRetryableBlockPatchError,
} from '@/api/routes/blockPatches'
import {
  ancestryOf,
  cacheNoteContent,
  confirmNoteSave,
  isEditedInDocument,
  isTextQueued,
  keepSent,
  loadDraft,
  type NoteDraft,
  rememberOwnText,
  saveDraft,
  traceStep,
} from '@/offline'
import type { AppActions } from '@/shell/store'
import type { EditorUpdate, NoteEditorInputs, SaveAcknowledgement } from './saveContract'
import { savers, type UnsentText } from './unsentText'

/* Saves one note, by blocks if possible. It outlives its editor, so that sent and waiting text is always delivered. */

export interface BlockFormat {
  editorMode: NoteDraft['editorMode']
  logTag: string
  /** The operations that change the server's text to the edited one; null if the whole text must be sent. */
  plan(storedText: string, editedText: string): Pick<BlockPatchRequest, 'operations'> | null
  send(noteId: string, request: BlockPatchRequest): Promise<BlockPatchResult>
}

export interface SaverHost {
  onUpdate: NoteEditorInputs['onUpdate']
  /** The note open in the main pane. Only that one is saved by blocks. */
  getActiveNote(): Note | null
  actions: Pick<AppActions, 'setActiveNote' | 'updateNoteInList' | 'updateNoteTab' | 'setSyncStatus' | 'setLastSynced'>
  blocks: BlockFormat
  /** true for an editable note in the format of `blocks`, unless the user is a guest. */
  savesBlocks: boolean
  /** Announces the saved text to the editor, so that it doesn't mistake its own older text for a remote change. */
  acknowledge?(ack: SaveAcknowledgement): void
}

export function openNoteSaver(noteId: string): NoteSaver {
  const existing = savers.get(noteId)
  const saver = existing instanceof NoteSaver ? existing : new NoteSaver(noteId)
  savers.set(noteId, saver)
  return saver
}

/** An update that isn't confirmed yet, with the callbacks for its result. */
interface PendingUpdate {
  update: EditorUpdate
  callbacks: ((isSafe: boolean) => void)[]
  /** The pane has taken over this text, regardless of the patch's result. */
  isTakenByPane?: true
}

export class NoteSaver {
  private host: SaverHost | null = null
  private isAttached = false
  private serverText: { version: number; content: string } | null = null
  private note: Note | null = null
  private queued: PendingUpdate | null = null
  private inFlight: PendingUpdate | null = null
  private pendingWholeSaves = 0
  /** The next save is a whole note: the server refused a patch, or the pane has older text that it would send later. */
  private mustSaveWhole = false
  /** After the last patch, the server still lacks a part of the text. */
  private isSendingRest = false
  /** A request that timed out. The server may have applied it, so it is repeated before any other. */
  private unconfirmed: { request: BlockPatchRequest; update: EditorUpdate } | null = null

  constructor(private readonly noteId: string) {}

  /** Call when the editor is mounted. Returns a function that detaches it. */
  attach(host: SaverHost): () => void {
    savers.set(this.noteId, this)
    this.host = host
    this.isAttached = true
    this.mustSaveWhole ||= isTextQueued(this.noteId) || loadDraft(this.noteId) !== null
    return () => {
      if (this.host !== host) return
      this.isAttached = false
      this.flush()
      this.unregisterIfIdle()
    }
  }

  /** Only the first text seen for a version is the server's; later ones may include local edits. */
  onNoteShown(note: Note): void {
    const { version, content } = note
    this.note = note
    // In collaborative editing, the text is always ahead of the stored version.
    if (isEditedInDocument(this.noteId)) this.serverText = null
    else if (this.serverText?.version !== version) this.serverText = { version, content }
  }

  /** Resolves to true if the text was confirmed by the server or stored in the offline queue. */
  save(update: EditorUpdate): Promise<boolean> {
    return new Promise((resolve) => {
      this.enqueue({ update, callbacks: [resolve] })
      if (this.inFlight) this.saveDraft(this.queued?.update ?? update)
      else this.sendNext()
    })
  }

  /** Hands the unconfirmed text over to the pane, which then saves it: see `takeUnsentText`. */
  takeText(): UnsentText | null {
    const unsaved = [this.inFlight, this.queued].filter((text) => text !== null)
    const update = Object.assign({}, ...unsaved.map(({ update }) => update)) as EditorUpdate
    const { title, content, contentText = '' } = update
    if (content === undefined || !this.serverText || !this.host) return null
    const { _baseVersion: baseVersion = this.serverText.version } = update
    // The request may still succeed: the text is stored to be recognised later, also after a reload.
    if (this.inFlight)
      keepSent(this.noteId, this.inFlight.update.content, ancestryOf(this.noteId, this.serverText.version))
    for (const text of unsaved) {
      text.isTakenByPane = true
      for (const settle of text.callbacks) settle(false)
    }
    this.inFlight = null
    this.queued = null
    this.unconfirmed = null
    this.mustSaveWhole = true
    const contentFormat = this.host.blocks.editorMode === 'md' ? 'markdown' : 'tiptap-json'
    return { title, content, contentText, contentFormat, baseVersion }
  }

  /** Sends text that is still waiting after a failed request. */
  flush(): void {
    if (!this.inFlight) this.sendNext()
  }

  /** Merges the update into the waiting one. A new title keeps waiting text, and the title's older merge base. */
  private enqueue({ update, callbacks }: PendingUpdate): void {
    const older = this.queued?.update
    this.queued = {
      update: { ...older, ...update, _baseTitle: older?._baseTitle ?? update._baseTitle },
      callbacks: [...(this.queued?.callbacks ?? []), ...callbacks],
    }
  }

  private sendNext(): void {
    const queued = this.queued
    if (!queued) {
      this.unregisterIfIdle()
      return
    }
    this.queued = null
    if (this.unconfirmed && this.isAttached) void this.repeatUnconfirmed(queued)
    else {
      const request = this.mustSaveWhole ? null : this.plan(queued.update)
      if (request) void this.sendPatch(queued, request)
      else void this.saveWhole(queued)
    }
  }

  private plan({ title, content, _baseVersion }: EditorUpdate): BlockPatchRequest | null {
    const note = this.host?.getActiveNote()
    if (!this.isAttached || !this.host?.savesBlocks || this.pendingWholeSaves > 0) return null
    if (!this.serverText || note?.id !== this.noteId || content === undefined) return null
    if (note.version !== this.serverText.version || note.title !== title) return null
    // The text is based on an older version: as a patch, it would delete changes of others.
    if (_baseVersion !== undefined && _baseVersion !== this.serverText.version) return null
    const plan = this.host.blocks.plan(this.serverText.content, content)
    return (
      plan && {
        expectedNoteVersion: this.serverText.version,
        operationId: createBlockPatchOperationId(),
        operations: plan.operations,
      }
    )
  }

  private async saveWhole({ update, callbacks }: PendingUpdate): Promise<void> {
    this.mustSaveWhole = false
    this.isSendingRest = false
    this.unconfirmed = null
    this.pendingWholeSaves += 1
    let isSafe = false
    try {
      isSafe = (await this.host?.onUpdate(update)) !== false
    } catch (error) {
      console.warn(`${this.host?.blocks.logTag} whole-save fallback failed:`, error)
    }
    this.pendingWholeSaves -= 1
    this.mustSaveWhole ||= !isSafe
    for (const notify of callbacks) notify(isSafe)
    this.unregisterIfIdle()
  }

  private sendRequest(request: BlockPatchRequest): Promise<BlockPatchResult> {
    const { blocks } = this.host as SaverHost
    return blocks.send(this.noteId, request)
  }

  private async sendPatch(inFlight: PendingUpdate, request: BlockPatchRequest): Promise<void> {
    this.inFlight = inFlight
    this.saveDraft(inFlight.update)
    rememberOwnText(this.noteId, request.expectedNoteVersion, inFlight.update)
    traceStep(this.noteId, 'blocks.sent', { own: inFlight.update, base: this.serverText })
    this.host?.actions.setSyncStatus('saving')
    const sentAt = Date.now()
    try {
      const response = await this.sendRequest(request).catch((error) => {
        if (!isRetryableBlockPatchError(error)) throw error
        return this.sendRequest(request)
      })
      if (inFlight.isTakenByPane) this.cacheResponse(response)
      else this.onConfirmed(response, inFlight, sentAt)
    } catch (error) {
      if (!inFlight.isTakenByPane) this.onFailed(error, inFlight, request)
    }
  }

  private async repeatUnconfirmed(newest: PendingUpdate): Promise<void> {
    const { request, update } = this.unconfirmed as { request: BlockPatchRequest; update: EditorUpdate }
    this.unconfirmed = null
    this.inFlight = newest
    this.saveDraft(newest.update)
    const sentAt = Date.now() - 1 // keeps the draft just saved: the response may confirm only the older text
    try {
      const response = await this.sendRequest(request)
      if (newest.isTakenByPane) {
        this.cacheResponse(response)
        return
      }
      if (newest.update.content === update.content && newest.update.title === update.title) {
        this.onConfirmed(response, newest, sentAt)
        return
      }
      this.requeue(newest)
      this.onConfirmed(response, { update, callbacks: [] }, sentAt)
    } catch {
      if (newest.isTakenByPane) return
      // Second timeout or a refusal: the pane saves the whole note, keeps a draft and resolves conflicts.
      this.inFlight = null
      this.mustSaveWhole = true
      this.requeue(newest)
      this.sendNext()
    }
  }

  /** Puts an unsent update back in the queue; newer updates take precedence. */
  private requeue(older: PendingUpdate): void {
    const newer = this.queued
    this.queued = older
    if (newer) this.enqueue(newer)
  }

  private onConfirmed(response: BlockPatchResult, inFlight: PendingUpdate, sentAt: number): void {
    this.inFlight = null
    this.serverText = { version: response.version, content: response.content }
    const isComplete = response.content === inFlight.update.content
    traceStep(this.noteId, isComplete ? 'blocks.confirmed' : 'blocks.incomplete', {
      own: inFlight.update,
      server: response,
    })
    this.showResponse(response, isComplete ? sentAt : null, inFlight.update._saveGeneration)
    if (isComplete) {
      this.isSendingRest = false
      // Text typed since is based on the version just saved.
      if (this.queued) this.queued.update._baseVersion = response.version
      for (const settle of inFlight.callbacks) settle(true)
      if (!this.queued) {
        this.host?.actions.setSyncStatus('saved')
        this.host?.actions.setLastSynced(new Date().toISOString())
      }
    } else {
      // The server didn't have the whole merge base yet: the rest is sent now, the second time as a whole note.
      this.mustSaveWhole = this.isSendingRest
      this.isSendingRest = true
      this.requeue(inFlight)
    }
    this.sendNext()
  }

  /** Updates the cached note with the server's response: a reopened note is read from the cache first. */
  private cacheResponse(response: BlockPatchResult): Note | null {
    const active = this.host?.getActiveNote()
    const note = active?.id === this.noteId ? active : this.note
    if (!note) return null
    const { version, updatedAt, content, contentText } = response
    const stored: Note = {
      ...note,
      content,
      contentText,
      version,
      updatedAt,
      title: response.title || note.title,
      contentFormat: response.contentFormat || note.contentFormat,
      notebookId: response.notebookId ?? note.notebookId,
    }
    void cacheNoteContent(stored)
    return stored
  }

  /** Updates the displayed note. `sentAt` is null while the server lacks a part of the text. */
  private showResponse(response: BlockPatchResult, sentAt: number | null, saveGeneration?: number): void {
    const active = this.host?.getActiveNote()
    const isActive = active?.id === this.noteId
    const shown = isActive ? active : this.note
    const stored = this.cacheResponse(response)
    if (!shown || !stored) return
    const saved = sentAt === null ? { ...stored, content: shown.content, contentText: shown.contentText } : stored
    const { id, title, content, contentText, version, updatedAt, contentFormat, isLocked, isTrashed, notebookId } =
      saved
    if (sentAt !== null) {
      confirmNoteSave(saved, sentAt)
      const preserveLocalEditor = this.queued !== null
      this.host?.acknowledge?.({ noteId: id, version, content, saveGeneration, preserveLocalEditor })
    }
    if (isActive) this.host?.actions.setActiveNote(saved)
    this.host?.actions.updateNoteInList({ id, title, contentText, updatedAt, version, notebookId })
    this.host?.actions.updateNoteTab({ id, title, updatedAt, contentFormat, isLocked, isTrashed, notebookId })
  }

  private onFailed(error: unknown, inFlight: PendingUpdate, request: BlockPatchRequest): void {
    this.inFlight = null
    const hasNewer = this.queued !== null
    traceStep(this.noteId, 'blocks.refused', { own: inFlight.update, why: getSendFailureReason(error) })
    this.requeue(inFlight)
    if (isBlockPatchFallbackError(error) || ['offline', 'unconfirmed'].includes(classifyFailure(error))) {
      this.mustSaveWhole = true
      this.sendNext()
      return
    }
    console.warn(`${this.host?.blocks.logTag} confirmed save unavailable; local content preserved`, error)
    if (isBlockPatchTimeout(error)) this.unconfirmed = { request, update: inFlight.update }
    else this.mustSaveWhole = true
    if (hasNewer || !this.isAttached) {
      this.sendNext()
      return
    }
    this.host?.actions.setSyncStatus('error')
    for (const settle of this.queued?.callbacks.splice(0) ?? []) settle(false)
  }

  /** Stores a local draft, so that a reload doesn't lose text that the server doesn't have yet. */
  saveDraft({ title, content, contentText = '', _baseVersion }: EditorUpdate): void {
    if (content === undefined || !this.serverText || !this.host) return
    const { editorMode } = this.host.blocks
    const baseVersion = _baseVersion ?? this.serverText.version
    const savedAt = Date.now()
    saveDraft({ noteId: this.noteId, editorMode, title, content, contentText, baseVersion, savedAt })
  }

  /** true while there is sent or waiting text that the pane doesn't know about. */
  get holdsText(): boolean {
    return this.inFlight !== null || this.queued !== null
  }

  get isIdle(): boolean {
    return !this.holdsText && this.pendingWholeSaves === 0
  }

  private unregisterIfIdle(): void {
    if (this.isIdle && !this.isAttached && savers.get(this.noteId) === this) savers.delete(this.noteId)
  }
}
