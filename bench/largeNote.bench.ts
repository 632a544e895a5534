/*
 * Opens a very large Markdown note in the app's editor and in a bare one, by turns, and compares
 * the middle times of eleven rounds. Each opening gets a tab of its own, so nothing is left over
 * from the one before.
 */
import type { Browser } from 'playwright-core'
import { openBenchTab, withBenchPage } from './benchPage'
import { middle } from './typing'

const rounds = 11

export const rows = () =>
  withBenchPage('largeNote.html', async (browser, address) => {
    const ours: number[] = []
    const bare: number[] = []
    for (let round = 0; round < rounds; round += 1) {
      ours.push(await open(browser, address))
      bare.push(await open(browser, `${address}?bare`))
    }
    const name = 'Opening a Markdown note of 750,000 characters'
    return [{ name, ours: middle(ours), bare: middle(bare), goal: 1.3, unit: 'ms' as const }]
  })

async function open(browser: Browser, address: string): Promise<number> {
  const page = await openBenchTab(browser)
  // A phone's pace: at full speed one would measure how long the screen takes to refresh.
  const devTools = await page.context().newCDPSession(page)
  await devTools.send('Emulation.setCPUThrottlingRate', { rate: 6 })
  await page.goto(address)
  // The page keeps a promise here, and evaluate waits until it is fulfilled.
  const time = await page.evaluate(() => window.opened)
  await page.close()
  return time
}
