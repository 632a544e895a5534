/*
 * Drives the app in a browser, twice on a phone-sized touch page and once in two desktop windows
 * side by side. The tests share one world, created before the first and closed after the last, so
 * what one test makes is still there for the next. Each test prepares folders and notes by
 * requests and only then opens a page, which therefore finds them when it loads.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, Notebook } from '@/api/records'
import { createWorld, type World } from './world'

let world: World
/**
 * Given to polls that wait for something to be opened, saved or passed on. Polls without it have
 * to succeed within Vitest's default of one second.
 */
const patient = { timeout: 15_000 }
const picture =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

/**
 * `more` is spread into the request body beside the name; the tests use it for `parentId` and
 * `icon`.
 */
const makeFolder = (name: string, more: object = {}) =>
  world.request<Notebook>('/notebooks', { method: 'POST', body: { name, ...more } })

const makeNote = (notebookId: string, title: string) =>
  world.request<Note>('/notes', { method: 'POST', body: { notebookId, title } })

it('opens a nested locked folder on a phone, and shows recently opened notes first', async () => {
  const folder = await makeFolder('Letters')
  await makeFolder('To Mia', { parentId: folder.id })
  await makeNote(folder.id, 'An older letter')
  // The password is set last, when the inner folder and the note already exist, so that neither
  // request has to deal with a locked folder.
  await world.request(`/knowledge-tree/nodes/notebook:${folder.id}/password`, {
    method: 'PUT',
    body: { newPassword: 'sealing wax' },
  })
  const page = await world.open({ viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true })
  const openDrawer = () => page.getByRole('button', { name: 'Open menu' }).tap()
  // A tree item can contain several buttons, so the first one is taken. `tap` needs a page opened
  // with `hasTouch`.
  const enter = (name: string) => page.getByRole('treeitem', { name }).getByRole('button').first().tap()
  await openDrawer()
  await enter('Letters')
  await page.getByRole('textbox', { name: 'Password' }).fill('sealing wax')
  await page.keyboard.press('Enter')
  await enter('To Mia')
  await page.getByRole('button', { name: 'Create in "To Mia"' }).tap()
  await page.getByRole('menuitem', { name: 'Rich text note' }).tap()
  await page.getByRole('textbox', { name: 'Name of the new item' }).fill('Summer')
  await page.keyboard.press('Enter')
  await expect.poll(() => page.locator('.note-sheet textarea').first().inputValue(), patient).toBe('Summer')

  await page.getByRole('button', { name: 'Back', exact: true }).tap()
  // The menu's button takes its place, where a faster tap would be the second one of a double tap.
  await page.waitForTimeout(500)
  // "Summer" has just been created and opened in the page, while "An older letter" was only made
  // by a request. Recent must therefore begin with "Summer".
  await openDrawer()
  await page.getByRole('tab', { name: 'Recent' }).tap()
  await expect.poll(() => page.getByRole('treeitem').first().getAttribute('aria-label'), patient).toBe('Summer')

  await page.getByRole('button', { name: 'Settings' }).tap()
  await page.getByRole('tab', { name: 'Switches' }).tap()
  await page.getByRole('switch', { name: 'Tree view on mobile' }).tap()
  await page.keyboard.press('Escape')
  // The `expanded` filter matches only an item marked as expanded, so a mere "Letters" entry
  // without its open branch does not end the wait.
  await page.getByRole('treeitem', { name: 'Letters', expanded: true }).waitFor()
})

it('scrolls the note list by a swipe over a handle, moves a held note, and keeps its place behind an open note', async () => {
  const folder = await makeFolder('Seeds')
  // Twenty notes make the list longer than the screen, so there is something to scroll.
  for (let number = 1; number <= 20; number += 1) await makeNote(folder.id, `Seed ${number}`)
  const page = await world.open({ viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true })
  const cards = page.getByRole('option')
  const getTitles = () => cards.locator('.note-card-title').allInnerTexts()
  const getScroll = () => page.locator('#note-list').evaluate(({ scrollTop }) => scrollTop)
  // Playwright's own touchscreen can only tap. Swiping and holding need separate touch events,
  // which are sent through Chromium's DevTools protocol.
  const devTools = await page.context().newCDPSession(page)
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...points: { x: number; y: number }[]) =>
    devTools.send('Input.dispatchTouchEvent', { type, touchPoints: points })
  // Continues a touch that the caller has started, in ten equal steps, and lifts the finger. From
  // 500 to 100, for instance, it passes 460, 420 and so on down to 100. `touchEnd` is sent without
  // points, as the protocol demands.
  const move = async (x: number, from: number, to: number) => {
    for (let step = 1; step <= 10; step += 1) await touch('touchMove', { x, y: from + ((to - from) * step) / 10 })
    await touch('touchEnd')
  }
  await cards.nth(6).waitFor()
  const titles = await getTitles()
  const grip = await cards.nth(5).locator('[data-drag-handle]').boundingBox()
  const [x, y] = [(grip?.x ?? 0) + 5, (grip?.y ?? 0) + 6]
  await touch('touchStart', { x, y })
  // The finger moves at once, without resting on the handle first. That has to count as a swipe,
  // so the list scrolls and the order of the titles stays the same.
  await move(x, y, y - 400)
  await expect.poll(getScroll).toBeGreaterThan(200)
  expect(await getTitles()).toEqual(titles)

  // A tap on a list that still glides only stops it.
  const isStill = async () => (await getScroll()) === (await page.waitForTimeout(200).then(getScroll))
  // `isStill` reads the offset, waits 200 ms and reads it again. The poll repeats this until both
  // readings agree.
  await expect.poll(isStill).toBe(true)
  await cards.nth(8).tap()
  // Read after the tap, because Playwright may scroll a card into view before tapping it. The
  // check for more than 100 rules out a list at its top, where a lost position would go unnoticed.
  const scroll = await getScroll()
  expect(scroll).toBeGreaterThan(100)
  await page.getByRole('button', { name: 'Back', exact: true }).tap()
  await cards.nth(8).waitFor()
  expect(await getScroll()).toBe(scroll)

  await page.locator('#note-list').evaluate((list) => list.scrollTo(0, 0))
  const top = (await cards.first().boundingBox())?.y ?? 0
  // This time the finger rests until the card is half transparent, the sign that it has been
  // picked up. Moving earlier would scroll the list, as above.
  await touch('touchStart', { x, y: top + 17 })
  await expect.poll(() => cards.first().evaluate((card) => getComputedStyle(card).opacity)).toBe('0.5')
  await move(x, top + 17, top + 180)
  // The first card was dragged 163 px down, past the second one only: A, B, C becomes B, A, C.
  await expect.poll(getTitles).toEqual([titles[1], titles[0], ...titles.slice(2)])
})

it('shows a note’s new icon in the other window, including an imported image', async () => {
  const folder = await makeFolder('Kitchen', { icon: picture })
  const note = await makeNote(folder.id, 'Menu')
  const page = await world.open()
  const beside = await world.openBeside(page)
  const card = (window: Page) => window.locator(`[data-note-id="${note.id}"]`)
  // The other window must already show the note before the icon changes. Otherwise it could load
  // the new icon with the list, and the test would not show that a change reaches an open window.
  await card(beside).waitFor()
  expect(await page.getByRole('treeitem', { name: 'Kitchen' }).locator('img').getAttribute('src')).toBe(picture)
  await card(page).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Set icon' }).click()
  const dialog = page.getByRole('dialog', { name: 'Set note icon' })
  await dialog.getByRole('button', { name: '🚀' }).click()
  await dialog.getByRole('button', { name: 'Save' }).click()
  await expect.poll(() => card(beside).getByRole('img', { name: 'Set icon' }).textContent(), patient).toBe('🚀')
})
