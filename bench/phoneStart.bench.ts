/*
 * Measures how soon a phone shows its first note, with a small account and then a large one. One
 * user is filled up in steps through the import, and for each size the page is opened in turns
 * with its startup layer and without. Each opening has a new browser context with a slowed line,
 * and the page itself marks the moment at which the note appears. The median of each side makes
 * the row.
 */
import type { Browser } from 'playwright-core'
import packageInfo from '../package.json' with { type: 'json' }
import { withServer } from './benchPage'
import type { BenchRow } from './run'

const rounds = 7
const delay = 150

/** From the address to the first note on a phone's page, on a slow line, beside a page that asks for each list by itself. */
export function rows(): Promise<BenchRow[]> {
  return withServer(undefined, async (browser, server) => {
    const user = await server.signIn()
    const result: BenchRow[] = []
    let made = 0
    for (const notes of [100, 10_000]) {
      // `made` carries over between the sizes: after the first 100 notes only 9,900 more are sent,
      // in nine batches of 1,000 and one of 900.
      while (made < notes) {
        const size = Math.min(notes - made, 1000)
        const some = Array.from({ length: size }, (_, index) => ({
          title: `Note ${made + index}`,
          content: 'A line about the weather. '.repeat(12),
          notebookName: `Folder ${index % 50}`,
        }))
        await user.ask('/export/import', { method: 'POST', body: { notes: some } })
        made += size
      }
      const times = { ours: [] as number[], bare: [] as number[] }
      for (let round = 0; round < rounds; round += 1) {
        const sides = ['ours', 'bare'] as const
        // Even rounds begin with the bare side and odd ones with ours, so neither gains from
        // always coming second.
        for (const side of round % 2 ? sides : [...sides].reverse()) {
          times[side].push(await firstNote(browser, server.url, user.token, side === 'ours'))
        }
      }
      result.push({
        name: `First list on a phone, ${notes.toLocaleString('en')} notes, ${delay} ms of delay`,
        ours: middle(times.ours),
        bare: middle(times.bare),
        goal: 1.1,
        unit: 'ms',
      })
    }
    return result
  })
}

async function firstNote(browser: Browser, address: string, token: string, hasRecord: boolean): Promise<number> {
  // A new context has no storage and no cache from an earlier opening, so each one starts cold.
  const context = await browser.newContext({ viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true })
  const page = await context.newPage()
  const line = await context.newCDPSession(page)
  // Has to be sent before the page is opened. -1 leaves the throughput unlimited, so that only the
  // delay is added.
  await line.send('Network.emulateNetworkConditions', {
    offline: false,
    latency: delay,
    downloadThroughput: -1,
    uploadThroughput: -1,
  })
  const remembered = { 'sorna-token': token, 'sorna-seen-version': packageInfo.version }
  // Runs before the scripts of the page, which therefore find the token when they start. The
  // values are passed as an argument, because the function cannot reach the variables around it
  // once it is in the browser.
  await page.addInitScript(
    ({ remembered, hasRecord }) => {
      for (const [key, value] of Object.entries(remembered)) localStorage.setItem(key, value)
      // As if the layer were there already: then none is put in.
      if (!hasRecord) Object.assign(window, { __sornaMobileWebStartupBridgeInstalled: true })
      // Watches the whole document, since there is no body yet at this point. The mark is set as
      // soon as the card is added, so the time that Playwright takes to notice it is left out.
      new MutationObserver((_, observer) => {
        if (!document.querySelector('[data-note-id]')) return
        observer.disconnect()
        performance.mark('first-note')
      }).observe(document, { childList: true, subtree: true })
    },
    { remembered, hasRecord },
  )
  await page.goto(address)
  await page.locator('[data-note-id]').first().waitFor()
  // `startTime` counts from the start of the navigation. A missing mark would give 0.
  const time = await page.evaluate(() => performance.getEntriesByName('first-note')[0]?.startTime ?? 0)
  await context.close()
  return time
}

/**
 * Sorts the array in place. Of seven times it takes index 3, the fourth; an empty array gives 0.
 */
const middle = (times: number[]) => times.sort((a, b) => a - b)[Math.floor(times.length / 2)] ?? 0
