/*
 * Opens dialogs by double click or menu and types without clicking into them, to see where the
 * keys go. In dialogs with a field, `expectTyped` requires that the field already has the focus
 * and ends up with exactly the typed text; it then closes the dialog for the next step. A dialog
 * without a field has to survive the same typing.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openMainPage } from './mainPages'
import { createWorld, openNewNote, type World } from './world'

/* Users open a dialog with a click or two, and type at once. */

let world: World
beforeAll(async () => {
  world = await createWorld()
  await world.request('/task-projects', { method: 'POST', body: { name: 'Summer', color: '#3b82f6', icon: '📁' } })
})
afterAll(() => world.close())

/**
 * The second click may fall on the dialog that the first one opened, and must neither close it nor
 * take the focus from its field.
 */
const doubleClick = (page: Page, name: string) =>
  page.getByRole('button', { name, exact: true }).first().dblclick({ delay: 20 })

/** Types into the dialog that opens, without a click. */
async function expectTyped(page: Page, text: string): Promise<void> {
  // `:focus` is part of the locator, so a dialog that shows a field without focusing it fails
  // here.
  const focused = page.getByRole('dialog').locator('input:focus')
  await focused.waitFor()
  await page.keyboard.type(text)
  // Comparing the whole value also proves replacement: text left from before, such as "Summer" in
  // the project's name, would make it longer.
  expect(await focused.inputValue()).toBe(text)
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
}

test('the first text typed into a dialog stands in its field, and replaces what was there', async () => {
  const { page } = await openNewNote(world, 'Garden', 'tiptap-json')
  await doubleClick(page, 'Link')
  await expectTyped(page, 'example.com')
  await doubleClick(page, 'Insert Image from URL')
  await expectTyped(page, 'example.com/roses.png')

  await openMainPage(page, 'Tasks')
  await doubleClick(page, 'Manage labels')
  await expectTyped(page, 'repairs')
  await page.getByRole('button', { name: /^Summer/ }).hover()
  await page.getByRole('button', { name: 'More', exact: true }).last().click()
  await page.getByRole('menuitem', { name: 'Project name' }).click()
  await expectTyped(page, 'Back yard')
})

test('typing closes no dialog that has no field', async () => {
  const page = await world.open()
  await doubleClick(page, 'Settings')
  await page.getByRole('dialog').waitFor()
  await page.keyboard.type('Back yard')
  // Enter, like the space typed before it, would press a focused button, such as one that closes
  // the dialog.
  await page.keyboard.press('Enter')
  expect(await page.getByRole('dialog').isVisible()).toBe(true)
})
