import { messageOf } from '@/lib/errors'
import { afterDeletion, newOp } from './changes'
import { ageOf, isWrittenSince, type ServerMembers } from './replay'
import type { TaskSending } from './sending'
import { isLocalEntityId, loadTaskOfflineState, resolveMappedId, type TaskOfflineState } from './state'
import type { TaskOfflineOp } from './windowRecords'

export function createLaterDeletion(server: ServerMembers, { scopeNow, change, remove }: TaskSending) {
  /**
   * Hides tasks at once and deletes them after `delay` ms, or when the page is closed; until then `undo` restores them.
   * Deletions that can't be sent are queued for the next visit. `isOver` resolves to the reasons why tasks were kept.
   */
  function deleteLater(ids: readonly string[], delay: number): { undo(): void; isOver: Promise<readonly string[]> } {
    const scope = scopeNow()
    const before = loadTaskOfflineState(scope)
    const heldUntil = Date.now() + delay
    const held: TaskOfflineOp[] = []
    change(
      scope,
      (state) =>
        ids.reduce((left, id) => {
          const { state: next, isUnsent } = afterDeletion(left, 'task.delete', id)
          const op = { ...newOp('task.delete', resolveMappedId(left.idMap, id)), heldUntil }
          if (!isUnsent) held.push(op)
          return isUnsent ? next : { ...next, queue: [...next.queue, op] }
        }, state),
      true,
    )
    const isHeld = ({ id }: TaskOfflineOp) => held.some((op) => op.id === id)
    const withoutHeld = (state: TaskOfflineState) => ({ ...state, queue: state.queue.filter((op) => !isHeld(op)) })
    // The deletions stay queued, because the closing page can't process the responses.
    const leave = () => {
      for (const { entityId, queuedAt } of held) {
        const id = resolveMappedId(loadTaskOfflineState(scope).idMap, entityId)
        if (!isLocalEntityId(id)) void server.deleteTask(id, ageOf({ queuedAt })).catch(() => {})
      }
    }
    window.addEventListener('pagehide', leave)
    let undo = () => {}
    const isOver = new Promise<readonly string[]>((resolve, reject) => {
      const timer = setTimeout(async () => {
        try {
          const stayed: string[] = []
          for (const { id, entityId, queuedAt } of held) {
            try {
              await remove('task.delete', entityId, server.deleteTask, queuedAt)
            } catch (error) {
              if (!isWrittenSince(error)) throw error
              stayed.push(messageOf(error))
              change(scope, (state) => ({ ...state, queue: state.queue.filter((op) => op.id !== id) }))
            }
          }
          resolve(stayed)
        } catch (error) {
          change(scope, withoutHeld)
          reject(error)
        }
      }, delay)
      undo = () => {
        clearTimeout(timer)
        const isGone = new Set(ids)
        const dropped = before.queue.filter(({ id }) => !loadTaskOfflineState(scope).queue.some((op) => op.id === id))
        change(scope, (state) => ({
          ...withoutHeld(state),
          tasks: [...state.tasks, ...before.tasks.filter(({ id }) => isGone.has(id))],
          queue: [...withoutHeld(state).queue, ...dropped.filter(({ entityId }) => isGone.has(entityId))],
        }))
        resolve([])
      }
    })
    void isOver.catch(() => {}).finally(() => window.removeEventListener('pagehide', leave))
    return { undo, isOver }
  }

  return deleteLater
}
