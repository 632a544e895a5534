/*
 * Assembles the offline layer for tasks and habits around one shared sync object, which provides
 * the scope, the change function and the flush. Reads combine the stored copy with the queue of
 * pending changes, so unsent edits stay visible after new data arrives from the server.
 */
import type { Task } from '@/api/routes/tasks'
import { personalWorkspace } from '@/api/session'
import { dateKeyFromToday } from '@/lib/dateKeys'
import { onStorageFull } from '@/offline'
import { mergeTasks } from '../model/lists'
import { createApiMembers } from './apiMembers'
import { withPendingOps } from './changes'
import { moveTasksToPersonalSpace } from './closedSpaces'
import { createLaterDeletion } from './deleteLater'
import { createNewTaskMembers } from './newTasks'
import { dropPlanCopies, moveCapturedTasks } from './planning'
import { createRefusedChanges } from './refused'
import type { ServerApi } from './replay'
import { isBeingSent, listPendingScopes, loadTaskOfflineState, shrinkTaskCopies, withTaskQueueLock } from './state'
import { createTaskSync, type TaskOfflineOptions } from './taskSync'

export type { RefusedChange } from './refused'
export type { TaskOfflineOptions } from './taskSync'

export type TaskOffline = ReturnType<typeof createTaskOffline>

const maxPrefetched = 1000

export function createTaskOffline(server: ServerApi, options: TaskOfflineOptions) {
  onStorageFull(dropPlanCopies)
  onStorageFull(shrinkTaskCopies)
  const sync = createTaskSync(server, options)
  const { getScope, flush, change, createIdResolver, resolveTaskId } = sync
  const members = createApiMembers(server, sync)

  // Merges tasks that were loaded elsewhere into the copy of the current space. Tasks of other
  // spaces are dropped, and one without a workspaceId counts as personal. Pending changes are
  // applied again, or the loaded versions would hide them.
  function storeLoadedTasks(loaded: readonly Task[], deleted: ReadonlySet<string>): void {
    const scope = getScope()
    change(scope, (state) => {
      const inSpace = loaded.filter(({ workspaceId }) => (workspaceId ?? personalWorkspace) === scope.workspace)
      return withPendingOps({ ...state, tasks: mergeTasks(state.tasks, inSpace, deleted) }, scope.workspace)
    })
  }

  /** The local copy of the current space's tasks with pending changes applied; null if there is none. */
  function listStoredTasks(): readonly Task[] | null {
    const scope = getScope()
    const state = loadTaskOfflineState(scope)
    // A time of 0 means that nothing was stored yet. This differs from a stored but empty list.
    return state.updatedAt > 0 ? withPendingOps(state, scope.workspace).tasks : null
  }

  // Ignores changes that are on their way and orphaned ones.
  const hasPendingChanges = () => loadTaskOfflineState(getScope()).queue.some((op) => !isBeingSent(op) && !op.isOrphan)

  // Counts over all spaces with pending changes. A change held for five more seconds is left out
  // until then, and one without heldUntil counts at once.
  function pending(): number {
    return listPendingScopes(getScope())
      .flatMap((space) => loadTaskOfflineState(space).queue)
      .filter(({ heldUntil = 0 }) => heldUntil < Date.now()).length
  }

  /** Loads the space's tasks and habits for offline use if this device has no copy yet. */
  async function prefetch(): Promise<void> {
    if (loadTaskOfflineState(getScope()).updatedAt > 0) return
    const { total } = await server.getTaskStats()
    // Loading that many tasks in advance would delay other requests.
    if (total > maxPrefetched) return
    // The results are ignored here, since reading through members also stores them.
    await members.getTasks()
    await members.getHabits(true, dateKeyFromToday())
  }

  async function moveToPersonalSpace(workspace: string): Promise<boolean> {
    const scope = { ...getScope(), workspace }
    const haveTasksMoved = await withTaskQueueLock(scope, async () => moveTasksToPersonalSpace(scope))
    // The call stands first on purpose: with the operands swapped, captured tasks would stay
    // behind whenever queued tasks have moved.
    const hasMoved = moveCapturedTasks(workspace) || haveTasksMoved
    // A flush that is already running may miss the moved changes.
    if (hasMoved) void flush().then(flush)
    return hasMoved
  }

  return {
    members,
    newTasks: createNewTaskMembers(server, sync),
    deleteLater: createLaterDeletion(server, sync),
    ...createRefusedChanges(sync),
    flush,
    moveToPersonalSpace,
    prefetch,
    storeLoadedTasks,
    listStoredTasks,
    hasPendingChanges,
    pending,
    createIdResolver,
    resolveTaskId,
  }
}
