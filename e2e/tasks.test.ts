/*
 * Checks in a browser that tasks, drafts and reminders survive lost connections, closed or killed
 * browsers and edits by several users. A typical test changes something in a page, disturbs the
 * connection, the clock or the page, and then polls the server through direct requests until the
 * expected state is there. One world and its tasks are shared by the tests, so later ones look for
 * their own titles, while the first compares the complete list and must run before the others. A
 * test that stops the server has to start it again, both for its own checks and for the tests
 * after it.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Task } from '@/api/routes/tasks'
import { toLocalDateTime } from '@/lib/dateKeys'
import {
  createWorld,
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
/**
 * Asks the server directly, not through a page, so it shows what was really stored. It can't be
 * used while the server is stopped.
 */
const allTasks = () => world.request<Task[]>('/tasks')
/**
 * Sorted, so that comparisons don't depend on the order of the list. Duplicates stay in and make
 * an exact comparison fail.
 */
const titles = async () => (await allTasks()).map(({ title }) => title).sort()

async function openTasks(): Promise<Page> {
  const page = await world.open()
  await page.getByRole('button', { name: 'Tasks', exact: true }).click()
  await page.getByLabel('Add a new task').waitFor()
  return page
}

async function add(page: Page, text: string): Promise<void> {
  await page.getByLabel('Add a new task').fill(text)
  await page.keyboard.press('Enter')
}

/**
 * Matches when the title appears anywhere in the text of the row, ignoring case, so a title that
 * is part of another would find both.
 */
const row = (page: Page, title: string) => page.locator('[data-task-id]', { hasText: title })
const openRow = (page: Page, title: string) =>
  row(page, title).getByRole('button', { name: title, exact: true }).click()

it('sends offline changes once, even after the browser was closed', async () => {
  const page = await openTasks()
  await add(page, 'Water the plants')
  await row(page, 'Water the plants').waitFor()
  await world.stopServer()
  // The date, time and reminder are typed into the title on purpose: the server is later expected
  // to hold just "Call the plumber" as the title, with the reminders counted separately.
  await add(page, 'Call the plumber tomorrow 9:00 提前30分钟')
  await row(page, 'Call the plumber').getByLabel('Add subtask').click()
  await page.getByPlaceholder('Subtask title').fill('Find his number')
  await page.keyboard.press('Enter')
  await row(page, 'Find his number').waitFor()
  await row(page, 'Water the plants').getByRole('checkbox').click()
  // Waits until the page shows the change, since leaving earlier could cut it off.
  await row(page, 'Water the plants').getByRole('checkbox', { checked: true }).waitFor()
  // Leaving the page before the server starts discards everything held in its memory. Whatever
  // arrives afterwards must come from what the browser has stored.
  await page.goto('about:blank')
  await world.startServer()
  await page.goto(world.url)
  // The comparison covers the whole list, so a change sent twice would show up as a repeated
  // title.
  await expect.poll(titles, patient).toEqual(['Call the plumber', 'Find his number', 'Water the plants'])
  await expect
    .poll(async () => (await allTasks()).find(({ title }) => title === 'Water the plants')?.isCompleted, patient)
    .toBe(1)
  const tasks = await allTasks()
  const call = tasks.find(({ title }) => title === 'Call the plumber')
  expect(call?.activeReminderCount).toBe(2)
  // Parent and subtask were both created offline, so the link has to point to the id under which
  // the server knows the parent.
  expect(tasks.find(({ title }) => title === 'Find his number')?.parentId).toBe(call?.id)
})

it('keeps the focus in a task created offline when the server is back', async () => {
  const page = await openTasks()
  await add(page, 'Known to the server')
  await row(page, 'Known to the server').waitFor()
  await world.stopServer()
  await add(page, 'Thought of offline')
  await openRow(page, 'Thought of offline')
  await page.getByRole('textbox', { name: 'Description' }).click()
  await page.keyboard.type('half a ')
  await world.startServer()
  // Only the server was stopped and the browser kept its network, so the browser has no reason to
  // fire this event by itself.
  await page.evaluate(() => window.dispatchEvent(new Event('online')))
  await expect.poll(titles, patient).toContain('Thought of offline')
  const id = (await allTasks()).find(({ title }) => title === 'Thought of offline')?.id
  // Once a row carries the id from the server, the page has taken over the stored task. This is
  // the moment at which a field could be rebuilt and lose its focus.
  await page.locator(`[data-task-id="${id}"]`).waitFor()
  // There is no click before this typing. If the focus had moved, the description would stay at
  // "half a ".
  await page.keyboard.type('sentence')
  await page.keyboard.press('Escape')
  await expect
    .poll(async () => (await allTasks()).find(({ title }) => title === 'Thought of offline')?.description, patient)
    .toBe('half a sentence')
})

it('keeps a description after Escape, after opening another task, and after closing the page', async () => {
  const page = await openTasks()
  await add(page, 'First')
  await add(page, 'Second')
  const stored = async (title: string) => (await allTasks()).find((task) => task.title === title)?.description
  const describe = async (title: string, text: string) => {
    await openRow(page, title)
    await page.getByRole('textbox', { name: 'Description' }).fill(text)
  }
  await describe('First', 'one')
  await page.keyboard.press('Escape')
  await expect.poll(() => stored('First'), patient).toBe('one')
  await describe('First', 'two')
  // Opens the other task without Escape, so switching alone has to save "two".
  await openRow(page, 'Second')
  await expect.poll(() => stored('First'), patient).toBe('two')
  await page.getByRole('textbox', { name: 'Description' }).fill('three')
  // Leaves right after the input, without waiting for a save. The text must reach the server
  // either on leaving or after the page is opened again.
  await page.goto('about:blank')
  await page.goto(world.url)
  await expect.poll(() => stored('Second'), patient).toBe('three')
})

it('keeps a task and unfinished drafts when the browser is killed while offline', async () => {
  // The profile lives in its own folder, because a second browser has to start from what the
  // killed one left on disk.
  const profile = await mkdtemp(join(tmpdir(), 'sorna-profile-'))
  const { id } = await world.request<Task>('/tasks', { method: 'POST', body: { title: 'Speech' } })
  const first = await startBrowser(profile)
  await first.page.goto(world.url)
  await signIn(first.page)
  await first.page.getByRole('button', { name: 'Tasks', exact: true }).click()
  await row(first.page, 'Speech').waitFor()
  await world.stopServer()
  await openRow(first.page, 'Speech')
  await add(first.page, 'Only here')
  await row(first.page, 'Only here').waitFor()
  await first.page.getByLabel('Add a new task').fill('Ask the caterer for')
  await first.page.getByRole('textbox', { name: 'Description' }).click()
  await first.page.keyboard.type('Dear friends')
  // A killed browser gets no chance to save anything, so each text is awaited on disk first: a
  // task created offline, an unsent title and a description being typed.
  for (const text of ['Only here', 'Ask the caterer for', 'Dear friends']) await untilOnDisk(first.page, text)
  await first.kill()

  await world.startServer()
  const next = await restartBrowser(profile, world)
  await expect.poll(titles, patient).toContain('Only here')
  // The description is expected on the server before the task is opened again, so sending it must
  // not depend on its field being on screen.
  await expect.poll(async () => (await world.request<Task>(`/tasks/${id}`)).description, patient).toBe('Dear friends')
  await next.page.getByRole('button', { name: 'Tasks', exact: true }).click()
  await expect.poll(() => next.page.getByLabel('Add a new task').inputValue()).toBe('Ask the caterer for')
  // The browser has to end before its profile folder is removed, as it would still be using the
  // files.
  await next.kill()
  await rm(profile, { recursive: true, force: true })
})

it('keeps a subtask draft after a reload, and makes it a top-level draft when the parent is deleted', async () => {
  const page = await openTasks()
  await add(page, 'Paint the fence')
  await row(page, 'Paint the fence').getByLabel('Add subtask').click()
  await page.keyboard.type('Buy a')
  const field = page.getByPlaceholder('Subtask title')
  await page.reload()
  await page.getByRole('button', { name: 'Tasks', exact: true }).click()
  // Nothing opens the subtask field after the reload, so the page has to bring it back by itself,
  // together with its text.
  await expect.poll(() => field.inputValue(), patient).toBe('Buy a')
  await field.focus()
  // Puts the caret behind "Buy a", so that the rest is appended.
  await page.keyboard.press('End')
  const { id } = (await allTasks()).find(({ title }) => title === 'Paint the fence')!
  await world.request(`/tasks/${id}`, { method: 'DELETE' })
  await field.waitFor({ state: 'detached' })
  // The field that had the focus is gone and nothing is clicked. The keys land in the right place
  // only if text, focus and caret have moved to the field for new tasks, which gives "Buy a" + "
  // brush".
  await page.keyboard.type(' brush')
  expect(await page.getByLabel('Add a new task').inputValue()).toBe('Buy a brush')
})

it('keeps a subtask draft while a subtask is added to another task', async () => {
  const page = await openTasks()
  for (const title of ['Roof', 'Door']) {
    await add(page, title)
    await row(page, title).waitFor()
  }
  // The tests type straight after this click, so it has to leave the focus in the subtask field.
  const addBelow = (title: string) => row(page, title).getByLabel('Add subtask').click()
  await addBelow('Roof')
  await page.keyboard.type('Count the')
  await addBelow('Door')
  await page.keyboard.type('Oil the hinge')
  await page.keyboard.press('Enter')
  await row(page, 'Oil the hinge').waitFor()
  // Going back to the first task must bring back "Count the" with the caret at its end, or the
  // title would not become "Count the tiles".
  await addBelow('Roof')
  await page.keyboard.type(' tiles')
  await page.keyboard.press('Enter')
  const parentOf = async (title: string) => {
    const tasks = await allTasks()
    // The inner search finds the subtask and its parentId, the outer one the task with that id.
    // The result is undefined if either is absent, and the poll then tries again.
    return tasks.find(({ id }) => id === tasks.find((task) => task.title === title)?.parentId)?.title
  }
  await expect.poll(() => parentOf('Count the tiles'), patient).toBe('Roof')
  expect(await parentOf('Oil the hinge')).toBe('Door')
})

it('keeps time and repetition while a date is being typed, and clears them with the date', async () => {
  const due = { dueDate: '2027-03-05', dueAt: '2027-03-05T09:30', repeatRule: 'weekly' }
  const { id } = await world.request<Task>('/tasks', { method: 'POST', body: { title: 'Review', ...due } })
  const page = await openTasks()
  await openRow(page, 'Review')
  const field = page.getByLabel('Due Date')
  // From here on the test controls the timers of the page, so ten seconds can pass without real
  // waiting.
  await page.clock.install()
  // Empties one part of the date. A date input with a missing part reports an empty value, which
  // the page must not mistake for a date that was cleared.
  await field.press('Backspace')
  await page.clock.runFor(10_000)
  // A round trip from the page gives a request started by those timers time to reach the server
  // before the comparison.
  await page.evaluate(() => fetch('/api/health'))
  expect(await world.request<Task>(`/tasks/${id}`)).toMatchObject(due)
  // Fills the emptied month, so 2027-03-05 becomes 2027-04-05, while 09:30 and the weekly
  // repetition have to stay.
  await page.keyboard.type('04')
  const stored = async () => {
    const { dueAt, repeatRule } = await world.request<Task>(`/tasks/${id}`)
    return [dueAt, repeatRule]
  }
  await expect.poll(stored, patient).toEqual(['2027-04-05T09:30', 'weekly'])
  // This time the whole date is cleared, and time and repetition are expected to go with it.
  await field.fill('')
  await expect.poll(stored, patient).toEqual([null, 'none'])
})

it('shows a reminder once in a note, even if another window is open', async () => {
  const { page } = await openNewNote(world, 'Writing', 'markdown')
  const beside = await world.openBeside(page)
  // Runs inside the page, so it can't use variables of the test. It returns the name of the stored
  // key, or undefined until the page has written it, which is what the wait below relies on.
  const lastAsked = () => Object.keys(localStorage).find((key) => key.startsWith('sorna-task-reminders-since:'))
  await page.waitForFunction(lastAsked)
  // Due one minute ago. The time of the last check is set back to three minutes ago below, so the
  // due time falls between that check and now.
  const due = toLocalDateTime(new Date(Date.now() - 60_000))
  const task = await world.request<Task>('/tasks', { method: 'POST', body: { title: 'Take the cake out', dueAt: due } })
  await world.request(`/task-reminders/${task.id}`, { method: 'POST', body: { offsetMinutes: 0 } })
  // As if both windows had last checked before the due time, and the next check were due.
  const key = await page.evaluate(lastAsked)
  await page.evaluate(
    ([key, since]) => localStorage.setItem(key as string, since as string),
    [key, String(Date.now() - 180_000)],
  )
  // Both waits start before the events, so that no quick response is missed.
  const answers = [page, beside].map((window) => window.waitForResponse('**/task-reminders/recent?*'))
  for (const window of [page, beside]) {
    await window.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  }
  const notice = (window: Page) => window.getByText('Take the cake out')
  // Adds up both windows: 0 means nobody was told, 2 that both windows showed the reminder.
  const told = async () => (await notice(page).count()) + (await notice(beside).count())
  await expect.poll(told).toBe(1)
  // Each window stores the time of the response after showing the reminders.
  const times = await Promise.all(answers.map(async (answer) => (await (await answer).json()).now as number))
  await expect
    .poll(() => page.evaluate((key) => Number(localStorage.getItem(key as string)), key))
    .toBeGreaterThanOrEqual(Math.max(...times))
  // Counts again after the stored time has reached the later of the two responses, because the
  // second window could have shown the reminder after the first count.
  expect(await told()).toBe(1)
})

it('updates lists and habits at midnight', async () => {
  const today = toLocalDateTime().slice(0, 10)
  await world.request('/tasks', { method: 'POST', body: { title: 'Water the roses', dueDate: today } })
  const { id } = await world.request<{ id: string }>('/habits', { method: 'POST', body: { title: 'Walk' } })
  const page = await world.open()
  // Starts 90 seconds before midnight. Moving on by 120 seconds leads to 00:00:30 of the next day,
  // and the row has to change from "Today" to "Overdue" without a reload.
  await page.clock.install({ time: new Date(`${today}T23:58:30`) })
  await page.getByRole('button', { name: 'Tasks', exact: true }).click()
  await row(page, 'Water the roses').getByText('Today').waitFor()
  const checkin = { status: 'success', note: '', checkinDate: today }
  await world.request(`/habits/${id}/checkins`, { method: 'POST', body: checkin })
  await page.clock.fastForward(120_000)
  await row(page, 'Water the roses').getByText('Overdue').waitFor()
})

it('merges changes of two users to a description', async () => {
  const { id } = await world.request<Task>('/tasks', { method: 'POST', body: { title: 'Menu', description: 'Soup' } })
  const pages = [await openTasks(), await openTasks()]
  const fields = []
  for (const page of pages) {
    await openRow(page, 'Menu')
    fields.push(page.getByRole('textbox', { name: 'Description' }))
  }
  const [ann, bob] = fields as [(typeof fields)[0], (typeof fields)[0]]
  await ann.press('Control+End')
  await bob.press('Control+Home')
  // Gives numbered words, such as "bread0 bread1 " up to "bread29 ", so a lost, repeated or
  // misplaced piece is visible in the result.
  const words = (word: string) => Array.from({ length: 30 }, (_, index) => `${word}${index} `).join('')
  const first = words('bread')
  // Has a space in front and none at the end, so the merged text reads "bread29 Soup leek0" in the
  // middle and ends with "leek29".
  const last = ` ${words('leek')}`.trimEnd()
  // Cuts Ann's connection by her progress, not by time: off once "leek8" is in her field, on again
  // at "leek16". About eight of her words are therefore typed offline while Bob goes on writing.
  const withoutLine = async () => {
    for (const [word, isOff] of [
      ['leek8', true],
      ['leek16', false],
    ] as const) {
      await expect.poll(() => ann.inputValue(), patient).toContain(word)
      await ann.page().context().setOffline(isOff)
    }
  }
  const type = { delay: 20, timeout: 60_000 }
  // All three run at the same time, so that the edits really overlap.
  await Promise.all([ann.pressSequentially(last, type), bob.pressSequentially(first, type), withoutLine()])
  const whole = `${first}Soup${last}`
  // Both fields must show the same complete text before the server is compared, as either page
  // could still be catching up.
  for (const field of fields) await expect.poll(() => field.inputValue(), patient).toBe(whole)
  expect((await world.request<Task>(`/tasks/${id}`)).description).toBe(whole)
  for (const page of pages) await page.context().close()
})

it.each(['markdown', 'tiptap-json'])(
  'creates a task from text selected in a note (%s), with a reference to the note',
  async (format) => {
    const { page, note } = await openNewNote(world, `Minutes ${format}`, format)
    await page.keyboard.type('Ask Ann for the figures')
    await page.keyboard.press('Control+A')
    // The shortcut is pressed while the text is selected, and the dialog confirms that it took the
    // selection.
    await page.keyboard.press('Control+Shift+A')
    await page.getByRole('dialog').getByText('Selected text included').waitFor()
    await page.getByRole('button', { name: 'Add to Inbox' }).click()
    await expect
      .poll(async () => (await allTasks()).find(({ noteId }) => noteId === note.id)?.title, patient)
      .toBe('Ask Ann for the figures')
  },
)

it('keeps a task open for its editor when another user deletes it, and creates a new one from the text', async () => {
  const { id } = await world.request<Task>('/tasks', { method: 'POST', body: { title: 'Fleeting' } })
  const page = await openTasks()
  await openRow(page, 'Fleeting')
  const field = page.getByRole('textbox', { name: 'Description' })
  const notes = 'Half an hour of notes from the meeting, with all that was said'
  // Not awaited yet, so the deletion falls in the middle of the typing: 62 characters at 60 ms
  // take nearly four seconds, and the deletion follows once the first 21 are there.
  const typing = field.pressSequentially(notes, { delay: 60 })
  await expect.poll(() => field.inputValue()).toContain('Half an hour of notes')
  await world.request(`/tasks/${id}`, { method: 'DELETE' })
  await typing
  await page.getByText('This task has been deleted').waitFor()
  expect(await field.inputValue()).toBe(notes)
  await page.getByRole('button', { name: 'Save as a new task' }).click()
  await row(page, 'Fleeting').waitFor()
  // The pattern is a list of one, so it also fails if the deleted task came back beside the new
  // one.
  await expect
    .poll(async () => (await allTasks()).filter(({ title }) => title === 'Fleeting'), patient)
    .toMatchObject([{ description: notes }])
})

it('can undo the deletion of a task for a moment, and then deletes it even if the page is closed', async () => {
  const { id } = await world.request<Task>('/tasks', { method: 'POST', body: { title: 'Long plans' } })
  const page = await openTasks()
  const remove = async () => {
    await openRow(page, 'Long plans')
    await page.getByLabel('Task Details').getByRole('button', { name: 'Delete Task' }).click()
    await row(page, 'Long plans').waitFor({ state: 'detached' })
  }
  await remove()
  // Reloads while the deletion may still be pending. The row has to stay hidden even if the server
  // still lists the task.
  await page.reload()
  await page.getByRole('button', { name: 'Tasks', exact: true }).click()
  // The count below doesn't wait, so the view has to be there first. Either a known row or the
  // input field is proof enough.
  await row(page, 'Speech').or(page.getByLabel('Add a new task')).first().waitFor()
  expect(await row(page, 'Long plans').count()).toBe(0)
  await expect.poll(titles, { timeout: 40_000 }).not.toContain('Long plans')

  const { id: newId } = await world.request<Task>('/tasks', { method: 'POST', body: { title: 'Long plans' } })
  await row(page, 'Long plans').waitFor()
  // Installed before the deletion, so that the timer behind the undo period belongs to the
  // controlled clock.
  await page.clock.install()
  await remove()
  await page.getByRole('button', { name: 'Undo' }).click()
  await row(page, 'Long plans').waitFor()
  const deletions: string[] = []
  // Records each request that would delete the new task. After an undo none may follow, however
  // late.
  page.on(
    'request',
    (request) => request.method() === 'DELETE' && request.url().includes(newId) && deletions.push(newId),
  )
  await page.clock.runFor(60_000)
  await page.evaluate(() => fetch('/api/health'))
  expect(deletions).toEqual([])
  const left = (await allTasks()).filter(({ title }) => title === 'Long plans')
  // One task is left and it isn't the first one: the old deletion went through and the undone one
  // didn't.
  expect([left.length, left[0]?.id === id]).toEqual([1, false])
}, 90_000)

it('only deletes tasks that were listed or included in the confirmation', async () => {
  const page = await openTasks()
  await add(page, 'Parent')
  await row(page, 'Parent').getByLabel('Add subtask').click()
  await page.getByPlaceholder('Subtask title').fill('Hidden child')
  await page.keyboard.press('Enter')
  await row(page, 'Hidden child').waitFor()
  await page.keyboard.press('Escape')
  // The search matches the parent but not its subtask, so "Select all" is expected to count one
  // task, and the confirmation has to mention the subtask that isn't listed.
  await page.getByLabel('Search', { exact: true }).fill('Parent')
  await page.getByRole('button', { name: 'Select mode' }).click()
  await page.getByRole('button', { name: 'Select all', exact: true }).click()
  await page.getByText('1 selected').waitFor()
  await page.getByRole('button', { name: 'Delete selected' }).click()
  await page.getByText('This task has 1 subtask(s)').waitFor()
  await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click()
  expect(await titles()).toContain('Hidden child')
})

it('shows a new task once while the server is slow, and sends later changes to it', async () => {
  const page = await openTasks()
  await page.reload()
  // Matches the list address with or without a query, but not the address of a single task, so
  // changes to a task aren't held back.
  const isTasks = /\/api\/tasks(\?|$)/
  const answerCreation = await holdRequests(page, isTasks, 'POST')
  const answerLists = await holdRequests(page, isTasks, 'GET')
  await page.getByRole('button', { name: 'Tasks', exact: true }).click()
  await add(page, 'Slow one')
  await row(page, 'Slow one').waitFor()
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await openRow(page, 'Slow one')
  // Changes a task whose creation is still unanswered. The change has to wait for the id and then
  // go to the created task.
  await page.getByLabel('Task Details').getByRole('radio', { name: 'High' }).click()
  await add(page, 'Second thoughts')
  await row(page, 'Second thoughts').hover()
  await openRow(page, 'Second thoughts')
  await page.getByLabel('Task Details').getByRole('button', { name: 'Delete Task' }).click()
  await row(page, 'Second thoughts').waitFor({ state: 'detached' })
  await page.evaluate(countRowsInEachFrame, ['Slow one', 'Second thoughts'])
  // The server hasn't created the task yet.
  const list = page.waitForResponse((answer) => isTasks.test(answer.url()) && answer.request().method() === 'GET')
  // The list is answered before the creation, so it can't contain "Slow one" yet. The row must not
  // vanish because of that, nor appear twice once the creation is answered.
  answerLists()
  await list
  answerCreation()
  const found = async (title: string) => (await allTasks()).filter((task) => task.title === title)
  await expect.poll(() => found('Slow one'), patient).toMatchObject([{ priority: 3 }])
  await expect.poll(() => found('Second thoughts'), patient).toEqual([])
  await page.locator(`[data-task-id="${(await found('Slow one'))[0]?.id}"]`).waitFor()
  // A set can't be returned from the page as it is, so it is spread into an array. The only entry
  // "1 0" means one row for the first title and none for the second in each recorded frame.
  expect(await page.evaluate(() => [...(window as unknown as { counts: Set<string> }).counts])).toEqual(['1 0'])
})

/** Runs in the page. Records every displayed combination in `window.counts`. */
function countRowsInEachFrame(titles: string[]): void {
  const counts = new Set<string>()
  Object.assign(window, { counts })
  function count(): void {
    const rows = [...document.querySelectorAll('[data-task-id]')]
    // Adds one text per combination, such as "1 0". A duplicate visible for a single frame would
    // leave "2 0" in the set, which a check at the end would miss.
    counts.add(titles.map((title) => rows.filter((row) => row.textContent?.includes(title)).length).join(' '))
    requestAnimationFrame(count)
  }
  count()
}

it('shows a new task at once if the server does not respond, and creates it once', async () => {
  const page = await openTasks()
  const isApi = /\/api\//
  // The handler neither answers nor passes the request on, so it hangs. That differs from being
  // offline, where a request fails quickly.
  await page.route(isApi, () => {})
  await add(page, 'Said to nobody')
  // The short limit makes sure the row doesn't depend on a request running out of time first.
  await row(page, 'Said to nobody').waitFor({ timeout: 2000 })
  await page.unroute(isApi)
  await page.reload()
  // Compares exact titles and expects one, since the request left hanging and a later attempt
  // could otherwise both count.
  await expect.poll(async () => (await titles()).filter((title) => title === 'Said to nobody'), patient).toHaveLength(1)
})

it('deletes a task on other devices if the page was closed right after the deletion', async () => {
  await world.request('/tasks', { method: 'POST', body: { title: 'Last thing' } })
  const page = await openTasks()
  await openRow(page, 'Last thing')
  await page.getByLabel('Task Details').getByRole('button', { name: 'Delete Task' }).click()
  await row(page, 'Last thing').waitFor({ state: 'detached' })
  await page.close()
  // Three seconds, against the 40 allowed after a reload further up: closing the page has to send
  // the deletion soon, without the undo period being waited out.
  await expect.poll(titles, { timeout: 3000 }).not.toContain('Last thing')
})

it('keeps changes of two users to a task from outdated pages', async () => {
  const { id } = await world.request<Task>('/tasks', {
    method: 'POST',
    body: { title: 'Call Ann', dueDate: '2030-03-05', dueAt: '2030-03-05T09:00' },
  })
  const page = await openTasks()
  await openRow(page, 'Call Ann')
  const panel = page.getByLabel('Task Details')
  await page.context().setOffline(true)
  await panel.getByLabel('Title').fill('Please call Ann')
  await panel.getByLabel('Due Time').fill('10:00')
  await panel.getByLabel('Due Time').blur()
  await panel.getByRole('radio', { name: 'High' }).click()
  // Sent by the test itself, so it reaches the server while the page is offline and still shows
  // the old values.
  const body = { title: 'Call Ann today', dueDate: '2030-03-06', dueAt: '2030-03-06T09:00', estimatedMinutes: 20 }
  await world.request(`/tasks/${id}`, { method: 'PUT', body })
  await page.context().setOffline(false)
  // Starting from "Call Ann", one side put "Please" in front and the other "today" behind, and
  // both stay. The due time takes the day from the server, the 6th, and 10:00 from the page.
  // Priority and estimate were each changed on one side only.
  const joined = { title: 'Please call Ann today', dueAt: '2030-03-06T10:00', priority: 3, estimatedMinutes: 20 }
  await expect.poll(() => world.request<Task>(`/tasks/${id}`), { timeout: 40_000 }).toMatchObject(joined)
  await row(page, 'Please call Ann today').waitFor()
}, 60_000)

it('moves a dragged task to where it is dropped, and deletes one task by a double click', async () => {
  const names = ['Boil the eggs', 'Set the table', 'Ring the bell']
  // Created in reverse, so that the list starts with the eggs, followed by the table and the bell.
  for (const title of [...names].reverse()) await world.request('/tasks', { method: 'POST', body: { title } })
  const page = await openTasks()
  // Keeps the order of the server and leaves out the tasks of other tests.
  const order = async () => (await allTasks()).map(({ title }) => title).filter((title) => names.includes(title))
  const [eggs, table, bell] = [row(page, 'Boil the eggs'), row(page, 'Set the table'), row(page, 'Ring the bell')]
  await eggs.dragTo(table)
  await expect.poll(order, patient).toEqual(['Set the table', 'Boil the eggs', 'Ring the bell'])
  // The position is measured from the top left corner of the bell's row. Dropping that far down
  // places the table behind the bell.
  await table.dragTo(bell, { targetPosition: { x: 200, y: 30 } })
  await expect.poll(order, patient).toEqual(['Boil the eggs', 'Ring the bell', 'Set the table'])
  await eggs.hover()
  // After the first click the next row may move up under the pointer. The second click must not
  // delete "Ring the bell" too.
  await eggs.getByRole('button', { name: 'Delete Task' }).dblclick()
  await eggs.waitFor({ state: 'detached' })
  await expect.poll(order, patient).toEqual(['Ring the bell', 'Set the table'])
})

it('saves a typed due date with its time, and a repetition if Escape closes its task', async () => {
  const { id } = await world.request<Task>('/tasks', { method: 'POST', body: { title: 'Pay the rent' } })
  const page = await openTasks()
  await openRow(page, 'Pay the rent')
  for (const [name, keys] of Object.entries({ 'Due Date': '01052027', 'Due Time': '1130a' })) {
    // Clicks near the left edge to start in the first part of the field. The keys then fill it
    // part by part: 01, 05, 2027 becomes 2027-01-05, and 11, 30, a becomes 11:30.
    await page.getByLabel(name, { exact: true }).click({ position: { x: 12, y: 12 } })
    await page.keyboard.type(keys)
  }
  const saved = async () => (await allTasks()).find((task) => task.id === id)
  await expect.poll(saved, patient).toMatchObject({ dueAt: '2027-01-05T11:30' })
  await page.getByRole('combobox', { name: 'Repeat' }).click()
  await page.getByRole('option', { name: 'Daily' }).click()
  await page.getByLabel('Every', { exact: true }).click()
  await page.keyboard.press('Control+A')
  await page.keyboard.type('3')
  // Closes the task while the number is still being edited, so Escape has to save the 3 and not
  // drop it.
  await page.keyboard.press('Escape')
  await expect.poll(saved, patient).toMatchObject({ repeatRule: 'daily', repeatInterval: 3 })
})

it('keeps a dropped picture apart from the name of a new task', async () => {
  const page = await openTasks()
  // A DataTransfer can't be copied out of the page, so the test only holds a handle to it and
  // passes that to the drop event.
  const dropped = await page.evaluateHandle(async () => {
    // An empty canvas is enough to get a real PNG, which is the default format of toBlob.
    const picture = await new Promise<Blob | null>((resolve) => document.createElement('canvas').toBlob(resolve))
    const data = new DataTransfer()
    data.items.add(new File([picture!], 'tap.png', { type: 'image/png' }))
    return data
  })
  const field = page.getByLabel('Add a new task')
  await field.dispatchEvent('drop', { dataTransfer: dropped })
  await page.getByAltText('tap.png').waitFor()
  await field.click({ position: { x: 60, y: 10 } })
  await page.keyboard.type('Fix the tap')
  await page.keyboard.press('Enter')
  // The picture follows the typed name as a Markdown image, with a space between them. The address
  // varies, so only its beginning is checked.
  await expect.poll(titles, patient).toContainEqual(expect.stringMatching(/^Fix the tap !\[tap\.png\]\(\/api\/\S+\)$/))
})

it('offers no password as the text of a new task, not even one that was shown', async () => {
  const page = await world.open()
  await page.getByRole('button', { name: 'Settings', exact: true }).click()
  const settings = page.getByRole('dialog', { name: 'Settings' })
  await settings.getByRole('tab', { name: 'Security' }).click()
  await settings.getByLabel('Current Password').click()
  await page.keyboard.type('open sesame')
  // Makes the password readable in its field. Judging the field only by whether it hides its
  // characters at that moment would no longer recognise it.
  await settings.getByRole('button', { name: 'Show password' }).first().click()
  await settings.getByLabel('Current Password').dblclick()
  await page.keyboard.press('Control+A')
  await page.keyboard.press('Escape')
  await settings.waitFor({ state: 'detached' })
  await page.keyboard.press('Control+Shift+A')
  expect(await page.getByRole('dialog').getByLabel('Task', { exact: true }).inputValue()).toBe('')
})

it('sends no excerpt of text that was selected earlier, once its title is typed over', async () => {
  const page = await openTasks()
  await page.getByLabel('Add a new task').click()
  await page.keyboard.type('Ask Ann')
  // Selects the text, drops the selection by moving the caret to the end, and then opens the
  // dialog, which still offers the text selected before.
  for (const key of ['Control+A', 'End', 'Control+Shift+A']) await page.keyboard.press(key)
  const capture = page.getByRole('dialog')
  await capture.getByText('Selected text included').waitFor()
  // Typing replaces the suggested title. The excerpt belonged to that title, so its notice has to
  // disappear and the stored entry must carry no excerpt.
  await page.keyboard.type('Buy bread')
  expect(await capture.getByText('Selected text included').count()).toBe(0)
  await page.keyboard.press('Enter')
  const inbox = () => world.request<{ items: object[] }>('/user-preferences/task-inbox')
  await expect
    .poll(async () => (await inbox()).items, patient)
    .toContainEqual(expect.objectContaining({ title: 'Buy bread', captureExcerpt: null }))
})
