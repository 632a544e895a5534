import type { HabitChange, HabitCheckin, HabitStats } from '@/api/routes/habits'
import type { Task, TaskChange, TaskFilter, TaskReminder, TaskStats, TaskUpdateResult } from '@/api/routes/tasks'
import { inWorkspace, personalWorkspace } from '@/api/session'
import { nextStep } from '@/api/steps'
import { t } from '@/i18n'
import { dateKeyFromToday, localMoment } from '@/lib/dateKeys'
import { messageOf } from '@/lib/errors'
import { randomUuid } from '@/lib/randomUuid'
import { wait } from '@/lib/wait'
import { getOfflineScope, inOneWindow, isServerAway, lendRoom } from '@/offline'
import { withoutOrigin } from '../model/fields'
import { computeTaskStats, matchesTaskFilter } from '../model/filter'
import { takeInTasks, upsertById, upsertTask } from '../model/lists'
import { isDone } from '../model/tree'
import {
  afterDeletion,
  applyLocalCheckin,
  buildLocalCheckin,
  enqueue,
  habitsAfter,
  newOp,
  tasksAfter,
  withOrphan,
  withWaiting,
} from './changes'
import type { TaskOfflineOp } from './changesHere'
import { orphanIdOf } from './orphans'
import { dropPlanCopies, listWaitingPlans, sendWaitingPlans } from './planning'
import { ageOf, isNotAboutTheChange, isWrittenSince, replayTaskQueues, type ServerMembers, unlessGone } from './replay'
import {
  getTaskOfflineUserId,
  isLocalEntityId,
  isStillOurs,
  isUnderWay,
  loadTaskOfflineState,
  type OfflineHabit,
  resolveMappedId,
  saveTaskOfflineState,
  shrinkTaskCopies,
  type TaskOfflineState,
  type TaskScope,
  underWay,
  waitingScopes,
} from './state'
import '../texts'

export interface TaskOfflineOptions {
  getServerUrl(): string
  getWorkspaceId(): string
}

/** What the server refused: somebody has to try it again or to let it go. */
export interface RefusedChange {
  id: string
  kind: TaskOfflineOp['kind']
  title: string
  message: string
  /** The description that it brings. */
  text: string
  /** Others have deleted the task: trying again makes a new one. */
  isOrphan: boolean
}

export type TaskOffline = ReturnType<typeof createTaskOfflineMembers>

/** A read doesn't wait longer for what is on its way. */
const flushTimeout = 3000
const retryDelay = 20_000
const maxReadAhead = 1000
/** An address holds no more keys. */
const maxAskedFor = 100

/** Fourteen members of `api` that also work without the server, made from those that only ask it. */
export function createTaskOfflineMembers(server: ServerMembers, options: TaskOfflineOptions) {
  lendRoom(dropPlanCopies)
  lendRoom(shrinkTaskCopies)

  function scopeNow(): TaskScope {
    return {
      server: options.getServerUrl(),
      user: getTaskOfflineUserId(),
      workspace: options.getWorkspaceId() || personalWorkspace,
      owner: getOfflineScope(),
    }
  }

  let running: Promise<void> | undefined
  let again: ReturnType<typeof setTimeout> | undefined

  /** Sends what waits, in every space of the user. Never fails: what could not be sent goes on waiting. */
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
        if (isCurrent()) await inOneWindow('sorna-task-plans', send)
      })
      .catch((error) => console.error('[task-offline] replay failed', error))
      .finally(() => {
        running = undefined
        // The browser says "online" although the server is away: nothing else would ask again.
        const isWaiting = loadTaskOfflineState(scope).queue.some(({ blocked }) => !blocked)
        if (isWaiting || listWaitingPlans().length > 0) retryLater()
      })
    return running
  }

  function retryLater(): void {
    clearTimeout(again)
    again = setTimeout(flush, retryDelay)
  }

  /** The server's ids of what this page has made while answers to other questions were on their way. */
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

  interface Write<T> {
    op: TaskOfflineOp
    /** With the server's id. */
    direct(id: string): Promise<T>
    /** What the server's answer means for the copy. */
    follow(state: TaskOfflineState, answer: T): TaskOfflineState
    /** What the caller gets when it has to wait. */
    local(state: TaskOfflineState, id: string): T
    apply?(state: TaskOfflineState, id: string): TaskOfflineState
  }

  /** Straight to the server, unless something of the same thing waits already or the server can't be reached. */
  async function write<T>({ op, direct, follow, local, apply }: Write<T>): Promise<T> {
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
          withWaiting(follow(withoutRefused(withoutMade(without(fresh), op), id, op), answer), scope.workspace),
        )
        if (state.queue.some(({ blocked }) => !blocked)) void flush()
        return answer
      } catch (error) {
        change(scope, without)
        if (!isServerAway(error) && !isNotAboutTheChange(error)) throw error
        // It may be stored all the same: the next attempt brings the same key.
        if (isCreation) waiting = { ...waiting, sent: true }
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
        return { ...applied, queue: enqueue(fresh.queue, waiting) }
      },
      true,
    )
    if (mustFollow) void flush()
    else retryLater()
    return local(state, id)
  }

  /** A list that was read while the thing was being made may hold it twice: as this device and as the server know it. */
  function withoutMade(state: TaskOfflineState, { entityId }: TaskOfflineOp): TaskOfflineState {
    if (!isLocalEntityId(entityId)) return state
    const isOther = ({ id }: { id: string }) => id !== entityId
    return { ...state, tasks: state.tasks.filter(isOther), habits: state.habits.filter(isOther) }
  }

  /** A refused change that somebody has since made in another way no longer has a say in those fields. */
  function withoutRefused(state: TaskOfflineState, id: string, op: TaskOfflineOp): TaskOfflineState {
    if (op.kind !== 'task.update' && op.kind !== 'habit.update') return state
    const queue = state.queue.flatMap((one) => {
      if (!one.blocked || one.kind !== op.kind || resolveMappedId(state.idMap, one.entityId) !== id) return one
      const given = {
        ...op.data,
        ...('description' in (op.data ?? {}) && { descriptionBase: '', descriptionWriter: '' }),
      }
      const left = Object.entries(one.data ?? {}).filter(([name]) => !(name in given))
      return left.length > 0 ? { ...one, data: Object.fromEntries(left) } : []
    })
    return { ...state, queue }
  }

  interface Read<T> {
    /** `clientKeys`: of what is being made, and may stand in the answer. */
    ask(clientKeys: readonly string[]): Promise<T>
    /** Puts the answer into the copy. */
    keep(state: TaskOfflineState, answer: T): TaskOfflineState
    /** What the caller gets, from the copy. */
    show(state: TaskOfflineState, answer?: T): T
    hasCopy(state: TaskOfflineState): boolean
  }

  async function read<T>({ ask, keep, show, hasCopy }: Read<T>): Promise<T> {
    const scope = scopeNow()
    // What is sent while the question is on its way may be missing in the answer.
    const asked = loadTaskOfflineState(scope)
    if (asked.queue.length > 0) await Promise.race([flush(), wait(flushTimeout)])
    try {
      const making = loadTaskOfflineState(scope)
        .queue.filter(({ kind }) => kind.endsWith('.create'))
        .slice(0, maxAskedFor)
      const answer = await inWorkspace(scope.workspace, () => ask(making.map(({ id }) => id)))
      const state = loadTaskOfflineState(scope)
      const since = [...asked.queue.filter((op) => !state.queue.some(({ id }) => id === op.id)), ...state.queue]
      const idMap = { ...state.idMap, ...idsOfMade(making, answer) }
      const kept = { ...keep(state, answer), idMap: { ...madeHere, ...idMap } }
      const next = { ...withWaiting(kept, scope.workspace, since), idMap }
      saveTaskOfflineState(scope, next)
      return show(next, answer)
    } catch (error) {
      const state = loadTaskOfflineState(scope)
      if (!hasCopy(state) && state.updatedAt === 0) throw error
      return show(withWaiting(state, scope.workspace))
    }
  }

  const hasTasks = ({ tasks, queue }: TaskOfflineState) => tasks.length + queue.length > 0
  const hasHabits = ({ habits, queue }: TaskOfflineState) => habits.length + queue.length > 0
  const waitsForTasks = ({ queue }: TaskOfflineState) => queue.some(({ kind }) => kind.startsWith('task.'))

  function updateOp(id: string, data: Record<string, unknown>): Write<TaskUpdateResult> {
    const { tasks, idMap } = loadTaskOfflineState(scopeNow())
    const name = tasks.find((task) => task.id === resolveMappedId(idMap, id))?.title
    return {
      op: newOp('task.update', id, { data, name }),
      direct: (serverId) => server.updateTask(serverId, data),
      follow: putTasks,
      // Some are shown that the copy lacks, such as those of a plan: their change waits all the same.
      local: ({ tasks }, localId) => ({
        task: tasks.find((task) => task.id === localId) ?? ({ ...withoutOrigin(data), id: localId } as Task),
        generatedTask: null,
      }),
    }
  }

  const members = {
    getTasks: (filter: TaskFilter = 'all', noteId?: string, projectId?: string) =>
      read<Task[]>({
        ask: (clientKeys) => server.getTasks('all', undefined, undefined, clientKeys),
        keep: (state, tasks) => ({ ...state, tasks }),
        show: ({ tasks }) =>
          tasks.filter(
            (task) =>
              (!noteId || task.noteId === noteId) &&
              (!projectId || task.projectId === projectId) &&
              matchesTaskFilter(task, filter, localMoment()),
          ),
        hasCopy: hasTasks,
      }),

    getTaskStats: () =>
      read<TaskStats>({
        ask: () => server.getTaskStats(),
        keep: (state, taskStats) => ({ ...state, taskStats }),
        show: (state, answer) =>
          answer && !waitsForTasks(state) ? answer : computeTaskStats(state.tasks, localMoment()),
        hasCopy: hasTasks,
      }),

    createTask(data: Parameters<ServerMembers['createTask']>[0]): Promise<Task> {
      const op = newOp('task.create', `local-task:${randomUuid()}`, { data: { ...data } })
      return write<Task>({
        op,
        direct() {
          const { idMap } = loadTaskOfflineState(scopeNow())
          const parentId = data.parentId && resolveMappedId(idMap, data.parentId)
          return server.createTask({ ...data, ...(parentId && { parentId }), clientKey: op.id } as typeof data)
        },
        follow: (state, task) => ({ ...state, tasks: upsertTask(state.tasks, task) }),
        local: ({ tasks }) => findTask(tasks, op.entityId),
      })
    },

    updateTask: (id: string, data: Parameters<ServerMembers['updateTask']>[1]) =>
      write(updateOp(id, { ...withSteps(data) })),

    /** `isCompleted`: the state that is wanted, so that a tick made elsewhere is never taken back. */
    async toggleTask(id: string, isCompleted?: boolean): Promise<TaskUpdateResult> {
      const { tasks, idMap } = loadTaskOfflineState(scopeNow())
      const task = tasks.find((one) => one.id === id || one.id === resolveMappedId(idMap, id))
      if (!task && isCompleted === undefined) return server.toggleTask(id)
      const isWanted = isCompleted ?? !(task && isDone(task))
      return write(updateOp(id, { isCompleted: isWanted ? 1 : 0, status: isWanted ? 'done' : 'todo' }))
    },

    deleteTask: (id: string, age = 0) => remove('task.delete', id, server.deleteTask, Date.now() - age),

    getHabits: (includeArchived = false, date?: string) =>
      read<OfflineHabit[]>({
        ask: () => server.getHabits(true, date),
        keep: (state, habits) => ({ ...state, habits }),
        show: ({ habits }) => habits.filter(({ archivedAt }) => includeArchived || !archivedAt),
        hasCopy: hasHabits,
      }),

    getHabitStats: (includeArchived = false, date?: string) =>
      read<HabitStats>({
        ask: () => server.getHabitStats(includeArchived, date),
        keep: (state, habitStats) => ({ ...state, habitStats }),
        show: (state, answer) => answer ?? statsOf(state, includeArchived),
        hasCopy: hasHabits,
      }),

    getHabitCheckinLog: (range: Parameters<ServerMembers['getHabitCheckinLog']>[0] = {}) =>
      read<HabitCheckin[]>({
        ask: () => server.getHabitCheckinLog(range),
        keep: (state, rows) => ({
          ...state,
          checkins: rows.reduce((checkins, row) => upsertById(checkins, row), state.checkins),
        }),
        show: ({ checkins }) =>
          checkins
            .filter(
              ({ checkinDate, habitArchivedAt }) =>
                (!range.from || checkinDate >= range.from) &&
                (!range.to || checkinDate <= range.to) &&
                (range.includeArchived !== false || !habitArchivedAt),
            )
            .sort((a, b) => (a.checkinDate < b.checkinDate ? 1 : -1)),
        hasCopy: ({ checkins, queue }) => checkins.length + queue.length > 0,
      }),

    createHabit(data: Parameters<ServerMembers['createHabit']>[0]) {
      const op = newOp('habit.create', `local-habit:${randomUuid()}`, { data: { ...data } })
      return write<OfflineHabit>({
        op,
        direct: () => server.createHabit({ ...data, clientKey: op.id } as typeof data),
        follow: putHabit,
        local: ({ habits }) => findHabit(habits, op.entityId),
      })
    },

    updateHabit(id: string, data: Parameters<ServerMembers['updateHabit']>[1]) {
      const change = withSteps(data)
      return write<OfflineHabit>({
        op: newOp('habit.update', id, { data: { ...change } }),
        direct: (serverId) => server.updateHabit(serverId, change),
        follow: putHabit,
        local: ({ habits }, localId) => findHabit(habits, localId),
      })
    },

    archiveHabit: (id: string, archived = true) =>
      write<OfflineHabit>({
        op: newOp('habit.archive', id, { archived }),
        direct: (serverId) => server.archiveHabit(serverId, archived),
        follow: putHabit,
        local: ({ habits }, localId) => findHabit(habits, localId),
      }),

    deleteHabit: (id: string) => remove('habit.delete', id, (serverId) => server.deleteHabit(serverId)),

    checkInHabit(id: string, data: Parameters<ServerMembers['checkInHabit']>[1]): Promise<HabitCheckin> {
      const dated = { ...data, checkinDate: data.checkinDate || dateKeyFromToday(), step: nextStep() }
      let made: HabitCheckin | undefined
      return write<HabitCheckin>({
        op: newOp('habit.checkin', id, { data: dated }),
        direct: (serverId) => server.checkInHabit(serverId, dated),
        follow: (state, checkin) => applyLocalCheckin(state, checkin.habitId, checkin),
        apply(state, localId) {
          const checkin = buildLocalCheckin(findHabit(state.habits, localId), dated)
          made = checkin
          return applyLocalCheckin(state, localId, checkin)
        },
        local: () => made as HabitCheckin,
      })
    },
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
      (op) => !isStillOurs(op) && resolveMappedId(before.idMap, op.entityId) === serverId,
    )
    if (!afterDeletion(before, kind, id).isUnsent && isOnline() && !isLocalEntityId(serverId) && !isSending) {
      try {
        const answer = await direct(serverId, ageOf({ queuedAt })).catch(unlessGone)
        change(scope, (state) => afterDeletion(state, kind, id).state)
        return answer ?? { success: true }
      } catch (error) {
        if (!isServerAway(error)) throw error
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

  /**
   * Deletes tasks after a while, in which they are gone for every list and can be had back. Should the page end before,
   * the next one deletes them. In the end it says why some have stayed.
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
    return { undo, isOver }
  }

  const isCreationOf = (taskId: string) => (op: TaskOfflineOp) => op.kind === 'task.create' && op.entityId === taskId

  /** Reminders and pictures of a task that the server doesn't know yet wait with it. */
  function keepWithNewTask(taskId: string, add: (op: TaskOfflineOp) => TaskOfflineOp): boolean {
    const scope = scopeNow()
    const isItsCreation = isCreationOf(taskId)
    if (!loadTaskOfflineState(scope).queue.some(isItsCreation)) return false
    change(
      scope,
      (state) => {
        const queue = state.queue.map((op) => (isItsCreation(op) ? add(op) : op))
        const activeReminderCount = queue.find(isItsCreation)?.reminders?.length ?? 0
        const tasks = state.tasks.map((task) => (task.id === taskId ? { ...task, activeReminderCount } : task))
        return { ...state, tasks, queue }
      },
      true,
    )
    return true
  }

  function localReminder(taskId: string, offsetMinutes: number): TaskReminder {
    return {
      id: `local-reminder:${taskId}:${offsetMinutes}`,
      taskId,
      offsetMinutes,
      enabled: 1,
      snoozedUntil: null,
    }
  }

  const extras = {
    async createTaskReminder(taskId: string, offsetMinutes: number): Promise<TaskReminder> {
      const isKept = keepWithNewTask(taskId, (op) => ({
        ...op,
        reminders: [...new Set([...(op.reminders ?? []), offsetMinutes])],
      }))
      if (!isKept) return server.createTaskReminder(resolveTaskId(taskId), offsetMinutes)
      return localReminder(taskId, offsetMinutes)
    },
    async getTaskReminders(taskId: string): Promise<TaskReminder[]> {
      const creation = loadTaskOfflineState(scopeNow()).queue.find(isCreationOf(taskId))
      if (!creation) return server.getTaskReminders(resolveTaskId(taskId))
      return (creation.reminders ?? []).map((offset) => localReminder(taskId, offset))
    },
    async bindPicture(pictureId: string, taskId: string): Promise<unknown> {
      const isKept = keepWithNewTask(taskId, (op) => ({ ...op, pictures: [...(op.pictures ?? []), pictureId] }))
      return isKept ? { success: true } : server.bindPicture(pictureId, resolveTaskId(taskId))
    },
  }

  /** Gives the server's ids of what this device has made, as they are known now. */
  function readTaskIds(): (id: string) => string {
    const { idMap } = loadTaskOfflineState(scopeNow())
    return (id) => resolveMappedId(idMap, id)
  }

  const resolveTaskId = (id: string) => readTaskIds()(id)

  /** Changes that the server has refused, in all that is open now. */
  function listRefused(): RefusedChange[] {
    const { queue, tasks, habits, idMap } = loadTaskOfflineState(scopeNow())
    const titles = new Map([...tasks, ...habits].map(({ id, title }) => [id, title]))
    return queue
      .filter(({ blocked }) => blocked)
      .map(({ id, kind, entityId, data, name, isOrphan = false, lastError = '' }) => ({
        id,
        kind,
        title: String(
          data?.title || titles.get(resolveMappedId(idMap, entityId)) || titles.get(entityId) || name || '',
        ),
        message: isOrphan ? t('tasks.deletedMeanwhile') : lastError,
        text: String(data?.description ?? ''),
        isOrphan,
      }))
  }

  function retry(opId: string): Promise<void> {
    const again = (op: TaskOfflineOp) =>
      op.isOrphan ? newOp(op.kind, op.entityId, { data: op.data ?? {} }) : { ...op, blocked: false, retryCount: 0 }
    const scope = scopeNow()
    change(
      scope,
      (state) =>
        withWaiting({ ...state, queue: state.queue.map((op) => (op.id === opId ? again(op) : op)) }, scope.workspace),
      true,
    )
    return flush()
  }

  /** What somebody writes in a task that others have deleted. */
  function keepOrphan(task: Task, written: TaskChange): void {
    change(scopeNow(), (state) => ({ ...state, queue: withOrphan(state.queue, task, written) }), true)
  }

  const restoreOrphan = (taskId: string) => retry(orphanIdOf(taskId))

  /** The refused change goes, and with a refused creation all that builds on it. */
  function discard(opId: string): void {
    change(
      scopeNow(),
      (state) => {
        const op = state.queue.find(({ id }) => id === opId)
        if (!op) return state
        const left = { ...state, queue: state.queue.filter((one) => one !== op) }
        if (!op.kind.endsWith('.create')) return left
        return afterDeletion(left, op.kind === 'task.create' ? 'task.delete' : 'habit.delete', op.entityId).state
      },
      true,
    )
  }

  /** Tasks that came one by one are kept like those of a list. `gone`: those that the server no longer has. */
  function keepRead(found: readonly Task[], gone: ReadonlySet<string>): void {
    const scope = scopeNow()
    change(scope, (state) => {
      const here = found.filter(({ workspaceId }) => (workspaceId ?? personalWorkspace) === scope.workspace)
      return withWaiting({ ...state, tasks: takeInTasks(state.tasks, here, gone) }, scope.workspace)
    })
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

  return {
    members,
    extras,
    deleteLater,
    flush,
    readAhead,
    keepRead,
    isWaiting,
    pending,
    readTaskIds,
    resolveTaskId,
    listRefused,
    retry,
    discard,
    keepOrphan,
    restoreOrphan,
  }
}

/** However often the change is sent, and by whom. */
function withSteps<T extends TaskChange | HabitChange>(change: T): T {
  return {
    ...(change.title !== undefined && { titleStep: nextStep() }),
    ...('description' in change && { descriptionStep: nextStep() }),
    ...change,
  }
}

const isOnline = () => typeof navigator === 'undefined' || navigator.onLine !== false

/** A list may overtake the answers to creations: by their keys it tells the server's ids of what it holds already. */
function idsOfMade(making: readonly TaskOfflineOp[], answer: unknown): Record<string, string> {
  if (making.length === 0 || !Array.isArray(answer)) return {}
  const localIds = new Map(making.map(({ id, entityId }) => [id, entityId]))
  const made = (answer as { id: string; clientKey?: string }[]).flatMap(({ id, clientKey = '' }) => {
    const localId = localIds.get(clientKey)
    return localId ? [[localId, id] as const] : []
  })
  return Object.fromEntries(made)
}

function putTasks(state: TaskOfflineState, { task, generatedTask }: TaskUpdateResult): TaskOfflineState {
  const tasks = upsertTask(state.tasks, task)
  return { ...state, tasks: generatedTask ? upsertTask(tasks, generatedTask) : tasks }
}

function putHabit(state: TaskOfflineState, habit: OfflineHabit): TaskOfflineState {
  return { ...state, habits: upsertById(state.habits, habit) }
}

function findTask(tasks: readonly Task[], id: string): Task {
  const task = tasks.find((one) => one.id === id)
  if (!task) throw new Error(t('tasks.notKept'))
  return task
}

function findHabit(habits: readonly OfflineHabit[], id: string): OfflineHabit {
  const habit = habits.find((one) => one.id === id)
  if (!habit) throw new Error(t('tasks.habitNotKept'))
  return habit
}

function statsOf({ habits, habitStats, checkins }: TaskOfflineState, includeArchived: boolean): HabitStats {
  const habitCount = habits.filter(({ archivedAt }) => includeArchived || !archivedAt).length
  if (habitStats) return { ...habitStats, habitCount }
  const count = (status: string) => checkins.filter((checkin) => checkin.status === status).length
  return {
    totalCheckins: checkins.length,
    checkinDays: new Set(checkins.map(({ checkinDate }) => checkinDate)).size,
    currentStreak: 0,
    successCount: count('success'),
    partialCount: count('partial'),
    failureCount: count('failure'),
    habitCount,
  }
}
