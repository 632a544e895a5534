/*
 * Times a key in the middle of a long note, alone and with search results or annotations on it,
 * and then how long the note takes to open. The measurements run one after another.
 */
import { openBenchTab, withBenchPage } from './benchPage'
import type { BenchRow } from './run'
import { measureTyping, middle } from './typing'

const page = 'richText.html'
const rounds = 5

export const rows = async () => [
  await measureTyping({ name: 'A key in a note of 5,000 blocks', page, line: 'Line 2500 of', goal: 1.1 }),
  await measureTyping({
    name: 'A key there with 1,000 places found',
    page,
    search: 'search',
    line: 'Line 2500 of',
    goal: 1.5,
  }),
  await measureTyping({
    name: 'A key there with 200 annotations',
    page,
    search: 'annotations',
    line: 'Line 2500 of',
    goal: 1.2,
  }),
  await measureOpening(),
]

function measureOpening(): Promise<BenchRow> {
  return withBenchPage(page, async (browser, address) => {
    const open = async (url: string) => {
      // A new tab for each opening, so that nothing stays from the last one.
      const tab = await openBenchTab(browser)
      await tab.goto(url)
      // The page holds a promise here, and `evaluate` waits until it is settled.
      const time = await tab.evaluate(() => window.opened)
      await tab.close()
      return time
    }
    const ours: number[] = []
    const bare: number[] = []
    // Both sides take turns, so a slow spell of the machine meets both.
    for (let round = 0; round < rounds; round += 1) {
      ours.push(await open(address))
      bare.push(await open(`${address}?bare`))
    }
    return { name: 'Opening that note', ours: middle(ours), bare: middle(bare), goal: 1.15, unit: 'ms' }
  })
}
