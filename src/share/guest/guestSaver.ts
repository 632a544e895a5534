import { classifyFailure } from '@/api/failures'
import type { SharedNoteSaveResult, SharedNoteUpdate } from '@/api/routes/sharing'
import { codeOf, statusOf } from '@/lib/errors'
import { retryDelay } from '@/lib/retryBackoff'
import type { GuestDraft } from './guestDrafts'

type GuestText = Pick<SharedNoteUpdate, 'title' | 'content' | 'contentText'>
type Body = Omit<SharedNoteUpdate, 'guestName'>

export interface GuestSaverHost {
  send(body: Body): Promise<SharedNoteSaveResult>
  /** Called with every change of what the server doesn't have yet. */
  keep(pending: GuestDraft | null): void
  onSaving(): void
  /** Told with the text that the server has now. */
  onSaved(saved: GuestText & SharedNoteSaveResult): void
  /** `isAway`: it is tried again without anybody's help. */
  onFailed(error: unknown, isAway: boolean): void
}

/**
 * Sends a guest's text, one save at a time and always the newest. A server that is away is tried again; after a refusal
 * the text waits for `resume`, or for the next key.
 */
export class GuestSaver {
  private waiting: GuestText | null = null
  /** Sent without an answer: it may have arrived, and only the same text again is sure not to contradict it. */
  private doubtful: GuestText | null = null
  private isSending = false
  private isConflicting = false
  private isOver = false
  private failures = 0
  private timer: ReturnType<typeof setTimeout> | undefined

  constructor(
    private readonly host: GuestSaverHost,
    private text: GuestText,
    private readonly contentFormat: SharedNoteUpdate['contentFormat'],
    public version: number | undefined,
  ) {}

  get hasUnsaved(): boolean {
    return this.waiting !== null
  }

  get isBusy(): boolean {
    return this.isSending
  }

  /** A change of the title alone brings no text. */
  save({ title, content = this.text.content, contentText = this.text.contentText }: Partial<GuestText>): void {
    if (this.isOver) return
    const next = { title: title ?? this.text.title, content, contentText }
    if (next.title === this.text.title && content === this.text.content) return
    this.text = next
    this.waiting = next
    this.host.keep(this.draft())
    if (!this.isConflicting) void this.run()
  }

  /** Tries now: there is a name, a sign-in, a connection. */
  resume(): void {
    void this.run()
  }

  /** Nothing is sent any more. Gives what the server doesn't have. */
  end(): GuestDraft | null {
    clearTimeout(this.timer)
    this.isOver = true
    return this.draft()
  }

  private draft(): GuestDraft | null {
    const { waiting, version, contentFormat } = this
    return waiting && { ...waiting, contentFormat, ...(version !== undefined && { version }), writtenAt: Date.now() }
  }

  private async run(): Promise<void> {
    if (this.isSending || !this.waiting) return
    clearTimeout(this.timer)
    this.isSending = true
    const text = this.doubtful ?? this.waiting
    const { contentFormat, version } = this
    this.host.onSaving()
    try {
      const answer = await this.host.send({ ...text, contentFormat, ...(version !== undefined && { version }) })
      this.isSending = false
      if (this.isOver) return
      this.doubtful = null
      this.failures = 0
      this.version = answer.version
      if (this.waiting === text) this.waiting = null
      this.host.keep(this.draft())
      this.host.onSaved({ ...text, ...answer })
      void this.run()
    } catch (error) {
      this.isSending = false
      if (this.isOver) return
      const isAway = isAwayForGuest(error)
      this.isConflicting = codeOf(error) === 'VERSION_CONFLICT'
      this.doubtful = isAway ? text : null
      if (isAway) {
        this.timer = setTimeout(() => void this.run(), retryDelay(this.failures))
        this.failures += 1
      }
      this.host.onFailed(error, isAway)
    }
  }
}

/** That they may not see the note is an answer: the link has another password. */
export const isAwayForGuest = (error: unknown) => classifyFailure(error) !== 'rejected' && statusOf(error) !== 401
