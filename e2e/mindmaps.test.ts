/*
 * Tests mind maps in the browser, with the stress on changes that meet an unreachable server, a
 * second window or a killed browser. The tests share one world and one server, so each works on a
 * map with its own title, and those that stop the server start it again before they end. Edits are
 * made by keyboard, mostly Tab for a child, text, and Enter to finish. The stored map, read by
 * request, then shows what really arrived.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { MindMap } from '@/api/records'
import { createWorld, fetchAhead, restartBrowser, signIn, startBrowser, untilOnDisk, type World } from './world'

let world: World
beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

const patient = { timeout: 15_000 }
const nodes = (page: Page) => page.locator('[data-mindmap-node-id]')
const openMaps = (page: Page) => page.getByRole('button', { name: 'Mind Maps', exact: true }).first().click()
/**
 * The title only has to begin the button's name, which may go on with other text. It becomes part
 * of a regular expression, so titles here must not contain characters with a meaning there.
 */
const openMap = (page: Page, title: string) =>
  page
    .getByRole('button', { name: new RegExp(`^${title}`) })
    .first()
    .click()

it('edits a map by keyboard, and keeps offline changes', async () => {
  const page = await world.open()
  await openMaps(page)
  await page.getByRole('button', { name: 'New Mind Map' }).first().click()
  await page.getByRole('button', { name: /Project Plan/ }).click()
  await page.locator('[data-mindmap-node-id=n1]').click()
  // The first Enter ends editing, the second adds a sibling; Tab adds a child directly.
  for (const keys of ['Tab', 'Happy users', 'Enter', 'Enter', 'Quick', 'Tab', 'Under 100 ms', 'Enter']) {
    if (keys === 'Tab' || keys === 'Enter') await page.keyboard.press(keys)
    else await page.keyboard.type(keys)
  }
  await page.getByText('Saved', { exact: true }).waitFor()
  expect(await nodes(page).count()).toBe(14)

  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await page.evaluate(() => navigator.clipboard.writeText('several\nlines'))
  await page.keyboard.press('F2')
  const field = nodes(page).getByRole('textbox')
  // F2 opens the last node with its text selected, so pasting replaces it and turns the line break
  // into a space. Undo within the field brings the old text back, and Shift+Enter must not add a
  // line.
  for (const [key, text] of [
    ['Control+v', 'several lines'],
    ['Control+z', 'Under 100 ms'],
    ['Shift+Enter', 'Under 100 ms'],
  ] as const) {
    await page.keyboard.press(key)
    expect(await field.inputValue()).toBe(text)
  }
  await page.keyboard.press('Enter')

  // Deletes and restores the node selected in the outline.
  await page.getByRole('button', { name: 'Outline' }).click()
  await page.getByRole('button', { name: 'Quick', exact: true }).click()
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Quick', exact: true }).click()
  await page.locator('[data-mindmap-node-id=root]').hover()
  await nodes(page).filter({ hasText: 'Quick' }).click()
  await page.keyboard.press('Delete')
  // "Quick" takes its child with it, so 14 nodes become 12, and a single undo has to restore both.
  await expect.poll(() => nodes(page).count(), patient).toBe(12)
  await page.keyboard.press('Control+z')
  await expect.poll(() => nodes(page).count(), patient).toBe(14)

  await page.getByText('Saved', { exact: true }).waitFor()
  // Leaves the server stopped, so the caller has to start it again. The wait for "Not saved yet"
  // makes sure the change is still unsent when the test goes on.
  const writeAlone = async (text: string) => {
    await world.stopServer()
    await nodes(page).filter({ hasText: 'Timeline' }).click()
    await page.keyboard.press('Tab')
    await page.keyboard.type(text)
    await page.keyboard.press('Enter')
    await page.getByText('Not saved yet').waitFor()
  }
  await writeAlone('left for the tasks')
  // Leaves the map while its change is unsent. Coming back has to show the new node and send it,
  // though the view that took the input was closed in between.
  await page.getByRole('button', { name: 'Tasks', exact: true }).first().click()
  await world.startServer()
  await openMaps(page)
  await openMap(page, 'Project Plan')
  await nodes(page).filter({ hasText: 'left for the tasks' }).waitFor()
  await page.getByText('Saved', { exact: true }).waitFor({ timeout: 40_000 })

  await writeAlone('written without a server')
  const { context } = { context: page.context() }
  // Closes the page with the server still down, so the change can only survive in the storage of
  // the browser context. That is why the new page is opened in the same context.
  await page.close()
  await world.startServer()
  const again = await context.newPage()
  await again.goto(world.url)
  // Opens just the list, not the map: the kept change has to be sent without the user going back
  // to it.
  await openMaps(again)
  const stored = async () => {
    // Takes the first map of the list, which relies on this test running before the others create
    // theirs.
    const [map] = await world.request<MindMap[]>('/mindmaps')
    return (await world.request<MindMap>(`/mindmaps/${map!.id}`)).data
  }
  await expect.poll(stored, patient).toContain('written without a server')
})

it('merges changes of two windows to a map, and creates a copy if both edit the same node', async () => {
  const map = await world.request<MindMap>('/mindmaps', { method: 'POST', body: { title: 'Garden' } })
  const page = await world.open()
  // Signs in separately instead of starting signed in, so the two windows act as two clients that
  // meet only through the server.
  const other = await world.open({ signedIn: false })
  await signIn(other)
  for (const window of [page, other]) {
    await openMaps(window)
    await openMap(window, 'Garden')
    await nodes(window).first().click()
  }
  const add = async (window: Page, text: string) => {
    await window.keyboard.press('Tab')
    await window.keyboard.type(text)
    await window.keyboard.press('Enter')
  }
  const stored = async () => (await world.request<MindMap>(`/mindmaps/${map.id}`)).data
  await add(page, 'Beans')
  await nodes(other).filter({ hasText: 'Beans' }).waitFor()
  await add(other, 'Peas')
  await nodes(page).filter({ hasText: 'Peas' }).waitFor()
  await expect.poll(stored, patient).toContain('Peas')
  // Undo only affects the user's own changes.
  for (let steps = 0; steps < 2; steps += 1) await other.keyboard.press('Control+z')
  await nodes(other).filter({ hasText: 'Peas' }).waitFor({ state: 'detached' })
  await expect.poll(stored, patient).not.toContain('Peas')
  expect(await stored()).toContain('Beans')

  await other.close()
  // Starts editing the node. While the field is open, the request below stores another text for
  // the same node, so the Enter that follows meets a newer version it can't be merged with.
  await nodes(page).filter({ hasText: 'Beans' }).dblclick()
  const theirs = (await stored()).replace('Beans', 'Broad beans')
  await world.request(`/mindmaps/${map.id}`, { method: 'PUT', body: { data: theirs } })
  await page.keyboard.type('Runner beans')
  await page.keyboard.press('Enter')
  await page.getByText('Your version is kept as').waitFor(patient)
  // The user's own text moves to a copy whose title starts with "Garden (", and that copy is now
  // shown. The original keeps "Broad beans", the text that was stored first.
  await page.getByRole('heading', { name: /^Garden \(/ }).waitFor()
  const titles = async () => (await world.request<MindMap[]>('/mindmaps')).map(({ title }) => title)
  expect(await titles()).toEqual(expect.arrayContaining(['Garden', expect.stringMatching(/^Garden \(/)]))
  expect(await stored()).toContain('Broad beans')
})

// The two faults fail differently: a stopped server refuses requests at once, while a silent one
// leaves them open, so the app can't wait for an error before it shows its own copy.
it.each(['is stopped', 'keeps silent'])(
  'opens previously opened maps from the list while the server %s',
  async (fault) => {
    // Takes the first word of the fault into the titles, giving "Harbour that is" and "Harbour
    // that keeps", because both runs create their maps on the same server.
    const [first, second] = ['Harbour', 'Lighthouse'].map((name) => `${name} that ${fault.split(' ')[0]}`)
    const create = (title = '') => world.request<MindMap>('/mindmaps', { method: 'POST', body: { title } })
    const map = await create(first)
    await create(second)
    const page = await world.open()
    await openMaps(page)
    for (const title of [first, second]) {
      await openMap(page, title!)
      await page.getByRole('heading', { name: title }).waitFor()
    }
    await fetchAhead(page)
    await page.getByRole('button', { name: 'Tasks', exact: true }).first().click()
    // The route's handler in the other case neither answers nor aborts, so each request to the API
    // just hangs until the routes are removed.
    if (fault === 'is stopped') await world.stopServer()
    else await page.context().route(/\/api\//, () => {})

    await openMaps(page)
    await openMap(page, first!)
    await page.getByRole('heading', { name: first }).waitFor(patient)
    await nodes(page).first().click()
    await page.keyboard.press('Tab')
    await page.keyboard.type('Written alone')
    await page.keyboard.press('Enter')
    // Going to the second map and back shows that the unsent node is kept with its map and not
    // just in the open view.
    await openMap(page, second!)
    await page.getByRole('heading', { name: second }).waitFor(patient)
    await openMap(page, first!)
    await nodes(page).filter({ hasText: 'Written alone' }).waitFor(patient)

    if (fault === 'is stopped') await world.startServer()
    else await page.context().unrouteAll({ behavior: 'ignoreErrors' })
    const stored = async () => (await world.request<MindMap>(`/mindmaps/${map.id}`)).data
    await expect.poll(stored, { timeout: 60_000 }).toContain('Written alone')
  },
)

it('keeps offline changes of two windows after the browser was killed', async () => {
  const map = await world.request<MindMap>('/mindmaps', { method: 'POST', body: { title: 'Cellar' } })
  // The profile lies in a folder on disk, so a second browser can pick up the storage the killed
  // one left behind.
  const profile = await mkdtemp(join(tmpdir(), 'sorna-profile-'))
  const before = await startBrowser(profile)
  await before.page.goto(world.url)
  await signIn(before.page)
  const beside = await world.openBeside(before.page)
  const windows = [before.page, beside]
  for (const window of windows) {
    await openMaps(window)
    await openMap(window, 'Cellar')
    await nodes(window).first().waitFor()
  }
  await world.stopServer()
  for (const [index, window] of windows.entries()) {
    await window.bringToFront()
    await nodes(window).first().click()
    await window.keyboard.press('Tab')
    // The second one is still being edited.
    await window.keyboard.type(index === 0 ? 'Apples' : 'Potatoes')
    if (index === 0) await window.keyboard.press('Enter')
  }
  // The kill gives the browser no chance to write anything more. Both texts have to be on disk
  // before it, or the test would fail for changes that existed only in memory.
  for (const text of ['Apples', 'Potatoes']) await untilOnDisk(beside, text)
  await before.kill()

  // The server has to run before the browser returns, as the test doesn't edit anything again and
  // just waits for the kept changes to arrive.
  await world.startServer()
  const after = await restartBrowser(profile, world)
  const stored = async () => (await world.request<MindMap>(`/mindmaps/${map.id}`)).data
  await expect.poll(stored, patient).toContain('Apples')
  await expect.poll(stored, patient).toContain('Potatoes')
  await after.kill()
  await rm(profile, { recursive: true, force: true })
})

it('asks before deleting a map, which stays deleted despite unsent changes', async () => {
  await world.request<MindMap>('/mindmaps', { method: 'POST', body: { title: 'Passing' } })
  const page = await world.open()
  await openMaps(page)
  await openMap(page, 'Passing')
  // Gives the test control of the page's timers, needed below to let a minute pass at once.
  await page.clock.install()
  await nodes(page).first().click()
  await page.keyboard.press('Tab')
  await page.keyboard.type('Quick')
  const row = page.getByRole('listitem').filter({ hasText: 'Passing' })
  await row.hover()
  await row.getByRole('button', { name: 'Delete mind map' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click()
  // Compares the start of the title, so that a copy saved under a longer name, such as "Passing
  // (…)", would count as well.
  const left = async () =>
    (await world.request<MindMap[]>('/mindmaps')).filter(({ title }) => title.startsWith('Passing'))
  await expect.poll(left).toEqual([])
  // Fires whatever timers are due within a minute, among them any late attempt to save the unsent
  // node. The request that follows gives such an attempt time to reach the server before the list
  // is read again.
  await page.clock.runFor(60_000)
  await page.evaluate(() => fetch('/api/health'))
  expect(await left()).toEqual([])
})

it('keeps the keyboard focus, from the search after opening to the node after a deleted one', async () => {
  const leaf = (text: string) => ({ id: text, text, children: [] })
  // The root, three branches and one leaf below each make seven nodes.
  const branches = ['Soil', 'Seeds', 'Tools'].map((text) => ({ ...leaf(text), children: [leaf(`${text} list`)] }))
  const data = JSON.stringify({ root: { ...leaf('Spring'), children: branches } })
  const { id } = await world.request<MindMap>('/mindmaps', { method: 'POST', body: { title: 'Spring', data } })
  const page = await world.open()
  await openMaps(page)
  await openMap(page, 'Spring')
  await nodes(page).first().waitFor()
  await page.keyboard.press('Control+f')
  await page.getByPlaceholder('Search nodes').waitFor()
  await page.keyboard.type('Seeds')
  await page.keyboard.press('Escape')
  // The search has left "Seeds" selected, and Escape has to return the focus to the map. Only then
  // does Space fold the branch, hiding its one leaf, so 7 becomes 6.
  await page.keyboard.press('Space')
  await expect.poll(() => nodes(page).count(), patient).toBe(6)
  await page.keyboard.press('Space')
  await expect.poll(() => nodes(page).count(), patient).toBe(7)
  // Holding the key pans the map and doesn't collapse nodes.
  const { x, y, height } = (await page.locator('.mindmap-canvas').boundingBox())!
  await page.keyboard.down('Space')
  await page.mouse.move(x + 20, y + height - 20)
  await page.mouse.down()
  await page.mouse.move(x + 60, y + height - 60, { steps: 3 })
  await page.mouse.up()
  await page.keyboard.up('Space')
  expect(await nodes(page).count()).toBe(7)

  await page.keyboard.press('Delete')
  // Goes to the node selected after the deletion without a click. "Spade" has to end up below
  // "Tools", the next branch, behind the leaf it already has.
  await page.keyboard.press('Tab')
  await page.keyboard.type('Spade')
  await page.keyboard.press('Enter')
  const tools = async () =>
    JSON.parse((await world.request<MindMap>(`/mindmaps/${id}`)).data).root.children.map(
      ({ text, children }: { text: string; children: { text: string }[] }) => [
        text,
        ...children.map(({ text }) => text),
      ],
    )
  await expect.poll(tools, patient).toEqual([
    ['Soil', 'Soil list'],
    ['Tools', 'Tools list', 'Spade'],
  ])
})

it('keeps the edited node visible on a phone, even in large maps', async () => {
  await world.request<MindMap>('/mindmaps', { method: 'POST', body: { title: 'Rivers' } })
  const page = await world.open({ viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true })
  await page.getByRole('button', { name: 'Open menu' }).tap()
  await openMaps(page)
  await openMap(page, 'Rivers')
  await nodes(page).first().tap()
  // Each round nests one level deeper, so after a few of them the map is wider than the screen and
  // has to move along with the edited node.
  for (let depth = 1; depth <= 6; depth += 1) {
    await page.keyboard.press('Tab')
    // Checks the field twice, still empty and then with its long text, since it may grow beyond
    // the edge while typing.
    for (const text of ['', `Reach ${depth}, and all that`]) {
      await page.keyboard.type(text)
      // A missing field counts as x = -1, so the check below fails for it instead of passing by
      // accident.
      const { x = -1, width = 0 } = (await nodes(page).locator('textarea').boundingBox()) ?? {}
      expect(x).toBeGreaterThan(0)
      expect(x + width).toBeLessThan(390)
    }
    await page.keyboard.press('Enter')
  }
  // The map has to be moved by its own means. A browser that scrolls the element to show the
  // focused field would leave a value other than 0.
  expect(await page.locator('.mindmap-canvas').evaluate(({ scrollLeft }) => scrollLeft)).toBe(0)
})
