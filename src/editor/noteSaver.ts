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
  isSharedHere,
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

/*
 * Saves one note: by blocks if possible, otherwise as a whole through the pane.
 * It outlives its editor, so that sent and waiting text is always delivered.
 */

/** Functions that a note format provides to be saved by blocks. */
export interface BlockFormat {
  editorMode: NoteDraft['editorMode']
  logTag: string
  /** The operations that change the server's text to the edited one; null if the whole text must be sent. */
  plan(stored: string, written: string): Pick<BlockPatchRequest, 'operations'> | null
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
  const known = savers.get(noteId)
  const saver = known instanceof NoteSaver ? known : new NoteSaver(noteId)
  savers.set(noteId, saver)
  return saver
}

/** An update that isn't confirmed yet, with the callbacks for its result. */
interface Waiting {
  update: EditorUpdate
  settle: ((isSafe: boolean) => void)[]
  /** The pane has taken over this text, regardless of the patch's result. */
  isTaken?: true
}

export class NoteSaver {
  private host: SaverHost | null = null
  private isAttached = false
  /** The server's last known text and its version. */
  private known: { version: number; content: string } | null = null
  private note: Note | null = null
  private waiting: Waiting | null = null
  /** The text of the current patch request. */
  private sent: Waiting | null = null
  private wholeSaves = 0
  /**
   * The next save goes to the pane, as a whole note: the server refused a patch, or the pane still has older text that
   * it would send over the patch later.
   */
  private isRefused = false
  /** After the last patch, the server still lacks a part of the text. */
  private isCompleting = false
  /** A request that timed out. The server may have applied it, so it is repeated before any other. */
  private unanswered: { request: BlockPatchRequest; update: EditorUpdate } | null = null

  constructor(private readonly noteId: string) {}

  /** Call when the editor is mounted. Returns a function that detaches it. */
  attach(host: SaverHost): () => void {
    savers.set(this.noteId, this)
    this.host = host
    this.isAttached = true
    this.isRefused ||= isTextQueued(this.noteId) || loadDraft(this.noteId) !== null
    return () => {
      if (this.host !== host) return
      this.isAttached = false
      this.flush()
      this.retire()
    }
  }

  /** Only the first text seen for a version is the server's; later ones may include local edits. */
  noteShown(note: Note): void {
    const { version, content } = note
    this.note = note
    // In collaborative editing, the page is always ahead of the stored version.
    if (isSharedHere(this.noteId)) this.known = null
    else if (this.known?.version !== version) this.known = { version, content }
  }

  /** Resolves to true if the text was confirmed by the server or stored in the offline queue. */
  save(update: EditorUpdate): Promise<boolean> {
    return new Promise((resolve) => {
      this.wait({ update, settle: [resolve] })
      if (this.sent) this.saveDraft(this.waiting?.update ?? update)
      else this.sendNext()
    })
  }

  /** See `takeUnsentText`. */
  takeText(): UnsentText | null {
    const held = [this.sent, this.waiting].filter((text) => text !== null)
    const update = Object.assign({}, ...held.map(({ update }) => update)) as EditorUpdate
    const { title, content, contentText = '' } = update
    if (content === undefined || !this.known || !this.host) return null
    const { _baseVersion: baseVersion = this.known.version } = update
    // The request may still succeed: the text is stored to be recognised later, also after a reload.
    if (this.sent) keepSent(this.noteId, this.sent.update.content, ancestryOf(this.noteId, this.known.version))
    for (const text of held) {
      text.isTaken = true
      for (const settle of text.settle) settle(false)
    }
    this.sent = null
    this.waiting = null
    this.unanswered = null
    this.isRefused = true
    const contentFormat = this.host.blocks.editorMode === 'md' ? 'markdown' : 'tiptap-json'
    return { title, content, contentText, contentFormat, baseVersion }
  }

  /** Sends text that is still waiting after a failed request. */
  flush(): void {
    if (!this.sent) this.sendNext()
  }

  /**
   * Merges the update into the waiting one: a new title keeps waiting text, and the title's merge base stays the older
   * one.
   */
  private wait({ update, settle }: Waiting): void {
    const older = this.waiting?.update
    this.waiting = {
      update: { ...older, ...update, _baseTitle: older?._baseTitle ?? update._baseTitle },
      settle: [...(this.waiting?.settle ?? []), ...settle],
    }
  }

  private sendNext(): void {
    const waiting = this.waiting
    if (!waiting) {
      this.retire()
      return
    }
    this.waiting = null
    if (this.unanswered && this.isAttached) void this.repeatUnanswered(waiting)
    else {
      const request = this.isRefused ? null : this.plan(waiting.update)
      if (request) void this.sendPatch(waiting, request)
      else void this.saveWhole(waiting)
    }
  }

  private plan({ title, content, _baseVersion }: EditorUpdate): BlockPatchRequest | null {
    const note = this.host?.getActiveNote()
    if (!this.isAttached || !this.host?.savesBlocks || this.wholeSaves > 0) return null
    if (!this.known || note?.id !== this.noteId || content === undefined) return null
    if (note.version !== this.known.version || note.title !== title) return null
    // The text is based on an older version: as a patch, it would delete changes of others.
    if (_baseVersion !== undefined && _baseVersion !== this.known.version) return null
    const plan = this.host.blocks.plan(this.known.content, content)
    return (
      plan && {
        expectedNoteVersion: this.known.version,
        operationId: createBlockPatchOperationId(),
        operations: plan.operations,
      }
    )
  }

  private async saveWhole({ update, settle }: Waiting): Promise<void> {
    this.isRefused = false
    this.isCompleting = false
    this.unanswered = null
    this.wholeSaves += 1
    let isSafe = false
    try {
      isSafe = (await this.host?.onUpdate(update)) !== false
    } catch (error) {
      console.warn(`${this.host?.blocks.logTag} whole-save fallback failed:`, error)
    }
    this.wholeSaves -= 1
    this.isRefused ||= !isSafe
    for (const answer of settle) answer(isSafe)
    this.retire()
  }

  private post(request: BlockPatchRequest): Promise<BlockPatchResult> {
    const { blocks } = this.host as SaverHost
    return blocks.send(this.noteId, request)
  }

  private async sendPatch(sent: Waiting, request: BlockPatchRequest): Promise<void> {
    this.sent = sent
    this.saveDraft(sent.update)
    rememberOwnText(this.noteId, request.expectedNoteVersion, sent.update)
    traceStep(this.noteId, 'blocks.sent', { own: sent.update, base: this.known })
    this.host?.actions.setSyncStatus('saving')
    const sentAt = Date.now()
    try {
      const answer = await this.post(request).catch((error) => {
        if (!isRetryableBlockPatchError(error)) throw error
        return this.post(request)
      })
      if (sent.isTaken) this.store(answer)
      else this.confirmed(answer, sent, sentAt)
    } catch (error) {
      if (!sent.isTaken) this.failed(error, sent, request)
    }
  }

  private async repeatUnanswered(newest: Waiting): Promise<void> {
    const { request, update } = this.unanswered as { request: BlockPatchRequest; update: EditorUpdate }
    this.unanswered = null
    this.sent = newest
    this.saveDraft(newest.update)
    const sentAt = Date.now() - 1 // keeps the draft just saved: the response may confirm only the older text
    try {
      const answer = await this.post(request)
      if (newest.isTaken) {
        this.store(answer)
        return
      }
      if (newest.update.content === update.content && newest.update.title === update.title) {
        this.confirmed(answer, newest, sentAt)
        return
      }
      this.putBack(newest)
      this.confirmed(answer, { update, settle: [] }, sentAt)
    } catch {
      if (newest.isTaken) return
      // Second timeout or a refusal: the pane saves the whole note, keeps a draft and resolves conflicts.
      this.sent = null
      this.isRefused = true
      this.putBack(newest)
      this.sendNext()
    }
  }

  /** Puts an unsent update back in the queue; newer updates take precedence. */
  private putBack(older: Waiting): void {
    const newer = this.waiting
    this.waiting = older
    if (newer) this.wait(newer)
  }

  private confirmed(answer: BlockPatchResult, sent: Waiting, sentAt: number): void {
    this.sent = null
    this.known = { version: answer.version, content: answer.content }
    const isComplete = answer.content === sent.update.content
    traceStep(this.noteId, isComplete ? 'blocks.confirmed' : 'blocks.incomplete', { own: sent.update, server: answer })
    this.show(answer, isComplete ? sentAt : null, sent.update._saveGeneration)
    if (isComplete) {
      this.isCompleting = false
      // Text typed since is based on the version just saved.
      if (this.waiting) this.waiting.update._baseVersion = answer.version
      for (const settle of sent.settle) settle(true)
      if (!this.waiting) {
        this.host?.actions.setSyncStatus('saved')
        this.host?.actions.setLastSynced(new Date().toISOString())
      }
    } else {
      // The server didn't have the whole merge base yet: the rest is sent now, the second time as a whole note.
      this.isRefused = this.isCompleting
      this.isCompleting = true
      this.putBack(sent)
    }
    this.sendNext()
  }

  /** Updates the cached note with the server's response: a reopened note is read from the cache first. */
  private store(answer: BlockPatchResult): Note | null {
    const active = this.host?.getActiveNote()
    const note = active?.id === this.noteId ? active : this.note
    if (!note) return null
    const { version, updatedAt, content, contentText } = answer
    const stored: Note = {
      ...note,
      content,
      contentText,
      version,
      updatedAt,
      title: answer.title || note.title,
      contentFormat: answer.contentFormat || note.contentFormat,
      notebookId: answer.notebookId ?? note.notebookId,
    }
    void cacheNoteContent(stored)
    return stored
  }

  /** Updates the displayed note. `sentAt` is null while the server lacks a part of the text. */
  private show(answer: BlockPatchResult, sentAt: number | null, saveGeneration?: number): void {
    const active = this.host?.getActiveNote()
    const isActive = active?.id === this.noteId
    const shown = isActive ? active : this.note
    const stored = this.store(answer)
    if (!shown || !stored) return
    const saved = sentAt === null ? { ...stored, content: shown.content, contentText: shown.contentText } : stored
    const { id, title, content, contentText, version, updatedAt, contentFormat, isLocked, isTrashed, notebookId } =
      saved
    if (sentAt !== null) {
      confirmNoteSave(saved, sentAt)
      const preserveLocalEditor = this.waiting !== null
      this.host?.acknowledge?.({ noteId: id, version, content, saveGeneration, preserveLocalEditor })
    }
    if (isActive) this.host?.actions.setActiveNote(saved)
    this.host?.actions.updateNoteInList({ id, title, contentText, updatedAt, version, notebookId })
    this.host?.actions.updateNoteTab({ id, title, updatedAt, contentFormat, isLocked, isTrashed, notebookId })
  }

  private failed(error: unknown, sent: Waiting, request: BlockPatchRequest): void {
    this.sent = null
    const hasNewer = this.waiting !== null
    traceStep(this.noteId, 'blocks.refused', { own: sent.update, why: getSendFailureReason(error) })
    this.putBack(sent)
    if (isBlockPatchFallbackError(error) || ['offline', 'unconfirmed'].includes(classifyFailure(error))) {
      this.isRefused = true
      this.sendNext()
      return
    }
    console.warn(`${this.host?.blocks.logTag} confirmed save unavailable; local content preserved`, error)
    if (isBlockPatchTimeout(error)) this.unanswered = { request, update: sent.update }
    else this.isRefused = true
    if (hasNewer || !this.isAttached) {
      this.sendNext()
      return
    }
    this.host?.actions.setSyncStatus('error')
    for (const settle of this.waiting?.settle.splice(0) ?? []) settle(false)
  }

  /** Stores a local draft, so that a reload doesn't lose text that the server doesn't have yet. */
  saveDraft({ title, content, contentText = '', _baseVersion }: EditorUpdate): void {
    if (content === undefined || !this.known || !this.host) return
    const { editorMode } = this.host.blocks
    const baseVersion = _baseVersion ?? this.known.version
    const savedAt = Date.now()
    saveDraft({ noteId: this.noteId, editorMode, title, content, contentText, baseVersion, savedAt })
  }

  /** true while there is sent or waiting text that the pane doesn't know about. */
  get holdsText(): boolean {
    return this.sent !== null || this.waiting !== null
  }

  get isIdle(): boolean {
    return !this.holdsText && this.wholeSaves === 0
  }

  private retire(): void {
    if (this.isIdle && !this.isAttached && savers.get(this.noteId) === this) savers.delete(this.noteId)
  }
}
