import { realtimeClient } from '@/api/realtime'
import type { Note } from '@/api/records'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import { t } from '@/i18n'
import { normalizeLineEndings } from '@/lib/normalizeLineEndings'
import { wait } from '@/lib/wait'
import {
  ancestryOf,
  cacheNoteContent,
  dropDraftText,
  dropSharedMergeBase,
  hasOpenConflict,
  hasUnsentSharedText,
  isOfflineDataMode,
  keepSharedMergeBase,
  loadOfflineQueue,
  readNoteFromServer,
  recallSharedMergeBase,
  rememberAncestry,
  rememberOwnText,
  rememberServerText,
  setSharedHere,
  traceStep,
} from '@/offline'
import {
  closeSharedNote,
  type DurabilitySnapshot,
  fallBackToFullSave,
  openSharedNote,
  type Refusal,
  type YjsNoteProvider,
} from '@/offline/shared'
import { waitForImeComposition } from './caret'
import { checkVersion, showServerNote, showServerTitle } from './remote'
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
const beginAnewDelay = 1000
const safeTimeout = 3000
/** The open note gets the document's text after this pause in typing, or after the maximum delay. */
const takeOverDelay = 600
const maxTakeOverDelay = 5000
const quietDelay = 400
/** How long unsent text waits for the realtime connection before it is sent by a request. */
const lineTimeout = 20_000
/** The same for text of an earlier visit. */
const unseenTimeout = 3000
/** The same after a first successful request. */
const exchangeDelay = 2000
/** How long the note stays read-only while unsent text of an earlier visit can't be loaded. */
const unseenPatience = 10_000
const unkeptDelay = 2000
const keepBaseDelay = 1000
/** Time for the server to relay pending changes of other users. */
const relayDelay = 500

/** Connects the note to its shared document. Returns a function to disconnect. */
export function startCollaboration(session: NoteSession): () => void {
  let current: Participation | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  let pause = beginAnewDelay
  function begin(): void {
    const provider = openSharedNote(session.noteId)
    if (!provider) {
      session.setFlags({ isReadingCopy: false })
      return
    }
    current = new Participation(session, provider, () => {
      timer = setTimeout(begin, pause)
      pause *= 2
    })
  }
  begin()
  return () => {
    clearTimeout(timer)
    current?.stop()
  }
}

/** Why collaboration ends. 'line': no realtime connection; 'replaced': the server's text replaces the document's. */
type Reason = Refusal | 'line' | 'replaced'

class Participation implements CollaborationSession {
  private isOver = false
  private isJoined = false
  private isLeaving = false
  private joinTimer: ReturnType<typeof setTimeout> | undefined
  private textTimer: ReturnType<typeof setTimeout> | undefined
  private changedSince: number | undefined
  private statusTimer: ReturnType<typeof setTimeout> | undefined
  private lineTimer: ReturnType<typeof setTimeout> | undefined
  private keptTimer: ReturnType<typeof setTimeout> | undefined
  private baseTimer: ReturnType<typeof setTimeout> | undefined
  private hasKeptBase = false
  private retryPause = minRetryDelay
  private linePatience = lineTimeout
  private readonly unseenTimer: ReturnType<typeof setTimeout>
  /** The local copy has unsent text of an earlier visit. The provider reports it only after the first sync. */
  private hasWaitingWords: boolean
  private readonly stops: (() => void)[]

  constructor(
    private readonly session: NoteSession,
    private readonly provider: YjsNoteProvider,
    private readonly beginAnew: () => void,
  ) {
    const { doc } = provider
    this.hasWaitingWords = provider.getStatus() !== 'synced' && hasUnsentSharedText(session.noteId)
    // Opens the database early, so that it can be written to when the page closes.
    void recallSharedMergeBase(session.noteId).then((base) => {
      this.hasKeptBase ||= base !== undefined
    })
    doc.on('update', this.textChanged)
    window.addEventListener('pagehide', this.pageLeaves)
    this.stops = [
      () => doc.off('update', this.textChanged),
      () => window.removeEventListener('pagehide', this.pageLeaves),
      provider.on('status', (status) => {
        if (status === 'synced') {
          this.hasWaitingWords = false
          this.linePatience = lineTimeout
        }
        if (status === 'disconnected') {
          this.learnText()
          if (this.isDirty) this.keepBase()
        }
        // The synced document includes the note's text as it was loaded.
        if (status === 'synced') void provider.copy.describe(session.note.version, session.note.title)
        if (status === 'synced' && this.isJoined) void checkVersion(session, 'shared')
        this.tryJoin()
      }),
      provider.on('edit', () => session.edited()),
      provider.on('durability', (durability) => this.showDurability(durability)),
      provider.on('refused', (reason) => void this.leave(reason)),
    ]
    this.unseenTimer = setTimeout(() => this.letWrite(), unseenPatience)
    if (this.hasWaitingWords) this.exchangeLater(unseenTimeout)
    this.tryJoin()
  }

  // ---- joining ----

  private tryJoin(): void {
    clearTimeout(this.joinTimer)
    if (this.isOver || this.isJoined || this.isLeaving) return
    if (this.provider.isCopyDone && !this.provider.hasLocalText) this.letWrite()
    if (!this.isDocumentReady()) return
    const shared = {
      text: this.provider.text,
      awareness: this.provider.awareness,
      whenSafe: async () => (await this.provider.whenStored(safeTimeout)) || this.provider.isKept,
      editorClosed: () => this.editorClosed(),
    }
    if (this.isNoteFree() && this.session.editor?.joinText?.(shared)) {
      this.joined()
      void shared.whenSafe().then((isSafe) => isSafe && dropDraftText(this.session.noteId))
      return
    }
    this.joinTimer = setTimeout(() => this.tryJoin(), this.retryPause)
    this.retryPause = Math.min(maxRetryDelay, this.retryPause * 1.2)
  }

  /**
   * A local copy with unsent text is always used: that text exists nowhere else, and saving the note separately would
   * duplicate it. Offline, a copy is also used if it is at least as new as the stored note.
   */
  private isDocumentReady(): boolean {
    const { provider, session } = this
    if (provider.getStatus() === 'synced') return true
    if (!provider.hasLocalText) return false
    if (this.isDirty) return true
    return !realtimeClient.isOpen() && isOfflineDataMode() && provider.copy.version >= session.note.version
  }

  /** No text of the note is queued, being saved, in conflict or in a draft dialog. Titles are saved separately. */
  private isNoteFree(): boolean {
    const { session } = this
    const { isConverting, isCheckingDraft } = session.flags
    const isTextOnItsWay = session.unsaved ? !session.unsaved.isTitleAlone : session.isSaving
    const isBusy = isTextOnItsWay || isConverting || isCheckingDraft
    const isTextQueued = loadOfflineQueue().some(
      ({ noteId, body }) => noteId === session.noteId && typeof body?.content === 'string',
    )
    return !isBusy && !isTextQueued && !hasOpenConflict(session.noteId)
  }

  private letWrite(): void {
    this.session.setFlags({ isReadingCopy: false })
  }

  private joined(): void {
    const { session } = this
    this.isJoined = true
    this.retryPause = minRetryDelay
    traceStep(session.noteId, 'document.joined', {
      note: session.note,
      document: { content: this.provider.text.toString() },
      isInStep: this.isInStep,
    })
    session.shared = this
    setSharedHere(session.noteId, true)
    session.setFlags({ isShared: true, isReadingCopy: false })
    // If a newer version was loaded in the meantime, keep the older number, since the document lacks its changes.
    const { version } = this.provider.copy
    if (!this.isInStep && version < session.note.version) session.put({ ...session.note, version })
    this.takeText()
    // The document may be newer than the loaded note.
    if (realtimeClient.isOpen()) void checkVersion(session, 'shared')
  }

  private part(): void {
    const { session } = this
    // Unsent text is still delivered, but this session isn't notified.
    const isTold = this.isJoined && session.store.getState().syncStatus === 'saving'
    if (isTold) reportSyncStatus(session, this.isDirty ? 'idle' : 'saved')
    this.isJoined = false
    if (session.shared !== this) return
    session.shared = null
    setSharedHere(session.noteId, false)
    session.setFlags({ isShared: false })
  }

  /** Joins again if the pane mounts another editor. */
  private editorClosed(): void {
    this.takeText()
    this.part()
    if (!this.isOver) this.joinTimer = setTimeout(() => this.tryJoin(), 0)
  }

  // ---- updating the open note ----

  private readonly textChanged = (): void => {
    this.changedSince ??= Date.now()
    clearTimeout(this.textTimer)
    const isOverdue = Date.now() - this.changedSince > maxTakeOverDelay
    this.textTimer = setTimeout(() => this.takeText(), isOverdue ? 0 : takeOverDelay)
  }

  takeText(): void {
    clearTimeout(this.textTimer)
    this.changedSince = undefined
    const { session, provider } = this
    const { note } = session
    if (!this.isJoined || note.contentFormat !== 'markdown') return
    const content = provider.text.toString()
    if (content === normalizeLineEndings(note.content)) return
    const contentText = this.plainTextOf(content)
    const next = { ...note, content, contentText }
    session.put(next)
    session.store.actions.updateNoteInList({ id: note.id, contentText })
    void cacheNoteContent(next)
  }

  /** Uses the editor's plain text if possible, since converting a long text is slow. */
  private plainTextOf(content: string): string {
    const snapshot = readSnapshot(this.session)
    if (snapshot?.content === content) return snapshot.contentText
    return markdownToPlainText(content, t('links.defaultLabel'))
  }

  takeVersion({ version, updatedAt, title, contentFormat }: Partial<Note>): void {
    const { session, provider } = this
    const { note } = session
    if (version === undefined || version <= note.version) return
    if (contentFormat && contentFormat !== 'markdown') {
      void this.leave('other_format')
      return
    }
    if (!this.isInStep) {
      // Offline, the newer text can only be loaded by a request.
      if (!realtimeClient.isOpen()) void this.exchange()
      return
    }
    const serverTitle = title ?? ancestryOf(note.id, note.version)?.base?.titleText ?? note.title
    const shownTitle = showServerTitle(session, { title: serverTitle, version })
    session.put({ ...note, version, updatedAt: updatedAt ?? note.updatedAt, title: shownTitle })
    // Excludes unsent text: otherwise its absence on the server would look like a deletion.
    const content = provider.readStoredText() ?? provider.text.toString()
    rememberServerText({ id: note.id, version, title: serverTitle, content })
    this.learnText()
    traceStep(note.id, 'document.newVersion', { server: { version, title: serverTitle, content } })
    void provider.copy.describe(version, shownTitle)
  }

  makeWay(): void {
    if (realtimeClient.isOpen()) return
    // Leave synchronously, so that the new text isn't merged with the document.
    if (this.isJoined && !this.isDirty) {
      this.session.editor?.leaveText?.()
      this.part()
    }
    void this.leave('replaced')
  }

  async sendWords(): Promise<void> {
    if (!realtimeClient.isOpen() && this.isDirty) await this.exchange()
  }

  /** Remembers this text as sent. A later save of the whole note is based on it. */
  private learnText(): void {
    const { noteId, note } = this.session
    if (this.isJoined)
      rememberOwnText(noteId, note.version, { title: note.title, content: this.provider.text.toString() })
  }

  // ---- sync status ----

  get isDirty(): boolean {
    return this.hasWaitingWords || this.provider.getDurabilityState().dirty
  }

  get isOnItsWay(): boolean {
    return this.isDirty && realtimeClient.isOpen()
  }

  get isKept(): boolean {
    return this.provider.isKept
  }

  get isInStep(): boolean {
    return this.provider.getStatus() === 'synced'
  }

  private showDurability({ dirty, status, errorCode }: DurabilitySnapshot): void {
    if (!this.isJoined) return
    const { session } = this
    const { actions, getState } = session.store
    clearTimeout(this.statusTimer)
    if (!dirty) {
      if (!this.hasWaitingWords) clearTimeout(this.lineTimer)
      clearTimeout(this.keptTimer)
      clearTimeout(this.baseTimer)
      this.baseTimer = undefined
      if (this.hasKeptBase && !this.hasWaitingWords) {
        this.hasKeptBase = false
        void dropSharedMergeBase(session.noteId)
      }
      if (!this.hasWaitingWords) this.lineTimer = undefined
      this.keptTimer = undefined
      session.setFlags({ isTextUnkept: false })
      const isTold = ['saving', 'queued', 'error'].includes(getState().syncStatus)
      if (status !== 'saved' || !isTold) return
      this.statusTimer = setTimeout(() => {
        this.learnText()
        const { noteId, note } = session
        traceStep(noteId, 'document.confirmed', {
          own: { version: note.version, content: this.provider.text.toString() },
        })
        reportSyncStatus(session, 'saved')
      }, quietDelay)
      return
    }
    if (errorCode) reportSyncStatus(session, 'error')
    else if (!realtimeClient.isOpen()) reportSyncStatus(session, 'queued')
    else if (getState().syncStatus !== 'saving') actions.setSyncStatus('saving')
    this.keptTimer ??= setTimeout(() => {
      this.keptTimer = undefined
      session.setFlags({ isTextUnkept: !this.isKept })
    }, unkeptDelay)
    this.baseTimer ??= setTimeout(() => this.keepBase(), keepBaseDelay)
    this.exchangeLater()
  }

  /** Stores the merge base of unsent text. Delayed, since most text is confirmed sooner. */
  private keepBase(): void {
    const content = this.provider.readStoredText()
    if (this.isOver || !this.isJoined || content === null) return
    this.hasKeptBase = true
    void keepSharedMergeBase(this.session.noteId, content)
  }

  /** Text typed right before the page closes stays unsent until the next visit, so its merge base is needed. */
  private readonly pageLeaves = (): void => {
    if (this.isDirty && !this.hasKeptBase) this.keepBase()
  }

  private exchangeLater(patience = this.linePatience): void {
    this.lineTimer ??= setTimeout(() => {
      this.lineTimer = undefined
      if (!realtimeClient.isOpen() && this.isDirty) void this.exchange()
    }, patience)
  }

  /** Syncs the document by a request, for networks that block the realtime connection. */
  private async exchange(): Promise<void> {
    const { provider } = this
    clearTimeout(this.lineTimer)
    this.lineTimer = undefined
    try {
      // Includes unsent text of closed windows.
      if (provider.hasUnread) await provider.takeUnread({ isLast: true })
      const server = await provider.exchange()
      if (this.isOver || this.isLeaving) return
      if (server) this.takeExchanged(server)
      else if (provider.isCopyDone && !realtimeClient.isOpen()) await this.leave('line')
    } catch (error) {
      console.warn('[pane] the words wait in their document:', error)
    }
    if (!this.isOver && !realtimeClient.isOpen() && this.isDirty) this.exchangeLater()
  }

  // ---- leaving ----

  /** Leaves the document. Unsent text is saved as a whole note instead. */
  private async leave(reason: Reason): Promise<void> {
    if (this.isOver || this.isLeaving) return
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
      if (reason === 'other_format' || reason === 'not_found') this.learnStoredText()
      // The copy is deleted afterwards, so include unsent text of closed windows.
      if (provider.hasUnread) await provider.takeUnread({ isLast: true })
      if (this.isJoined) await this.leaveWithText(reason)
      else if (this.isDirty) {
        const isQueued = await fallBackToFullSave(provider, { isOfEarlierVisit: true })
        // If the note was edited here in the meantime, the queue merges the text instead.
        const isFree = !this.isOver && !this.isWrittenOn
        if (isQueued && reason === 'line' && isFree) showUnsentText(session, { mayBeShown: true })
      } else await provider.discard()
    } catch (error) {
      console.warn('[pane] the words stay in their copy:', error)
    }
    this.letWrite()
    if (this.isOver) return
    this.stop()
    if (beginsAnew(reason)) this.beginAnew()
    else void checkVersion(session, 'left')
  }

  /** Remembers the text confirmed by the server, so that only the rest counts as unsent. */
  private learnStoredText(): void {
    const { id, version, title } = this.session.note
    const content = this.provider.readStoredText()
    if (!this.isJoined || content === null) return
    rememberServerText({ id, version, title: ancestryOf(id, version)?.base?.titleText ?? title, content })
  }

  private get isWrittenOn(): boolean {
    return this.session.turn > 0 || readUncommittedText(this.session) !== null
  }

  /** The server's note equals the document, except for text typed since. */
  private takeExchanged(server: Note): void {
    const { session, provider } = this
    this.hasWaitingWords = false
    this.linePatience = exchangeDelay
    rememberServerText(server)
    if (!this.isJoined) this.showExchanged(server)
    else if (server.version > session.note.version) {
      this.takeText()
      const { version, updatedAt } = server
      const title = showServerTitle(session, server)
      session.put({ ...session.note, version, updatedAt, title })
    }
    void provider.copy.describe(server.version, server.title)
    this.showDurability(provider.getDurabilityState())
  }

  /** Shows the server's note in a pane that hasn't joined the document yet. */
  private showExchanged(server: Note): void {
    if (this.isWrittenOn) void checkVersion(this.session, 'exchange')
    else if (server.version > this.session.note.version) showServerNote(this.session, server)
    this.letWrite()
  }

  private async leaveWithText(reason: Reason): Promise<void> {
    const { session, provider } = this
    const { noteId } = session
    if (reason === 'too_large' && this.isDirty) {
      // The server has stored everything before the rejected change, which increased the version.
      const server = await readNoteFromServer(noteId).catch(() => null)
      await wait(relayDelay)
      if (server) this.takeVersion(server)
    }
    if (!this.isJoined) return
    // Include the latest changes of other users before saving.
    this.takeText()
    const content = provider.text.toString()
    const hasWords = this.isDirty
    session.editor?.leaveText?.()
    this.part()
    if (!hasWords) return provider.discard()
    if (reason === 'other_history') {
      // The server's text was replaced, for example by restoring a backup. Use an older version without a merge base,
      // so that saving this text causes a conflict instead of overwriting the server's.
      const version = session.note.version - 1
      rememberAncestry(noteId, version, { passed: [] })
      session.put({ ...session.note, version })
    }
    const { title } = session.note
    const contentText = this.plainTextOf(content)
    const saving = saveUpdate(session, { title, content, contentText, _noteId: noteId })
    // The text is in a draft by now. Delete the copy, or it could be merged a second time.
    if (!isMemoryOnly(noteId, session.unsaved)) await provider.discard()
    else if (await saving) await provider.discard()
  }

  stop(): void {
    if (this.isOver) return
    this.takeText()
    this.isOver = true
    for (const timer of [
      this.joinTimer,
      this.unseenTimer,
      this.textTimer,
      this.statusTimer,
      this.lineTimer,
      this.keptTimer,
      this.baseTimer,
    ]) {
      clearTimeout(timer)
    }
    for (const stop of this.stops) stop()
    if (this.isJoined) this.session.editor?.leaveText?.()
    this.part()
    void closeSharedNote(this.provider)
  }
}

/** The document can be joined again with a fresh copy, unless access or the format was the reason. */
const beginsAnew = (reason: Reason) => !['forbidden', 'not_found', 'other_format'].includes(reason)
