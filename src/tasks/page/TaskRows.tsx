/*
 * Renders the task list as virtual rows, mixes in the input fields for new subtasks and handles
 * reordering by drag and drop. Rows and open subtask drafts are merged into one list of entries,
 * and heights, rendering and the set of permanently rendered rows all use indexes into it. Drafts
 * live in a store outside React, so a field reappears with its text. All rows share one actions
 * object, which reads the current props through a ref at the time of the call.
 */
import { type DragEvent, useCallback, useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react'
import type { Task, TaskDependency } from '@/api/routes/tasks'
import { getCurrentWorkspace, personalWorkspace } from '@/api/session'
import { randomUuid } from '@/lib/randomUuid'
import { useLatest } from '@/lib/useLatest'
import { isMobileAgent } from '@/platform/isMobileAgent'
import { useIsNarrow } from '@/ui/useIsNarrow'
import { useIsPrinting } from '@/ui/useIsPrinting'
import { VirtualRows } from '@/ui/VirtualRows'
import { useMayWriteInSpace } from '@/workspace/workspaces'
import { isTaskBlocked } from '../model/dependencies'
import { computeTaskProgress, isDone, listTaskAncestors, type VisibleTask } from '../model/tree'
import { subtaskDrafts } from '../offline/taskDrafts'
import { ChildTaskInput } from '../rows/ChildTaskInput'
import { TaskRow, type TaskRowActions, taskIndent, taskRowHeight } from '../rows/TaskRow'
import { findTaskDrop } from './taskDrop'

interface TaskRowsProps {
  rows: readonly VisibleTask[]
  /** Flat lists show a subtask's ancestors instead of indenting it. */
  isTree: boolean
  expandedIds: ReadonlySet<string>
  allTasks: readonly Task[]
  dependencies: readonly TaskDependency[]
  openId: string | null
  /** Returns the server id for a task created offline, once it is known. */
  toServerId(id: string): string
  /** null: multi-selection is off. */
  chosenIds: ReadonlySet<string> | null
  isSortedByDue: boolean
  isPhone: boolean
  onToggle(id: string): void
  onPress(task: Task): void
  onOpen(id: string): void
  onRemove(id: string): void
  onExpand(id: string, isExpanded?: boolean): void
  onAddChild(title: string, parentId: string): Promise<boolean>
  onReorder(siblings: Task[]): void
}

/**
 * The depth of an input is that of its parent task, so rendering adds 1 to indent it like a child.
 */
type Entry = { kind: 'task'; row: VisibleTask } | { kind: 'input'; depth: number; id: string }

export function TaskRows(props: TaskRowsProps) {
  const { rows, isTree, expandedIds, allTasks, dependencies, openId, toServerId, chosenIds, isSortedByDue } = props
  const scroller = useRef<HTMLDivElement>(null)
  /** The list may also be narrow next to an open task. */
  const isNarrow = useIsNarrow(scroller, 600) || props.isPhone
  const mayWrite = useMayWriteInSpace()
  // The initializer runs on mount only, so the component keeps one store. The snapshot below is a
  // string because strings compare by content; a new array on each read would look like a change
  // each time.
  const [drafts] = useState(() => subtaskDrafts())
  // Excludes the text, so that typing doesn't render the rows again.
  const fieldKeys = useSyncExternalStore(drafts.subscribe, () =>
    drafts
      .get()
      .map(({ parentId, id }) => `${parentId} ${id}`)
      .join('\n'),
  )
  // Holds the id of the field that should take the focus. It is a ref, since setting it needs no
  // render.
  const fieldToFocus = useRef<string | null>(null)
  const [draggedId, setDraggedId] = useState<string | null>(null)
  const [drop, setDrop] = useState<ReturnType<typeof findTaskDrop>>(null)
  const latest = useLatest({ ...props, draggedId })
  const isCreatorShown = getCurrentWorkspace() !== personalWorkspace
  const tasksById = useMemo(() => new Map(allTasks.map((task) => [task.id, task])), [allTasks])

  // Places each input right after its parent and before the parent's own subtasks. With rows p1
  // and p2 and a draft d1 under p1, the entries are p1, d1, p2. Drafts whose parent isn't among
  // the rows add nothing.
  const entries = useMemo(() => {
    // A draft may have been saved under the offline id of its parent, so the key is translated to
    // the id that the rows use.
    const fieldIds = new Map(
      fieldKeys.split('\n').map((field) => {
        const [parentId = '', id = ''] = field.split(' ')
        return [toServerId(parentId), id]
      }),
    )
    return rows.flatMap((row): Entry[] => {
      const entry: Entry = { kind: 'task', row }
      const id = fieldIds.get(row.node.id)
      return id ? [entry, { kind: 'input', depth: row.depth, id }] : [entry]
    })
  }, [rows, fieldKeys, toServerId])

  // Expands the ancestors of restored subtask drafts.
  // biome-ignore lint/correctness/useExhaustiveDependencies: once
  useEffect(() => {
    // Drafts whose parent is no longer among the tasks are skipped. The unlimited depth matters,
    // because one collapsed ancestor is enough to hide the field.
    const parents = drafts.get().flatMap(({ parentId }) => tasksById.get(parentId) ?? [])
    const ancestors = parents.flatMap((parent) => listTaskAncestors(parent, tasksById, Number.POSITIVE_INFINITY))
    for (const { id } of ancestors) props.onExpand(id, true)
  }, [])

  // Returns undefined in trees and for root tasks. Both the height and the row use this result and
  // must agree on it.
  const ancestorsOf = useCallback(
    (task: Task) => (isTree || !task.parentId ? undefined : listTaskAncestors(task, tasksById)),
    [isTree, tasksById],
  )

  // Has to pass the same ancestors, creator and width settings as the rendered TaskRow, otherwise
  // the computed height no longer fits the row.
  const heightOf = useCallback(
    (index: number) => {
      const entry = entries[index]
      // Covers input fields and also an index without an entry.
      if (entry?.kind !== 'task') return 36
      const task = entry.row.node
      return taskRowHeight({ task, ancestors: ancestorsOf(task), isCreatorShown, isNarrow })
    },
    [entries, ancestorsOf, isCreatorShown, isNarrow],
  )

  // Must not read props or state directly: the object is created once per store, so values
  // captured here would go stale.
  const actions = useMemo<TaskRowActions>(() => {
    const findDrop = ({ clientY, currentTarget }: DragEvent, targetId: string | null) => {
      const { allTasks, rows, draggedId } = latest.current
      // Measures the element that has the handler, not the child under the pointer. For a row at
      // top 100 with height 40, the lower half begins below 120.
      const { top, height } = currentTarget.getBoundingClientRect()
      const listedIds = new Set(rows.map(({ node }) => node.id))
      return findTaskDrop(allTasks, listedIds, { draggedId, targetId, isInLowerHalf: clientY > top + height / 2 })
    }
    return {
      toggle: (id) => latest.current.onToggle(id),
      openOrSelect: (task) => latest.current.onPress(task),
      openById: (id) => latest.current.onOpen(id),
      remove: (id) => latest.current.onRemove(id),
      toggleExpanded: (id) => latest.current.onExpand(id),
      addChild: (id) => {
        // Compares translated ids, so a draft begun while the parent had only its offline id is
        // found too.
        const isOfTask = ({ parentId }: { parentId: string }) => latest.current.toServerId(parentId) === id
        // Recreates an existing field, so that it gets the focus.
        const field = { id: randomUuid(), parentId: id, text: drafts.get().find(isOfTask)?.text ?? '' }
        // Set before the store changes, so the request is already there when the new field
        // renders.
        fieldToFocus.current = field.id
        // Filtering out the old field first keeps one field per parent. Its text was copied into
        // the new one above.
        drafts.set([...drafts.get().filter((one) => !isOfTask(one)), field])
        latest.current.onExpand(id, true)
      },
      startDrag: (event, id) => {
        event.dataTransfer.effectAllowed = 'move'
        // Safari starts no drag without data. Text fields don't accept this type.
        event.dataTransfer.setData('application/x-sorna-task', id)
        setDraggedId(id)
      },
      dragOver: (event, id) => {
        // Ignores drags that didn't start in this list, such as files. Without preventDefault the
        // browser refuses the drop.
        if (!latest.current.draggedId) return
        event.preventDefault()
        const next = findDrop(event, id)
        // The event fires repeatedly while the pointer hovers. Returning the previous object for
        // the same target and edge lets React skip the render.
        setDrop((last) => (last?.targetId === next?.targetId && last?.edge === next?.edge ? last : next))
      },
      drop: (event: DragEvent, id) => {
        event.preventDefault()
        // Computes the target again from the event, as the drop state isn't available to this
        // long-lived object.
        const drop = findDrop(event, id)
        if (drop) latest.current.onReorder(drop.siblings)
      },
      // Runs after a drop as well as after a canceled drag, so the drop handler needs no cleanup
      // of its own.
      endDrag: () => {
        setDraggedId(null)
        setDrop(null)
      },
    }
  }, [drafts])

  const isPrinting = useIsPrinting()
  // Input fields stay mounted when scrolled out of view, and printing needs every row. For a task,
  // an input and a task this gives index 1, or 0, 1 and 2 while printing.
  const renderedIndexes = entries.flatMap(({ kind }, index) => (isPrinting || kind === 'input' ? index : []))
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the space below the list accepts dragged tasks, too
    <div
      ref={scroller}
      onDragOver={(event) => event.target === event.currentTarget && actions.dragOver(event, null)}
      onDrop={(event) => event.target === event.currentTarget && actions.drop(event, null)}
      className="task-rows min-h-40 flex-1 overflow-y-auto px-2 pb-24 md:px-4 md:pb-10"
    >
      <VirtualRows
        count={entries.length}
        rowHeight={heightOf}
        scroller={scroller}
        alwaysRendered={renderedIndexes}
        row={(index) => {
          const entry = entries[index]
          if (!entry) return null
          if (entry.kind === 'input') {
            return (
              <ChildTaskInput
                key={entry.id}
                draftId={entry.id}
                drafts={drafts}
                focusRequest={fieldToFocus}
                indent={isTree ? 24 + taskIndent(entry.depth + 1, isNarrow) : 40}
                onSubmit={(title, id) => props.onAddChild(title, toServerId(id))}
              />
            )
          }
          // Dragging needs write access and is off during multi-selection, when sorted by due date
          // and on mobile devices. Finished tasks are never marked as blocked.
          const { node, depth } = entry.row
          return (
            <TaskRow
              key={node.id}
              task={node}
              depth={isTree ? depth : undefined}
              isExpanded={expandedIds.has(node.id)}
              progress={isTree ? computeTaskProgress(node) : undefined}
              ancestors={ancestorsOf(node)}
              isBlocked={!isDone(node) && isTaskBlocked(node.id, dependencies, allTasks)}
              open={openId === node.id}
              isChosen={chosenIds ? chosenIds.has(node.id) : undefined}
              dropEdge={drop?.targetId === node.id ? drop.edge : undefined}
              isDraggable={mayWrite && !chosenIds && !isSortedByDue && !isMobileAgent()}
              isCreatorShown={isCreatorShown}
              isNarrow={isNarrow}
              actions={actions}
            />
          )
        }}
      />
    </div>
  )
}
