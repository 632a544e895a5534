/*
 * Checks that typed text ends up in the right note while notes are shown side by side, swapped,
 * trashed, mirrored, converted or opened late. The starting notes come from the API, the main one
 * is opened from the list, and openBeside adds a second pane where a test needs it. editor(page)
 * then stands for the main note and text(pane) for the other. Stored rich text is JSON and is
 * searched for a passage, whereas Markdown can be compared whole.
 */
import type { Locator, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note, Notebook } from '@/api/records'
import { createWorld, editor, holdRequests, type World } from './world'

let world: World

beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

const patient = { timeout: 15_000 }
const stored = async ({ id }: Note) => (await world.request<Note>(`/notes/${id}`)).content

async function addNote(title: string, contentFormat: string, content = ''): Promise<Note> {
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  const body = { notebookId: notebook?.id, title, content, contentText: '', contentFormat }
  return world.request<Note>('/notes', { method: 'POST', body })
}

const row = (page: Page, { title }: Note) => page.locator('[role=option][data-note-id]', { hasText: title })

/** Opens the second note from the tree's menu. */
async function openBeside(page: Page, note: Note, entry = 'Open in split below'): Promise<Locator> {
  await page.getByRole('treeitem', { name: note.title }).click({ button: 'right' })
  await page.getByText(entry).click()
  const pane = page.getByRole('region', { name: note.title })
  await pane.getByRole('button', { name: 'Close split' }).waitFor()
  return pane
}

const text = (pane: Locator) => pane.locator('.ProseMirror, .cm-content').first()

it('saves all text of two notes that were edited offline, swapped and closed', async () => {
  const left = await addNote('Left', 'tiptap-json')
  const right = await addNote('Right', 'markdown')
  const page = await world.open()
  await row(page, left).click()
  await editor(page).click()
  const beside = await openBeside(page, right)
  await text(beside).waitFor()
  await world.stopServer()

  await editor(page).click()
  await page.keyboard.type('left words')
  await text(beside).click()
  await page.keyboard.type('right words')
  // From here the panes have changed places: editor(page) is the right note, and the left one is
  // found in a region with its own title.
  await beside.getByRole('button', { name: 'Make this the main note' }).click()
  const swapped = page.getByRole('region', { name: 'Left' })
  await expect.poll(() => text(swapped).innerText(), patient).toContain('left words')
  await expect.poll(() => editor(page).innerText(), patient).toContain('right words')
  await text(swapped).click()
  await page.keyboard.press('Control+End')
  await page.keyboard.type(' and the last')
  // By default Playwright closes a page without its beforeunload handlers. This closes it as a
  // user would, with the last words just typed and no server to take them.
  await page.close({ runBeforeUnload: true })

  await world.startServer()
  const context = page.context()
  // A page of the same context finds the data that the closed one kept in the browser. Neither
  // note is opened here, so the unsent text must be sent from that store.
  const next = await context.newPage()
  await next.goto(world.url)
  await expect.poll(() => stored(left), patient).toContain('left words and the last')
  await expect.poll(() => stored(right), patient).toContain('right words')
})

it('keeps the focus in the second note when the first one is moved to the trash', async () => {
  const first = await addNote('Gone', 'markdown', 'start')
  const second = await addNote('Staying', 'tiptap-json')
  const page = await world.open()
  await row(page, first).click()
  const beside = await openBeside(page, second)
  await text(beside).click()
  await page.keyboard.type('one ')
  // The change comes from outside the page, as from another device. The wait for the placeholder
  // then makes sure that 'two' is typed after the first note has gone; without a click it lands
  // behind 'one ' only if focus and caret stayed.
  await world.request(`/notes/${first.id}`, { method: 'PUT', body: { isTrashed: 1 } })
  await page.getByText('Select a note to start editing').waitFor()
  await page.keyboard.type('two')
  await expect.poll(() => stored(second), patient).toContain('one two')
})

it('mirrors the same note read-only, and shows the latest text of the second note when opened from the list', async () => {
  const first = await addNote('First', 'markdown', 'start')
  const second = await addNote('Second', 'tiptap-json')
  const page = await world.open()
  await row(page, first).click()
  await editor(page).click()
  const mirror = await openBeside(page, first)
  await mirror.getByText('Mirror', { exact: true }).waitFor()
  await editor(page).click()
  await page.keyboard.press('Control+End')
  await page.keyboard.type(' goes on')
  await expect.poll(() => text(mirror).innerText(), patient).toContain('start goes on')
  await text(mirror).click()
  await page.keyboard.type('ignored')
  expect(await text(mirror).innerText()).not.toContain('ignored')

  const beside = await openBeside(page, second)
  await text(beside).click()
  await page.keyboard.type('just written')
  // Opens the note without waiting until the words are saved, so an older text from the server
  // would show up here as a failure.
  await row(page, second).click()
  await expect.poll(() => editor(page).innerText(), patient).toContain('just written')
  await expect.poll(() => stored(second), patient).toContain('just written')
  await expect.poll(() => stored(first), patient).toBe('start goes on')
})

it('isolates a cloned page from the application, and asks before editing it', async () => {
  // The page tries to reach out in three ways: a style for the body, a bar fixed to the window's
  // top, and two scripts that would change the title of the surrounding document.
  const clone = await addNote(
    'Clone',
    'html',
    `<!doctype html><html><head><style>body { background: red } .bar { position: fixed; inset: 0 0 auto }</style>
    <script>parent.document.title = 'taken over'</script></head><body onload="parent.document.title = 'taken over'">
    <div class="bar">Banner</div><h1>Cloned heading</h1></body></html>`,
  )
  const page = await world.open()
  await row(page, clone).click()
  const frame = page.frameLocator('iframe[title="HTML Preview"]')
  await frame.getByText('Cloned heading').waitFor()
  expect(await page.title()).not.toContain('taken over')
  await page.getByRole('button', { name: 'Switch to Edit Mode' }).click()
  await page.getByRole('button', { name: 'Continue Editing' }).click()
  await text(page.locator('main')).click()
  await page.keyboard.type('Mine: ')
  // JSON.parse throws as long as the server holds the HTML; expect.poll takes that as a failed try
  // and repeats.
  await expect.poll(async () => JSON.parse(await stored(clone)).type, patient).toBe('doc')
})

it.each<[string, (page: Page) => Promise<void>]>([
  [
    'a menu',
    async (page) => {
      await page.getByRole('button', { name: 'New Note' }).first().click()
      await page.getByRole('menuitem', { name: /^New Note/ }).click()
    },
  ],
  ['the menu of the desktop program', (page) => page.evaluate(() => void dispatchEvent(new Event('sorna:new-note')))],
])('puts text typed right after using %s into the new note, even if it opens late', async (way, ask) => {
  const before = await addNote(`Before ${way}`, 'tiptap-json')
  const page = await world.open()
  await row(page, before).click()
  const title = page.getByPlaceholder(/title/i).first()
  await title.click()
  const answerFirst = await holdRequests(page, '**/api/notes', 'POST')
  await ask(page)
  await page.keyboard.type('Its title')
  await page.keyboard.press('Enter')
  await page.keyboard.type('and its')
  // The held request goes on between 'and its' and ' text'. Five keys at 50 ms give the note about
  // a quarter of a second to open in mid-typing, and the text must still be in one piece.
  answerFirst()
  await page.keyboard.type(' text', { delay: 50 })
  await expect.poll(() => editor(page).innerText(), patient).toBe('and its text')
  expect(await title.inputValue()).toBe('Its title')

  // A user who has opened another note stays there.
  const answerSecond = await holdRequests(page, '**/api/notes', 'POST')
  await ask(page)
  await page.keyboard.type(`Left by ${way}`)
  await row(page, before).click()
  await expect.poll(() => title.inputValue(), patient).toBe(before.title)
  await editor(page).click()
  await page.keyboard.type('still')
  // The late answer comes while the user types in the older note. It must add the new note to the
  // list without taking the focus, or ' here' would go astray.
  answerSecond()
  await page.keyboard.type(' here', { delay: 50 })
  await page.locator('[role=option][data-note-id]', { hasText: `Left by ${way}` }).waitFor()
  await expect.poll(() => stored(before), patient).toContain('still here')
})
