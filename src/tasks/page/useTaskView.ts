/*
 * Holds what the task page currently shows: tab, filter, search, open task, selection and expanded
 * tasks. `show` moves to another view and drops what belonged to the previous one, while
 * `applyServerIds` carries the sets of ids over when local tasks get server ids. The selected
 * project lives outside and is only set from here.
 */
import { useCallback, useState } from 'react'
import type { TaskFilter } from '@/api/routes/tasks'
import type { TaskProjects } from '../projects/useTaskProjects'
import type { TaskTab, TaskViewKind } from './navigation'

export type TaskView = ReturnType<typeof useTaskView>

export function useTaskView(
  { setSelectedProjectId }: Pick<TaskProjects, 'setSelectedProjectId'>,
  initialId: string | null = null,
) {
  const [tab, setTab] = useState<TaskTab>('tasks')
  const [filter, setFilter] = useState<TaskFilter>('all')
  const [viewKind, setViewKind] = useState<TaskViewKind>('list')
  const [search, setSearch] = useState('')
  const [isSortedByDue, setSortedByDue] = useState(false)
  const [openId, setOpenId] = useState(initialId)
  /** null: multi-selection is off. */
  const [chosenIds, setChosenIds] = useState<ReadonlySet<string> | null>(null)
  const [expandedIds, setExpandedIds] = useState<ReadonlySet<string>>(new Set())
  /** Tasks created or changed since the filter was selected. They stay listed until another one is selected. */
  const [keptListedIds, setKeptListedIds] = useState<ReadonlySet<string>>(new Set())
  /** Maps local ids to server ids, so that an open panel stays open when its task gets a server id. */
  const [toServerId, setToServerId] = useState<(id: string) => string>(() => (id: string) => id)

  // Stable, so it can be a dependency of effects and callbacks.
  const keepListed = useCallback((id: string) => setKeptListedIds((before) => new Set([...before, id])), [])

  // Omitted values aren't all treated alike: the tab falls back to 'tasks' and the project to
  // none, but the filter stays. View kind, sorting and expanded tasks survive.
  const show = (next: { tab?: TaskTab; filter?: TaskFilter; projectId?: string | null }) => {
    setTab(next.tab ?? 'tasks')
    if (next.filter) setFilter(next.filter)
    setSelectedProjectId(next.projectId ?? null)
    setOpenId(null)
    setSearch('')
    setChosenIds(null)
    setKeptListedIds(new Set())
  }

  const applyServerIds = (next: (id: string) => string) => {
    const toServerIds = (ids: ReadonlySet<string>) => new Set([...ids].map(next))
    // Wrapped in a function, because React would otherwise call `next` as a state updater. The
    // former mapping is replaced, so `next` must still resolve ids that were mapped earlier.
    setToServerId(() => next)
    setExpandedIds(toServerIds)
    setKeptListedIds(toServerIds)
    // Keeps null, so multi-selection isn't switched on by accident.
    setChosenIds((before) => before && toServerIds(before))
  }

  // With `isExpanded` the state is forced, without it flipped. The id is removed first and added
  // back only if needed.
  const toggleExpanded = (id: string, isExpanded?: boolean) => {
    setExpandedIds((before) => {
      const others = [...before].filter((one) => one !== id)
      return new Set((isExpanded ?? !before.has(id)) ? [...others, id] : others)
    })
  }

  return {
    tab,
    filter,
    show,
    viewKind,
    setViewKind,
    search,
    setSearch,
    isSortedByDue,
    setSortedByDue,
    openId,
    setOpenId,
    toServerId,
    applyServerIds,
    chosenIds,
    setChosenIds,
    expandedIds,
    toggleExpanded,
    keptListedIds,
    keepListed,
  }
}
