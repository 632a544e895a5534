import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Notebook } from '@/api/records'
import { createWorld, editor, openNewNote, type World } from './world'

let world: World

beforeAll(async () => {
  world = await createWorld()
  await world.request<Notebook>('/notebooks', { method: 'POST', body: { name: 'Minutes' } })
})
afterAll(() => world.close())

it('ends one thing at a time on a phone: a half-composed word, the question, settings, the drawer', async () => {
  const page = await world.open({ viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true })
  const drawer = page.getByRole('dialog', { name: 'Navigation' })
  const pressEscape = () => page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Open menu' }).tap()
  await page.getByRole('treeitem', { name: /Minutes/ }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Rename' }).click()
  const question = page.getByRole('dialog', { name: 'Rename' })
  const field = question.getByRole('textbox')
  await expect.poll(() => field.evaluate((element) => element === document.activeElement)).toBe(true)
  await field.fill('')
  const inputMethod = await page.context().newCDPSession(page)
  await inputMethod.send('Input.imeSetComposition', { text: 'zhou', selectionStart: 4, selectionEnd: 4 })
  await pressEscape()
  expect(await field.inputValue()).toBe('zhou')
  await inputMethod.send('Input.insertText', { text: '周' })
  await pressEscape()
  await question.waitFor({ state: 'detached' })

  await page.getByRole('button', { name: 'Settings' }).tap()
  const settings = page.getByRole('dialog', { name: 'Settings' })
  await settings.waitFor()
  await pressEscape()
  await settings.waitFor({ state: 'detached' })
  expect(await drawer.isVisible()).toBe(true)
  await pressEscape()
  await drawer.waitFor({ state: 'detached' })
  await page.context().close()
})

it('leaves the full screen from within the text, after the menu that is open there', async () => {
  const { page } = await openNewNote(world, 'Wide', 'tiptap-json')
  await page.getByRole('button', { name: 'Full screen editor' }).click()
  const tree = page.getByRole('tree').first()
  await tree.waitFor({ state: 'detached' })
  await editor(page).click()
  await page.keyboard.type('/')
  const menu = page.getByRole('listbox')
  await menu.waitFor()
  await page.keyboard.press('Escape')
  await menu.waitFor({ state: 'detached' })
  expect(await tree.count()).toBe(0)
  await page.keyboard.press('Escape')
  await tree.waitFor()
  await page.context().close()
})
