import { useEffect, useMemo } from 'react'
import type { Task } from '@/api/routes/tasks'
import { useIsPrinting } from '@/ui/useIsPrinting'
import { matchesTaskFilter } from '../model/filter'
import {
  buildTaskTree,
  compareTasksByDue,
  flattenVisibleTaskTree,
  orderForTree,
  orderTasksIncompleteFirst,
  type VisibleTask,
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
  const listedTasks = useMemo(() => {
    const query = search.trim().toLowerCase()
    return tasks.filter(
      (task) =>
        (matchesTaskFilter(task, filter, now) || keptListedIds.has(task.id)) &&
        (!projectId || task.projectId === projectId) &&
        (!query || `${task.title}\n${task.description ?? ''}`.toLowerCase().includes(query)),
    )
  }, [tasks, filter, search, projectId, keptListedIds, now])

  const { holdPlaces, orderSteadily } = useSteadyOrder()
  const isTree = filter === 'all' && viewKind === 'list' && !search.trim()
  const compareRoots = isSortedByDue ? compareTasksByDue : undefined
  const tree = useMemo(
    () => (isTree ? buildTaskTree(orderSteadily(listedTasks, (tasks) => orderForTree(tasks, compareRoots))) : []),
    [isTree, listedTasks, compareRoots, orderSteadily],
  )

  const isPrinting = useIsPrinting()
  const rows = useMemo<VisibleTask[]>(() => {
    if (isTree) return flattenVisibleTaskTree(tree, isPrinting ? new Set(listedTasks.map(({ id }) => id)) : expandedIds)
    const ordered = orderSteadily(listedTasks, (tasks) => orderTasksIncompleteFirst(tasks, compareRoots))
    return ordered.map((task) => ({ node: { ...task, children: [] }, depth: 0, isLastChild: true }))
  }, [isTree, tree, listedTasks, expandedIds, isPrinting, compareRoots, orderSteadily])

  // Deselects tasks that are no longer listed.
  useEffect(() => {
    setChosenIds((before) => {
      if (!before) return before
      const shownIds = new Set(rows.map(({ node }) => node.id))
      const remaining = [...before].filter((id) => shownIds.has(id))
      return remaining.length === before.size ? before : new Set(remaining)
    })
  }, [rows, setChosenIds])

  return { listedTasks, rows, isTree, holdPlaces: () => holdPlaces(listedTasks) }
}
