import { classifyFailure } from '@/api/failures'
import { personalWorkspace, runInWorkspace } from '@/api/session'
import { retryDelay } from '@/lib/retryBackoff'
import { wait } from '@/lib/wait'
import {
  areOtherPagesOpen,
  getOfflineScope,
  isWorkspaceClosed,
  leaveClosedSpaces,
  rejectIfServerOffline,
  withWindowLock,
} from '@/offline'
import { withoutMergeMetadata } from '../model/fields'
import { afterDeletion, enqueue, habitsAfter, newOp, tasksAfter, withPendingOps } from './changes'
import { listWaitingPlans, sendWaitingPlans } from './planning'
import { ageOf, isNotAboutTheChange, replayTaskQueues, type ServerMembers, unlessGone } from './replay'
import {
  canAmendOp,
  getTaskOfflineUserId,
  isLocalEntityId,
  loadTaskOfflineState,
  resolveMappedId,
  saveTaskOfflineState,
  type TaskOfflineState,
  type TaskScope,
  underWay,
} from './state'
import type { TaskOfflineOp } from './windowRecords'

/* Reads and writes tasks on the server. While it is offline, reads use the local copy and writes are queued. */

export interface TaskOfflineOptions {
  getServerUrl(): string
  getWorkspaceId(): string
}

/** Milliseconds that a read waits at most for pending changes to be sent. */
const flushTimeout = 3000
/** Upper bound of keys in a request URL. */
const maxAskedFor = 100

export interface Write<T> {
  op: TaskOfflineOp
  /** Sends the change; `id` is the server's id. */
  direct(id: string): Promise<T>
  /** Applies the server's response to the copy. */
  follow(state: TaskOfflineState, answer: T): TaskOfflineState
  /** The caller's result after a response, from the copy, so that it includes later pending changes. */
  shown?(state: TaskOfflineState, answer: T): T
  /** The caller's result if the change is queued. */
  local(state: TaskOfflineState, id: string): T
  /** Applies the queued change to the copy, if `tasksAfter` and `habitsAfter` aren't sufficient. */
  apply?(state: TaskOfflineState, id: string): TaskOfflineState
}

interface Read<T> {
  /** `clientKeys`: keys of pending creations, which the response may already contain. */
  ask(clientKeys: readonly string[]): Promise<T>
  keep(state: TaskOfflineState, answer: T): TaskOfflineState
  /** The caller's result, from the copy. */
  show(state: TaskOfflineState, answer?: T): T
  hasCopy(state: TaskOfflineState): boolean
  /** Whether the copy contains the requested data. By default, any existing copy does. */
  isKnown?(state: TaskOfflineState): boolean
}

export type TaskSending = ReturnType<typeof createTaskSending>

export function createTaskSending(server: ServerMembers, options: TaskOfflineOptions) {
  function scopeNow(): TaskScope {
    return {
      server: options.getServerUrl(),
      user: getTaskOfflineUserId(),
      workspace: options.getWorkspaceId() || personalWorkspace,
      owner: getOfflineScope(),
    }
  }

  let running: Promise<void> | undefined
  let isRetrying = false
  let failures = 0

  /** Sends the pending changes of all spaces. Never rejects: changes that can't be sent stay queued. */
  function flush(): Promise<void> {
    if (!isOnline()) return Promise.resolve()
    const scope = scopeNow()
    function isCurrent(): boolean {
      const now = scopeNow()
      return isOnline() && now.server === scope.server && now.user === scope.user
    }
    running ??= replayTaskQueues(server, scope, isCurrent)
      .then(async () => {
        const send = () => sendWaitingPlans(resolveTaskId, server.createTaskReminder)
        if (isCurrent()) await withWindowLock('sorna-task-plans', send)
      })
      .catch((error) => console.error('[task-offline] replay failed', error))
      .finally(() => {
        running = undefined
        // The browser may be online while the server is not: no event would trigger a retry.
        const isWaiting = loadTaskOfflineState(scope).queue.some(({ blocked }) => !blocked)
        failures = isWaiting || listWaitingPlans().length > 0 ? failures + 1 : 0
        if (failures > 0) retryLater()
      })
    return running
  }

  /** Retries with increasing delays, because on a bad connection the next attempt may succeed. */
  function retryLater(): void {
    if (isRetrying) return
    isRetrying = true
    const retry = () => {
      isRetrying = false
      void flush()
    }
    setTimeout(retry, retryDelay(failures))
  }

  /** Server ids of records that were created while other requests were pending. */
  const madeHere: Record<string, string> = {}

  function change(
    scope: TaskScope,
    next: (state: TaskOfflineState) => TaskOfflineState,
    strict = false,
  ): TaskOfflineState {
    const state = next(loadTaskOfflineState(scope))
    saveTaskOfflineState(scope, state, strict)
    return state
  }

  /** Sends a change directly, or queues it if the record has pending changes or the server can't be reached. */
  async function write<T>({ op, direct, follow, shown, local, apply }: Write<T>): Promise<T> {
    const scope = scopeNow()
    const before = loadTaskOfflineState(scope)
    const id = resolveMappedId(before.idMap, op.entityId)
    const isCreation = op.kind.endsWith('.create')
    const parentId = resolveMappedId(before.idMap, String(op.data?.parentId ?? ''))
    const mustFollow =
      isLocalEntityId(parentId) ||
      (!isCreation &&
        (isLocalEntityId(id) ||
          before.queue.some((one) => !one.blocked && resolveMappedId(before.idMap, one.entityId) === id)))
    let waiting = { ...op, entityId: isCreation ? op.entityId : id }
    if (isOnline() && !mustFollow) {
      const without = (state: TaskOfflineState) => ({ ...state, queue: state.queue.filter(({ id }) => id !== op.id) })
      change(scope, (state) => ({ ...state, queue: [...state.queue, { ...waiting, ...underWay }] }))
      try {
        const answer = await direct(id)
        if (isCreation) madeHere[op.entityId] = (answer as { id: string }).id
        const state = change(scope, (fresh) =>
          withPendingOps(follow(withoutRefused(withoutMade(without(fresh), op), id, op), answer), scope.workspace),
        )
        if (state.queue.some(({ blocked }) => !blocked)) void flush()
        return shown?.(state, answer) ?? answer
      } catch (error) {
        if (classifyFailure(error) === 'rejected' && !isNotAboutTheChange(error)) {
          const isClosed = op.kind === 'task.update' && (await isWorkspaceClosed(scope.workspace, error))
          change(
            scope,
            (state) => ({ ...state, queue: [...without(state).queue, ...(isClosed ? [waiting] : [])] }),
            isClosed,
          )
          if (isClosed) void leaveClosedSpaces()
          throw error
        }
        // The server may have stored it despite the error: the retry uses the same key.
        waiting = { ...waiting, ...(isCreation ? { sent: true } : { isTried: true }) }
      }
    }
    const state = change(
      scope,
      (fresh) => {
        const known = { idMap: fresh.idMap, workspace: scope.workspace }
        const applied = apply?.(fresh, id) ?? {
          ...fresh,
          tasks: tasksAfter(fresh.tasks, waiting, { ...known, known: fresh.tasks }),
          habits: habitsAfter(fresh.habits, waiting, { ...known, known: fresh.habits }),
        }
        // Keeps its position in the queue, before changes made since.
        const place = fresh.queue.findIndex((one) => one.id === op.id)
        const [earlier, later] =
          place === -1 ? [fresh.queue, []] : [fresh.queue.slice(0, place), fresh.queue.slice(place + 1)]
        const queue = [...enqueue(earlier, waiting, !areOtherPagesOpen()), ...later]
        return later.length > 0 ? withPendingOps({ ...applied, queue }, scope.workspace) : { ...applied, queue }
      },
      true,
    )
    if (mustFollow) void flush()
    else retryLater()
    return local(state, id)
  }

  async function read<T>({ ask, keep, show, hasCopy, isKnown }: Read<T>): Promise<T> {
    const scope = scopeNow()
    // The response may lack changes that are sent during the request.
    const asked = loadTaskOfflineState(scope)
    // Every retry reloads all lists, so these reloads must not trigger another flush.
    if (asked.queue.length > 0 && !isRetrying) await Promise.race([flush(), wait(flushTimeout)])
    try {
      const making = loadTaskOfflineState(scope)
        .queue.filter(({ kind }) => kind.endsWith('.create'))
        .slice(0, maxAskedFor)
      const answer = await rejectIfServerOffline(runInWorkspace(scope.workspace, () => ask(making.map(({ id }) => id))))
      const state = loadTaskOfflineState(scope)
      const since = [...asked.queue.filter((op) => !state.queue.some(({ id }) => id === op.id)), ...state.queue]
      const idMap = { ...state.idMap, ...idsOfMade(making, answer) }
      const kept = { ...keep(state, answer), idMap: { ...madeHere, ...idMap } }
      const next = { ...withPendingOps(kept, scope.workspace, since), idMap }
      saveTaskOfflineState(scope, next)
      return show(next, answer)
    } catch (error) {
      const state = loadTaskOfflineState(scope)
      if ((!hasCopy(state) && state.updatedAt === 0) || isKnown?.(state) === false) throw error
      return show(withPendingOps(state, scope.workspace))
    }
  }

  async function remove<T>(
    kind: 'task.delete' | 'habit.delete',
    id: string,
    direct: (id: string, age: number) => Promise<T>,
    queuedAt = Date.now(),
  ): Promise<T | { success: true }> {
    const scope = scopeNow()
    const before = loadTaskOfflineState(scope)
    const serverId = resolveMappedId(before.idMap, id)
    const isSending = before.queue.some(
      (op) => !canAmendOp(op) && resolveMappedId(before.idMap, op.entityId) === serverId,
    )
    if (!afterDeletion(before, kind, id).isUnsent && isOnline() && !isLocalEntityId(serverId) && !isSending) {
      try {
        const answer = await direct(serverId, ageOf({ queuedAt })).catch(unlessGone)
        change(scope, (state) => afterDeletion(state, kind, id).state)
        return answer ?? { success: true }
      } catch (error) {
        if (classifyFailure(error) === 'rejected') throw error
      }
    }
    change(
      scope,
      (state) => {
        const { state: next, isUnsent } = afterDeletion(state, kind, id)
        return isUnsent ? next : { ...next, queue: [...next.queue, newOp(kind, serverId, { queuedAt })] }
      },
      true,
    )
    retryLater()
    return { success: true }
  }

  /** Returns a function that maps local ids to server ids, as currently known. */
  function readTaskIds(): (id: string) => string {
    const { idMap } = loadTaskOfflineState(scopeNow())
    return (id) => resolveMappedId(idMap, id)
  }

  const resolveTaskId = (id: string) => readTaskIds()(id)

  return { scopeNow, flush, change, write, read, remove, readTaskIds, resolveTaskId }
}

/** Removes the local record, which a list loaded during the creation would show next to the server's one. */
function withoutMade(state: TaskOfflineState, { entityId }: TaskOfflineOp): TaskOfflineState {
  if (!isLocalEntityId(entityId)) return state
  const isOther = ({ id }: { id: string }) => id !== entityId
  return { ...state, tasks: state.tasks.filter(isOther), habits: state.habits.filter(isOther) }
}

/** Removes fields from rejected changes that a later change has set. */
function withoutRefused(state: TaskOfflineState, id: string, op: TaskOfflineOp): TaskOfflineState {
  if (op.kind !== 'task.update' && op.kind !== 'habit.update') return state
  const queue = state.queue.flatMap((one) => {
    if (!one.blocked || one.kind !== op.kind || resolveMappedId(state.idMap, one.entityId) !== id) return one
    const given = {
      ...op.data,
      ...('description' in (op.data ?? {}) && { descriptionBase: '', descriptionWriter: '' }),
    }
    const data = Object.fromEntries(Object.entries(one.data ?? {}).filter(([name]) => !(name in given)))
    return Object.keys(withoutMergeMetadata(data)).length > 0 ? { ...one, data } : []
  })
  return { ...state, queue }
}

const isOnline = () => typeof navigator === 'undefined' || navigator.onLine !== false

/** Finds server ids of pending creations by their keys, for lists that arrive before the creation response. */
function idsOfMade(making: readonly TaskOfflineOp[], answer: unknown): Record<string, string> {
  if (making.length === 0 || !Array.isArray(answer)) return {}
  const localIds = new Map(making.map(({ id, entityId }) => [id, entityId]))
  const made = (answer as { id: string; clientKey?: string }[]).flatMap(({ id, clientKey = '' }) => {
    const localId = localIds.get(clientKey)
    return localId ? [[localId, id] as const] : []
  })
  return Object.fromEntries(made)
}
