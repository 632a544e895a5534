/*
 * Checks tasks, day plans, habits and the task inbox in the browser, and compares them with what
 * the server stores. The tests share one world and leave their data behind, so titles are
 * distinct, and some expectations depend on what earlier tests did. Being offline is produced by
 * stopping the server, while a slow server is imitated by holding requests back in the page.
 * Timing is tested with the page's own clock, which has to be installed before the timers that
 * matter are started. Changes made in a page reach the server later, so most results are polled.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Locator, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Habit } from '@/api/routes/habits'
import type { Task, TaskReminder } from '@/api/routes/tasks'
import { dateKeyFromToday } from '@/lib/dateKeys'
import {
  createWorld,
  fetchAhead,
  holdRequests,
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
 * The list includes subtasks, which the export test relies on when it compares tasks and their
 * parents.
 */
const allTasks = () => world.request<Task[]>('/tasks')
const add = (task: Partial<Task>) => world.request<Task>('/tasks', { method: 'POST', body: task })

async function openTasks(): Promise<Page> {
  const page = await world.open()
  await page.getByRole('button', { name: 'Tasks', exact: true }).click()
  // The input appears with the task view, so callers can use the view at once.
  await page.getByLabel('Add a new task').waitFor()
  return page
}

it('updates a task when its card is moved, plans a day, and reports overlapping time blocks', async () => {
  await add({ title: 'Paint the door' })
  await add({ title: 'Buy paint', priority: 3 })
  const page = await openTasks()
  await page.getByRole('button', { name: 'Board', exact: true }).click()
  const card = page.getByRole('article').filter({ hasText: 'Paint the door' })
  await card.dragTo(page.getByRole('region', { name: 'In Progress' }))
  // The card may move on the page first, so the new status is awaited on the server.
  await expect
    .poll(async () => (await allTasks()).find(({ title }) => title === 'Paint the door')?.status, { timeout: 15_000 })
    .toBe('doing')

  await page.getByRole('button', { name: 'My Day' }).click()
  await page.getByPlaceholder('Search unfinished tasks…').fill('paint')
  await page.getByRole('button', { name: 'Buy paint' }).click()
  await page.getByRole('button', { name: 'Mark as focus' }).click()
  await page.getByText('Focus 1/3').waitFor()

  await page.getByRole('button', { name: 'Time Planning' }).click()
  const start = page.getByLabel('Start')
  for (const time of ['09:00', '09:15']) {
    await start.fill(time)
    // A double click creates only one block.
    await page.getByRole('button', { name: 'Schedule', exact: true }).dblclick({ delay: 60 })
    // After a block is scheduled, the form moves Start on by 30 minutes: 09:00 to 09:30, and 09:15
    // to 09:45. A second block from the double click would push it further. The two blocks share
    // the time from 09:15 to 09:30, which the overlap message below needs.
    await expect.poll(() => start.inputValue(), { timeout: 15_000 }).toBe(time === '09:00' ? '09:30' : '09:45')
  }
  await page.getByText('Some time blocks overlap').waitFor()
  await page.getByRole('button', { name: 'Adjust' }).last().click()
  // The planning form has a Start field too, so the search is limited to the list entry that is
  // being adjusted. At 10:00 its block no longer meets the other one.
  await page.getByRole('listitem').getByLabel('Start').fill('10:00')
  await page.getByRole('button', { name: 'Save' }).click()
  await page.getByText('Some time blocks overlap').waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Next day' }).click()
  await page.getByText('No time blocks scheduled for this day').waitFor()
})

it('keeps an offline day plan, check-in and captured task after the browser was closed', async () => {
  await add({ title: 'Call grandma' })
  for (const title of ['Stretch', 'Read']) await world.request('/habits', { method: 'POST', body: { title } })
  // The browser keeps its data in this folder, so a second browser started with it continues where
  // the killed one stopped.
  const profile = await mkdtemp(join(tmpdir(), 'sorna-profile-'))
  // Also on the first visit.
  const first = await startBrowser(profile)
  const { page } = first
  await page.goto(world.url)
  await signIn(page)
  // Must come before the server stops: the views opened afterwards can use only what the browser
  // already holds.
  await fetchAhead(page)
  await world.stopServer()
  await page.getByRole('button', { name: 'Tasks', exact: true }).click()
  await page.getByRole('button', { name: 'My Day' }).click()
  await page.getByPlaceholder('Search unfinished tasks…').fill('grandma')
  await page.getByRole('button', { name: 'Call grandma' }).click()
  await page.getByRole('button', { name: 'Mark as focus' }).click()
  await page.getByText('Focus 1/3').waitFor()
  await page.getByRole('button', { name: 'Habits' }).click()
  const range = page.getByRole('article').filter({ hasText: 'Stretch' })
  await range.getByRole('button', { name: 'Success', exact: true }).click()
  await page.getByText('Check-in updated').waitFor()
  // This note is typed without a check-in for Read, so it is a draft that has to survive on the
  // device.
  await page.getByLabel('Check-in note: Read').fill('two chapters')
  await page.getByRole('button', { name: /^Inbox/ }).click()
  await page.keyboard.press('Control+Shift+A')
  await page.getByRole('dialog').getByLabel('Task', { exact: true }).fill('Ask about the garden')
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  // The text is not typed again. Reopening must bring the draft back, otherwise Add to Inbox would
  // have nothing to store.
  await page.keyboard.press('Control+Shift+A')
  await page.getByRole('button', { name: 'Add to Inbox' }).click()
  await page.getByRole('listitem').getByText('Ask about the garden').waitFor()
  await page.getByRole('button', { name: 'Statistics' }).click()
  // The browser is killed without a chance to finish its writes, so both texts must have reached
  // the disk before that.
  for (const text of ['two chapters', 'Ask about the garden']) await untilOnDisk(page, text)
  await first.kill()

  await world.startServer()
  const next = await restartBrowser(profile, world)
  const inbox = () => world.request<{ items: Task[] }>('/user-preferences/task-inbox')
  // The restarted browser sends its changes without any action on the page. The exact list proves
  // that the task arrives once; it also needs an inbox that no earlier test has filled.
  await expect
    .poll(async () => (await inbox()).items.map(({ title }) => title), patient)
    .toEqual(['Ask about the garden'])
  const plan = `/user-preferences/task-day-plans?date=${dateKeyFromToday()}`
  // Merged with the task selected in another window, which this one has never loaded.
  expect((await world.request<{ focusTaskIds: string[] }>(plan)).focusTaskIds).toHaveLength(2)
  const habits = await world.request<Habit[]>(`/habits?checkinDate=${dateKeyFromToday()}`)
  expect(habits.find(({ title }) => title === 'Stretch')).toMatchObject({ todayStatus: 'success' })
  await next.page.getByRole('button', { name: 'Tasks', exact: true }).click()
  await next.page.getByRole('button', { name: 'Habits' }).click()
  // The unsent note must be back in its field after the restart, not just somewhere in storage.
  await expect.poll(() => next.page.getByLabel('Check-in note: Read').inputValue()).toBe('two chapters')
  await next.kill()
  // The folder is removed after the browser has ended, because a running browser would still be
  // using it.
  await rm(profile, { recursive: true, force: true })
})

it('syncs a day plan and a habit between two devices, and sends delayed changes automatically', async () => {
  for (const title of ['Water the plants', 'Feed the cat']) await add({ title })
  const { id } = await world.request<Habit>('/habits', { method: 'POST', body: { title: 'Run' } })
  const [desk, phone] = [await openTasks(), await openTasks()]
  const plan = async (page: Page, text: string) => {
    await page.getByPlaceholder('Search unfinished tasks…').fill(text)
    await page.getByRole('button', { name: text }).click()
    // The checkbox belongs to the entry in the plan, so its appearance shows that the task was
    // added and not just found by the search.
    await page.getByRole('checkbox', { name: text }).waitFor(patient)
  }
  // Both devices have the same view open before the first change, so the phone must receive it
  // without being reloaded.
  for (const page of [desk, phone]) await page.getByRole('button', { name: 'My Day' }).click()
  await plan(desk, 'Water the plants')
  await phone.getByRole('listitem').getByText('Water the plants').waitFor(patient)

  for (const page of [desk, phone]) await page.getByRole('button', { name: 'Habits' }).click()
  const run = (page: Page) => page.getByRole('article').filter({ hasText: 'Run' })
  await desk.getByLabel('Check-in note: Run').fill('5 km')
  await run(desk).getByRole('button', { name: 'Partial' }).click()
  await expect.poll(() => phone.getByLabel('Check-in note: Run').inputValue(), patient).toBe('5 km')
  // The phone presses Success after it has received the note, and must keep that note. The last
  // line of the test checks this on the server.
  await run(phone).getByRole('button', { name: 'Success', exact: true }).click()
  await run(desk).getByRole('heading').getByText('Success').waitFor(patient)

  await fetchAhead(phone)
  await world.stopServer()
  await phone.getByRole('button', { name: 'My Day' }).click()
  await plan(phone, 'Feed the cat')
  await phone.keyboard.press('Control+Shift+A')
  await phone.getByRole('dialog').getByLabel('Task', { exact: true }).fill('Buy cat food')
  await phone.getByRole('button', { name: 'Add to Inbox' }).click()
  await phone.getByRole('dialog').waitFor({ state: 'detached' })
  await phone.getByRole('button', { name: 'Time Planning' }).click()
  // The phone has no saved data for this view. It must report the failure, because an empty day
  // would wrongly tell the user that nothing is planned.
  await phone.getByText('Failed to load time planning').first().waitFor(patient)
  expect(await phone.getByText('No time blocks scheduled for this day').count()).toBe(0)
  await world.startServer()
  const inbox = () => world.request<{ items: Task[] }>('/user-preferences/task-inbox')
  // An earlier test left its own entry in this inbox, so the test looks for the title instead of
  // comparing the whole list.
  const isThere = async () => (await inbox()).items.some(({ title }) => title === 'Buy cat food')
  // Nobody touches the phone in the meantime: it has to notice by itself that the server is back,
  // which gets more time than other waits.
  await expect.poll(isThere, { timeout: 40_000 }).toBe(true)
  await desk.getByRole('button', { name: 'My Day' }).click()
  // The plan must hold both tasks: the one added online on the desk and the one added offline on
  // the phone.
  for (const title of ['Water the plants', 'Feed the cat']) {
    await desk.getByRole('listitem').getByText(title).waitFor(patient)
  }
  // The array has one element and its length is compared too, so Partial and then Success must end
  // as a single check-in that still has its note.
  expect(await world.request<object[]>(`/habits/${id}/checkins`)).toMatchObject([{ status: 'success', note: '5 km' }])
})

it('shows a check-in and a captured task at once if the server does not respond', async () => {
  await world.request('/habits', { method: 'POST', body: { title: 'Swim' } })
  const page = await openTasks()
  await page.getByRole('button', { name: 'Habits' }).click()
  const swim = page.getByRole('article').filter({ hasText: 'Swim' })
  await swim.waitFor()
  // Returning undefined neither continues nor aborts the request, so a POST stays open without an
  // answer or an error. Unlike a lost connection, this gives the page no sign of failure. Other
  // methods work as usual.
  await page.route('**/api/**', (route) => (route.request().method() === 'POST' ? undefined : route.continue()))
  await swim.getByRole('button', { name: 'Success', exact: true }).click()
  // The short limit is the point of the test: the result has to appear without waiting for the
  // reply.
  await swim.getByRole('heading').getByText('Success').waitFor({ timeout: 2000 })
  await page.getByRole('button', { name: /^Inbox/ }).click()
  await page.keyboard.press('Control+Shift+A')
  await page.getByRole('dialog').getByLabel('Task', { exact: true }).fill('Buy goggles')
  await page.getByRole('button', { name: 'Add to Inbox' }).click()
  await page.getByRole('dialog').waitFor({ state: 'detached', timeout: 4000 })
  await page.getByRole('listitem').getByText('Buy goggles').waitFor({ timeout: 2000 })
})

it("sends a habit's note after its check-in, or on the next visit if the window was closed during typing", async () => {
  const { id } = await world.request<Habit>('/habits', { method: 'POST', body: { title: 'Draw' } })
  const noted = async () => (await world.request<{ note: string }[]>(`/habits/${id}/checkins`)).map(({ note }) => note)
  const page = await openTasks()
  await page.getByRole('button', { name: 'Habits' }).click()
  const draw = page.getByRole('article').filter({ hasText: 'Draw' })
  // Registered before the button is pressed, so the check-in is caught. It stays unanswered until
  // answerTick is called.
  const answerTick = await holdRequests(page, '**/checkins', 'POST')
  await page.clock.install()
  await draw.getByRole('button', { name: 'Success', exact: true }).click()
  await draw.getByRole('textbox').fill('a tree')
  await page.keyboard.press('Tab')
  // Moves the page's clock on by a second, so that a delayed sending of the note falls due while
  // the check-in is still held. The note must nevertheless arrive.
  await page.clock.runFor(1000)
  answerTick()
  await expect.poll(noted, patient).toEqual(['a tree'])
  // The late answer to the check-in knows nothing of the note and must not clear the field.
  await expect.poll(() => draw.getByRole('textbox').inputValue()).toBe('a tree')
  await draw.getByRole('textbox').focus()
  // Places the caret behind the existing text, so that the result reads "a tree and a bird".
  await page.keyboard.press('End')
  await page.keyboard.type(' and a bird')
  // The second page belongs to the same context and so shares its storage. The first one closes
  // right after the last key, with no Tab and no waiting, so the ending has to be sent by the new
  // page.
  const next = await page.context().newPage()
  await page.close()
  await next.goto(world.url)
  await expect.poll(noted, patient).toEqual(['a tree and a bird'])
})

it('keeps rows in place while a user works through them from top to bottom, pressing once a second', async () => {
  const chores = ['Wash up', 'Sweep', 'Iron', 'Dust']
  // Created in reverse, so the newest task is the first one to be pressed. The inbox entries below
  // follow the same pattern.
  for (const title of [...chores].reverse()) await add({ title, dueDate: '2020-01-01', priority: 3 })
  const captured = { description: '', priority: 1, sourceType: 'manual', workspaceId: 'personal' }
  for (const title of ['Stamps', 'Envelopes', 'Pens']) {
    const body = { ...captured, title, clientKey: title }
    await world.request('/user-preferences/task-inbox/capture', { method: 'POST', body })
  }
  const page = await openTasks()
  await page.clock.install()
  // The page's time stands still from here on and moves only with runFor. The target is a minute
  // ahead because the clock can only be paused at a moment that has not passed yet.
  await page.clock.pauseAt(Date.now() + 60_000)
  const pressEach = async (buttons: Locator[]) => {
    // All positions are measured before the first press. If a row moves up after an earlier press,
    // a later click hits the wrong row or nothing, and the completed tasks no longer match.
    const boxes = []
    for (const button of buttons) boxes.push(await button.boundingBox())
    for (const box of boxes) {
      await page.mouse.click(box!.x + box!.width / 2, box!.y + box!.height / 2)
      await page.clock.runFor(1000)
    }
  }
  const isCompleted = async (titles: string[]) => {
    const tasks = await allTasks()
    // The answers follow the order of the given titles, and a task that does not exist gives
    // undefined.
    return titles.map((title) => tasks.find((task) => task.title === title)?.isCompleted)
  }

  await page.getByRole('button', { name: 'My Day' }).click()
  const suggestion = (name: string) => page.getByRole('button', { name: `${name} Overdue` })
  await suggestion('Dust').waitFor()
  await pressEach(chores.map(suggestion))
  // Five more seconds let any delayed rearrangement finish before the next positions are measured.
  await page.clock.runFor(5000)
  const check = (name: string) => page.getByRole('checkbox', { name })
  // Dust is left open on purpose: the expected 0 would become 1 if a click slipped to the next
  // row, and the task is needed again further down.
  await pressEach(chores.slice(0, 3).map(check))
  await expect.poll(() => isCompleted(chores), patient).toEqual([1, 1, 1, 0])

  await page.getByRole('button', { name: /^Inbox/ }).click()
  const entry = (title: string) => page.getByRole('listitem').filter({ hasText: title })
  await entry('Stamps').waitFor()
  // Pens is marked as organized but not completed, so it must leave the inbox and remain an open
  // task. The other two are completed, which gives 0, 1, 1.
  await pressEach([
    entry('Pens').getByRole('button', { name: 'Organized' }),
    entry('Envelopes').getByRole('checkbox'),
    entry('Stamps').getByRole('checkbox'),
  ])
  await expect.poll(() => isCompleted(['Pens', 'Envelopes', 'Stamps']), patient).toEqual([0, 1, 1])
  await page.clock.runFor(5000)
  await entry('Pens').waitFor({ state: 'detached' })

  await page.getByRole('button', { name: /^All Tasks/ }).click()
  await check('Dust').waitFor()
  // Dust and Pens are the two tasks still open; after these presses all five must be completed.
  await pressEach(['Dust', 'Pens'].map(check))
  await expect.poll(() => isCompleted([...chores, 'Pens']), patient).toEqual([1, 1, 1, 1, 1])
})

it('offers a capture draft only in its own space', async () => {
  await world.request('/workspaces', { method: 'POST', body: { name: 'Garden club' } })
  const page = await world.open()
  const capture = page.getByRole('dialog')
  const line = capture.getByLabel('Task', { exact: true })
  const goTo = async (name: string) => {
    // The button's name contains the current space, so only its beginning is matched.
    await page.getByRole('button', { name: /^Workspace: / }).click()
    await page.getByRole('dialog', { name: 'Workspace' }).getByRole('button', { name }).first().click()
  }
  await page.getByRole('button', { name: /^Workspace: / }).waitFor()
  await page.keyboard.press('Control+Shift+A')
  await line.fill('Ask the lawyer')
  await page.keyboard.press('Escape')
  await capture.waitFor({ state: 'detached' })
  await goTo('Garden club')
  await page.keyboard.press('Control+Shift+A')
  // The dialog must name the new space before its field is read, or the check could see the state
  // of the previous one.
  await capture.getByText('Garden club').waitFor()
  expect(await line.inputValue()).toBe('')
  await page.keyboard.press('Escape')
  await capture.waitFor({ state: 'detached' })
  // Back in the first space the draft must return, although the dialog was opened and closed
  // elsewhere in between.
  await goTo('My notes')
  await page.keyboard.press('Control+Shift+A')
  expect(await line.inputValue()).toBe('Ask the lawyer')
})

/** Returns a title with a single-colour image. */
function pasteScreenshot(page: Page, color: string): Promise<string> {
  return page.evaluate(async (fillStyle) => {
    const canvas = document.createElement('canvas')
    // Object.assign returns the context it has just changed, so the colour is set and the
    // rectangle drawn in one expression.
    Object.assign(canvas.getContext('2d')!, { fillStyle }).fillRect(0, 0, 50, 50)
    const picture = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve))
    const body = new FormData()
    body.append('file', new File([picture!], 'image.png', { type: 'image/png' }))
    const headers = { Authorization: `Bearer ${localStorage.getItem('sorna-token')}` }
    const { url } = await (await fetch('/api/task-attachments', { method: 'POST', headers, body })).json()
    return `![image.png](${url})`
  }, color)
}

it('exports all tasks of a space to a file, and imports them completely and without duplicates', async () => {
  const trip = await add({ title: 'Trip', description: 'One day', dueDate: '2027-01-05', repeatRule: 'monthly' })
  await add({ title: 'Passport', parentId: trip.id, isCompleted: 1, completedAt: '2026-12-01T20:00:00.000Z' })
  const moved = await add({ title: 'Pack', dueAt: '2027-01-04T18:00' })
  // The due date is moved to a day after the one in dueAt. The import has to restore 2027-01-05
  // and not derive 2027-01-04 from the time.
  await world.request(`/tasks/${moved.id}`, { method: 'PUT', body: { dueDate: '2027-01-05' } })
  await world.request(`/task-reminders/${trip.id}`, { method: 'POST', body: { offsetMinutes: 45 } })
  const page = await openTasks()
  const picture = { name: 'map.png', mimeType: 'image/png', buffer: await page.screenshot() }
  const fileChooser = page.waitForEvent('filechooser')
  await page.getByLabel('Add a new task').fill('See the map')
  await page.getByRole('button', { name: 'Insert image' }).click()
  await (await fileChooser).setFiles(picture)
  await page.getByRole('img').first().waitFor()
  const withPicture = async () => (await allTasks()).filter(({ title }) => title.includes('/api/task-attachments/'))
  // The input is kept during an image upload, and pressing Enter twice creates one task.
  const sent = async () => {
    // Polling presses Enter again each time until the upload is done and one task exists.
    await page.getByLabel('Add a new task').press('Enter')
    return (await withPicture()).length
  }
  await expect.poll(sent, { timeout: 15_000 }).toBe(1)
  // Screenshots all have the same file name, and tasks may have equal titles.
  for (const color of ['red', 'blue']) {
    const { id } = await add({ title: await pasteScreenshot(page, color), estimatedMinutes: 25 })
    // Two subtasks with the same title under different parents: an import that recognises tasks by
    // title alone would lose one of them.
    await add({ title: 'Ask', parentId: id })
  }
  // Also contains what the earlier tests left in this space, so the backup covers those tasks too.
  const before = await allTasks()

  const open = async () => {
    await page.evaluate(() => window.dispatchEvent(new CustomEvent('sorna:open-task-data-transfer')))
  }
  const importFile = async (path: string) => {
    await open()
    const chooser = page.waitForEvent('filechooser')
    await page.getByRole('button', { name: /Choose a ZIP/ }).click()
    await (await chooser).setFiles(path)
    await page.getByRole('button', { name: 'Import', exact: true }).click()
    await page.getByText('The tasks are imported').waitFor()
  }
  await open()
  const download = page.waitForEvent('download')
  await page.getByRole('button', { name: /Complete backup/ }).click()
  // Waiting for the path also waits for the download to finish. The temporary file has no
  // extension, so a copy ending in .zip is made for the import.
  const path = `${await (await download).path()}.zip`
  await (await download).saveAs(path)
  await page.getByRole('button', { name: 'Cancel' }).click()
  // Only top-level tasks are deleted here; the subtasks must disappear with their parents, as the
  // empty list below confirms.
  for (const { id, parentId } of before) if (!parentId) await world.request(`/tasks/${id}`, { method: 'DELETE' })
  expect(await allTasks()).toHaveLength(0)

  await importFile(path)
  const after = await allTasks()
  // Keeps what an import must preserve. Ids of tasks and parents are left out because they change,
  // and the image id of 36 characters is cut from the title for the same reason.
  const told = ({ title, description, dueDate, status, completedAt, repeatRule, estimatedMinutes }: Task) => ({
    title: title.replace(/[0-9a-f-]{36}/, ''),
    description,
    dueDate,
    status,
    completedAt,
    repeatRule,
    estimatedMinutes,
  })
  // Tasks with equal titles, such as the two named Ask, also agree in the other compared fields,
  // so their order among themselves does not matter.
  const sorted = (tasks: Task[]) => tasks.map(told).sort((a, b) => a.title.localeCompare(b.title))
  expect(sorted(after)).toEqual(sorted(before))
  const newTrip = after.find(({ title }) => title === 'Trip') as Task
  // The old parent is gone, so the subtask must point to the newly created Trip and not to the id
  // in the file.
  expect(after.find(({ title }) => title === 'Passport')?.parentId).toBe(newTrip.id)
  expect(await world.request<TaskReminder[]>(`/task-reminders/${newTrip.id}`)).toMatchObject([{ offsetMinutes: 45 }])
  const [shown] = (await withPicture()).filter(({ title }) => title.includes('See the map'))
  const id = /task-attachments\/([\w-]+)/.exec(shown?.title ?? '')?.[1]
  // The imported title refers to an image id that no title had before, so the picture was stored
  // anew and does not depend on the old file.
  expect(before.some(({ title }) => title.includes(id as string))).toBe(false)

  await page.getByRole('button', { name: 'Import more' }).click()
  await page.keyboard.press('Escape')
  await importFile(path)
  // The same file is imported a second time, and the number of tasks must stay the same.
  expect(await allTasks()).toHaveLength(after.length)
})
