/*
 * Serves as the page for two measurements, chosen by the address. It always builds the same 5,000
 * tasks and puts an open function on the window, which draws a named view and answers with the
 * time that took. If the address contains "field", it draws an input right away instead of waiting
 * for a call.
 */
import '@/allTexts'
import { type ReactNode, useRef, useState } from 'react'
import { createRoot, type Root } from 'react-dom/client'
import type { Task } from '@/api/routes/tasks'
import { startI18n } from '@/i18n'
import { addDaysToDateKey, dateKeyFromToday } from '@/lib/dateKeys'
import { TaskKanbanBoard } from '@/tasks/board/TaskKanbanBoard'
import { TaskInput } from '@/tasks/input/TaskInput'
import { buildTaskTree, flattenVisibleTaskTree, orderForTree } from '@/tasks/model/tree'
import { TaskMonthCalendar } from '@/tasks/month/TaskMonthCalendar'
import { TaskRows } from '@/tasks/page/TaskRows'
import { TaskGanttView } from '@/tasks/timeline/TaskGanttView'
import '@/ui/styles.css'

/* The page of `tasks.bench.ts`: each view of 5,000 tasks, a bare list of their titles, and the field for new ones. */

const today = dateKeyFromToday()
/**
 * A quarter of the tasks have no due date and the others fall between 20 days ago and 39 days
 * ahead: task 61 gets 1 - 20, so 19 days ago. Each third task is a child of the one after it, such
 * as 3 of 4. The last one, 4999, has no parent, so no child points outside the list.
 */
const tasks = Array.from({ length: 5000 }, (_, index) => {
  const due = index % 4 ? addDaysToDateKey(today, (index % 60) - 20) : null
  return {
    id: `task-${index}`,
    userId: 'u',
    workspaceId: null,
    title: `Task ${index}`,
    description: '',
    priority: 2,
    status: index % 5 ? 'todo' : 'done',
    isCompleted: index % 5 ? 0 : 1,
    completedAt: null,
    startDate: null,
    dueDate: due,
    dueAt: null,
    noteId: null,
    parentId: index % 3 ? null : `task-${index + 1}`,
    projectId: null,
    sortOrder: index,
    repeatRule: 'none',
    repeatInterval: 1,
    repeatRuleJson: null,
    repeatEndDate: null,
    repeatEndCount: null,
    repeatGroupId: null,
    repeatGeneratedFromId: null,
    createdAt: '2026-01-01 00:00:00',
    updatedAt: '2026-01-01 00:00:00',
  } as Task
})

/**
 * Tasks 1, 11, 21 and so on up to 4991 all depend on task 0, which makes 500 edges.
 */
const dependencies = tasks
  .slice(1)
  .filter((_, index) => index % 10 === 0)
  .map(({ id }, index) => ({ id: `edge-${index}`, predecessorTaskId: tasks[0]?.id as string, successorTaskId: id }))

const nothing = () => {}

function List() {
  // The tree is built while rendering, so this work is part of the measured time.
  const rows = flattenVisibleTaskTree(buildTaskTree(orderForTree(tasks)), new Set())
  const answers = { onToggle: nothing, onPress: nothing, onOpen: nothing, onExpand: nothing, onReorder: nothing }
  return (
    <TaskRows
      {...{ rows, dependencies, ...answers }}
      isTree={true}
      isSortedByDue={false}
      isPhone={false}
      openId={null}
      chosenIds={null}
      toServerId={(id) => id}
      expandedIds={new Set()}
      allTasks={tasks}
      onRemove={nothing as never}
      onAddChild={async () => true}
    />
  )
}

const views: Record<string, () => ReactNode> = {
  bare: () => (
    <ul className="overflow-y-auto">
      {tasks.map(({ id, title }) => (
        <li key={id}>{title}</li>
      ))}
    </ul>
  ),
  list: () => <List />,
  board: () => <TaskKanbanBoard tasks={tasks} onSelect={nothing} onStatusChange={nothing} />,
  month: () => <TaskMonthCalendar tasks={tasks} onSelect={nothing} onMoveTaskDate={nothing} />,
  timeline: () => (
    <TaskGanttView
      tasks={tasks}
      dependencies={dependencies}
      projects={[]}
      onSelect={nothing}
      onUpdateTaskDateRange={nothing}
    />
  ),
}

function Field({ isBare }: { isBare: boolean }) {
  // Both hooks come before the early return, because React needs them in the same order on each
  // render.
  const [value, setValue] = useState('')
  const inputRef = useRef<HTMLInputElement>(null)
  if (isBare) return <input value={value} onChange={(event) => setValue(event.target.value)} />
  return <TaskInput inputRef={inputRef} value={value} onChange={setValue} onSubmit={async () => true} />
}

startI18n()
const place = document.getElementById('root') as HTMLElement
let root: Root | undefined

/** Milliseconds until the view stands on the screen. */
async function open(view: string): Promise<number> {
  // The old view must go before a new root takes the same element. The pause then keeps the
  // cleaning up out of the time.
  root?.unmount()
  root = createRoot(place)
  await new Promise((resolve) => setTimeout(resolve, 100))
  const start = performance.now()
  root.render(views[view]?.())
  // A frame's callback runs before that frame is painted, so only the second one tells that the
  // view has been drawn.
  await new Promise(requestAnimationFrame)
  await new Promise(requestAnimationFrame)
  return performance.now() - start
}

Object.assign(window, { open })

if (location.search.includes('field')) {
  createRoot(place).render(
    // biome-ignore lint/a11y/noLabelWithoutControl: the field is in it
    <label>
      Type here
      <Field isBare={location.search.includes('bare')} />
    </label>,
  )
}
