/*
 * Tests the offline layer end to end: changes are made through a page, stored in localStorage, and
 * sent by `flush` to an in-memory server that can be down, lose responses, refuse changes or close
 * a workspace. Most tests follow one path: switch a fault on, change tasks, switch it off, flush,
 * then compare the server's tasks with the page's list and queue. Pages share storage, so opening
 * a second one stands for another window. Server, storage and current workspace are reset before
 * each test, while pages of earlier tests may still be running.
 */
import { beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { api } from '@/api'
import type { Workspace } from '@/api/routes/accounts'
import type { NewTask, Task } from '@/api/routes/tasks'
import { isServerOffline } from '@/lib/serverOffline'
import { areOtherPagesOpen, discoverOtherPages, leaveClosedSpaces, registerUnsentContent } from '@/offline'
import { createTaskOffline, type TaskOffline } from './api'
import type { ServerApi } from './replay'
import { isLocalEntityId } from './state'
import { taskDraft } from './taskDrafts'

/** An in-memory server with idempotency keys and repeating tasks. */
function createServer() {
  const tasks = new Map<string, Task & { workspaceId: string | null }>()
  // Maps a creation's `clientKey` to the id it was given, so that a repeated creation finds its
  // first result.
  const keys = new Map<string, string>()
  const reminders: [string, number][] = []
  const state = {
    isDown: false,
    losesAnswers: 0,
    refuses: (_: Partial<Task>) => false as boolean,
    calls: 0,
    closed: '',
  }
  // Runs the work before it may lose the answer, so a lost response leaves its change on the
  // server. With `losesAnswers` at 1, the first request takes effect but fails for the caller, and
  // the next one is answered. A server that is down fails before the work, and changes nothing.
  // Both look the same to the page.
  const answer = async <T>(work: () => T): Promise<T> => {
    state.calls += 1
    await Promise.resolve()
    // Checked after a microtask, so a flag set right after the call still applies to that request.
    if (state.isDown) throw new TypeError('Failed to fetch')
    const result = work()
    if (state.losesAnswers > 0) {
      state.losesAnswers -= 1
      throw new TypeError('Failed to fetch')
    }
    return result
  }
  const refuse = () => {
    throw Object.assign(new Error('Refused'), { status: 400 })
  }
  // A creation without a workspace passes, also while `closed` is empty. The code FORBIDDEN with
  // status 403 distinguishes a closed space from an ordinary refusal, which has status 400.
  const requireOpen = (space = '') => {
    if (space && space === state.closed) throw Object.assign(new Error('Closed'), { status: 403, code: 'FORBIDDEN' })
  }
  const members = {
    getTasks: () => answer(() => [...tasks.values()]),
    getTaskStats: () => answer(() => ({ total: tasks.size })),
    createTask: (fields: NewTask & { clientKey?: string; workspaceId?: string }) =>
      answer(() => {
        requireOpen(fields.workspaceId)
        if (state.refuses(fields)) refuse()
        // The key is looked up before an id is made: a second creation with the same key returns
        // the first task and adds none.
        const known = fields.clientKey && keys.get(fields.clientKey)
        if (known) return tasks.get(known)
        const id = `server-${tasks.size + 1}`
        const task = { isCompleted: 0, status: 'todo', ...fields, id } as Task
        tasks.set(id, task)
        if (fields.clientKey) keys.set(fields.clientKey, id)
        return task
      }),
    updateTask: (id: string, fields: Partial<Task>) =>
      answer(() => {
        if (state.refuses(fields)) refuse()
        // An update of an unknown task fails with 404, which is how tests imitate a task deleted
        // elsewhere.
        if (!tasks.has(id)) throw Object.assign(new Error('Gone'), { status: 404 })
        const task = { ...tasks.get(id), ...fields } as Task
        tasks.set(id, task)
        return { task, generatedTask: null }
      }),
    deleteTask: (id: string) => answer(() => ({ success: tasks.delete(id) })),
    getHabits: () => answer(() => [{ id: 'run', title: 'Run', todayStatus: 'success' }]),
    createTaskReminder: (id: string, offset: number) => answer(() => reminders.push([id, offset])),
    bindPicture: () => answer(() => ({})),
  }
  return { tasks, reminders, state, members: members as unknown as ServerApi }
}

let server: ReturnType<typeof createServer>
/** Pages of earlier tests still send what is pending, like other windows: they need the current server, too. */
const members = new Proxy({} as ServerApi, { get: (_, name) => Reflect.get(server.members, name) })
let workspace: string
let opened: TaskOffline
function openPage(): TaskOffline {
  // The workspace is read through a function, so a test can switch the space of an open page by
  // assigning `workspace`.
  opened = createTaskOffline(members, { getServerUrl: () => '', getWorkspaceId: () => workspace })
  return opened
}

const titles = () => [...server.tasks.values()].map(({ title }) => title).sort()

// Registered once for all tests; `load` returns whichever page was opened last, as `opened` is
// read when it is called.
beforeAll(() => registerUnsentContent({ listContainers: () => ['team'], load: async () => opened }))

beforeEach(() => {
  localStorage.clear()
  server = createServer()
  workspace = 'personal'
})

describe('without the server', () => {
  it('sends a task tree created, changed and completed offline once, with its reminder', async () => {
    const page = openPage()
    server.state.isDown = true
    const parent = await page.members.createTask({ title: 'Trip', repeatRule: 'weekly' })
    expect(isLocalEntityId(parent.id)).toBe(true)
    await page.newTasks.createTaskReminder(parent.id, 30)
    expect(await page.newTasks.getTaskReminders(parent.id)).toMatchObject([{ offsetMinutes: 30 }])
    expect((await page.members.getTasks())[0]?.activeReminderCount).toBe(1)
    await page.members.createTask({ title: 'Pack', parentId: parent.id })
    await page.members.updateTask(parent.id, { title: 'Long trip' }, 'one value')
    await page.members.toggleTask(parent.id)
    expect((await page.members.getTasks()).find(({ id }) => id === parent.id)).toMatchObject({
      title: 'Long trip',
      isCompleted: 1,
    })
    server.state.isDown = false
    await page.flush()
    // A Map keeps insertion order, so this also checks that the parent was created before its
    // subtask.
    const [trip, pack] = [...server.tasks.values()]
    // Created as open: a repeating task created as completed would have no next occurrence.
    expect(trip).toMatchObject({ title: 'Long trip', isCompleted: 1 })
    // The subtask was queued with the parent's local id, which has to be replaced by the server's
    // id before sending.
    expect(pack).toMatchObject({ title: 'Pack', parentId: trip?.id })
    expect(server.reminders).toEqual([[trip?.id, 30]])
    expect(page.resolveTaskId(parent.id)).toBe(trip?.id)
    expect(page.pending()).toBe(0)
  })

  it('returns lists without delay while the server is known to be offline', async () => {
    const page = openPage()
    await page.members.createTask({ title: 'Known here' })
    // This request never settles, so the read can finish only through the change of
    // `isServerOffline` below.
    server.members.getTasks = () => new Promise(() => {})
    const read = page.members.getTasks()
    isServerOffline.set(true)
    expect(await read).toMatchObject([{ title: 'Known here' }])
    // The value is shared by the whole module, and later tests would otherwise start offline.
    isServerOffline.set(false)
  })

  it('allows changes to a task loaded after the list, and keeps deleted ones removed', async () => {
    const page = openPage()
    const { id: goneId } = await page.members.createTask({ title: 'Gone since' })
    const later = { id: 'later', title: 'later', isCompleted: 0, workspaceId: null } as Task & { workspaceId: null }
    server.tasks.set('later', later)
    server.tasks.set('unread', { ...later, id: 'unread' })
    // The page learns of one task and of one deletion without reading a list. `unread` is left out
    // on purpose: it exists on the server, but the page has no copy of it.
    page.storeLoadedTasks([later], new Set([goneId]))
    server.state.isDown = true
    await page.members.updateTask('later', { description: 'Mine' }, 'one value')
    // Shown in a day plan but never in a list.
    expect((await page.members.toggleTask('unread', true)).task).toMatchObject({ id: 'unread', isCompleted: 1 })
    // With the server down this is the page's own list: it has the loaded task with its pending
    // text, but neither the removed task nor the one it has no copy of.
    expect(await page.members.getTasks()).toMatchObject([{ title: 'later', description: 'Mine' }])
    server.state.isDown = false
    await page.flush()
    expect([server.tasks.get('later')?.description, server.tasks.get('unread')?.isCompleted]).toEqual(['Mine', 1])
  })

  it('sends nothing for a task created and deleted offline', async () => {
    const page = openPage()
    server.state.isDown = true
    // A server that is down would still count an attempt. With the browser reporting no network,
    // the creation isn't tried, so its deletion can cancel it and the later flush has nothing to
    // send.
    vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
    const { id } = await page.members.createTask({ title: 'Mistake' })
    await page.members.deleteTask(id)
    vi.restoreAllMocks()
    server.state.isDown = false
    await page.flush()
    expect(server.state.calls).toBe(0)
  })

  it('also deletes a task on the server if the response to its creation was lost', async () => {
    const page = openPage()
    // Here the creation has reached the server although the page saw a failure. Dropping both
    // changes, as for a creation that was never tried, would leave the task on the server.
    server.state.losesAnswers = 1
    const { id } = await page.members.createTask({ title: 'Twice?' })
    await page.members.deleteTask(id)
    await page.flush()
    await page.flush()
    expect(titles()).toEqual([])
  })
})

it('returns no check-in count if the check-ins were never loaded', async () => {
  const { members } = openPage()
  expect(await members.getHabits(true)).toHaveLength(1)
  server.state.isDown = true
  // Having loaded the habits is not enough: the call has to fail rather than report a count that
  // nobody has loaded.
  await expect(members.getHabitStats(true)).rejects.toThrow()
  await expect(members.getHabitCheckinLog()).rejects.toThrow()
})

it('creates one task despite a lost response and two windows', async () => {
  const [page, beside] = [openPage(), openPage()]
  server.state.losesAnswers = 1
  await page.members.createTask({ title: 'Once' })
  // The creation is still queued after its lost response, and both pages see it in the shared
  // storage. Sent again, it carries the same `clientKey`, so the server keeps one task.
  await Promise.all([page.flush(), beside.flush()])
  expect(titles()).toEqual(['Once'])
})

it('lists a new task once if the list arrives before the response to its creation', async () => {
  const page = openPage()
  const create = server.members.createTask
  let letAnswer = () => {}
  const isAnswered = new Promise<void>((resolve) => {
    letAnswer = resolve
  })
  server.members.createTask = async (task) => {
    // The task is made at once but its answer is held back, so a list can contain it while the
    // page still regards the creation as pending.
    const made = await create(task)
    await isAnswered
    return made
  }
  const making = page.members.createTask({ title: 'Once' })
  await vi.waitFor(() => expect(titles()).toEqual(['Once']))
  // The list has to show the server's id already, with no second entry for the pending creation.
  expect((await page.members.getTasks()).map(({ id }) => id)).toEqual([...server.tasks.keys()])
  letAnswer()
  await making
  expect((await page.members.getTasks()).map(({ id }) => id)).toEqual([...server.tasks.keys()])
})

it('keeps newer edits when the response to an earlier change arrives', async () => {
  const page = openPage()
  const { id } = await page.members.createTask({ title: 'Report' })
  const first = page.members.updateTask(id, { priority: 3 }, 'one value')
  const second = page.members.updateTask(id, { description: 'words' }, 'one value')
  // The server's answer to the first change may not contain the description yet; the pending
  // second change has to be laid over it.
  expect((await first).task).toMatchObject({ priority: 3, description: 'words' })
  await second
})

it('does not overwrite a later change with an older pending one', async () => {
  const page = openPage()
  const { id } = await page.members.createTask({ title: 'first' })
  server.state.isDown = true
  await page.members.updateTask(id, { title: 'second', priority: 3 }, 'one value')
  server.state.isDown = false
  // The older change is still queued when this one is made. Its title must not win, but its
  // priority must not be lost either: the result is "third" with priority 3.
  await page.members.updateTask(id, { title: 'third' }, 'one value')
  await page.flush()
  expect(server.tasks.get(id)).toMatchObject({ title: 'third', priority: 3 })
})

it('queues a failed change before those made while it was being sent', async () => {
  const page = openPage()
  const { id } = await page.members.createTask({ title: 'first' })
  const { updateTask } = server.members
  let breakLine = () => {}
  server.members.updateTask = () =>
    new Promise((_, reject) => {
      // Lets the test fail the first request at a chosen moment, after the second change has been
      // made.
      breakLine = () => reject(new TypeError('Failed to fetch'))
    })
  // Not awaited, since it can't finish before `breakLine` is called.
  const underWay = page.members.updateTask(id, { title: 'second', priority: 3 }, 'one value')
  await page.members.updateTask(id, { title: 'third' }, 'one value')
  server.members.updateTask = updateTask
  breakLine()
  await underWay
  server.state.isDown = true
  // The server is down, so this list shows the order of the queue: the failed change first, the
  // later title over it.
  expect(await page.members.getTasks()).toMatchObject([{ title: 'third', priority: 3 }])
  server.state.isDown = false
  await page.flush()
  expect(server.tasks.get(id)).toMatchObject({ title: 'third', priority: 3 })
})

it('keeps the first merge base of a pending change across windows, and does not merge texts of different fields', async () => {
  const page = openPage()
  const { id } = await page.members.createTask({ title: 'Trip' })
  const other = await page.members.createTask({ title: 'Other' })
  server.state.isDown = true
  await page.members.updateTask(id, { title: 'Long trip', writer: 'row' }, { title: 'Trip' })
  await openPage().members.updateTask(id, { title: 'Long trip north', writer: 'row' }, { title: 'Long trip' })
  await page.members.updateTask(id, { description: 'By train', writer: 'panel' }, { description: '' })
  await page.members.updateTask(other.id, { priority: 3 }, { priority: 2 })
  await page.members.updateTask(other.id, { priority: 2 }, { priority: 3 })
  await page.members.toggleTask(id, true)
  // This attempt fails and marks the changes as tried; the spy is set up afterwards, so it records
  // just the successful sending.
  await page.flush()
  const update = vi.spyOn(server.members, 'updateTask')
  server.state.isDown = false
  await openPage().flush()
  // The two title edits become one change from "Trip" to "Long trip north", although the second
  // was made in another page with the base "Long trip". The description has another writer and
  // stays separate, with its own base.
  expect(update.mock.calls.map(([, change, base]) => [change, base])).toMatchObject([
    [{ title: 'Long trip north', writer: 'row' }, { title: 'Trip' }],
    [{ description: 'By train', writer: 'panel' }, { description: '' }],
    // The first one may have arrived.
    [{ priority: 2 }, { priority: 3 }],
    [{ isCompleted: 1 }, 'one value'],
  ])
})

it('resends text after a lost response with the same write stamp, and later text with a later one', async () => {
  const page = openPage()
  const { id } = await page.members.createTask({ title: 'Trip' })
  const update = vi.spyOn(server.members, 'updateTask')
  const open = createTaskOffline(members, { getServerUrl: () => '', getWorkspaceId: () => workspace })
  server.state.losesAnswers = 1
  await open.members.updateTask(id, { title: 'Long trip' }, 'one value')
  // The first title has reached the server but its response was lost, so this flush sends it a
  // second time.
  await open.flush()
  await open.members.updateTask(id, { title: 'Long trip north' }, 'one value')
  const steps = update.mock.calls.map(([, { titleStep = '' }]) => titleStep)
  // The number after the space in `titleStep` is compared. A repeat has to carry the same number
  // and a later edit a greater one, so the two can be told apart.
  const [first, again, later] = steps.map((step) => Number(step.split(' ')[1]))
  expect(steps).toHaveLength(3)
  expect(again).toBe(first)
  expect(later).toBeGreaterThan(first ?? 0)
})

it('keeps text written in a deleted task under its title, to create a new task from it', async () => {
  const page = openPage()
  const [{ id }, ticked] = [
    await page.members.createTask({ title: 'Trip' }),
    await page.members.createTask({ title: 'Ticked' }),
  ]
  server.state.isDown = true
  await page.members.updateTask(id, { description: 'All of it' }, 'one value')
  await page.members.toggleTask(ticked.id, true)
  server.state.isDown = false
  // Both tasks vanish from the server, so the queued updates are answered with 404.
  server.tasks.clear()
  await page.flush()
  const [left, ...others] = page.listRefused()
  // Only the description is kept for its writer. The tick contains no text, so it is dropped with
  // its task.
  expect([left, others]).toMatchObject([{ title: 'Trip', text: 'All of it', isOrphan: true }, []])
  expect(await page.members.getTasks()).toEqual([])
  await page.retry(left!.id)
  // Retrying creates a task from the kept text and the old title, and `copyOf` names the deleted
  // one.
  expect([...server.tasks.values()]).toMatchObject([{ title: 'Trip', description: 'All of it', copyOf: id }])
  expect([page.pending(), (await page.members.getTasks()).length]).toEqual([0, 1])
})

it('keeps a task that was edited after its deletion, and reports the reason', async () => {
  const page = openPage()
  const [written, other] = [
    await page.members.createTask({ title: 'Written' }),
    await page.members.createTask({ title: 'Other' }),
  ]
  const { deleteTask } = server.members
  const ages: number[] = []
  // The default of -1 stands for a call without an age, and would fail the check of the smallest
  // age below.
  server.members.deleteTask = async (id, age = -1) => {
    ages.push(age)
    if (id === written.id) throw Object.assign(new Error('Somebody wrote'), { status: 409, code: 'TASK_WRITTEN' })
    return deleteTask(id)
  }
  expect(await page.deleteLater([written.id, other.id], 50).result).toEqual(['Somebody wrote'])
  // The deletions are sent about 50 ms after they were requested, and the age has to say so; 5 ms
  // are allowed for timer inaccuracy.
  expect(Math.min(...ages)).toBeGreaterThanOrEqual(45)
  expect((await page.members.getTasks()).map(({ title }) => title)).toEqual(['Written'])
  // The same for a queued deletion.
  vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
  // With no network the deletion is queued instead of sent. When the flush meets the same 409, the
  // task has to come back, with nothing left pending or listed as refused.
  await page.members.deleteTask(written.id)
  vi.restoreAllMocks()
  await page.flush()
  expect([page.pending(), page.listRefused(), (await page.members.getTasks()).length]).toEqual([0, [], 1])
})

it('sends later changes of a task whose deletion was undone after an earlier change had arrived', async () => {
  const page = openPage()
  const { id } = await page.members.createTask({ title: 'Water' })
  const ticking = page.members.toggleTask(id, true)
  // The delay is far longer than the test, so the deletion is not sent before `undo`. The tick is
  // answered while the task counts as deleted.
  const { undo } = page.deleteLater([id], 10_000)
  await ticking
  undo()
  await page.members.toggleTask(id, false)
  // If the undone deletion still held the task back, the second toggle would stay pending and the
  // server would keep `isCompleted` at 1.
  expect([server.tasks.get(id)?.isCompleted, page.pending()]).toEqual([0, 0])
})

it('forgets the deletion of a new task that the server has refused', async () => {
  const page = openPage()
  const { task, serverTask } = page.newTasks.addTask({ title: 'Too much' }, [])
  // Set in time although `addTask` has already run: the server looks at `refuses` only after a
  // microtask.
  server.state.refuses = () => true
  const { result } = page.deleteLater([task?.id ?? ''], 20)
  await expect(serverTask).rejects.toThrow('Refused')
  // The deletion was requested with the local id, for which the server never made a task. It has
  // to end without leaving an entry in the queue.
  await result
  expect(page.pending()).toBe(0)
})

it('moves unsent tasks to the personal space once their workspace is closed to the author', async () => {
  const page = openPage()
  workspace = 'team'
  const { id: theirs } = await page.members.createTask({ title: 'Theirs', description: 'Before' })
  const { id: ticked } = await page.members.createTask({ title: 'Ticked' })
  server.state.isDown = true
  const parent = await page.members.createTask({ title: 'Mine', projectId: 'of the team' })
  await page.members.createTask({ title: 'Below', parentId: parent.id })
  await page.members.updateTask(theirs, { description: 'Before and after' }, { description: 'Before' })
  await page.members.toggleTask(ticked, true)
  // A draft that was never submitted moves as well, as a task of its own.
  taskDraft('team').set('Half typed')
  server.state.isDown = false
  server.state.closed = 'team'
  vi.spyOn(api, 'getWorkspaces').mockResolvedValue([])
  // Removes what was made while the space was open, so the list below shows only what is created
  // by the move.
  server.tasks.clear()
  workspace = 'personal'
  await leaveClosedSpaces()
  await page.flush()
  const made = [...server.tasks.values()]
  // The new task and its subtask stay linked through the new parent's id. The edit of an existing
  // task becomes a copy with the full description. The ticked task is missing, as a tick has no
  // text to save.
  expect(made).toMatchObject([
    { title: 'Mine', workspaceId: 'personal' },
    { title: 'Below', workspaceId: 'personal', parentId: made[0]?.id },
    { title: 'Theirs', description: 'Before and after', copyOf: theirs, workspaceId: 'personal' },
    { title: 'Half typed', workspaceId: 'personal' },
  ])
  // The project belongs to the team's space, so its id must not follow the task out of it.
  expect(made[0]).not.toHaveProperty('projectId')
  expect([page.pending(), page.listRefused(), taskDraft('team').get()]).toEqual([0, [], ''])
})

it('moves a description to the personal space at once when its author may only read the workspace by now', async () => {
  workspace = 'team'
  const closed = Object.assign(new Error('Closed'), { status: 403, code: 'FORBIDDEN' })
  vi.spyOn(api, 'getWorkspaces').mockResolvedValue([{ id: 'team', role: 'viewer' } as Workspace])
  server.members.updateTask = () => Promise.reject(closed)
  const page = openPage()
  const { id } = await page.members.createTask({ title: 'Trip' })
  const change = page.members.updateTask(id, { description: 'By train' }, { description: '' })
  // The caller still gets the server's error, even though the text is saved elsewhere right after.
  await expect(change).rejects.toBe(closed)
  // The copy is made without a flush by the test: one task is the original, the other is in the
  // personal space.
  await vi.waitFor(() => expect(server.tasks.size).toBe(2))
  const [, copy, ...more] = server.tasks.values()
  expect(copy).toMatchObject({ title: 'Trip', description: 'By train', workspaceId: 'personal' })
  expect([more, page.pending()]).toEqual([[], 0])
})

it('blocks only dependent changes after a rejected one, which can be discarded', async () => {
  const page = openPage()
  const { id } = await page.members.createTask({ title: 'ok' })
  server.state.isDown = true
  await page.members.updateTask(id, { title: 'bad' }, 'one value')
  await page.members.createTask({ title: 'other' })
  server.state.isDown = false
  // Refuses by title, so the unrelated creation queued after the bad change can show that it isn't
  // held up.
  server.state.refuses = ({ title }) => title === 'bad'
  await page.flush()
  expect(titles()).toEqual(['ok', 'other'])
  const [refused] = page.listRefused()
  expect(refused).toMatchObject({ message: 'Refused', title: 'bad' })
  page.discard(refused!.id)
  // Discarding the refused change brings back the title "ok" in the page's list.
  expect([page.pending(), (await page.members.getTasks()).map(({ title }) => title).sort()]).toEqual([
    0,
    ['ok', 'other'],
  ])
})

it('sends pending changes to their own space while another one is open', async () => {
  const page = openPage()
  workspace = 'team'
  server.state.isDown = true
  await page.members.createTask({ title: 'For the team' })
  // The space is switched before sending; the task must keep the one it was queued in.
  workspace = 'personal'
  server.state.isDown = false
  await page.flush()
  expect([...server.tasks.values()]).toEqual([expect.objectContaining({ workspaceId: 'team' })])
})

it('removes copies of completed tasks if a pending change needs the storage', async () => {
  const page = openPage()
  const { id } = await page.members.createTask({ title: 'open' })
  for (let count = 0; count < 20; count += 1) {
    // Twenty completed tasks with titles of 200 characters put at least 4000 characters into the
    // stored list, far more than the pending change needs.
    server.tasks.set(`done-${count}`, { id: `done-${count}`, title: 'x'.repeat(200), isCompleted: 1 } as never)
  }
  await page.members.getTasks()
  const used = (except = '') =>
    Object.keys(localStorage).reduce(
      (sum, key) => sum + (key === except ? 0 : (localStorage.getItem(key)?.length ?? 0)),
      0,
    )
  // Sets the limit to exactly what is stored now, so any additional change fits only after
  // something has been removed.
  const room = used()
  const store = Storage.prototype.setItem
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(function (this: Storage, key, value) {
    // The entry being replaced is left out of the sum, as its old value gives way to the new one.
    if (used(key) + value.length > room) throw new DOMException('full', 'QuotaExceededError')
    store.call(this, key, value)
  })
  server.state.isDown = true
  await page.members.updateTask(id, { title: 'changed' }, 'one value')
  vi.restoreAllMocks()
  server.state.isDown = false
  await page.flush()
  expect(server.tasks.get(id)?.title).toBe('changed')
})

it('keeps all pending changes when the session has ended', async () => {
  const page = openPage()
  const { id } = await page.members.createTask({ title: 'kept' })
  server.state.isDown = true
  await page.members.updateTask(id, { title: 'newer' }, 'one value')
  server.state.isDown = false
  const { updateTask } = server.members
  server.members.updateTask = () => Promise.reject(Object.assign(new Error('over'), { status: 401 }))
  await page.flush()
  // Status 401 concerns the session and not the change, so the change stays pending instead of
  // being listed as refused.
  expect([page.pending(), page.listRefused()]).toEqual([1, []])
  server.members.updateTask = updateTask
})

describe('on one device', () => {
  it('sends a queue stored together with the tasks once', async () => {
    const op = { id: 'task-op:1', kind: 'task.create', entityId: 'local-task:1', queuedAt: 1, retryCount: 0 }
    const left = { version: 2, tasks: [], queue: [{ ...op, data: { title: 'Written yesterday' } }] }
    // The record has the queue and the tasks in one entry, and belongs to another space than the
    // open one. Its change still counts as pending in this page.
    localStorage.setItem('sorna-task-offline:v2:same-origin:anonymous:team', JSON.stringify(left))
    const page = openPage()
    expect(page.pending()).toBe(1)
    await page.flush()
    await page.flush()
    expect([titles(), page.pending()]).toEqual([['Written yesterday'], 0])
  })

  it('stores changes per window, and sends orphaned changes of closed windows', async () => {
    const page = openPage()
    server.state.isDown = true
    const { id } = await page.members.createTask({ title: 'first' })
    // The record of a closed window.
    const [key = ''] = Object.keys(localStorage).filter((one) => one.startsWith('sorna-kept:v1:tasks'))
    // Replaces the part after the last colon, so the record appears to belong to a window that no
    // longer exists.
    localStorage.setItem(key.replace(/[^:]*$/, 'closed'), localStorage.getItem(key) ?? '')
    localStorage.removeItem(key)
    await page.members.updateTask(id, { title: 'second' }, 'one value')
    await page.members.createTask({ title: 'third' })
    // An attempt may still be under way.
    await page.flush()
    server.state.isDown = false
    await page.flush()
    // The update made here applies to a creation from the closed window's record, and both have to
    // arrive as one task titled "second".
    expect([titles(), page.pending()]).toEqual([['second', 'third'], 0])
    const left = Object.keys(localStorage).filter((one) => one.startsWith('sorna-kept:') && one.endsWith('closed'))
    // Once its changes are sent, the closed window's record has to be cleaned up, too.
    expect(left).toEqual([])
  })
})

describe('while another window sends pending changes', () => {
  /** The other window has read the changes before this one amended them. */
  async function sendElsewhere(go: () => Promise<unknown>): Promise<void> {
    // The record is read before `go` runs, so what is sent below lacks the amendment made by this
    // page.
    const [[key = '', text = ''] = []] = Object.entries(localStorage).filter(([one]) =>
      one.startsWith('sorna-kept:v1:tasks'),
    )
    const { words, keptAt } = JSON.parse(text)
    const [op] = words.ops
    await go()
    server.state.isDown = false
    const idMap: Record<string, string> = {}
    if (op.kind === 'task.update') await server.members.updateTask(op.entityId, op.data, 'one value')
    else idMap[op.entityId] = (await server.members.createTask({ ...op.data, clientKey: op.id })).id
    // Reports the op as done, with the server's id for a created task. This page has to notice
    // that its own version of that op contains more than was sent.
    const record = { words: { ops: [], done: [op.id], idMap }, keptAt }
    localStorage.setItem(key.replace(/[^:]*$/, 'other'), JSON.stringify(record))
  }

  it('sends all text of a task that is edited further', async () => {
    const page = openPage()
    const { id } = await page.members.createTask({ title: 'Trip' })
    server.state.isDown = true
    await page.members.updateTask(id, { title: 'Long trip' }, 'one value')
    await sendElsewhere(() => page.members.updateTask(id, { description: 'By train' }, 'one value'))
    // An attempt may still be under way.
    await page.flush()
    await page.flush()
    // The other window sent the title alone, so the description must not be dropped when its op is
    // reported as done.
    expect([...server.tasks.values()]).toMatchObject([{ title: 'Long trip', description: 'By train' }])
    expect(page.pending()).toBe(0)
  })

  it('sends all text of a new task that is edited further', async () => {
    await discoverOtherPages()
    const other = new BroadcastChannel('sorna-offline-pages')
    // Announces a second page over the channel, so that this page takes other windows into account
    // before the creation is queued.
    other.postMessage({ kind: 'opened', page: 'other' })
    await vi.waitFor(() => expect(areOtherPagesOpen()).toBe(true))
    const page = openPage()
    const network = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
    const { id } = await page.members.createTask({ title: 'Trip' })
    await sendElsewhere(() => page.members.updateTask(id, { title: 'Long trip' }, 'one value'))
    network.mockRestore()
    // An attempt may still be under way.
    await page.flush()
    await page.flush()
    // The other window created "Trip"; the newer title has to reach that same task rather than
    // make a second one.
    expect(titles()).toEqual(['Long trip'])
    expect(page.pending()).toBe(0)
    // Takes the announced page back, so that later tests don't run as if another window were open.
    other.postMessage({ kind: 'closed', page: 'other' })
    await vi.waitFor(() => expect(areOtherPagesOpen()).toBe(false))
    other.close()
  })
})

it('shows a task once in a list loaded during its creation', async () => {
  const page = openPage()
  // Both requests are under way together, so the list may arrive with or without the new task;
  // either way one entry is expected.
  const [, tasks] = await Promise.all([page.members.createTask({ title: 'New' }), page.members.getTasks()])
  const later = await page.members.getTasks()
  expect([tasks.length, later.map(({ id }) => id)]).toEqual([1, ['server-1']])
})

it('shows a task once if the list arrives before the creation response and the server goes offline', async () => {
  const { createTask } = server.members
  let receiveContent = () => {}
  const arrived = new Promise<void>((resolve) => {
    receiveContent = resolve
  })
  server.members.createTask = async (fields) => {
    const task = await createTask(fields)
    await arrived
    return task
  }
  const page = openPage()
  const made = page.members.createTask({ title: 'New' })
  // This list already contains the server's task, while the page still holds its own entry for the
  // unanswered creation.
  await page.members.getTasks()
  receiveContent()
  await made
  server.state.isDown = true
  // Now the list comes from the device, so a duplicate stored earlier would show up here.
  expect((await page.members.getTasks()).map(({ id }) => id)).toEqual(['server-1'])
})
