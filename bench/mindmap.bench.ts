/*
 * Compares a large mind map with plain boxes in three respects: opening, moving the canvas and
 * typing. Each round loads a fresh page for either side, reads the opening time that the page took
 * itself, then times the moves and the keys in that order. The three numbers of a round stay
 * together in one array, and the rows are made from the median of each position.
 */
import type { Page } from 'playwright-core'
import { withBenchPage } from './benchPage'
import type { BenchRow } from './run'
import { middle } from './typing'

const rounds = 5

/** A map of 2,000 nodes beside as many bare boxes. */
export function rows(): Promise<BenchRow[]> {
  return withBenchPage('mindmap.html', async (browser, address) => {
    const times = { ours: [] as number[][], bare: [] as number[][] }
    for (let round = 0; round < rounds; round += 1) {
      for (const counterpart of ['ours', 'bare'] as const) {
        const page = await browser.newPage({ viewport: { width: 1100, height: 800 } })
        await page.goto(counterpart === 'bare' ? `${address}?bare` : address)
        // The page sets `opened` as its last act, so `move` exists by then too.
        await page.waitForFunction(() => 'opened' in window)
        const opened = await page.evaluate(() => (window as unknown as { opened: number }).opened)
        const moved = await timeMoves(page)
        times[counterpart].push([opened, moved, await timeKeys(page, counterpart)])
        await page.close()
      }
    }
    const names = ['Opening a mind map of 2,000 nodes', 'Dragging its canvas', 'A key typed in one of its nodes']
    // The index ties three lists together: a name, its place in the array of a round and its goal.
    // A new measurement has to take the same place in all of them.
    return names.map((name, index) => ({
      name,
      ours: middle(times.ours.map((one) => one[index] as number)),
      bare: middle(times.bare.map((one) => one[index] as number)),
      goal: [2, 1.2, 1.5][index] as number,
      unit: 'ms',
    }))
  })
}

function timeMoves(page: Page): Promise<number> {
  return page.evaluate(async () => {
    // Starts the clock at a frame, so that no part of an earlier one is counted.
    await new Promise(requestAnimationFrame)
    const start = performance.now()
    for (let step = 0; step < 60; step += 1) {
      ;(window as unknown as { move(x: number): void }).move(60 - step * 8)
      await new Promise(requestAnimationFrame)
    }
    return (performance.now() - start) / 60
  })
}

async function timeKeys(page: Page, counterpart: 'ours' | 'bare'): Promise<number> {
  // The moves left the canvas at -412; this brings it back to where it was opened, before the node
  // is looked for.
  await page.evaluate(() => (window as unknown as { move(x: number): void }).move(60))
  if (counterpart === 'ours') await page.getByText('Type here').dblclick()
  else await page.locator('input').click()
  // These four keys are not timed; they take the cost of the first input away from the
  // measurement.
  await page.keyboard.type('warm')
  return page.evaluate(async () => {
    const field = document.activeElement as HTMLInputElement
    const times: number[] = []
    for (let key = 0; key < 40; key += 1) {
      const start = performance.now()
      document.execCommand('insertText', false, 'a')
      // Forces the layout now, so that its cost belongs to this key.
      field.getBoundingClientRect()
      // A timeout set within a frame callback runs after that callback, usually once the frame is
      // painted, so the time covers the drawing as well.
      await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
      times.push(performance.now() - start)
    }
    return times.sort((a, b) => a - b)[20] as number
  })
}
