/*
 * Exercises the file manager from pasting and uploading to renaming, deleting and reporting a lost
 * file. Files arrive either through a paste event built in the page or through the browser's file
 * chooser, and the tests then follow them by name through lists and dialogs. All tests share one
 * world, so files left by one can still be listed in the next, and names have to differ between
 * tests.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note } from '@/api/records'
import { createWorld, editor, openNewNote, type World } from './world'

let world: World
beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

/**
 * Vitest polls for one second by default, which is short for an upload followed by a save.
 */
const patient = { timeout: 15_000 }
const pixel = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
)

it('lists an image pasted into a note in the file manager, with a link to the note', async () => {
  const { page, note } = await openNewNote(world, 'Garden', 'tiptap-json')
  await editor(page).click()
  // Arguments for the page must be serialisable, so the bytes travel as a plain array of numbers
  // and become a File again inside.
  await page.evaluate(
    (bytes) => {
      const data = new DataTransfer()
      data.items.add(new File([new Uint8Array(bytes)], 'tomatoes.png', { type: 'image/png' }))
      const event = new ClipboardEvent('paste', { clipboardData: data, bubbles: true, cancelable: true })
      // The event goes to whatever has the focus, which is why the editor is clicked first. The
      // system clipboard is not involved.
      document.activeElement?.dispatchEvent(event)
    },
    [...pixel],
  )
  // The stored note must refer to the attachment before the test leaves it. This proves that both
  // the upload and the save have reached the server.
  await expect
    .poll(async () => (await world.request<Note>(`/notes/${note.id}`)).content, patient)
    .toContain('/api/attachments/')

  await page.getByRole('button', { name: 'Files', exact: true }).first().click()
  await page.getByRole('button', { name: 'tomatoes.png' }).click()
  const details = page.getByRole('dialog', { name: 'File details' })
  const link = await details.getByRole('textbox', { name: 'External link' }).inputValue()
  // Node sends this request without the browser's cookies, so the link has to work for someone who
  // is not signed in.
  expect((await fetch(link)).headers.get('content-type')).toBe('image/png')

  await details.getByRole('button', { name: 'Rename' }).click()
  await details.getByRole('textbox', { name: 'File name' }).fill('harvest.png')
  await page.keyboard.press('Enter')
  await page.locator('[data-file-id]', { hasText: 'harvest.png' }).waitFor()
  // The details stay open after the rename, and their button with the note's title leads back to
  // the text.
  await details.getByRole('button', { name: /Garden/ }).click()
  await expect.poll(() => editor(page).locator('img[src*=attachments]').count(), patient).toBe(1)
})

it('uploads files into a folder, selects several, and deletes them after confirmation', async () => {
  const page = await world.open()
  await page.getByRole('button', { name: 'Files', exact: true }).first().click()
  await page.getByRole('button', { name: 'Upload files' }).click()
  const dialog = page.getByRole('dialog', { name: 'Upload Files' })
  await dialog.getByRole('button', { name: 'New Folder' }).click()
  await dialog.getByPlaceholder('Folder name').fill('Papers')
  await page.keyboard.press('Enter')
  await page.getByText('Folder created').waitFor()
  // Left without await on purpose: the chooser appears only during the click below, so waiting
  // here would block until the timeout.
  const chooser = page.waitForEvent('filechooser')
  await dialog.getByRole('button', { name: 'Select Files' }).click()
  const text = (name: string) => ({ name, mimeType: 'text/plain', buffer: Buffer.from(name) })
  await (await chooser).setFiles([text('one.txt'), text('two.txt')])
  await dialog.getByRole('button', { name: 'Upload (2)' }).click()
  await page.getByText('Files uploaded: 2').waitFor()

  await page.getByRole('button', { name: /^My uploads/ }).click()
  await page.getByRole('button', { name: 'two.txt' }).waitFor()
  // Without an exact match, "Select" would also find longer names such as "Select page".
  await page.getByRole('button', { name: 'Select', exact: true }).click()
  await page.getByRole('button', { name: 'Select page' }).click()
  await page.getByRole('button', { name: 'Delete selected' }).click()
  // The count in this button confirms that both files are selected. The button before it only asks
  // for confirmation.
  await page.getByRole('button', { name: 'Delete 2' }).click()
  await page.getByText('No files match').waitFor()
})

it('says in the details that the server has lost a file', async () => {
  const page = await world.open()
  await page.getByRole('button', { name: 'Files', exact: true }).first().click()
  await page.getByRole('button', { name: 'Upload files' }).click()
  const chooser = page.waitForEvent('filechooser')
  await page.getByRole('button', { name: 'Select Files' }).click()
  await (await chooser).setFiles([
    { name: 'lost.png', mimeType: 'image/png', buffer: pixel },
    { name: 'lost.txt', mimeType: 'text/plain', buffer: pixel },
  ])
  // Set before the upload, so the page cannot get the real content first. Only this page sees the
  // 404; the server still has both files.
  await page.route('**/api/attachments/*', (route) => route.fulfill({ status: 404, json: { code: 'FILE_MISSING' } }))
  await page.getByRole('button', { name: 'Upload (2)' }).click()
  // An image and a plain text file must both show the message, whatever kind of preview they would
  // have had.
  for (const name of ['lost.png', 'lost.txt']) {
    await page.getByRole('button', { name, exact: true }).click()
    await page.getByText('This file is missing.').waitFor()
    // Closes the details, so that the next file can be clicked in the list.
    await page.keyboard.press('Escape')
  }
})
