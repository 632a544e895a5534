/*
 * Tests links between notes from end to end: backlinks, links to single paragraphs, the link
 * picker, titles that follow a rename, and splitting a note into linked chapters. Target notes are
 * mostly created through the API, while links are typed in a browser page. Results are then polled
 * in the editor or in the stored note, because saving happens some time after typing. All tests
 * share one world and its notes, so titles have to differ enough for `open` and the searches by
 * title to find the right note.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, Notebook, NoteListItem } from '@/api/records'
import type { RichTextNode } from '@/content/formats'
import { createWorld, editor, holdRequests, openNewNote, type World } from './world'

let world: World
beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

const patient = { timeout: 15_000 }
/** Case-sensitive, because other notes may contain the same word. */
const open = (page: Page, title: string) =>
  page.locator('[role=option][data-note-id]', { hasText: new RegExp(title) }).click()

/**
 * `textContent` joins the lines of the editor without a separator, so comparisons with it work on
 * one line or on a part of the text.
 */
const textOf = (page: Page) => editor(page).textContent()

/** The text of a rich-text note, with links in Markdown syntax. */
const linesOf = ({ content = [] }: RichTextNode): string[] =>
  content.map((line) =>
    (line.content ?? []).map(({ text, marks }) => (marks?.[0] ? `[[${marks[0].attrs?.href}]]` : text)).join(''),
  )

/**
 * Goes straight to the API and puts the note into the first notebook. The Markdown source also
 * serves as the plain text.
 */
async function create(title: string, content: string): Promise<Note> {
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  const body = { notebookId: notebook?.id, title, content, contentText: content, contentFormat: 'markdown' }
  return world.request<Note>('/notes', { method: 'POST', body })
}

it('lists a new link in the backlinks of its target', async () => {
  const target = await create('Tomatoes', 'Red ones.')
  const { page } = await openNewNote(world, 'Diary', 'markdown')
  await page.keyboard.insertText(`They grow, see [[note:${target.id}|the tomatoes]] of last year.`)
  // The diary's own card may show "the tomatoes" in lower case, which the case-sensitive search of
  // `open` does not match.
  await open(page, 'Tomatoes')
  await expect.poll(() => textOf(page), patient).toContain('Red ones.')
  await page.getByRole('button', { name: 'Backlinks' }).click()
  const panel = page.getByRole('dialog', { name: 'Relations' })
  // The panel shows the sentence with the link's own text in place of its `[[note:…]]` source.
  // Clicking it leads back to the diary.
  await panel.getByText('They grow, see the tomatoes of last year.').click()
  await expect.poll(() => textOf(page), patient).toContain('They grow')
})

it('opens a linked paragraph of a Markdown note, in another note and in the same one', async () => {
  const target = await create(
    'Herbs',
    ['Basil likes sun.', ...Array.from({ length: 60 }, (_, n) => `Line ${n}`), 'Mint likes shade.'].join('\n\n'),
  )
  const { page } = await openNewNote(world, 'Garden plan', 'markdown')
  // This text appears in the second step of the picker, where a paragraph or the whole note is
  // chosen. It tells that panel apart from the list of notes.
  const picker = page.locator('.ui-panel', { hasText: 'Link the whole note' })
  const link = async (title: string, block: string) => {
    await page.keyboard.type(`[[${title}`)
    await page.locator('.ui-panel').getByRole('option', { name: title, exact: true }).click()
    await picker.getByRole('option', { name: block }).click()
    // Text typed before the picker has gone could end up in the picker's search and not in the
    // note.
    await picker.waitFor({ state: 'detached' })
  }
  // The note needs a finished paragraph of its own before it can link to one.
  await page.keyboard.insertText('Own paragraph.\n\n')
  await link('Herbs', 'Mint likes shade.')
  await page.keyboard.type(' and ')
  await link('Garden plan', 'Own paragraph.')
  await page.keyboard.type(' end')

  const plan = (await world.request<NoteListItem[]>('/notes')).find(({ title }) => title === 'Garden plan')
  const written = () => world.request<Note>(`/notes/${plan?.id}`).then(({ content }) => content)
  const id = '(blk_[0-9a-f-]{36})'
  // The same pattern for an id occurs three times, so the match yields three groups: the marker
  // behind the own paragraph, the block in the link to Herbs, and the block in the link to this
  // note. The first and the last must be equal.
  const whole = `^Own paragraph\\. \\^${id}\\n\\n\\[\\[note:${target.id}#blk:${id}\\]\\] and \\[\\[note:${plan?.id}#blk:${id}\\]\\] end$`
  await expect.poll(written, patient).toMatch(new RegExp(whole))
  const [, own, mint, again] = new RegExp(whole).exec(await written()) ?? []
  expect(again).toBe(own)
  const herbs = await world.request<Note>(`/notes/${target.id}`)
  // Linking to a paragraph writes its marker into the target note. "Mint likes shade." is the last
  // paragraph, so the marker ends the whole content and everything before it stays as it was.
  expect(herbs.content).toBe(`${target.content} ^${mint}`)
  // Adding a marker must not count as an edit of the target.
  expect(herbs.updatedAt).toBe(target.updatedAt)
  // No conflict copy was created.
  expect(
    (await world.request<NoteListItem[]>('/notes')).filter(({ title }) => title.includes('Garden plan')),
  ).toHaveLength(1)
})

it.each(['markdown', 'tiptap-json'] as const)(
  'keeps text typed after selecting a linked note in its sentence: %s',
  async (format) => {
    const isMarkdown = format === 'markdown'
    const target = await create(`Toolbar ${format}`, 'Buttons.')
    const { page } = await openNewNote(world, `Plan ${format}`, format)
    const noteOf = async (title: string) =>
      (await world.request<NoteListItem[]>('/notes')).find((note) => note.title === title)
    // Brings both formats to the same form, so that one list of expected lines fits both. A link
    // mark with the href `note:x` becomes `[[note:x]]`, as it is written in Markdown.
    const written = async () => {
      const { content } = await world.request<Note>(`/notes/${(await noteOf(`Plan ${format}`))?.id}`)
      return isMarkdown ? content : linesOf(JSON.parse(content)).join('\n')
    }
    const { keyboard } = page
    const panel = page.locator('.ui-panel')
    await keyboard.type(`Read [[toolbar ${format}`)
    await panel.getByRole('option', { name: `Toolbar ${format}`, exact: true }).waitFor()
    await keyboard.press('Enter')
    await panel.getByText('Link the whole note').waitFor()
    // The choice between paragraph and whole note is still open here. Typing on must leave the
    // link pointing to the whole note and put the words into the sentence, and the next Enter must
    // start a new line.
    await keyboard.type(' before Monday.')
    await keyboard.press('Enter')
    // From here on, search responses wait until `answerSearch` is called. Enter is therefore
    // pressed before there is a result, and the link has to be inserted later at its old place,
    // although the cursor is two lines of typing further on.
    const answerSearch = await holdRequests(page, '**/search?*', 'GET')
    await keyboard.type(`Again [[toolbar ${format}`)
    await keyboard.press('Enter')
    await keyboard.type(' on Tuesday.')
    await keyboard.press('Enter')
    await keyboard.type('Then')
    answerSearch()
    const link = `[[note:${target.id}]]`
    const lines = [`Read ${link} before Monday.`, `Again ${link} on Tuesday.`, 'Then']
    await expect.poll(written, patient).toBe(lines.join('\n'))
    // The next search must get its response without being held.
    await page.unroute('**/search?*')

    // Their own text also contains this string once it is saved.
    await keyboard.type(` [[New ${format}`)
    await expect.poll(written, patient).toContain(`New ${format}`)
    await panel.getByRole('option', { name: `New ${format}` }).waitFor()
    // No note has this title yet, so choosing the option creates one. The check below looks up its
    // id by title.
    await keyboard.press('Enter')
    await panel.waitFor({ state: 'detached' })
    await keyboard.type(' end')
    // The id is looked up again on each attempt. Until the new note exists, it is undefined and
    // the comparison gives false.
    await expect
      .poll(async () => (await written()).endsWith(`Then [[note:${(await noteOf(`New ${format}`))?.id}]] end`), patient)
      .toBe(true)
  },
)

it('shows the current title of a linked note without changing the stored text', async () => {
  const target = await create('Gardening 2026', 'Green beds.')
  const { page } = await openNewNote(world, 'Seeds', 'tiptap-json')
  const panel = page.locator('.ui-panel')
  const seeds = async () => {
    const found = (await world.request<NoteListItem[]>('/notes')).find(({ title }) => title === 'Seeds')
    return world.request<Note>(`/notes/${found?.id}`)
  }
  await page.keyboard.type('See [[gardening')
  await panel.getByRole('option', { name: 'Gardening 2026', exact: true }).click()
  await panel.getByText('Link the whole note').click()
  await page.keyboard.type(' first.')
  await expect.poll(async () => (await seeds()).contentText, patient).toBe('See Gardening 2026 first.')

  const rename = async (title: string) => {
    // Each rename raises the version, so the current one is read just before the update.
    const { version } = await world.request<Note>(`/notes/${target.id}`)
    await world.request(`/notes/${target.id}`, { method: 'PUT', body: { title, version } })
  }
  const before = await seeds()
  await rename('Gardening in 2027')
  // Found by its content, because the card of "Seeds" contains the title of the target, too.
  // Leaving "Seeds" and coming back makes the editor show it anew.
  await open(page, 'Green beds')
  await open(page, 'Seeds')
  await expect.poll(() => textOf(page), patient).toBe('See Gardening in 2027 first.')
  const card = page.locator('[role=option][data-note-id]', { hasText: 'See Gardening in 2027 first.' })
  await card.waitFor()
  // Saving by hand must not write the displayed title into the note. The comparison with `before`
  // covers the whole record, so even a new version or time would fail.
  await page.keyboard.press('Control+s')
  await page.reload()
  await expect.poll(() => textOf(page), patient).toBe('See Gardening in 2027 first.')
  await card.waitFor()
  expect(await seeds()).toEqual(before)

  // A custom link text is kept.
  await editor(page).click({ position: { x: 2, y: 8 } })
  await page.keyboard.press('Home')
  // Thirteen steps from the start of the line put the cursor behind "Gardening", inside the link
  // text. What is typed there makes the text differ from the title, so the next rename must leave
  // it alone.
  for (let step = 0; step < 'See Gardening'.length; step += 1) await page.keyboard.press('ArrowRight')
  await page.keyboard.type(' well')
  await expect.poll(async () => (await seeds()).contentText, patient).toBe('See Gardening well in 2027 first.')
  await rename('Gardening in 2028')
  await page.reload()
  await expect.poll(() => textOf(page), patient).toBe('See Gardening well in 2027 first.')
})

it('splits a long note into ten chapters once despite a lost response, and merges them again', async () => {
  // Chapter 3 has index 2 and refers to footnote `[^2]`, whose definition stands at the end of the
  // book. The split must move that definition into the chapter, while the heading becomes the
  // title.
  const chapters = Array.from({ length: 10 }, (_, index) => `# Chapter ${index + 1}\n\nStory ${index + 1}[^${index}]`)
  const notes = chapters.map((_, index) => `[^${index}]: Footnote ${index + 1}`)
  const book = await create('Book', ['Preface', ...chapters, ...notes].join('\n\n'))
  const page = await world.open()
  await open(page, 'Book')
  await editor(page).click()
  await page.keyboard.press('Control+Home')
  // Typed just before the split, so the split must include this change. The content after the undo
  // shows whether it was kept.
  await page.keyboard.insertText('New ')
  await page.getByRole('button', { name: 'More', exact: true }).first().click()
  await page.getByRole('menuitem', { name: 'Split note' }).click()
  const dialog = page.getByRole('dialog', { name: 'Split note by headings' })
  // The server carries out the split, but the page sees a failed request. The second click must
  // therefore find the chapters already made and not create ten more.
  await page.route('**/split', async (route) => {
    await route.fetch()
    await route.abort()
  })
  await dialog.getByRole('button', { name: 'Split off 10 notes' }).click()
  await dialog.getByRole('alert').waitFor()
  await page.unroute('**/split')
  await dialog.getByRole('button', { name: 'Split off 10 notes' }).click()
  await dialog.getByText('10 notes were made.').waitFor()

  const made = (await world.request<NoteListItem[]>('/notes')).filter(({ title }) => title.startsWith('Chapter'))
  expect(made.map(({ title }) => title)).toEqual(chapters.map((_, index) => `Chapter ${index + 1}`))
  const third = await world.request<Note>(`/notes/${made[2]?.id}`)
  expect(third.content).toBe('Story 3[^2]\n\n[^2]: Footnote 3')
  // The book now holds links to its chapters, and the editor shows their ids in the source.
  await expect.poll(() => textOf(page), patient).toContain(third.id)

  await dialog.getByRole('button', { name: 'Undo split' }).click()
  await expect.poll(() => textOf(page), patient).toContain('Story 10')
  const whole = await world.request<Note>(`/notes/${book.id}`)
  expect(whole.content).toBe(`New ${book.content}`)
  expect((await world.request<NoteListItem[]>('/notes')).some(({ title }) => title.startsWith('Chapter'))).toBe(false)
})
