import { classifyFailure } from '@/api/failures'
import type { SharedNoteSaveResult, SharedNoteUpdate } from '@/api/routes/sharing'
import { codeOf, statusOf } from '@/lib/errors'
import { retryDelay } from '@/lib/retryBackoff'
import type { GuestDraft } from './guestDrafts'

type GuestText = Pick<SharedNoteUpdate, 'title' | 'content' | 'contentText'>
type Body = Omit<SharedNoteUpdate, 'guestName'>

export interface GuestSaverHost {
  send(body: Body): Promise<SharedNoteSaveResult>
  /** Called whenever the unsaved text changes. */
  saveDraft(pending: GuestDraft | null): void
  onSaving(): void
  /** `saved`: the text as it is stored now. */
  onSaved(saved: GuestText & SharedNoteSaveResult): void
  /** `isAway`: the server can't be reached. The saver retries by itself. */
  onFailed(error: unknown, isAway: boolean): void
}

/**
 * Saves a guest's text, one request at a time, always with the latest text. Retries if the server is away. After a
 * rejection, the text waits for `resume` or the next change.
 */
export class GuestSaver {
  private waiting: GuestText | null = null
  /** Unconfirmed: sent without a response. It is repeated unchanged, since another text could conflict with it. */
  private unconfirmed: GuestText | null = null
  private isSending = false
  private isConflicting = false
  private hasEnded = false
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

  /** Omitted fields stay as they are. */
  save({ title, content = this.text.content, contentText = this.text.contentText }: Partial<GuestText>): void {
    if (this.hasEnded) return
    const next = { title: title ?? this.text.title, content, contentText }
    if (next.title === this.text.title && content === this.text.content) return
    this.text = next
    this.waiting = next
    this.host.saveDraft(this.draft())
    if (!this.isConflicting) void this.run()
  }

  /** Retries now. Call once the guest has entered a name, signed in or is online again. */
  resume(): void {
    void this.run()
  }

  /** Stops saving, and returns the unsaved text. */
  end(): GuestDraft | null {
    clearTimeout(this.timer)
    this.hasEnded = true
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
    const text = this.unconfirmed ?? this.waiting
    const { contentFormat, version } = this
    this.host.onSaving()
    try {
      const answer = await this.host.send({ ...text, contentFormat, ...(version !== undefined && { version }) })
      this.isSending = false
      if (this.hasEnded) return
      this.unconfirmed = null
      this.failures = 0
      this.version = answer.version
      if (this.waiting === text) this.waiting = null
      this.host.saveDraft(this.draft())
      this.host.onSaved({ ...text, ...answer })
      void this.run()
    } catch (error) {
      this.isSending = false
      if (this.hasEnded) return
      const isAway = isAwayForGuest(error)
      this.isConflicting = codeOf(error) === 'VERSION_CONFLICT'
      this.unconfirmed = isAway ? text : null
      if (isAway) {
        this.timer = setTimeout(() => void this.run(), retryDelay(this.failures))
        this.failures += 1
      }
      this.host.onFailed(error, isAway)
    }
  }
}

/** Whether a retry makes sense. 401 is no outage: the link's password has changed. */
export const isAwayForGuest = (error: unknown) => classifyFailure(error) !== 'rejected' && statusOf(error) !== 401
