/*
 * Checks the daily records, which are moments, drafts, the calendar and journals, across windows,
 * reloads, a killed browser and a stopped server. Tests act through the page helpers and then
 * compare with `moments` or a direct request. They share one world and what they post stays there
 * unless deleted, so some checks depend on their order: the first expects an empty timeline and a
 * later one counts all journals. Independent devices come from `world.open`, and windows that
 * share stored drafts from `world.openBeside`.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { folderLockBroadcastKey } from '@/api/folderUnlock'
import type { Note } from '@/api/records'
import type { DiaryPost, DiaryTimeline } from '@/api/routes/diary'
import type { JournalArchiveMonth } from '@/api/routes/journals'
import { addMonthsToDateKey, dateKeyFromToday } from '@/lib/dateKeys'
import {
  createWorld,
  editor,
  holdRequests,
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

const patient = { timeout: 15_000 }
const moments = async () => (await world.request<DiaryTimeline>('/diary/timeline')).items
const composer = (page: Page) => page.getByPlaceholder("What's on your mind...")
const post = (page: Page) => page.getByRole('button', { name: 'Post', exact: true }).click()
const show = (page: Page, view: string) =>
  page.getByRole('navigation', { name: 'Daily records views' }).getByRole('button', { name: view }).click()

/**
 * Goes to the records in the given page, or in a new one. Tests call it again after a reload.
 */
async function openRecords(page?: Page): Promise<Page> {
  const opened = page ?? (await world.open())
  await opened.getByRole('button', { name: 'Daily records', exact: true }).click()
  return opened
}

it('keeps text and images of a moment when the calendar is opened, and posts them once', async () => {
  const page = await openRecords()
  // A screenshot is a valid PNG at hand, so no image file has to be kept with the tests.
  const buffer = await page.screenshot()
  const names = ['one', 'two', 'three'].map((name) => `${name}.png`)
  // The wait starts before the click and is awaited after it; started later, it could miss the
  // event.
  const chooser = page.waitForEvent('filechooser')
  await page.getByRole('button', { name: 'Image', exact: true }).first().click()
  await (await chooser).setFiles(names.map((name) => ({ name, mimeType: 'image/png', buffer })))
  await composer(page).fill('Three views of the house')
  // Going to the calendar and back takes the composer off the screen, while its text and three
  // images must be kept.
  await show(page, 'Calendar')
  await show(page, 'Moments')
  await expect.poll(() => composer(page).inputValue(), patient).toBe('Three views of the house')
  // The second window opens while the draft is unposted, so both windows could send it. The exact
  // list below would show a second copy.
  const beside = await openRecords(await world.openBeside(page))
  await composer(beside).waitFor()
  await post(page)
  for (const window of [page, beside]) {
    await window.getByRole('article').getByText('Three views of the house').waitFor()
  }
  expect((await moments()).map(({ contentText, media }) => [contentText, media.length])).toEqual([
    ['Three views of the house', 3],
  ])
})

it('sends a moment posted offline with its image, even after the browser was killed', async () => {
  // The profile folder is all that passes from the first browser to the second, so whatever
  // reappears was on disk.
  const profile = await mkdtemp(join(tmpdir(), 'sorna-profile-'))
  const before = await startBrowser(profile)
  await before.page.goto(world.url)
  await signIn(before.page)
  await openRecords(before.page)
  await composer(before.page).waitFor()
  const buffer = await before.page.screenshot()
  // The server stops only after the composer has loaded, since the page itself comes from there.
  await world.stopServer()
  const chooser = before.page.waitForEvent('filechooser')
  await before.page.getByRole('button', { name: 'Image', exact: true }).first().click()
  await (await chooser).setFiles([{ name: 'tunnel.png', mimeType: 'image/png', buffer }])
  await before.page.getByRole('button', { name: 'Try again' }).waitFor()
  await composer(before.page).fill('Written in the tunnel')
  await post(before.page)
  await before.page.getByText('Posted as soon as the server is back').waitFor()
  await composer(before.page).fill('Begun, and not posted')
  // Both the posted moment and the new draft must have reached the disk before the kill, which
  // leaves the browser no time to write.
  for (const text of ['Written in the tunnel', 'Begun, and not posted']) await untilOnDisk(before.page, text)
  await before.kill()

  await world.startServer()
  const after = await restartBrowser(profile, world)
  // Gives one number, its count of images, for each moment that mentions the tunnel. `[1]`
  // therefore means sent once with its image; a duplicate would give `[1, 1]`, a lost image `[0]`.
  const sent = async () =>
    (await moments()).flatMap(({ contentText, media }) => (contentText.includes('tunnel') ? [media.length] : []))
  // The records have not been opened yet in the new browser, so starting the program must be
  // enough to send what is pending.
  await expect.poll(sent, patient).toEqual([1])
  await openRecords(after.page)
  await expect.poll(() => composer(after.page).inputValue(), patient).toBe('Begun, and not posted')
  await after.kill()
  await rm(profile, { recursive: true, force: true })
})

it('restores the draft of a closed window in the next one', async () => {
  const page = await openRecords()
  const idle = await openRecords(await world.openBeside(page))
  await composer(page).fill('Half of a thought')
  await composer(idle).fill('Another thought')
  // This window wrote something and emptied it again, so closing it must leave no draft behind.
  await composer(idle).fill('')
  await idle.close()
  const writing = await openRecords(await world.openBeside(page))
  // The first window is still open with its text, and a draft in use must not be taken over by
  // another window.
  await expect.poll(() => composer(writing).inputValue()).toBe('')
  await composer(writing).fill('A third thought')
  const last = await openRecords(await world.openBeside(page))
  await composer(last).waitFor()
  await page.close()
  await writing.close()
  // Both closed windows had text, so the remaining one offers two drafts.
  await expect.poll(() => last.getByRole('button', { name: 'Go on writing' }).count(), patient).toBe(2)
  await last.reload()
  await openRecords(last)
  // After the reload the composer takes up one of the two drafts by itself, the one from the
  // window closed last. The other one stays behind its button.
  await expect.poll(() => composer(last).inputValue(), patient).toBe('A third thought')
  await post(last)
  await last.getByRole('article').getByText('A third thought').waitFor()
  await last.getByRole('button', { name: 'Go on writing' }).click()
  expect(await composer(last).inputValue()).toBe('Half of a thought')
})

it('merges changes to a moment from two devices, even if one was pending during a reload', async () => {
  const { id } = await world.request<DiaryPost>('/diary', { method: 'POST', body: { contentText: 'We saw a dog' } })
  const [desk, phone] = [await openRecords(), await openRecords()]
  const editing = (page: Page) => page.getByPlaceholder('Edit content...')
  // Both devices open the editor on the same text, so each change starts from "We saw a dog" and
  // the second to be saved is out of date.
  for (const page of [desk, phone]) {
    const moment = page.getByRole('article').filter({ hasText: 'We saw a dog' })
    await moment.getByRole('button', { name: 'Edit', exact: true }).click()
  }
  await editing(phone).fill('We saw a dog at sea')
  await editing(desk).fill('We saw a brown dog')
  await desk.getByRole('button', { name: 'Save', exact: true }).click()
  await editing(desk).waitFor({ state: 'detached' })
  // The phone's change exists only on the phone at this point, and the edit form must come back
  // with it after the reload.
  await phone.reload()
  await openRecords(phone)
  await phone.setViewportSize({ width: 390, height: 844 })
  await expect.poll(() => editing(phone).inputValue(), patient).toBe('We saw a dog at sea')
  // The phone still holds "We saw a dog at sea" while the server has "We saw a brown dog". Saving
  // has to combine both additions into "We saw a brown dog at sea"; writing the phone's text as it
  // is would lose "brown".
  await phone.getByRole('button', { name: 'Save', exact: true }).click()
  for (const page of [desk, phone]) await page.getByRole('article').getByText('We saw a brown dog at sea').waitFor()
  expect((await moments()).find((moment) => moment.id === id)?.contentText).toBe('We saw a brown dog at sea')
  for (const page of [desk, phone]) await page.context().close()
})

it('keeps new text out of a half-edited moment, and deletes none by a double click', async () => {
  const { id } = await world.request<DiaryPost>('/diary', { method: 'POST', body: { contentText: 'Rain' } })
  const page = await openRecords()
  const moment = page.getByRole('article').filter({ hasText: 'Rain' })
  // The second click of the pair must not count as the confirmation: the question has to be still
  // there afterwards.
  await moment.getByRole('button', { name: 'Delete' }).dblclick()
  await moment.getByRole('button', { name: 'Confirm' }).waitFor()
  await moment.getByRole('button', { name: 'Edit', exact: true }).click()
  // Typing follows the click on "Edit" directly, so the field must have the focus with the caret
  // at its end, to turn "Rain" into "Rain and wind".
  await page.keyboard.type(' and wind')
  await show(page, 'Journal')
  await page.getByRole('button', { name: 'Record a moment' }).click()
  // The half-edited moment has a field of its own. Typing before the composer has the focus could
  // put "Sun again" into that one.
  await expect.poll(() => composer(page).evaluate((field) => field === document.activeElement), patient).toBe(true)
  await page.keyboard.type('Sun again')
  await page.keyboard.press('Control+Enter')
  await page.getByRole('article').getByText('Sun again').waitFor()
  await page.getByRole('button', { name: 'Save', exact: true }).click()
  const texts = async () => (await moments()).map(({ contentText }) => contentText)
  // Moments of earlier tests are still in the timeline, so only these two texts are required, in
  // any order.
  await expect.poll(texts, patient).toEqual(expect.arrayContaining(['Sun again', 'Rain and wind']))
  await world.request(`/diary/${id}`, { method: 'DELETE' })
  await page.close()
})

it('saves an entry to its day despite a failure and a reload, and finds it in the calendar among hundreds', async () => {
  // These moments belong to today and so come between the top of the timeline and an entry of last
  // month.
  for (let count = 0; count < 30; count += 1) {
    await world.request('/diary', { method: 'POST', body: { contentText: `Filler ${count}` } })
  }
  const page = await openRecords()
  await show(page, 'Calendar')
  await page.getByRole('button', { name: 'Previous month' }).click()
  // The first 8 characters of a date key are year and month with their dashes. For 2025-03-14, one
  // month back is 2025-02-14, which gives "2025-02-" and so 2025-02-05. The 5th exists in every
  // month.
  const day = `${addMonthsToDateKey(dateKeyFromToday(), -1).slice(0, 8)}05`
  await page.getByRole('button', { name: day, exact: true }).click()
  await page.getByRole('button', { name: 'Write an entry' }).click()
  await expect.poll(() => composer(page).evaluate((field) => field === document.activeElement), patient).toBe(true)
  await page.keyboard.type('Written a month later, and longer than the calendar has room for in its list of a day')
  // The draft has to keep its day as well as its text. If only the text came back, the entry would
  // be posted to today.
  await page.reload()
  await openRecords(page)
  await post(page)
  await page.getByRole('article').getByText('Written a month later').waitFor()
  expect(await page.getByRole('region', { name: day }).getByRole('article').count()).toBe(1)
  await page.reload()
  await openRecords(page)
  await show(page, 'Calendar')
  await page.getByRole('button', { name: 'Previous month' }).click()
  await page.getByRole('button', { name: day, exact: true }).click()
  // The entry is longer than the calendar shows, so its shortened form ends in an ellipsis. The
  // anchored pattern does not match the full text.
  await page
    .getByText(/^Written a month later.*…$/)
    .last()
    .waitFor()
  // The entry lies below all the newer moments, so the timeline has to go to its day instead of
  // showing only the latest ones.
  await page.getByRole('button', { name: 'Show in the timeline' }).click()
  await page.getByRole('article').getByText('Written a month later').waitFor()
})

it('keeps a rejected photo until the user discards it', async () => {
  const page = await openRecords()
  // Each upload is answered with status 413, a refusal by the server rather than a lost
  // connection.
  await page.route('**/diary/attachments*', (route) => route.fulfill({ status: 413, json: { error: 'Too large' } }))
  const chooser = page.waitForEvent('filechooser')
  await page.getByRole('button', { name: 'Image', exact: true }).first().click()
  await (await chooser).setFiles([{ name: 'a.png', mimeType: 'image/png', buffer: await page.screenshot() }])
  await page.getByRole('button', { name: 'Try again' }).waitFor()
  await composer(page).fill('With a photo')
  await post(page)
  // Posting with a failed photo asks first. Cancelling must leave text and photo in place, since
  // the retry below uses the same photo.
  await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click()
  await page.unroute('**/diary/attachments*')
  await page.getByRole('button', { name: 'Try again' }).click()
  // The button goes away when the upload has succeeded; posting earlier would bring up the
  // question again.
  await page.getByRole('button', { name: 'Try again' }).waitFor({ state: 'detached' })
  await post(page)
  await page.getByRole('article').getByText('With a photo').waitFor()
  // The timeline starts with the newest moment, so the one just posted is at index 0.
  expect((await moments())[0]).toMatchObject({ contentText: 'With a photo', media: [{ type: 'image' }] })
})

it('opens the same journal for today from two windows and the slash menu', async () => {
  const page = await openRecords()
  const beside = await world.openBeside(page)
  await openRecords(beside)
  const create = (window: Page) => window.getByRole('button', { name: "Create this day's journal" })
  // Both windows have to offer to create the journal before either is clicked, so that both can
  // ask for the same day at once.
  for (const window of [page, beside]) {
    await show(window, 'Journal')
    await create(window).waitFor()
  }
  // The second window may already show the journal.
  const begin = (window: Page) =>
    window.getByRole('button', { name: /^(Create this day's journal|Open to edit)$/ }).click()
  await Promise.all([begin(page), begin(beside)])
  await Promise.all([editor(page).waitFor(), editor(beside).waitFor()])
  await beside.close()
  await page.close()
  for (const format of ['tiptap-json', 'markdown']) {
    const { page: writing, note } = await openNewNote(world, `Plans ${format}`, format)
    await writing.keyboard.type('See /today')
    await writing.getByRole('option', { name: /^Today/ }).click()
    const content = async () => (await world.request<Note>(`/notes/${note.id}`)).content
    // The slash command puts a link with a note's id into the text, and the poll waits until that
    // link is stored.
    await expect.poll(content, patient).toMatch(/note:[\w-]+/)
    await writing.close()
  }
  const { archive } = await world.request<{ archive: JournalArchiveMonth[] }>('/journals/archive')
  // Counts the journals of all days, so no earlier test may create one. The tests that make
  // journals for tomorrow and yesterday have to stay below.
  expect(archive.flatMap(({ journals }) => journals)).toHaveLength(1)
})

it('shows the lines of a moment, and opens a new journal for writing', async () => {
  const page = await openRecords()
  await composer(page).fill('Roses\nViolets')
  await post(page)
  const moment = page.getByRole('article').filter({ hasText: 'Roses' })
  // `innerText` follows the layout, so it contains the line break only if the page really shows
  // two lines.
  expect(await moment.innerText()).toContain('Roses\nViolets')
  await page.getByRole('button', { name: 'Tomorrow', exact: true }).click()
  // Holding back the creating request keeps the notice "Opening the journal" on screen long enough
  // to be seen, until `release` lets it go on.
  const release = await holdRequests(page, '**/api/journals/today', 'POST')
  await page.getByRole('button', { name: "Create this day's journal" }).click()
  await page.getByText('Opening the journal').waitFor()
  release()
  // `and` requires the editor element itself to have the focus, so the typing below needs no
  // click.
  await editor(page).and(page.locator(':focus')).waitFor()
  await page.keyboard.type('Rain all day')
  await editor(page).getByText('Rain all day').waitFor()
})

it('hides the journal while its folder is locked, and shows it once the password was entered', async () => {
  const day = dateKeyFromToday(-1)
  const request = (path: string, method: string, body: object) => world.request<Note>(path, { method, body })
  const { id } = await request('/journals/today', 'POST', { localDate: day })
  const text = 'Dear diary'
  // The journal is new, so the change is sent for version 1. The answer also names the notebook it
  // was filed in, which is the folder to lock.
  const { notebookId } = await request(`/notes/${id}`, 'PUT', { content: text, contentText: text, version: 1 })
  const password = `/knowledge-tree/nodes/notebook:${notebookId}/password`
  await request(password, 'PUT', { newPassword: 'tulip' })

  const page = await openRecords()
  await page.getByRole('button', { name: 'Yesterday', exact: true }).click()
  const [journal, unlock] = [page.getByText(text), page.getByRole('button', { name: 'Unlock', exact: true })]
  await unlock.click()
  // The click has waited for the unlock button, so the locked view is already shown when the text
  // is counted. A count made earlier could be 0 simply because nothing had loaded.
  expect(await journal.count()).toBe(0)
  await page.getByRole('textbox', { name: 'Password' }).fill('tulip')
  await page.keyboard.press('Enter')
  await journal.waitFor()

  // Another tab locks all folders.
  const beside = await world.openBeside(page)
  // Browsers send the `storage` event to the other windows of the same origin, not to the one that
  // writes. The key is therefore set from the second window, and the first one has to react.
  await beside.evaluate((key) => localStorage.setItem(key, 'now'), folderLockBroadcastKey)
  await unlock.waitFor()
  expect(await journal.count()).toBe(0)
  await world.request(password, { method: 'DELETE', body: { currentPassword: 'tulip' } })
  // Removing the password must bring the text back in the open window, without a reload or another
  // unlock.
  await journal.waitFor()
})
