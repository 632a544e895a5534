/*
 * Runs a note load and reports its stages to a sink. Each run takes the next number of a counter
 * and compares it with the counter after each wait, so a newer run or a cancellation silences it
 * without aborting its request. The request races against a timeout, while two more timers report
 * that it has become visible or slow. The options of a failed load are kept for a retry until the
 * next run or cancellation.
 */
import type { Note } from '@/api/records'
import { t } from '@/i18n'
import { wait } from '@/lib/wait'
import type { NoteLoadStart, PendingNoteSummary } from '@/shell/store'

/* Of overlapping note loads, only the newest counts. The loading indicator is delayed, so that it doesn't flicker. */

type NoteLoadSummary = PendingNoteSummary

export interface NoteLoadSink {
  begin(start: NoteLoadStart): void
  show(requestId: number): void
  markSlow(requestId: number): void
  finish(requestId: number): void
  fail(requestId: number, message: string): void
}

export interface NoteLoadOptions {
  noteId: string
  summary: NoteLoadSummary
  sink: NoteLoadSink
  request(): Promise<Note>
  /** The load isn't finished until this has settled. */
  onSuccess(note: Note): unknown
  onError?(error: Error): void
}

export type NoteLoadResult =
  { status: 'success'; value: Note } | { status: 'error'; error: Error } | { status: 'cancelled' }

interface Run {
  requestId: number
  sink: NoteLoadSink
  showTimer?: ReturnType<typeof setTimeout>
  slowTimer?: ReturnType<typeof setTimeout>
  timeoutTimer?: ReturnType<typeof setTimeout>
}

const showDelay = 150
/**
 * An indicator shown at 150 ms stays until at least 330 ms: if the note arrives at 200 ms, the run
 * pauses for another 130 ms.
 */
const minVisibleTime = 180
const slowDelay = 800
const timeoutDelay = 10_000
const cancelled: NoteLoadResult = { status: 'cancelled' }

export class NoteLoadController {
  private sequence = 0
  private active: Run | null = null
  private retryOptions: NoteLoadOptions | null = null

  /** Never rejects. A load replaced by a newer one ends as cancelled and has no further effect. */
  async run(options: NoteLoadOptions): Promise<NoteLoadResult> {
    const { noteId, summary, sink, request, onSuccess, onError } = options
    // Without this, the timers of a replaced run would go on until they fire, as that run may
    // still be waiting for its request.
    this.clearTimers(this.active)
    this.sequence += 1
    const requestId = this.sequence
    const isCurrent = () => this.sequence === requestId
    sink.begin({ requestId, noteId, summary, startedAt: Date.now() })
    let shownAt: number | null = null
    const run: Run = { requestId, sink }
    const timeout = new Promise<never>((_, reject) => {
      run.timeoutTimer = setTimeout(() => reject(new Error(t('notes.load.timeout'))), timeoutDelay)
    })
    run.showTimer = setTimeout(() => {
      if (!isCurrent()) return
      shownAt = Date.now()
      sink.show(requestId)
    }, showDelay)
    run.slowTimer = setTimeout(() => isCurrent() && sink.markSlow(requestId), slowDelay)
    this.active = run
    this.retryOptions = null
    try {
      const note = await Promise.race([request(), timeout])
      if (!isCurrent()) return cancelled
      // The timeout covers the request alone. An indicator that hasn't appeared by now won't
      // appear while `onSuccess` is running either.
      this.clearTimers(run)
      if (shownAt !== null) await pause(shownAt + minVisibleTime - Date.now())
      if (!isCurrent()) return cancelled
      // An error thrown here counts as a failed load too, so a retry requests the note again.
      await onSuccess(note)
      if (!isCurrent()) return cancelled
      sink.finish(requestId)
      this.active = null
      return { status: 'success', value: note }
    } catch (error) {
      if (!isCurrent()) return cancelled
      this.clearTimers(run)
      const failure = toNoteLoadError(error)
      // Set before the sink and `onError` are called, so that both can already call `retry`.
      this.retryOptions = options
      this.active = null
      sink.fail(requestId, failure.message)
      onError?.(failure)
      return { status: 'error', error: failure }
    }
  }

  /**
   * The cancelled run no longer reports anything itself, so its sink is told here. Without an
   * active run, this just drops the retry.
   */
  cancel(): void {
    this.sequence += 1
    const run = this.active
    this.clearTimers(run)
    this.active = null
    this.retryOptions = null
    run?.sink.finish(run.requestId)
  }

  /** Repeats the last failed load. Returns `null` when there is none. */
  retry(): Promise<NoteLoadResult> | null {
    // `run` clears the stored options at once, so a second call during the repeated load returns
    // `null`.
    return this.retryOptions && this.run(this.retryOptions)
  }

  clearTimers(run: Run | null): void {
    clearTimeout(run?.showTimer)
    clearTimeout(run?.slowTimer)
    clearTimeout(run?.timeoutTimer)
  }
}

/** The controller of the main editor, shared so that each load replaces any earlier one. */
export const sharedNoteLoadController = new NoteLoadController()

function toNoteLoadError(error: unknown): Error {
  // Falsy reasons such as `undefined` get the general message, while a thrown string becomes the
  // message itself.
  return error instanceof Error ? error : new Error(String(error || t('notes.load.failed')))
}

async function pause(milliseconds: number): Promise<void> {
  if (milliseconds > 0) await wait(milliseconds)
}
