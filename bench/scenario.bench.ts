/*
 * Opens a very long note in a real browser, types in it, closes it and prints what that took in
 * time, elements and memory. It puts a short and a long note on a server, signs the page in
 * through its local storage and then sends one function into the page. That function gives the
 * page's own runner a driver, a set of small actions that the runner calls to open, type, scroll,
 * close and count. The figures come back through the browser and are printed here, so the returned
 * list of rows is empty.
 */
import type { Notebook } from '@/api/records'
import type { EditorPerformanceRun } from '@/app/performance/scenario'
import { withServer } from './benchPage'
import type { BenchRow } from './run'
import { middle } from './typing'

/** Of ten nodes each, which makes nearly 20,000: the longest note that may still be edited. */
const paragraphs = 1990

/**
 * One paragraph and its nine children make ten nodes, 19,900 in all. Even parts are text and odd
 * ones line breaks, so the very last text is "Part 8 of 1989."
 */
const content = JSON.stringify({
  type: 'doc',
  content: Array.from({ length: paragraphs }, (_, index) => ({
    type: 'paragraph',
    attrs: { blockId: `blk_${String(index).padStart(36, '0')}` },
    content: Array.from({ length: 9 }, (_, part) =>
      part % 2 ? { type: 'hardBreak' } : { type: 'text', text: `Part ${part} of ${index}.` },
    ),
  })),
})

/** Figures to compare by hand, from the runner that also measures the shells. They have no bare twin and no goal. */
export async function rows(): Promise<BenchRow[]> {
  const run = await withServer(undefined, async (browser, server) => {
    const user = await server.signIn()
    const [notebook] = (await user.ask<Notebook[]>('/notebooks')).body
    // The short note is there to be opened later, which is how the long one gets closed.
    for (const [title, text] of [
      ['Short', JSON.stringify({ type: 'doc', content: [{ type: 'paragraph' }] })],
      ['Long', content],
    ]) {
      const body = { notebookId: notebook?.id, title, content: text, contentText: title, contentFormat: 'tiptap-json' }
      await user.ask('/notes', { method: 'POST', body })
    }
    const page = await browser.newPage({ viewport: { width: 1440, height: 900 } })
    // The bench's own compiler names functions with a helper that the page lacks.
    await page.addInitScript('window.__name = (named) => named')
    // The workers are counted from outside by the browser's driver, and the page reaches that
    // count through this function, which therefore answers with a promise.
    await page.exposeFunction('countWorkers', () => page.workers().length)
    // Runs before the page's own scripts, so the app already finds the token when it starts.
    await page.addInitScript((token) => {
      localStorage.setItem('sorna-token', token)
      localStorage.setItem('sorna-note-workspace-layout', 'three-column')
    }, user.token)
    await page.goto(server.url)
    await page.locator('[role=option][data-note-id]', { hasText: 'Long' }).waitFor()
    // The function travels to the page as source text, so it can use nothing else from this
    // module. That is why its helpers are defined inside it.
    return page.evaluate(measure)
  })
  const bytes = (count: number) => `${(count / 2 ** 20).toFixed(0)} MB`
  console.log(
    [
      `  tiptap-20000: open after ${run.firstInteractiveMs.toFixed(0)} ms`,
      `a letter takes ${middle(run.inputLatencyMs).toFixed(1)} ms, at worst ${Math.max(...run.inputLatencyMs).toFixed(0)} ms`,
      `${run.longTaskMs.length} long tasks`,
      `${run.peakDomNodes} elements`,
      `memory ${bytes(run.heapBeforeBytes)} before, ${bytes(run.heapOpenedBytes)} open, ${bytes(run.heapAfterBytes)} after`,
    ].join(', '),
  )
  return []
}

/** Runs in the page. */
function measure(): Promise<EditorPerformanceRun> {
  const nextFrame = () => new Promise(requestAnimationFrame)
  const editor = () => document.querySelector<HTMLElement>('.ProseMirror[contenteditable=true]')
  const rowOf = (title: string) =>
    [...document.querySelectorAll<HTMLElement>('[role=option][data-note-id]')].find((row) =>
      row.textContent?.includes(title),
    )
  // Looks again at each frame and gives up after a minute. A row that was not found to click on
  // shows up here as well, since the click is then skipped without an error.
  const until = async (isTrue: () => boolean) => {
    for (const start = performance.now(); !isTrue(); await nextFrame()) {
      if (performance.now() - start > 60_000) throw new Error('The note did not come.')
    }
  }
  const isOpen = (line: string) => editor()?.textContent?.includes(line) === true
  if (!window.__SORNA_EDITOR_PERF__) throw new Error('The page has no runner.')
  return window.__SORNA_EDITOR_PERF__({
    platform: 'web',
    scenario: 'tiptap-20000',
    driver: {
      openScenario: () => rowOf('Long')?.click(),
      async waitUntilInteractive() {
        // This is the last text of the document, so once it is there the whole note stands in the
        // editor. The focus that follows is needed for the typing below.
        await until(() => isOpen('Part 8 of 1989.'))
        editor()?.focus()
        await nextFrame()
      },
      async performInput() {
        // Types at the cursor of whatever has the focus, by way of the browser's own editing.
        document.execCommand('insertText', false, 'x')
        await nextFrame()
      },
      async scrollToEnd() {
        editor()?.lastElementChild?.scrollIntoView()
        await nextFrame()
      },
      async closeScenario() {
        rowOf('Short')?.click()
        // Both halves are needed: without an editor isOpen is false too, and the moment between
        // two notes would pass for the short one.
        await until(() => editor() !== null && !isOpen('Part 0 of 1.'))
      },
      readDomNodeCount: () => document.querySelectorAll('*').length,
      readNodeViewCount: () => document.querySelectorAll('[data-node-view-wrapper]').length,
      readEditorWindow: () => ({ editorMode: 'monolithic', sectionCount: 1, mountedSections: 1 }),
      readLifecycleSnapshot: async () => ({
        workers: await (window as unknown as { countWorkers(): Promise<number> }).countWorkers(),
        nodeViews: document.querySelectorAll('[data-node-view-wrapper]').length,
        mediaRequests: [...document.images].filter((picture) => !picture.complete).length,
      }),
    },
  })
}
