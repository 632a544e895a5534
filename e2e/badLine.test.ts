/*
 * Writes notes while requests are lost, delayed, refused, or answered by something other than the
 * server, and checks that the server ends up with each text once. The tests put faults between
 * page and server with Playwright routes, or stop the server, then type as a user would. Where
 * faults are lifted, a simulated "online" event prompts the page to send what it has queued. The
 * final checks read from the server, not from the page. All tests share one world, so each uses
 * its own titles.
 */
import type { Page, Route } from 'playwright-core'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import type { Note } from '@/api/records'
import { createWorld, editor, fetchAhead, holdRequests, nextFrames, openNewNote, type World } from './world'

let world: World

beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

const notes = () => world.request<Note[]>('/notes')
const stored = async ({ id }: Note) => (await world.request<Note>(`/notes/${id}`)).contentText
/**
 * Matches addresses below a note or block, such as /api/notes/5, but not the list at /api/notes.
 * Creating and listing notes is therefore not affected by these routes.
 */
const writes = /\/api\/(notes|blocks)\//

/**
 * Fires the browser's event without changing the connection itself, so faults have to be removed
 * separately.
 */
const lineIsBack = (page: Page) => page.evaluate(() => window.dispatchEvent(new Event('online')))

describe.each(['markdown', 'tiptap-json'])('on a bad connection, text in %s', (format) => {
  it('arrives complete and in order, without conflicts with own changes', async () => {
    // Routes set with page.route don't catch WebSocket messages, so text sent over a socket would
    // bypass the faults.
    const { page, note } = await openNewNote(world, `Bad line ${format}`, format, { withoutSocket: true })
    const late = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds))
    const faults: ((route: Route) => Promise<unknown>)[] = [
      (route) => route.continue(),
      // The server has stored the text, but the response is lost.
      (route) => route.fetch().then(() => route.abort()),
      (route) => late(900).then(() => route.continue()),
      (route) => route.abort(),
      (route) => route.fetch().then(() => route.continue()),
      (route) => route.fulfill({ status: 502, body: 'Bad gateway' }),
    ]
    let count = 0
    // Reading passes through and doesn't advance the counter. Writes take the faults in turn: the
    // first is forwarded, the second loses its response, and the eighth, with a count of 7, loses
    // its response again, as 7 % 6 is 1.
    await page.route(writes, (route) =>
      route.request().method() === 'GET' ? route.continue() : faults[count++ % faults.length]?.(route),
    )
    const words = Array.from({ length: 18 }, (_, index) => `word${index}`)
    for (const [index, word] of words.entries()) {
      await page.keyboard.type(`${word} `, { delay: 8 })
      // Pauses after word2, word5 and so on give the page time to send. The pause is shorter than
      // the delay of 900 ms above, so typing goes on while a delayed write is still held.
      if (index % 3 === 2) await page.waitForTimeout(650)
    }
    // A delayed handler may still be running here; its errors must not fail the test.
    await page.unrouteAll({ behavior: 'ignoreErrors' })
    await lineIsBack(page)
    // An exact comparison also finds repeated, missing or swapped words. Trimming removes the
    // space typed after the last word.
    await expect.poll(async () => (await stored(note)).trim(), { timeout: 20_000 }).toBe(words.join(' '))
    // A copy made because of a conflict would be counted here if its title starts with the same
    // words.
    expect((await notes()).filter(({ title }) => title.startsWith(note.title))).toHaveLength(1)
  })

  it('is not confirmed by the response of a captive portal', async () => {
    const { page, note } = await openNewNote(world, `Hotel ${format}`, format, { withoutSocket: true })
    // The status reports success; only the content type and body show that the server never got
    // the text.
    const welcome = { status: 200, contentType: 'text/html', body: '<h1>Welcome</h1>' }
    await page.route(writes, (route) => route.fulfill(welcome))
    await page.keyboard.type('still ours')
    await page.getByText('Queued').first().waitFor()
    // The listener has to exist before the event is fired, or a quick response could be missed.
    const answered = page.waitForResponse(writes)
    await lineIsBack(page)
    await answered
    await page.unrouteAll({ behavior: 'ignoreErrors' })
    // Nothing is typed again, so the text can arrive only if the page kept it after the false
    // success.
    await lineIsBack(page)
    await expect.poll(() => stored(note), { timeout: 20_000 }).toBe('still ours')
  })
})

it('lists notes created offline by their titles, and sends them later', async () => {
  const { page } = await openNewNote(world, 'Before the storm', 'markdown')
  // Has to run while the server still answers.
  await fetchAhead(page)
  await world.stopServer()
  for (const title of ['First in the dark', 'Second in the dark']) {
    await page.getByRole('button', { name: 'New Note' }).first().click()
    await page.getByRole('menuitem').first().click()
    await page.locator('.note-text').waitFor()
    await page.getByPlaceholder(/title/i).first().fill(title)
    await editor(page).click()
    await page.keyboard.type(`${title}, with words`)
    await page.locator('[role=option][data-note-id]', { hasText: title }).waitFor()
  }
  // The server is still stopped, so the text of the first note has to come from the browser.
  await page.locator('[role=option][data-note-id]', { hasText: 'First in the dark' }).click()
  await expect.poll(() => editor(page).innerText()).toBe('First in the dark, with words')
  await world.startServer()
  await lineIsBack(page)
  const texts = async () => (await notes()).map(({ contentText }) => contentText).join(' | ')
  await expect.poll(texts, { timeout: 20_000 }).toContain('First in the dark, with words')
  await expect.poll(texts, { timeout: 20_000 }).toContain('Second in the dark, with words')
})

it('lists a new note by its title while the server reports the old one', async () => {
  const page = await world.open()
  let answer = () => {}
  // The executor runs at once, so `answer` is the real resolver before a route can wait for the
  // promise.
  const isTitled = new Promise<void>((resolve) => {
    answer = resolve
  })
  await page.routeWebSocket(/\/ws/, (socket) => {
    const server = socket.connectToServer()
    // Holds back only the news of a changed list. Other messages pass at once, and those from the
    // page to the server are still forwarded automatically.
    server.onMessage(async (message) => {
      if (String(message).includes('note:list-updated')) await isTitled
      socket.send(message)
    })
  })
  await page.route('**/api/notes', async (route) => {
    // Fetching before waiting matters: the response is a snapshot from before the new title was
    // saved, and is delivered late.
    const response = await route.fetch()
    await isTitled
    await route.fulfill({ response })
  })
  const saveTitle = await holdRequests(page, writes, 'PUT')
  // Only sockets opened after routeWebSocket are routed, so the page has to connect again.
  await page.reload()
  await page.getByRole('button', { name: 'Create at the top level' }).click()
  await page.getByRole('menuitem', { name: 'Markdown note' }).click()
  await page.keyboard.press('Enter')
  await page.getByPlaceholder(/title/i).first().click()
  await page.keyboard.press('ControlOrMeta+a')
  await page.keyboard.type('Holiday')
  await page.keyboard.press('Enter')
  await page.getByRole('treeitem', { name: 'Holiday' }).waitFor()
  const titleRequest = page.waitForRequest((request) => request.method() === 'PUT' && writes.test(request.url()))
  answer()
  await titleRequest
  // The count below doesn't wait, so the page first gets time to draw the outdated list.
  await nextFrames(page)
  expect(await page.getByText('Untitled Markdown').count()).toBe(0)
  saveTitle()
  await expect.poll(async () => (await notes()).map(({ title }) => title)).toContain('Holiday')
})

it('shows a new document once in the tree after a lost response', async () => {
  const page = await world.open()
  // The route is never removed. Each attempt reaches the server and looks failed to the page, so
  // repeated attempts must not create a second document.
  await page.route('**/knowledge-tree/nodes?*', (route) => route.fetch().then(() => route.abort()))
  await page.getByRole('button', { name: 'Create at the top level' }).click()
  await page.getByRole('menuitem', { name: 'Markdown note' }).click()
  await page.keyboard.press('ControlOrMeta+a')
  await page.keyboard.type('Made once')
  await page.keyboard.press('Enter')
  await editor(page).click()
  await page.keyboard.type('and written in')
  const made = async () => (await notes()).filter(({ title }) => title === 'Made once').map(({ id }) => id)
  // The queue doesn't wait for the next connection check, half a minute later.
  await expect.poll(async () => JSON.stringify(await notes()), { timeout: 15_000 }).toContain('and written in')
  expect(await made()).toHaveLength(1)
})
