/*
 * Drives folder sync through the settings page of a simulated desktop shell and compares the
 * resulting notes on the server with real files in a temporary folder. Each test gets an empty
 * folder, but the server and its notes are shared, so the second test starts from the titles that
 * the first one left behind. A test sets shell.chosenFolder before it clicks 'Add folder', then
 * changes files and runs sync, which waits for the expected summary. Titles and search results
 * from the server show what really became of the files.
 */
import { mkdir, mkdtemp, rename, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, beforeEach, expect, it } from 'vitest'
import type { Note, Notebook, SearchHit } from '@/api/records'
import { pdfWith, wordWith } from '../server/tests/testDocuments'
import { openDesktopShell } from './shells'
import { createWorld, editor, signIn, type World } from './world'

const patient = { timeout: 15_000 }
/** Documents are parsed in worker threads, which start with the first document. */
const veryPatient = { timeout: 60_000 }

let world: World
let folder: string
beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'sorna-folder-'))
})
afterEach(() => rm(folder, { recursive: true, force: true }))

const put = (name: string, content: string | Uint8Array) => writeFile(join(folder, name), content)
/**
 * Sorted, so that comparisons don't depend on the order in which the server lists the notes.
 */
const titles = async () => (await world.request<Note[]>('/notes')).map(({ title }) => title).sort()
/**
 * The text goes into the address as it is, so pass a single plain word.
 */
const search = async (text: string) => (await world.request<SearchHit[]>(`/search?q=${text}`)).map(({ title }) => title)

async function openFolders(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Settings', exact: true }).click()
  await page.getByRole('tab', { name: 'Folder sync' }).click()
}

/**
 * The wait accepts the first match on the page, so the expected result must differ from summaries
 * that are already shown.
 */
async function sync(page: Page, result: string): Promise<void> {
  await page.getByRole('button', { name: 'Scan and sync now' }).click()
  await page.getByText(result).first().waitFor(veryPatient)
}

it('imports a folder as notes, syncs changed files, and keeps edits of the notes', async () => {
  await world.request<Notebook>('/notebooks', { method: 'POST', body: { name: 'Desk' } })
  await mkdir(join(folder, 'papers'))
  await put('Garden.md', '# Beds\n\nTomatoes face south.\n')
  await put('Old.txt', 'To be thrown away')
  await put('papers/Contract.pdf', pdfWith('The tenant waters the lemons'))
  await put('papers/Letter.docx', wordWith('Greetings from Ljubljana'))

  const { page, shell } = await openDesktopShell(world)
  await signIn(page)
  shell.chosenFolder = folder
  await openFolders(page)
  await page.getByRole('button', { name: 'Add folder' }).click()
  await page.getByText(folder).waitFor(patient)
  // The message is dismissed, the settings are kept.
  await page.getByRole('button', { name: 'dismiss' }).click()
  await sync(page, 'Synced: 4 new, 0 updated')
  expect(await titles()).toEqual(['Contract', 'Garden', 'Letter', 'Old'])
  // These words stand inside the PDF and the Word file, not in their names, so finding them shows
  // that the text was extracted.
  expect([await search('lemons'), await search('ljubljana')]).toEqual([['Contract'], ['Letter']])

  // Opens one of the notes from the report and edits it.
  await page.getByRole('button', { name: 'Show report and errors' }).click()
  await page
    .getByRole('listitem')
    .filter({ hasText: 'Garden.md' })
    .last()
    .getByRole('button', { name: 'Open the note' })
    .click()
  await editor(page).getByText('Tomatoes face south.').click(patient)
  await page.keyboard.press('End')
  await page.keyboard.type(' Mine.')
  // The edit has to be on the server before the next sync, or there would be no edited note for
  // the changed file to conflict with.
  await expect.poll(() => search('mine'), patient).toEqual(['Garden'])

  // Prepares three cases for one sync: Garden.md changes while its note was edited too,
  // Letter.docx moves with the same content, and Old.txt disappears.
  await put('Garden.md', '# Beds\n\nTomatoes face west.\n')
  await rename(join(folder, 'papers/Letter.docx'), join(folder, 'Greetings.docx'))
  await rm(join(folder, 'Old.txt'))
  await openFolders(page)
  await page.getByRole('button', { name: 'Edit settings' }).click()
  await page.getByLabel('When a file is deleted').click()
  await page.getByRole('option', { name: 'Move the note to the trash' }).click()
  await page.getByRole('button', { name: 'Save', exact: true }).click()
  await page.getByText('Settings saved').waitFor(patient)
  // The moved file is the one update, Old.txt the one deletion, and Garden.md the one conflict.
  await sync(page, '1 updated, 1 deleted, 0 no longer followed, 0 skipped, 1 conflicts')
  expect(await titles()).toEqual(['Contract', 'Garden', 'Greetings'])
  // The note still says 'south', so the conflict left the edited text in place instead of taking
  // 'west' from the file.
  expect(await search('south')).toEqual(['Garden'])

  await page.getByRole('button', { name: 'Edit settings' }).click()
  await page.getByLabel('When a note was edited in Sorna').click()
  await page.getByRole('option', { name: 'Keep a copy, then update from the file' }).click()
  await page.getByRole('button', { name: 'Save', exact: true }).click()
  // The message of the previous save could still be on the page, so the vanishing button is what
  // tells that this save is done.
  await page.getByRole('button', { name: 'Save', exact: true }).waitFor({ state: 'detached', ...patient })
  // Garden.md has not changed since the conflict, yet it is handled again, because a conflict
  // doesn't count as synced.
  await sync(page, 'Synced: 0 new, 1 updated, 0 deleted')
  expect([await search('mine'), await search('west')]).toEqual([['Garden (conflict copy)'], ['Garden']])
})

it('completes a sync after a server crash without duplicate notes', async () => {
  const before = await titles()
  // Gives 'Entry 10' to 'Entry 69', enough files for the server to stop in the middle of the run.
  const names = Array.from({ length: 60 }, (_, index) => `Entry ${index + 10}`)
  for (const name of names) await put(`${name}.md`, `About ${name}`)
  const { page, shell } = await openDesktopShell(world)
  await signIn(page)
  shell.chosenFolder = folder
  await openFolders(page)
  await page.getByRole('button', { name: 'Add folder' }).click()
  await page.getByText(folder).waitFor(patient)
  await page.getByRole('button', { name: 'Scan and sync now' }).click()
  // Polls every 20 ms to catch the run early, once at least six new notes exist and many files are
  // still to come.
  await expect
    .poll(async () => (await titles()).length, { ...patient, interval: 20 })
    .toBeGreaterThan(before.length + 5)
  await world.stopServer()
  // Asks for a failure count above zero: '12 failed' matches, '0 failed' does not.
  await page.getByText(/Synced: .* [1-9]\d* failed/).waitFor(veryPatient)
  await world.startServer()
  await sync(page, '0 conflicts, 0 failed')
  // Comparing the whole list also reveals a note that was created before the crash and then once
  // more by the second run.
  expect(await titles()).toEqual([...before, ...names].sort())
})
