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
import { afterDeletion, applyToHabits, applyToTasks, enqueue, newOp, replaceLocalId, withPendingOps } from './changes'
import { listQueuedPlanChanges, sendQueuedPlanChanges } from './planning'
import { ageOf, ignoreNotFound, isUnrelatedError, replayTaskQueues, type ServerApi } from './replay'
import {
  getTaskOfflineUserId,
  isLocalEntityId,
  loadTaskOfflineState,
  resolveMappedId,
  saveTaskOfflineState,
  sendingFields,
  type TaskOfflineState,
  type TaskScope,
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
const maxClientKeys = 100

export interface Write<T> {
  op: TaskOfflineOp
  /** Sends the change; `id` is the server's id. */
  send(id: string): Promise<T>
  applyResponse(state: TaskOfflineState, answer: T): TaskOfflineState
  /** The caller's result after a response, from the copy, so that it includes later pending changes. */
  toResult?(state: TaskOfflineState, answer: T): T
  /** The caller's result if the change is queued. */
  toLocalResult(state: TaskOfflineState, id: string): T
  /** Applies the queued change to the copy, if `applyToTasks` and `applyToHabits` aren't sufficient. */
  applyLocally?(state: TaskOfflineState, id: string): TaskOfflineState
}

interface Read<T> {
  /** `clientKeys`: keys of pending creations, which the response may already contain. */
  request(clientKeys: readonly string[]): Promise<T>
  applyResponse(state: TaskOfflineState, answer: T): TaskOfflineState
  toResult(state: TaskOfflineState, answer?: T): T
  hasCopy(state: TaskOfflineState): boolean
  /** Whether the copy contains the requested data. By default, any existing copy does. */
  hasData?(state: TaskOfflineState): boolean
}

export type TaskSync = ReturnType<typeof createTaskSync>

export function createTaskSync(server: ServerApi, options: TaskOfflineOptions) {
  function getScope(): TaskScope {
    return {
      server: options.getServerUrl(),
      user: getTaskOfflineUserId(),
      workspace: options.getWorkspaceId() || personalWorkspace,
      owner: getOfflineScope(),
    }
  }

  let activeFlush: Promise<void> | undefined
  let isRetrying = false
  let failures = 0

  /** Sends the pending changes of all spaces. Never rejects: changes that can't be sent stay queued. */
  function flush(): Promise<void> {
    if (!isOnline()) return Promise.resolve()
    const scope = getScope()
    function isCurrent(): boolean {
      const now = getScope()
      return isOnline() && now.server === scope.server && now.user === scope.user
    }
    activeFlush ??= replayTaskQueues(server, scope, isCurrent)
      .then(async () => {
        const send = () => sendQueuedPlanChanges(resolveTaskId, server.createTaskReminder)
        if (isCurrent()) await withWindowLock('sorna-task-plans', send)
      })
      .catch((error) => console.error('[task-offline] replay failed', error))
      .finally(() => {
        activeFlush = undefined
        // The browser may be online while the server is not: no event would trigger a retry.
        const isWaiting = loadTaskOfflineState(scope).queue.some(({ blocked }) => !blocked)
        failures = isWaiting || listQueuedPlanChanges().length > 0 ? failures + 1 : 0
        if (failures > 0) retryLater()
      })
    return activeFlush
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
  async function write<T>({ op, send, applyResponse, toResult, toLocalResult, applyLocally }: Write<T>): Promise<T> {
    const scope = getScope()
    const before = loadTaskOfflineState(scope)
    const id = resolveMappedId(before.idMap, op.entityId)
    const isCreation = op.kind.endsWith('.create')
    const parentId = resolveMappedId(before.idMap, String(op.data?.parentId ?? ''))
    const mustQueue =
      isLocalEntityId(parentId) ||
      (!isCreation &&
        (isLocalEntityId(id) ||
          before.queue.some((one) => !one.blocked && resolveMappedId(before.idMap, one.entityId) === id)))
    let queuedOp = { ...op, entityId: isCreation ? op.entityId : id }
    if (isOnline() && !mustQueue) {
      const withoutOp = (state: TaskOfflineState) => ({ ...state, queue: state.queue.filter(({ id }) => id !== op.id) })
      change(scope, (state) => ({ ...state, queue: [...state.queue, { ...queuedOp, ...sendingFields }] }))
      try {
        const answer = await send(id)
        const state = change(scope, (fresh) => {
          const remaining = withoutSupersededFields(withoutOp(fresh), id, op)
          // A list loaded meanwhile shows the new record under its local id.
          const known = isCreation ? replaceLocalId(remaining, id, (answer as { id: string }).id) : remaining
          return withPendingOps(applyResponse(known, answer), scope.workspace)
        })
        if (state.queue.some(({ blocked }) => !blocked)) void flush()
        return toResult?.(state, answer) ?? answer
      } catch (error) {
        if (classifyFailure(error) === 'rejected' && !isUnrelatedError(error)) {
          const isClosed = op.kind === 'task.update' && (await isWorkspaceClosed(scope.workspace, error))
          change(
            scope,
            (state) => ({ ...state, queue: [...withoutOp(state).queue, ...(isClosed ? [queuedOp] : [])] }),
            isClosed,
          )
          if (isClosed) void leaveClosedSpaces()
          throw error
        }
        // The server may have stored it despite the error: the retry uses the same key.
        queuedOp = { ...queuedOp, ...(isCreation ? { sent: true } : { isTried: true }) }
      }
    }
    const state = change(
      scope,
      (fresh) => {
        const known = { idMap: fresh.idMap, workspace: scope.workspace }
        const applied = applyLocally?.(fresh, id) ?? {
          ...fresh,
          tasks: applyToTasks(fresh.tasks, queuedOp, { ...known, extra: fresh.tasks }),
          habits: applyToHabits(fresh.habits, queuedOp, { ...known, extra: fresh.habits }),
        }
        // Keeps its position in the queue, before changes made since.
        const position = fresh.queue.findIndex((one) => one.id === op.id)
        const [earlier, later] =
          position === -1 ? [fresh.queue, []] : [fresh.queue.slice(0, position), fresh.queue.slice(position + 1)]
        const queue = [...enqueue(earlier, queuedOp, !areOtherPagesOpen()), ...later]
        return later.length > 0 ? withPendingOps({ ...applied, queue }, scope.workspace) : { ...applied, queue }
      },
      true,
    )
    if (mustQueue) void flush()
    else retryLater()
    // A list may have shown the new record under its server id, although the response to its creation was lost.
    return toLocalResult(state, resolveMappedId(state.idMap, id))
  }

  async function read<T>({ request, applyResponse, toResult, hasCopy, hasData }: Read<T>): Promise<T> {
    const scope = getScope()
    // The response may lack changes that are sent during the request.
    const before = loadTaskOfflineState(scope)
    // Every retry reloads all lists, so these reloads must not trigger another flush.
    if (before.queue.length > 0 && !isRetrying) await Promise.race([flush(), wait(flushTimeout)])
    try {
      const creations = loadTaskOfflineState(scope)
        .queue.filter(({ kind }) => kind.endsWith('.create'))
        .slice(0, maxClientKeys)
      const answer = await rejectIfServerOffline(
        runInWorkspace(scope.workspace, () => request(creations.map(({ id }) => id))),
      )
      const state = loadTaskOfflineState(scope)
      const pending = [...before.queue.filter((op) => !state.queue.some(({ id }) => id === op.id)), ...state.queue]
      const idMap = { ...state.idMap, ...findServerIds(creations, answer) }
      const next = withPendingOps({ ...applyResponse(state, answer), idMap }, scope.workspace, pending)
      saveTaskOfflineState(scope, next)
      return toResult(next, answer)
    } catch (error) {
      const state = loadTaskOfflineState(scope)
      if ((!hasCopy(state) && state.updatedAt === 0) || hasData?.(state) === false) throw error
      return toResult(withPendingOps(state, scope.workspace))
    }
  }

  async function remove<T>(
    kind: 'task.delete' | 'habit.delete',
    id: string,
    send: (id: string, age: number) => Promise<T>,
    queuedAt = Date.now(),
  ): Promise<T | { success: true }> {
    const scope = getScope()
    const before = loadTaskOfflineState(scope)
    const serverId = resolveMappedId(before.idMap, id)
    // An earlier change that arrives after the deletion would look like text in a task that others have deleted.
    const hasChanges = before.queue.some(
      (op) => op.kind !== kind && resolveMappedId(before.idMap, op.entityId) === serverId,
    )
    if (isOnline() && !isLocalEntityId(serverId) && !hasChanges) {
      try {
        const answer = await send(serverId, ageOf({ queuedAt })).catch(ignoreNotFound)
        change(scope, (state) => afterDeletion(state, kind, id).state)
        return answer ?? { success: true }
      } catch (error) {
        if (classifyFailure(error) === 'rejected') throw error
      }
    }
    change(
      scope,
      (state) => {
        const { state: next, wasNeverSent } = afterDeletion(state, kind, id)
        return wasNeverSent ? next : { ...next, queue: [...next.queue, newOp(kind, serverId, { queuedAt })] }
      },
      true,
    )
    retryLater()
    return { success: true }
  }

  /** Returns a function that maps local ids to server ids, as currently known. */
  function createIdResolver(): (id: string) => string {
    const { idMap } = loadTaskOfflineState(getScope())
    return (id) => resolveMappedId(idMap, id)
  }

  const resolveTaskId = (id: string) => createIdResolver()(id)

  return { getScope, flush, change, write, read, remove, createIdResolver, resolveTaskId }
}

/** Removes fields from rejected changes that a later change has set. */
function withoutSupersededFields(state: TaskOfflineState, id: string, op: TaskOfflineOp): TaskOfflineState {
  if (op.kind !== 'task.update' && op.kind !== 'habit.update') return state
  const queue = state.queue.flatMap((one) => {
    if (!one.blocked || one.kind !== op.kind || resolveMappedId(state.idMap, one.entityId) !== id) return one
    const newData = {
      ...op.data,
      ...('description' in (op.data ?? {}) && { descriptionBase: '', descriptionWriter: '' }),
    }
    const data = Object.fromEntries(Object.entries(one.data ?? {}).filter(([name]) => !(name in newData)))
    return Object.keys(withoutMergeMetadata(data)).length > 0 ? { ...one, data } : []
  })
  return { ...state, queue }
}

const isOnline = () => typeof navigator === 'undefined' || navigator.onLine !== false

/** Finds server ids of pending creations by their keys, for lists that arrive before the creation response. */
function findServerIds(creations: readonly TaskOfflineOp[], answer: unknown): Record<string, string> {
  if (creations.length === 0 || !Array.isArray(answer)) return {}
  const localIds = new Map(creations.map(({ id, entityId }) => [id, entityId]))
  const entries = (answer as { id: string; clientKey?: string }[]).flatMap(({ id, clientKey = '' }) => {
    const localId = localIds.get(clientKey)
    return localId ? [[localId, id] as const] : []
  })
  return Object.fromEntries(entries)
}
