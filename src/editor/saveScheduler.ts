interface PaceHost<T> {
  /** A rest in typing so long lets the text leave. */
  pause: number
  /** Without a rest, it leaves after so long. */
  saveWithin?: number
  /** The element that is typed in. */
  dom: HTMLElement
  isComposing(): boolean
  /** Stores what is there on this device, half a word included. */
  keep(): void
  /** Resolves when the text has arrived, or never will. */
  save(): T
}

/** However long somebody writes without a rest, a crash takes no more than this. */
const keepWithin = 800
/** And so soon others see it. */
const saveWithin = 2000
const idleTimeout = 250
/** An input method that ends without a word. */
const wordTimeout = 500

/** When a text that is being written leaves its editor: at each pause, and without one all the same. */
export class SaveScheduler<T> {
  /** Since when something waits to be saved. */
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

  /** `notBefore`: this many milliseconds from now. */
  changed(notBefore = 0): void {
    const now = Date.now()
    this.since ??= now
    this.keepTimer ??= setTimeout(() => {
      this.keepTimer = undefined
      whenIdle(() => this.since !== undefined && this.host.keep())
    }, keepWithin)
    if (this.isDue) return
    const rest = Math.min(this.host.pause, Math.max(0, this.since + (this.host.saveWithin ?? saveWithin) - now))
    this.saveAfter(Math.max(rest, notBefore))
  }

  private saveAfter(delay: number): void {
    clearTimeout(this.saveTimer)
    this.saveTimer = setTimeout(() => this.saveWhenPossible(), delay)
  }

  /** Not in the middle of a word, and one save after the other: the next one then knows what others wrote. */
  private saveWhenPossible(): void {
    this.isDue = true
    if (this.host.isComposing()) this.saveAfter(wordTimeout)
    else if (this.onTheirWay === 0) void this.saveNow()
  }

  /** The next word may begin at once: the text leaves all the same. */
  private readonly wordEnded = (): void => {
    if (!this.isDue || this.onTheirWay > 0) return
    clearTimeout(this.saveTimer)
    // By then the editor has read the word.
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

  /** What waits is saved otherwise, or not at all. */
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

/** Between two keys: writing down a long text takes a moment. */
function whenIdle(work: () => void): void {
  if (typeof requestIdleCallback === 'function') requestIdleCallback(work, { timeout: idleTimeout })
  else work()
}
