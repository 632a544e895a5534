/*
 * Drives one scenario from open to close and collects timings, heap sizes, editor counts and
 * lifecycle counts on the way. The driver acts on the editor, the memory adapter supplies heap
 * sizes, and the collector keeps the readings until finish builds the result. Heap is sampled
 * before opening, once interactive, after scrolling and after closing, so the order of the steps
 * is part of the measurement. A reading that fails its check throws and ends the run.
 */
import { createEditorPerformanceCollector, type HeapPhase } from './collector'
import { createMemoryMetricsAdapter } from './memory'
import {
  type EditorPerformanceRun,
  type EditorPerformanceScenarioOptions,
  isEditorWindow,
  isNonNegativeFinite,
  validateLifecycleSnapshot,
  validatePerformanceScenario,
} from './scenario'

const noteSwitches = 20

/** Runs one scenario with the driver, and returns the measurements. */
export async function runEditorPerformanceScenario(
  options: EditorPerformanceScenarioOptions,
): Promise<EditorPerformanceRun> {
  const inputCount = validatePerformanceScenario(options)
  const { platform, scenario, driver } = options
  const memory = options.memoryAdapter ?? createMemoryMetricsAdapter(platform)
  if (typeof memory.getMemoryMetrics !== 'function') throw new Error('memoryAdapter.getMemoryMetrics is required')
  // The collector and the first-interactive timing share this one checked clock, so their readings
  // are comparable.
  const clock = requireMonotonic(options.clock ?? (() => performance.now()))
  const collector = createEditorPerformanceCollector(platform, scenario, clock)
  let isOpen = false

  async function close(): Promise<void> {
    if (!isOpen) return
    // Cleared before the await, so that a closeScenario that fails isn't called again by the catch
    // block.
    isOpen = false
    await driver.closeScenario()
  }

  async function sampleHeap(phase: HeapPhase): Promise<void> {
    const { heapBytes } = (await memory.getMemoryMetrics()) ?? {}
    if (!isNonNegativeFinite(heapBytes)) throw new Error('heapBytes is missing or invalid')
    collector.recordHeap(phase, heapBytes)
  }

  async function sampleEditor(): Promise<void> {
    const [domNodes, nodeViews, editorWindow] = await Promise.all([
      driver.readDomNodeCount(),
      driver.readNodeViewCount(),
      driver.readEditorWindow(),
    ])
    if (!isNonNegativeFinite(domNodes)) throw new Error('DOM node count is missing or invalid')
    if (!isNonNegativeFinite(nodeViews)) throw new Error('NodeView count is missing or invalid')
    if (!isEditorWindow(editorWindow)) throw new Error('editor window metrics are missing or invalid')
    collector.recordDomNodes(domNodes)
    collector.recordNodeViews(nodeViews)
    collector.recordEditorWindow(editorWindow)
  }

  const readLifecycle = async () => validateLifecycleSnapshot(await driver.readLifecycleSnapshot())

  try {
    if (!collector.isLongTaskObservationSupported) throw new Error('Long Task observation is unavailable')
    await sampleHeap('Before')
    // The clock starts after the first heap sample, so the time for that sample isn't counted.
    // With readings of 1000 here and 1350 once interactive, 350 is recorded.
    const start = clock()
    await driver.openScenario(scenario)
    isOpen = true
    await driver.waitUntilInteractive()
    collector.recordFirstInteractive(clock() - start)
    await sampleHeap('Opened')
    await sampleEditor()

    for (let index = 0; index < inputCount; index += 1) {
      const stop = collector.inputStarted()
      await driver.performInput(index)
      // Called before sampleEditor, so reading the counts doesn't add to the input time.
      stop()
      await sampleEditor()
    }

    await driver.scrollToEnd()
    await sampleHeap('Scrolled')
    await sampleEditor()

    if (scenario === 'switch-20-and-close') {
      // The baseline is taken before the first switch, and each of the 20 switches then adds one
      // snapshot to compare with it.
      collector.recordLifecycleBaseline(await readLifecycle())
      for (let index = 0; index < noteSwitches; index += 1) {
        const stop = collector.noteSwitchStarted()
        await driver.switchNote?.(index)
        stop()
        collector.recordSwitchLifecycle(await readLifecycle())
        await sampleEditor()
      }
    }

    const isMarkdownRenderCorrect =
      scenario === 'markdown-2.4mb' ? await driver.readMarkdownRenderMatches?.() : undefined
    if (scenario === 'markdown-2.4mb' && typeof isMarkdownRenderCorrect !== 'boolean') {
      throw new Error('markdown render match result is missing or invalid')
    }

    await close()
    await sampleHeap('After')
    collector.recordLifecycle(await readLifecycle())
    return collector.finish(isMarkdownRenderCorrect)
  } catch (error) {
    await close().catch(() => {}) // the first failure is reported
    throw error
  } finally {
    collector.dispose()
  }
}

/**
 * Wraps a clock so that a reading that is NaN, infinite or lower than the last one throws. Equal
 * readings pass: 5, 5, 7 is fine, and a following 6 throws.
 */
function requireMonotonic(clock: () => number): () => number {
  let last = Number.NEGATIVE_INFINITY
  return () => {
    const now = clock()
    if (!Number.isFinite(now) || now < last) throw new Error('clock must be finite and monotonic')
    last = now
    return now
  }
}
