import { withBenchPage } from './benchPage'
import type { BenchRow } from './run'

/** Each frame of an answer that is arriving, beside drawing the whole answer once. */
export function rows(): Promise<BenchRow[]> {
  return withBenchPage('answer.html', async (browser, address) => {
    const page = await browser.newPage()
    await page.goto(address)
    await page.waitForFunction(() => 'measure' in window)
    const { once, longest } = await page.evaluate(() =>
      (window as unknown as { measure(): Promise<{ once: number; longest: number }> }).measure(),
    )
    return [{ name: 'The longest frame of a long answer', ours: longest, bare: once, goal: 1.5, unit: 'ms' }]
  })
}
