/*
 * Tests tasks and what hangs on them over HTTP: series, dependencies, reminders, the inbox,
 * images, habits, merged texts, messages to other windows and size limits. Most tests share one
 * server and the user ann, so her tasks pile up from test to test. Lists are therefore filtered by
 * parent, key or title, or a test registers a visitor or creates a workspace of its own. Tests
 * with a listener open it after their preparations, so the next event belongs to the change under
 * test.
 */
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import type { Task, TaskDependency, TaskReminder, TaskUpdateResult } from '@/api/routes/tasks'
import { addDaysToDateKey } from '@/lib/dateKeys'
import { localDay, localTime } from '../requests/clientTime'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'

let server: TestServer
let ann: TestClient

beforeAll(async () => {
  server = await startTestServer()
  ann = await server.register('ann')
})
afterAll(() => server.close())

const zone = 'Asia/Shanghai'
/**
 * The server must work in the same zone as the dates calculated here. Otherwise "today" could
 * differ by a day, depending on the hour of the test run.
 */
const headers = { 'X-Time-Zone': zone }

/**
 * Throws on any status but 200 and attaches the status to the error, so tests can expect a
 * rejection with a certain code. The default visitor is read at each call, when ann is already
 * registered.
 */
async function ask<T = Task>(method: string, path: string, body?: unknown, visitor = ann): Promise<T> {
  const answer = await visitor.ask<T>(path, { method, body, headers })
  if (answer.status !== 200) throw Object.assign(new Error(JSON.stringify(answer.body)), { status: answer.status })
  return answer.body
}

const add = (task: object) => ask('POST', '/tasks', task)

describe('a repeating task', () => {
  it('creates the next task once, with all of its data', async () => {
    const due = addDaysToDateKey(localDay(zone), 10)
    // The task starts two days before it is due. With a count of 2, it may have exactly one
    // successor.
    const first = await add({
      title: 'Rent',
      dueAt: `${due}T09:30`,
      startDate: addDaysToDateKey(due, -2),
      repeatRule: 'weekly',
      repeatEndCount: 2,
    })
    await ask('POST', `/task-reminders/${first.id}`, { offsetMinutes: 30 })
    const { task, generatedTask: next } = await ask<TaskUpdateResult>('PATCH', `/tasks/${first.id}/toggle`, {
      isCompleted: 1,
    })
    expect(task).toMatchObject({ status: 'done', isCompleted: 1 })
    // Start and due date both move by seven days, so the start stays two days ahead: due - 2 + 7 =
    // due + 5. The time of day and the reminder are carried over as well.
    expect(next).toMatchObject({
      dueAt: `${addDaysToDateKey(due, 7)}T09:30`,
      startDate: addDaysToDateKey(due, 5),
      repeatGeneratedFromId: first.id,
      activeReminderCount: 1,
      status: 'todo',
    })
    // Reopening and completing the task again is a real change, but its successor already exists,
    // so no second one may be created.
    await ask('PUT', `/tasks/${first.id}`, { status: 'todo' })
    expect(await ask('PUT', `/tasks/${first.id}`, { status: 'done' })).toMatchObject({ generatedTask: null })
    // The client missed the first answer.
    const again = await ask('PUT', `/tasks/${first.id}`, { isCompleted: 1, status: 'done' })
    // This time the task was already done. The answer then names the existing successor, so that a
    // client can still learn about it.
    expect(again).toMatchObject({ generatedTask: { id: next?.id } })
    // The second of two ends the series.
    expect(await ask('PUT', `/tasks/${next?.id}`, { isCompleted: 1 })).toMatchObject({ generatedTask: null })
  })

  it('copies subtasks as open and in order, and repeating ones only once', async () => {
    // Completing this task moves it from 31 January to 29 February, as 2096 is a leap year. That
    // is 29 days, and its subtasks move by the same number.
    const { id } = await add({ title: 'Month end', dueDate: '2096-01-31', repeatRule: 'monthly' })
    const books = await add({ title: 'Books', parentId: id, dueAt: '2096-01-30T09:00' })
    await add({ title: 'Receipts', parentId: books.id, isCompleted: 1 })
    // Completing this weekly subtask leaves two of them below the parent: the completed one of 1
    // January and an open one of 8 January.
    const mail = await add({ title: 'Mail', parentId: id, dueDate: '2096-01-01', repeatRule: 'weekly' })
    await ask('PUT', `/tasks/${mail.id}`, { status: 'done' })
    await ask('PUT', `/tasks/${books.id}`, { status: 'done' })
    const { generatedTask: next } = await ask<TaskUpdateResult>('PUT', `/tasks/${id}`, { status: 'done' })
    const tasks = await ask<Task[]>('GET', '/tasks')
    const below = (parentId = '') => tasks.filter((task) => task.parentId === parentId)
    const [newBooks, newMail, ...more] = below(next?.id)
    // 30 January plus 29 days is 28 February, so the subtask is still due one day before its
    // parent.
    expect(newBooks).toMatchObject({ title: 'Books', isCompleted: 0, completedAt: null, dueAt: '2096-02-28T09:00' })
    // Only the open one of 8 January is copied: 29 days later is 6 February. Its series starts
    // counting at 1 again.
    expect(newMail).toMatchObject({ title: 'Mail', isCompleted: 0, dueDate: '2096-02-06', repeatNumber: 1 })
    expect(more).toEqual([])
    expect(below(newBooks?.id)).toMatchObject([{ title: 'Receipts', isCompleted: 0 }])
    // The old subtasks stay as they were, including the open weekly one below the completed
    // parent.
    expect(below(id)).toMatchObject([{ isCompleted: 1 }, { isCompleted: 1 }, { isCompleted: 0 }])
  })

  it('keeps its original day of the month', async () => {
    const days = []
    let id = (await add({ title: 'Report', dueDate: '2096-01-31', repeatRule: 'monthly' })).id
    // Each round completes the task created by the round before, so an error in one month would
    // carry on into the next.
    for (let month = 0; month < 3; month += 1) {
      const { generatedTask } = await ask<TaskUpdateResult>('PUT', `/tasks/${id}`, { status: 'done' })
      days.push(generatedTask?.dueDate)
      id = generatedTask?.id ?? ''
    }
    // Calculating from the previous due date would stay on the 29th after February. The series
    // remembers day 31 and shortens it only where a month is too short.
    expect(days).toEqual(['2096-02-29', '2096-03-31', '2096-04-30'])
  })

  it('continues correctly after an import, even without the previous tasks', async () => {
    // This is the second of three tasks, with no first one in the database. Number and original
    // day must come from the task's own fields.
    const series = { repeatRule: 'monthly', repeatEndCount: 3, repeatNumber: 2, repeatSeriesDay: '2096-01-31' }
    const { id } = await add({ title: 'Report', dueDate: '2096-02-29', ...series })
    const { generatedTask: last } = await ask<TaskUpdateResult>('PUT', `/tasks/${id}`, { status: 'done' })
    // The original day gives 31 March, where the due date alone would give the 29th. Number 3 then
    // ends the series.
    expect(last).toMatchObject({ dueDate: '2096-03-31', repeatNumber: 3 })
    expect(await ask('PUT', `/tasks/${last?.id}`, { status: 'done' })).toMatchObject({ generatedTask: null })
  })
})

it('accepts the last possible date, and rejects later ones', async () => {
  // The next weekly date would fall into the year 10000, which has no four-digit form.
  const far = { title: 'Far', dueAt: '9999-12-31T23:30', startDate: '9999-12-01', repeatRule: 'weekly' }
  const { id } = await add(far)
  await ask('POST', `/task-reminders/${id}`, { offsetMinutes: 30 })
  // Measures computing time, not waiting time. The periods below span 9000 years, so code that
  // walks through them day by day would show up here.
  const started = process.cpuUsage()
  for (const path of [
    '/tasks',
    '/task-reminders/overview?days=366',
    '/task-reminders/recent?since=1',
    '/tasks/stats/activity-events?from=1000-01-01&to=9999-12-31',
    '/user-preferences/task-day-plans?date=9999-12-31',
    '/diary/timeline?from=1000-01-01&to=9999-12-31',
  ]) {
    // These zones lie on both sides of UTC. In Los Angeles, 23:30 on the last day is already 07:30
    // UTC on 1 January 10000, so converting the due time leaves the supported years.
    const answers = await Promise.all(
      ['Pacific/Kiritimati', 'America/Los_Angeles'].map((there) =>
        ann.ask(path, { headers: { 'X-Time-Zone': there } }),
      ),
    )
    // The path is compared too, so that a failure shows which one caused it.
    expect([path, ...answers.map(({ status }) => status)]).toEqual([path, 200, 200])
  }
  expect(await ask('PUT', `/tasks/${id}`, { status: 'done' })).toMatchObject({ generatedTask: null })
  expect(process.cpuUsage(started).user / 1000).toBeLessThan(2000)
  // The days just before and just after the supported range.
  for (const dueDate of ['0999-12-31', '10000-01-01']) {
    await expect(add({ title: 'Slip', dueDate })).rejects.toMatchObject({ status: 400 })
  }
  // JavaScript can parse this year, so checking for an invalid date isn't enough: the range itself
  // has to be checked.
  await expect(
    ask('PATCH', `/tasks/${id}/completed-at`, { completedAt: '+250000-01-01T00:00:00Z' }),
  ).rejects.toMatchObject({ status: 400 })
})

it('answers a repeated request with the first record, and lists it by its client key', async () => {
  const task = { title: 'Once', clientKey: 'key-1' }
  // Both requests are sent without waiting for an answer, as when a client repeats one that seems
  // lost.
  const [first, second] = await Promise.all([add(task), add(task)])
  expect(second.id).toBe(first.id)
  // The unknown second key must neither fail nor add anything. The filter drops ann's other tasks,
  // which have no key.
  const list = await ask<Task[]>('GET', '/tasks?clientKeys=key-1,key-2')
  expect(list.filter(({ clientKey }) => clientKey)).toMatchObject([{ id: first.id, clientKey: 'key-1' }])
})

it('rejects cycles and moves between spaces, and deletes subtasks together with their task', async () => {
  const root = await add({ title: 'Root' })
  const child = await add({ title: 'Child', parentId: root.id })
  // The root would become a descendant of itself.
  await expect(ask('PUT', `/tasks/${root.id}`, { parentId: child.id })).rejects.toMatchObject({ status: 400 })
  const ben = await server.register('ben')
  // Ben can't attach a task to one he can't read, and reading it directly looks the same as if it
  // didn't exist.
  await expect(ask('POST', '/tasks', { title: 'x', parentId: root.id }, ben)).rejects.toMatchObject({ status: 400 })
  await expect(ask('GET', `/tasks/${root.id}`, undefined, ben)).rejects.toMatchObject({ status: 404 })
  await ask('DELETE', `/tasks/${root.id}`)
  await expect(ask('GET', `/tasks/${child.id}`)).rejects.toMatchObject({ status: 404 })
})

it('rejects circular dependencies, and reports when the last one is completed', async () => {
  const [a, b] = [await add({ title: 'a' }), await add({ title: 'b' })]
  const edge = { predecessorTaskId: a.id, successorTaskId: b.id }
  const first = await ask<TaskDependency>('POST', '/task-dependencies', edge)
  // Adding the same dependency again returns the first record and no conflict.
  expect(await ask('POST', '/task-dependencies', edge)).toEqual(first)
  const back = { predecessorTaskId: b.id, successorTaskId: a.id }
  await expect(ask('POST', '/task-dependencies', back)).rejects.toMatchObject({ status: 409 })
  // Taken before the completion, so the requested period includes it.
  const since = Date.now()
  await ask('PUT', `/tasks/${a.id}`, { status: 'done' })
  const { reminders } = await ask<{ reminders: object[] }>('GET', `/task-reminders/recent?since=${since}`)
  expect(reminders).toContainEqual(expect.objectContaining({ type: 'dependency_ready', taskTitle: 'b' }))
})

it('reports each reminder once, in the time zone of the device', async () => {
  // Cutting the seconds puts the reminder at the start of the current minute. At 10:00:40 the task
  // is due at 10:02, and two minutes earlier is 10:00:00. That is always less than a minute ago,
  // so the request below finds it at once.
  const inTwoMinutes = localTime(zone, new Date(Date.now() + 120_000)).slice(0, 16)
  const task = await add({ title: 'Call', dueAt: inTwoMinutes })
  const reminder = await ask<TaskReminder>('POST', `/task-reminders/${task.id}`, { offsetMinutes: 2 })
  interface Recent {
    reminders: { taskTitle: string }[]
    now: number
  }
  const recent = (since: number) => ask<Recent>('GET', `/task-reminders/recent?since=${since}`)
  const first = await recent(Date.now() - 60_000)
  expect(first.reminders.filter(({ taskTitle }) => taskTitle === 'Call')).toHaveLength(1)
  // Continues from the `now` of the first answer, as a client does. The same reminder must not be
  // reported again.
  expect((await recent(first.now)).reminders.filter(({ taskTitle }) => taskTitle === 'Call')).toHaveLength(0)
  // A snooze that has just ended makes the reminder due a second time, although its regular time
  // lies before this shorter period or was already reported.
  await ask('PUT', `/task-reminders/${reminder.id}`, { snoozedUntil: new Date(Date.now() - 1000).toISOString() })
  expect((await recent(Date.now() - 5000)).reminders.some(({ taskTitle }) => taskTitle === 'Call')).toBe(true)
})

it('adds tasks to the inbox without links to unreadable notes, and notifies other windows', async () => {
  const listener = await ann.listen()
  // No note has this random id, so the link must be dropped, while the task itself and the kind of
  // its source are kept.
  const capture = { title: 'Later', noteId: crypto.randomUUID(), sourceType: 'note', excerpt: 'text' }
  const { task, count } = await ask<{ task: Task; count: number }>(
    'POST',
    '/user-preferences/task-inbox/capture',
    capture,
  )
  expect([task.noteId, task.captureSourceType, count]).toEqual([null, 'note', 1])
  expect(await listener.next('tasks:changed')).toMatchObject({ taskIds: [task.id] })
  // The answer holds the number of tasks left in the inbox, and the removal is announced just like
  // the addition.
  expect(await ask('DELETE', `/user-preferences/task-inbox/${task.id}`)).toEqual({ count: 0 })
  expect(await listener.next('tasks:changed')).toMatchObject({ taskIds: [task.id] })
  listener.close()
})

it('shows an image to users who can read its task', async () => {
  const task = await add({ title: 'With picture' })
  const form = new FormData()
  form.append('file', new File(['png'], 'a.png', { type: 'image/png' }))
  const sent = await ann.fetch(`/api/task-attachments?workspaceId=personal`, { method: 'POST', body: form })
  const picture = (await sent.json()) as { id: string; url: string }
  // The upload knows nothing about the task. Only the link in the title connects the two.
  await ask('PUT', `/tasks/${task.id}`, { title: `See ![a](${picture.url})` })
  const eve = await server.register('eve')
  expect((await eve.fetch(picture.url)).status).toBe(404)
  expect(await (await ann.fetch(picture.url)).text()).toBe('png')
})

it('calculates a streak up to today or yesterday', async () => {
  const habit = await ask<{ id: string }>('POST', '/habits', { title: 'Run' })
  const today = localDay(zone)
  // The gap three days ago ends the streak, so of three successes two count. Today has no entry
  // yet, which must not break it.
  for (const days of [-1, -2, -4]) {
    await ask('POST', `/habits/${habit.id}/checkins`, {
      checkinDate: addDaysToDateKey(today, days),
      status: 'success',
    })
  }
  expect(await ask('GET', '/habits/stats')).toMatchObject({ currentStreak: 2, totalCheckins: 3, habitCount: 1 })
  // A failure sent without a date ends the streak at once.
  await ask('POST', `/habits/${habit.id}/checkins`, { status: 'failure' })
  expect(await ask('GET', '/habits/stats')).toMatchObject({ currentStreak: 0, failureCount: 1 })
})

// Runs the same tests for three ways of saving. The last one writes the description too, but sends
// base and writer in separate fields, as older pages do.
describe.each(['title', 'description', 'an older page’s description'])('two people in one text: %s', (kind) => {
  const field = kind === 'title' ? kind : 'description'
  const write = async (id: string, text: string, base?: string, writer?: string) => {
    const origin =
      kind === field ? { base: { [field]: base }, writer } : { descriptionBase: base, descriptionWriter: writer }
    // Without a base there is nothing to merge with, so the text is sent alone and replaces the
    // stored one.
    const change = { [field]: text, ...(base !== undefined && origin) }
    return (await ask<TaskUpdateResult>('PUT', `/tasks/${id}`, change)).task[field]
  }

  it('merges both changes, and applies a repeated request once', async () => {
    const { id } = await add({ title: 'Party', [field]: 'Cake' })
    expect(await write(id, 'Cake\n\nWho brings plates?', 'Cake', 'ann')).toBe('Cake\n\nWho brings plates?')
    // Bob started from "Cake" and doesn't know Ann's paragraph. His change to the first line must
    // leave it in place.
    expect(await write(id, 'Cake with cherries', 'Cake', 'bob')).toBe('Cake with cherries\n\nWho brings plates?')
    const joined = 'Cake with cherries and cream\n\nWho brings plates?'
    // Bob still sends "Cake" as the base, as if no answer had reached him. His cherries are
    // already stored and must not appear twice, in the first round or the repeated one.
    for (let time = 0; time < 2; time += 1) {
      expect(await write(id, 'Cake with cherries and cream', 'Cake', 'bob')).toBe(joined)
    }
    expect(await write(id, `${joined}\nAnn.`, joined, 'ann')).toBe(`${joined}\nAnn.`)
    expect(await write(id, 'All new')).toBe('All new')
  })

  it('text deleted by others can be written again', async () => {
    const { id } = await add({ title: 'Party', [field]: 'Cake' })
    // The third write repeats this text and base after somebody has removed the words. It comes
    // from another writer, so it must count as a new change and not as a repetition of this one.
    expect(await write(id, 'Cake and tea', 'Cake', 'bob 1')).toBe('Cake and tea')
    expect(await write(id, 'Cake', 'Cake and tea', 'ann 1')).toBe('Cake')
    expect(await write(id, 'Cake and tea', 'Cake', 'bob 2')).toBe('Cake and tea')
  })
})

it('a completed task stays completed when somebody moves it on an outdated board', async () => {
  const { id } = await add({ title: 'Mow' })
  await ask('PATCH', `/tasks/${id}/toggle`, { isCompleted: 1 })
  // The outdated board still shows the task as open. Moving it changes the status but not
  // isCompleted, so this is no request to reopen it.
  const base = { status: 'todo', isCompleted: 0 }
  const { task } = await ask<TaskUpdateResult>('PUT', `/tasks/${id}`, { status: 'doing', isCompleted: 0, base })
  expect(task).toMatchObject({ status: 'done', isCompleted: 1 })
  // Here the base shows the completed state, so the same values are a deliberate reopening.
  const reopened = { status: 'doing', isCompleted: 0, base: { status: 'done', isCompleted: 1 } }
  expect((await ask<TaskUpdateResult>('PUT', `/tasks/${id}`, reopened)).task).toMatchObject({ status: 'doing' })
})

it('lists subtasks in the order of creation, and new tasks first', async () => {
  const parent = await add({ title: 'Steps' })
  for (const title of ['1', '2', '3']) await add({ title, parentId: parent.id })
  // Stores an explicit order, as dragging does, so that the fourth subtask has to find its place
  // after sorted ones. The index counts all of ann's tasks, so the numbers can have gaps, but
  // their order is right.
  await ask('PUT', '/tasks/reorder/batch', {
    items: (await ask<Task[]>('GET', '/tasks')).flatMap(({ id, parentId }, sortOrder) =>
      parentId === parent.id ? { id, sortOrder } : [],
    ),
  })
  await add({ title: '4', parentId: parent.id })
  const tasks = await ask<Task[]>('GET', '/tasks')
  expect(tasks.flatMap(({ title, parentId }) => (parentId === parent.id ? title : []))).toEqual(['1', '2', '3', '4'])
})

it('notifies other windows about order, dependencies and projects', async () => {
  const [first, second, third] = [await add({ title: '1' }), await add({ title: '2' }), await add({ title: '3' })]
  const listener = await ann.listen()
  // The first task gets position 0 and is not reported. The message names just the two that were
  // swapped.
  await ask('PUT', '/tasks/reorder/batch', {
    items: [first, third, second].map(({ id }, sortOrder) => ({ id, sortOrder })),
  })
  expect(await listener.next('tasks:changed')).toMatchObject({ taskIds: [third.id, second.id] })
  await ask('POST', '/task-dependencies', { predecessorTaskId: first.id, successorTaskId: second.id })
  await listener.next('taskDependencies:changed')
  const project = await ask<{ id: string }>('POST', '/task-projects', { name: 'Pond' })
  await ask('PUT', `/tasks/${first.id}`, { projectId: project.id })
  await listener.next('tasks:changed')
  // Deleting a project also changes the tasks in it, so two messages follow: one for the task,
  // then one for the projects.
  await ask('DELETE', `/task-projects/${project.id}`)
  expect(await listener.next('tasks:changed')).toMatchObject({ taskIds: [first.id] })
  await listener.next('taskProjects:changed')
  listener.close()
})

it('an earlier deletion does not delete text that others have written since, including subtasks', async () => {
  const bob = await server.register('bea')
  const garden = await ask<{ id: string }>('POST', '/workspaces', { name: 'Garden' })
  const { code } = await ask<{ code: string }>('POST', `/workspaces/${garden.id}/invites`, { role: 'editor' })
  await ask('POST', '/workspaces/join', { code }, bob)
  const plant = (title: string, parentId?: string) => add({ title, parentId, workspaceId: garden.id })
  const [beds, paths, other] = [await plant('Beds'), await plant('Paths'), await plant('Other')]
  const roses = await plant('Roses', beds.id)
  // Changes by the deleting user and completions don't count.
  await ask('PUT', `/tasks/${paths.id}`, { description: 'My own' })
  // A completion by somebody else writes no text, so it must not stop the deletion of this task
  // further down.
  await ask('PATCH', `/tasks/${paths.id}/toggle`, { isCompleted: 1 }, bob)
  // Bob writes into the subtask, not into the task that is deleted later.
  await ask('PUT', `/tasks/${roses.id}`, { description: 'Prune in March' }, bob)
  // The message is the answer's body as JSON. Code and title may come in either order, and the
  // title is that of the subtask.
  const written = { status: 409, message: expect.stringMatching(/TASK_WRITTEN.*Roses|Roses.*TASK_WRITTEN/) }
  // The age says how long ago ann deleted the task. Bob's text is newer than that, so it has to
  // survive.
  await expect(ask('DELETE', `/tasks/${beds.id}?age=8000`)).rejects.toMatchObject(written)
  // One task with newer text stops the whole batch. "Other" comes first in the list and still
  // exists afterwards.
  const batch = { ids: [other.id, beds.id], action: 'delete', age: 8000 }
  await expect(ask('POST', '/tasks/batch', batch)).rejects.toMatchObject(written)
  await ask('DELETE', `/tasks/${paths.id}?age=8000`)
  const left = await ask<Task[]>('GET', `/tasks?workspaceId=${garden.id}`)
  expect(left.map(({ title }) => title).sort()).toEqual(['Beds', 'Other', 'Roses'])
  // Older clients don't send a time.
  await ask('DELETE', `/tasks/${beds.id}`)
})

it('removes deleted labels from saved views', async () => {
  const at = '/user-preferences/task-metadata'
  const { label } = await ask<{ label: { id: string } }>('POST', `${at}/labels`, { name: 'Soon' })
  await ask('POST', `${at}/views`, { name: 'Urgent', filters: { labelIds: [label.id], priorities: [3] } })
  await ask('DELETE', `${at}/labels/${label.id}`)
  const { views } = await ask<{ views: { filters: object }[] }>('GET', at)
  // The view itself and its other filter stay.
  expect(views.map(({ filters }) => filters)).toEqual([{ labelIds: [], priorities: [3] }])
})

it('limits the total text of the tasks in a space', async () => {
  // A separate user keeps these large tasks out of ann's lists.
  const visitor = await server.register('long-winded')
  // One million characters, so the limit is reached after few requests.
  const description = 'long '.repeat(200_000)
  const write = (body: object) => visitor.ask<Task & { code?: string }>('/tasks', { method: 'POST', body })
  const answers = []
  // Sent one after another, because the test expects exactly the last one to be refused.
  for (let count = 0; count < 34; count += 1) answers.push(await write({ title: 'x', description }))
  expect(answers.map(({ status }) => status)).toEqual([...Array(33).fill(200), 413])
  // The refused text was not counted, so a short one still fits.
  expect((await write({ title: 'x', description: 'a few words' })).status).toBe(200)
  const first = answers[0]!.body
  // Five characters less: shortening a text must work even when the space is almost full.
  const shorter = { method: 'PUT', body: { description: description.slice(5) } }
  expect((await visitor.ask(`/tasks/${first.id}`, shorter)).status).toBe(200)
  // 33 large tasks and the short one. The refused task left nothing behind.
  expect((await visitor.ask<Task[]>('/tasks')).body).toHaveLength(34)
  const template = { method: 'POST', body: { name: 'x', items: [{ title: 'x', description }] } }
  const kept = []
  // Templates have a limit of their own: as many fit as before, although the tasks are almost at
  // theirs.
  for (let count = 0; count < 34; count += 1) kept.push((await visitor.ask('/task-templates', template)).status)
  expect(kept).toEqual([...Array(33).fill(200), 413])
  const habit = (await visitor.ask<{ id: string }>('/habits', { method: 'POST', body: { title: 'Run' } })).body
  let days = 0
  // Each note has 20,000 characters but 60,000 bytes in UTF-8. The counter includes the refused
  // request, so 559 notes with 33,540,000 bytes fit and the 560th doesn't. Counted in characters,
  // far more would fit. The bound of 1000 ends the loop if nothing is ever refused.
  for (let status = 200; status === 200 && days < 1000; days += 1) {
    const body = { status: 'success', checkinDate: addDaysToDateKey('2020-01-01', days), note: '跑'.repeat(20_000) }
    status = (await visitor.ask(`/habits/${habit.id}/checkins`, { method: 'POST', body })).status
  }
  expect(days).toBe(560)
}, 60_000)
