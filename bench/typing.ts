import type { Browser } from 'playwright-core'
import { openBenchTab, withBenchPage } from './benchPage'
import type { BenchRow } from './run'

const keys = 40
const rounds = 5

export interface TypingBench {
  name: string
  /** A page of this folder; with `?bare` it shows the twin. */
  page: string
  /** What else the page has to know. */
  search?: string
  /** A text in the line to type in. */
  line: string
  goal: number
}

/** What a key costs, in an editor and in its bare twin: everything the page does for it, down to the pixels. */
export function measureTyping({ name, page, search = '', line, goal }: TypingBench): Promise<BenchRow> {
  return withBenchPage(page, async (browser, address) => {
    const ours: number[] = []
    const bare: number[] = []
    // In turns, so that a busy machine slows both.
    for (let round = 0; round < rounds; round += 1) {
      ours.push(await timePerKey(browser, `${address}${search && `?${search}`}`, line))
      bare.push(await timePerKey(browser, `${address}?bare${search && `&${search}`}`, line))
    }
    return { name, ours: middle(ours), bare: middle(bare), goal, unit: 'ms' }
  })
}

export const middle = (values: number[]) => values.sort((a, b) => a - b)[Math.floor(values.length / 2)] as number

async function timePerKey(browser: Browser, address: string, line: string): Promise<number> {
  const page = await openBenchTab(browser)
  await page.goto(address)
  await page.getByText(line).click()
  await page.keyboard.type('warm up')
  await page.waitForTimeout(1500)
  const devTools = await page.context().newCDPSession(page)
  // The time that the page's own thread has worked, not that in which others had the processor.
  await devTools.send('Performance.enable', { timeDomain: 'threadTicks' })
  const busyTime = async () => {
    const { metrics } = await devTools.send('Performance.getMetrics')
    return (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? 0) * 1000
  }
  const before = await busyTime()
  for (let key = 0; key < keys; key += 1) await page.keyboard.press('x')
  const time = ((await busyTime()) - before) / keys
  await page.close()
  return time
}
