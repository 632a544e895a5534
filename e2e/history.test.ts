/*
 * Restores older versions of notes through the history dialog while the connection is live, while
 * the WebSocket is blocked and while the server is stopped. Each test creates its own note, writes
 * a long text, waits until the server has stored it and then replaces it with a short one, so that
 * there is an older text to go back to. The tests then compare the editor, the stored note and
 * partly its list of versions, since a restore must neither lose the replaced text nor bring it
 * back later. They share one server, so the test that stops it also starts it again.
 */
import type { Page, WebSocketRoute } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note } from '@/api/records'
import type { NoteVersion } from '@/api/routes/sharing'
import { createWorld, editor, openNewNote, untilOnDisk, type World } from './world'

let world: World
/** A long timeout for busy machines. */
const patient = { timeout: 15_000 }

beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

/**
 * Trimmed, because the tests compare it exactly with the stored text and append ' It goes on.'
 * with a space of its own.
 */
const half = 'What somebody wrote in a whole afternoon. '.repeat(8).trim()
const stored = (note: Note) => world.request<Note>(`/notes/${note.id}`)

/**
 * Loads each listed version by itself and returns the texts in the order of the list, which
 * Promise.all preserves. A version without text counts as ''.
 */
async function history({ id }: Note): Promise<string[]> {
  const path = `/shares/note/${id}/versions`
  const { versions } = await world.request<{ versions: NoteVersion[] }>(path)
  const found = await Promise.all(versions.map((version) => world.request<NoteVersion>(`${path}/${version.id}`)))
  return found.map(({ contentText }) => contentText ?? '')
}

async function openHistory(page: Page) {
  await page.getByRole('button', { name: 'More', exact: true }).last().click()
  await page.getByRole('menuitem', { name: 'Version History' }).click()
  const dialog = page.getByRole('dialog', { name: 'Version History' })
  await dialog.waitFor()
  return dialog
}

it.each(['tiptap-json', 'markdown'])('restores text deleted from a note in %s', async (format) => {
  const { page, note } = await openNewNote(world, `Deleted from ${format}`, format)
  if (format === 'markdown') await page.getByTitle('Live collaboration').waitFor()
  await page.keyboard.insertText(half)
  await expect.poll(async () => (await stored(note)).contentText, patient).toBe(half)
  await page.keyboard.press('Control+a')
  await page.keyboard.insertText('Only this is left')
  await expect.poll(async () => (await stored(note)).contentText, patient).toBe('Only this is left')
  // Unlike the texts before, this one is not awaited, so it can still be on its way when the
  // history opens. It must not get lost by the restore.
  await page.keyboard.insertText(', and a last word')

  const dialog = await openHistory(page)
  // Waits for a second version, as the keys below would otherwise have nothing to move to.
  await dialog.getByRole('button', { name: /v\d/ }).nth(1).waitFor()
  // Selects the newest version by keyboard, then the previous one.
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key)
  await dialog.getByText(half).waitFor()
  await dialog.getByRole('button', { name: 'Restore this version' }).click()
  await dialog.getByRole('button', { name: 'Confirm Restore' }).click()
  await dialog.waitFor({ state: 'detached' })
  await expect.poll(() => editor(page).innerText(), patient).toContain(half)
  // Read once without polling: when the dialog has closed, the server must already have the
  // restored text.
  expect((await stored(note)).contentText).toBe(half)
  // Index 1 comes right after the newest entry and holds the text that the restore replaced,
  // including the words typed last.
  expect((await history(note))[1]).toBe('Only this is left, and a last word')

  // Edits of the previous text can't be undone in the restored one.
  await editor(page).click()
  // If one of these undos brought back earlier text, the exact comparison after typing would fail.
  for (const key of ['Control+z', 'Control+z', 'Control+z', 'Control+End']) await page.keyboard.press(key)
  await page.keyboard.insertText(' It goes on.')
  await expect.poll(async () => (await stored(note)).contentText, patient).toBe(`${half} It goes on.`)
  // Undo still has to work for what was typed after the restore.
  await page.keyboard.press('Control+z')
  await expect.poll(async () => (await stored(note)).contentText, patient).toBe(half)
})

it('restores a version if the network only blocks the WebSocket', async () => {
  const { page, note } = await openNewNote(world, 'Without a line', 'markdown')
  let hasLine = true
  const lines = new Set<WebSocketRoute>()
  // Applies to sockets opened from now on, hence the reload. The handler reads hasLine for each
  // new connection, and open lines are collected because changing the flag doesn't close them.
  await page.routeWebSocket(/\/ws\?/, (line) => {
    if (!hasLine) return void line.close()
    line.connectToServer()
    lines.add(line)
  })
  await page.reload()
  await page.locator('[role=option][data-note-id]', { hasText: note.title }).click()
  await page.getByTitle('Live collaboration').waitFor()
  await editor(page).click()
  await page.keyboard.insertText(half)
  await expect.poll(async () => (await stored(note)).contentText, patient).toBe(half)
  await page.keyboard.press('Control+a')
  await page.keyboard.insertText('Only this is left')
  await expect.poll(async () => (await stored(note)).contentText, patient).toBe('Only this is left')
  // Set before the lines are closed, or a quick reconnect would get through.
  hasLine = false
  for (const line of lines) await line.close()
  await page.getByTitle('Live collaboration').waitFor({ state: 'detached' })
  // Pending text is sent before the older version is restored.
  await page.keyboard.insertText(', but for this')

  const dialog = await openHistory(page)
  await dialog.getByRole('button', { name: /v\d/ }).nth(1).waitFor()
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key)
  await dialog.getByText(half).waitFor()
  await dialog.getByRole('button', { name: 'Restore this version' }).click()
  await dialog.getByRole('button', { name: 'Confirm Restore' }).click()
  // An exact match, so the pending ', but for this' must not be merged into the restored text.
  await expect.poll(() => editor(page).innerText(), patient).toBe(half)
  await editor(page).click()
  await page.keyboard.press('Control+End')
  await page.keyboard.insertText(' It goes on.')
  await expect.poll(async () => (await stored(note)).contentText, patient).toBe(`${half} It goes on.`)
})

it('does not restore a version while text is pending, and keeps that text after reconnecting', async () => {
  const { page, note } = await openNewNote(world, 'Without the server', 'tiptap-json')
  await page.keyboard.insertText(half)
  await expect.poll(async () => (await stored(note)).contentText, patient).toBe(half)
  await page.keyboard.press('Control+a')
  await page.keyboard.insertText('Short')
  await expect.poll(async () => (await stored(note)).contentText, patient).toBe('Short')

  const dialog = await openHistory(page)
  await dialog.getByRole('button', { name: /v\d/ }).last().click()
  // The version is loaded before the server stops, so that the restore is the step that fails.
  await dialog.getByText(half).waitFor()
  await world.stopServer()
  const restore = async () => {
    await dialog.getByRole('button', { name: 'Restore this version' }).click()
    await dialog.getByRole('button', { name: 'Confirm Restore' }).click()
  }
  await restore()
  await page.getByText('The version could not be restored. The note is unchanged.').waitFor()
  await page.keyboard.press('Escape')
  await dialog.waitFor({ state: 'detached' })
  await editor(page).click()
  await page.keyboard.press('Control+End')
  await page.keyboard.insertText(' but new')
  // The failed restore must have left 'Short' in the editor, to which the new words are added.
  await expect.poll(() => editor(page).innerText(), patient).toContain('Short but new')
  await untilOnDisk(page, 'Short but new')

  // The locator in dialog is looked up anew on each use, so it also finds the dialog that is
  // opened here.
  await openHistory(page)
  await dialog.getByText('The history could not be loaded').waitFor()
  await world.startServer()
  await dialog.getByRole('button', { name: 'Try again' }).click()
  await dialog.getByRole('button', { name: /v\d/ }).last().click()
  await dialog.getByText(half).waitFor()
  await restore()
  await dialog.waitFor({ state: 'detached' })
  await expect.poll(async () => (await stored(note)).contentText, patient).toBe(half)
  await expect.poll(() => editor(page).innerText(), patient).toContain(half)
  // The words typed without a server were sent and became a version before the restore replaced
  // them.
  expect(await history(note)).toContain('Short but new')
  const notes = await world.request<Note[]>('/notes')
  // A second note with this title would mean that the pending text was saved as a copy.
  expect(notes.filter(({ title }) => title.includes('Without the server'))).toHaveLength(1)
})
