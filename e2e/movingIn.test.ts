/*
 * Imports archives through the settings dialog and compares the notes, folders and files on the
 * server with what went in. The archives are built in memory or, in the last test, exported by the
 * app itself. The tests share one world and run in order: the first expects to find no notes but
 * its own, and later ones pick theirs by title or count from a starting value. Two of them stop
 * the server in the middle of an import, one expecting the retry to complete the rest, the other
 * expecting nothing to be left behind.
 */
import { readFile } from 'node:fs/promises'
import { strToU8, zipSync } from 'fflate'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, Notebook } from '@/api/records'
import { createWorld, type World } from './world'

let world: World
beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

const patient = { timeout: 60_000 }
const dot = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg==',
  'base64',
)

/**
 * Returns the form in which a file input accepts a file without one on disk. The keys are paths,
 * so a slash makes a folder in the archive; text is encoded as UTF-8 and bytes go in as they are.
 */
const archive = (name: string, files: Record<string, string | Uint8Array>) => ({
  name,
  mimeType: 'application/zip',
  buffer: Buffer.from(
    zipSync(
      Object.fromEntries(
        Object.entries(files).map(([path, content]) => [
          path,
          typeof content === 'string' ? strToU8(content) : content,
        ]),
      ),
    ),
  ),
})

/**
 * Expects the settings to be closed. It returns the dialog because the callers look for their file
 * field and buttons only within it.
 */
async function openImport(page: Page, method: string) {
  await page.getByRole('button', { name: 'Settings' }).first().click()
  const dialog = page.getByRole('dialog', { name: 'Settings' })
  await dialog.getByRole('tab', { name: 'Data', exact: true }).click()
  await dialog.getByRole('tab', { name: 'Import', exact: true }).click()
  await dialog.getByRole('button', { name: method }).click()
  return dialog
}

it('imports a vault without duplicates after a server crash and a retry', async () => {
  const page = await world.open()
  const dialog = await openImport(page, 'Obsidian Vault')
  const days = Array.from({ length: 300 }, (_, day) => [`Garden/Days/${day}.md`, `Day ${day}`])
  await dialog.locator('input[accept*=zip]').setInputFiles(
    archive('vault.zip', {
      ...Object.fromEntries(days),
      'Garden/.obsidian/app.json': '{}',
      'Garden/Beds.md': '# All beds\n\n![[bed.png|300]] and ![[gone.png]]',
      'Garden/pictures/bed.png': dot,
    }),
  )
  // 300 days and "Beds.md" make 301; the settings file and the picture don't count as notes.
  await dialog.getByRole('button', { name: 'Import 301 notes' }).click(patient)
  // Waits until some notes are stored but goes on long before the 301st, so that the server stops
  // in the middle of the import.
  await expect.poll(async () => (await world.request<Note[]>('/notes')).length, patient).toBeGreaterThan(20)
  await world.stopServer()
  await dialog.getByRole('alert').filter({ hasText: 'errors' }).waitFor(patient)
  await world.startServer()
  // How many notes are left depends on when the server stopped, so any number is accepted.
  await dialog.getByRole('button', { name: /^Import \d+ notes$/ }).click()
  await dialog.getByRole('button', { name: 'Imported', exact: true }).waitFor(patient)

  const notes = await world.request<Note[]>('/notes')
  // Compares the whole list, so a note sent twice would show up as a second title. "Beds.md" is
  // named after its heading, the days after their files. Both sides are sorted as strings, which
  // puts "10" before "2".
  expect(notes.map(({ title }) => title).sort()).toEqual(['All beds', ...days.map((_, day) => String(day))].sort())
  const beds = notes.find(({ title }) => title === 'All beds')
  // Text whose request was interrupted is sent with the next sync.
  await expect
    .poll(async () => (await world.request<Note>(`/notes/${beds?.id}`)).content, patient)
    .toMatch(/<img src="\/api\/attachments\/[\w-]+" alt="bed\.png" width="300" \/> and !\[\[gone.png\]\]$/)
  await dialog.getByText(/^Report/).click()
  await dialog.getByText('Beds.md → gone.png').waitFor()
  const folders = await world.request<Notebook[]>('/notebooks')
  // The folders exist since before the stop, and the retry has to reuse them: one "Garden" and one
  // "Days" make 2.
  expect(folders.filter(({ name }) => ['Garden', 'Days'].includes(name))).toHaveLength(2)
})

it('keeps the text of links between imported notes when converting between rich text and Markdown', async () => {
  const page = await world.open()
  const dialog = await openImport(page, 'Obsidian Vault')
  // The first note links in three ways: with a text, with an empty text, and through a reference
  // defined at its end with code in its text.
  await dialog.locator('input[accept*=zip]').setInputFiles(
    archive('linked.zip', {
      'Linked/Accents.md':
        'accents [first](Base%20coat.md), then see [](Base%20coat.md) and [the `rest`][rest]\n\n[rest]: Sub/Varnish.md',
      'Linked/Base coat.md': 'Thin.',
      'Linked/Sub/Varnish.md': 'After [the coat](../Base%20coat.md#drying)',
    }),
  )
  await dialog.getByRole('button', { name: 'Rich text', exact: true }).click()
  await dialog.getByRole('button', { name: 'Import 3 notes' }).click(patient)
  await dialog.getByRole('button', { name: 'Imported', exact: true }).waitFor(patient)
  await page.keyboard.press('Escape')

  const notes = await world.request<Note[]>('/notes')
  const idOf = (name: string) => notes.find(({ title }) => title === name)?.id
  const read = () => world.request<Note>(`/notes/${idOf('Accents')}`)
  await page.locator('[role=option][data-note-id]', { hasText: 'Accents' }).click()
  const coat = `note:${idOf('Base coat')}`
  // A link with a plain text keeps it behind the bar, one without a text stays without, and the
  // one containing code keeps the usual Markdown form.
  const markdown = `accents [[${coat}|first]], then see [[${coat}]] and [the \`rest\`](note:${idOf('Varnish')})`
  // Starts from rich text, so the steps go to Markdown, back, and to Markdown again. The second
  // Markdown has to equal the first, which shows that nothing is lost on the way through rich
  // text.
  for (const targetFormat of ['markdown', 'tiptap-json', 'markdown']) {
    // The Markdown editor shows the source.
    const shown = targetFormat === 'markdown' ? /accents first, then see Base coat and the rest/ : /accents \[\[note:/
    // Waits for the editor to show the format it is about to leave: titles in rich text, "[[note:"
    // in Markdown. A request sent earlier could meet an editor that isn't ready for it.
    await page.getByText(shown).first().waitFor(patient)
    await page.evaluate(
      (detail) => window.dispatchEvent(new CustomEvent('sorna:request-note-format-conversion', { detail })),
      { noteId: idOf('Accents'), targetFormat },
    )
    await expect.poll(async () => (await read()).contentFormat, patient).toBe(targetFormat)
    if (targetFormat === 'markdown') expect((await read()).content).toBe(markdown)
  }
})

it('imports a SiYuan workspace completely or not at all', async () => {
  const page = await world.open()
  const dialog = await openImport(page, 'Siyuan Notes')
  // Pads the number to six digits, so 12 ends in "n000012" and the ids all have the same length.
  const idOf = (at: number) => `20250102030405-n${String(at).padStart(6, '0')}`
  // 400 pages, each with a text repeated 200 times, keep the import busy long enough to be
  // interrupted.
  const documents = Array.from({ length: 400 }, (_, index) => {
    const children = [
      { Type: 'NodeParagraph', Children: [{ Type: 'NodeText', Data: `Text ${index} `.repeat(200) }] },
      {
        Type: 'NodeParagraph',
        Children: [{ Type: 'NodeImage', Children: [{ Type: 'NodeLinkDest', Data: 'assets/bed.png' }] }],
      },
    ]
    const document = { ID: idOf(index), Spec: '2', Type: 'NodeDocument', Children: children }
    // Page 0 lies at the top, and the others in a folder named after its id, which makes them
    // pages below it.
    return [
      `Space/data/box/${index ? `${idOf(0)}/` : ''}${idOf(index)}.sy`,
      JSON.stringify({ ...document, Properties: { title: `Page ${index}` } }),
    ]
  })
  const file = archive('export.zip', {
    ...Object.fromEntries(documents),
    'Space/data/box/.siyuan/conf.json': '{"name":"Reading","icon":"1f4da"}',
    'Space/data/assets/bed.png': dot,
  })
  const pages = async () => (await world.request<Note[]>('/notes')).filter(({ title }) => title.startsWith('Page '))
  const pictures = async () =>
    (await world.request<{ items: { filename: string }[] }>('/files')).items.filter(
      ({ filename }) => filename === 'bed.png',
    ).length
  // The first test has already imported a file of this name, so only the difference counts.
  const before = await pictures()

  await dialog.locator('input[type=file][multiple]').setInputFiles(file)
  await dialog.getByRole('button', { name: /^Import 1/ }).click(patient)
  await dialog.getByText('Reading and storing').waitFor(patient)
  // Matches 20 to 99 percent, so the import is well under way but not finished when the server
  // stops.
  await dialog.getByText(/^[2-9]\d%$/).waitFor(patient)
  await world.stopServer()
  await world.startServer()
  await dialog
    .getByText(/restarted before this was finished/)
    .first()
    .waitFor(patient)
  expect([await pages(), await pictures()]).toEqual([[], before])

  await dialog.getByRole('button', { name: /^Import 1/ }).click()
  await dialog.getByText('The SiYuan notes have arrived').waitFor(patient)
  // The 400 pages refer to the same picture, which has to be stored once and not once a page.
  expect([(await pages()).length, await pictures()]).toEqual([400, before + 1])
})

it('imports an exported Markdown folder with its folders, order, files and links', async () => {
  const make = <T>(path: string, body: object) => world.request<T>(path, { method: 'POST', body })
  // The name contains a slash, which can't be part of a file name, so the export has to carry the
  // real name some other way.
  const trip = await make<Notebook>('/notebooks', { name: 'Trip: 1/2' })
  const days = await make<Notebook>('/notebooks', { name: 'Days', parentId: trip.id })
  const write = (notebookId: string, title: string, content: string) =>
    make<Note>('/notes', { notebookId, title, content, contentFormat: 'markdown' })
  const zoo = await write(days.id, 'Zoo', 'Lions')
  // Two notes with the same title in one folder must not overwrite each other in the archive. This
  // one also holds its picture as data within the text.
  await write(trip.id, 'Plan', `![Dot](data:image/png;base64,${dot.toString('base64')})`)
  await write(trip.id, 'Plan', `First [the zoo](note:${zoo.id})`)

  const page = await world.open()
  await page.getByRole('treeitem', { name: 'Trip: 1/2' }).click({ button: 'right' })
  // Starts listening before the click that causes the download, since the event could otherwise be
  // missed.
  const leaving = page.waitForEvent('download', patient)
  await page.getByRole('menuitem', { name: 'Export as Markdown' }).click()
  const buffer = await readFile(await (await leaving).path())
  // Removes the original folder, so that the search by name below can only find the imported one.
  // The archive has already been read into memory.
  await world.request(`/notebooks/${trip.id}`, { method: 'DELETE' })

  const dialog = await openImport(page, 'Generic files')
  await dialog
    .locator('input[type=file][multiple]')
    .setInputFiles({ name: 'trip.zip', mimeType: 'application/zip', buffer })
  await dialog.getByRole('button', { name: 'Import 3 notes' }).click(patient)
  await dialog.getByText('Successfully imported 3 notes').waitFor(patient)

  const folders = await world.request<Notebook[]>('/notebooks')
  const top = folders.find(({ name }) => name === 'Trip: 1/2')
  const below = folders.find(({ name, parentId }) => name === 'Days' && parentId === top?.id)
  const notes = (await world.request<Note[]>('/notes')).sort(
    (one, other) => Number(one.sortOrder) - Number(other.sortOrder),
  )
  const inside = (folder?: Notebook) => notes.filter(({ notebookId }) => notebookId === folder?.id)
  const texts = await Promise.all(inside(top).map(({ id }) => world.request<Note>(`/notes/${id}`)))
  expect(inside(below).map(({ title }) => title)).toEqual(['Zoo'])
  // The note written last comes first, as in the original order. Its link has to lead to the id of
  // the imported "Zoo" and not the old one, and the picture in the other note has become an
  // attachment.
  expect(texts.map(({ title, content }) => [title, content])).toEqual([
    ['Plan', `First [the zoo](note:${inside(below)[0]?.id})`],
    ['Plan', expect.stringMatching(/^!\[Dot\]\(\/api\/attachments\/[\w-]+\)$/)],
  ])
})
