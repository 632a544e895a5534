/*
 * Deletes tasks in two steps: the local copy changes at once, while the server is only asked after
 * a delay. In between, the deletions wait in the queue with a `heldUntil` time, and a snapshot
 * taken beforehand allows them to be undone. The timer, `undo` and the closing of the page share
 * the list of these delayed changes. Whichever way the promise settles, the page listener is
 * removed.
 */
import { messageOf } from '@/lib/errors'
import { afterDeletion, newOp } from './changes'
import { ageOf, isEditedSince, type ServerApi } from './replay'
import { isLocalEntityId, loadTaskOfflineState, resolveMappedId, type TaskOfflineState } from './state'
import type { TaskSync } from './taskSync'
import type { TaskOfflineOp } from './windowRecords'

export function createLaterDeletion(server: ServerApi, { getScope, change, remove }: TaskSync) {
  /**
   * Hides tasks at once and deletes them after `delay` ms, or when the page is closed; until then `undo` restores them.
   * Deletions that can't be sent are queued for the next visit. `result` resolves to the reasons why tasks were kept.
   */
  function deleteLater(ids: readonly string[], delay: number): { undo(): void; result: Promise<readonly string[]> } {
    const scope = getScope()
    const before = loadTaskOfflineState(scope)
    const heldUntil = Date.now() + delay
    const delayedOps: TaskOfflineOp[] = []
    const after = change(
      scope,
      (state) =>
        ids.reduce((current, id) => {
          const { state: next, wasNeverSent } = afterDeletion(current, 'task.delete', id)
          const op = { ...newOp('task.delete', resolveMappedId(current.idMap, id)), heldUntil }
          // A task that exists only on this device needs no request, so removing it locally is
          // enough.
          if (!wasNeverSent) delayedOps.push(op)
          return wasNeverSent ? next : { ...next, queue: [...next.queue, op] }
        }, state),
      true,
    )
    // Unsent changes that went away with their tasks, kept for `undo`. If the queue held an update
    // of A and one of B, deleting A leaves A's update here.
    const dropped = before.queue.filter((op) => !after.queue.some(({ id }) => id === op.id))
    const isDelayed = ({ id }: TaskOfflineOp) => delayedOps.some((op) => op.id === id)
    const withoutDelayed = (state: TaskOfflineState) => ({
      ...state,
      queue: state.queue.filter((op) => !isDelayed(op)),
    })
    // The deletions stay queued, because the closing page can't process the responses.
    const sendOnPageHide = () => {
      for (const { entityId, queuedAt } of delayedOps) {
        // Looked up only now, because a creation may have been sent since the deletion was queued.
        // An id that is still local means nothing to the server.
        const id = resolveMappedId(loadTaskOfflineState(scope).idMap, entityId)
        if (!isLocalEntityId(id)) void server.deleteTask(id, ageOf({ queuedAt })).catch(() => {})
      }
    }
    window.addEventListener('pagehide', sendOnPageHide)
    // The promise runs its callback synchronously, so the real `undo` is in place before the
    // return.
    let undo = () => {}
    const result = new Promise<readonly string[]>((resolve, reject) => {
      const timer = setTimeout(async () => {
        try {
          const keptReasons: string[] = []
          for (const { id, entityId, queuedAt } of delayedOps) {
            try {
              await remove('task.delete', entityId, server.deleteTask, queuedAt)
            } catch (error) {
              // An edit made since then only spares this one task, and the loop goes on. Any other
              // error ends it and takes the delayed deletions still queued out of the queue.
              if (!isEditedSince(error)) throw error
              keptReasons.push(messageOf(error))
              change(scope, (state) => ({ ...state, queue: state.queue.filter((op) => op.id !== id) }))
            }
          }
          resolve(keptReasons)
        } catch (error) {
          change(scope, withoutDelayed)
          reject(error)
        }
      }, delay)
      // Has to be called before the delay ends, as clearing the timer can't stop a loop that has
      // begun.
      undo = () => {
        clearTimeout(timer)
        const deletedIds = new Set(ids)
        change(scope, (state) => {
          const restored = before.tasks.flatMap((task) => {
            // New tasks may have been created on the server in the meantime.
            const id = resolveMappedId(state.idMap, task.id)
            return deletedIds.has(task.id) && !state.tasks.some((one) => one.id === id) ? { ...task, id } : []
          })
          const { queue } = withoutDelayed(state)
          return { ...state, tasks: [...state.tasks, ...restored], queue: [...queue, ...dropped] }
        })
        resolve([])
      }
    })
    // Only this derived chain swallows the error; the caller still sees `result` reject.
    void result.catch(() => {}).finally(() => window.removeEventListener('pagehide', sendOnPageHide))
    return { undo, result }
  }

  return deleteLater
}
