/*
 * Shows one month of tasks as a grid of days, with a side list of the selected day's tasks. Both
 * areas read the same map from day key to tasks, so a task is found in the list under the day it
 * has in the grid. The shown month and the selected day are separate states: the arrows change the
 * month alone, while the today button resets both. The component doesn't change tasks itself. A
 * click passes the task to the parent, and a drop passes the task's id with the day of the cell.
 */
import clsx from 'clsx'
import { ChevronLeft, ChevronRight } from 'lucide-react'
import { type DragEvent, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { Task } from '@/api/routes/tasks'
import { resolvedLanguage } from '@/i18n'
import { useToday } from '@/lib/clock'
import { addMonthsToDateKey, getMonthDays } from '@/lib/dateKeys'
import { formatLongDay, formatLongDayOfWeek, formatMonth, formatShortDayOfWeek, formatWeekday } from '@/lib/formatDate'
import { sliceText } from '@/lib/sliceText'
import { isMobileAgent } from '@/platform/isMobileAgent'
import { Button } from '@/ui/Button'
import { IconButton } from '@/ui/IconButton'
import { useMayWriteInSpace } from '@/workspace/workspaces'
import { taskTimePart } from '../model/fields'
import { isTaskOverdue } from '../model/filter'
import { isDone } from '../model/tree'
import { groupTasksByDay } from '../planning/calendar'
import { TaskEmptyState } from '../rows/TaskEmptyState'
import { TaskTitleView } from '../rows/TaskTitleView'
import { titleText } from '../rows/titleParts'
import '../texts'

interface TaskMonthCalendarProps {
  tasks: readonly Task[]
  onSelect(task: Task): void
  /**
   * Is called for a drop on the day the task already has as well, because the days aren't
   * compared. Without this callback, a drop just clears the drag state.
   */
  onMoveTaskDate?(taskId: string, dateKey: string): void
}

/**
 * Limits the text of a chip before the ellipsis, which is added on top. The full title stays
 * available as the tooltip.
 */
const maxChipLength = 12
/**
 * Applies to the dots on narrow screens and to the chips on wide ones. A day with five tasks shows
 * two of them and "+3".
 */
const maxChips = 2

export function TaskMonthCalendar({ tasks, onSelect, onMoveTaskDate }: TaskMonthCalendarProps) {
  const { t } = useTranslation()
  const today = useToday()
  // Holds a whole day key, of which the grid compares the first seven characters, such as
  // "2025-03". The initial value is read once, so a change of day later moves the highlight of
  // today but not the shown month or the selection.
  const [month, setMonth] = useState(today)
  const [selectedDay, setSelectedDay] = useState(today)
  // Dims the dragged chip and stands in for the id if the drop event carries no text.
  const [draggedId, setDraggedId] = useState<string | null>(null)
  const [targetDay, setTargetDay] = useState<string | null>(null)
  // Decides whether tasks can be dragged. Opening a task by click doesn't depend on it.
  const mayWrite = useMayWriteInSpace()
  // Is computed again when the array itself is replaced, so changing the same array in place
  // wouldn't update the calendar.
  const tasksByDay = useMemo(() => groupTasksByDay(tasks), [tasks])
  const isChinese = resolvedLanguage() === 'zh-CN'

  // The keys have the form YYYY-MM-DD and are cut into rows of seven. One day of the month is
  // enough to keep a row, so a week from 31 March to 6 April stays in the view of March. The first
  // seven cells also provide the weekday headings.
  const cells = getMonthDays(month)
  // Omits weeks that belong entirely to the next month.
  const weeks = [0, 7, 14, 21, 28, 35]
    .map((start) => cells.slice(start, start + 7))
    .filter((week) => week.some((day) => day.slice(0, 7) === month.slice(0, 7)))

  // Is shared by the chips in the grid and the rows of the side list, so both can be dropped on a
  // day.
  const getDragProps = (task: Task) => ({
    draggable: mayWrite && !isMobileAgent(),
    onDragStart: (event: DragEvent) => {
      // The drop handler reads the id back from this plain text.
      event.dataTransfer.setData('text/plain', task.id)
      event.dataTransfer.effectAllowed = 'move'
      setDraggedId(task.id)
    },
    // Also runs when the drag is cancelled or ends outside the grid, where no drop handler would
    // clear the state.
    onDragEnd: () => {
      setDraggedId(null)
      setTargetDay(null)
    },
  })

  // A day without tasks has no entry in the map. The empty array then leads to a count of 0 and
  // the empty state.
  const listed = tasksByDay.get(selectedDay) ?? []
  return (
    <div className="flex min-h-40 flex-1 flex-col overflow-y-auto md:flex-row md:flex-wrap">
      <div className="flex min-w-0 flex-1 flex-col px-3 pb-4 max-md:shrink-0 max-md:basis-auto md:max-h-full md:min-w-[min(28rem,100%)] md:grow-999 md:overflow-y-auto md:px-6">
        <header className="flex h-10 shrink-0 items-center gap-1">
          <h2 className="flex-1 font-semibold text-md">{formatMonth(month)}</h2>
          <Button
            size="sm"
            variant="ghost"
            onClick={() => {
              // Both are needed: after paging through months, the selected day can lie outside the
              // shown grid.
              setMonth(today)
              setSelectedDay(today)
            }}
          >
            {t('tasks.today')}
          </Button>
          <IconButton label={t('tasks.gantt.prev')} onClick={() => setMonth(addMonthsToDateKey(month, -1))}>
            <ChevronLeft />
          </IconButton>
          <IconButton label={t('tasks.gantt.next')} onClick={() => setMonth(addMonthsToDateKey(month, 1))}>
            <ChevronRight />
          </IconButton>
        </header>
        <div className="grid grid-cols-7 pb-1 text-center text-quaternary text-xs">
          {cells.slice(0, 7).map((day) => (
            <span key={day}>{formatWeekday(day)}</span>
          ))}
        </div>
        <div className="grid shrink-0 grow auto-rows-fr grid-cols-7 gap-px overflow-hidden rounded-card border border-line bg-line">
          {weeks.flat().map((day) => {
            const dayTasks = tasksByDay.get(day) ?? []
            return (
              // biome-ignore lint/a11y/useKeyWithClickEvents lint/a11y/noStaticElementInteractions: keyboard users select the day with the button inside
              <div
                key={day}
                onClick={() => setSelectedDay(day)}
                onDragOver={(event) => {
                  // Leaving the event alone keeps the cell from becoming a drop target.
                  if (isMobileAgent()) return
                  // Browsers refuse drops by default, so without this call the drop event wouldn't
                  // fire.
                  event.preventDefault()
                  event.dataTransfer.dropEffect = 'move'
                  // Repeats while the pointer is over the cell. This restores the highlight after
                  // a dragleave that bubbled up from a chip or button inside the cell has cleared
                  // it.
                  setTargetDay(day)
                }}
                onDragLeave={() => setTargetDay((before) => (before === day ? null : before))}
                onDrop={(event) => {
                  // Stops the browser from handling the dropped text itself, for example by
                  // navigating to it.
                  event.preventDefault()
                  // getData returns an empty string if there is no text, so the fallback needs ||
                  // and not ??.
                  const id = event.dataTransfer.getData('text/plain') || draggedId
                  setTargetDay(null)
                  setDraggedId(null)
                  if (id) onMoveTaskDate?.(id, day)
                }}
                className={clsx(
                  'min-h-14 min-w-0 cursor-default p-1',
                  day.slice(0, 7) === month.slice(0, 7) ? 'bg-bg' : 'bg-surface text-quaternary',
                  // A gradient, because the background colour must stay opaque over the grid lines.
                  day === today && 'bg-linear-to-r from-accent-muted to-accent-muted',
                  targetDay === day
                    ? 'shadow-[inset_0_0_0_2px_var(--color-accent-primary)]'
                    : selectedDay === day && 'shadow-[inset_0_0_0_1px_var(--color-accent-primary)]',
                )}
              >
                <button
                  type="button"
                  aria-pressed={selectedDay === day}
                  aria-label={formatLongDay(day)}
                  className={clsx(
                    'px-1 text-sm tabular-nums max-md:h-7 max-md:w-full max-md:text-left',
                    day === today && 'font-semibold text-accent-strong',
                  )}
                >
                  {Number(day.slice(8))}
                </button>
                <span className="flex items-center gap-0.5 px-1 text-2xs md:hidden">
                  {dayTasks.slice(0, maxChips).map((task) => (
                    <span
                      key={task.id}
                      className={clsx(
                        'size-1.5 rounded-full',
                        isDone(task) ? 'bg-field' : isTaskOverdue(task) ? 'bg-danger' : 'bg-accent',
                      )}
                    />
                  ))}
                  {dayTasks.length > maxChips && `+${dayTasks.length - maxChips}`}
                </span>
                {dayTasks.slice(0, maxChips).map((task) => {
                  // The chip is cut by the length of this plain text, not of the stored title.
                  const title = titleText(task.title)
                  return (
                    <button
                      key={task.id}
                      type="button"
                      title={title}
                      {...getDragProps(task)}
                      onClick={(event) => {
                        // Otherwise the click would reach the cell and select its day as well.
                        event.stopPropagation()
                        onSelect(task)
                      }}
                      className={clsx(
                        'block w-full truncate rounded-[4px] px-1 text-left text-xs leading-[18px] hover:bg-hover max-md:hidden',
                        getStatusClass(task),
                        draggedId === task.id && 'opacity-40',
                      )}
                    >
                      {title.length > maxChipLength ? `${sliceText(title, 0, maxChipLength)}…` : title}
                    </button>
                  )
                })}
                {dayTasks.length > maxChips && (
                  <span className="px-1 text-quaternary text-xs max-md:hidden">+{dayTasks.length - maxChips}</span>
                )}
              </div>
            )
          })}
        </div>
      </div>
      <aside className="shrink-0 border-line px-4 pb-4 max-md:border-t md:-ml-px md:max-h-full md:w-65 md:grow md:overflow-y-auto md:border-l">
        <h3 className="flex h-10 items-center gap-2 font-medium">
          {(isChinese ? formatLongDayOfWeek : formatShortDayOfWeek)(selectedDay)}
          <span className="font-normal text-sm text-tertiary">{t('tasks.taskCount', { count: listed.length })}</span>
        </h3>
        {listed.length === 0 && <TaskEmptyState type="no-scheduled" compact />}
        {listed.map((task) => (
          <button
            key={task.id}
            type="button"
            {...getDragProps(task)}
            onClick={() => onSelect(task)}
            className={clsx(
              'mb-1.5 flex w-full items-baseline gap-2 rounded-card border border-line px-3 py-2 text-left hover:border-line-strong',
              getStatusClass(task),
            )}
          >
            <TaskTitleView title={task.title} compact isCompleted={isDone(task)} />
            {taskTimePart(task.dueAt) && (
              <span className="ml-auto text-sm text-tertiary tabular-nums">{taskTimePart(task.dueAt)}</span>
            )}
          </button>
        ))}
      </aside>
    </div>
  )
}

/**
 * Done is tested first, so a completed task whose date has passed is struck through and not red.
 * An open task that isn't overdue gets no class.
 */
function getStatusClass(task: Task): 'text-tertiary line-through' | 'text-danger' | undefined {
  return isDone(task) ? 'text-tertiary line-through' : isTaskOverdue(task) ? 'text-danger' : undefined
}
