/*
 * Renders the time blocks of one day beside a form that schedules tasks into it. `useDayRecord`
 * supplies the stored blocks, which are joined with the current tasks, passed through `useSteady`
 * and then measured for overlaps and capacity. Creating, updating and deleting all go through
 * `change`, which marks the change before and after the request, so that a load running meanwhile
 * is repeated, and then asks for a reload. `editedId` affects several parts: while it is set,
 * background reloads are skipped, the day doesn't follow the calendar, and the edited block stays
 * although its task is gone.
 */
import clsx from 'clsx'
import { ChevronLeft, ChevronRight, Clock, Pencil, RefreshCw, Trash2, TriangleAlert } from 'lucide-react'
import { type ReactNode, useEffect, useId, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { createTimeBlock, deleteTimeBlock, type PlannedBlock, updateTimeBlock } from '@/api/routes/taskPlans'
import type { Task } from '@/api/routes/tasks'
import { resolvedLanguage, type TextIn } from '@/i18n'
import { useToday } from '@/lib/clock'
import { addDaysToDateKey, dateKeyFromToday } from '@/lib/dateKeys'
import { formatPlannedDay } from '@/lib/formatDate'
import { useLatest } from '@/lib/useLatest'
import { toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { DateInput } from '@/ui/DateInput'
import { EmptyState } from '@/ui/EmptyState'
import { IconButton } from '@/ui/IconButton'
import { useLayer } from '@/ui/layers'
import { onFirstClick } from '@/ui/onFirstClick'
import { Select } from '@/ui/Select'
import { Spinner } from '@/ui/Spinner'
import { refusalText, useMayWriteInSpace } from '@/workspace/workspaces'
import { DateField } from '../detail/DateField'
import { isDone } from '../model/tree'
import { Meter } from '../panels/Meter'
import { PanelFrame, type TaskListPanelProps, useExpanded } from '../panels/PanelFrame'
import { useDayRecord } from '../panels/useDayRecord'
import {
  addMinutesToIso,
  clipToDay,
  dayOfInstant,
  dayRangeIso,
  findOverlappingBlocks,
  formatClockTime,
  formatDurationMinutes,
  localDateTimeToIso,
  minutesBetween,
  nextHalfHourStart,
  occupiedMinutes,
  PLANNER_BLOCK_LENGTHS,
  PLANNER_DAY_CAPACITY_MINUTES,
  PLANNER_ESTIMATE_PRESETS,
} from '../planning/planner'
import { listTimeBlocks } from '../planning/requests'
import { titleText } from '../rows/titleParts'
import { useSteady } from '../rows/useSteadyOrder'
import './texts'

const chip = 'inline-flex h-5.5 items-center gap-1.5 rounded-full px-2.5'
/**
 * Tasks of other priorities get no prefix. Plain characters are used because an option of a native
 * select shows text only.
 */
const priorityPrefixes: Record<number, string> = { 3: '● ', 2: '• ' }

/** Plans time blocks for tasks and shows how full the day is. Planning doesn't change the dates of tasks. */
export function TaskTimePlanner(props: TaskListPanelProps) {
  const { list, toServerId, standalone } = props
  const { tasks } = list
  const { t } = useTranslation()
  const isChinese = resolvedLanguage() === 'zh-CN'
  const { isExpanded, toggle } = useExpanded('sorna-task-time-planner-expanded', props, false)
  const [day, setDay] = useState(firstPlannedDay)
  // Shared by scheduling and updating, so that neither starts while the other is running. Deleting
  // doesn't use it.
  const [isSaving, setSaving] = useState(false)
  /** null: the tasks aren't loaded yet. */
  const [selectedId, setSelectedId] = useState<string | null>(null)
  // Matches `firstPlannedDay`: when opened at 23:40, the start is 00:00 and the day is tomorrow,
  // so the proposed time isn't already over.
  const [start, setStart] = useState(() => nextHalfHourStart())
  const [durationMinutes, setDurationMinutes] = useState(30)
  // The block whose fields are open, or null. A single id means that opening one block closes the
  // fields of another.
  const [editedId, setEditedId] = useState<string | null>(null)
  // Without a response, the day counts as empty but unknown, and the panel then shows a failure
  // instead of claiming that nothing is planned.
  const readBlocks = async () => {
    const { response, isFresh } = await listTimeBlocks(dayRangeIso(day))
    return { value: response?.blocks ?? [], isKnown: response !== null, isFresh }
  }
  // A collapsed panel neither loads the day nor follows changes; expanding it starts a load.
  const stored = useDayRecord('timePlanner', day, readBlocks, { isShown: isExpanded, isEditing: editedId !== null })
  const { value: storedBlocks = [], setValue: setStoredBlocks, isKnown, isLoading, load } = stored
  /** Time blocks are personal, but a task's estimate is shared and needs write access. */
  const mayWrite = useMayWriteInSpace()
  // Tells `schedule`, after its request, which day is on screen by then. Its own `day` is still
  // the one from the click.
  const shownDay = useLatest(day)

  // Switches to the new day when left open overnight.
  const today = useToday()
  // The date is compared while rendering, so the old day isn't painted first. `lastToday` is set
  // in any case, which ends the repeated rendering and also means that a switch skipped because of
  // editing isn't made up for later. A panel opened at 23:40 already shows tomorrow, so midnight
  // changes nothing there.
  const [lastToday, setLastToday] = useState(today)
  if (lastToday !== today) {
    setLastToday(today)
    if (day === lastToday && editedId === null) {
      setDay(firstPlannedDay())
      setStart(nextHalfHourStart())
    }
  }

  // Only selects a task once, so that changes by others never replace the selected one.
  if (selectedId === null && list.state === 'ready') setSelectedId(tasks.find((task) => !isDone(task))?.id ?? '')

  const format = (minutes: number) => formatDurationMinutes(minutes, isChinese)
  // Highest priority first, then the earliest due date. '9999' puts tasks without a date last
  // within their priority. `filter` returns a new array, so sorting leaves the list's own order
  // alone.
  const candidates = useMemo(() => {
    const due = (task: Task) => task.dueAt || task.dueDate || '9999'
    return tasks.filter((task) => !isDone(task)).sort((a, b) => b.priority - a.priority || due(a).localeCompare(due(b)))
  }, [tasks])

  // Undefined if nothing is chosen or if the chosen task was completed or removed. The select then
  // shows its empty option, and scheduling is disabled until the user picks another task.
  const selected = candidates.find(({ id }) => selectedId && id === toServerId(selectedId))
  // Takes title, completion and estimate from the current tasks, so that renaming or completing a
  // task shows in its blocks without loading the day again.
  const currentBlocks = useMemo(() => {
    const tasksById = new Map(tasks.map((task) => [task.id, task]))
    return storedBlocks.flatMap((block): PlannedBlock | [] => {
      const task = tasksById.get(block.taskId)
      // Until the list is ready, a missing task may just not be loaded yet, so its block is kept
      // with the stored title. Afterwards the block is dropped, except while it is edited, since
      // its fields and what was typed would vanish with it.
      if (!task) return list.state === 'ready' && block.id !== editedId ? [] : block
      const { title, isCompleted, estimatedMinutes = null } = task
      return { ...block, taskTitle: title, isCompleted, estimatedMinutes }
    })
  }, [storedBlocks, tasks, list.state, editedId])
  // These are the rows that are drawn. One of them may already be missing from `currentBlocks`; it
  // is then rendered inert. The figures below are based on the drawn rows, so they match what the
  // user sees.
  const { steady: blocks, hold, settle } = useSteady(currentBlocks, day)
  const overlappingIds = useMemo(() => findOverlappingBlocks(blocks), [blocks])
  // Only the sums use the clipped blocks. The rows show whole blocks, which may have started on
  // the day before.
  const dayBlocks = useMemo(() => clipToDay(blocks, day), [blocks, day])
  // Adds up the lengths, so time planned twice counts twice: 9:00 to 10:00 and 9:30 to 10:30 give
  // 120 minutes here, but cover only 90. The heading mentions the covered time when the two
  // differ.
  const scheduledMinutes = dayBlocks.reduce((sum, block) => sum + minutesBetween(block.startAt, block.endAt), 0)
  const coveredMinutes = occupiedMinutes(dayBlocks)
  // A day filled exactly to its capacity isn't overbooked yet.
  const isOverbooked = scheduledMinutes > PLANNER_DAY_CAPACITY_MINUTES
  // Capped so that the meter just stays full: one and a half times the capacity would be 150, but
  // gives 100.
  const percent = Math.min(100, Math.round((scheduledMinutes / PLANNER_DAY_CAPACITY_MINUTES) * 100))

  // The task's estimate becomes the proposed duration. Without an estimate, the duration chosen
  // before stays.
  const select = (id: string) => {
    setSelectedId(id)
    const minutes = tasks.find((task) => task.id === id)?.estimatedMinutes
    if (minutes) setDurationMinutes(minutes)
  }

  // The end is counted from the start instant, so it may fall on the next day: 23:30 with 60
  // minutes ends at 00:30. `updateBlock` passes its own `date`, because a block needn't start on
  // the shown day.
  const toTimeRange = (startTime: string, minutes: number, date = day) => {
    const startAt = localDateTimeToIso(date, startTime)
    return { startAt, endAt: addMinutesToIso(startAt, minutes), timeZone: timeZone() }
  }

  /** Sends a change to the day's blocks and reports a failure. */
  const change = async (send: () => Promise<void>, logMessage: string, failureKey: TextIn<'timePlanner'>) => {
    // A load that began before this mark may carry an answer from before the change, so
    // `loadFresh` repeats it. The mark after the request does the same for loads begun in between.
    stored.markChanged()
    try {
      await send()
    } catch (error) {
      // The error isn't thrown again, so `change` also resolves after a failure, and its callers
      // can reset `isSaving` without a `finally`.
      console.error(`[TaskTimePlanner] ${logMessage}`, error)
      toast.error(refusalText(error, t(`timePlanner.${failureKey}`)))
    }
    stored.markChanged()
    // Updates the copy for offline use. After a failure, the server may have applied the change.
    stored.reloadAfterChange()
  }

  const schedule = async () => {
    // Needs a task and a start time, and ignores a click while another save is running, which
    // could otherwise plan the task twice.
    if (!selected || !start || isSaving) return
    settle()
    setSaving(true)
    await change(
      async () => {
        const block = await createTimeBlock({ taskId: selected.id, ...toTimeRange(start, durationMinutes) })
        // The user has moved to another day, whose blocks must not receive this one. The block is
        // saved all the same and appears when its day is loaded.
        if (shownDay.current !== day) return
        // A load during the request may already have delivered the new block, so its id is removed
        // first to avoid showing it twice.
        setStoredBlocks((before = []) => sortByStart([...before.filter(({ id }) => id !== block.id), block]))
        // The start of the next block, unless that would be on the next day.
        if (dayOfInstant(block.endAt) === day) setStart(formatClockTime(block.endAt))
      },
      'create block failed',
      'saveFailed',
    )
    setSaving(false)
  }

  /** `original`: the block as it was when editing started. */
  const updateBlock = async (original: PlannedBlock, startTime: string, minutes: number) => {
    if (isSaving) return
    settle()
    setSaving(true)
    const { id, startAt, endAt } = original
    // The day on which the block starts, which may be before the shown one. Using `day` would move
    // a block that began yesterday at 23:30 to today as soon as its length is edited.
    const date = dayOfInstant(startAt)
    // The old times, rebuilt from clock time and length in the same way as the new ones, so that
    // whatever the user left alone comes out equal in both.
    const base = toTimeRange(formatClockTime(startAt), minutesBetween(startAt, endAt), date)
    await change(
      async () => {
        const block = await updateTimeBlock(id, toTimeRange(startTime, minutes, date), base)
        // Unlike `schedule`, this needs no check of the shown day: if the user has moved to a day
        // without this block, no id matches and nothing is replaced.
        setStoredBlocks((before = []) => sortByStart(before.map((one) => (one.id === id ? block : one))))
        // Reached only on success, so after a failure the fields stay open with what was typed. It
        // also has to come before the reload, which is skipped during editing.
        setEditedId(null)
      },
      'update block failed',
      'saveFailed',
    )
    setSaving(false)
  }

  // Works by id on the latest state, so several blocks can be deleted at the same time without
  // bringing each other back.
  const remove = (id: string) =>
    change(
      async () => {
        await deleteTimeBlock(id)
        hold()
        setStoredBlocks((before) => before?.filter((one) => one.id !== id))
        // The block may have been opened for editing while the request was running. The fields of
        // another block stay open.
        setEditedId((before) => (before === id ? null : before))
      },
      'delete block failed',
      'deleteFailed',
    )

  // Changes the shared task, not just this form. A number also becomes the duration of the next
  // block, while null clears the estimate and leaves the duration as it is.
  const setEstimate = (minutes: number | null) => {
    if (!selected) return
    if (minutes !== null) setDurationMinutes(minutes)
    void list.update(selected.id, { estimatedMinutes: minutes })
  }
  return (
    <PanelFrame
      icon={<Clock />}
      title={t('timePlanner.title')}
      detail={formatPlannedDay(day)}
      subtitle={t('timePlanner.subtitle')}
      isExpanded={isExpanded}
      standalone={standalone}
      onToggle={toggle}
      actions={
        <span className="flex shrink-0 gap-2 text-sm tabular-nums max-md:hidden">
          {(isKnown || blocks.length > 0) && (
            <span className={clsx(chip, isOverbooked ? 'bg-danger-muted text-danger' : 'bg-hover text-secondary')}>
              {`${t('timePlanner.capacity')} ${format(scheduledMinutes)} / 8h`}
            </span>
          )}
          {overlappingIds.size > 0 && (
            <span className={clsx(chip, 'bg-warning-muted text-warning')}>
              <TriangleAlert className="size-3" />
              {`${t('timePlanner.conflicts')} ${overlappingIds.size}`}
            </span>
          )}
        </span>
      }
    >
      <div className="flex h-11 shrink-0 items-center gap-1 border-line border-t px-3 md:px-4">
        <IconButton label={t('timePlanner.previousDay')} onClick={() => setDay(addDaysToDateKey(day, -1))}>
          <ChevronLeft />
        </IconButton>
        <span className="w-36">
          <DateField
            type="date"
            label={t('timePlanner.day')}
            value={day}
            onChange={(value) => setDay(value || dateKeyFromToday())}
          />
        </span>
        <IconButton label={t('timePlanner.nextDay')} onClick={() => setDay(addDaysToDateKey(day, 1))}>
          <ChevronRight />
        </IconButton>
        <Button size="sm" variant="ghost" onClick={() => setDay(dateKeyFromToday())}>
          {t('timePlanner.today')}
        </Button>
        <span className="flex-1" />
        <IconButton
          label={t('timePlanner.refresh')}
          onClick={() => {
            // Reloads the tasks too, since the blocks take their titles, completion and estimates
            // from them. `load(true)` shows the spinner and reports a failure, unlike the
            // background reloads.
            void list.reload()
            void load(true)
          }}
        >
          <RefreshCw />
        </IconButton>
      </div>
      {isLoading || (list.state === 'loading' && tasks.length === 0) ? (
        <div className="grid h-40 place-items-center text-tertiary">
          <Spinner />
        </div>
      ) : (
        <div className="flex flex-1 @max-3xl:flex-col border-line border-t">
          <div className="@3xl:w-80 shrink-0 space-y-4 border-line @max-3xl:border-b px-4 pt-4 pb-6 @3xl:border-r md:px-6">
            <Field label={t('timePlanner.task')}>
              {(id) => (
                // A native select stays fast with thousands of tasks.
                <select
                  id={id}
                  value={selected?.id ?? ''}
                  onChange={(event) => select(event.target.value)}
                  className="ui-field w-full"
                >
                  <option value="">
                    {t(
                      candidates.length > 0
                        ? 'timePlanner.chooseTask'
                        : list.state === 'ready'
                          ? 'timePlanner.noTasks'
                          : 'tasks.loadFailed',
                    )}
                  </option>
                  {candidates.map((task) => (
                    <option key={task.id} value={task.id}>
                      {`${priorityPrefixes[task.priority] ?? ''}${titleText(task.title)}`}
                    </option>
                  ))}
                </select>
              )}
            </Field>
            <div>
              <p className="flex items-baseline justify-between pb-1.5 text-sm text-tertiary">
                {t('timePlanner.estimate')}
                {selected?.estimatedMinutes && mayWrite ? (
                  <button type="button" onClick={() => setEstimate(null)} className="text-accent-strong">
                    {t('timePlanner.clearEstimate')}
                  </button>
                ) : null}
              </p>
              <div className="flex flex-wrap gap-1">
                {PLANNER_ESTIMATE_PRESETS.map((minutes) => (
                  <button
                    key={minutes}
                    type="button"
                    disabled={!selected || !mayWrite}
                    aria-pressed={selected?.estimatedMinutes === minutes}
                    onClick={() => setEstimate(minutes)}
                    className="h-7 min-w-14 rounded-button bg-hover px-2 text-secondary text-sm tabular-nums hover:text-primary disabled:opacity-50 aria-pressed:bg-active aria-pressed:text-accent-strong"
                  >
                    {format(minutes)}
                  </button>
                ))}
              </div>
            </div>
            <StartAndDurationFields
              start={start}
              durationMinutes={durationMinutes}
              onStartChange={setStart}
              onDurationChange={setDurationMinutes}
            />
            <Button disabled={!selected || !start} busy={isSaving} onClick={onFirstClick(schedule)} className="w-full">
              {t('timePlanner.add')}
            </Button>
          </div>
          <div className="min-w-0 flex-1 px-4 pt-4 pb-6 md:px-6">
            <div className="flex flex-wrap items-center gap-x-2 pb-2 text-sm text-tertiary tabular-nums">
              <h2 className="font-semibold text-md text-primary">{t('timePlanner.scheduled')}</h2>
              <p className="flex-1 whitespace-nowrap">
                {(isKnown || blocks.length > 0) &&
                  `${format(scheduledMinutes)} · ${blocks.length} ${t('timePlanner.blocks', { count: blocks.length })}`}
                {coveredMinutes !== scheduledMinutes && ` · ${t('timePlanner.occupied')} ${format(coveredMinutes)}`}
              </p>
              <p className="flex items-center gap-1.5 text-quaternary text-xs">
                0h
                <Meter percent={percent} isOverLimit={isOverbooked} className="w-30" />
                8h
              </p>
            </div>
            {isOverbooked && <Warning>{t('timePlanner.overCapacity')}</Warning>}
            {overlappingIds.size > 0 && <Warning>{t('timePlanner.conflictHint')}</Warning>}
            {blocks.length === 0 && isKnown && <EmptyState icon={<Clock />} title={t('timePlanner.noBlocks')} />}
            {blocks.length === 0 && !isKnown && <EmptyState failed title={t('timePlanner.loadFailed')} />}
            <ul className={clsx('divide-y divide-line', !standalone && 'max-h-80 overflow-y-auto')}>
              {blocks.map((block) => (
                <li
                  key={block.id}
                  inert={!currentBlocks.some(({ id }) => id === block.id)}
                  className="inert:opacity-50"
                >
                  <BlockCard
                    block={block}
                    day={day}
                    isOverlapping={overlappingIds.has(block.id)}
                    isEditing={editedId === block.id}
                    isSaving={isSaving}
                    onEdit={(isEditing) => setEditedId(isEditing ? block.id : null)}
                    onSave={(original, startTime, minutes) => void updateBlock(original, startTime, minutes)}
                    onDelete={() => void remove(block.id)}
                  />
                </li>
              ))}
            </ul>
          </div>
        </div>
      )}
    </PanelFrame>
  )
}

/**
 * Returns a sorted copy, because the arrays come from React state and must not be changed in
 * place. The start times are compared as text, which follows time as long as they share one format
 * and offset. Equal starts give 0 and keep their order.
 */
function sortByStart(blocks: readonly PlannedBlock[]): PlannedBlock[] {
  return [...blocks].sort((a, b) => (a.startAt < b.startAt ? -1 : Number(a.startAt > b.startAt)))
}

/**
 * Determined at each call, so a device that has moved to another time zone sends the new one.
 * 'UTC' stands in if the environment names none.
 */
const timeZone = () => Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC'

/** Today, or tomorrow if the next half hour starts at midnight. */
const firstPlannedDay = () => dateKeyFromToday(nextHalfHourStart() === '00:00' ? 1 : 0)

/**
 * Creates the id and hands it to `children`, so that the label is tied to whatever control the
 * caller renders.
 */
function Field({ label, children }: { label: string; children(id: string): ReactNode }) {
  const id = useId()
  return (
    <div className="min-w-30 flex-1">
      <label htmlFor={id} className="block pb-1.5 text-sm text-tertiary">
        {label}
      </label>
      {children(id)}
    </div>
  )
}

function Warning({ children }: { children: ReactNode }) {
  return (
    <p className="flex items-center gap-1.5 pb-2 text-warning">
      <TriangleAlert className="size-4 shrink-0" />
      {children}
    </p>
  )
}

/**
 * `start` is a clock time such as '23:30', without a day. An empty one keeps both the form and the
 * editor from saving.
 */
interface StartAndDurationProps {
  start: string
  durationMinutes: number
  onStartChange(value: string): void
  onDurationChange(minutes: number): void
}

/**
 * Used by the form for new blocks and by `BlockEditor`. It holds no state, so each of them keeps
 * its own draft.
 */
function StartAndDurationFields({ start, durationMinutes, onStartChange, onDurationChange }: StartAndDurationProps) {
  const { t } = useTranslation()
  const isChinese = resolvedLanguage() === 'zh-CN'
  // Includes the current duration, which may come from an estimate or an existing block and
  // needn't be among the offered lengths. If those were 30 and 60, a block of 45 minutes would
  // give 30, 45 and 60. The set prevents a second entry for a length that is already offered.
  const durations = [...new Set<number>([...PLANNER_BLOCK_LENGTHS, durationMinutes])].sort((a, b) => a - b)
  return (
    <div className="flex gap-3">
      <Field label={t('timePlanner.start')}>
        {(id) => <DateInput id={id} type="time" ignoresIncomplete value={start} onChange={onStartChange} />}
      </Field>
      <Field label={t('timePlanner.duration')}>
        {(id) => (
          <Select
            id={id}
            value={String(durationMinutes)}
            options={durations.map((minutes) => ({
              value: String(minutes),
              label: formatDurationMinutes(minutes, isChinese),
            }))}
            onValueChange={(value) => onDurationChange(Number(value))}
            className="w-full"
          />
        )}
      </Field>
    </div>
  )
}

interface BlockCardProps {
  block: PlannedBlock
  /**
   * The shown day, not necessarily that of the block: if the block started earlier, its start date
   * appears beside the time.
   */
  day: string
  isOverlapping: boolean
  isEditing: boolean
  isSaving: boolean
  /**
   * False closes the fields and discards what was typed.
   */
  onEdit(isEditing: boolean): void
  onSave(original: PlannedBlock, start: string, minutes: number): void
  onDelete(): void
}

/** A time block, with its start time emphasized at the left edge. */
function BlockCard(props: BlockCardProps) {
  const { block, day, isOverlapping, isEditing, onEdit, onDelete } = props
  const { t } = useTranslation()
  const isChinese = resolvedLanguage() === 'zh-CN'
  const editButton = useRef<HTMLButtonElement>(null)
  const isCompleted = !!block.isCompleted
  // The whole length, even if the block reaches beyond the shown day, so it can be more than the
  // block adds to the day's total.
  const minutes = minutesBetween(block.startAt, block.endAt)
  // The state after the previous render. It limits the effect to the moment when editing ends, so
  // a card that has just appeared doesn't take the focus.
  const wasEditing = useRef(isEditing)
  // When a focused element is removed, the focus falls back to the body. If it is anywhere else,
  // the user has already moved on and it stays there.
  useEffect(() => {
    // Returns the focus to the edit button when the fields are removed.
    if (wasEditing.current && !isEditing && document.activeElement === document.body) editButton.current?.focus()
    wasEditing.current = isEditing
  }, [isEditing])
  return (
    <div
      className={clsx(
        'relative flex min-h-14 items-center gap-1 py-2 pl-4',
        'before:absolute before:inset-y-2.5 before:left-0 before:w-[3px] before:rounded-full',
        isOverlapping ? 'before:bg-warning' : isCompleted ? 'before:bg-field' : 'before:bg-accent',
        isCompleted && 'opacity-60',
      )}
    >
      {isEditing ? (
        <BlockEditor {...props} minutes={minutes} onCancel={() => onEdit(false)} />
      ) : (
        <>
          <div className="w-28 shrink-0 tabular-nums">
            <p className="font-semibold text-md">
              {formatClockTime(block.startAt)}
              {dayOfInstant(block.startAt) < day && (
                <span className="ml-1.5 font-normal text-sm text-tertiary">{formatPlannedDay(block.startAt)}</span>
              )}
            </p>
            <p className="text-sm text-tertiary">
              {`${formatClockTime(block.endAt)} · ${formatDurationMinutes(minutes, isChinese)}`}
            </p>
          </div>
          <div className="min-w-0 flex-1">
            <p className={clsx('truncate text-md', isCompleted ? 'line-through' : 'font-medium')}>
              {titleText(block.taskTitle)}
            </p>
            <p className="flex flex-wrap gap-x-3 text-sm text-tertiary">
              {block.estimatedMinutes ? (
                <span>{`${t('timePlanner.estimate')} ${formatDurationMinutes(block.estimatedMinutes, isChinese)}`}</span>
              ) : null}
              {isCompleted && <span>{t('timePlanner.completed')}</span>}
              {isOverlapping && (
                <span className="flex items-center gap-1 text-warning">
                  <TriangleAlert className="size-3" />
                  {t('timePlanner.conflicts')}
                </span>
              )}
            </p>
          </div>
          <IconButton ref={editButton} label={t('timePlanner.edit')} onClick={() => onEdit(true)}>
            <Pencil />
          </IconButton>
          <IconButton label={t('common.delete')} onClick={onFirstClick(onDelete)}>
            <Trash2 />
          </IconButton>
        </>
      )}
    </div>
  )
}

interface BlockEditorProps extends Pick<BlockCardProps, 'block' | 'isSaving' | 'onSave'> {
  /**
   * The length when editing starts. Later values are ignored, as it only initializes the draft.
   */
  minutes: number
  onCancel(): void
}

/**
 * Keeps a draft that is filled from the block once, on mounting, so a block that changes meanwhile
 * doesn't overwrite what is being typed. Cancelling unmounts the editor and thereby drops the
 * draft.
 */
function BlockEditor({ block, isSaving, minutes, onSave, onCancel }: BlockEditorProps) {
  const { t } = useTranslation()
  // Stays the block from the start of editing, even if the prop changes. `updateBlock` derives the
  // old times from it.
  const [original] = useState(block)
  const [start, setStart] = useState(() => formatClockTime(block.startAt))
  const [durationMinutes, setDurationMinutes] = useState(minutes)
  const form = useRef<HTMLFormElement>(null)
  useLayer(true, onCancel, 'page')
  // The first input is the start time, since the title above it is plain text. The empty
  // dependencies keep later renders from pulling the focus back.
  useEffect(() => form.current?.querySelector('input')?.focus(), [])
  return (
    <form
      ref={form}
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and reload the page.
        event.preventDefault()
        // Pressing Enter in a field can submit too, so the conditions don't rest on the button
        // alone.
        if (start && !isSaving) onSave(original, start, durationMinutes)
      }}
      className="flex min-w-0 flex-1 flex-wrap items-end gap-3"
    >
      <p className="min-w-40 flex-1 truncate pb-2 font-medium text-md">{titleText(block.taskTitle)}</p>
      <StartAndDurationFields
        start={start}
        durationMinutes={durationMinutes}
        onStartChange={setStart}
        onDurationChange={setDurationMinutes}
      />
      <span className="ml-auto flex gap-1 pb-1">
        <Button size="sm" variant="ghost" onClick={onCancel}>
          {t('common.cancel')}
        </Button>
        <Button type="submit" size="sm" busy={isSaving} disabled={!start}>
          {t('common.save')}
        </Button>
      </span>
    </form>
  )
}
