import { withBenchPage } from './benchPage'
import type { BenchRow } from './run'
import { middle } from './typing'

interface Times {
  ours: number
  bare: number
}

const rounds = 10
const words = ['n', 'no', 'note 1', 'note 12', 'folder', 'note 77', 'o']

/** The tree level by level, with 10,000 nodes, beside the bare drawing of the rows that it shows. */
export function rows(): Promise<BenchRow[]> {
  return withBenchPage('navigator.html', async (browser, address) => {
    const page = await browser.newPage({ viewport: { width: 1000, height: 800 } })
    await page.goto(address)
    await page.locator('#root [data-knowledge-tree-node-id]').first().waitFor()
    const call = (name: 'key' | 'step', text?: string) =>
      page.evaluate(
        ([name, text]) =>
          (window as unknown as Record<string, (text?: string) => Promise<Times>>)[name as string]?.(text),
        [name, text],
      ) as Promise<Times>
    const keys: Times[] = []
    const steps: Times[] = []
    for (let round = 0; round < rounds; round += 1) {
      for (const word of words) keys.push(await call('key', word))
      await call('key', '')
      // As often as keys: a few steps alone would tell more of what else the machine has to do.
      for (let turn = 0; turn < words.length; turn += 1) {
        steps.push(await call('step'))
        await call('step')
      }
    }
    const row = (name: string, times: Times[]): BenchRow => ({
      name,
      ours: middle(times.map(({ ours }) => ours)),
      bare: middle(times.map(({ bare }) => bare)),
      goal: 1.5,
      unit: 'ms',
    })
    return [
      row('A key in the search of 10,000 nodes, beside drawing the same rows', keys),
      row('A step into a folder among 10,000 nodes, beside drawing the same rows', steps),
    ]
  })
}
