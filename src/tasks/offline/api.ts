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

/** All that the page can do with tasks and habits, whether the server answers or not. */
export function createTaskOfflineMembers(server: ServerMembers, options: TaskOfflineOptions) {
  onStorageFull(dropPlanCopies)
  onStorageFull(shrinkTaskCopies)
  const sending = createTaskSending(server, options)
  const { scopeNow, flush, change, readTaskIds, resolveTaskId } = sending
  const members = createMembers(server, sending)

  /** Tasks that came one by one are kept like those of a list. `gone`: those that the server no longer has. */
  function keepRead(found: readonly Task[], gone: ReadonlySet<string>): void {
    const scope = scopeNow()
    change(scope, (state) => {
      const here = found.filter(({ workspaceId }) => (workspaceId ?? personalWorkspace) === scope.workspace)
      return withPendingOps({ ...state, tasks: mergeTasks(state.tasks, here, gone) }, scope.workspace)
    })
  }

  /** The tasks of the open space as this device knows them. null: it doesn't yet. */
  function listKept(): readonly Task[] | null {
    const scope = scopeNow()
    const state = loadTaskOfflineState(scope)
    return state.updatedAt > 0 ? withPendingOps(state, scope.workspace).tasks : null
  }

  /** Whether something lies over what the server says, beside what is being sent right now. */
  const isWaiting = () => loadTaskOfflineState(scopeNow()).queue.some((op) => !isUnderWay(op) && !op.isOrphan)

  /** In all spaces. */
  function pending(): number {
    return waitingScopes(scopeNow())
      .flatMap((space) => loadTaskOfflineState(space).queue)
      .filter(({ heldUntil = 0 }) => heldUntil < Date.now()).length
  }

  /** On a device that knows nothing of the space yet, so that there is something to work with without the server. */
  async function readAhead(): Promise<void> {
    if (loadTaskOfflineState(scopeNow()).updatedAt > 0) return
    const { total } = await server.getTaskStats()
    // Nobody has asked for them yet, and so many would hold up all else.
    if (total > maxReadAhead) return
    await members.getTasks()
    await members.getHabits(true, dateKeyFromToday())
  }

  async function moveToPersonalSpace(workspace: string): Promise<boolean> {
    const scope = { ...scopeNow(), workspace }
    const haveTasksMoved = await withTaskQueueLock(scope, async () => moveTasksToPersonalSpace(scope))
    const hasMoved = moveCapturedTasks(workspace) || haveTasksMoved
    // A flush that has begun earlier may miss them.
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
