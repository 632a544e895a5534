/**
 * Defines the contract of a performance run: the options and driver it takes, the readings it
 * checks and the result it returns. validatePerformanceScenario belongs at the start of a run,
 * before the driver is used. The other checks apply to single readings during the run and test
 * what the types promise, since the driver comes from outside. MaybePromise lets driver and memory
 * functions answer directly or with a promise, so callers await them.
 */
type MaybePromise<T> = T | Promise<T>

export interface EditorWindowMetrics {
  editorMode: 'monolithic' | 'windowed'
  sectionCount: number
  mountedSections: number
}

export interface EditorLifecycleSnapshot {
  workers: number
  nodeViews: number
  mediaRequests: number
}

/** The external test operates the page through these functions. The page only measures. */
export interface EditorPerformanceDriver {
  openScenario(scenario: PerformanceScenario): MaybePromise<unknown>
  waitUntilInteractive(): MaybePromise<unknown>
  performInput(index: number): MaybePromise<unknown>
  scrollToEnd(): MaybePromise<unknown>
  closeScenario(): MaybePromise<unknown>
  readDomNodeCount(): MaybePromise<number>
  readNodeViewCount(): MaybePromise<number>
  readEditorWindow(): MaybePromise<EditorWindowMetrics>
  readLifecycleSnapshot(): MaybePromise<EditorLifecycleSnapshot>
  /** For "switch-20-and-close". */
  switchNote?(index: number): MaybePromise<unknown>
  /** For "markdown-2.4mb". */
  readMarkdownRenderMatches?(): MaybePromise<boolean>
}

export interface MemoryMetricsAdapter {
  getMemoryMetrics(): MaybePromise<{ heapBytes: number }>
}

export interface EditorPerformanceScenarioOptions {
  platform: PerformancePlatform
  scenario: PerformanceScenario
  /**
   * A positive integer; 20 if undefined.
   */
  inputSampleCount?: number
  driver: EditorPerformanceDriver
  memoryAdapter?: MemoryMetricsAdapter
  /** Milliseconds. */
  clock?(): number
}

export interface EditorPerformanceRun {
  platform: PerformancePlatform
  scenario: PerformanceScenario
  inputLatencyMs: number[]
  longTaskMs: number[]
  longTaskObservationSupported: boolean
  noteSwitchMs: number[]
  firstInteractiveMs: number
  peakDomNodes: number
  peakNodeViews: number
  heapBeforeBytes: number
  heapOpenedBytes: number
  heapScrolledBytes: number
  heapAfterBytes: number
  activeWorkersAfterClose: number
  activeNodeViewsAfterClose: number
  activeMediaRequestsAfterClose: number
  lifecycleBaseline?: EditorLifecycleSnapshot
  lifecycleSnapshots: EditorLifecycleSnapshot[]
  markdownRenderMatches?: boolean
  editorMode?: EditorWindowMetrics['editorMode']
  sectionCount: number
  peakMountedSections: number
}

/**
 * The type and the run-time check both derive from this array, so a new platform is added in one
 * place.
 */
const platforms = ['web', 'electron', 'android'] as const
export type PerformancePlatform = (typeof platforms)[number]

const scenarios = [
  'markdown-2.4mb',
  'tiptap-20000',
  'tiptap-50000',
  'list-batch-100',
  'media-100',
  'media-500',
  'code-100',
  'code-500',
  'switch-20-and-close',
] as const

export type PerformanceScenario = (typeof scenarios)[number]

const defaultInputSamples = 20

/**
 * The driver methods that every scenario needs. The compiler doesn't notice if a new required
 * method is left out here.
 */
const requiredMethods = [
  'openScenario',
  'waitUntilInteractive',
  'performInput',
  'scrollToEnd',
  'closeScenario',
  'readDomNodeCount',
  'readNodeViewCount',
  'readEditorWindow',
  'readLifecycleSnapshot',
] as const

/** Validates the external options, and returns the number of inputs. */
export function validatePerformanceScenario(options: EditorPerformanceScenarioOptions): number {
  // Missing options become an empty object, so they fail as an invalid platform and not with a
  // TypeError. The default count applies to undefined only: null, 0 and 2.5 throw.
  const { platform, scenario, driver, inputSampleCount = defaultInputSamples } = options ?? {}
  if (!platforms.includes(platform)) throw new Error('platform is missing or invalid')
  if (!scenarios.includes(scenario)) throw new Error('scenario is missing or invalid')
  if (!Number.isInteger(inputSampleCount) || inputSampleCount <= 0) {
    throw new Error('inputSampleCount must be a positive integer')
  }
  // Checked up front, so a missing method fails before the editor is opened and not in the middle
  // of a run.
  for (const name of requiredMethods) assertDriverMethod(driver, name)
  if (scenario === 'switch-20-and-close') assertDriverMethod(driver, 'switchNote')
  if (scenario === 'markdown-2.4mb') assertDriverMethod(driver, 'readMarkdownRenderMatches')
  return inputSampleCount
}

function assertDriverMethod(driver: EditorPerformanceDriver | undefined, name: keyof EditorPerformanceDriver): void {
  // A missing driver fails here as well, with the name of the first required method.
  if (typeof driver?.[name] !== 'function') throw new Error(`driver.${name} is required`)
}

export function isNonNegativeFinite(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0
}

export function isEditorWindow(value: EditorWindowMetrics | null | undefined): value is EditorWindowMetrics {
  // Also rejects null and undefined, so the destructuring below can't throw.
  if (value?.editorMode !== 'monolithic' && value?.editorMode !== 'windowed') return false
  // With 12 sections, 1 to 12 may be mounted; 0 or 13 fail. An editor without sections can't pass.
  const { sectionCount, mountedSections } = value
  return (
    Number.isInteger(sectionCount) &&
    Number.isInteger(mountedSections) &&
    mountedSections >= 1 &&
    mountedSections <= sectionCount
  )
}

/**
 * Returns a new object with just the three counts, so later changes to the driver's object don't
 * reach stored snapshots.
 */
export function validateLifecycleSnapshot(value: EditorLifecycleSnapshot): EditorLifecycleSnapshot {
  const { workers, nodeViews, mediaRequests } = value ?? {}
  if (![workers, nodeViews, mediaRequests].every(isNonNegativeFinite)) {
    throw new Error('lifecycle snapshot is missing or invalid')
  }
  return { workers, nodeViews, mediaRequests }
}
