/*
 * Runs a single Word import at a time and publishes its progress as an observable state that a
 * dialog can show. `startWordImportJob` stores the job and runs its executor, which sends its
 * steps to `reportWordImportProgress` until the run ends in success or error. `job` tells who may
 * still write and `state` holds what is shown: after an error both stay until a retry or closing,
 * while success frees `job` at once.
 */
import { t } from '@/i18n'
import { clamp } from '@/lib/clamp'
import { createObservableValue } from '@/lib/observableValue'
import { showWordImport } from '../fileDialogs'
import type { DocxArchiveStats } from '../word/docxArchive'
import type { OmittedContentCounts } from './convertDocx'
import { type DocxImportError, type ImportLeftovers, importError, toImportError } from './importError'
import './texts'

export type WordImportStage =
  'read' | 'preflight' | 'parse' | 'images' | 'create' | 'upload' | 'convert' | 'save' | 'verify' | 'complete'

/**
 * Only the file size is known at the start. The rest is merged in from reports, and a retry begins
 * again with the size alone.
 */
export interface WordImportMetrics {
  originalBytes: number
  archiveStats?: DocxArchiveStats
  imageCount?: number
  uploadedImages?: number
  parseDurationMs?: number
  converterWarnings?: string[]
  omittedContent?: OmittedContentCounts
  htmlChars?: number
  contentChars?: number
  contentTextChars?: number
  totalDurationMs?: number
}

export interface WordImportProgress {
  stage: WordImportStage
  percent: number
  message: string
  /** Only the changed metrics. */
  metrics?: Partial<WordImportMetrics>
}

export interface WordImportJobState {
  status: 'running' | 'success' | 'error'
  fileName: string
  fileSize: number
  stage: WordImportStage
  percent: number
  message: string
  metrics: WordImportMetrics
  error?: string
  leftovers?: ImportLeftovers
  canRetry: boolean
}

type Executor<T> = (signal: AbortSignal) => Promise<T>

interface WordImportJob {
  file: File
  executor: Executor<unknown>
  resolve(result: unknown): void
  reject(error: DocxImportError): void
  controller?: AbortController
  /**
   * Kept so that closing the dialog after a failure rejects with the real reason, not with a
   * cancellation.
   */
  lastError?: DocxImportError
  attempt: number
}

const successDuration = 900
const state = createObservableValue<WordImportJobState | null>(null)
let job: WordImportJob | null = null
export const getWordImportJob = state.get
export const subscribeWordImportJob = state.subscribe

/** Only one import can run. After an error, the promise stays pending for a retry; closing the dialog rejects it. */
export function startWordImportJob<T>(file: File, executor: Executor<T>): Promise<T> {
  // A failed job still counts as busy until its dialog is closed.
  if (job) return Promise.reject(new Error(t('wordImport.errors.busy')))
  showWordImport()
  return new Promise((resolve, reject) => {
    job = { file, executor, resolve: resolve as WordImportJob['resolve'], reject, attempt: 0 }
    void runWordImportJob(job)
  })
}

async function runWordImportJob(current: WordImportJob): Promise<void> {
  const { file, executor } = current
  const controller = new AbortController()
  // Counted before the message is chosen: the first run is attempt 1, and a retry is attempt 2 and
  // gets the "again" text.
  current.attempt += 1
  current.controller = controller
  current.lastError = undefined
  const { attempt } = current
  const initialState: WordImportJobState = {
    status: 'running',
    fileName: file.name,
    fileSize: file.size,
    stage: 'read',
    percent: 2,
    message: attempt > 1 ? t('wordImport.says.again', { attempt }) : t('wordImport.says.start'),
    metrics: { originalBytes: file.size },
    canRetry: false,
  }
  state.set(initialState)
  try {
    const result = await executor(controller.signal)
    // Closing clears `job` during the wait. A late result is then dropped, as the promise has
    // already been rejected.
    if (job !== current) return
    const successState: WordImportJobState = {
      ...(state.get() ?? initialState),
      status: 'success',
      stage: 'complete',
      percent: 100,
      message: t('wordImport.says.success'),
    }
    // Freed before success is published, so that the next import no longer meets the busy check.
    job = null
    state.set(successState)
    current.resolve(result)
    // Keep the dialog open if some content was not imported.
    if (Object.keys(successState.metrics.omittedContent ?? {}).length > 0) return
    setTimeout(() => {
      // Compared by identity: if the dialog was closed or another import began within the 900 ms,
      // the newer state stays.
      if (state.get() === successState) state.set(null)
    }, successDuration)
  } catch (error) {
    if (job !== current) return
    const failure = toImportError(error)
    const { leftovers } = failure
    // After an abort, whatever the executor throws counts as a cancellation, even with another
    // error code.
    const isCancelled = failure.code === 'IMPORT_CANCELLED' || controller.signal.aborted
    const cancelled = leftovers ? 'wordImport.says.cancelledWithRest' : 'wordImport.says.cancelled'
    current.lastError = failure
    current.controller = undefined
    // Stage, percent and metrics stay as last reported, so the state still tells how far the
    // import got.
    state.set({
      ...(state.get() ?? initialState),
      status: 'error',
      message: t(isCancelled ? cancelled : 'wordImport.says.failed'),
      error: isCancelled ? t('wordImport.says.cancelledHint') : failure.message,
      leftovers,
      canRetry: true,
    })
  }
}

export function reportWordImportProgress({ metrics, ...progress }: WordImportProgress): void {
  const current = state.get()
  // Reports that arrive after an error, success or closing change nothing.
  if (current?.status !== 'running') return
  state.set({
    ...current,
    ...progress,
    percent: clamp(progress.percent, 0, 100),
    metrics: { ...current.metrics, ...metrics },
  })
}

export function cancelWordImportJob(): void {
  // Only signals the executor. The state changes once the executor rejects; if it finishes all the
  // same, the import succeeds.
  job?.controller?.abort()
}

export function retryWordImportJob(): void {
  // A run sets "running" before its first wait, so a second call right after the first starts
  // nothing.
  if (job && state.get()?.status === 'error') void runWordImportJob(job)
}

export function closeWordImportJob(): void {
  const closed = job
  // Cleared before the abort, so that the run sees it is no longer current and doesn't write an
  // error into the closed dialog.
  job = null
  state.set(null)
  closed?.controller?.abort()
  closed?.reject(closed.lastError ?? importError('IMPORT_CANCELLED', 'cancelled'))
}
