import { classifyFailure } from '@/api/failures'
import type { SharedNoteSaveResult, SharedNoteUpdate } from '@/api/routes/sharing'
import { codeOf, statusOf } from '@/lib/errors'
import { retryDelay } from '@/lib/retryBackoff'
import type { GuestDraft } from './guestDrafts'

type GuestText = Pick<SharedNoteUpdate, 'title' | 'content' | 'contentText'>
type SaveBody = Omit<SharedNoteUpdate, 'guestName'>

export interface GuestSaverHost {
  send(body: SaveBody): Promise<SharedNoteSaveResult>
  /** Called whenever the unsaved text changes. */
  saveDraft(pending: GuestDraft | null): void
  onSaving(): void
  onSaved(saved: GuestText & SharedNoteSaveResult): void
  /** `isAway`: the server can't be reached. The saver retries by itself. */
  onFailed(error: unknown, isAway: boolean): void
}

/** Sends one request at a time, always the latest text. After a rejection, waits for `resume` or the next change. */
export class GuestSaver {
  private unsaved: GuestText | null = null
  /** Unconfirmed: sent without a response. It is repeated unchanged, since another text could conflict with it. */
  private unconfirmed: GuestText | null = null
  private isSending = false
  private hasConflict = false
  private hasEnded = false
  private failures = 0
  private timer: ReturnType<typeof setTimeout> | undefined

  constructor(
    private readonly host: GuestSaverHost,
    private latest: GuestText,
    private readonly contentFormat: SharedNoteUpdate['contentFormat'],
    public version: number | undefined,
  ) {}

  get hasUnsaved(): boolean {
    return this.unsaved !== null
  }

  /** Omitted fields stay as they are. */
  save({ title, content = this.latest.content, contentText = this.latest.contentText }: Partial<GuestText>): void {
    if (this.hasEnded) return
    const next = { title: title ?? this.latest.title, content, contentText }
    if (next.title === this.latest.title && content === this.latest.content) return
    this.latest = next
    this.unsaved = next
    this.host.saveDraft(this.draft())
    if (!this.hasConflict) void this.run()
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
    const { unsaved, version, contentFormat } = this
    return unsaved && { ...unsaved, contentFormat, ...(version !== undefined && { version }), writtenAt: Date.now() }
  }

  private async run(): Promise<void> {
    if (this.isSending || !this.unsaved) return
    clearTimeout(this.timer)
    this.isSending = true
    const sentText = this.unconfirmed ?? this.unsaved
    const { contentFormat, version } = this
    this.host.onSaving()
    try {
      const result = await this.host.send({ ...sentText, contentFormat, ...(version !== undefined && { version }) })
      this.isSending = false
      if (this.hasEnded) return
      this.unconfirmed = null
      this.failures = 0
      this.version = result.version
      if (this.unsaved === sentText) this.unsaved = null
      this.host.saveDraft(this.draft())
      this.host.onSaved({ ...sentText, ...result })
      void this.run()
    } catch (error) {
      this.isSending = false
      if (this.hasEnded) return
      const isAway = isAwayForGuest(error)
      this.hasConflict = codeOf(error) === 'VERSION_CONFLICT'
      this.unconfirmed = isAway ? sentText : null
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
