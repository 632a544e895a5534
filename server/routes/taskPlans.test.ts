/*
 * Tests day plans, time blocks, completion events, repeating tasks and the calendar over HTTP. The
 * tests share one server and the users ann and bob, so tasks added by one test are still there in
 * the next. Requests made through `ask` carry the time zone Asia/Shanghai and throw on any status
 * but 200, so even a call without an expectation checks that it succeeded.
 */
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import ICAL from 'ical.js'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import type { TaskActivityEvent } from '@/api/apiExtensions'
import type { CalendarExportTarget, CalendarFeed } from '@/api/routes/habits'
import type { DayPlan, TimeBlock } from '@/api/routes/taskPlans'
import type { Task, TaskUpdateResult } from '@/api/routes/tasks'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'

let server: TestServer
let ann: TestClient
let bob: TestClient

beforeAll(async () => {
  server = await startTestServer()
  ann = await server.register('ann')
  bob = await server.register('bob')
})
afterAll(() => server.close())

/**
 * Eight hours ahead of UTC, so a local day begins at 16:00 UTC on the day before. The dates in
 * these tests depend on it.
 */
const headers = { 'X-Time-Zone': 'Asia/Shanghai' }

async function ask<T = Task>(method: string, path: string, body?: unknown, visitor = ann): Promise<T> {
  const answer = await visitor.ask<T>(path, { method, body, headers })
  // The error carries the status, so that tests of refusals can match it with
  // `rejects.toMatchObject`.
  if (answer.status !== 200) throw Object.assign(new Error(JSON.stringify(answer.body)), { status: answer.status })
  return answer.body
}

const add = (task: object) => ask('POST', '/tasks', task)

describe('plans', () => {
  it('keep existing tasks, with up to three in focus', async () => {
    const tasks = await Promise.all(['a', 'b', 'c', 'd', 'e'].map((title) => add({ title })))
    const ids = tasks.map(({ id }) => id)
    // Seven ids are sent: five tasks, a repeated one and one that doesn't exist. The plan should
    // keep the five in their order, and only the first three of the five focus ids.
    const plan = { date: '2026-12-23', taskIds: [...ids, ids[0], 'gone'], focusTaskIds: ids }
    const saved = await ask<DayPlan>('PUT', '/user-preferences/task-day-plans', plan)
    expect(saved).toMatchObject({ workspaceId: 'personal', taskIds: ids, focusTaskIds: ids.slice(0, 3) })
    await ask('DELETE', `/tasks/${ids[0]}`)
    const read = (visitor: TestClient) =>
      ask<DayPlan>('GET', '/user-preferences/task-day-plans?date=2026-12-23', undefined, visitor)
    // Deleting the first task leaves four planned and two in focus; the fourth task doesn't move
    // up into the focus.
    expect(await read(ann)).toMatchObject({ taskIds: ids.slice(1), focusTaskIds: ids.slice(1, 3) })
    // A day without a plan is answered as an empty one, and ann's plan stays hidden from bob.
    expect(await read(bob)).toMatchObject({ taskIds: [], updatedAt: null })
  })

  it('list a time block on the day on which it starts, only for its owner', async () => {
    const task = await add({ title: 'Night shift' })
    // From 23:30 to 01:00 in Shanghai, so the block crosses local midnight.
    const hours = { taskId: task.id, startAt: '2026-12-23T15:30:00.000Z', endAt: '2026-12-23T17:00:00.000Z' }
    const block = await ask<TimeBlock>('POST', '/user-preferences/task-time-blocks', hours)
    expect(block).toMatchObject({ ...hours, taskTitle: 'Night shift', isCompleted: 0 })
    const listed = async (from: string, to: string, visitor = ann) =>
      (
        await ask<{ blocks: TimeBlock[] }>(
          'GET',
          `/user-preferences/task-time-blocks?from=${from}&to=${to}`,
          undefined,
          visitor,
        )
      ).blocks
    // 16:00 UTC is midnight in Shanghai, so the first two ranges are 23 and 24 December there. The
    // block overlaps both and is returned for both. The third range starts at 17:00, exactly when
    // the block ends, and doesn't include it.
    expect(await listed('2026-12-22T16:00:00Z', '2026-12-23T16:00:00Z')).toHaveLength(1)
    expect(await listed('2026-12-23T16:00:00Z', '2026-12-24T16:00:00Z')).toHaveLength(1)
    expect(await listed('2026-12-23T17:00:00Z', '2026-12-24T16:00:00Z')).toHaveLength(0)
    expect(await listed('2026-12-22T16:00:00Z', '2026-12-23T16:00:00Z', bob)).toHaveLength(0)
    const path = `/user-preferences/task-time-blocks/${block.id}`
    // Someone else's block is answered as missing, not as forbidden.
    await expect(ask('DELETE', path, undefined, bob)).rejects.toMatchObject({ status: 404 })
    // A block has to last some time: an end equal to its start is refused.
    await expect(ask('PUT', path, { ...hours, endAt: hours.startAt })).rejects.toMatchObject({ status: 400 })
  })
})

it('counts a completed task once per local day, and an imported one on its completion date', async () => {
  const { id } = await add({ title: 'Twice' })
  // Completes the task, reopens it and completes it again, which should leave a single completion
  // event for the day.
  for (const isCompleted of [1, 0, 1]) await ask<TaskUpdateResult>('PATCH', `/tasks/${id}/toggle`, { isCompleted })
  // 17:30 UTC on 29 February is 01:30 on 1 March in Shanghai, so the query for 1 March below has
  // to find this task. The task returns its time in UTC without a zone, the event with a 'Z'.
  const old = await add({ title: 'Old', isCompleted: 1, completedAt: '2020-02-29T17:30:00.000Z' })
  expect(old.completedAt).toBe('2020-02-29 17:30:00')
  const events = await ask<TaskActivityEvent[]>('GET', '/tasks/stats/activity-events')
  expect(events.filter((event) => event.taskId === id && event.eventType === 'completed')).toHaveLength(1)
  const thatDay = '/tasks/stats/activity-events?from=2020-03-01&to=2020-03-01'
  expect(await ask<TaskActivityEvent[]>('GET', thatDay)).toMatchObject([
    { taskId: old.id, occurredAt: '2020-02-29T17:30:00Z' },
  ])
})

it('continues an imported series, and creates each following task once', async () => {
  const source = await add({ title: 'Rent', isCompleted: 1, repeatRule: 'weekly', dueDate: '2026-12-01' })
  // One week after the source, as its weekly rule demands.
  const next = { title: 'Rent', repeatRule: 'weekly', dueDate: '2026-12-08', repeatGeneratedFromId: source.id }
  expect(await add({ ...next, clientKey: 'k' })).toMatchObject({ repeatGeneratedFromId: source.id })
  // Repeating the request with the same `clientKey` succeeds, as a client may send it twice.
  // Without the key, it is a second follower of the same source and is refused with 409.
  await add({ ...next, clientKey: 'k' })
  await expect(add(next)).rejects.toMatchObject({ status: 409 })
})

describe('the calendar', () => {
  // Fetches through a new visitor instead of ann or bob, so the token in the path has to be
  // enough.
  const get = (token: string, more = {}) => server.visitor().fetch(`/api/calendar/ics/${token}`, { headers: more })
  // Reads the feed with a real iCalendar parser, so malformed output fails as well. `start` has a
  // time only if the event has one.
  const events = async (token: string) => {
    const file = new ICAL.Component(ICAL.parse(await (await get(token)).text()))
    return file.getAllSubcomponents('vevent').map((event) => ({
      title: event.getFirstPropertyValue('summary'),
      start: String(event.getFirstPropertyValue('dtstart')),
      alarms: event.getAllSubcomponents('valarm').map((alarm) => String(alarm.getFirstPropertyValue('trigger'))),
    }))
  }

  it('shows due tasks in the user’s time zone until its link is replaced', async () => {
    // The Markdown link in the title should shrink to its text. `dueAt` has no zone and should
    // appear in the feed as the same local time.
    const meeting = await ask(
      'POST',
      '/tasks',
      { title: '开会 [议程](https://example.org)', dueAt: '2026-12-24T14:30' },
      bob,
    )
    await ask('POST', `/task-reminders/${meeting.id}`, { offsetMinutes: 15 }, bob)
    await ask('POST', '/tasks', { title: '交房租', dueDate: '2026-12-31' }, bob)
    // Has no due date, so it must not appear among the events below.
    await ask('POST', '/tasks', { title: 'Some day' }, bob)
    const { feed } = await ask<{ feed: CalendarFeed }>('POST', '/task-calendar/feed', undefined, bob)
    // Sorted by start, so the order within the feed doesn't matter. The reminder of 15 minutes
    // becomes `-PT15M`, before the start. The task due on a whole day has an alarm without any
    // reminder set here: `PT8H30M` after midnight, at 08:30.
    expect((await events(feed.token)).sort((a, b) => a.start.localeCompare(b.start))).toEqual([
      { title: '开会 议程', start: '2026-12-24T14:30:00', alarms: ['-PT15M'] },
      { title: '交房租', start: '2026-12-31', alarms: ['PT8H30M'] },
    ])
    const first = await get(feed.token)
    expect(await first.text()).toContain('X-WR-TIMEZONE:Asia/Shanghai')
    // An unchanged feed is not sent again to a client that returns its `ETag`.
    expect((await get(feed.token, { 'If-None-Match': first.headers.get('etag') ?? '' })).status).toBe(304)
    const rotated = await ask<{ feed: CalendarFeed }>('POST', '/task-calendar/feed/rotate-token', undefined, bob)
    // Replacing the token ends the old link at once; disabling the feed below ends the new one
    // too.
    expect((await get(feed.token)).status).toBe(404)
    expect((await get(rotated.feed.token)).status).toBe(200)
    await ask('PATCH', '/task-calendar/feed', { enabled: false }, bob)
    expect((await get(rotated.feed.token)).status).toBe(404)
  })

  it('is copied to an object storage, and deleted there together with its target', async () => {
    const stored = new Map<string, string>()
    // A minimal object storage that keeps the bodies of PUT requests by path and forgets them on
    // DELETE. It checks neither keys nor signatures.
    const storage: Server = createServer(async (request, response) => {
      const parts: Buffer[] = []
      for await (const part of request) parts.push(part as Buffer)
      // Without the query, requests for the same object share one key in the map.
      const path = (request.url ?? '').split('?')[0] as string
      if (request.method === 'PUT') stored.set(path, Buffer.concat(parts).toString())
      if (request.method === 'DELETE') stored.delete(path)
      response.writeHead(request.method === 'DELETE' ? 204 : 200).end()
    })
    // Port 0 lets the system choose a free port, which is known only once the server listens.
    await new Promise<void>((done) => storage.listen(0, '127.0.0.1', done))
    const endpoint = `http://127.0.0.1:${(storage.address() as AddressInfo).port}`
    const admin = await server.signIn()
    await ask('POST', '/tasks', { title: 'Copied', dueDate: '2026-12-31' }, admin)
    const create = async (visitor: TestClient) => {
      const { feed } = await ask<{ feed: CalendarFeed }>('POST', '/task-calendar/feed', undefined, visitor)
      const fields = {
        bucket: 'b',
        accessKeyId: 'k',
        secretAccessKey: 'sealed',
        publicBaseUrl: 'https://files.example',
      }
      const body = { feedId: feed.id, endpoint, pathPrefix: 'mine', forcePathStyle: true, ...fields }
      return (await ask<{ target: CalendarExportTarget }>('POST', '/task-calendar/export-targets', body, visitor))
        .target
    }
    const target = await create(admin)
    // The secret key must not come back in the answer.
    expect(JSON.stringify(target)).not.toContain('sealed')
    const path = `/task-calendar/export-targets/${target.id}`
    expect(await ask('POST', `${path}/test`, undefined, admin)).toEqual({ ok: true })
    expect(await ask('POST', `${path}/export-now`, undefined, admin)).toEqual({ success: true })
    // The default makes an empty storage fail in the expectation below rather than in this
    // destructuring.
    const [[place, file] = []] = stored
    // With `forcePathStyle`, the bucket `b` is the first part of the path, followed by the prefix,
    // the user and the feed.
    expect([stored.size, place]).toEqual([1, `/b/mine/${target.userId}/${target.feedId}.ics`])
    expect(file).toContain('SUMMARY:Copied')
    expect(await ask('DELETE', path, undefined, admin)).toEqual({ success: true })
    expect(stored.size).toBe(0)

    // Bob can create a target with the same local endpoint, but its test reports `ok: false`, with
    // status 200, as `ask` would throw otherwise.
    const others = await create(bob)
    const refused = await ask<{ ok: boolean }>(
      'POST',
      `/task-calendar/export-targets/${others.id}/test`,
      undefined,
      bob,
    )
    expect(refused.ok).toBe(false)
    // A failed export doesn't fail the request; the reason is found in `lastError` of the target.
    await ask('POST', `/task-calendar/export-targets/${others.id}/export-now`, undefined, bob)
    const listed = await ask<{ targets: CalendarExportTarget[] }>(
      'GET',
      '/task-calendar/export-targets',
      undefined,
      bob,
    )
    // The error has to be non-empty and must not start with a brace, so it is readable text rather
    // than JSON.
    expect(listed.targets[0]?.lastError).toMatch(/^[^{]/)
    storage.close()
  })
})
