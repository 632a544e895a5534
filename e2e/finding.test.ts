/*
 * Looks for notes by search dialog, sidebar and phone drawer, and checks that the sign-in page
 * survives a server that is down. Two notes, one with Chinese text and one with English, are
 * stored once and serve all tests. The tests only read them, and the last one counts them, so a
 * test that adds a note would break that count. The same test stops the server and starts it again
 * before it ends.
 */
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import type { Note, Notebook } from '@/api/records'
import { createWorld, type World } from './world'

let world: World

beforeAll(async () => {
  world = await createWorld()
  const { id: notebookId } = await world.request<Notebook>('/notebooks', { method: 'POST', body: { name: 'Minutes' } })
  // Stored one after the other, so the order of creation is the same in each run.
  for (const [title, contentText] of [
    ['周会议程', '预算与人员'],
    ['Shopping', 'milk and bread'],
  ]) {
    await world.request('/notes', { method: 'POST', body: { notebookId, title, contentText } })
  }
})
afterAll(() => world.close())

describe('finding notes', () => {
  it('finds a Chinese word inside a longer one, and opens it by keyboard', async () => {
    const page = await world.open()
    await page.locator('[role=option][data-note-id]').first().waitFor()
    await page.keyboard.press('Control+k')
    // These two characters straddle the words of the title: 周会议程 is naturally split into 周会 and
    // 议程. A search by whole words alone would miss them.
    await page.locator('input:focus').fill('会议')
    // Enter opens a result, so a highlighted match has to be there first.
    await page.locator('mark', { hasText: '会议' }).first().waitFor()
    await page.keyboard.press('Enter')
    await expect.poll(() => page.locator('.note-sheet textarea').first().inputValue()).toBe('周会议程')
  })

  it('searches the full text for each word that is typed into the sidebar', async () => {
    const page = await world.open()
    const field = page.locator('[data-knowledge-tree-search]')
    const results = page.locator('[data-result]')
    await field.click()
    // Neither note contains this word, so the empty result shows that the full text search has
    // answered before the next word is typed.
    await page.keyboard.type('budget')
    await page.getByRole('button', { name: 'Full text' }).click()
    await page.getByText('No matching notes').waitFor()
    await field.click()
    await page.keyboard.press('ControlOrMeta+a')
    await page.keyboard.type('bread')
    await page.keyboard.press('Enter')
    // Requires exactly one result. "bread" occurs only in that note's text, so a search through
    // titles would not find it.
    await expect.poll(() => results.allInnerTexts()).toEqual([expect.stringContaining('Shopping')])
    await field.click()
    await page.keyboard.press('ControlOrMeta+a')
    // No Enter this time: typing alone has to replace the earlier results.
    await page.keyboard.type('预算')
    await expect.poll(() => results.allInnerTexts()).toEqual([expect.stringContaining('周会议程')])
  })

  it('works on a phone: open from the drawer, go back, find the order unchanged', async () => {
    const page = await world.open({ viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true })
    const order = () =>
      page
        .locator('[role=option][data-note-id]')
        .evaluateAll((cards) => cards.map((card) => card.getAttribute('data-note-id')))
    await page.locator('[role=option][data-note-id]').first().waitFor()
    // Taken before the visit to the note, because opening one must not move it in the list.
    const before = await order()
    await page.getByRole('button', { name: 'Open menu' }).tap()
    await page.getByRole('tab', { name: 'Recent' }).tap()
    await page.getByRole('treeitem', { name: /Shopping/ }).tap()
    await expect.poll(() => page.locator('.note-sheet textarea').first().inputValue()).toBe('Shopping')
    await page.getByRole('button', { name: 'Back', exact: true }).tap()
    await expect.poll(order).toEqual(before)
    // A larger value than the 390 pixels of the screen would mean that the page scrolls sideways.
    expect(await page.evaluate(() => document.documentElement.scrollWidth)).toBe(390)
  })
})

describe('an unreachable server', () => {
  it('is reported on the sign-in page, which keeps the typed text', async () => {
    const page = await world.open({ signedIn: false })
    await page.locator('input[autocomplete="username"]').fill('admin')
    await page.locator('input[autocomplete="current-password"]').fill('journey-password')
    // Stopped only after the page has loaded, so that the sign-in request is what fails.
    await world.stopServer()
    await page.keyboard.press('Enter')
    await page.getByRole('alert').waitFor()
    expect(await page.locator('input[autocomplete="current-password"]').inputValue()).toBe('journey-password')
    await world.startServer()
    // Nothing is typed again, so this succeeds only with the name and password that the form has
    // kept.
    await page.locator('input[autocomplete="current-password"]').press('Enter')
    await page.locator('.nav-rail').waitFor()
    const notes = await world.request<Note[]>('/notes')
    // Both notes from the setup must still be there after the restart.
    expect(notes).toHaveLength(2)
  })
})
