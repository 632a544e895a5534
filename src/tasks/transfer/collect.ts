/*
 * Reads a space's tasks with their projects, dependencies, labels and reminders from the server
 * and returns them as a validated backup. Four requests run together; the reminders need one for
 * each task, so they follow once the tasks are known. The records are then joined by id,
 * references to absent tasks or projects are dropped, and the validator converts the server's
 * field names to those of the backup.
 */
import type { TaskReminder } from '@/api/routes/tasks'
import { t } from '@/i18n'
import type { OnProgress } from '@/lib/transferProgress'
import { type TaskBackup, validateTaskBackupV2 } from './format'
import { openTaskServer } from './taskServer'
import './texts'

const maxConcurrentRequests = 8

export async function collectTaskBackupV2(onProgress?: OnProgress): Promise<TaskBackup> {
  function reportProgress(current: number, message: string, phase = 'collect'): void {
    onProgress?.({ phase, current, total: 3, message })
  }

  reportProgress(0, t('taskTransferFiles.readingTasks'))
  const server = await openTaskServer()
  const [tasks, projects, dependencies, { labels, assignments }] = await Promise.all([
    server.tasks(),
    server.projects(),
    server.dependencies(),
    server.metadata(),
  ])
  reportProgress(2, t('taskTransferFiles.readingReminders'))
  // Keeps the order of `tasks`: the index of a result later gives its reminders their task id.
  const reminders = await mapWithConcurrency(tasks, maxConcurrentRequests, ({ id }) => server.reminders(id))

  const taskIds = new Set(tasks.map(({ id }) => id))
  const projectIds = new Set(projects.map(({ id }) => id))
  // A reference outside the lists becomes null, so a subtask whose parent is absent is exported as
  // a top-level task.
  const idIfExists = (ids: ReadonlySet<string>, id: string | null) => (id && ids.has(id) ? id : null)
  const backup = validateTaskBackupV2({
    format: 'sorna-task-backup',
    version: 2,
    exportedAt: new Date().toISOString(),
    source: { workspace: server.workspaceId, app: 'sorna-note' },
    data: {
      projects,
      tasks: tasks.map((task) => ({
        ...task,
        parentId: idIfExists(taskIds, task.parentId),
        projectId: idIfExists(projectIds, task.projectId),
        repeatGeneratedFromId: idIfExists(taskIds, task.repeatGeneratedFromId),
        labels: labels.filter(({ id }) => assignments[task.id]?.includes(id)),
      })),
      dependencies: dependencies.filter(
        ({ predecessorTaskId, successorTaskId }) => taskIds.has(predecessorTaskId) && taskIds.has(successorTaskId),
      ),
      reminders: reminders.flatMap((taskReminders: readonly TaskReminder[], index) =>
        taskReminders.map((reminder) => ({ ...reminder, taskId: tasks[index]?.id })),
      ),
    },
  })
  reportProgress(3, t('taskTransferFiles.backupReady'), 'done')
  return backup
}

async function mapWithConcurrency<Item, Result>(
  list: readonly Item[],
  limit: number,
  map: (item: Item, index: number) => Promise<Result>,
): Promise<Result[]> {
  const results = new Array<Result>(list.length)
  let next = 0
  async function runWorker(): Promise<void> {
    while (next < list.length) {
      // No `await` comes between reading and advancing `next`, so two workers can't take the same
      // item.
      const index = next
      next += 1
      results[index] = await map(list[index] as Item, index)
    }
  }
  // With a limit of 8, 20 items get 8 workers and 3 items get 3. One failed call rejects the whole
  // result.
  await Promise.all(Array.from({ length: Math.min(limit, Math.max(list.length, 1)) }, runWorker))
  return results
}
