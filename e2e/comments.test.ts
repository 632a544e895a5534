/*
 * Checks comments on notes through real browser windows, with the server asked directly for what
 * was stored. Notes come from `create`, are opened by title, and are commented on by selecting
 * text with keys, clicks or taps. Marked text is read back from the browser's highlight registry,
 * so most checks compare plain strings. All tests share one world and its note list, so their
 * titles must stay distinct. Almost everything is polled, because saving, syncing and highlighting
 * finish at their own pace.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, Notebook } from '@/api/records'
import type { NoteComment } from '@/api/routes/sharing'
import { createWorld, editor, type World } from './world'

let world: World
beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

const patient = { timeout: 15_000 }
const sentence = 'Only what is confirmed may go.'
/**
 * The commented sentence stands in the middle, so a test can insert text above it and see whether
 * the mark moves along.
 */
const lines = ['Nothing waits for the network.', sentence, 'Nobody loses a word.']

/**
 * Builds the same three paragraphs in either format: joined by blank lines for markdown, or as a
 * JSON document of paragraph nodes. `contentText` is the plain text in both cases, with one line
 * per paragraph.
 */
async function create(title: string, contentFormat: string): Promise<Note> {
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  const blocks = lines.map((text) => ({ type: 'paragraph', content: [{ type: 'text', text }] }))
  const content = contentFormat === 'markdown' ? lines.join('\n\n') : JSON.stringify({ type: 'doc', content: blocks })
  const body = { notebookId: notebook?.id, title, content, contentText: lines.join('\n'), contentFormat }
  return world.request<Note>('/notes', { method: 'POST', body })
}

/**
 * `hasText` matches any part of an item's text, and the click fails if two items match. A new
 * title must therefore not occur in another listed item.
 */
const open = (page: Page, title: string) => page.locator('[role=option][data-note-id]', { hasText: title }).click()
/**
 * Rich text renders paragraphs as `p` and the markdown source editor renders `.cm-line`, so one
 * locator serves both formats.
 */
const lineOf = (page: Page, text: string) => editor(page).locator('p, .cm-line').filter({ hasText: text })
const commentsOf = async ({ id }: Note) =>
  (await world.request<NoteComment[]>(`/shares/note/${id}/comments`)).map(({ content }) => content)

/**
 * These highlights are ranges registered with the browser, not elements, so no locator can find
 * them. The ranges are turned into their text inside the page, because live ranges cannot be
 * returned from `evaluate`.
 */
const highlighted = (page: Page) =>
  page.evaluate(() => [...CSS.highlights.values()].flatMap((ranges) => [...ranges].map(String)))

it.each(['tiptap-json', 'markdown'])('marks a commented sentence until it is deleted (%s)', async (format) => {
  const title = `Plan in ${format}`
  const note = await create(title, format)
  const page = await world.open()
  await open(page, title)
  await lineOf(page, sentence).click()
  // Home and Shift+End select the whole sentence, provided it fits on one visual line.
  await page.keyboard.press('Home')
  await page.keyboard.press('Shift+End')
  await page.getByRole('button', { name: 'Add annotation' }).click()
  const composer = page.getByRole('textbox', { name: 'Enter an annotation…' })
  await composer.fill('Confirmed by whom?')
  await composer.press('Control+Enter')
  await expect.poll(() => commentsOf(note), patient).toEqual(['Confirmed by whom?'])

  // Text and a new paragraph go in above the sentence. A mark held as a fixed offset would now
  // cover other words.
  await lineOf(page, 'Nothing waits').click()
  await page.keyboard.press('Home')
  await page.keyboard.insertText('Added above. ')
  await page.keyboard.press('Enter')
  await expect.poll(() => highlighted(page), patient).toEqual([sentence])

  await lineOf(page, sentence).click()
  await page.keyboard.press('Home')
  // One key press for each of the four letters puts the caret right after "Only", inside the
  // marked range. What is typed there has to widen the mark, giving "Only now and then what is
  // confirmed may go."
  for (const _ of 'Only') await page.keyboard.press('ArrowRight')
  await page.keyboard.type(' now and then')
  const written = sentence.replace('Only', 'Only now and then')
  await expect.poll(() => highlighted(page), patient).toEqual([written])
  // A window opened after the edits has seen none of them happen, so it must find the changed
  // range from stored or synced data.
  const other = await world.open()
  await open(other, title)
  await expect.poll(() => highlighted(other), patient).toEqual([written])
  await other.context().close()

  // The button is still found by the original sentence after the text has changed: the thread
  // quotes the words as they were when commented on.
  const quote = page.getByRole('complementary').getByRole('button', { name: sentence })
  await quote.click()
  await expect.poll(() => page.evaluate(() => String(getSelection())), patient).toBe(written)
  const stored = async () => (await world.request<Note>(`/notes/${note.id}`)).contentText
  // The first piece replaces the selected sentence and the others continue it. Waiting for each
  // piece to be stored spreads the rewrite over several saves. The line ends as "All of it may go.
  // Really.", and the mark must stop after "go.", leaving out the new sentence.
  for (const typed of ['Al', 'l of it', ' may go. Really.']) {
    await page.keyboard.type(typed)
    await expect.poll(stored, patient).toContain(typed)
  }
  await expect.poll(() => highlighted(page), patient).toEqual(['All of it may go.'])

  await quote.click()
  await expect.poll(() => page.evaluate(() => String(getSelection())), patient).toBe('All of it may go.')
  // With its text gone the comment has nothing to mark, but its thread stays, and a click on the
  // quote says that the place cannot be found.
  await page.keyboard.press('Delete')
  await expect.poll(() => highlighted(page), patient).toEqual([])
  await quote.click()
  await page.getByText('this annotation cannot be located').waitFor()
})

it('keeps the highlight of a comment under another user’s caret, and opens the thread on click', async () => {
  const note = await create('Read by two', 'markdown')
  const page = await world.open()
  await open(page, note.title)
  const words = 'what is confirmed'
  await lineOf(page, sentence).click()
  await page.keyboard.press('Home')
  // Five presses pass "Only " and one press for each character of `words` selects exactly that
  // phrase, so the mark begins and ends inside the line.
  for (const _ of 'Only ') await page.keyboard.press('ArrowRight')
  for (const _ of words) await page.keyboard.press('Shift+ArrowRight')
  await page.getByRole('button', { name: 'Add annotation' }).click()
  const composer = page.getByRole('textbox', { name: 'Enter an annotation…' })
  await composer.fill('By whom?')
  await composer.press('Control+Enter')
  const thread = page.getByRole('complementary').getByText('By whom?')
  await thread.waitFor()
  // The panel is closed first, so that the thread can only come back through the click on the
  // marked words.
  await page.getByRole('complementary').getByRole('button', { name: 'Close' }).click()
  await thread.waitFor({ state: 'detached' })
  // The offset is measured from the line's top left corner and has to land on the marked words,
  // beyond "Only ".
  await lineOf(page, sentence).click({ position: { x: 90, y: 10 } })
  await thread.waitFor()

  const other = await world.open()
  await open(other, note.title)
  await lineOf(other, sentence).click({ position: { x: 90, y: 10 } })
  const caret = page.locator('.cm-ySelectionInfo')
  // Left and then right brings the caret back to its place but changes the selection, so each poll
  // gives the other window a new movement to show.
  const move = async () => {
    await other.keyboard.press('ArrowLeft')
    await other.keyboard.press('ArrowRight')
    return caret.count()
  }
  await expect.poll(move, patient).toBe(1)
  // The other user's caret sits inside the marked words and adds its name label to the range's
  // text. Removing "admin" and everything but lowercase letters leaves "whatisconfirmed", whatever
  // the widget inserts.
  const marked = async () => (await highlighted(page)).map((text) => text.replace('admin', '').replace(/[^a-z]/g, ''))
  await expect.poll(marked, patient).toEqual(['whatisconfirmed'])
  await other.close()
  await caret.waitFor({ state: 'detached' })
  // Once the other caret is gone the range must read exactly as before, spaces included.
  await expect.poll(() => highlighted(page), patient).toEqual([words])
})

it('saves a comment to its own note when another note is opened', async () => {
  const [first, second] = [await create('First', 'markdown'), await create('Second', 'markdown')]
  const page = await world.open()
  await open(page, 'First')
  await page.getByRole('button', { name: 'More', exact: true }).last().click()
  await page.getByRole('menuitem', { name: 'Note Comments' }).click()
  const composer = page.getByRole('textbox', { name: 'Enter a comment…' })
  await composer.fill('About the first')
  await open(page, 'Second')
  // The composer stays open while the note changes, so it must drop the unsent text from view.
  // Otherwise "About the first" could be sent to the second note.
  await expect.poll(() => composer.inputValue(), patient).toBe('')
  await composer.fill('About the second')
  await composer.press('Control+Enter')
  await expect.poll(() => commentsOf(second), patient).toEqual(['About the second'])
  // The reload clears the page's memory, so the first note's draft must come from storage that
  // outlives it.
  await page.reload()
  await open(page, 'First')
  await page.getByRole('button', { name: 'More', exact: true }).last().click()
  await page.getByRole('menuitem', { name: 'Note Comments' }).click()
  await expect.poll(() => composer.inputValue(), patient).toBe('About the first')
  await composer.press('Control+Enter')
  await expect.poll(() => commentsOf(first), patient).toEqual(['About the first'])
  expect(await commentsOf(second)).toEqual(['About the second'])
})

it('sets the caret and offers the thread on a tap into commented text on a phone', async () => {
  const title = 'Plan on the phone'
  const note = await create(title, 'markdown')
  const wide = await world.open()
  await open(wide, title)
  await lineOf(wide, sentence).click()
  await wide.keyboard.press('Home')
  await wide.keyboard.press('Shift+End')
  await wide.getByRole('button', { name: 'Add annotation' }).click()
  const composer = wide.getByRole('textbox', { name: 'Enter an annotation…' })
  await composer.fill('By whom?')
  await composer.press('Control+Enter')
  await expect.poll(() => commentsOf(note), patient).toEqual(['By whom?'])
  await wide.context().close()

  // The comment was made in a wide window; the phone only has to show it. `hasTouch` is required
  // for `tap`.
  const page = await world.open({ viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true })
  await open(page, title)
  // Tapping before the mark is there would be a tap on ordinary text, and the button would not be
  // offered.
  await expect.poll(() => highlighted(page), patient).toEqual([sentence])
  await lineOf(page, sentence).tap()
  const show = page.getByRole('button', { name: 'Show the annotation' })
  await show.waitFor()
  // Typing without another tap proves that the first one focused the editor instead of opening the
  // thread.
  await page.keyboard.type('Now! ')
  await expect.poll(() => editor(page).innerText(), patient).toContain('Now! ')
  // It is still offered after the tap has set the caret.
  await show.tap()
  await page.getByText('By whom?').waitFor()
})

it('keeps a thread resolved when two users resolve it', async () => {
  const note = await create('Settled', 'markdown')
  const path = `/shares/note/${note.id}/comments`
  await world.request(path, { method: 'POST', body: { content: 'By whom?' } })
  const pages = [await world.open(), await world.open()]
  const buttons = pages.map((page) => page.getByRole('button', { name: 'Mark as resolved' }))
  // Both windows must show the button before either is clicked, so that the second user can act on
  // a view in which the thread is still open. A request that merely flipped the state would then
  // reopen it.
  for (const [index, page] of pages.entries()) {
    await open(page, 'Settled')
    await page.getByRole('button', { name: 'More', exact: true }).last().click()
    await page.getByRole('menuitem', { name: 'Note Comments' }).click()
    await buttons[index]?.waitFor()
  }
  for (const button of buttons) await button.click()
  await expect.poll(() => Promise.all(buttons.map((button) => button.count())), patient).toEqual([0, 0])
  // The server reports the state as the number 1, not `true`. The array also has to match in
  // length, so there is just one comment.
  expect(await world.request<NoteComment[]>(path)).toMatchObject([{ isResolved: 1 }])
})

it('lets users who may only comment select text on a phone', async () => {
  const folder = await world.request<Notebook>('/notebooks', { method: 'POST', body: { name: 'Letters' } })
  const content = lines.join('\n\n')
  const letter = { notebookId: folder.id, title: 'A letter', content, contentText: content, contentFormat: 'markdown' }
  const note = await world.request<Note>('/notes', { method: 'POST', body: letter })
  // The folder is published by link with the right to comment but not to edit. The reader then
  // joins it with an account of their own.
  const settings = { accessMode: 'link', permission: 'comment', allowComment: true }
  const publication = { method: 'PUT', body: settings }
  const { token } = await world.request<{ token: string }>(`/notebooks/${folder.id}/publication`, publication)
  const mei = { username: 'mei', password: 'secret-password' }
  const reader = await world.request<{ token: string }>('/auth/register', { method: 'POST', body: mei })
  // Joining has to happen as the reader, so the request carries the reader's token.
  await fetch(`${world.url}/api/shared/notebook-public/${token}/join`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${reader.token}`, 'Content-Type': 'application/json' },
    body: '{}',
  })

  const page = await world.open({ signedIn: false, hasTouch: true })
  // Storage belongs to an origin, so the token is set in a page that is already open, and the
  // reload lets the program start with it.
  await page.evaluate((token) => localStorage.setItem('sorna-token', token), reader.token)
  await page.reload()
  await page.getByRole('treeitem', { name: 'Letters' }).press('ArrowRight')
  await page.getByRole('treeitem', { name: 'A letter' }).click()
  await page.locator('.sorna-md-preview p').first().waitFor()
  // The note is opened through the folder tree at the wide size, and the window shrinks to a
  // phone's width only afterwards.
  await page.setViewportSize({ width: 390, height: 844 })
  await page.getByRole('button', { name: 'Source', exact: true }).tap()
  // A triple click selects the whole line, which works without a caret or editing rights.
  await lineOf(page, sentence).click({ clickCount: 3 })
  await page.getByRole('button', { name: 'Add annotation' }).tap()
  await page.getByText('Select text in the source').waitFor()
  const composer = page.getByRole('textbox', { name: 'Enter an annotation…' })
  await composer.fill('Since when?')
  await composer.press('Control+Enter')
  await expect.poll(() => commentsOf(note), patient).toEqual(['Since when?'])
})
