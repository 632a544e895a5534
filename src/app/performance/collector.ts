/*
 * Gathers the figures of one run in a single `run` object, which the returned functions fill while
 * the scenario proceeds. Durations are appended, peaks only rise, and each heap phase has a field
 * of its own. Long tasks arrive through an observer that writes into an array shared with `run`.
 * `finish` reads what is still pending and returns a copy; `dispose` stops the observer and so
 * belongs at the very end.
 */
import {
  type EditorLifecycleSnapshot,
  type EditorPerformanceRun,
  type EditorWindowMetrics,
  isEditorWindow,
  isNonNegativeFinite,
  type PerformancePlatform,
  type PerformanceScenario,
} from './scenario'

/**
 * The values are parts of field names: 'Opened' is written to `heapOpenedBytes`. Renaming one
 * means renaming the field too.
 */
export type HeapPhase = 'Before' | 'Opened' | 'Scrolled' | 'After'

/** Collects the measurements of one run. Missing ones are NaN. */
export function createEditorPerformanceCollector(
  platform: PerformancePlatform,
  scenario: PerformanceScenario,
  clock: () => number,
) {
  // Observation begins here. `run.longTaskMs` is the observer's own array, so it must be filled
  // and never replaced.
  const longTasks = observeLongTasks()
  const run: EditorPerformanceRun = {
    platform,
    scenario,
    inputLatencyMs: [],
    longTaskMs: longTasks.durations,
    longTaskObservationSupported: longTasks.isSupported,
    noteSwitchMs: [],
    firstInteractiveMs: Number.NaN,
    peakDomNodes: Number.NaN,
    peakNodeViews: Number.NaN,
    heapBeforeBytes: Number.NaN,
    heapOpenedBytes: Number.NaN,
    heapScrolledBytes: Number.NaN,
    heapAfterBytes: Number.NaN,
    activeWorkersAfterClose: Number.NaN,
    activeNodeViewsAfterClose: Number.NaN,
    activeMediaRequestsAfterClose: Number.NaN,
    lifecycleBaseline: undefined,
    lifecycleSnapshots: [],
    markdownRenderMatches: undefined,
    editorMode: undefined,
    sectionCount: Number.NaN,
    peakMountedSections: Number.NaN,
  }
  function raisePeak(peak: 'peakDomNodes' | 'peakNodeViews' | 'peakMountedSections', value: number): void {
    // NaN needs its own case, since `Math.max(NaN, 5)` is NaN and the peak would never get a
    // value. From NaN, a 5 gives 5, a later 3 leaves it at 5, and an invalid value is ignored.
    if (isNonNegativeFinite(value)) run[peak] = Number.isNaN(run[peak]) ? value : Math.max(run[peak], value)
  }

  // Each start keeps its own time, so measurements may overlap. A start at 10 and an end at 14 add
  // 4; a clock that has gone backwards adds 0. The end function should be called once, as each
  // call adds a duration.
  const createTimer = (durations: number[]) => () => {
    const start = clock()
    return () => void durations.push(Math.max(0, clock() - start))
  }
  return {
    isLongTaskObservationSupported: longTasks.isSupported,
    /** These start a measurement, and return the function that ends it. */
    inputStarted: createTimer(run.inputLatencyMs),
    noteSwitchStarted: createTimer(run.noteSwitchMs),
    recordFirstInteractive(milliseconds: number) {
      run.firstInteractiveMs = milliseconds
    },
    recordHeap(phase: HeapPhase, bytes: number) {
      // An invalid figure changes nothing, so the field stays NaN if no valid one was recorded.
      if (isNonNegativeFinite(bytes)) run[`heap${phase}Bytes`] = bytes
    },
    recordDomNodes: (count: number) => raisePeak('peakDomNodes', count),
    recordNodeViews: (count: number) => raisePeak('peakNodeViews', count),
    recordEditorWindow(window: EditorWindowMetrics) {
      // An invalid window is ignored as a whole. Of valid ones, the mode and the section count are
      // those of the last, while the mounted sections are the highest seen.
      if (!isEditorWindow(window)) return
      run.editorMode = window.editorMode
      run.sectionCount = window.sectionCount
      raisePeak('peakMountedSections', window.mountedSections)
    },
    recordLifecycleBaseline(snapshot: EditorLifecycleSnapshot) {
      // Copied, so the caller may go on using and changing its object.
      run.lifecycleBaseline = { ...snapshot }
    },
    recordSwitchLifecycle: (snapshot: EditorLifecycleSnapshot) => void run.lifecycleSnapshots.push({ ...snapshot }),
    recordLifecycle({ workers, nodeViews, mediaRequests }: EditorLifecycleSnapshot) {
      run.activeWorkersAfterClose = workers
      run.activeNodeViewsAfterClose = nodeViews
      run.activeMediaRequestsAfterClose = mediaRequests
    },
    finish(markdownRenderMatches?: boolean): EditorPerformanceRun {
      // Has to come before the copy, or the last long tasks would be missing from the result.
      longTasks.flush()
      // The clone has arrays of its own, so later measurements don't alter a run that was handed
      // out.
      return structuredClone({ ...run, markdownRenderMatches })
    },
    dispose: longTasks.stop,
  }
}

function observeLongTasks() {
  const durations: number[] = []
  function add(entries: readonly PerformanceEntry[]): void {
    for (const { duration } of entries) durations.push(duration)
  }
  let observer: PerformanceObserver | undefined
  let isSupported = false
  if (typeof PerformanceObserver !== 'undefined') {
    const types: readonly string[] | undefined = PerformanceObserver.supportedEntryTypes
    // Where the browser doesn't list its entry types, support is unknown, and observing is simply
    // tried.
    if (!types || types.includes('longtask')) {
      observer = new PerformanceObserver((list) => add(list.getEntries()))
      try {
        observer.observe({ entryTypes: ['longtask'] })
        // Reached only if `observe` didn't throw. It tells "no long tasks" apart from "not
        // measured", as `durations` is empty in both cases.
        isSupported = true
      } catch {
        observer.disconnect() // not supported by this web view
      }
    }
  }
  return {
    durations,
    isSupported,
    /** Reads entries that the browser hasn't reported yet. */
    flush: () => add(observer?.takeRecords?.() ?? []),
    stop: () => observer?.disconnect(),
  }
}
