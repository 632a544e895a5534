import type { Api } from '@/api/client'
import { getCurrentWorkspace, personalWorkspace, runInWorkspace } from '@/api/session'
import { loadOnce } from '@/lib/loadOnce'
import { onSendOpportunity, openUnsentStore, registerUnsentContent } from '@/offline'
import type { TaskOffline, TaskOfflineOptions } from './api'

const offlineMemberNames: readonly (keyof TaskOffline['members'])[] = [
  'getTasks',
  'getTaskStats',
  'createTask',
  'updateTask',
  'toggleTask',
  'deleteTask',
  'getHabits',
  'getHabitStats',
  'getHabitCheckinLog',
  'createHabit',
  'updateHabit',
  'archiveHabit',
  'deleteHabit',
  'checkInHabit',
]

/** Marks the client, so that another copy of this module doesn't install the members again. */
const installed = Symbol.for('sorna.taskOfflineApi.v2.installed')
let load: (() => Promise<TaskOffline>) | null = null

/** The offline layer with pending and rejected changes and id mappings; undefined before start-up. */
export const taskOffline = (): Promise<TaskOffline> | undefined => load?.()

/** Makes API members work offline. Their code is loaded with the first call, or at once if changes are pending. */
export function installTaskOfflineApi(
  client: object,
  options: TaskOfflineOptions,
): { flush(): Promise<void>; pending(): Promise<number> } {
  const api = client as Api & { [installed]?: { flush(): Promise<void>; pending(): Promise<number> } }
  if (api[installed]) return api[installed]
  const { taskAttachments, getTask } = api
  const bind = taskAttachments.bind
  const serverMembers = { ...api, bindPicture: bind }
  const layer = loadOnce(async () => (await import('./api')).createTaskOffline(serverMembers, options))
  load = layer

  for (const name of offlineMemberNames) {
    async function member(...args: never[]): Promise<unknown> {
      const workspaceId = getCurrentWorkspace()
      const { members } = await layer()
      return runInWorkspace(workspaceId, () => (members[name] as (...args: never[]) => unknown)(...args))
    }
    Object.assign(api, { [name]: member })
  }
  api.getTask = async (id) => getTask((await layer()).resolveTaskId(id))
  api.createTaskReminder = async (id, offset) => (await layer()).newTasks.createTaskReminder(id, offset)
  api.getTaskReminders = async (id) => (await layer()).newTasks.getTaskReminders(id)
  api.taskAttachments.bind = async (id, taskId) =>
    (await layer()).newTasks.bindPicture(id, taskId) as ReturnType<typeof bind>

  const result = { flush: async () => (await layer()).flush(), pending: async () => (await layer()).pending() }
  api[installed] = result
  onSendOpportunity(() => {
    if (hasUnsentTaskChanges()) void result.flush()
  })
  registerUnsentContent({ listContainers: listUnsentWorkspaces, load: layer })
  return result
}

/** Whether this device may have pending task changes. Doesn't load the offline layer. */
export function hasUnsentTaskChanges(): boolean {
  const storeNames = ['tasks', 'task-texts', 'task-plans', 'habit-notes']
  return storeNames.some((name) => openUnsentStore(name).list().length > 0) || hasQueueInCopies()
}

function listUnsentWorkspaces(): string[] {
  const list = <T>(name: string) => openUnsentStore<T>(name).list()
  return [
    ...['tasks', 'task-line', 'task-child-lines'].flatMap(list).map(({ id }) => id),
    ...list<{ workspace: string }>('task-texts').map(({ content: draft }) => draft.workspace),
    ...list<{ workspaceId?: string }>('task-captures').map(
      ({ content: draft }) => draft.workspaceId ?? personalWorkspace,
    ),
    ...list<{ body?: { workspaceId?: string } }>('task-plans').map(
      ({ content: draft }) => draft.body?.workspaceId ?? personalWorkspace,
    ),
  ]
}

/** Other client versions store the queue together with the tasks. */
function hasQueueInCopies(): boolean {
  try {
    return Object.entries({ ...localStorage }).some(
      ([key, text]) => key.startsWith('sorna-task-offline:') && text.includes('"queue":[{'),
    )
  } catch {
    return false
  }
}
