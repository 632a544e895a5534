/*
 * Types text into notes, then interrupts saving by hanging requests, crashed pages, killed
 * browsers, a stopped server or competing windows, and checks that the text still arrives. The
 * usual path is to wait until the text has reached the point under test, cause the failure, open
 * or reconnect a page and poll the server through stored. Several tests also count notes or words,
 * because sending pending text twice would be as wrong as losing it. The notes share one server,
 * so each has a title of its own, and a test that stops the server starts it again. Tests that
 * kill a browser give it a profile folder on disk, from which the next browser starts.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page, Route } from 'playwright-core'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import type { Note } from '@/api/records'
import {
  createWorld,
  editor,
  openNewNote,
  restartBrowser,
  signIn,
  startBrowser,
  untilOnDisk,
  type World,
} from './world'

let world: World

beforeAll(async () => {
  world = await createWorld()
})
afterAll(() => world.close())

/**
 * Returns the content as stored, which is JSON for rich notes, so the tests look for a phrase in
 * it instead of comparing the whole.
 */
const stored = async (note: Note) => (await world.request<Note>(`/notes/${note.id}`)).content
/**
 * The slash at the end limits this to addresses below the list, so creating a note with a request
 * to the list itself is not matched.
 */
const saves = /\/api\/notes\//

/** Writes are sent but never get a response while the page is open. */
const holdWrites = (page: Page) =>
  page.route(saves, (route: Route) => (route.request().method() === 'GET' ? route.continue() : undefined))

describe.each(['markdown', 'tiptap-json'])('text in %s', (format) => {
  it('survives a reload in the middle of a slow save', async () => {
    // Without the socket, the text has to go through the requests that holdWrites can hold.
    const { page, note } = await openNewNote(world, `Slow ${format}`, format, { withoutSocket: true })
    await holdWrites(page)
    // Starts listening before the typing, as the request could otherwise be over before anyone
    // waits for it.
    const save = page.waitForRequest((request) => request.method() !== 'GET' && saves.test(request.url()))
    await page.keyboard.type('the last sentence')
    await save
    // The save already sent stays unanswered, but writes of the reloaded page must get through.
    await page.unroute(saves)
    await page.reload()
    await expect.poll(() => stored(note)).toContain('the last sentence')
  })

  it('reaches the server after a crash without opening the note', async () => {
    const { page, note } = await openNewNote(world, `Crash ${format}`, format, { withoutSocket: true })
    await holdWrites(page)
    await page.keyboard.type('words of a lost page')
    // A crashing page can't store anything any more, so the words have to be in the local storage
    // before.
    await page.waitForFunction(() => JSON.stringify(localStorage).includes('words of a lost page'))
    const devTools = await page.context().newCDPSession(page)
    const crash = page.waitForEvent('crash')
    // The page dies while handling this command, so its answer is not awaited and an error is
    // ignored. The crash event tells when it has happened.
    devTools.send('Page.crash').catch(() => {})
    await crash

    const next = await world.openBeside(page)
    // The new page has not opened the note yet, so the text must be sent without the help of its
    // editor.
    await expect.poll(() => stored(note)).toContain('words of a lost page')
    await next.locator('[role=option][data-note-id]', { hasText: note.title }).click()
    await expect.poll(() => editor(next).innerText()).toContain('words of a lost page')
  })

  it('that cannot be stored anywhere is reported, blocks closing the page, and is saved after reconnecting', async () => {
    const { page, note } = await openNewNote(world, `Full ${format}`, format, { withoutSocket: true })
    await page.evaluate(() => {
      // Fills the local storage to the last character: whenever a piece doesn't fit, its size is
      // halved, from 1,000,000 to 500,000 and so on down to 1, and then to 0, which ends the loop.
      // Random keys make each piece add to the others instead of replacing one.
      for (let size = 1_000_000; size > 0; ) {
        try {
          localStorage.setItem(`filler ${Math.random()}`, 'x'.repeat(size))
        } catch {
          size = Math.floor(size / 2)
        }
      }
    })
    // With the storage full and the server gone, the typed text exists just in the memory of this
    // page.
    await world.stopServer()
    await page.keyboard.type('nowhere else')
    await page.getByText('Not saved yet').waitFor()

    // Listens before closing, since the question appears while the page is being closed.
    const question = page.waitForEvent('dialog')
    await page.close({ runBeforeUnload: true })
    const dialog = await question
    expect(dialog.type()).toBe('beforeunload')
    // Dismissing the question keeps the page open, and with it the one copy of the text.
    await dialog.dismiss()

    await world.startServer()
    await expect.poll(() => stored(note), { timeout: 20_000 }).toContain('nowhere else')
    await page.getByText('Not saved yet').waitFor({ state: 'detached' })
  })
})

it('is kept as a new note if its note was permanently deleted', async () => {
  const { page, note } = await openNewNote(world, 'Deleted elsewhere', 'markdown')
  // Takes just the browser offline, since the server is still needed to delete the note below.
  await page.context().setOffline(true)
  await page.keyboard.type('written too late')
  await page.getByText('Queued').first().waitFor()
  await world.request(`/notes/${note.id}`, { method: 'DELETE' })
  await page.context().setOffline(false)

  // The parenthesis tells the copy, whose title has an addition, from the original note.
  const copy = page.locator('[role=option][data-note-id]', { hasText: 'Deleted elsewhere (' })
  await copy.click({ timeout: 30_000 })
  await editor(page).getByText('written too late').waitFor()
  await page.reload()
  await copy.waitFor()
  // A second copy would mean that the reload sent the same pending text again.
  expect(await copy.count()).toBe(1)
})

it('that two devices write at the same time is merged', async () => {
  const { page, note } = await openNewNote(world, 'Both write', 'markdown', { withoutSocket: true })
  const second = await world.open({ withoutSocket: true })
  await second.locator('[role=option][data-note-id]', { hasText: note.title }).click()
  await editor(second).click()
  await Promise.all([page.keyboard.type('from the first'), second.keyboard.type('from the second')])
  // The two lookaheads accept the texts in either order, and the s flag lets them stand on
  // different lines.
  await expect.poll(() => stored(note)).toMatch(/(?=.*from the first)(?=.*from the second)/s)
  const notes = await world.request<Note[]>('/notes')
  expect(notes.filter(({ title }) => title.includes(note.title))).toHaveLength(1)
  for (const device of [page, second]) {
    await device.getByText('Save failed').waitFor({ state: 'detached' })
    await device.context().close()
  }
})

it('that several windows write is saved once if only the WebSocket is blocked', async () => {
  const { page, note } = await openNewNote(world, 'Blocked line', 'markdown')
  const write = async (window: Page, text: string) => {
    await window.bringToFront()
    // Waits until all pending text is shown.
    await window.locator('.cm-content[contenteditable=true]').click()
    await window.keyboard.press('Control+End')
    await window.keyboard.type(text)
  }
  const openNote = async () => {
    const window = await world.openBeside(page)
    await window.locator('[role=option][data-note-id]', { hasText: note.title }).click()
    await editor(window).getByText('begun').waitFor()
    return window
  }
  await write(page, 'begun')
  await expect.poll(() => stored(note)).toContain('begun')
  const beside = await openNote()
  let isBlocked = true
  // Affects sockets opened from now on, not the existing ones, and reads isBlocked for each new
  // connection.
  await page.context().routeWebSocket(/\/ws/, (line) => {
    if (isBlocked) void line.close()
    else line.connectToServer()
  })
  // The restart cuts the open connections, so the windows have to reconnect and run into the
  // block.
  await world.stopServer()
  await world.startServer()

  await write(page, ' first')
  const closing = await openNote()
  await write(closing, ' third')
  // Closed right after typing, so ' third' has to arrive although its window is gone.
  await closing.close({ runBeforeUnload: true })
  await write(beside, ' second')
  await write(page, ' more')
  const words = ['begun', 'first', 'second', 'third', 'more']
  const counts = async () => {
    const text = await stored(note)
    // Splitting at a word gives one part more than it occurs: 'begun first' split at 'first' has
    // two parts, so the count is 1. A 0 means lost text, a 2 text that was saved twice.
    return words.map((word) => text.split(word).length - 1)
  }
  await expect.poll(counts, { timeout: 60_000 }).toEqual([1, 1, 1, 1, 1])
  isBlocked = false
  // Sends the event that a browser fires when the network is back.
  for (const open of [page, beside]) await open.evaluate(() => window.dispatchEvent(new Event('online')))
  await write(beside, ' end')
  await expect.poll(() => stored(note), { timeout: 30_000 }).toContain(' end')
  // Once the WebSocket works again, words that were already saved without it must not be added a
  // second time.
  expect(await counts()).toEqual([1, 1, 1, 1, 1])
  const notes = await world.request<Note[]>('/notes')
  expect(notes.filter(({ title }) => title.includes(note.title))).toHaveLength(1)
}, 240_000)

it('is restored after the browser was killed, except for the last second', async () => {
  const profile = await mkdtemp(join(tmpdir(), 'sorna-profile-'))
  const { page: other, note } = await openNewNote(world, 'Long journal', 'markdown')
  // This page just created the note. With it closed, the text below can come from the killed
  // browser alone.
  await other.context().close()
  // 3000 lines of 51 characters make 153,000 characters, so small edits are stored and restored in
  // a long text.
  const content = 'A line of a journal that has grown over the years.\n'.repeat(3000)
  const { version } = await world.request<Note>(`/notes/${note.id}`)
  await world.request(`/notes/${note.id}`, { method: 'PUT', body: { content, contentText: content, version } })

  const first = await startBrowser(profile)
  await first.page.goto(world.url)
  await signIn(first.page)
  await first.page.locator('[role=option][data-note-id]', { hasText: 'Long journal' }).click()
  await editor(first.page).click()
  await first.page.keyboard.press('Control+Home')
  await world.stopServer()
  for (let word = 0; word < 20; word += 1) {
    await first.page.keyboard.type(`word${word} `)
    // Each word is awaited on the disk before the next is typed, so the kill below may not cost
    // any of them.
    await untilOnDisk(first.page, `word${word} `)
  }
  await first.page.getByRole('textbox', { name: 'Note Title' }).first().fill('Long journal, part two')
  await untilOnDisk(first.page, 'Long journal, part two')
  await first.kill()

  await world.startServer()
  const next = await restartBrowser(profile, world)
  // Checked before the note is opened, so the restarted browser has to send the text by itself.
  await expect.poll(() => stored(note), { timeout: 20_000 }).toContain('word18 word19')
  await next.page.locator('[role=option][data-note-id]', { hasText: 'Long journal' }).click()
  const title = async () => (await world.request<Note>(`/notes/${note.id}`)).title
  await expect.poll(title).toBe('Long journal, part two')
  await next.kill()
  // The profile is deleted after the browser that uses it has ended.
  await rm(profile, { recursive: true, force: true })
}, 240_000)

it('is restored after a tab was closed during typing and the browser crashed right after', async () => {
  const profile = await mkdtemp(join(tmpdir(), 'sorna-profile-'))
  const { page: other, note } = await openNewNote(world, 'Last words', 'tiptap-json')
  await other.context().close()
  const first = await startBrowser(profile)
  await first.page.goto(world.url)
  await signIn(first.page)
  // A second tab keeps the browser running when the first one closes, and gives untilOnDisk a page
  // to work with.
  const beside = await first.page.context().newPage()
  await beside.goto(world.url)
  await beside.locator('.nav-rail').waitFor()
  await first.page.locator('[role=option][data-note-id]', { hasText: 'Last words' }).click()
  await editor(first.page).click()
  await world.stopServer()
  await first.page.keyboard.type('farewell')
  // Follows the typing without a wait, so 'farewell' may not be stored yet when the tab starts to
  // close.
  await first.page.close({ runBeforeUnload: true })
  // Long before the browser writes its local storage to disk.
  await untilOnDisk(beside, 'farewell')
  await first.kill()

  await world.startServer()
  const next = await restartBrowser(profile, world)
  await expect.poll(() => stored(note), { timeout: 30_000 }).toContain('farewell')
  await next.kill()
  await rm(profile, { recursive: true, force: true })
}, 240_000)
