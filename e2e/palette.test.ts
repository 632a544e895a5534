/*
 * Tests the search palette and changed shortcuts purely by keyboard and mouse, and reads results
 * from the editor. Two empty notes, "Garden" and "Recipes", are made once and used by the first
 * and the last test, so the last one adds to text that the first has written. Keys go to whatever
 * has the focus, so the tests wait for the palette or the editor before they type.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, Notebook } from '@/api/records'
import { createWorld, editor, openNewNote, type World } from './world'

let world: World
const patient = { timeout: 15_000 }

beforeAll(async () => {
  world = await createWorld()
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  for (const title of ['Garden', 'Recipes']) {
    const body = { notebookId: notebook?.id, title, content: '', contentFormat: 'tiptap-json' }
    await world.request<Note>('/notes', { method: 'POST', body })
  }
})
afterAll(() => world.close())

it('opens a note, keeps the text typed before, and also works offline', async () => {
  const page = await world.open()
  // A function, so that each round of a poll reads the field again.
  const title = () => page.locator('.note-sheet textarea').first().inputValue()
  // The palette is loaded by then and receives all key presses.
  const ask = async () => {
    // In the editor, the same shortcut creates links.
    await page.locator('[data-unified-sidebar] header').click()
    await page.keyboard.press('Control+k')
    await page.getByRole('combobox', { name: /Search notes/ }).waitFor()
  }
  await ask()
  await page.keyboard.type('gar')
  await page.keyboard.press('Enter')
  await expect.poll(title, patient).toBe('Garden')
  // Waits until the editor itself has the focus. Earlier key presses would be lost or land
  // elsewhere.
  await editor(page).and(page.locator(':focus')).waitFor()
  await page.keyboard.type('The beds get six hours of sun.')
  // The palette is opened right after typing, without waiting for a save. The later search for
  // "beds" finds the note only if that text was kept.
  await ask()
  await page.keyboard.type('rec')
  await page.keyboard.press('Enter')
  await expect.poll(title, patient).toBe('Recipes')
  // "Recipes" is shown again for a moment, before the found note replaces it.
  await page.getByRole('button', { name: 'Tasks', exact: true }).click()
  await ask()
  await page.keyboard.type('beds')
  // The highlighted word shows that the result for this search has arrived; pressing Enter earlier
  // could choose another entry.
  await page.locator('[role=dialog] mark', { hasText: 'beds' }).first().waitFor(patient)
  await page.keyboard.press('Enter')
  await editor(page).and(page.locator(':focus')).filter({ hasText: 'beds' }).waitFor(patient)
  // Typed without moving the cursor. The words end up between "beds" and "get" only if opening the
  // result has put the cursor right behind the found word.
  await page.keyboard.type(' of herbs')
  await expect.poll(() => editor(page).innerText(), patient).toBe('The beds of herbs get six hours of sun.')

  await world.stopServer()
  await ask()
  await page.keyboard.type('full')
  // The search needs the server and reports its failure, but the palette must still offer its
  // commands.
  await page.getByRole('alert').filter({ hasText: 'Search failed' }).waitFor()
  await page.getByRole('option', { name: /Enter full screen/ }).click()
  await expect.poll(() => page.locator('.nav-rail').count()).toBe(0)
  await world.startServer()
})

it.each([
  ['tiptap-json', 'zebra', 'yak'],
  ['markdown', 'goose', 'heron'],
])('lets the user write on behind each found word of an open %s note', async (format, first, second) => {
  const { page, note } = await openNewNote(world, `Farm ${format}`, format)
  await page.keyboard.type(`One ${first}, one ${second}.`)
  // The second word stands at the end of the sentence, so once the server has it, both words can
  // be searched for.
  const isSaved = async () => (await world.request<Note>(`/notes/${note.id}`)).contentText?.includes(second)
  await expect.poll(isSaved, patient).toBe(true)
  // The second word is searched for twice, the last time when the cursor is already beside it.
  // "One goose, one heron." becomes "gooses", then "herons", then "heronss", as each "s" goes
  // right behind the found letters.
  for (const word of [first, second, second]) {
    await page.locator('[data-unified-sidebar] header').click()
    await page.keyboard.press('Control+k')
    await page.getByRole('combobox', { name: /Search notes/ }).waitFor()
    await page.keyboard.type(word)
    await page.locator('[role=dialog] mark', { hasText: word }).first().waitFor(patient)
    await page.keyboard.press('Enter')
    await editor(page).and(page.locator(':focus')).waitFor(patient)
    await page.keyboard.type('s')
  }
  await expect.poll(() => editor(page).innerText(), patient).toBe(`One ${first}s, one ${second}ss.`)
})

it('applies a changed shortcut to tooltips and editor at once, and after a reload', async () => {
  const page = await world.open()
  await page.getByRole('button', { name: 'Settings', exact: true }).click()
  await page.getByRole('tab', { name: 'Shortcuts' }).click()
  await page.getByRole('button', { name: 'Record keys for “Bold”' }).click()
  await page.keyboard.press('Control+Alt+j')
  await page.getByRole('status').filter({ hasText: 'Saved' }).waitFor()
  await page.keyboard.press('Escape')
  // The first round runs directly after the change, the second after the reload at the end of the
  // first, so it also shows that the shortcut was stored.
  for (const note of ['Recipes', 'Garden']) {
    await page.locator('[role=option][data-note-id]', { hasText: note }).click()
    await expect.poll(() => page.locator('.note-sheet textarea').first().inputValue(), patient).toBe(note)
    await editor(page).click()
    await page.keyboard.press('Control+End')
    // The former shortcut must no longer do anything. If it still switched to bold, " plain "
    // would be bold too, and the list of bold texts below would not be just "strong".
    await page.keyboard.press('Control+b')
    await page.keyboard.type(' plain ')
    await page.keyboard.press('Control+Alt+j')
    await page.keyboard.type('strong')
    await expect.poll(() => editor(page).locator('strong').allInnerTexts(), patient).toEqual(['strong'])
    // Switches bold off again before the tooltip is checked.
    await page.keyboard.press('Control+Alt+j')
    await page.getByRole('button', { name: 'Bold', exact: true }).hover()
    await page.getByRole('tooltip').filter({ hasText: 'Bold (Ctrl+Alt+J)' }).waitFor()
    await page.reload()
  }
})
