/*
 * Edits very long notes in a real browser and checks that changes reach the server small, complete
 * and once. The notes are created through the API or by pasting, then edited in the page, and the
 * stored content is polled until it shows the change. Polling also orders the steps: a later edit
 * or an undo starts after the earlier text has been stored. The long timeout is shared by all
 * tests, because opening and saving such notes takes time.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, Notebook } from '@/api/records'
import { createWorld, editor, openNewNote, type World } from './world'

let world: World

beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

const patient = { timeout: 30_000 }

/**
 * Blocks 50, 150 and so on up to 4950 are headings, so 5000 blocks contain 50 sections. The id
 * comes from the index, as in `blk_000000003` for block 3, and is therefore unique within a note.
 */
const paragraph = (index: number) => ({
  type: index % 100 === 50 ? 'heading' : 'paragraph',
  attrs: { blockId: `blk_${String(index).padStart(9, '0')}`, ...(index % 100 === 50 && { level: 2 }) },
  content: [{ type: 'text', text: `Line ${index}` }],
})

async function addLongNote(title: string): Promise<Note> {
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  const content = JSON.stringify({ type: 'doc', content: Array.from({ length: 5000 }, (_, index) => paragraph(index)) })
  const body = { notebookId: notebook?.id, title, content, contentText: '', contentFormat: 'tiptap-json' }
  return world.request<Note>('/notes', { method: 'POST', body })
}

it.each([
  ['as a whole', '0'],
  ['in sections', '1'],
])('sends only the changes of a long note edited %s, and keeps them offline', async (name, inSections) => {
  const note = await addLongNote(`Long ${name}`)
  const page = await world.open()
  // Set before the note is opened, so that the editor starts in the chosen mode.
  await page.evaluate((value) => localStorage.setItem('sorna:tiptap-subdocuments', value), inSections)
  // Collects the body lengths of writing requests whose address contains the note's id. A request
  // without a body counts as 0.
  const sizes: number[] = []
  page.on('request', (request) => {
    if (request.method() !== 'GET' && request.url().includes(note.id)) sizes.push(request.postData()?.length ?? 0)
  })
  const stored = async () => (await world.request<Note>(`/notes/${note.id}`)).content
  const write = async (line: string, text: string) => {
    await editor(page).getByText(line, { exact: true }).click()
    await page.keyboard.press('End')
    await page.keyboard.type(text)
  }

  await page.locator('[role=option][data-note-id]', { hasText: note.title }).click()
  await write('Line 3', ' first')
  await expect.poll(stored, patient).toContain('Line 3 first')
  await write('Line 5', ' second')
  await expect.poll(stored, patient).toContain('Line 5 second')
  // The whole note has 5000 blocks of about 100 characters each, so a request below 300 characters
  // cannot contain it. The last request is checked, after the first edit has already been stored.
  expect(sizes.at(-1)).toBeLessThan(300)

  await world.stopServer()
  await write('Line 7', ' third')
  await page.close({ runBeforeUnload: true })
  await world.startServer()
  // A new page in the same context shares the browser storage of the closed one, where the change
  // made offline has to be found.
  const next = await page.context().newPage()
  await next.goto(world.url)
  // Splitting gives one part more than there are matches, so 2 means that the text is there
  // exactly once. A lost change would give 1, a change applied twice 3.
  await expect.poll(async () => (await stored()).split('Line 7 third').length, patient).toBe(2)
  expect(await stored()).toContain('Line 5 second')
})

it('opens, scrolls and edits a Markdown note of a million characters on a phone', async () => {
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  // Each line has about 53 characters and is followed by two line breaks, which makes about 1.09
  // million characters for 20,000 lines.
  const lines = Array.from({ length: 20_000 }, (_, index) => `Line ${index} of a book, as long as a line of a book is.`)
  const content = `# Begin\n\n${lines.join('\n\n')}\n\n- [ ] read it\n`
  const body = { notebookId: notebook?.id, title: 'Book', content, contentText: '', contentFormat: 'markdown' }
  const { id } = await world.request<Note>('/notes', { method: 'POST', body })
  const stored = async () => (await world.request<Note>(`/notes/${id}`)).content
  const page = await world.open({ viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true })

  await page.locator('[role=option][data-note-id]', { hasText: 'Book' }).tap()
  const source = page.locator('[data-large-markdown-source]')
  await source.getByText('# Begin').waitFor(patient)
  await source.locator('.cm-scroller').evaluate((sheet) => sheet.scrollTo(0, sheet.scrollHeight / 2))
  await source.getByText('Line 10000 of').tap()
  await page.keyboard.press('Home')
  await page.keyboard.type('Halfway. ')
  await expect.poll(stored, patient).toContain('\nHalfway. Line 10000 of')

  await page.getByRole('button', { name: 'Preview', exact: true }).tap()
  const preview = page.locator('[data-large-markdown-preview]')
  await preview.getByRole('heading', { name: 'Begin' }).waitFor(patient)
  // Lines rendered for the first time change the scroll height.
  const tickLastLine = async () => {
    await preview.locator('.sorna-md-preview').evaluate((sheet) => sheet.scrollTo(0, sheet.scrollHeight))
    const box = preview.locator('input[type=checkbox]')
    // A failed tap becomes false, so that the poll scrolls down again and retries. The first
    // successful tap ends the poll, which keeps the box from being ticked twice.
    return box.tap({ timeout: 5000 }).then(
      () => true,
      () => false,
    )
  }
  await expect.poll(tickLastLine, patient).toBe(true)
  await expect.poll(stored, patient).toContain('- [x] read it')
})

it.each([
  ['on its own', true],
  ['by a document that others write in, too', false],
])('can undo and redo pasting a long text into a Markdown note %s', async (name, withoutSocket) => {
  const { page, note } = await openNewNote(world, `Pasted ${name}`, 'markdown', { withoutSocket })
  const stored = async () => (await world.request<Note>(`/notes/${note.id}`)).content
  await page.keyboard.type('Before. ')
  await expect.poll(stored, patient).toBe('Before. ')
  // 43 characters repeated 12,700 times give 546,100. With the 8 characters of "Before. ", the
  // stored note must have 546,108 after the redo.
  const long = 'A line of a long text, as people paste it.\n'.repeat(12_700)
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await page.evaluate((text) => navigator.clipboard.writeText(text), long)
  await page.keyboard.press('Control+v')
  await page.locator('[data-large-markdown-source]').waitFor(patient)
  // The paste brings up the view for large sources. It needs the focus for the undo, which must
  // still reach back to the text before the paste.
  await editor(page).focus()
  await page.keyboard.press('Control+z')
  await expect.poll(stored, patient).toBe('Before. ')
  await page.keyboard.press('Control+y')
  await expect.poll(async () => (await stored()).length, patient).toBe(long.length + 8)
})
