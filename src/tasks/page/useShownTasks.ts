import { useEffect, useMemo } from 'react'
import type { Task } from '@/api/routes/tasks'
import { matchesTaskFilter } from '../model/filter'
import {
  buildTaskTree,
  compareTasksByDue,
  flattenVisibleTaskTree,
  orderForTree,
  orderTasksIncompleteFirst,
  type VisibleTask,
} from '../model/tree'
import type { TaskView } from './useTaskView'

export type ShownTasks = ReturnType<typeof useShownTasks>

/** The tasks that match filter, project and search, and their list rows. */
export function useShownTasks(
  tasks: readonly Task[],
  { filter, viewKind, search, touchedIds, expandedIds, isSortedByDue, setChosenIds }: TaskView,
  projectId: string | null,
  now: string,
) {
  const listed = useMemo(() => {
    const query = search.trim().toLowerCase()
    return tasks.filter(
      (task) =>
        (matchesTaskFilter(task, filter, now) || touchedIds.has(task.id)) &&
        (!projectId || task.projectId === projectId) &&
        (!query || `${task.title}\n${task.description ?? ''}`.toLowerCase().includes(query)),
    )
  }, [tasks, filter, search, projectId, touchedIds, now])

  const isTree = filter === 'all' && viewKind === 'list' && !search.trim()
  const compareRoots = isSortedByDue ? compareTasksByDue : undefined
  const tree = useMemo(
    () => (isTree ? buildTaskTree(orderForTree(listed, compareRoots)) : []),
    [isTree, listed, compareRoots],
  )

  const rows = useMemo<VisibleTask[]>(() => {
    if (isTree) return flattenVisibleTaskTree(tree, expandedIds)
    return orderTasksIncompleteFirst(listed, compareRoots).map((task) => ({
      node: { ...task, children: [] },
      depth: 0,
      isLastChild: true,
    }))
  }, [isTree, tree, listed, expandedIds, compareRoots])

  // Deselects tasks that are no longer listed.
  useEffect(() => {
    setChosenIds((before) => {
      if (!before) return before
      const shown = new Set(rows.map(({ node }) => node.id))
      const left = [...before].filter((id) => shown.has(id))
      return left.length === before.size ? before : new Set(left)
    })
  }, [rows, setChosenIds])

  return { listed, rows, isTree }
}
