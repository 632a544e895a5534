/*
 * Turns the loaded tasks into the rows on screen. Tasks are filtered, put into a steady order,
 * built into a tree or a flat list, and flattened to the visible rows. The selection is then
 * reduced to these rows.
 */
import { useCallback, useEffect, useMemo } from 'react'
import type { Task } from '@/api/routes/tasks'
import { useIsPrinting } from '@/ui/useIsPrinting'
import { matchesTaskFilter } from '../model/filter'
import {
  buildTaskTree,
  compareTasksByDue,
  flattenVisibleTaskTree,
  orderForTree,
  orderTasksIncompleteFirst,
} from '../model/tree'
import { useSteadyOrder } from '../rows/useSteadyOrder'
import type { TaskView } from './useTaskView'

export type ShownTasks = ReturnType<typeof useShownTasks>

export function useShownTasks(
  tasks: readonly Task[],
  { filter, viewKind, search, keptListedIds, expandedIds, isSortedByDue, setChosenIds }: TaskView,
  projectId: string | null,
  now: string,
) {
  const { hold, orderSteadily } = useSteadyOrder(tasks, `${filter} ${projectId}`, keptListedIds)
  const filterTasks = useCallback(
    (all: readonly Task[]) => {
      const query = search.trim().toLowerCase()
      // A kept task only bypasses the view's filter; the project and the search still apply to it.
      // The line break between title and description prevents a single-line query from matching
      // across both.
      return all.filter(
        (task) =>
          (matchesTaskFilter(task, filter, now) || keptListedIds.has(task.id)) &&
          (!projectId || task.projectId === projectId) &&
          (!query || `${task.title}\n${task.description ?? ''}`.toLowerCase().includes(query)),
      )
    },
    [filter, search, projectId, keptListedIds, now],
  )
  const listedTasks = useMemo(() => orderSteadily(filterTasks), [orderSteadily, filterTasks])

  // A filter or search can list a subtask without its parent, so those views are flat.
  const isTree = filter === 'all' && viewKind === 'list' && !search.trim()
  const roots = useMemo(() => {
    const order = isTree ? orderForTree : orderTasksIncompleteFirst
    const ordered = orderSteadily((all) => order(filterTasks(all), isSortedByDue ? compareTasksByDue : undefined))
    return isTree ? buildTaskTree(ordered) : ordered.map((task) => ({ ...task, children: [] }))
  }, [isTree, orderSteadily, filterTasks, isSortedByDue])

  const isPrinting = useIsPrinting()
  // On paper nothing can be expanded, so printing treats all listed tasks as expanded.
  const rows = useMemo(
    () => flattenVisibleTaskTree(roots, isPrinting ? new Set(listedTasks.map(({ id }) => id)) : expandedIds),
    [roots, listedTasks, expandedIds, isPrinting],
  )

  // Deselects tasks that are no longer listed.
  useEffect(() => {
    // null means that nothing is being selected, and stays null. With a, b and c chosen and only a
    // and c in the rows, a and c remain. Rows decide, so a subtask hidden under a collapsed parent
    // is deselected too.
    setChosenIds((before) => {
      if (!before) return before
      const shownIds = new Set(rows.map(({ node }) => node.id))
      const remaining = [...before].filter((id) => shownIds.has(id))
      // Returning the same set avoids another render when nothing was deselected.
      return remaining.length === before.size ? before : new Set(remaining)
    })
  }, [rows, setChosenIds])

  return { listedTasks, rows, isTree, hold }
}
