/*
 * Drives open layers in a real browser and checks how they give way to the Escape key or to a tap
 * beside them, and where the caret is afterwards. The tests share one world, created before the
 * first and closed after the last, so what one test stores can still be there in the next. Each
 * test takes a page of its own and waits for a layer to appear or to leave the DOM before the next
 * key or tap.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Notebook } from '@/api/records'
import { createWorld, editor, openNewNote, type World } from './world'

let world: World

beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

it('closes one layer at a time on a phone: IME composition, emoji picker, dialog, settings, drawer', async () => {
  await world.request('/workspaces', { method: 'POST', body: { name: 'Garden' } })
  const page = await world.open({ viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true })
  const dialog = (name: string) => page.getByRole('dialog', { name })
  const pressEscape = () => page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Open menu' }).tap()
  await page.getByRole('button', { name: 'Settings' }).tap()
  await dialog('Settings').getByRole('tab', { name: 'Workspaces' }).tap()
  await page.getByRole('button', { name: 'Edit workspace' }).tap()
  await page.getByRole('button', { name: 'Choose an emoji icon' }).tap()

  const field = dialog('Choose an emoji icon').getByRole('textbox')
  // A composition goes to whatever has the focus. Without this wait, the text could land outside
  // the field.
  await expect.poll(() => field.evaluate((element) => element === document.activeElement)).toBe(true)
  // Playwright's keyboard cannot leave a composition unfinished, but the DevTools protocol can.
  // This works in Chromium only.
  const inputMethod = await page.context().newCDPSession(page)
  await inputMethod.send('Input.imeSetComposition', { text: 'mao', selectionStart: 3, selectionEnd: 3 })
  await pressEscape()
  // The first Escape belongs to the input method, so the dialog must still be there. The text
  // inserted next ends the composition, which leaves the later presses to the layers.
  expect(await field.inputValue()).toBe('mao')
  await inputMethod.send('Input.insertText', { text: '猫' })

  const layers = ['Choose an emoji icon', 'Edit workspace', 'Settings', 'Navigation']
  for (const [index, layer] of layers.entries()) {
    await pressEscape()
    await dialog(layer).waitFor({ state: 'detached' })
    const below = layers[index + 1]
    // Catches a press that closes two layers at once: after the first of the four, 4 - 0 - 1 = 3
    // dialogs must remain.
    if (below) expect(await page.locator('[role=dialog]').count()).toBe(layers.length - index - 1)
  }
})

it('closes a panel by a tap beside it, which presses nothing else; the next tap counts', async () => {
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  const item = { type: 'taskItem', content: [{ type: 'paragraph', content: [{ type: 'text', text: 'Sweep' }] }] }
  const content = JSON.stringify({ type: 'doc', content: [{ type: 'taskList', content: Array(12).fill(item) }] })
  await world.request('/notes', { method: 'POST', body: { notebookId: notebook?.id, title: 'Chores', content } })
  const page = await world.open({ viewport: { width: 390, height: 844 }, isMobile: true, hasTouch: true })
  await page.locator('[role=option][data-note-id]', { hasText: 'Chores' }).tap()
  const boxes = page.getByRole('checkbox')
  // Taps bare coordinates, because a locator's own tap would wait until nothing covers the
  // checkbox, and here the panel is meant to intercept it.
  const tap = async (index: number) => {
    const box = await boxes.nth(index).boundingBox()
    await page.touchscreen.tap(box!.x + box!.width / 2, box!.y + box!.height / 2)
  }
  await boxes.last().waitFor()
  await page.getByRole('button', { name: 'More', exact: true }).first().tap()
  const panel = page.getByRole('dialog')
  await panel.waitFor()
  // iPhones send clicks only to elements with a listener of their own.
  expect(await page.evaluate(() => typeof (document.elementFromPoint(9, 800) as HTMLElement).onclick)).toBe('function')
  await tap(11)
  await panel.waitFor({ state: 'detached' })
  // Another box than before, so the final state tells the two taps apart: 9 is checked by the
  // second, and 11 must have stayed empty after the first.
  await tap(9)
  await expect.poll(() => boxes.nth(9).isChecked()).toBe(true)
  expect(await boxes.nth(11).isChecked()).toBe(false)
})

it('closes an open menu first, and then leaves full screen, from within the text', async () => {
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
  // The tree is hidden in full screen, so a count of 0 shows that the first Escape closed the menu
  // and nothing more.
  expect(await tree.count()).toBe(0)
  await page.keyboard.press('Escape')
  await tree.waitFor()
})

it('leaves the caret in the text where it was when it closes a dialog', async () => {
  const { page } = await openNewNote(world, 'Uncle', 'tiptap-json')
  await page.keyboard.type('Dear Bert')
  await page.keyboard.press('Control+k')
  await page.locator('[role=dialog] input:focus').waitFor()
  // On a busy computer, the next letter may arrive as soon as the text has the focus.
  const caret = await page.evaluateHandle(() => {
    // The handle keeps this object alive in the page, so the listener can fill it in later and the
    // test can read it.
    const first = { position: '' }
    const read = () => {
      first.position = `${getSelection()?.focusNode?.nodeValue} ${getSelection()?.focusOffset}`
    }
    // The microtask runs after the script that gives the focus, but before another key event.
    // Later focus events are ignored, so a wrong first position cannot correct itself.
    document.querySelector('.ProseMirror')?.addEventListener('focus', () => queueMicrotask(read), { once: true })
    return first
  })
  await page.keyboard.press('Escape')
  // "Dear Bert" has nine characters, so offset 9 is the end of the text.
  await expect.poll(() => caret.evaluate(({ position }) => position)).toBe('Dear Bert 9')
})
