/*
 * Lets the user see and settle changes that the server refused, which stay in the offline queue
 * marked as `blocked`. Listing covers every scope with pending changes, while retrying and
 * discarding first find the scope that holds the change, then rewrite its queue through `change`.
 * A retry ends with a flush, which sends the queue again. Text written in a deleted task is kept
 * as a queue entry too, so restoring that task is just a retry.
 */
import type { Task, TaskChange } from '@/api/routes/tasks'
import { t } from '@/i18n'
import { afterDeletion, newOp, withDeletedTaskEdit, withPendingOps } from './changes'
import { deletedTaskEditId } from './deletedTaskEdits'
import { listPendingScopes, loadTaskOfflineState, resolveMappedId, type TaskScope } from './state'
import type { TaskSync } from './taskSync'
import type { TaskOfflineOp } from './windowRecords'
import '../texts'

export interface RefusedChange {
  id: string
  kind: TaskOfflineOp['kind']
  title: string
  message: string
  /** The changed description or check-in note. */
  text: string
  /** Another user has deleted the task: a retry creates a new one. */
  isOrphan: boolean
}

export function createRefusedChanges({ getScope, change, flush }: TaskSync) {
  /** The rejected changes of all spaces. */
  const listRefused = (): RefusedChange[] => listPendingScopes(getScope()).flatMap(listRefusedIn)

  function listRefusedIn(scope: TaskScope): RefusedChange[] {
    const { queue, tasks, habits, idMap } = loadTaskOfflineState(scope)
    const titles = new Map([...tasks, ...habits].map(({ id, title }) => [id, title]))
    // Titles are looked up under the mapped id first, because the record may have been created
    // since and be listed under its server id. `||` passes over empty titles, whereas `??` keeps a
    // description that was cleared on purpose instead of showing the note.
    return queue
      .filter(({ blocked }) => blocked)
      .map(({ id, kind, entityId, data, name, isOrphan = false, lastError = '' }) => ({
        id,
        kind,
        title: String(
          data?.title || titles.get(resolveMappedId(idMap, entityId)) || titles.get(entityId) || name || '',
        ),
        message: isOrphan ? t('tasks.deletedMeanwhile') : lastError,
        text: String(data?.description ?? data?.note ?? ''),
        isOrphan,
      }))
  }

  function scopeOf(opId: string): TaskScope {
    const hasChange = (scope: TaskScope) => loadTaskOfflineState(scope).queue.some(({ id }) => id === opId)
    // If the change is gone by now, the current scope is returned, where neither a retry nor a
    // discard finds anything to alter.
    return listPendingScopes(getScope()).find(hasChange) ?? getScope()
  }

  function retry(opId: string): Promise<void> {
    // An ordinary change keeps its id, which for a creation is also the client key sent to the
    // server. The count restarts at 0, since a change left at 10 attempts would be blocked again
    // by the next failed response.
    const toRetryable = (op: TaskOfflineOp) =>
      op.isOrphan ? newOp(op.kind, op.entityId, { data: op.data ?? {} }) : { ...op, blocked: false, retryCount: 0 }
    const scope = scopeOf(opId)
    change(
      scope,
      (state) =>
        withPendingOps(
          { ...state, queue: state.queue.map((op) => (op.id === opId ? toRetryable(op) : op)) },
          scope.workspace,
        ),
      true,
    )
    return flush()
  }

  /** Keeps text that was written in a task deleted by another user. */
  function storeDeletedTaskEdit(task: Task, edit: TaskChange): void {
    // Writes to the current scope without searching for one, so the task has to belong to the
    // space that is open.
    change(getScope(), (state) => ({ ...state, queue: withDeletedTaskEdit(state.queue, task, edit) }), true)
  }

  const restoreDeletedTask = (taskId: string) => retry(deletedTaskEditId(taskId))

  /** Discards a rejected change; for a creation, all dependent changes as well. */
  function discard(opId: string): void {
    change(
      scopeOf(opId),
      (state) => {
        const op = state.queue.find(({ id }) => id === opId)
        // The change may have been sent or discarded since the list was shown.
        if (!op) return state
        const remaining = { ...state, queue: state.queue.filter((one) => one !== op) }
        if (!op.kind.endsWith('.create')) return remaining
        // Later changes to a record that was never created could never be sent, so they are
        // removed as if the user had deleted the record.
        return afterDeletion(remaining, op.kind === 'task.create' ? 'task.delete' : 'habit.delete', op.entityId).state
      },
      true,
    )
  }

  return { listRefused, retry, discard, storeDeletedTaskEdit, restoreDeletedTask }
}
