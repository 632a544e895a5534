/*
 * Runs browser scenarios against one server that holds two notes, one rich and one in Markdown,
 * and checks what still works while code, data or connections are missing. The server and both
 * notes are created once and shared, so a test that stops the server has to start it again if
 * another test follows, and text typed into a note stays there for later tests. That is why the
 * locators look for a part of the text, such as 'rich words', that the edits leave intact. Each
 * test opens pages of its own and brings about the failure at a chosen moment, after waiting for
 * whatever must be loaded or stored by then.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Note } from '@/api/records'
import { createWorld, fetchAhead, holdRequests, signIn, untilOnDisk, type World } from './world'

let world: World
beforeAll(async () => {
  world = await createWorld()
  // contentText merely repeats the title, so finding 'rich words' in an editor shows that the
  // content itself was rendered.
  const create = (title: string, contentFormat: string, content: string) =>
    world.request<Note>('/notes', { method: 'POST', body: { title, content, contentText: title, contentFormat } })
  const document = { type: 'doc', content: [{ type: 'paragraph', content: [{ type: 'text', text: 'rich words' }] }] }
  await create('Rich', 'tiptap-json', JSON.stringify(document))
  // The first test needs the task and the code block: it clicks the checkbox and waits for 'let a
  // = 1' in the preview.
  await create('Marked', 'markdown', 'marked words\n\n- [ ] pack\n\n```js\nlet a = 1\n```')
})
afterAll(() => world.close())

it('opens both kinds of notes and adds a task offline, even if none was opened before', async () => {
  const page = await world.open()
  const open = async (title: string) => {
    await page.locator('[role=option][data-note-id]', { hasText: title }).click()
    // The text of each note starts with its title in lower case, so 'Marked' waits for 'marked
    // words'. An editable element with these words means that the editor is running, not just a
    // placeholder.
    await page.locator('[contenteditable="true"]', { hasText: `${title.toLowerCase()} words` }).waitFor()
  }
  await open('Rich')
  await open('Marked')
  // A reload drops the modules held in memory and starts a new list of resources, so the steps
  // below can't profit from the editors opened above.
  await page.reload()
  await page.locator('[role=option][data-note-id]').first().waitFor()
  // Keeps the file name of each script: an address ending in '/a.js' gives 'a.js', while other
  // addresses give null, which becomes an empty list and vanishes in flatMap.
  const scripts = () =>
    page.evaluate(() => performance.getEntriesByType('resource').flatMap(({ name }) => /[^/]+\.js$/.exec(name) ?? []))
  // Has to finish before the server stops, as code that is missing by then can't be loaded any
  // more.
  await fetchAhead(page)
  await world.stopServer()
  await open('Rich')
  await open('Marked')
  await page.getByTitle('Preview', { exact: true }).click()
  await page.locator('.sorna-md-preview', { hasText: 'let a = 1' }).waitFor()
  await page.locator('.sorna-md-preview input[type=checkbox]').click()
  await page.locator('.sorna-md-preview input[type=checkbox]:checked').waitFor()
  await page.getByRole('button', { name: 'Tasks', exact: true }).click()
  await page.getByLabel('Add a new task').fill('Thought of on the train')
  await page.keyboard.press('Enter')
  await page.locator('[data-task-id]', { hasText: 'Thought of on the train' }).waitFor()
  // Neither note has a formula or a diagram, so scripts with these names must not be loaded, even
  // with the preview open.
  expect((await scripts()).filter((name) => /katex|mermaid/i.test(name))).toEqual([])
  await world.startServer()
})

it('opens a note that another window has edited offline', async () => {
  const page = await world.open()
  const open = (window: Page) => window.locator('[role=option][data-note-id]', { hasText: 'Rich' }).click()
  const text = (window: Page) => window.locator('[contenteditable="true"]', { hasText: 'rich words' })
  // The first page doesn't open the note until the server is gone, so the edited text it shows
  // then has to come from what the browser has stored.
  const beside = await world.openBeside(page)
  await open(beside)
  await text(beside).waitFor()
  await fetchAhead(page)
  await world.stopServer()
  await text(beside).click()
  await beside.keyboard.press('ControlOrMeta+End')
  await beside.keyboard.type(', and more')
  // Without this wait, the other window could open the note before the edit is stored.
  await untilOnDisk(beside, 'rich words, and more')
  await open(page)
  await text(page).getByText('rich words, and more').waitFor()
  await world.startServer()
})

it('retries loading an editor after a failure', async () => {
  const page = await world.open({ signedIn: false })
  // Blocked before the reload and the sign-in, so that the first attempt to load the editor fails.
  await page.route('**/assets/RichText*.js', (route) => route.abort())
  await page.reload()
  await signIn(page)
  await page.locator('[role=option][data-note-id]', { hasText: 'Rich' }).click()
  await page.getByText('This screen has not loaded').waitFor()
  await page.unroute('**/assets/RichText*.js')
  await page.getByRole('button', { name: 'Load again' }).click()
  await page.locator('[contenteditable="true"]', { hasText: 'rich words' }).waitFor()
})

it('says that a new note is loading right after the start, and then takes what is typed', async () => {
  const page = await world.open()
  // Both requests are held from before the reload until the early keys are typed, which keeps the
  // new note in its loading state for that long.
  const releaseFolders = await holdRequests(page, /\/api\/knowledge-tree/, 'GET')
  const releaseEditor = await holdRequests(page, '**/assets/RichText*.js', 'GET')
  await page.reload()
  await page.locator('#app-boot-splash').waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Tasks', exact: true }).click()
  await page.keyboard.press('Alt+n')
  await page.getByText('Loading note').waitFor()
  // Too early: these keys neither press "Tasks" again nor move the focus to a field there.
  await page.keyboard.type(' n')
  releaseFolders()
  releaseEditor()
  // The title field itself must have the focus, since the next keys go to whatever is focused.
  await page.getByLabel('Note Title').and(page.locator(':focus')).waitFor()
  await page.keyboard.type('Written at once')
  await page.keyboard.press('Enter')
  await page.locator('[role=option][data-note-id]', { hasText: 'Written at once' }).waitFor()
})

it('shows unsent text of an earlier visit at once when the server becomes unreachable', async () => {
  const page = await world.open()
  const open = (window: Page) => window.locator('[role=option][data-note-id]', { hasText: 'Marked' }).click()
  const text = (window: Page) => window.locator('.cm-content[contenteditable="true"]', { hasText: 'marked words' })
  await open(page)
  await text(page).waitFor()
  // The connection is up before the server stops, so the text is typed after losing a working
  // connection.
  await page.getByTitle('Live collaboration').waitFor()
  await world.stopServer()
  await text(page).click()
  await page.keyboard.press('Control+Home')
  await page.keyboard.type('first, ')
  await untilOnDisk(page, 'first, marked words')
  // Opened in the same context, so it shares the browser storage with the page that is closed
  // next.
  const later = await page.context().newPage()
  await page.close()
  await world.startServer()
  // The page loads, but all of its requests fail.
  await later.addInitScript(() => {
    window.fetch = () => Promise.reject(new TypeError('Failed to fetch'))
    window.WebSocket = class extends WebSocket {
      constructor() {
        super('ws://127.0.0.1:9')
      }
    }
  })
  const warnings: string[] = []
  later.on('console', (message) => warnings.push(message.text()))
  await later.goto(world.url)
  await later.locator('[role=option][data-note-id]').first().waitFor()
  await world.stopServer()
  await open(later)
  await text(later).waitFor()
  // The wait above also matches the text without the edit. Reading once, without polling,
  // therefore checks that the unsent words are there from the start.
  expect(await text(later).innerText()).toContain('first, marked words')
  expect(warnings.filter((warning) => warning.includes('words still wait'))).toEqual([])
})
