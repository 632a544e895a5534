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
 * A Markdown note that others may write in at the same moment. It opens like any other, and its text is saved as a whole
 * until the document is here and nothing of the note is on its way. From then on words go by the document alone: the same
 * words on two roads would stand in the note twice.
 */

const minRetryDelay = 100
const maxRetryDelay = 2000
const beginAnewDelay = 1000
const safeTimeout = 3000
/** How long typing rests before the note on screen takes over the text, and how long it waits for that. */
const takeOverDelay = 600
const maxTakeOverDelay = 5000
const quietDelay = 400
/** Words that a request could take to the server don't wait any longer for a line that never opens. */
const lineTimeout = 20_000
/** Nor do those of an earlier visit. */
const unseenTimeout = 3000
/** Where a request had to take them once, they go at pauses. */
const exchangeDelay = 2000
/** So long nobody writes in a text that may lack words of an earlier visit, though something keeps them from it. */
const unseenPatience = 10_000
const unkeptDelay = 2000
const keepBaseDelay = 1000
/** What the server has sent on by then belongs to the text. */
const relayDelay = 500

/** Lets the note take part. The function returned ends it. */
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

/** Why words have to go on without the document: 'replaced' by the server's text, which is shown at once. */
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
  /** The copy holds words of an earlier visit, which the provider counts only once it has met the server. */
  private hasWaitingWords: boolean
  private readonly stops: (() => void)[]

  constructor(
    private readonly session: NoteSession,
    private readonly provider: YjsNoteProvider,
    private readonly beginAnew: () => void,
  ) {
    const { doc } = provider
    this.hasWaitingWords = provider.getStatus() !== 'synced' && hasUnsentSharedText(session.noteId)
    // Asked at once, the database is open by the time the page has to go in a hurry.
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
        // By now the document holds what the note said when it was read.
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
   * Words that wait in this browser's copy of the document are nowhere else: whatever the server says, they are gone on with
   * there. Written beside them, the next ones would bring them along, and they would stand in the note twice. Without the
   * server, any copy is the document to which the stored note has nothing to add.
   */
  private isDocumentReady(): boolean {
    const { provider, session } = this
    if (provider.getStatus() === 'synced') return true
    if (!provider.hasLocalText) return false
    if (this.isDirty) return true
    return !realtimeClient.isOpen() && isOfflineDataMode() && provider.copy.version >= session.note.version
  }

  /** Nothing of the note's text is queued, being saved, in conflict, or asked about. Its title goes by itself. */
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
    // A newer version may have been read meanwhile. This text lacks what was written for it, and must not pass for it.
    const { version } = this.provider.copy
    if (!this.isInStep && version < session.note.version) session.put({ ...session.note, version })
    this.takeText()
    // The document may be newer than the note was when it was read.
    if (realtimeClient.isOpen()) void checkVersion(session, 'shared')
  }

  private part(): void {
    const { session } = this
    // The words go on by themselves, and nobody here hears of their arrival.
    const isTold = this.isJoined && session.store.getState().syncStatus === 'saving'
    if (isTold) reportSyncStatus(session, this.isDirty ? 'idle' : 'saved')
    this.isJoined = false
    if (session.shared !== this) return
    session.shared = null
    setSharedHere(session.noteId, false)
    session.setFlags({ isShared: false })
  }

  /** Another editor takes its place, if the pane stays. */
  private editorClosed(): void {
    this.takeText()
    this.part()
    if (!this.isOver) this.joinTimer = setTimeout(() => this.tryJoin(), 0)
  }

  // ---- the note on screen follows ----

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

  /** Of a very long text, its editor has that already. */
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
      // Only a request can bring what was written for it.
      if (!realtimeClient.isOpen()) void this.exchange()
      return
    }
    const serverTitle = title ?? ancestryOf(note.id, note.version)?.base?.titleText ?? note.title
    const shownTitle = showServerTitle(session, { title: serverTitle, version })
    session.put({ ...note, version, updatedAt: updatedAt ?? note.updatedAt, title: shownTitle })
    // Without letters that are still on their way: a server that lacks them would seem to have deleted them.
    const content = provider.readStoredText() ?? provider.text.toString()
    rememberServerText({ id: note.id, version, title: serverTitle, content })
    this.learnText()
    traceStep(note.id, 'document.newVersion', { server: { version, title: serverTitle, content } })
    void provider.copy.describe(version, shownTitle)
  }

  makeWay(): void {
    if (realtimeClient.isOpen()) return
    // At once, whatever is still to be read: the text that comes now must not meet the document's.
    if (this.isJoined && !this.isDirty) {
      this.session.editor?.leaveText?.()
      this.part()
    }
    void this.leave('replaced')
  }

  async sendWords(): Promise<void> {
    if (!realtimeClient.isOpen() && this.isDirty) await this.exchange()
  }

  /** The server has this text, or is about to: should a whole save come later, it goes on from there. */
  private learnText(): void {
    const { noteId, note } = this.session
    if (this.isJoined)
      rememberOwnText(noteId, note.version, { title: note.title, content: this.provider.text.toString() })
  }

  // ---- what the writer is told ----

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

  /** Most words are with the server before it would matter. */
  private keepBase(): void {
    const content = this.provider.readStoredText()
    if (this.isOver || !this.isJoined || content === null) return
    this.hasKeptBase = true
    void keepSharedMergeBase(this.session.noteId, content)
  }

  /** The last words may have been typed right before, and wait until the page is there again. */
  private readonly pageLeaves = (): void => {
    if (this.isDirty && !this.hasKeptBase) this.keepBase()
  }

  private exchangeLater(patience = this.linePatience): void {
    this.lineTimer ??= setTimeout(() => {
      this.lineTimer = undefined
      if (!realtimeClient.isOpen() && this.isDirty) void this.exchange()
    }, patience)
  }

  /** Some networks let everything through but the line that the document needs: a request brings both up to date. */
  private async exchange(): Promise<void> {
    const { provider } = this
    clearTimeout(this.lineTimer)
    this.lineTimer = undefined
    try {
      // What closed windows have left there goes along.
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

  /** The document takes no more words: those it lacks go the way of every save. */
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
      // The note may be out of reach only while notes are switched off: its words go on from there later.
      if (reason === 'other_format' || reason === 'not_found') this.learnStoredText()
      // The copy ends with this text: what closed windows have left there has to be in it.
      if (provider.hasUnread) await provider.takeUnread({ isLast: true })
      if (this.isJoined) await this.leaveWithText(reason)
      else if (this.isDirty) {
        const isQueued = await fallBackToFullSave(provider, { isOfEarlierVisit: true })
        // Beside what was written here meanwhile, they are a text of their own, and the queue's task.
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

  /** Only what is here beyond it has yet to arrive. Of words typed without a pause, the page knows that by nothing else. */
  private learnStoredText(): void {
    const { id, version, title } = this.session.note
    const content = this.provider.readStoredText()
    if (!this.isJoined || content === null) return
    rememberServerText({ id, version, title: ancestryOf(id, version)?.base?.titleText ?? title, content })
  }

  private get isWrittenOn(): boolean {
    return this.session.turn > 0 || readUncommittedText(this.session) !== null
  }

  /** The server's note says what the document says, but for what was typed since. */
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

  /** The pane has written without the document so far. */
  private showExchanged(server: Note): void {
    if (this.isWrittenOn) void checkVersion(this.session, 'exchange')
    else if (server.version > this.session.note.version) showServerNote(this.session, server)
    this.letWrite()
  }

  private async leaveWithText(reason: Reason): Promise<void> {
    const { session, provider } = this
    const { noteId } = session
    if (reason === 'too_large' && this.isDirty) {
      // Everything before the words in question has been stored, and raised the version.
      const server = await readNoteFromServer(noteId).catch(() => null)
      await wait(relayDelay)
      if (server) this.takeVersion(server)
    }
    if (!this.isJoined) return
    // What others wrote last is no unsaved text of this page.
    this.takeText()
    const content = provider.text.toString()
    const hasWords = this.isDirty
    session.editor?.leaveText?.()
    this.part()
    if (!hasWords) return provider.discard()
    if (reason === 'other_history') {
      // The server has another text, as after the return of a backup: this one must not take its place, whatever version
      // the page has heard of, and however well it knows that text.
      const version = session.note.version - 1
      rememberAncestry(noteId, version, { passed: [] })
      session.put({ ...session.note, version })
    }
    const { title } = session.note
    const contentText = this.plainTextOf(content)
    const saving = saveUpdate(session, { title, content, contentText, _noteId: noteId })
    // Its draft is stored by now. From the copy, the same words could come a second time.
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

/** Refused for what was sent, not for who sent it: with a fresh copy the note can be shared again. */
const beginsAnew = (reason: Reason) => !['forbidden', 'not_found', 'other_format'].includes(reason)
