import { whenIdle } from '@/lib/whenIdle'

interface SaveSchedulerOptions<T> {
  /** Saves after this pause in typing, in ms. */
  pause: number
  /** Saves at the latest after this time of continuous typing, in ms. */
  maxDelay?: number
  dom: HTMLElement
  isComposing(): boolean
  /** Stores the current text as a local draft, including an unfinished composition. */
  saveDraft(): void
  /** Resolves when the save has finished or failed. */
  save(): T
}

/** In ms: a crash loses at most the text typed in this time. */
const draftDelay = 800
/** In ms: other users see changes at the latest after this time. */
const saveWithin = 2000
const idleTimeout = 250
/** In ms: checks again, because a composition may end without an event. */
const compositionRetryDelay = 500

/** Schedules saves while the user types: after each pause, and regularly without one. */
export class SaveScheduler<T> {
  private firstChangeAt: number | undefined
  private saveTimer: ReturnType<typeof setTimeout> | undefined
  private draftTimer: ReturnType<typeof setTimeout> | undefined
  private isDue = false
  private runningSaves = 0

  constructor(private readonly host: SaveSchedulerOptions<T>) {
    host.dom.addEventListener('compositionend', this.onCompositionEnd)
  }

  get isPending(): boolean {
    return this.firstChangeAt !== undefined
  }

  /** Call after each change. `minDelay`: minimum delay of the save in ms. */
  scheduleSave(minDelay = 0): void {
    const now = Date.now()
    this.firstChangeAt ??= now
    this.draftTimer ??= setTimeout(() => {
      this.draftTimer = undefined
      // Serializing a long text would delay typing.
      whenIdle(() => this.firstChangeAt !== undefined && this.host.saveDraft(), idleTimeout, 0)
    }, draftDelay)
    if (this.isDue) return
    const delay = Math.min(this.host.pause, Math.max(0, this.firstChangeAt + (this.host.maxDelay ?? saveWithin) - now))
    this.saveAfter(Math.max(delay, minDelay))
  }

  private saveAfter(delay: number): void {
    clearTimeout(this.saveTimer)
    this.saveTimer = setTimeout(() => this.saveWhenPossible(), delay)
  }

  /** Waits for IME compositions and for a running save, so that the next one is based on its result. */
  private saveWhenPossible(): void {
    this.isDue = true
    if (this.host.isComposing()) this.saveAfter(compositionRetryDelay)
    else if (this.runningSaves === 0) void this.saveNow()
  }

  /** Saves between two compositions, even if the next one starts at once. */
  private readonly onCompositionEnd = (): void => {
    if (!this.isDue || this.runningSaves > 0) return
    clearTimeout(this.saveTimer)
    // Delayed until the editor has processed the composed text.
    this.saveTimer = setTimeout(() => void this.saveNow())
  }

  saveNow(): T {
    this.cancel()
    const result = this.host.save()
    if (!(result instanceof Promise)) return result
    this.runningSaves += 1
    const onFinished = () => {
      this.runningSaves -= 1
      if (this.isDue) this.saveWhenPossible()
    }
    result.then(onFinished, onFinished)
    return result
  }

  /** Cancels the scheduled save: the caller saves or discards the changes. */
  cancel(): void {
    clearTimeout(this.saveTimer)
    clearTimeout(this.draftTimer)
    this.draftTimer = undefined
    this.firstChangeAt = undefined
    this.isDue = false
  }

  destroy(): void {
    this.cancel()
    this.host.dom.removeEventListener('compositionend', this.onCompositionEnd)
  }
}
