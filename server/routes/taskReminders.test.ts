/*
 * Checks that reminders belong to the user who set them, from creating them over HTTP to moving
 * them when accounts or workspaces are deleted. The first two tests share one server and its two
 * users. The last two work on databases in memory, where they can stop at an old schema or insert
 * exact rows.
 */
import SqliteDatabase from 'better-sqlite3'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { ReminderOverview, Task, TaskReminder, TaskUpdateResult } from '@/api/routes/tasks'
import { migrate } from '../data/db'
import { migrations } from '../data/migrations'
import { deleteAccount, deleteWorkspace } from '../data/ownedTables'
import { startTestServer, type TestClient, type TestServer } from '../tests/testServer'

let server: TestServer
let ann: TestClient
let ben: TestClient
beforeAll(async () => {
  server = await startTestServer()
  ann = await server.register('ann')
  ben = await server.register('ben')
})
afterAll(() => server.close())

/**
 * Fails at once on any status but 200 and shows the answer's body as the message. Requests that
 * should fail call `visitor.ask` directly.
 */
async function ask<T>(visitor: TestClient, method: string, path: string, body?: object): Promise<T> {
  const answer = await visitor.ask<T>(path, { method, body })
  expect(answer.status, JSON.stringify(answer.body)).toBe(200)
  return answer.body
}

it('reminds only the user who set a reminder, for all tasks of a series, while they can see the task', async () => {
  const { id: workspaceId } = await ask<{ id: string }>(ann, 'POST', '/workspaces', { name: 'Garden' })
  const { code } = await ask<{ code: string }>(ann, 'POST', `/workspaces/${workspaceId}/invites`, { role: 'editor' })
  await ask(ben, 'POST', '/workspaces/join', { code })
  const due = { dueDate: '2026-01-05', repeatRule: 'daily', workspaceId }
  const task = await ask<Task>(ann, 'POST', '/tasks', { title: 'Water the roses', ...due })
  const at = `/task-reminders/${task.id}`
  const reminder = await ask<TaskReminder>(ben, 'POST', at, { offsetMinutes: 5 })
  // Returns the number of reminders in the overview, followed by the reminder count of each open
  // task. Completed tasks are skipped, so [1, 1] still means one reminder on one task after the
  // series has moved on.
  const told = async (visitor: TestClient) => {
    const path = `/task-reminders/overview?workspaceId=${workspaceId}`
    const groups = await ask<ReminderOverview>(visitor, 'GET', path)
    const tasks = await ask<Task[]>(visitor, 'GET', `/tasks?workspaceId=${workspaceId}`)
    const counts = tasks.flatMap(({ isCompleted, activeReminderCount }) => (isCompleted ? [] : activeReminderCount))
    return [Object.values(groups).flat().length, ...counts]
  }
  expect([await told(ann), await told(ben)]).toEqual([
    [0, 0],
    [1, 1],
  ])
  // Ann created the task, but the reminder is Ben's, so to her it doesn't exist.
  expect((await ann.ask(`/task-reminders/${reminder.id}`, { method: 'DELETE' })).status).toBe(404)
  await ask(ann, 'POST', at, { offsetMinutes: 5 })
  await ask(ann, 'POST', at, { offsetMinutes: 60 })
  // Completing the task creates the next one of the series. It must carry over the reminders of
  // both users, although Ann alone completes it: she sees her two, and Ben still sees his one.
  const toggled = await ask<TaskUpdateResult>(ann, 'PATCH', `/tasks/${task.id}/toggle`, { isCompleted: true })
  expect(toggled.generatedTask?.activeReminderCount).toBe(2)
  expect(await told(ben)).toEqual([1, 1])

  const since = Date.now() - 60_000
  const later = await ask<TaskReminder[]>(ben, 'GET', `/task-reminders/${toggled.generatedTask?.id}`)
  // The snooze ends 59 seconds ago, inside the requested minute, so the reminder is due without
  // waiting.
  await ask(ben, 'PUT', `/task-reminders/${later[0]?.id}`, { snoozedUntil: new Date(since + 1000).toISOString() })
  const heard = async (visitor: TestClient) =>
    (await ask<{ reminders: object[] }>(visitor, 'GET', `/task-reminders/recent?since=${since}`)).reminders
  expect([(await heard(ann)).length, (await heard(ben)).length]).toEqual([0, 1])
  const { id: benId } = await ask<{ id: string }>(ben, 'GET', '/me')
  // Ben's reminder was reported a moment ago for the same period, so the empty list comes from his
  // removal alone.
  await ask(ann, 'DELETE', `/workspaces/${workspaceId}/members/${benId}`)
  expect(await heard(ben)).toEqual([])
})

it("notifies the user's other devices about changed reminders", async () => {
  const task = await ask<Task>(ann, 'POST', '/tasks', { title: 'Call the plumber', dueDate: '2096-01-05' })
  const listener = await ann.listen()
  // Each change is followed by its own wait, so an event missing after one change can't be hidden
  // by the event of another.
  const isTold = async () => expect(await listener.next('reminders:changed')).toMatchObject({ taskIds: [task.id] })
  const { id } = await ask<TaskReminder>(ann, 'POST', `/task-reminders/${task.id}`, { offsetMinutes: 5 })
  await isTold()
  await ask(ann, 'PUT', `/task-reminders/${id}`, { enabled: false })
  await isTold()
  await ask(ann, 'DELETE', `/task-reminders/${id}`)
  await isTold()
  listener.close()
})

it('assigns older reminders that applied to everybody to the creator of the task', () => {
  const db = new SqliteDatabase(':memory:')
  // Stops just before the migration that gives reminders a user. The name must match: otherwise
  // findIndex returns -1, and the slice would leave out only the last migration.
  const end = migrations.findIndex(({ name }) => name === 'own reminders')
  migrate(db, migrations.slice(0, end))
  // The reminder names no user yet. It is disabled and snoozed, so the test also notices if the
  // migration resets these values.
  db.exec(`
    INSERT INTO users (id, username, passwordHash, createdAt) VALUES ('ann', 'ann', '', '');
    INSERT INTO tasks (id, userId, title, createdAt, updatedAt) VALUES ('t1', 'ann', 'Mow', '', '');
    INSERT INTO task_reminders (id, taskId, offsetMinutes, enabled, snoozedUntil) VALUES ('r1', 't1', 5, 0, 'later')`)
  migrate(db, migrations)
  const kept = { id: 'r1', taskId: 't1', userId: 'ann', offsetMinutes: 5, enabled: 0, snoozedUntil: 'later' }
  expect(db.prepare('SELECT * FROM task_reminders').all()).toEqual([kept])
  db.close()
})

it('reminds the new owner of a transferred task, and nobody who can no longer see it', () => {
  const db = new SqliteDatabase(':memory:')
  migrate(db, migrations)
  // Reminders 1 to 3 belong to three members and one shared task created by cid. Reminder 4 is for
  // a personal task of ben.
  db.exec(`
    INSERT INTO users (id, username, passwordHash, createdAt) VALUES ('ann', 'ann', '', ''), ('ben', 'ben', '', ''), ('cid', 'cid', '', '');
    INSERT INTO workspaces (id, name, createdAt) VALUES ('team', 'Team', '');
    INSERT INTO workspace_members (workspaceId, userId, role, joinedAt)
      VALUES ('team', 'ann', 'owner', ''), ('team', 'ben', 'editor', ''), ('team', 'cid', 'editor', '');
    INSERT INTO tasks (id, userId, workspaceId, title, createdAt, updatedAt)
      VALUES ('ours', 'cid', 'team', 'Mow', '', ''), ('own', 'ben', NULL, 'Rest', '', '');
    INSERT INTO task_reminders (id, taskId, userId, offsetMinutes)
      VALUES ('1', 'ours', 'ann', 5), ('2', 'ours', 'ben', 5), ('3', 'ours', 'cid', 5), ('4', 'own', 'ben', 5)`)
  const left = () => db.prepare("SELECT taskId || ' ' || userId FROM task_reminders ORDER BY id").pluck().all()
  // Ben's personal task passes to cid together with its reminder. His reminder for the shared task
  // is dropped, as cid already has an own one there.
  deleteAccount(db, 'ben', 'cid')
  expect(left()).toEqual(['ours ann', 'ours cid', 'own cid'])
  // Without the workspace, cid loses the reminder for the shared task despite having created it,
  // and ann, the workspace's owner, keeps hers.
  deleteWorkspace(db, 'team')
  expect(left()).toEqual(['ours ann', 'own cid'])
  db.close()
})
