/*
 * Opens a long list of notes and scrolls it in two ways. The first measures how long the page's
 * thread is held up and how many frames show a gap between the cards; the second adds up all the
 * work of the page, with icons and without. Each round has a page of its own. The lowest time of
 * the rounds is kept, while the frames with gaps are summed over all of them. Where there is
 * nothing to compare with, `bare` is simply 1.
 */
import type { Browser } from 'playwright-core'
import { withBenchPage } from './benchPage'
import type { BenchRow } from './run'

const rounds = 3

/** Scrolls through the whole list, faster than a wheel does, and watches the page's one thread and the cards. */
export function rows(): Promise<BenchRow[]> {
  return withBenchPage('noteList.html', async (browser, address) => {
    const longest: number[] = []
    let blank = 0
    for (let round = 0; round < rounds; round += 1) {
      const page = await browser.newPage({ viewport: { width: 300, height: 800 } })
      await page.goto(address)
      await page.locator('[data-note-id]').first().waitFor()
      // Gives the work of opening half a second to settle, so that it is not taken for scrolling.
      await page.waitForTimeout(500)
      // Playwright sends the source of the function to the page. It can therefore use nothing from
      // this module, only what the page has.
      const seen = await page.evaluate(scrollThrough)
      longest.push(seen.longestTask)
      blank += seen.blankFrames
      await page.close()
    }
    // The quietest round: what else the machine does only ever adds.
    return [
      { name: 'Longest task while 10,000 notes scroll by', ours: Math.min(...longest), bare: 1, goal: 50, unit: 'ms' },
      { name: 'Frames with a blank row in the meantime', ours: blank, bare: 1, goal: 0, unit: 'frames' },
      await scrollWithIcons(browser, address),
    ]
  })
}

/** All that the page does while the list scrolls, in turns, so that a busy machine slows both. */
async function scrollWithIcons(browser: Browser, address: string): Promise<BenchRow> {
  const times: Record<'with' | 'without', number[]> = { with: [], without: [] }
  for (let round = 0; round < 5; round += 1) {
    // `own` is the very array in `times`, so pushing to it fills the result.
    for (const [which, own] of Object.entries(times)) {
      const page = await browser.newPage({ viewport: { width: 300, height: 800 } })
      await page.goto(which === 'with' ? `${address}?icons` : address)
      await page.locator('[data-note-id]').first().waitFor()
      await page.waitForTimeout(500)
      const inspector = await page.context().newCDPSession(page)
      // The browser gathers these metrics only once they are enabled for the session.
      await inspector.send('Performance.enable')
      const busy = async () => {
        const { metrics } = await inspector.send('Performance.getMetrics')
        // `TaskDuration` is a running total in seconds. Multiplied by 1000 and taken before and
        // after the scrolling, it gives the milliseconds in between.
        return (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? 0) * 1000
      }
      const before = await busy()
      await page.evaluate(async () => {
        const list = document.querySelector('[role="listbox"]') as HTMLElement
        for (let frame = 0; frame < 300; frame += 1) {
          // 300 frames of 120 pixels make 36,000 pixels, the same way for both sides.
          list.scrollTop += 120
          await new Promise(requestAnimationFrame)
        }
      })
      own.push((await busy()) - before)
      await page.close()
    }
  }
  const name = 'Scrolling notes of which half have icons, beside notes without'
  return { name, ours: Math.min(...times.with), bare: Math.min(...times.without), goal: 1.05, unit: 'ms' }
}

async function scrollThrough() {
  const list = document.querySelector('[role="listbox"]') as HTMLElement
  const ticks = new MessageChannel()
  let last = performance.now()
  let longestTask = 0
  // Each message sends the next, so one is nearly always waiting. The time between two of them is
  // how long other work kept the thread from it.
  ticks.port1.onmessage = () => {
    const now = performance.now()
    longestTask = Math.max(longestTask, now - last)
    last = now
    ticks.port2.postMessage(null)
  }
  ticks.port2.postMessage(null)

  let blankFrames = 0
  for (let frame = 0; frame < 600; frame += 1) {
    // Frames 99, 199 and so on jump by 90,000 pixels, to where no card was drawn before; the
    // others go on by 450. The browser stops at the end of the list by itself.
    list.scrollTop += frame % 100 === 99 ? 90_000 : 450
    // The list hears of it at the start of the next frame; what stands there then is what gets drawn.
    await new Promise(requestAnimationFrame)
    const box = list.getBoundingClientRect()
    const cards = [...list.querySelectorAll('[data-note-id]')].map((card) => card.getBoundingClientRect())
    // With no cards at all this is Infinity, which is below any edge, so such a frame counts as
    // blank.
    const top = Math.min(...cards.map(({ top }) => top))
    const bottom = Math.max(...cards.map(({ bottom }) => bottom))
    const isAtEnd = list.scrollTop + list.clientHeight >= list.scrollHeight - 200
    // Gaps of up to 8 pixels are allowed. Near the end the last card may stop short of the lower
    // edge, so only the upper one is checked there.
    if (top > box.top + 8 || (bottom < box.bottom - 8 && !isAtEnd)) blankFrames += 1
  }
  // Ends the chain of messages, which would otherwise keep the thread busy for as long as the page
  // is open.
  ticks.port1.close()
  return { longestTask, blankFrames }
}
