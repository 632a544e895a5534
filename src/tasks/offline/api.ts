import type { Task } from '@/api/routes/tasks'
import { personalWorkspace } from '@/api/session'
import { dateKeyFromToday } from '@/lib/dateKeys'
import { onStorageFull } from '@/offline'
import { mergeTasks } from '../model/lists'
import { withPendingOps } from './changes'
import { moveTasksToPersonalSpace } from './closedSpaces'
import { createLaterDeletion } from './deleteLater'
import { createMembers } from './members'
import { createNewTaskMembers } from './newTasks'
import { dropPlanCopies, moveCapturedTasks } from './planning'
import { createRefusedChanges } from './refused'
import type { ServerMembers } from './replay'
import { createTaskSending, type TaskOfflineOptions } from './sending'
import { isUnderWay, loadTaskOfflineState, shrinkTaskCopies, waitingScopes, withTaskQueueLock } from './state'

export type { RefusedChange } from './refused'
export type { TaskOfflineOptions } from './sending'

export type TaskOffline = ReturnType<typeof createTaskOfflineMembers>

const maxReadAhead = 1000

/** The task and habit API, which also works offline. */
export function createTaskOfflineMembers(server: ServerMembers, options: TaskOfflineOptions) {
  onStorageFull(dropPlanCopies)
  onStorageFull(shrinkTaskCopies)
  const sending = createTaskSending(server, options)
  const { scopeNow, flush, change, readTaskIds, resolveTaskId } = sending
  const members = createMembers(server, sending)

  /** Stores individually loaded tasks in the local copy. `deleted`: ids of tasks deleted on the server. */
  function keepRead(found: readonly Task[], deleted: ReadonlySet<string>): void {
    const scope = scopeNow()
    change(scope, (state) => {
      const here = found.filter(({ workspaceId }) => (workspaceId ?? personalWorkspace) === scope.workspace)
      return withPendingOps({ ...state, tasks: mergeTasks(state.tasks, here, deleted) }, scope.workspace)
    })
  }

  /** The local copy of the current space's tasks with pending changes applied; null if there is none. */
  function listKept(): readonly Task[] | null {
    const scope = scopeNow()
    const state = loadTaskOfflineState(scope)
    return state.updatedAt > 0 ? withPendingOps(state, scope.workspace).tasks : null
  }

  /** Whether there are pending changes other than those being sent. */
  const isWaiting = () => loadTaskOfflineState(scopeNow()).queue.some((op) => !isUnderWay(op) && !op.isOrphan)

  function pending(): number {
    return waitingScopes(scopeNow())
      .flatMap((space) => loadTaskOfflineState(space).queue)
      .filter(({ heldUntil = 0 }) => heldUntil < Date.now()).length
  }

  /** Loads the space's tasks and habits for offline use if this device has no copy yet. */
  async function readAhead(): Promise<void> {
    if (loadTaskOfflineState(scopeNow()).updatedAt > 0) return
    const { total } = await server.getTaskStats()
    // Loading that many tasks in advance would delay other requests.
    if (total > maxReadAhead) return
    await members.getTasks()
    await members.getHabits(true, dateKeyFromToday())
  }

  async function moveToPersonalSpace(workspace: string): Promise<boolean> {
    const scope = { ...scopeNow(), workspace }
    const haveTasksMoved = await withTaskQueueLock(scope, async () => moveTasksToPersonalSpace(scope))
    const hasMoved = moveCapturedTasks(workspace) || haveTasksMoved
    // A flush that is already running may miss the moved changes.
    if (hasMoved) void flush().then(flush)
    return hasMoved
  }

  return {
    members,
    extras: createNewTaskMembers(server, sending),
    deleteLater: createLaterDeletion(server, sending),
    ...createRefusedChanges(sending),
    flush,
    moveToPersonalSpace,
    readAhead,
    keepRead,
    listKept,
    isWaiting,
    pending,
    readTaskIds,
    resolveTaskId,
  }
}
