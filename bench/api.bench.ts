/*
 * Fills a fresh server with a thousand notes and lets a page in the browser time how it reads
 * them. The page does the timing itself and gives back a pair of ours and bare for single notes
 * and for the list, which become the rows here.
 */
import { withServer } from './benchPage'
import type { BenchRow } from './run'

const noteCount = 1000
const text = 'A line about the weather, the harbour and what to buy for dinner.\n'

/** Reading notes as every screen does, beside the browser asking for the same addresses. */
export function rows(): Promise<BenchRow[]> {
  return withServer('api.html', async (browser, server) => {
    const user = await server.signIn()
    const notes = Array.from({ length: noteCount }, (_, index) => {
      const content = `${index}\n${text.repeat(50)}`
      return { title: `Note ${index}`, content, contentText: content, contentFormat: 'markdown' }
    })
    await user.ask('/export/import', { method: 'POST', body: { notes } })
    const page = await browser.newPage()
    // An init script runs before the page's own scripts, so the token is already stored when the
    // client starts.
    await page.addInitScript((token) => localStorage.setItem('sorna-token', token), user.token)
    await page.goto(`${server.url}/bench/api.html`)
    const { each, list } = await page.evaluate(() => window.measure())
    return [
      { name: 'Reading 50 notes, one after another', ...each, goal: 1.3, unit: 'ms' },
      { name: `Reading a list of ${noteCount.toLocaleString('en')} notes`, ...list, goal: 1.3, unit: 'ms' },
    ]
  })
}
