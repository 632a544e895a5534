/*
 * Describes how two concurrent edits of tasks, labels, views, reminders and calendar settings
 * combine, keyed by route. Where an entry has a setUp, it creates its own records through Ann's
 * client, then returns the shared base, the edits mine and theirs, a read function and the merged
 * fields expected from it. The cases cover different kinds of value: single fields, text merged by
 * words, dates merged apart from their times, and lists merged by their members. Plain strings
 * stand for routes without such a case, and the reorder route gets its case from listOrder.
 */
import type { CalendarExportTarget, CalendarFeed } from '@/api/routes/habits'
import type { TaskLabel, TaskMetadata, TaskSavedView } from '@/api/routes/taskLabels'
import type { Task, TaskProject, TaskReminder, TaskTemplate } from '@/api/routes/tasks'
import type { TestClient } from '../testServer'
import { listOrder, type Saves } from './save'

const metadataPath = '/user-preferences/task-metadata'

/**
 * Returns the new label's id. Callers that need several labels but no particular name can repeat
 * the default, because they tell labels apart by id.
 */
async function addLabel(client: TestClient, body: object = { name: 'some' }): Promise<string> {
  const answer = await client.ask<{ label: TaskLabel }>(`${metadataPath}/labels`, { method: 'POST', body })
  return answer.body.label.id
}

export const taskSaves: Saves = {
  'PUT /tasks/:id': {
    clientFunction: 'TaskDetailPanel',
    async setUp({ ann }) {
      // Serves both as the body that creates the task and as the base of the edits, so the stored
      // task and the base agree from the start.
      const base = {
        title: 'Call Ann',
        description: 'Ask for the key',
        priority: 2,
        startDate: '2026-03-02T08:00',
        dueDate: '2026-03-05',
        dueAt: '2026-03-05T09:00',
        repeatRule: 'weekly',
        repeatInterval: 1,
        repeatEndDate: null,
        estimatedMinutes: 10,
      }
      const { body: task } = await ann.ask<Task>('/tasks', { method: 'POST', body: base })
      // Mine moves the days and theirs the times. The start goes from 2 March 08:00 to 3 March in
      // mine and to 07:30 in theirs, so merged has 3 March 07:30. In the same way dueAt becomes 6
      // March 10:00. The title gains "Please" from one side and "today" from the other.
      const [startDate, dueDate] = ['2026-03-03T08:00', '2026-03-06']
      return {
        path: `/tasks/${task.id}`,
        base,
        mine: {
          ...base,
          title: 'Please call Ann',
          description: 'Ask for the key\nIt is raining',
          priority: 3,
          startDate,
          dueDate,
          dueAt: '2026-03-06T09:00',
          repeatRule: 'daily',
        },
        theirs: {
          ...base,
          title: 'Call Ann today',
          description: 'Kindly ask for the key',
          startDate: '2026-03-02T07:30',
          dueAt: '2026-03-05T10:00',
          repeatEndDate: '2026-06-01',
          estimatedMinutes: 20,
        },
        read: async () => (await ann.ask(`/tasks/${task.id}`)).body,
        merged: {
          title: 'Please call Ann today',
          description: 'Kindly ask for the key\nIt is raining',
          priority: 3,
          startDate: '2026-03-03T07:30',
          dueDate,
          dueAt: '2026-03-06T10:00',
          repeatRule: 'daily',
          repeatEndDate: '2026-06-01',
          estimatedMinutes: 20,
        },
      }
    },
  },
  'PATCH /tasks/:id/completed-at': 'a time',
  'PATCH /tasks/:id/toggle': 'whether it is done',
  'PUT /tasks/reorder/batch': listOrder(
    'useTaskList.reorder',
    '/tasks/reorder/batch',
    async (ann, title) => (await ann.ask<Task>('/tasks', { method: 'POST', body: { title } })).body.id,
    async (ann) => (await ann.ask<Task[]>('/tasks')).body,
  ),
  'PUT /task-projects/:id': {
    clientFunction: 'useTaskProjects',
    async setUp({ ann }) {
      const base = { name: 'Garden', color: '#10b981' }
      const { body: project } = await ann.ask<TaskProject>('/task-projects', { method: 'POST', body: base })
      return {
        path: `/task-projects/${project.id}`,
        base,
        mine: { ...base, name: 'Roses' },
        theirs: { ...base, color: '#ef4444' },
        // Reads the list and picks the project by id, so other projects and their order don't
        // affect the result. A project that is gone gives undefined.
        read: async () => (await ann.ask<TaskProject[]>('/task-projects')).body.find(({ id }) => id === project.id),
        merged: { name: 'Roses', color: '#ef4444' },
      }
    },
  },
  'PUT /task-templates/:id': {
    clientFunction: 'updateTaskTemplate',
    async setUp({ ann }) {
      // Only theirs touches the items, so merged takes its list whole, with "Cakes" in place of
      // "Cake".
      const base = { name: 'Party', description: 'For ten', items: [{ title: 'Cake' }] }
      const { body: template } = await ann.ask<TaskTemplate>('/task-templates', { method: 'POST', body: base })
      return {
        path: `/task-templates/${template.id}`,
        base,
        mine: { ...base, name: 'Birthday' },
        theirs: { ...base, description: 'For twenty', items: [{ title: 'Cakes' }] },
        read: async () => (await ann.ask<TaskTemplate[]>('/task-templates')).body.find(({ id }) => id === template.id),
        merged: { name: 'Birthday', description: 'For twenty', items: [{ title: 'Cakes' }] },
      }
    },
  },
  'PUT /task-reminders/:taskId': {
    clientFunction: 'updateTaskReminder',
    async setUp({ ann }) {
      const due = { title: 'Pay the rent', dueDate: '2026-03-05' }
      const { body: task } = await ann.ask<Task>('/tasks', { method: 'POST', body: due })
      // With the task's id, this path creates and lists reminders. The save itself goes to the
      // same route with the reminder's own id, taken from the answer to the POST.
      const path = `/task-reminders/${task.id}`
      const { body } = await ann.ask<TaskReminder>(path, { method: 'POST', body: { offsetMinutes: 5 } })
      // Enabled is sent as a boolean but expected back as a number, so false in mine is 0 in
      // merged.
      const base = { enabled: true, snoozedUntil: null, offsetMinutes: 5 }
      const snoozedUntil = '2026-03-04T08:00:00Z'
      return {
        path: `/task-reminders/${body.id}`,
        base,
        mine: { ...base, enabled: false },
        theirs: { ...base, snoozedUntil, offsetMinutes: 60 },
        // The list is limited to this new task, whose single reminder is therefore the first.
        read: async () => (await ann.ask<TaskReminder[]>(path)).body[0],
        merged: { enabled: 0, snoozedUntil, offsetMinutes: 60 },
      }
    },
  },
  'PATCH /task-attachments/:id/bind': 'the task that a new file belongs to',
  'PUT /user-preferences/task-metadata/labels/:id': {
    clientFunction: 'LabelsDialog',
    async setUp({ ann }) {
      const base = { name: 'home', color: '#6366f1' }
      const id = await addLabel(ann, base)
      return {
        path: `${metadataPath}/labels/${id}`,
        base,
        mine: { ...base, name: 'house' },
        theirs: { ...base, color: '#ef4444' },
        // Labels are read as part of all task metadata, so the one under test is picked out by id.
        read: async () => (await ann.ask<TaskMetadata>(metadataPath)).body.labels.find((label) => label.id === id),
        merged: { name: 'house', color: '#ef4444' },
      }
    },
  },
  'PUT /user-preferences/task-metadata/tasks/:id/labels': {
    clientFunction: 'useTaskMetadata',
    async setUp({ ann }) {
      // The three labels share a name and differ only by id. They are created one after another,
      // not at once.
      const [old, mine, theirs] = [await addLabel(ann), await addLabel(ann), await addLabel(ann)]
      const { body: task } = await ann.ask<Task>('/tasks', { method: 'POST', body: { title: 'Paint the door' } })
      const path = `${metadataPath}/tasks/${task.id}/labels`
      // Assigns the old label first, so that the edits have something to remove or keep. Mine
      // replaces old, theirs keeps it and adds another; merged therefore drops old and holds both
      // new ones.
      await ann.ask(path, { method: 'PUT', body: { labelIds: [old] } })
      return {
        path,
        base: { labelIds: [old] },
        mine: { labelIds: [mine] },
        theirs: { labelIds: [old, theirs] },
        // Sorted here and in merged, so the order in which ids were added doesn't matter. A task
        // without an assignment gives undefined.
        read: async () => (await ann.ask<TaskMetadata>(metadataPath)).body.assignments[task.id]?.toSorted(),
        merged: [mine, theirs].toSorted(),
      }
    },
  },
  'PUT /user-preferences/task-metadata/views/:id': {
    clientFunction: 'TaskSmartViewShell',
    async setUp({ ann }) {
      // From priorities [1], mine adds 3 and theirs adds 2, which makes [1, 2, 3]. Mine also adds
      // projectId, a key that base lacks, and merged must still contain it with null.
      const filters = { labelIds: [], labelMode: 'any', priorities: [1], statuses: [], due: 'all', keyword: '' }
      const body = { name: 'Soon', filters }
      const { view } = (await ann.ask<{ view: TaskSavedView }>(`${metadataPath}/views`, { method: 'POST', body })).body
      return {
        path: `${metadataPath}/views/${view.id}`,
        base: { filters },
        mine: { filters: { ...filters, priorities: [1, 3], projectId: null } },
        theirs: { filters: { ...filters, priorities: [1, 2], due: 'week' } },
        read: async () => {
          const { body } = await ann.ask<TaskMetadata>(metadataPath)
          // Priorities are taken out to be sorted, since the merge may append them in either
          // order. The empty object keeps a missing view from throwing here, so it appears as a
          // result without filters.
          const { priorities, ...rest } = body.views.find(({ id }) => id === view.id)?.filters ?? {}
          return { ...rest, priorities: priorities?.toSorted() }
        },
        merged: { ...filters, priorities: [1, 2, 3], due: 'week', projectId: null },
      }
    },
  },
  'PATCH /task-calendar/feed': {
    clientFunction: 'CalendarFeedDialog',
    async setUp({ ann }) {
      const path = '/task-calendar/feed'
      // The feed has to exist before it can be changed. The PATCH that follows then sets each
      // field of base explicitly, so the case doesn't depend on the server's defaults.
      await ann.ask(path, { method: 'POST' })
      const base = { enabled: true, includeCompleted: false, includeDescription: false, defaultAlarmMinutes: 10 }
      await ann.ask(path, { method: 'PATCH', body: base })
      return {
        path,
        base,
        mine: { ...base, includeCompleted: true },
        theirs: { ...base, enabled: false, defaultAlarmMinutes: 30 },
        read: async () => (await ann.ask<{ feed: CalendarFeed }>(path)).body.feed,
        merged: { enabled: false, includeCompleted: true, includeDescription: false, defaultAlarmMinutes: 30 },
      }
    },
  },
  'PUT /task-calendar/export-targets/:id': {
    clientFunction: 'CalendarCopiesDialog',
    async setUp({ ann }) {
      const targetsPath = '/task-calendar/export-targets'
      // An export target refers to a feed, so the feed comes first and its id goes into the
      // target's body.
      const { feed } = (await ann.ask<{ feed: CalendarFeed }>('/task-calendar/feed', { method: 'POST' })).body
      // Kept apart from the rest of the form because merged spreads it again and replaces only the
      // bucket.
      const storage = { endpoint: 'https://s3.example.com', region: 'auto', bucket: 'old', accessKeyId: 'ann' }
      const form = { ...storage, name: 'Phone', publicBaseUrl: 'https://files.example.com', pathPrefix: '' }
      // The feed id and the secret are sent on creation only and are absent from base. Mine then
      // sends a new secret along with a new bucket, while theirs sends none.
      const body = { ...form, feedId: feed.id, secretAccessKey: 'old' }
      const { target } = (await ann.ask<{ target: CalendarExportTarget }>(targetsPath, { method: 'POST', body })).body
      return {
        path: `${targetsPath}/${target.id}`,
        base: { ...form, connection: target.connection },
        mine: { ...form, bucket: 'new', secretAccessKey: 'new' },
        theirs: { ...form, name: 'Desk', pathPrefix: 'calendar' },
        read: async () => {
          const { targets } = (await ann.ask<{ targets: CalendarExportTarget[] }>(targetsPath)).body
          return targets.find(({ id }) => id === target.id)
        },
        merged: { ...storage, bucket: 'new', name: 'Desk', pathPrefix: 'calendar' },
      }
    },
  },
}
