/*
 * Times how soon a long shared note is painted, beside the same finished HTML put straight into
 * the page. Each round opens the real page first and hands the HTML it ended with to the bare one.
 */
import type { Browser } from 'playwright-core'
import { openBenchTab, withBenchPage } from './benchPage'
import type { BenchRow } from './run'
import { middle } from './typing'

const rounds = 5

export const rows = () =>
  withBenchPage('sharedNote.html', async (browser, address) => [
    await measure(browser, `${address}?rich`, 'A shared note of 5,000 blocks'),
    await measure(browser, `${address}?markdown`, 'The same in Markdown, until one can read'),
  ])

async function measure(browser: Browser, address: string, name: string): Promise<BenchRow> {
  const open = async (finished?: string) => {
    const tab = await openBenchTab(browser)
    if (finished) await tab.addInitScript((html) => Object.assign(window, { finished: html }), finished)
    await tab.goto(address)
    const time = await tab.evaluate(() => window.shown)
    // The time is known at the first painting, but the HTML for the bare page must be complete, so
    // this waits for all 5,000 blocks.
    await tab.waitForFunction(() => document.querySelectorAll('#root p, #root h2').length >= 5000)
    const html = await tab.evaluate(() => document.getElementById('root')?.innerHTML ?? '')
    await tab.close()
    return { time, html }
  }
  const ours: number[] = []
  const bare: number[] = []
  for (let round = 0; round < rounds; round += 1) {
    const { time, html } = await open()
    ours.push(time)
    bare.push((await open(html)).time)
  }
  return { name, ours: middle(ours), bare: middle(bare), goal: 1.3, unit: 'ms' }
}
