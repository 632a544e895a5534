/*
 * Holds the cases for tasks, their projects, templates, reminders and calendar, and for habits. A
 * case that depends on a task, a template or a feed creates it first, so its rows are already in
 * the count that the test starts from. Most cases offer a second body that differs in a single
 * value and must add a second row. Fixed dates keep the bodies the same on every run.
 */
import type { CalendarFeed } from '@/api/routes/habits'
import { formWith, type Posts, picture, post } from './post'

/**
 * Some route names below are built from this prefix. They have to come out exactly as the server's
 * route patterns, or the test that lists the routes fails.
 */
const preferences = '/user-preferences'

export const planningPosts: Posts = {
  'POST /tasks': () => ({ path: '/tasks', body: { title: 'Dig' }, other: { title: 'Sow' }, adds: 'tasks' }),
  'POST /tasks/batch': 'names the tasks, and what they become',
  'POST /tasks/:id/ai-breakdown': 'a question to a model',
  'POST /task-projects': () => ({
    path: '/task-projects',
    body: { name: 'Beds' },
    other: { name: 'Trees' },
    adds: 'task_projects',
  }),
  'POST /task-dependencies': async ({ ann }) => {
    // The awaits in the array run in order, so the two tasks are there before the dependency that
    // joins them. There is no second body, so one row is all that is expected.
    const [first, second] = [await post(ann, '/tasks', { title: 'Dig' }), await post(ann, '/tasks', { title: 'Sow' })]
    const body = { predecessorTaskId: first.id, successorTaskId: second.id }
    return { path: '/task-dependencies', body, adds: 'task_dependencies' }
  },
  'POST /task-templates': () => {
    const items = [{ title: 'Dig' }]
    const [body, other] = [
      { name: 'Spring', items },
      { name: 'Autumn', items },
    ]
    return { path: '/task-templates', body, other, adds: 'task_templates' }
  },
  'POST /task-templates/:id/apply': async ({ ann }) => {
    // The template has a single item because applying it must add exactly one task. The two base
    // dates then make two tasks from the same template.
    const { id } = await post(ann, '/task-templates', { name: 'Spring', items: [{ title: 'Dig' }] })
    const [body, other] = [{ baseDate: '2026-12-23' }, { baseDate: '2026-12-24' }]
    return { path: `/task-templates/${id}/apply`, body, other, adds: 'tasks' }
  },
  'POST /task-reminders/:taskId': async ({ ann }) => {
    // The task gets a due time before a reminder is set. Offsets of 10 and 20 minutes are two
    // different requests, so both reminders must remain.
    const { id } = await post(ann, '/tasks', { title: 'Dig', dueAt: '2026-12-23T09:00' })
    const [body, other] = [{ offsetMinutes: 10 }, { offsetMinutes: 20 }]
    return { path: `/task-reminders/${id}`, body, other, adds: 'task_reminders' }
  },
  'POST /task-attachments': () => ({
    path: '/task-attachments',
    body: formWith(picture()),
    adds: 'attachments',
  }),
  'POST /task-calendar/feed': 'one for each account',
  'POST /task-calendar/feed/rotate-token': async ({ ann }) => {
    // Makes sure that there is a feed whose token can be changed. No table is named here: if a
    // repetition made another token, the differing answers would show it.
    await post(ann, '/task-calendar/feed')
    return { path: '/task-calendar/feed/rotate-token', body: {} }
  },
  'POST /task-calendar/export-targets': async ({ ann }) => {
    // The feed lies one level down in the answer, and its id goes into the body below.
    const { feed } = await post<{ feed: CalendarFeed }>(ann, '/task-calendar/feed')
    // Both hosts are under `.test`, a name reserved for tests. Only the name of the target differs
    // between the two bodies, so the same feed and bucket must be accepted twice.
    const [endpoint, publicBaseUrl] = ['https://files.test', 'https://calendar.test']
    const keys = { accessKeyId: 'ann', secretAccessKey: 'tulip' }
    const body = { feedId: feed.id, name: 'Mine', endpoint, publicBaseUrl, bucket: 'calendar', ...keys }
    return {
      path: '/task-calendar/export-targets',
      body,
      other: { ...body, name: 'Ours' },
      adds: 'task_calendar_copies',
    }
  },
  'POST /task-calendar/export-targets/:id/test': 'a question',
  'POST /task-calendar/export-targets/:id/export-now': 'writes one file anew',
  [`POST ${preferences}/task-inbox/capture`]: () => {
    return {
      path: `${preferences}/task-inbox/capture`,
      body: { title: 'Dig' },
      other: { title: 'Sow' },
      adds: 'tasks',
    }
  },
  [`POST ${preferences}/task-metadata/labels`]: () => {
    const path = `${preferences}/task-metadata/labels`
    return { path, body: { name: 'red' }, other: { name: 'blue' }, adds: 'task_labels' }
  },
  [`POST ${preferences}/task-metadata/views`]: () => {
    // Both views have empty filters, so the name alone tells them apart.
    const [body, other] = [
      { name: 'Mine', filters: {} },
      { name: 'Ours', filters: {} },
    ]
    return { path: `${preferences}/task-metadata/views`, body, other, adds: 'task_views' }
  },
  [`POST ${preferences}/task-time-blocks`]: async ({ ann }) => {
    const { id: taskId } = await post(ann, '/tasks', { title: 'Dig' })
    // Only the start varies: from 09 to 12 is three hours, from 10 to 12 two. The blocks overlap
    // on the same task, and both must be stored.
    const from = (hour: string) => ({ taskId, startAt: `2026-12-23T${hour}:00:00Z`, endAt: '2026-12-23T12:00:00Z' })
    return {
      path: `${preferences}/task-time-blocks`,
      body: from('09'),
      other: from('10'),
      adds: 'task_time_blocks',
    }
  },
  'POST /habits': () => ({ path: '/habits', body: { title: 'Read' }, other: { title: 'Run' }, adds: 'habits' }),
  'POST /habits/:id/checkins': 'one for each day',
}
