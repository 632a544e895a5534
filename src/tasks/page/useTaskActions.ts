/*
 * Connects user actions on tasks to the list, which saves them, and to the view, which holds the
 * open task, the selection and the tasks kept listed. Actions that could make a task leave or move
 * within the list first tell the view to keep it, and only then change it.
 */
import type { Task, TaskStatus } from '@/api/routes/tasks'
import { t } from '@/i18n'
import { taskDatePart, taskDueDay } from '../model/fields'
import { taskOffline } from '../offline/install'
import { moveDates } from '../planning/timeline'
import type { ShownTasks } from './useShownTasks'
import type { TaskList } from './useTaskList'
import type { TaskView } from './useTaskView'
import '../texts'

export type TaskActions = ReturnType<typeof useTaskActions>

export function useTaskActions(list: TaskList, view: TaskView, { listedTasks, hold }: ShownTasks) {
  const { chosenIds, setChosenIds, setOpenId, keepListed } = view

  return {
    toggle: (id: string) => {
      // Both calls precede the change, because the task may stop matching the filter as soon as it
      // is toggled.
      hold()
      keepListed(id)
      list.toggle(id)
    },
    openOrSelect: (task: Task) => {
      // Only null means that a click opens the task. Deselecting the last one leaves an empty set,
      // so further clicks still select.
      if (!chosenIds) setOpenId(task.id)
      else if (chosenIds.has(task.id)) setChosenIds(new Set([...chosenIds].filter((id) => id !== task.id)))
      else setChosenIds(new Set([...chosenIds, task.id]))
    },
    open: (id: string) => {
      // A task outside the current list is shown by switching to the filter 'all' before it is
      // opened.
      if (!listedTasks.some((task) => task.id === id)) view.show({ filter: 'all' })
      setOpenId(id)
    },
    remove: async (ids: readonly string[]) => {
      const deleted = await list.remove(ids)
      // Without a deletion, the selection and the open task stay as they are.
      if (!deleted) return
      setChosenIds(null)
      setOpenId((before) => (before && deleted.has(before) ? null : before))
    },
    /** Creates a new task from text written in a task that another user has deleted. */
    restore: async (id: string) => {
      await (await taskOffline())?.restoreDeletedTask(id)
      // Runs after the restoration, so that the list can include the new task.
      await list.reload()
    },
    complete: (ids: readonly string[]) => {
      hold()
      setChosenIds(null)
      for (const id of ids) keepListed(id)
      void list.completeAll(ids)
    },
    moveToDay: (id: string, day: string) => {
      const task = list.tasks.find((one) => one.id === id)
      if (!task || taskDueDay(task) === day) return
      keepListed(id)
      const { startDate, ...due } = moveDates(task, day, day)
      // The start date only changes if it would be after the due day.
      const startsLater = (taskDatePart(task.startDate) ?? '') > day
      // For a start on 5 March, moving to 12 March sends only the due fields; moving to 2 March
      // sends the moved start as well.
      void list.update(id, { ...due, ...(startsLater && { startDate }) }, { failure: t('tasks.toast.updateFailed') })
    },
    moveToStatus: (id: string, status: TaskStatus) => {
      hold()
      keepListed(id)
      // Both fields are sent together so that they agree: 'done' gives 1, any other status 0.
      void list.update(id, { status, isCompleted: status === 'done' ? 1 : 0 })
    },
  }
}
