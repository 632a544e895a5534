import packageInfo from '../package.json' with { type: 'json' }
import { withServer } from './benchPage'
import type { BenchRow } from './run'

/**
 * The scripts that a signed-in user waits for, as they came over the line. On a touch screen, since elsewhere the
 * editors load right after them.
 */
export function rows(): Promise<BenchRow[]> {
  return withServer(undefined, async (browser, server) => {
    const user = await server.signIn()
    await user.ask('/export/import', { method: 'POST', body: { notes: [{ title: 'First', content: 'Words' }] } })
    const page = await browser.newPage({ hasTouch: true, isMobile: true, viewport: { width: 1280, height: 720 } })
    const remembered = {
      'sorna-token': user.token,
      'sorna-note-workspace-layout': 'three-column',
      'sorna-seen-version': packageInfo.version,
    }
    await page.addInitScript((entries) => {
      for (const [key, value] of Object.entries(entries)) localStorage.setItem(key, value)
      // What is fetched ahead in idle moments keeps nobody waiting.
      window.requestIdleCallback = () => 0
    }, remembered)
    await page.goto(server.url)
    await page.locator('[data-note-id]').first().waitFor()
    await page.waitForLoadState('networkidle')
    const bytes = await page.evaluate(() => {
      const files = performance.getEntriesByType('resource') as PerformanceResourceTiming[]
      return files.filter(({ name }) => name.endsWith('.js')).reduce((sum, file) => sum + file.encodedBodySize, 0)
    })
    return [{ name: 'Scripts of the signed-in start page', ours: bytes / 1000, bare: 1, goal: 240, unit: 'kB' }]
  })
}
