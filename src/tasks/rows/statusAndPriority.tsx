/*
 * Holds the label keys and colors of priorities and statuses, and two small controls for task
 * rows: a flag colored by priority, and a round checkbox. The checkbox keeps no state. It shows
 * the task it is given and leaves the change to `onToggle`.
 */
import clsx from 'clsx'
import { Check, Flag } from 'lucide-react'
import type { Task, TaskPriority, TaskStatus } from '@/api/routes/tasks'
import { useMayWriteInSpace } from '@/workspace/workspaces'
import { isDone } from '../model/tree'
import '../texts'

/**
 * The order matters: `PriorityFlag` falls back to the entry at index 1.
 */
export const taskPriorities = [
  { value: 3, labelKey: 'tasks.high', color: 'text-danger' },
  { value: 2, labelKey: 'tasks.medium', color: 'text-warning' },
  { value: 1, labelKey: 'tasks.low', color: 'text-accent' },
] as const satisfies readonly { value: TaskPriority; labelKey: string; color: string }[]

/**
 * `satisfies` makes a status without a label a type error, while `as const` keeps the exact keys.
 */
export const taskStatusLabels = {
  todo: 'tasks.statusTodo',
  doing: 'tasks.statusDoing',
  blocked: 'tasks.statusBlocked',
  done: 'tasks.statusDone',
} as const satisfies Record<TaskStatus, string>

export function PriorityFlag({ priority, className }: { priority: number; className?: string }) {
  // A number without an entry, such as 0, gets the color of medium, `text-warning`.
  const { color } = taskPriorities.find(({ value }) => value === priority) ?? taskPriorities[1]
  return <Flag className={clsx('size-3.5 shrink-0', color, className)} />
}

interface TaskCheckProps {
  task: Pick<Task, 'isCompleted'>
  label: string
  onToggle(): void
}

export function TaskCheck({ task, label, onToggle }: TaskCheckProps) {
  const isCompleted = isDone(task)
  const mayWrite = useMayWriteInSpace()
  return (
    // biome-ignore lint/a11y/useSemanticElements: the native checkbox can't be round
    <button
      type="button"
      role="checkbox"
      aria-checked={isCompleted}
      aria-label={label}
      disabled={!mayWrite}
      onClick={(event) => {
        // Comes before the check of `detail`, so that an ignored second click doesn't reach the
        // handlers of enclosing elements either. Clicks from the keyboard have a `detail` of 0 and
        // therefore toggle.
        event.stopPropagation()
        // The second click of a double click would undo the first.
        if (event.detail < 2) onToggle()
      }}
      className={clsx(
        'relative z-10 grid size-4 shrink-0 place-items-center rounded-full border-[1.5px] transition-colors',
        "before:absolute before:-inset-2 before:content-[''] pointer-coarse:before:-inset-3.5",
        isCompleted
          ? 'border-accent bg-accent text-input'
          : 'border-field enabled:hover:border-accent enabled:hover:bg-accent-muted',
      )}
    >
      {isCompleted && <Check className="size-2.5 stroke-[3.5]" />}
    </button>
  )
}
