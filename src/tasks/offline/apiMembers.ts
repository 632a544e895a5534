/*
 * Provides the task and habit calls of the server API in a form that also works offline. A read
 * names its request, how the answer enters the local state and how the result is derived from that
 * state. A write pairs an operation for the queue with a function that sends it and functions that
 * turn either the server's answer or the local state into the result. Entities created here start
 * with a local id, which is mapped to the server's id when it is needed.
 */
import type { HabitChange, HabitCheckin, HabitStats, NewCheckin } from '@/api/routes/habits'
import type { Task, TaskChange, TaskFilter, TaskStats, TaskUpdateResult } from '@/api/routes/tasks'
import type { UpdateMergeBase } from '@/api/updateBody'
import { nextWriteStamp } from '@/api/writeStamps'
import { t } from '@/i18n'
import { dateKeyFromToday, toLocalDateTime } from '@/lib/dateKeys'
import { randomUuid } from '@/lib/randomUuid'
import { withoutMergeMetadata } from '../model/fields'
import { computeTaskStats, matchesTaskFilter } from '../model/filter'
import { upsertById, upsertTask } from '../model/lists'
import { isDone } from '../model/tree'
import { applyLocalCheckin, buildLocalCheckin, newOp } from './changes'
import type { ServerApi } from './replay'
import {
  isLocalEntityId,
  loadTaskOfflineState,
  type OfflineHabit,
  resolveMappedId,
  type TaskOfflineState,
} from './state'
import type { TaskSync, Write } from './taskSync'
import '../texts'

export function createApiMembers(server: ServerApi, { getScope, write, read, remove }: TaskSync) {
  // A queued change counts as a copy too, even if no task is stored.
  const hasTasks = ({ tasks, queue }: TaskOfflineState) => tasks.length + queue.length > 0
  const hasHabits = ({ habits, queue }: TaskOfflineState) => habits.length + queue.length > 0
  /** Whether all habits were created on this device, which then has all of their check-ins. */
  const areCreatedHere = ({ habits }: TaskOfflineState) => habits.every(({ id }) => isLocalEntityId(id))
  const hasPendingTaskChanges = ({ queue }: TaskOfflineState) => queue.some(({ kind }) => kind.startsWith('task.'))

  // Describes a task update for the queue and for direct sending. Both toggling and editing use
  // it, so they share the same handling of results.
  function toUpdate(id: string, data: TaskChange, base: UpdateMergeBase<TaskChange>): Write<TaskUpdateResult> {
    const { tasks, idMap } = loadTaskOfflineState(getScope())
    // The caller may still use a local id after the copy has taken over the server's. The title is
    // stored with the operation as its name and is undefined for an unknown task.
    const name = tasks.find((task) => task.id === resolveMappedId(idMap, id))?.title
    return {
      op: newOp('task.update', id, { data: { ...data }, ...toStoredBase(base), name }),
      // Gets the id as an argument, because the id known at the time of the edit may be a local
      // one.
      send: (serverId) => server.updateTask(serverId, data, base),
      applyResponse: applyTaskUpdate,
      // Prefers the task in the local state to the one in the answer, and uses the answer if the
      // state doesn't have it.
      toResult: ({ tasks }, { task, generatedTask }) => ({
        task: tasks.find(({ id }) => id === task.id) ?? task,
        generatedTask,
      }),
      // The copy may lack a shown task, for example one from a day plan. Its change is queued as well.
      toLocalResult: ({ tasks }, localId) => ({
        task: tasks.find((task) => task.id === localId) ?? ({ ...withoutMergeMetadata(data), id: localId } as Task),
        generatedTask: null,
      }),
    }
  }

  return {
    getTasks: (filter: TaskFilter = 'all', noteId?: string, projectId?: string) =>
      read<Task[]>({
        // Requests all tasks whatever filter was asked for, because the answer replaces the stored
        // list. Requesting a part would drop the rest from the copy.
        request: (clientKeys) => server.getTasks('all', undefined, undefined, clientKeys),
        applyResponse: (state, tasks) => ({ ...state, tasks }),
        // Filters on the device, so the result follows the same rules with and without a
        // connection.
        toResult: ({ tasks }) =>
          tasks.filter(
            (task) =>
              (!noteId || task.noteId === noteId) &&
              (!projectId || task.projectId === projectId) &&
              matchesTaskFilter(task, filter, toLocalDateTime()),
          ),
        hasCopy: hasTasks,
      }),

    getTaskStats: () =>
      read<TaskStats>({
        request: () => server.getTaskStats(),
        applyResponse: (state, taskStats) => ({ ...state, taskStats }),
        // The server can't know about queued task changes. As soon as there is one, the numbers
        // are computed from the local tasks, even if an answer has arrived.
        toResult: (state, answer) =>
          answer && !hasPendingTaskChanges(state) ? answer : computeTaskStats(state.tasks, toLocalDateTime()),
        hasCopy: hasTasks,
      }),

    createTask(data: Parameters<ServerApi['createTask']>[0]): Promise<Task> {
      // The operation is made once, outside send, so each attempt carries the same id as its
      // clientKey.
      const op = newOp('task.create', `local-task:${randomUuid()}`, { data: { ...data } })
      return write<Task>({
        op,
        send() {
          // Reads the map at the time of sending. A parent that was itself created offline may
          // have received its server id since this call.
          const { idMap } = loadTaskOfflineState(getScope())
          const parentId = data.parentId && resolveMappedId(idMap, data.parentId)
          return server.createTask({ ...data, ...(parentId && { parentId }), clientKey: op.id } as typeof data)
        },
        applyResponse: (state, task) => ({ ...state, tasks: upsertTask(state.tasks, task) }),
        toLocalResult: ({ tasks }, localId) => findTask(tasks, localId),
      })
    },

    updateTask: (id: string, data: TaskChange, base: UpdateMergeBase<TaskChange>) =>
      write(toUpdate(id, withWriteStamps(data), base)),

    /** `isCompleted`: the intended state, so that a completion on another device isn't reverted. */
    async toggleTask(id: string, isCompleted?: boolean): Promise<TaskUpdateResult> {
      const { tasks, idMap } = loadTaskOfflineState(getScope())
      const task = tasks.find((one) => one.id === id || one.id === resolveMappedId(idMap, id))
      // With neither a local task nor an intended state there is nothing to derive the new state
      // from. The server has to toggle, and the change isn't queued.
      if (!task && isCompleted === undefined) return server.toggleTask(id)
      // An explicit state wins over the stored one. Without it, an open task becomes done and a
      // done one becomes open.
      const willBeDone = isCompleted ?? !(task && isDone(task))
      return write(toUpdate(id, { isCompleted: willBeDone ? 1 : 0, status: willBeDone ? 'done' : 'todo' }, 'one value'))
    },

    // Dates the deletion back by age in milliseconds: 5000 gives the time five seconds ago, 0
    // gives now.
    deleteTask: (id: string, age = 0) => remove('task.delete', id, server.deleteTask, Date.now() - age),

    getHabits: (includeArchived = false, date = dateKeyFromToday()) =>
      read<OfflineHabit[]>({
        // Includes archived habits in the request even if the caller doesn't want them, since the
        // answer replaces the stored list. They are filtered out of the result.
        request: () => server.getHabits(true, date),
        applyResponse: (state, habits) => ({ ...state, habits }),
        // A copy stored yesterday still holds yesterday's check-in. It is cleared unless its date
        // is the requested one.
        toResult: ({ habits }) =>
          habits
            .filter(({ archivedAt }) => includeArchived || !archivedAt)
            .map((habit) => (habit.todayCheckinDate === date ? habit : withoutCheckin(habit))),
        hasCopy: hasHabits,
      }),

    getHabitStats: (includeArchived = false, date?: string) =>
      read<HabitStats>({
        request: () => server.getHabitStats(includeArchived, date),
        applyResponse: (state, habitStats) => ({ ...state, habitStats }),
        // Uses the server's answer unchanged and falls back to the copy if there is none.
        toResult: (state, answer) => answer ?? statsOf(state, includeArchived),
        hasCopy: hasHabits,
        // An empty list of habits passes the second test as well, because every() is true for it.
        hasData: (state) => state.habitStats !== null || areCreatedHere(state),
      }),

    getHabitCheckinLog: (range: Parameters<ServerApi['getHabitCheckinLog']>[0] = {}) =>
      read<HabitCheckin[]>({
        request: () => server.getHabitCheckinLog(range),
        // Adds the rows to those already stored, so a request for a short range doesn't remove
        // older check-ins from the copy.
        applyResponse: (state, rows) => ({
          ...state,
          checkins: rows.reduce((checkins, row) => upsertById(checkins, row), state.checkins),
        }),
        // Both ends of the range are included, and the day keys compare correctly as strings.
        // Archived habits are left out just for an explicit false. The newest day comes first, and
        // sorting the filtered array leaves the state untouched.
        toResult: ({ checkins }) =>
          checkins
            .filter(
              ({ checkinDate, habitArchivedAt }) =>
                (!range.from || checkinDate >= range.from) &&
                (!range.to || checkinDate <= range.to) &&
                (range.includeArchived !== false || !habitArchivedAt),
            )
            .sort((a, b) => (a.checkinDate < b.checkinDate ? 1 : -1)),
        hasCopy: ({ checkins, queue }) => checkins.length + queue.length > 0,
        // An empty log is accepted as real data if the stored totals say there are no check-ins,
        // or if no habit comes from the server.
        hasData: (state) => state.checkins.length > 0 || state.habitStats?.totalCheckins === 0 || areCreatedHere(state),
      }),

    createHabit(data: Parameters<ServerApi['createHabit']>[0]) {
      const op = newOp('habit.create', `local-habit:${randomUuid()}`, { data: { ...data } })
      return write<OfflineHabit>({
        op,
        send: () => server.createHabit({ ...data, clientKey: op.id } as typeof data),
        applyResponse: applyHabit,
        toLocalResult: ({ habits }, localId) => findHabit(habits, localId),
      })
    },

    updateHabit(id: string, data: HabitChange, base: UpdateMergeBase<HabitChange>) {
      // The stamps are made once, so the queued operation and the direct request carry the same
      // ones.
      const change = withWriteStamps(data)
      return write<OfflineHabit>({
        op: newOp('habit.update', id, { data: { ...change }, ...toStoredBase(base) }),
        send: (serverId) => server.updateHabit(serverId, change, base),
        applyResponse: applyHabit,
        toLocalResult: ({ habits }, localId) => findHabit(habits, localId),
      })
    },

    archiveHabit: (id: string, archived = true) =>
      write<OfflineHabit>({
        op: newOp('habit.archive', id, { archived }),
        send: (serverId) => server.archiveHabit(serverId, archived),
        applyResponse: applyHabit,
        toLocalResult: ({ habits }, localId) => findHabit(habits, localId),
      }),

    deleteHabit: (id: string) => remove('habit.delete', id, (serverId) => server.deleteHabit(serverId)),

    checkInHabit(id: string, data: NewCheckin, base: UpdateMergeBase<NewCheckin>): Promise<HabitCheckin> {
      // Fixes the date now, so a check-in that is sent tomorrow still counts for today. An empty
      // date is replaced as well.
      const checkinData = { ...data, checkinDate: data.checkinDate || dateKeyFromToday(), step: nextWriteStamp() }
      // Is set by applyLocally and returned by toLocalResult, which therefore relies on that
      // order.
      let localCheckin: HabitCheckin | undefined
      return write<HabitCheckin>({
        op: newOp('habit.checkin', id, { data: checkinData, ...toStoredBase(base) }),
        send: (serverId) => server.checkInHabit(serverId, checkinData, base),
        // Uses the habit's id from the answer, while the local variant below uses the local id.
        applyResponse: (state, checkin) => applyLocalCheckin(state, checkin.habitId, checkin),
        applyLocally(state, localId) {
          const checkin = buildLocalCheckin(localId, checkinData)
          localCheckin = checkin
          return applyLocalCheckin(state, localId, checkin)
        },
        toLocalResult: () => localCheckin as HabitCheckin,
      })
    },
  }
}

/**
 * A base given as a string, such as the one used for toggling, isn't stored with the operation.
 */
const toStoredBase = <T>(base: UpdateMergeBase<T>) => (typeof base === 'object' ? { base: { ...base } } : {})

/** Adds write stamps, which stay the same for every retry of the change. */
function withWriteStamps<T extends TaskChange | HabitChange>(change: T): T {
  // The change is spread last, so stamps it already has are kept. Title and description are
  // stamped separately, and a field that isn't part of the change gets none.
  return {
    ...(change.title !== undefined && { titleStep: nextWriteStamp() }),
    ...('description' in change && { descriptionStep: nextWriteStamp() }),
    ...change,
  }
}

/**
 * An update can bring a second task with it, which has to enter the copy too.
 */
function applyTaskUpdate(state: TaskOfflineState, { task, generatedTask }: TaskUpdateResult): TaskOfflineState {
  const tasks = upsertTask(state.tasks, task)
  return { ...state, tasks: generatedTask ? upsertTask(tasks, generatedTask) : tasks }
}

function applyHabit(state: TaskOfflineState, habit: OfflineHabit): TaskOfflineState {
  return { ...state, habits: upsertById(state.habits, habit) }
}

/** Removes today's check-in from a copy that may be from another day. */
function withoutCheckin(habit: OfflineHabit): OfflineHabit {
  return { ...habit, todayStatus: null, todayNote: null, todayCheckinDate: null }
}

/**
 * Throws instead of returning undefined, because callers expect the entity they have just written.
 */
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

/**
 * Derives the statistics from the copy, for the case that the server hasn't answered.
 */
function statsOf({ habits, habitStats, checkins }: TaskOfflineState, includeArchived: boolean): HabitStats {
  const habitCount = habits.filter(({ archivedAt }) => includeArchived || !archivedAt).length
  // Two habits checked in on the same day count as one day.
  const checkinDays = new Set(checkins.map(({ checkinDate }) => checkinDate)).size
  const results = checkins.flatMap(({ checkinDate, status }) => (checkinDate === dateKeyFromToday() ? status : []))
  // Knows about today alone: success and partial give 1, while a single failure or no check-in
  // gives 0.
  const currentStreak = results.length > 0 && !results.includes('failure') ? 1 : 0
  // With 40 check-ins on the server and 43 on the device the total is 43, and with 5 on the device
  // it stays 40. The counts by status remain the server's, but the number of habits is the local
  // one.
  if (habitStats) {
    // The server's totals don't include pending check-ins, so they are raised to what this device knows.
    return {
      ...habitStats,
      totalCheckins: Math.max(habitStats.totalCheckins, checkins.length),
      checkinDays: Math.max(habitStats.checkinDays, checkinDays),
      currentStreak: Math.max(habitStats.currentStreak, currentStreak),
      habitCount,
    }
  }
  // Without stored totals, all numbers come from the check-ins on this device.
  const count = (status: string) => checkins.filter((checkin) => checkin.status === status).length
  return {
    totalCheckins: checkins.length,
    checkinDays,
    currentStreak,
    successCount: count('success'),
    partialCount: count('partial'),
    failureCount: count('failure'),
    habitCount,
  }
}
