import { realtimeClient } from '@/api/realtime'
import type { Note } from '@/api/records'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import { t } from '@/i18n'
import { normalizeLineEndings } from '@/lib/normalizeLineEndings'
import { wait } from '@/lib/wait'
import {
  ancestryOf,
  cacheNoteContent,
  hasUnsentSharedText,
  isOfflineDataMode,
  loadOfflineQueue,
  readNoteFromServer,
  rememberOwnText,
  rememberServerText,
  traceStep,
} from '@/offline'
import {
  dropDraftText,
  dropSharedMergeBase,
  hasOpenConflict,
  keepSharedMergeBase,
  recallSharedMergeBase,
  rememberAncestry,
  setEditedInDocument,
} from '@/offline/openNote'
import {
  closeSharedNote,
  type DurabilitySnapshot,
  fallBackToFullSave,
  openSharedNote,
  type Refusal,
  type YjsNoteProvider,
} from '@/offline/shared'
import { waitForImeComposition } from './caret'
import { checkVersion, mergeServerTitle, showServerNote } from './remote'
import { showUnsentText } from './restore'
import { saveUpdate } from './save'
import {
  type CollaborationSession,
  isMemoryOnly,
  type NoteSession,
  readSnapshot,
  readUncommittedText,
  reportSyncStatus,
} from './state'

/*
 * Real-time collaboration on a Markdown note. The note opens normally and is saved as a whole until the shared document
 * is loaded and no save is pending. From then on, text is sent only through the document: sent both ways, it would
 * appear twice.
 */

const minRetryDelay = 100
const maxRetryDelay = 2000
const rejoinDelay = 1000
const storeTimeout = 3000
/** The open note gets the document's text after this pause in typing, or after the maximum delay. */
const noteUpdateDelay = 600
const maxNoteUpdateDelay = 5000
const savedStatusDelay = 400
/** How long unsent text waits for the realtime connection before it is sent by a request. */
const connectionTimeout = 20_000
/** The same for text of an earlier visit. */
const earlierTextTimeout = 3000
/** The same after a first successful request. */
const exchangeDelay = 2000
/** How long the note stays read-only while unsent text of an earlier visit can't be loaded. */
const maxReadOnlyTime = 10_000
const unstoredWarningDelay = 2000
const keepBaseDelay = 1000
/** Time for the server to relay pending changes of other users. */
const relayDelay = 500

/** Connects the note to its shared document. Returns a function to disconnect. */
export function startCollaboration(session: NoteSession): () => void {
  let collaboration: NoteCollaboration | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  let delay = rejoinDelay
  function connect(): void {
    const provider = openSharedNote(session.noteId)
    if (!provider) {
      session.setFlags({ isReadingCopy: false })
      return
    }
    collaboration = new NoteCollaboration(session, provider, () => {
      timer = setTimeout(connect, delay)
      delay *= 2
    })
  }
  connect()
  return () => {
    clearTimeout(timer)
    collaboration?.stop()
  }
}

/** Why collaboration ends. 'line': no realtime connection; 'replaced': the server's text replaces the document's. */
type LeaveReason = Refusal | 'line' | 'replaced'

class NoteCollaboration implements CollaborationSession {
  private isStopped = false
  private isJoined = false
  private isLeaving = false
  private joinTimer: ReturnType<typeof setTimeout> | undefined
  private textTimer: ReturnType<typeof setTimeout> | undefined
  private changedSince: number | undefined
  private statusTimer: ReturnType<typeof setTimeout> | undefined
  private exchangeTimer: ReturnType<typeof setTimeout> | undefined
  private unstoredTimer: ReturnType<typeof setTimeout> | undefined
  private baseTimer: ReturnType<typeof setTimeout> | undefined
  private hasStoredBase = false
  private joinRetryDelay = minRetryDelay
  private exchangeTimeout = connectionTimeout
  private readonly readOnlyTimer: ReturnType<typeof setTimeout>
  /** The local copy has unsent text of an earlier visit. The provider reports it only after the first sync. */
  private hasEarlierText: boolean
  private readonly cleanups: (() => void)[]

  constructor(
    private readonly session: NoteSession,
    private readonly provider: YjsNoteProvider,
    private readonly rejoin: () => void,
  ) {
    const { doc } = provider
    this.hasEarlierText = provider.getStatus() !== 'synced' && hasUnsentSharedText(session.noteId)
    // Opens the database early, so that it can be written to when the page closes.
    void recallSharedMergeBase(session.noteId).then((base) => {
      this.hasStoredBase ||= base !== undefined
    })
    doc.on('update', this.onTextChange)
    window.addEventListener('pagehide', this.onPageHide)
    this.cleanups = [
      () => doc.off('update', this.onTextChange),
      () => window.removeEventListener('pagehide', this.onPageHide),
      provider.on('status', (status) => {
        if (status === 'synced') {
          this.hasEarlierText = false
          this.exchangeTimeout = connectionTimeout
        }
        if (status === 'disconnected') {
          this.rememberText()
          if (this.isDirty) this.keepBase()
        }
        // The synced document includes the note's text as it was loaded.
        if (status === 'synced') void provider.copy.setVersionAndTitle(session.note.version, session.note.title)
        if (status === 'synced' && this.isJoined) void checkVersion(session, 'shared')
        this.tryJoin()
      }),
      provider.on('edit', () => session.notifyEdited()),
      provider.on('durability', (durability) => this.applyDurability(durability)),
      provider.on('refused', (reason) => void this.leave(reason)),
    ]
    this.readOnlyTimer = setTimeout(() => this.allowEditing(), maxReadOnlyTime)
    if (this.hasEarlierText) this.scheduleExchange(earlierTextTimeout)
    this.tryJoin()
  }

  // ---- joining ----

  private tryJoin(): void {
    clearTimeout(this.joinTimer)
    if (this.isStopped || this.isJoined || this.isLeaving) return
    if (this.provider.isCopySettled && !this.provider.hasLocalText) this.allowEditing()
    if (!this.isDocumentReady()) return
    const sharedText = {
      text: this.provider.text,
      awareness: this.provider.awareness,
      whenStored: async () => (await this.provider.whenStored(storeTimeout)) || this.provider.isSafeToClose,
      onEditorClosed: () => this.onEditorClosed(),
    }
    if (this.isNoteIdle() && this.session.editor?.startCollaboration?.(sharedText)) {
      this.onJoined()
      void sharedText.whenStored().then((isSafe) => isSafe && dropDraftText(this.session.noteId))
      return
    }
    this.joinTimer = setTimeout(() => this.tryJoin(), this.joinRetryDelay)
    this.joinRetryDelay = Math.min(maxRetryDelay, this.joinRetryDelay * 1.2)
  }

  /**
   * A copy with unsent text is always used: it exists nowhere else. Offline, others must be as new as the stored note.
   */
  private isDocumentReady(): boolean {
    const { provider, session } = this
    if (provider.getStatus() === 'synced') return true
    if (!provider.hasLocalText) return false
    if (this.isDirty) return true
    return !realtimeClient.isOpen() && isOfflineDataMode() && provider.copy.version >= session.note.version
  }

  /** No text of the note is queued, being saved, in conflict or in a draft dialog. Titles are saved separately. */
  private isNoteIdle(): boolean {
    const { session } = this
    const { isConverting, isCheckingDraft } = session.flags
    const isTextPending = session.unsaved ? !session.unsaved.isTitleAlone : session.isSaving
    const isBusy = isTextPending || isConverting || isCheckingDraft
    const isTextQueued = loadOfflineQueue().some(
      ({ noteId, body }) => noteId === session.noteId && typeof body?.content === 'string',
    )
    return !isBusy && !isTextQueued && !hasOpenConflict(session.noteId)
  }

  private allowEditing(): void {
    this.session.setFlags({ isReadingCopy: false })
  }

  private onJoined(): void {
    const { session } = this
    this.isJoined = true
    this.joinRetryDelay = minRetryDelay
    traceStep(session.noteId, 'document.joined', {
      note: session.note,
      document: { content: this.provider.text.toString() },
      isInStep: this.isSynced,
    })
    session.collaboration = this
    setEditedInDocument(session.noteId, true)
    session.setFlags({ isCollaborative: true, isReadingCopy: false })
    // If a newer version was loaded in the meantime, keep the older number, since the document lacks its changes.
    const { version } = this.provider.copy
    if (!this.isSynced && version < session.note.version) session.setNote({ ...session.note, version })
    this.copyTextToNote()
    // The document may be newer than the loaded note.
    if (realtimeClient.isOpen()) void checkVersion(session, 'shared')
  }

  private detachFromSession(): void {
    const { session } = this
    // Unsent text is still delivered, but this session isn't notified.
    const isStatusPending = this.isJoined && session.store.getState().syncStatus === 'saving'
    if (isStatusPending) reportSyncStatus(session, this.isDirty ? 'idle' : 'saved')
    this.isJoined = false
    if (session.collaboration !== this) return
    session.collaboration = null
    setEditedInDocument(session.noteId, false)
    session.setFlags({ isCollaborative: false })
  }

  /** Joins again if the pane mounts another editor. */
  private onEditorClosed(): void {
    this.copyTextToNote()
    this.detachFromSession()
    if (!this.isStopped) this.joinTimer = setTimeout(() => this.tryJoin(), 0)
  }

  // ---- updating the open note ----

  private readonly onTextChange = (): void => {
    this.changedSince ??= Date.now()
    clearTimeout(this.textTimer)
    const isOverdue = Date.now() - this.changedSince > maxNoteUpdateDelay
    this.textTimer = setTimeout(() => this.copyTextToNote(), isOverdue ? 0 : noteUpdateDelay)
  }

  copyTextToNote(): void {
    clearTimeout(this.textTimer)
    this.changedSince = undefined
    const { session, provider } = this
    const { note } = session
    if (!this.isJoined || note.contentFormat !== 'markdown') return
    const content = provider.text.toString()
    if (content === normalizeLineEndings(note.content)) return
    const contentText = this.plainTextOf(content)
    const next = { ...note, content, contentText }
    session.setNote(next)
    session.store.actions.updateNoteInList({ id: note.id, contentText })
    void cacheNoteContent(next)
  }

  /** Uses the editor's plain text if possible, since converting a long text is slow. */
  private plainTextOf(content: string): string {
    const snapshot = readSnapshot(this.session)
    if (snapshot?.content === content) return snapshot.contentText
    return markdownToPlainText(content, t('links.defaultLabel'))
  }

  applyVersion({ version, updatedAt, title, contentFormat }: Partial<Note>): void {
    const { session, provider } = this
    const { note } = session
    if (version === undefined || version <= note.version) return
    if (contentFormat && contentFormat !== 'markdown') {
      void this.leave('other_format')
      return
    }
    if (!this.isSynced) {
      // Offline, the newer text can only be loaded by a request.
      if (!realtimeClient.isOpen()) void this.exchange()
      return
    }
    const serverTitle = title ?? ancestryOf(note.id, note.version)?.base?.titleText ?? note.title
    const shownTitle = mergeServerTitle(session, { title: serverTitle, version })
    session.setNote({ ...note, version, updatedAt: updatedAt ?? note.updatedAt, title: shownTitle })
    // Excludes unsent text: otherwise its absence on the server would look like a deletion.
    const content = provider.readStoredText() ?? provider.text.toString()
    rememberServerText({ id: note.id, version, title: serverTitle, content })
    this.rememberText()
    traceStep(note.id, 'document.newVersion', { server: { version, title: serverTitle, content } })
    void provider.copy.setVersionAndTitle(version, shownTitle)
  }

  prepareForServerText(): void {
    if (realtimeClient.isOpen()) return
    // Leave synchronously, so that the new text isn't merged with the document.
    if (this.isJoined && !this.isDirty) {
      this.session.editor?.endCollaboration?.()
      this.detachFromSession()
    }
    void this.leave('replaced')
  }

  async sendUnsentText(): Promise<void> {
    if (!realtimeClient.isOpen() && this.isDirty) await this.exchange()
  }

  /** Remembers this text as sent. A later save of the whole note is based on it. */
  private rememberText(): void {
    const { noteId, note } = this.session
    if (this.isJoined)
      rememberOwnText(noteId, note.version, { title: note.title, content: this.provider.text.toString() })
  }

  // ---- sync status ----

  get isDirty(): boolean {
    return this.hasEarlierText || this.provider.getDurabilityState().dirty
  }

  get isSending(): boolean {
    return this.isDirty && realtimeClient.isOpen()
  }

  get isStored(): boolean {
    return this.provider.isSafeToClose
  }

  get isSynced(): boolean {
    return this.provider.getStatus() === 'synced'
  }

  private applyDurability({ dirty, status, errorCode }: DurabilitySnapshot): void {
    if (!this.isJoined) return
    const { session } = this
    const { actions, getState } = session.store
    clearTimeout(this.statusTimer)
    if (!dirty) {
      if (!this.hasEarlierText) clearTimeout(this.exchangeTimer)
      clearTimeout(this.unstoredTimer)
      clearTimeout(this.baseTimer)
      this.baseTimer = undefined
      if (this.hasStoredBase && !this.hasEarlierText) {
        this.hasStoredBase = false
        void dropSharedMergeBase(session.noteId)
      }
      if (!this.hasEarlierText) this.exchangeTimer = undefined
      this.unstoredTimer = undefined
      session.setFlags({ hasUnstoredText: false })
      const isStatusPending = ['saving', 'queued', 'error'].includes(getState().syncStatus)
      if (status !== 'saved' || !isStatusPending) return
      this.statusTimer = setTimeout(() => {
        this.rememberText()
        const { noteId, note } = session
        traceStep(noteId, 'document.confirmed', {
          own: { version: note.version, content: this.provider.text.toString() },
        })
        reportSyncStatus(session, 'saved')
      }, savedStatusDelay)
      return
    }
    if (errorCode) reportSyncStatus(session, 'error')
    else if (!realtimeClient.isOpen()) reportSyncStatus(session, 'queued')
    else if (getState().syncStatus !== 'saving') actions.setSyncStatus('saving')
    this.unstoredTimer ??= setTimeout(() => {
      this.unstoredTimer = undefined
      session.setFlags({ hasUnstoredText: !this.isStored })
    }, unstoredWarningDelay)
    this.baseTimer ??= setTimeout(() => this.keepBase(), keepBaseDelay)
    this.scheduleExchange()
  }

  /** Stores the merge base of unsent text. Delayed, since most text is confirmed sooner. */
  private keepBase(): void {
    const content = this.provider.readStoredText()
    if (this.isStopped || !this.isJoined || content === null) return
    this.hasStoredBase = true
    void keepSharedMergeBase(this.session.noteId, content)
  }

  /** Text typed right before the page closes stays unsent until the next visit, so its merge base is needed. */
  private readonly onPageHide = (): void => {
    if (this.isDirty && !this.hasStoredBase) this.keepBase()
  }

  private scheduleExchange(timeout = this.exchangeTimeout): void {
    this.exchangeTimer ??= setTimeout(() => {
      this.exchangeTimer = undefined
      if (!realtimeClient.isOpen() && this.isDirty) void this.exchange()
    }, timeout)
  }

  /** Syncs the document by a request, for networks that block the realtime connection. */
  private async exchange(): Promise<void> {
    const { provider } = this
    clearTimeout(this.exchangeTimer)
    this.exchangeTimer = undefined
    try {
      // Includes unsent text of closed windows.
      if (provider.hasUnreadText) await provider.loadUnreadText({ isLast: true })
      const server = await provider.syncByRequest()
      if (this.isStopped || this.isLeaving) return
      if (server) this.applyExchanged(server)
      else if (provider.isCopySettled && !realtimeClient.isOpen()) await this.leave('line')
    } catch (error) {
      console.warn('[pane] the words wait in their document:', error)
    }
    if (!this.isStopped && !realtimeClient.isOpen() && this.isDirty) this.scheduleExchange()
  }

  // ---- leaving ----

  /** Leaves the document. Unsent text is saved as a whole note instead. */
  private async leave(reason: LeaveReason): Promise<void> {
    if (this.isStopped || this.isLeaving) return
    this.isLeaving = true
    const { session, provider } = this
    traceStep(session.noteId, `document.left.${reason}`, {
      note: session.note,
      document: { content: provider.text.toString() },
      hasWords: this.isDirty,
    })
    try {
      if (reason === 'other_format') await waitForImeComposition(session.noteId)
      // 'not_found' may only mean that notes are disabled: unsent text needs its merge base later.
      if (reason === 'other_format' || reason === 'not_found') this.rememberStoredText()
      // The copy is deleted afterwards, so include unsent text of closed windows.
      if (provider.hasUnreadText) await provider.loadUnreadText({ isLast: true })
      if (this.isJoined) await this.leaveWithText(reason)
      else if (this.isDirty) {
        const isQueued = await fallBackToFullSave(provider, { isFromEarlierSession: true })
        // If the note was edited here in the meantime, the queue merges the text instead.
        const isUnedited = !this.isStopped && !this.hasLocalEdits
        if (isQueued && reason === 'line' && isUnedited) showUnsentText(session, { mayBeShown: true })
      } else await provider.discard()
    } catch (error) {
      console.warn('[pane] the words stay in their copy:', error)
    }
    this.allowEditing()
    if (this.isStopped) return
    this.stop()
    if (canRejoin(reason)) this.rejoin()
    else void checkVersion(session, 'left')
  }

  /** Remembers the text confirmed by the server, so that only the rest counts as unsent. */
  private rememberStoredText(): void {
    const { id, version, title } = this.session.note
    const content = this.provider.readStoredText()
    if (!this.isJoined || content === null) return
    rememberServerText({ id, version, title: ancestryOf(id, version)?.base?.titleText ?? title, content })
  }

  private get hasLocalEdits(): boolean {
    return this.session.updateCount > 0 || readUncommittedText(this.session) !== null
  }

  /** The server's note equals the document, except for text typed since. */
  private applyExchanged(server: Note): void {
    const { session, provider } = this
    this.hasEarlierText = false
    this.exchangeTimeout = exchangeDelay
    rememberServerText(server)
    if (!this.isJoined) this.showExchanged(server)
    else if (server.version > session.note.version) {
      this.copyTextToNote()
      const { version, updatedAt } = server
      const title = mergeServerTitle(session, server)
      session.setNote({ ...session.note, version, updatedAt, title })
    }
    void provider.copy.setVersionAndTitle(server.version, server.title)
    this.applyDurability(provider.getDurabilityState())
  }

  /** Shows the server's note in a pane that hasn't joined the document yet. */
  private showExchanged(server: Note): void {
    if (this.hasLocalEdits) void checkVersion(this.session, 'exchange')
    else if (server.version > this.session.note.version) showServerNote(this.session, server)
    this.allowEditing()
  }

  private async leaveWithText(reason: LeaveReason): Promise<void> {
    const { session, provider } = this
    const { noteId } = session
    if (reason === 'too_large' && this.isDirty) {
      // The server has stored everything before the rejected change, which increased the version.
      const server = await readNoteFromServer(noteId).catch(() => null)
      await wait(relayDelay)
      if (server) this.applyVersion(server)
    }
    if (!this.isJoined) return
    // Include the latest changes of other users before saving.
    this.copyTextToNote()
    const content = provider.text.toString()
    const hasUnsentText = this.isDirty
    session.editor?.endCollaboration?.()
    this.detachFromSession()
    if (!hasUnsentText) return provider.discard()
    if (reason === 'other_history') {
      // The server's text was replaced. An older version without merge base causes a conflict instead of overwriting.
      const version = session.note.version - 1
      rememberAncestry(noteId, version, { passed: [] })
      session.setNote({ ...session.note, version })
    }
    const { title } = session.note
    const contentText = this.plainTextOf(content)
    const saving = saveUpdate(session, { title, content, contentText, _noteId: noteId })
    // The text is in a draft by now. Delete the copy, or it could be merged a second time.
    if (!isMemoryOnly(noteId, session.unsaved)) await provider.discard()
    else if (await saving) await provider.discard()
  }

  stop(): void {
    if (this.isStopped) return
    this.copyTextToNote()
    this.isStopped = true
    for (const timer of [
      this.joinTimer,
      this.readOnlyTimer,
      this.textTimer,
      this.statusTimer,
      this.exchangeTimer,
      this.unstoredTimer,
      this.baseTimer,
    ]) {
      clearTimeout(timer)
    }
    for (const stop of this.cleanups) stop()
    if (this.isJoined) this.session.editor?.endCollaboration?.()
    this.detachFromSession()
    void closeSharedNote(this.provider)
  }
}

/** The document can be joined again with a fresh copy, unless access or the format was the reason. */
const canRejoin = (reason: LeaveReason) => !['forbidden', 'not_found', 'other_format'].includes(reason)
