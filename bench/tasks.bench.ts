/*
 * Compares four task views with a bare list in one browser page, then adds a row for typing into
 * the field for a new task.
 */
import { withBenchPage } from './benchPage'
import type { BenchRow } from './run'
import { measureTyping, middle } from './typing'

const rounds = 7

/** Each view of 5,000 tasks opens beside a bare list of their titles. */
export async function rows(): Promise<BenchRow[]> {
  const opened = await withBenchPage('tasks.html', async (browser, address) => {
    const page = await browser.newPage({ viewport: { width: 1100, height: 800 } })
    await page.goto(address)
    // The browser's built-in window.open has a length of 0. A length of 1 means that the page has
    // put its own function in that place.
    await page.waitForFunction(() => window.open.length === 1)
    const times: Record<string, number[]> = { bare: [], list: [], board: [], month: [], timeline: [] }
    for (let round = 0; round < rounds; round += 1) {
      // The bare list takes its turn in each round, under the same conditions as the views.
      for (const [view, own] of Object.entries(times)) {
        own.push(
          await page.evaluate((name) => (window.open as unknown as (view: string) => Promise<number>)(name), view),
        )
      }
    }
    const bare = middle(times.bare as number[])
    return ['list', 'board', 'month', 'timeline'].map((view) => ({
      name: `5,000 tasks as ${view}, beside a bare list of their titles`,
      ours: middle(times[view] as number[]),
      bare,
      goal: 2,
      unit: 'ms',
    }))
  })
  const typed = await measureTyping({
    name: 'A key in the field for a new task',
    page: 'tasks.html',
    search: 'field',
    line: 'Type here',
    goal: 1.2,
  })
  return [...opened, typed]
}
