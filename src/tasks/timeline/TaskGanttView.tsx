/*
 * Draws tasks with dates as bars on a day grid, with arrows for dependencies, and lists tasks
 * without dates below. The visible period is a start day plus a mode, and bars, grid and arrows
 * are all placed from the resulting list of days. Names, bars and arrows share the order of the
 * scheduled list, so an index in it is also a row number. Dragging a bar or one of its grips only
 * changes local state, counted in whole days. The new dates go to the owner on release, and the
 * bar settles when changed tasks come back.
 */
import clsx from 'clsx'
import { ChevronLeft, ChevronRight, Lock } from 'lucide-react'
import { type PointerEvent as ReactPointerEvent, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { Task, TaskDependency, TaskProject } from '@/api/routes/tasks'
import { useToday } from '@/lib/clock'
import { addDaysToDateKey, addMonthsToDateKey, dateKeyFromToday } from '@/lib/dateKeys'
import { formatDayOfMonth, formatMonth, formatShortDay, formatShortMonth, formatWeekday } from '@/lib/formatDate'
import { Button } from '@/ui/Button'
import { IconButton } from '@/ui/IconButton'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import { VirtualRows } from '@/ui/VirtualRows'
import { useMayWriteInSpace } from '@/workspace/workspaces'
import { GrowingList } from '../board/GrowingList'
import { isTaskBlocked, suggestDependencySchedule } from '../model/dependencies'
import { isTaskOverdue } from '../model/filter'
import { isDone } from '../model/tree'
import {
  buildDependencyConnectorPoints,
  getGanttEndDay,
  getGanttStartDay,
  hasGanttDates,
  type MovedDates,
  resizeGanttTask,
  timelineRowHeight,
} from '../planning/timeline'
import { TaskEmptyState } from '../rows/TaskEmptyState'
import { titleText } from '../rows/titleParts'
import { type BarSpan, ganttBarSpan, shiftTaskDates } from './bars'
import '../texts'

/**
 * The view never changes tasks itself. It reports a chosen task or a set of new dates, and the
 * owner has to store them and pass in the updated list.
 */
interface TaskGanttViewProps {
  tasks: readonly Task[]
  projects: readonly TaskProject[]
  dependencies: readonly TaskDependency[]
  onSelect(task: Task): void
  onUpdateTaskDateRange(taskId: string, patch: MovedDates): void
}

/**
 * Says which part of the bar was grabbed: its body moves the whole task, a grip changes just one
 * end.
 */
type DragMode = 'move' | 'resize-start' | 'resize-end'

/**
 * The position startX is in client pixels, fixed at the press. The offset is always measured from
 * there, not summed up from single moves, so rounding errors don't add up. The days are whole and
 * negative to the left.
 */
interface Drag {
  taskId: string
  startX: number
  mode: DragMode
  days: number
}

/**
 * The month view always has 30 columns, counted from the start day and not from the first of a
 * month.
 */
const dayCounts = { week: 7, month: 30 } as const

export function TaskGanttView({ tasks, projects, dependencies, onSelect, onUpdateTaskDateRange }: TaskGanttViewProps) {
  const { t } = useTranslation()
  const [mode, setMode] = useState<'week' | 'month'>('week')
  // Passed as a function, so React calls it only for the first render. The period then stays put
  // until the user turns the page or goes back to today.
  const [start, setStart] = useState(getWeekStart)
  // Null when nothing is being dragged. Touch and pen never set it.
  const [drag, setDrag] = useState<Drag | null>(null)
  /** Touch scrolls the chart and never drags bars; a tap opens the task. */
  const isMouse = useRef(true)
  // Measured during a drag to convert pixels into days. It spans exactly the day columns, without
  // the names on the left.
  const chart = useRef<HTMLDivElement>(null)
  // Both virtual lists watch this one element, so names and bars scroll together and show the same
  // rows.
  const scroller = useRef<HTMLDivElement>(null)
  const dayCount = dayCounts[mode]
  // Date keys of the visible columns, in order. A day's index is its column, for the bars as well
  // as for the line that marks today.
  const days = useMemo(
    () => Array.from({ length: dayCount }, (_, index) => addDaysToDateKey(start, index)),
    [start, dayCount],
  )

  const mayWrite = useMayWriteInSpace()
  // This order defines the rows for names, bars and arrows alike. Sorting or filtering it for just
  // one of them would put the bars beside the wrong names.
  const scheduled = useMemo(() => tasks.filter(hasGanttDates), [tasks])
  const unscheduled = useMemo(() => tasks.filter((task) => !hasGanttDates(task)), [tasks])
  const today = useToday()
  // A week steps by 7 days. The month view steps by a calendar month, for example from 2026-01-04
  // to 2026-02-04.
  const turnPage = (direction: 1 | -1) =>
    setStart(mode === 'week' ? addDaysToDateKey(start, direction * 7) : addMonthsToDateKey(start, direction))

  const startDrag = (event: ReactPointerEvent, task: Task, dragMode: DragMode) => {
    // Stored before the check below, because the click that follows needs it. With a mouse,
    // endDrag has already handled the release and the click is ignored; with touch or pen no drag
    // exists and the click opens the task.
    isMouse.current = event.pointerType === 'mouse'
    // Button 0 is the main one, so the context menu button starts nothing.
    if (event.button !== 0 || !isMouse.current) return
    event.preventDefault()
    // The grips lie inside the bar. Without this, the press would go on to the bar's own handler
    // and replace the resize with a move.
    event.stopPropagation()
    // Sends further pointer events to this element even when the pointer leaves it, so a fast drag
    // doesn't lose the bar and the release is noticed anywhere.
    event.currentTarget.setPointerCapture(event.pointerId)
    setDrag({ taskId: task.id, startX: event.clientX, mode: dragMode, days: 0 })
  }

  const updateDrag = (event: ReactPointerEvent) => {
    // Without the right to write, the offset stays 0. The release then counts as a click, so the
    // task still opens but can't be moved.
    if (!drag || !chart.current || !mayWrite) return
    // On a chart 700 pixels wide showing 7 days, a day is 100 pixels: a drag of 160 pixels gives 2
    // days, one of 40 pixels gives 0.
    const next = Math.round((event.clientX - drag.startX) / (chart.current.clientWidth / dayCount))
    // Pointer moves come in far more often than the day changes, so equal values don't cause a
    // render.
    if (next !== drag.days) setDrag({ ...drag, days: next })
  }

  /** Ends a drag. Without movement it counts as a click. */
  const endDrag = (task: Task) => {
    // Reached without a drag on touch, on pen and with other mouse buttons.
    if (!drag) return
    // Cleared first, so that each way out below ends the drag. The rest reads the value captured
    // by this render.
    setDrag(null)
    // Also true if the bar was dragged away and brought back to its day before the release.
    if (drag.days === 0) {
      onSelect(task)
      return
    }
    const from = getGanttStartDay(task)
    const to = getGanttEndDay(task)
    // The offset has to be added to a known day, so without both ends there is nothing to change.
    if (!from || !to) return
    // Moving and resizing the start both count from the first day, resizing the end from the last.
    // With a start on 2026-01-05 and an offset of 2, a move asks for a start on 2026-01-07.
    const patch =
      drag.mode === 'move'
        ? shiftTaskDates(task, addDaysToDateKey(from, drag.days))
        : drag.mode === 'resize-start'
          ? resizeGanttTask(task, 'start', addDaysToDateKey(from, drag.days))
          : resizeGanttTask(task, 'end', addDaysToDateKey(to, drag.days))
    // The helpers may give no patch, and then the task keeps its dates.
    if (patch) onUpdateTaskDateRange(task.id, patch)
  }

  // This is -1 when today lies outside the period, and the line is left out.
  const todayColumn = days.indexOf(today)
  // Converts columns to a share of the chart width, so bars follow a resized window without being
  // measured. Column 2 of 7 becomes about 28.57%.
  const toPercent = (columns: number) => `${(columns / dayCount) * 100}%`
  return (
    <div className="flex min-h-40 flex-1 flex-col">
      <header className="flex h-10 shrink-0 items-center gap-1 px-4 md:px-6">
        <IconButton label={t('tasks.gantt.prev')} onClick={() => turnPage(-1)}>
          <ChevronLeft />
        </IconButton>
        <Button size="sm" variant="ghost" onClick={() => setStart(getWeekStart())}>
          {t('tasks.gantt.today')}
        </Button>
        <IconButton label={t('tasks.gantt.next')} onClick={() => turnPage(1)}>
          <ChevronRight />
        </IconButton>
        <span className="flex-1 px-2 font-medium">{formatMonth(start)}</span>
        <SegmentedChoice
          look="plain"
          value={mode}
          options={(['week', 'month'] as const).map((value) => ({ value, label: t(`tasks.gantt.${value}`) }))}
          onChange={setMode}
        />
      </header>
      {tasks.length === 0 && <TaskEmptyState type="no-scheduled" />}
      {scheduled.length > 0 && (
        <div ref={scroller} className="min-h-0 flex-1 overflow-auto border-line border-t">
          <div className="flex min-w-max">
            <div className="sticky left-0 z-20 w-40 shrink-0 border-line border-r bg-bg md:w-64">
              <div className="sticky top-0 z-10 h-11 border-line border-b bg-bg" />
              <VirtualRows
                count={scheduled.length}
                rowHeight={timelineRowHeight}
                scroller={scroller}
                row={(index) => {
                  const task = scheduled[index]
                  if (!task) return null
                  return (
                    <button
                      key={task.id}
                      type="button"
                      onClick={() => onSelect(task)}
                      className={clsx(
                        'flex h-8 w-full items-center gap-2 px-3 text-left hover:bg-hover md:pl-6',
                        isDone(task) && 'text-tertiary line-through',
                      )}
                    >
                      <span
                        style={{ backgroundColor: colorOf(task, projects) }}
                        className="size-2 shrink-0 rounded-full"
                      />
                      <span className="min-w-0 flex-1 truncate">{titleText(task.title)}</span>
                      {task.priority === 3 && <span className="text-2xs text-danger">●</span>}
                    </button>
                  )
                }}
              />
            </div>
            <div ref={chart} className="relative min-w-150 flex-1">
              <div className="sticky top-0 z-10 flex h-11 border-line border-b bg-bg">
                {days.map((day) => (
                  <div key={day} className="flex-1 pt-1.5 text-center text-sm text-tertiary leading-4">
                    <span className={clsx(day === today && 'font-semibold text-accent-strong')}>
                      {mode === 'week' ? formatWeekday(day) : formatDayOfMonth(day)}
                    </span>
                    <span className="block text-quaternary text-xs">
                      {mode === 'week' ? formatShortDay(day) : formatShortMonth(day)}
                    </span>
                  </div>
                ))}
              </div>
              <div className="relative">
                {todayColumn !== -1 && (
                  <span
                    style={{ left: toPercent(todayColumn) }}
                    className="pointer-events-none absolute inset-y-0 z-10 w-px bg-accent/50"
                  />
                )}
                <VirtualRows
                  count={scheduled.length}
                  rowHeight={timelineRowHeight}
                  scroller={scroller}
                  row={(index) => {
                    const task = scheduled[index]
                    const span = task && ganttBarSpan(task, days)
                    // A task outside the visible days still takes up an empty row of the same
                    // height. Without it the row would have no bar area to match its name on the
                    // left.
                    if (!task || !span) return <div key={index} className="h-8" />
                    // Only the grabbed bar is offset while dragging; the others keep their place.
                    const isDragged = drag?.taskId === task.id
                    const isBlocked = isTaskBlocked(task.id, dependencies, tasks)
                    // A suggestion is looked up for blocked tasks only, which spares the search
                    // for the rest.
                    const hasSuggestion = isBlocked && suggestDependencySchedule(task.id, dependencies, tasks) !== null
                    // Entries that don't apply are false and are filtered out before the tooltip
                    // is put together. The others follow the title in parentheses.
                    const hints = [
                      isBlocked && t('tasks.dependencies.blocked'),
                      hasSuggestion && t('tasks.dependencies.suggestReschedule'),
                    ]
                    return (
                      <div key={task.id} className="relative h-8">
                        {/* biome-ignore lint/a11y/useKeyWithClickEvents lint/a11y/noStaticElementInteractions: its name is the button for the keyboard */}
                        <div
                          title={[titleText(task.title), ...hints.filter(Boolean).map((hint) => `(${hint})`)].join(' ')}
                          data-task-bar={task.id}
                          onClick={() => !isMouse.current && onSelect(task)}
                          onPointerDown={(event) => startDrag(event, task, 'move')}
                          onPointerMove={updateDrag}
                          onPointerUp={() => endDrag(task)}
                          onPointerCancel={() => setDrag(null)}
                          style={{
                            left: toPercent(span.left + (isDragged ? drag.days : 0)),
                            width: toPercent(span.width),
                            backgroundColor: isTaskOverdue(task) ? '#ef4444' : colorOf(task, projects),
                            opacity: isDone(task) ? 0.4 : 0.8,
                          }}
                          className={clsx(
                            'group/bar absolute top-1 h-6 cursor-pointer select-none',
                            !span.clippedStart && 'rounded-l-[5px]',
                            !span.clippedEnd && 'rounded-r-[5px]',
                          )}
                        >
                          {(['resize-start', 'resize-end'] as const).map((grip) => (
                            <span
                              key={grip}
                              onPointerDown={(event) => startDrag(event, task, grip)}
                              onPointerMove={updateDrag}
                              onPointerUp={(event) => {
                                // Otherwise the release would reach the bar as well. Its handler
                                // still sees the same drag in this render, so the dates would be
                                // sent, or the task opened, a second time.
                                event.stopPropagation()
                                endDrag(task)
                              }}
                              className={clsx(
                                'absolute inset-y-0 w-2 cursor-ew-resize bg-white/0 group-hover/bar:bg-white/30',
                                grip === 'resize-start' ? 'left-0' : 'right-0',
                              )}
                            />
                          ))}
                          {isBlocked && !isDone(task) && (
                            <span
                              title={t('tasks.dependencies.blockedByIncomplete')}
                              className="-top-1 -left-1 absolute grid size-4 place-items-center rounded-full bg-star text-(--pm-on-highlight)"
                            >
                              <Lock className="size-2.5" />
                            </span>
                          )}
                        </div>
                      </div>
                    )
                  }}
                />
                {dependencies.length > 0 && <Arrows scheduled={scheduled} dependencies={dependencies} days={days} />}
              </div>
            </div>
          </div>
        </div>
      )}
      {unscheduled.length > 0 && (
        <section
          className={clsx(
            'overflow-y-auto border-line border-t px-4 py-3 md:px-6',
            scheduled.length > 0 ? 'max-h-40 shrink-0' : 'min-h-0',
          )}
        >
          <h3 className="ui-caption mb-2">{t('tasks.gantt.unscheduled')}</h3>
          <div className="flex flex-wrap gap-2">
            <GrowingList items={unscheduled}>
              {(task) => (
                <span key={task.id} className="flex items-center rounded-card border border-line">
                  <button
                    type="button"
                    onClick={() => onSelect(task)}
                    className="max-w-60 truncate px-2.5 py-1 hover:underline"
                  >
                    {titleText(task.title)}
                  </button>
                  <Button
                    size="sm"
                    variant="ghost"
                    disabled={!mayWrite}
                    onClick={() => onUpdateTaskDateRange(task.id, { startDate: today, dueDate: today })}
                  >
                    {t('tasks.gantt.scheduleToday')}
                  </Button>
                </span>
              )}
            </GrowingList>
          </div>
        </section>
      )}
    </div>
  )
}

/**
 * Weeks start on Sunday here, since getDay gives 0 for it. On a Wednesday, day 3, the result is
 * the date three days back.
 */
const getWeekStart = () => dateKeyFromToday(-new Date().getDay())

/**
 * Uses || so that an empty colour falls back to grey too, like a missing project or a task without
 * one.
 */
function colorOf(task: Task, projects: readonly TaskProject[]): string {
  return projects.find(({ id }) => id === task.projectId)?.color || '#6b7280'
}

/**
 * The scheduled tasks must be the same list, in the same order, as the rows of the chart, and days
 * the same period.
 */
interface ArrowsProps {
  scheduled: readonly Task[]
  dependencies: readonly TaskDependency[]
  days: readonly string[]
}

/** Arrows from tasks to their successors, if both are in the visible period. */
function Arrows({ scheduled, dependencies, days }: ArrowsProps) {
  // Worked out anew only when tasks, dependencies or period change. A drag changes none of these,
  // so the arrows stay where they are until the new dates arrive.
  const lines = useMemo(() => {
    // Finds a task and its row by id, without searching the list for each dependency.
    const rows = new Map(scheduled.map((task, row) => [task.id, { task, row }]))
    // Turns columns into percent of the width: a bar at column 2 with a width of 3, in a week,
    // gets about 28.57 and 42.86. The row is passed on as a number for the vertical position.
    const toTimelineBar = ({ left, width }: BarSpan, row: number) => ({
      left: (left / days.length) * 100,
      width: (width / days.length) * 100,
      row,
    })
    return dependencies.flatMap(({ id, predecessorTaskId, successorTaskId }) => {
      const [from, to] = [rows.get(predecessorTaskId), rows.get(successorTaskId)]
      const [fromSpan, toSpan] = [from && ganttBarSpan(from.task, days), to && ganttBarSpan(to.task, days)]
      // Drops the arrow if either task has no dates, isn't in the list or has no bar in this
      // period, as one end would have no place.
      if (!from || !to || !fromSpan || !toSpan) return []
      const points = buildDependencyConnectorPoints(toTimelineBar(fromSpan, from.row), toTimelineBar(toSpan, to.row))
      // A link between two finished tasks no longer holds anything up, so it is drawn in a paler
      // colour.
      return { id, points, isFaint: isDone(from.task) && isDone(to.task) }
    })
  }, [scheduled, dependencies, days])

  // Equals the height of the view box, so one vertical unit is one pixel, while the 100 horizontal
  // units stretch over the full width. The arrowheads are HTML elements at the last point of each
  // line because that stretching would distort them inside the SVG. The lines keep an even width
  // through the non-scaling stroke.
  const height = scheduled.length * timelineRowHeight
  return (
    <>
      {lines.map(({ id, points, isFaint }) => (
        <span
          key={id}
          style={{ left: `${points.at(-1)?.x}%`, top: points.at(-1)?.y }}
          className={clsx(
            'pointer-events-none absolute -mt-1 -ml-1.5 border-y-4 border-y-transparent border-l-6',
            isFaint ? 'border-l-line-strong' : 'border-l-accent/50',
          )}
        />
      ))}
      <svg
        aria-hidden
        height={height}
        viewBox={`0 0 100 ${height}`}
        preserveAspectRatio="none"
        className="pointer-events-none absolute inset-x-0 top-0 w-full"
      >
        {lines.map(({ id, points, isFaint }) => (
          <polyline
            key={id}
            points={points.map(({ x, y }) => `${x},${y}`).join(' ')}
            fill="none"
            strokeWidth={1.5}
            vectorEffect="non-scaling-stroke"
            className={isFaint ? 'stroke-line-strong' : 'stroke-accent/50'}
          />
        ))}
      </svg>
    </>
  )
}
