/*
 * Checks the parts of the application that depend on its version, on a release server or on the
 * options of the server start. Answers are replaced in the browser where that is enough, a small
 * local HTTP server plays the release server, and two tests restart the application with other
 * options. The world is shared and the tests run in order, so a restart also affects the tests
 * after it. The last test therefore ends with the web pages enabled.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note } from '@/api/records'
import packageInfo from '../package.json' with { type: 'json' }
import { createWorld, editor, openNewNote, type World } from './world'

let world: World
beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

/**
 * A dialog in front of the page would block the click on the button, so this also fails if
 * something unexpected has opened.
 */
async function openSettings(page: Page, tab: string): Promise<void> {
  await page.getByRole('button', { name: 'Settings', exact: true }).click()
  await page.getByRole('tab', { name: tab }).click()
}

it('shows the release notes of a version once', async () => {
  // Without a saved browser state, nothing records that the notes of this version were seen.
  const page = await world.open({ storageState: undefined })
  const news = page.getByRole('dialog', { name: "What's New" })
  await news.getByText(`v${packageInfo.version}`, { exact: true }).waitFor()
  await news.getByText('NEW', { exact: true }).waitFor()
  await page.keyboard.press('Escape')
  await news.waitFor({ state: 'detached' })
  // The clock is installed for the whole context and so applies to the page opened next. There, 60
  // seconds pass at once, enough for a delayed dialog to appear.
  await page.context().clock.install()
  const beside = await world.openBeside(page)
  await beside.getByRole('button', { name: 'Settings', exact: true }).waitFor()
  await beside.clock.runFor(60_000)
  // Not shown before or next to this dialog.
  await openSettings(beside, 'About')
  // The settings are a dialog themselves, so a count of 1 means that the news is not open.
  expect(await beside.getByRole('dialog').count()).toBe(1)
})

it('offers an update to an open page, and reloads it after the latest text was saved', async () => {
  const { page, note } = await openNewNote(world, 'Open for days', 'markdown')
  await page.route('**/api/version', (route) => route.fulfill({ json: { appVersion: '99.0.0' } }))
  // The event makes the page look for a new version now, as if the user had come back to it.
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  const reload = page.getByRole('status').getByRole('button', { name: 'Reload' })
  await reload.waitFor()
  // The connection is slow.
  let isStored = false
  // Requests that change the note take 1.5 seconds longer, so the click on the reload button comes
  // while the text is still unsaved. Reading is not delayed.
  await page.route(`**/api/notes/${note.id}**`, async (route) => {
    if (route.request().method() !== 'GET') await new Promise((resolve) => setTimeout(resolve, 1500))
    await route.continue()
  })
  // The server is asked at the moment of the navigation. If the page reloaded before saving, the
  // value would stay false, because no later navigation corrects it, and the poll below would time
  // out.
  page.on('framenavigated', async () => {
    isStored = (await world.request<Note>(`/notes/${note.id}`)).contentText.includes('Typed a moment ago')
  })
  await editor(page).click()
  await page.keyboard.type('Typed a moment ago')
  await reload.click()
  await expect.poll(() => isStored, { timeout: 15_000 }).toBe(true)
  await page.getByRole('button', { name: 'Settings', exact: true }).waitFor()
  // The replaced version answer still applies after the reload, yet the offer must not be there
  // again when the page is ready.
  expect(await reload.count()).toBe(0)
})

it('offers the clients of the latest release, and says so when it can’t', async () => {
  // One file has a web address, while the other file and the release page have script addresses.
  // The first must become a link, and no link may contain the others.
  const release = {
    tag_name: 'v9.1.0',
    html_url: 'javascript:alert(1)',
    assets: [
      { name: 'Sorna-9.1.0.apk', size: 1536, browser_download_url: 'https://releases.example/Sorna-9.1.0.apk' },
      { name: 'Sorna-9.1.0.exe', size: 1536, browser_download_url: 'javascript:alert(1)' },
    ],
  }
  // Port 0 lets the system choose a free port. It is known only once the server listens, hence the
  // wait before the address is read.
  const host = createServer((_, response) => response.end(JSON.stringify(release))).listen(0, '127.0.0.1')
  await new Promise((done) => host.once('listening', done))
  const sornaReleases = `http://127.0.0.1:${(host.address() as AddressInfo).port}/latest`

  const page = await world.open()
  await page.getByRole('button', { name: 'Settings', exact: true }).click()
  await page.getByRole('tab', { name: 'About' }).waitFor()
  // Counting doesn't wait, and a dialog that is not drawn yet would also give 0. This is why the
  // About tab is awaited first.
  expect(await page.getByRole('tab', { name: 'Downloads' }).count()).toBe(0)

  await world.stopServer()
  await world.startServer({ SORNA_RELEASES: sornaReleases })
  await page.reload()
  await openSettings(page, 'Downloads')
  const link = page.getByRole('link', { name: 'Download Sorna-9.1.0.apk' })
  expect(await link.getAttribute('href')).toBe('https://releases.example/Sorna-9.1.0.apk')
  expect(await page.locator('[href^="javascript"]').count()).toBe(0)

  // Closing alone lets active connections go on, so they are cut first. From here on, nothing
  // answers at the release address.
  host.closeAllConnections()
  host.close()
  // A new process has none of the earlier answer in memory, so the refresh has to try the address
  // that no longer answers.
  await world.stopServer()
  await world.startServer({ SORNA_RELEASES: sornaReleases })
  await page.getByRole('button', { name: 'Refresh' }).click()
  await page.getByText('The release server could not be reached').waitFor()
})

it('disables the web pages after confirmation, and a server started for this enables them again', async () => {
  const page = await world.open()
  await openSettings(page, 'Switches')
  const closes = page.getByRole('switch', { name: 'Turn off the web interface' })
  await closes.click()
  await page.getByRole('button', { name: 'Cancel' }).click()
  expect(await closes.isChecked()).toBe(false)
  await closes.click()
  await page.getByRole('button', { name: 'Turn off', exact: true }).click()
  // The setting is stored as the text false, not as a boolean, and may arrive a little after the
  // click.
  await expect
    .poll(() => world.request<{ web_ui_enabled: string }>('/settings'), { timeout: 15_000 })
    .toMatchObject({ web_ui_enabled: 'false' })
  await page.reload()
  const notice = page.getByRole('heading', { name: /web/i })
  await notice.waitFor()
  // These links don't exist, and still the notice has to appear instead of a message about an
  // unknown link.
  for (const path of ['/share/unknown', '/notebook-share/unknown']) {
    await page.goto(world.url + path)
    await notice.waitFor()
  }
  // The public space remains open while the other pages are turned off.
  await page.goto(`${world.url}/public`)
  await page.getByRole('heading', { name: 'Public space' }).waitFor()
  await page.goto(world.url)
  await notice.waitFor()

  await world.stopServer()
  // The test doesn't change the stored setting back, so the start option has to take precedence
  // over it.
  await world.startServer({ SORNA_WEB_UI: 'on' })
  await page.reload()
  await page.getByRole('button', { name: 'Settings', exact: true }).waitFor()
})
