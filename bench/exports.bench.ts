/*
 * Measures both halves of an export. The conversion to Markdown runs in a browser page, which also
 * reports its longest task. The packing runs on a test server, where one note is saved over and
 * over, first in quiet and then while a large job is under way. What counts there is how long the
 * saves wait, not how long the job takes.
 */
import { startTestServer } from '../server/tests/testServer'
import { withBenchPage } from './benchPage'
import type { BenchRow } from './run'

const noteCount = 5000
const packed = 20_000

/** A space on its way out: in the page that converts it, and on the server that packs it. */
export const rows = async (): Promise<BenchRow[]> => [...(await converting()), await packing()]

function converting(): Promise<BenchRow[]> {
  return withBenchPage('exports.html', async (browser, address) => {
    const page = await browser.newPage()
    await page.goto(address)
    const { longestTask, ...times } = await page.evaluate(
      (count) =>
        (
          window as unknown as {
            measureExport(count: number): Promise<{ ours: number; bare: number; longestTask: number }>
          }
        ).measureExport(count),
      noteCount,
    )
    // For the longest task bare is 1, so ours divided by bare is simply the number of
    // milliseconds.
    return [
      {
        name: `${noteCount} notes of rich text become Markdown, beside the bare conversion`,
        ...times,
        goal: 1.3,
        unit: 'ms',
      },
      { name: 'The page stands still meanwhile', ours: longestTask, bare: 1, goal: 100, unit: 'ms' },
    ]
  })
}

async function packing(): Promise<BenchRow> {
  const server = await startTestServer()
  try {
    const user = await server.signIn()
    const { body: note } = await user.ask<{ id: string; version: number }>('/notes', { method: 'POST', body: {} })
    let { version } = note
    // Each save takes the version from the last reply and sends it with the next, so the saves
    // must run one at a time.
    const save = async () => {
      const start = performance.now()
      const body = { version, content: `text ${start}`, contentText: `text ${start}` }
      version = (await user.ask<{ version: number }>(`/notes/${note.id}`, { method: 'PUT', body })).body.version
      return performance.now() - start
    }
    // Stops after 400 saves or as soon as isOver says so. The question is asked between saves,
    // outside their measured time. If it is over before the first save, the result is 0.
    const middleOf = async (isOver: () => Promise<boolean> | boolean) => {
      const times: number[] = []
      while (times.length < 400 && !(await isOver())) times.push(await save())
      return times.sort((a, b) => a - b)[Math.floor(times.length / 2)] ?? 0
    }
    // A first run whose result is dropped, so that the quiet measure does not include the server
    // warming up.
    await middleOf(() => false)
    const bare = await middleOf(() => false)

    const text = 'A line about the weather, the harbour and what to buy for dinner.\n'.repeat(80)
    const record = { notebookName: 'All', createdAt: '', updatedAt: '', markdown: text, inlineAssets: [] }
    const notes = Array.from({ length: packed }, (_, index) => ({ ...record, title: `Note ${index}` }))
    const path = '/export/markdown-package/jobs'
    const { body } = await user.ask<{ job: { id: string } }>(path, { method: 'POST', body: { notes } })
    // Any state but done lets the saves go on, until the limit of 400 ends them.
    const isOver = async () => {
      const look = await user.ask<{ job: { state: string } }>(`${path}/${body.job.id}`)
      return look.body.job.state === 'done'
    }
    const ours = await middleOf(isOver)
    return { name: `Saving a note while ${packed} are packed`, ours, bare, goal: 2, unit: 'ms' }
  } finally {
    await server.close()
  }
}
