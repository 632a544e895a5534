import clsx from 'clsx'
import { Ban, Circle, CircleCheck, CircleDot, type LucideIcon } from 'lucide-react'
import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { Task, TaskStatus } from '@/api/routes/tasks'
import { isMobileAgent } from '@/platform/isMobileAgent'
import { onFirstClick } from '@/ui/onFirstClick'
import { useMayWriteInSpace } from '@/workspace/workspaces'
import { taskDueDay } from '../model/fields'
import { isTaskOverdue } from '../model/filter'
import { isDone } from '../model/tree'
import { PriorityFlag } from '../rows/statusAndPriority'
import { TaskDueBadge } from '../rows/TaskDueBadge'
import { TaskTitleView } from '../rows/TaskTitleView'
import { useSteady } from '../rows/useSteadyOrder'
import { GrowingList } from './GrowingList'
import '../texts'

interface Column {
  status: TaskStatus
  icon: LucideIcon
  color: string
  labelKey: 'tasks.statusTodo' | 'tasks.statusDoing' | 'tasks.statusBlocked' | 'tasks.statusDone'
}

interface TaskKanbanBoardProps {
  tasks: readonly Task[]
  onSelect(task: Task): void
  onStatusChange(taskId: string, status: TaskStatus): void
}

const columns: readonly Column[] = [
  { status: 'todo', icon: Circle, color: 'text-tertiary', labelKey: 'tasks.statusTodo' },
  { status: 'doing', icon: CircleDot, color: 'text-warning', labelKey: 'tasks.statusDoing' },
  { status: 'blocked', icon: Ban, color: 'text-danger', labelKey: 'tasks.statusBlocked' },
  { status: 'done', icon: CircleCheck, color: 'text-accent', labelKey: 'tasks.statusDone' },
]

export function TaskKanbanBoard({ tasks, onSelect, onStatusChange }: TaskKanbanBoardProps) {
  const { t } = useTranslation()
  const [draggedTask, setDraggedTask] = useState<Task | null>(null)
  const [targetStatus, setTargetStatus] = useState<TaskStatus | null>(null)
  const subtaskCounts = useMemo(() => countSubtasks(tasks), [tasks])
  const mayDrag = useMayWriteInSpace() && !isMobileAgent()
  const { steady, hold, settle } = useSteady(tasks)
  const steadyColumns = useMemo(() => new Map(steady.map((task) => [task.id, columnOf(task)])), [steady])

  const endDrag = () => {
    setDraggedTask(null)
    setTargetStatus(null)
  }
  return (
    <div className="flex min-h-40 flex-1 gap-4 overflow-x-auto px-4 pb-4 md:px-6">
      {columns.map((column) => {
        const { status, icon: Icon, color, labelKey } = column
        const columnTasks = tasks.filter((task) => (steadyColumns.get(task.id) ?? columnOf(task)) === column)
        const isTarget = draggedTask !== null && targetStatus === status
        return (
          <section
            key={status}
            aria-label={t(labelKey)}
            onDragOver={(event) => {
              if (!draggedTask) return
              event.preventDefault()
              event.dataTransfer.dropEffect = 'move'
              setTargetStatus(status)
            }}
            onDrop={(event) => {
              event.preventDefault()
              if (draggedTask && statusOf(draggedTask) !== status) onStatusChange(draggedTask.id, status)
              settle()
              endDrag()
            }}
            className={clsx(
              'flex w-60 shrink-0 flex-col rounded-card px-2 transition-colors xl:min-w-0 xl:flex-1',
              isTarget && 'bg-accent-muted',
            )}
          >
            <h2 className="flex h-10 shrink-0 items-center gap-2 font-medium">
              <Icon aria-hidden className={clsx('size-4', color)} />
              {t(labelKey)}
              <span className="font-normal text-tertiary tabular-nums">{columnTasks.length}</span>
            </h2>
            <div className="min-h-0 flex-1 space-y-2 overflow-y-auto pb-4">
              {columnTasks.length === 0 &&
                (isTarget ? (
                  <p className="py-8 text-center text-accent-strong">{t('tasks.dropHere')}</p>
                ) : (
                  <p className="py-8 text-center text-sm text-tertiary">
                    {t('tasks.columnEmpty')}
                    {tasks.length > 0 && mayDrag && <span className="block">{t('tasks.columnEmptyHint')}</span>}
                  </p>
                ))}
              <GrowingList items={columnTasks}>
                {(task) => (
                  <Card
                    key={task.id}
                    task={task}
                    column={column}
                    counts={subtaskCounts.get(task.id)}
                    isLeaving={columnOf(task) !== column || (draggedTask?.id === task.id && targetStatus !== null)}
                    onSelect={() => onSelect(task)}
                    onStatus={(next) => {
                      hold()
                      onStatusChange(task.id, next)
                    }}
                    onDragStart={() => setDraggedTask(task)}
                    onDragEnd={endDrag}
                  />
                )}
              </GrowingList>
            </div>
          </section>
        )
      })}
    </div>
  )
}

const statusOf = (task: Task) => task.status || (isDone(task) ? 'done' : 'todo')

const columnOf = (task: Task) => columns.find(({ status }) => status === statusOf(task)) ?? columns[0]

interface SubtaskCounts {
  total: number
  completed: number
}

function countSubtasks(tasks: readonly Task[]): Map<string, SubtaskCounts> {
  const counts = new Map<string, SubtaskCounts>()
  for (const task of tasks) {
    if (!task.parentId) continue
    const { total, completed } = counts.get(task.parentId) ?? { total: 0, completed: 0 }
    counts.set(task.parentId, { total: total + 1, completed: completed + (isDone(task) ? 1 : 0) })
  }
  return counts
}

interface CardProps {
  task: Task
  /** Where the card is shown, also while it is about to move. */
  column: Column
  counts: SubtaskCounts | undefined
  /** Being dragged to another column, or about to move there. */
  isLeaving: boolean
  onSelect(): void
  onStatus(status: TaskStatus): void
  onDragStart(): void
  onDragEnd(): void
}

function Card({ task, column, counts, isLeaving, onSelect, onStatus, onDragStart, onDragEnd }: CardProps) {
  const { t } = useTranslation()
  const mayWrite = useMayWriteInSpace()
  const isCompleted = isDone(task)
  const due = taskDueDay(task)
  const description = task.description?.trim()
  return (
    <article
      draggable={mayWrite && !isMobileAgent()}
      onDragStart={(event) => {
        event.dataTransfer.effectAllowed = 'move'
        event.dataTransfer.setData('text/plain', task.id)
        onDragStart()
      }}
      onDragEnd={onDragEnd}
      className={clsx(
        'ui-host relative rounded-card border bg-elevated px-3 py-2.5 transition-shadow hover:border-line-strong',
        isTaskOverdue(task) ? 'border-danger/50' : 'border-line',
        isLeaving && 'opacity-50',
        isCompleted && 'text-tertiary',
      )}
    >
      <div className="flex items-start gap-2">
        <button
          type="button"
          onClick={onSelect}
          className="min-w-0 flex-1 text-left font-medium outline-none after:absolute after:inset-0 after:rounded-card after:content-[''] focus-visible:after:outline-2 focus-visible:after:outline-accent"
        >
          <TaskTitleView title={task.title} compact isCompleted={isCompleted} />
        </button>
        <PriorityFlag priority={task.priority} className={clsx('mt-0.5', isCompleted && 'opacity-40')} />
      </div>
      {description && <p className="mt-0.5 line-clamp-2 text-sm text-tertiary">{description}</p>}
      <footer className="mt-1.5 flex min-h-5 flex-wrap items-center gap-x-2.5 text-sm text-tertiary">
        <TaskDueBadge dateStr={due} dueAt={task.dueAt} isCompleted={isCompleted} />
        {task.parentId && (
          <span className="whitespace-nowrap rounded-[4px] bg-hover px-1.5 text-xs">{t('tasks.subtaskShort')}</span>
        )}
        {counts && (
          <span className="with-tools:opacity-0 tabular-nums">
            {counts.completed}/{counts.total}
          </span>
        )}
        <span className="ui-tools relative z-10 ml-auto flex gap-1 pointer-fine:absolute pointer-fine:right-2 pointer-fine:bottom-2 pointer-fine:rounded-button pointer-fine:bg-elevated-solid pointer-fine:p-0.5">
          {columns
            .filter((other) => other !== column)
            .map(({ status, icon: Icon, labelKey }) => {
              // The buttons stay in place until the card moves. A second press takes the first one back.
              const isChosen = statusOf(task) === status
              return (
                <button
                  key={status}
                  type="button"
                  title={t(labelKey)}
                  aria-label={t(labelKey)}
                  aria-pressed={isChosen}
                  onClick={onFirstClick(() => onStatus(isChosen ? column.status : status))}
                  className="grid size-5 place-items-center rounded-[4px] text-tertiary pointer-coarse:size-8 hover:bg-hover hover:text-primary aria-pressed:text-accent"
                >
                  <Icon aria-hidden className="size-3.5" />
                </button>
              )
            })}
        </span>
      </footer>
    </article>
  )
}
