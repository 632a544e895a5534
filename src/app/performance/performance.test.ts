/*
 * Checks scenario runs and the recorder of saves with a fake driver, clock and observer.
 * `scenario` builds a run from defaults that a test can override, and logs the driver's steps, so
 * a test sees both the measurements and what was opened and closed. `Observer` delivers entries
 * when a test says so. Globals are replaced before each test and restored after it.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { runEditorPerformanceScenario } from './runScenario'
import { installSaveSignoffRecorder, isNoteSaveRequest } from './saveSignoff'
import type { EditorPerformanceDriver, EditorPerformanceRun, EditorPerformanceScenarioOptions } from './scenario'

/** Returns the entries that a test provides. */
class Observer {
  /**
   * Each instance adds itself, so `see` reaches observers that the tested code creates on its own.
   */
  static all: Observer[] = []
  static supportedEntryTypes = ['longtask', 'layout-shift', 'resource']
  type?: string
  constructor(readonly take: (list: { getEntries(): object[] }) => void) {
    Observer.all.push(this)
  }
  /**
   * Keeps only a single `type`. An observer started with `entryTypes`, like the one for long tasks
   * in the collector, has none and gets nothing from `see`.
   */
  observe({ type }: { type?: string }) {
    this.type = type
  }
  disconnect() {}
  static see(type: string, ...entries: object[]) {
    for (const observer of Observer.all) if (observer.type === type) observer.take({ getEntries: () => entries })
  }
}

beforeEach(() => {
  Observer.all = []
  vi.stubGlobal('PerformanceObserver', Observer)
})
afterEach(() => {
  vi.unstubAllGlobals()
  // Not set through `vi`, so `unstubAllGlobals` wouldn't remove it.
  window.__SORNA_ISSUE_210_SIGNOFF__ = undefined
})

/**
 * `changes` replaces options and `members` replaces driver functions; both are spread last, so
 * they win over the defaults. Nothing runs before `run` is called.
 */
function scenario(changes: Partial<EditorPerformanceScenarioOptions> = {}, members: object = {}) {
  const steps: string[] = []
  const step = (name: string) => () => void steps.push(name)
  const driver = {
    openScenario: step('open'),
    waitUntilInteractive: step('wait'),
    performInput: step('input'),
    scrollToEnd: step('scroll'),
    closeScenario: step('close'),
    switchNote: step('switch'),
    // Grows with each step, so the peak tells when the count was last read. The expected 5 stands
    // for open, wait, two inputs and scroll; a reading after closing would give 6.
    readDomNodeCount: () => steps.length,
    readNodeViewCount: () => 3,
    readEditorWindow: () => ({ editorMode: 'windowed', sectionCount: 4, mountedSections: 2 }),
    readLifecycleSnapshot: () => ({ workers: 1, nodeViews: 2, mediaRequests: 0 }),
    ...members,
  } as EditorPerformanceDriver
  let now = 0
  const options: EditorPerformanceScenarioOptions = {
    platform: 'web',
    scenario: 'tiptap-20000',
    inputSampleCount: 2,
    driver,
    memoryAdapter: { getMemoryMetrics: () => ({ heapBytes: 7 }) },
    // Each reading is one more than the last, so a duration with no other reading in between is
    // exactly 1.
    clock: () => ++now,
    ...changes,
  }
  return { steps, run: () => runEditorPerformanceScenario(options) }
}

it('runs the steps of a scenario in order, and keeps the measurements', async () => {
  const { steps, run } = scenario()
  expect(await run()).toMatchObject({
    inputLatencyMs: [1, 1],
    firstInteractiveMs: 1,
    peakDomNodes: 5,
    peakMountedSections: 2,
    heapAfterBytes: 7,
    activeWorkersAfterClose: 1,
    lifecycleSnapshots: [],
  })
  expect(steps).toEqual(['open', 'wait', 'input', 'input', 'scroll', 'close'])

  // This scenario has to yield one duration and one lifecycle snapshot for each of its 20
  // switches.
  const switching = await scenario({ scenario: 'switch-20-and-close' }).run()
  expect([switching.noteSwitchMs.length, switching.lifecycleSnapshots.length]).toEqual([20, 20])
})

const fails = () => {
  throw new Error('no such note')
}

// The columns are the message, changed options, changed driver functions, and the steps done in
// the end. A failure before or during opening leaves nothing to close; after a successful opening,
// 'close' has to follow even though the run fails.
it.each<[string, Partial<EditorPerformanceScenarioOptions>, object, string[]]>([
  ['inputSampleCount must be a positive integer', { inputSampleCount: 2.5 }, {}, []],
  ['driver.switchNote is required', { scenario: 'switch-20-and-close' }, { switchNote: undefined }, []],
  ['no such note', {}, { openScenario: fails }, []],
  ['no such note', {}, { performInput: fails }, ['open', 'wait', 'close']],
  ['DOM node count is missing or invalid', {}, { readDomNodeCount: () => -1 }, ['open', 'wait', 'close']],
  [
    'heapBytes is missing or invalid',
    { memoryAdapter: { getMemoryMetrics: () => ({ heapBytes: Number.NaN }) } },
    {},
    [],
  ],
])('says "%s" and closes what it has opened', async (message, changes, members, done) => {
  const { steps, run } = scenario(changes, members)
  await expect(run()).rejects.toThrow(message)
  expect(steps).toEqual(done)
})

it('rejects a clock that runs backwards', async () => {
  // The fourth reading falls from 7 to 6. The collector's timer would turn a negative duration
  // into 0, so the run has to reject such a clock by itself, and still close the scenario exactly
  // once.
  const times = [5, 6, 7, 6]
  const { steps, run } = scenario({ clock: () => times.shift() ?? 0 })
  await expect(run()).rejects.toThrow('clock must be finite and monotonic')
  expect(steps.filter((name) => name === 'close')).toHaveLength(1)
})

// Only the method and the path decide: a host, a slash at the end or a query makes no difference,
// while a path below the note such as its tags is no save.
it.each([
  ['PUT', '/api/notes/1', true],
  ['PATCH', 'https://home.example/api/notes/1/blocks/?a', true],
  ['POST', '/api/notes/1', false],
  ['PUT', '/api/notes/1/tags', false],
  ['GET', '/api/notes/1', false],
])('takes %s %s for a save: %s', (method, address, isSave) => {
  expect(isNoteSaveRequest(address, method)).toBe(isSave)
})

it('records saves, attachments without their access tokens, and one run for each scenario', async () => {
  const answers = vi.fn(async () => new Response(null, { status: 200 }))
  // Has to be in place before the recorder is installed, as the recorder wraps the `fetch` it
  // finds.
  vi.stubGlobal('fetch', answers)
  const recorder = installSaveSignoffRecorder()
  // A second installation returns the first recorder, so requests aren't wrapped and counted
  // twice.
  expect(installSaveSignoffRecorder()).toBe(recorder)

  await fetch('/api/notes/1')
  // The method counts in lower case too. The GET before it must leave no sample.
  await fetch('/api/notes/1', { method: 'put' })
  // The next request fails: it is recorded with status 0, and the caller still gets the error.
  answers.mockRejectedValueOnce(new Error('away'))
  await expect(fetch('/api/notes/1', { method: 'PUT' })).rejects.toThrow('away')
  // A sample may be added only after the caller has its answer, so this waits for both.
  await vi.waitFor(() => expect(recorder.snapshot().saveSamples.map(({ status }) => status)).toEqual([200, 0]))

  const timing = { name: 'https://home.example/api/attachments/1?token=secret', startTime: 1, duration: 2 }
  recorder.markMediaPhase('scroll')
  // Of three entries one remains: the repeated one counts once, and the address of the notes is no
  // attachment. The name is kept without its query, and so without the token.
  Observer.see('resource', timing, timing, { ...timing, name: '/api/notes' })
  expect(recorder.snapshot().mediaResources).toMatchObject([
    { phase: 'scroll', name: 'https://home.example/api/attachments/1' },
  ])

  const run = { platform: 'web', scenario: 'media-100' } as EditorPerformanceRun
  recorder.recordPerformanceRun(run)
  // The same scenario again, so this run takes the place of the earlier one.
  recorder.recordPerformanceRun({ ...run, peakDomNodes: 9 })
  // One recorder holds runs of one platform. The rejected run leaves the list as it was.
  expect(() => recorder.recordPerformanceRun({ ...run, platform: 'android' })).toThrow('must match web')
  expect(recorder.snapshot().performanceRuns).toEqual([{ ...run, peakDomNodes: 9 }])

  recorder.reset()
  expect(recorder.snapshot()).toMatchObject({ saveSamples: [], mediaResources: [], performanceRuns: [] })
})
