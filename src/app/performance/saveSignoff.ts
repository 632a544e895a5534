/*
 * Measures note saves by wrapping window.fetch: it captures the editor's state before a matching
 * request and again two animation frames after the response, then stores both with the duration
 * and the layout shift in between. Performance observers add up layout shifts and collect
 * attachment downloads, labelled with the current media phase. Finished scenario runs can be added
 * too. The data sits in the closure of one recorder on window, and snapshot or download exports a
 * copy of it.
 */
import { type FetchMiddleware, readFetchArguments, wrapApiMember } from '@/api/middleware'
import { saveBlobLocally } from '@/files/download'
import { getDesktopBridge } from '@/platform/desktopBridge'
import type { EditorPerformanceRun } from './scenario'
import { captureEditorStabilitySnapshot, type EditorStabilitySnapshot, isSameSelectionSnapshot } from './stability'

type SignoffPlatform = 'web' | 'electron'

interface SaveSignoffSample {
  url: string
  method: string
  /** 0: the request failed. */
  status: number
  startedAt: number
  /**
   * Runs up to the second frame after the response, so it includes the wait for painting.
   */
  durationMs: number
  before: EditorStabilitySnapshot
  after: EditorStabilitySnapshot
  /**
   * False if no editor was found before the save, as well as when its element was replaced.
   */
  instanceStable: boolean
  selectionStable: boolean
  /**
   * After minus before: 100 then 140 gives 40. Null if either scroll position is unknown.
   */
  scrollDeltaPx: number | null
  layoutShiftDelta: number
}

interface MediaResourceSample {
  /**
   * The label in force when the entry was observed, not when the download began.
   */
  phase: string
  name: string
  initiatorType: string
  startTime: number
  durationMs: number
  transferSize: number
  encodedBodySize: number
  decodedBodySize: number
  responseStatus: number | null
  fromCache: boolean
}

interface SaveSignoffSnapshot {
  schemaVersion: 1
  platform: SignoffPlatform
  capturedAt: string
  userAgent: string
  layoutShiftTotal: number
  saveSamples: SaveSignoffSample[]
  mediaResources: MediaResourceSample[]
  performanceRuns: EditorPerformanceRun[]
}

interface SaveSignoffRecorder {
  reset(): void
  markMediaPhase(label: string): void
  recordPerformanceRun(run: EditorPerformanceRun): void
  snapshot(): SaveSignoffSnapshot
  download(fileName?: string): void
}

declare global {
  interface Window {
    __SORNA_ISSUE_210_SIGNOFF__?: SaveSignoffRecorder
    /** For external tests that check whether the recorder is installed. */
    __SORNA_ISSUE_210_SIGNOFF_INSTALLED__?: boolean
  }
}

/** Records how long saves of whole notes take, and whether caret and scroll position have changed. Once per page. */
export function installSaveSignoffRecorder(): SaveSignoffRecorder {
  window.__SORNA_ISSUE_210_SIGNOFF__ ??= createRecorder()
  window.__SORNA_ISSUE_210_SIGNOFF_INSTALLED__ = true
  return window.__SORNA_ISSUE_210_SIGNOFF__
}

function createRecorder(): SaveSignoffRecorder {
  const platform: SignoffPlatform = getDesktopBridge()?.isDesktop ? 'electron' : 'web'
  let phase = 'unmarked'
  let layoutShiftTotal = 0
  let saveSamples: SaveSignoffSample[] = []
  let mediaResources: MediaResourceSample[] = []
  let performanceRuns: EditorPerformanceRun[] = []
  const seenResources = new Set<string>()

  const observers = [
    observe('layout-shift', (entry) => {
      const { value } = entry as PerformanceEntry & { value?: number }
      layoutShiftTotal += metricOrZero(value)
    }),
    observe('resource', (entry) => {
      if (!entry.name.includes('/api/attachments/')) return
      // An address can be loaded several times, so start time and duration are part of the key.
      // Only an entry delivered again is skipped.
      const key = `${entry.name}|${entry.startTime}|${entry.duration}`
      if (seenResources.has(key)) return
      seenResources.add(key)
      mediaResources.push(mediaSampleOf(entry as PerformanceResourceTiming, phase))
    }),
  ]

  function stop(): void {
    for (const observer of observers) observer?.disconnect()
  }

  window.addEventListener('beforeunload', stop, { once: true })

  const watchSaves: FetchMiddleware = (next) => (input, init) => {
    const { address: url, method } = readFetchArguments(input, init)
    if (!isNoteSaveRequest(url, method)) return next(input, init)
    // Captured before the request is sent, since the editor or caret may change while the save is
    // running.
    const before = captureEditorStabilitySnapshot()
    // If reset sets the total to 0 while the save is running, the difference would be negative, so
    // layoutShiftDelta is cut off at 0.
    const shiftsBefore = layoutShiftTotal
    const startedAt = performance.now()
    function sample(status: number): void {
      afterNextPaint(() => {
        const after = captureEditorStabilitySnapshot()
        const hasScroll = before.scrollTop !== null && after.scrollTop !== null
        saveSamples.push({
          url,
          method,
          status,
          startedAt,
          durationMs: Math.max(0, performance.now() - startedAt),
          before,
          after,
          instanceStable: before.editorInstanceId !== null && before.editorInstanceId === after.editorInstanceId,
          selectionStable: isSameSelectionSnapshot(before.selection, after.selection),
          scrollDeltaPx: hasScroll ? Number(after.scrollTop) - Number(before.scrollTop) : null,
          layoutShiftDelta: Math.max(0, layoutShiftTotal - shiftsBefore),
        })
      })
    }
    const response = next(input, init)
    // Observes the response on the side: the caller gets the original promise, including a
    // rejection. The second handler turns a failure into status 0 and keeps this branch from
    // ending in an unhandled rejection.
    response.then(
      ({ status }) => sample(status),
      () => sample(0),
    )
    return response
  }
  wrapApiMember(window as { fetch: typeof fetch }, 'fetch', watchSaves)

  function snapshot(): SaveSignoffSnapshot {
    return {
      schemaVersion: 1,
      platform,
      capturedAt: new Date().toISOString(),
      userAgent: navigator.userAgent,
      layoutShiftTotal,
      saveSamples: structuredClone(saveSamples),
      mediaResources: structuredClone(mediaResources),
      performanceRuns: structuredClone(performanceRuns),
    }
  }

  return {
    // The arrays are replaced, not emptied. A save still running puts its sample into the new
    // array, because the closure reads the variable when the save finishes.
    reset() {
      phase = 'unmarked'
      layoutShiftTotal = 0
      saveSamples = []
      mediaResources = []
      performanceRuns = []
      seenResources.clear()
      performance.clearResourceTimings?.()
    },
    markMediaPhase(label) {
      phase = label
    },
    recordPerformanceRun(run) {
      if (run?.platform !== platform) throw new Error(`performance run platform must match ${platform}`)
      // As in the exported JSON: missing measurements become null.
      const copy = JSON.parse(JSON.stringify(run)) as EditorPerformanceRun
      // One run per scenario: a repeat replaces the earlier one in its place.
      const existingIndex = performanceRuns.findIndex(({ scenario }) => scenario === run.scenario)
      if (existingIndex !== -1) performanceRuns[existingIndex] = copy
      else performanceRuns.push(copy)
    },
    snapshot,
    download(fileName = `issue-210-${platform}-${new Date().toISOString().replace(/[:.]/g, '-')}.json`) {
      void saveBlobLocally(new Blob([JSON.stringify(snapshot(), null, 2)], { type: 'application/json' }), fileName)
    },
  }
}

/** Includes earlier entries. undefined if the browser doesn't support it. */
function observe(type: string, onEntry: (entry: PerformanceEntry) => void): PerformanceObserver | undefined {
  if (typeof PerformanceObserver === 'undefined') return undefined
  const observer = new PerformanceObserver((list) => list.getEntries().forEach(onEntry))
  try {
    observer.observe({ type, buffered: true })
    return observer
  } catch {
    return undefined
  }
}

function mediaSampleOf(entry: PerformanceResourceTiming, phase: string): MediaResourceSample {
  // An entry with transfer size 0 but a body, such as 5000 decoded bytes, counts as cached. If all
  // three sizes are 0, there is no sign of a cached body and fromCache is false.
  const transferSize = metricOrZero(entry.transferSize)
  const encodedBodySize = metricOrZero(entry.encodedBodySize)
  const decodedBodySize = metricOrZero(entry.decodedBodySize)
  return {
    phase,
    name: withoutQuery(entry.name),
    initiatorType: entry.initiatorType || 'unknown',
    startTime: entry.startTime,
    durationMs: entry.duration,
    transferSize,
    encodedBodySize,
    decodedBodySize,
    responseStatus: Number.isFinite(entry.responseStatus) ? entry.responseStatus : null,
    fromCache: transferSize === 0 && (encodedBodySize > 0 || decodedBodySize > 0),
  }
}

/** The query of an attachment URL contains its access token, which must not be exported. */
const withoutQuery = (address: string) => address.replace(/[?#].*/s, '')

/**
 * Turns undefined, NaN, infinite and negative values into 0, so that sums stay finite.
 */
const metricOrZero = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : 0)

export function isNoteSaveRequest(url: string, method: string): boolean {
  if (method !== 'PUT' && method !== 'PATCH') return false
  try {
    // Tests the path without the query: /api/notes/42 and /api/notes/42/blocks/ are saves,
    // /api/notes and /api/notes/42/share are not. Relative addresses are resolved against the
    // page.
    return /\/api\/notes\/[^/]+(?:\/blocks)?\/?$/.test(new URL(url, location.href).pathname)
  } catch {
    return false
  }
}

function afterNextPaint(callback: () => void): void {
  // A frame callback runs before its frame is painted. The one it requests runs in the next frame,
  // when the first has had its chance to paint.
  requestAnimationFrame(() => requestAnimationFrame(callback))
}
