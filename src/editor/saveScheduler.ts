interface PaceHost<T> {
  /** Saves after this pause in typing, in ms. */
  pause: number
  /** Saves at the latest after this time of continuous typing, in ms. */
  saveWithin?: number
  dom: HTMLElement
  isComposing(): boolean
  /** Stores the current text as a local draft, including an unfinished composition. */
  saveDraft(): void
  /** Resolves when the save has finished or failed. */
  save(): T
}

/** In ms: a crash loses at most the text typed in this time. */
const keepWithin = 800
/** In ms: other users see changes at the latest after this time. */
const saveWithin = 2000
const idleTimeout = 250
/** In ms: checks again, because a composition may end without an event. */
const wordTimeout = 500

/** Schedules saves while the user types: after each pause, and regularly without one. */
export class SaveScheduler<T> {
  /** Time of the first unsaved change. */
  private since: number | undefined
  private saveTimer: ReturnType<typeof setTimeout> | undefined
  private keepTimer: ReturnType<typeof setTimeout> | undefined
  private isDue = false
  private onTheirWay = 0

  constructor(private readonly host: PaceHost<T>) {
    host.dom.addEventListener('compositionend', this.wordEnded)
  }

  get isPending(): boolean {
    return this.since !== undefined
  }

  /** Call after each change. `notBefore`: minimum delay of the save in ms. */
  changed(notBefore = 0): void {
    const now = Date.now()
    this.since ??= now
    this.keepTimer ??= setTimeout(() => {
      this.keepTimer = undefined
      whenIdle(() => this.since !== undefined && this.host.saveDraft())
    }, keepWithin)
    if (this.isDue) return
    const rest = Math.min(this.host.pause, Math.max(0, this.since + (this.host.saveWithin ?? saveWithin) - now))
    this.saveAfter(Math.max(rest, notBefore))
  }

  private saveAfter(delay: number): void {
    clearTimeout(this.saveTimer)
    this.saveTimer = setTimeout(() => this.saveWhenPossible(), delay)
  }

  /** Waits for IME compositions and for a running save, so that the next one is based on its result. */
  private saveWhenPossible(): void {
    this.isDue = true
    if (this.host.isComposing()) this.saveAfter(wordTimeout)
    else if (this.onTheirWay === 0) void this.saveNow()
  }

  /** Saves between two compositions, even if the next one starts at once. */
  private readonly wordEnded = (): void => {
    if (!this.isDue || this.onTheirWay > 0) return
    clearTimeout(this.saveTimer)
    // Delayed until the editor has processed the composed text.
    this.saveTimer = setTimeout(() => void this.saveNow())
  }

  saveNow(): T {
    this.cancel()
    const answer = this.host.save()
    if (!(answer instanceof Promise)) return answer
    this.onTheirWay += 1
    const arrived = () => {
      this.onTheirWay -= 1
      if (this.isDue) this.saveWhenPossible()
    }
    answer.then(arrived, arrived)
    return answer
  }

  /** Cancels the scheduled save: the caller saves or discards the changes. */
  cancel(): void {
    clearTimeout(this.saveTimer)
    clearTimeout(this.keepTimer)
    this.keepTimer = undefined
    this.since = undefined
    this.isDue = false
  }

  end(): void {
    this.cancel()
    this.host.dom.removeEventListener('compositionend', this.wordEnded)
  }
}

/** Runs `work` when the browser is idle: serializing a long text would delay typing. */
function whenIdle(work: () => void): void {
  if (typeof requestIdleCallback === 'function') requestIdleCallback(work, { timeout: idleTimeout })
  else work()
}
