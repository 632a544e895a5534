import clsx from 'clsx'
import { ChevronLeft, ChevronRight, Clock, Pencil, RefreshCw, Trash2, TriangleAlert } from 'lucide-react'
import { type ReactNode, useCallback, useEffect, useEffectEvent, useId, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { followList } from '@/api/followList'
import { createTimeBlock, deleteTimeBlock, type PlannedBlock, updateTimeBlock } from '@/api/routes/taskPlans'
import type { Task } from '@/api/routes/tasks'
import { resolvedLanguage, type TextIn } from '@/i18n'
import { useToday } from '@/lib/clock'
import { addDaysToDateKey, dateKeyFromToday } from '@/lib/dateKeys'
import { formatPlannedDay } from '@/lib/formatDate'
import { useLatest } from '@/lib/useLatest'
import { toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { EmptyState } from '@/ui/EmptyState'
import { firstClick } from '@/ui/firstClick'
import { IconButton } from '@/ui/IconButton'
import { Input } from '@/ui/Input'
import { useLayer } from '@/ui/layers'
import { Select } from '@/ui/Select'
import { Spinner } from '@/ui/Spinner'
import { refusalText, useMayWriteInSpace } from '@/workspace/workspaces'
import { DateField } from '../detail/DateField'
import { useDateInput } from '../detail/useDateInput'
import { isDone } from '../model/tree'
import { Meter } from '../panels/Meter'
import { PlanningPanel, type PlanProps, useExpanded } from '../panels/PlanningPanel'
import { useFreshLoad } from '../panels/useFreshLoad'
import {
  addMinutesToIso,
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
  withinDay,
} from '../planning/planner'
import { listTimeBlocks } from '../planning/requests'
import { titleText } from '../rows/titleParts'
import './texts'

const chip = 'inline-flex h-5.5 items-center gap-1.5 rounded-full px-2.5'
const marks: Record<number, string> = { 3: '● ', 2: '• ' }

/** Plans time blocks for tasks and shows how full the day is. Planning doesn't change the dates of tasks. */
export function TaskTimePlanner(props: PlanProps) {
  const { list, idOf, standalone } = props
  const { tasks } = list
  const { t } = useTranslation()
  const isChinese = resolvedLanguage() === 'zh-CN'
  const { isExpanded, toggle } = useExpanded('sorna-task-time-planner-expanded', props, false)
  const [day, setDay] = useState(firstPlannedDay)
  const [stored, setStored] = useState<readonly PlannedBlock[]>([])
  /** false: the day was never loaded on this device, so its content is unknown. */
  const [isRead, setRead] = useState(false)
  const loadedDay = useRef('')
  const [isLoading, setLoading] = useState(true)
  const [isSaving, setSaving] = useState(false)
  const [savedCount, setSavedCount] = useState(0)
  /** null: the tasks aren't loaded yet. */
  const [selectedId, setSelectedId] = useState<string | null>(null)
  const [start, setStart] = useState(() => nextHalfHourStart())
  const [length, setLength] = useState(30)
  const [editedId, setEditedId] = useState<string | null>(null)
  const { run, changed } = useFreshLoad()
  /** Time blocks are personal, but a task's estimate is shared and needs write access. */
  const mayWrite = useMayWriteInSpace()
  const shownDay = useLatest(day)

  // Switches to the new day when left open overnight.
  const today = useToday()
  const [openedOn, setOpenedOn] = useState(today)
  if (openedOn !== today) {
    setOpenedOn(today)
    if (day === openedOn && editedId === null) {
      setDay(firstPlannedDay())
      setStart(nextHalfHourStart())
    }
  }

  // Only selects a task once, so that changes by others never replace the selected one.
  if (selectedId === null && list.state === 'ready') setSelectedId(tasks.find((task) => !isDone(task))?.id ?? '')

  const load = useCallback(
    async (isVisible: boolean): Promise<boolean> => {
      if (isVisible) setLoading(true)
      let isNow = false
      try {
        const answer = await run(() => listTimeBlocks(dayRangeIso(day)))
        if (!answer) return true
        isNow = answer.value.isNow
        // Keeps the shown blocks while the server can't be reached.
        if (isNow || loadedDay.current !== day) {
          setStored(answer.value.answer?.blocks ?? [])
          setRead(answer.value.answer !== null)
          loadedDay.current = day
        }
      } catch (error) {
        console.error('[TaskTimePlanner] load failed', error)
        if (isVisible) toast.error(t('timePlanner.loadFailed'))
      }
      setLoading(false)
      return isNow
    },
    [run, day, t],
  )

  /** Loads changes from other devices, but not while a block is being edited. */
  const refresh = useEffectEvent(async () => !editedId && load(false))

  // biome-ignore lint/correctness/useExhaustiveDependencies: a change of language must not reload the day
  useEffect(() => {
    if (!isExpanded) return
    void load(true)
    const onFocus = () => void refresh()
    window.addEventListener('focus', onFocus)
    const stopFollowing = followList('plans', () => refresh())
    return () => {
      window.removeEventListener('focus', onFocus)
      stopFollowing()
    }
  }, [isExpanded, day])

  // Reloads after a change, which also updates the copy for offline use.
  useEffect(() => void (savedCount > 0 && refresh()), [savedCount])

  const format = (minutes: number) => formatDurationMinutes(minutes, isChinese)
  const candidates = useMemo(() => {
    const due = (task: Task) => task.dueAt || task.dueDate || '9999'
    return tasks.filter((task) => !isDone(task)).sort((a, b) => b.priority - a.priority || due(a).localeCompare(due(b)))
  }, [tasks])

  const selected = candidates.find(({ id }) => selectedId && id === idOf(selectedId))
  const blocks = useMemo(() => {
    const known = new Map(tasks.map((task) => [task.id, task]))
    return stored.flatMap((block): PlannedBlock | [] => {
      const task = known.get(block.taskId)
      if (!task) return list.state === 'ready' && block.id !== editedId ? [] : block
      const { title, isCompleted, estimatedMinutes = null } = task
      return { ...block, taskTitle: title, isCompleted, estimatedMinutes }
    })
  }, [stored, tasks, list.state, editedId])
  const overlapping = useMemo(() => findOverlappingBlocks(blocks), [blocks])
  const todays = useMemo(() => withinDay(blocks, day), [blocks, day])
  const scheduled = todays.reduce((sum, block) => sum + minutesBetween(block.startAt, block.endAt), 0)
  const occupied = occupiedMinutes(todays)
  const isOver = scheduled > PLANNER_DAY_CAPACITY_MINUTES
  const percent = Math.min(100, Math.round((scheduled / PLANNER_DAY_CAPACITY_MINUTES) * 100))

  const select = (id: string) => {
    setSelectedId(id)
    const minutes = tasks.find((task) => task.id === id)?.estimatedMinutes
    if (minutes) setLength(minutes)
  }

  const hours = (from: string, minutes: number, onDay = day) => {
    const startAt = localDateTimeToIso(onDay, from)
    return { startAt, endAt: addMinutesToIso(startAt, minutes), timeZone: timeZone() }
  }

  /** Sends a change to the day's blocks and reports the result. */
  const change = async (send: () => Promise<void>, message: string, failure: TextIn<'timePlanner'>) => {
    changed()
    try {
      await send()
      setSavedCount((before) => before + 1)
    } catch (error) {
      console.error(`[TaskTimePlanner] ${message}`, error)
      toast.error(refusalText(error, t(`timePlanner.${failure}`)))
      // The server may have applied the change despite the error.
      if (!editedId) void load(false)
    }
    changed()
  }

  const schedule = async () => {
    if (!selected || !start || isSaving) return
    setSaving(true)
    await change(
      async () => {
        const block = await createTimeBlock({ taskId: selected.id, ...hours(start, length) })
        if (shownDay.current !== day) return
        setStored((before) => byStart([...before.filter(({ id }) => id !== block.id), block]))
        setStart(formatClockTime(block.endAt))
        // After a block that ends past midnight, the next one belongs to the next day.
        setDay(dayOfInstant(block.endAt))
      },
      'create block failed',
      'saveFailed',
    )
    setSaving(false)
  }

  /** `opened`: the block as it was when editing started. */
  const adjust = async (opened: PlannedBlock, from: string, minutes: number) => {
    if (isSaving) return
    setSaving(true)
    const { id, startAt, endAt } = opened
    const onDay = dayOfInstant(startAt)
    const base = hours(formatClockTime(startAt), minutesBetween(startAt, endAt), onDay)
    await change(
      async () => {
        const block = await updateTimeBlock(id, hours(from, minutes, onDay), base)
        setStored((before) => byStart(before.map((one) => (one.id === id ? block : one))))
        setEditedId(null)
      },
      'update block failed',
      'saveFailed',
    )
    setSaving(false)
  }

  const remove = (id: string) =>
    change(
      async () => {
        await deleteTimeBlock(id)
        setStored((before) => before.filter((one) => one.id !== id))
        setEditedId((before) => (before === id ? null : before))
      },
      'delete block failed',
      'deleteFailed',
    )

  const estimate = (minutes: number | null) => {
    if (!selected) return
    if (minutes !== null) setLength(minutes)
    void list.update(selected.id, { estimatedMinutes: minutes })
  }
  return (
    <PlanningPanel
      icon={<Clock />}
      title={t('timePlanner.title')}
      detail={formatPlannedDay(day)}
      subtitle={t('timePlanner.subtitle')}
      isExpanded={isExpanded}
      standalone={standalone}
      onToggle={toggle}
      actions={
        <span className="flex shrink-0 gap-2 text-sm tabular-nums max-md:hidden">
          {(isRead || blocks.length > 0) && (
            <span className={clsx(chip, isOver ? 'bg-danger-muted text-danger' : 'bg-hover text-secondary')}>
              {`${t('timePlanner.capacity')} ${format(scheduled)} / 8h`}
            </span>
          )}
          {overlapping.size > 0 && (
            <span className={clsx(chip, 'bg-warning-muted text-warning')}>
              <TriangleAlert className="size-3" />
              {`${t('timePlanner.conflicts')} ${overlapping.size}`}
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
                      {`${marks[task.priority] ?? ''}${titleText(task.title)}`}
                    </option>
                  ))}
                </select>
              )}
            </Field>
            <div>
              <p className="flex items-baseline justify-between pb-1.5 text-sm text-tertiary">
                {t('timePlanner.estimate')}
                {selected?.estimatedMinutes && mayWrite ? (
                  <button type="button" onClick={() => estimate(null)} className="text-accent-strong">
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
                    onClick={() => estimate(minutes)}
                    className="h-7 min-w-14 rounded-button bg-hover px-2 text-secondary text-sm tabular-nums hover:text-primary disabled:opacity-50 aria-pressed:bg-active aria-pressed:text-accent-strong"
                  >
                    {format(minutes)}
                  </button>
                ))}
              </div>
            </div>
            <HoursFields start={start} length={length} onStart={setStart} onLength={setLength} />
            <Button disabled={!selected || !start} busy={isSaving} onClick={firstClick(schedule)} className="w-full">
              {t('timePlanner.add')}
            </Button>
          </div>
          <div className="min-w-0 flex-1 px-4 pt-4 pb-6 md:px-6">
            <div className="flex flex-wrap items-center gap-x-2 pb-2 text-sm text-tertiary tabular-nums">
              <h2 className="font-semibold text-md text-primary">{t('timePlanner.scheduled')}</h2>
              <p className="flex-1 whitespace-nowrap">
                {(isRead || blocks.length > 0) &&
                  `${format(scheduled)} · ${blocks.length} ${t('timePlanner.blocks', { count: blocks.length })}`}
                {occupied !== scheduled && ` · ${t('timePlanner.occupied')} ${format(occupied)}`}
              </p>
              <p className="flex items-center gap-1.5 text-quaternary text-xs">
                0h
                <Meter percent={percent} isOver={isOver} className="w-30" />
                8h
              </p>
            </div>
            {isOver && <Warning>{t('timePlanner.overCapacity')}</Warning>}
            {overlapping.size > 0 && <Warning>{t('timePlanner.conflictHint')}</Warning>}
            {blocks.length === 0 && isRead && <EmptyState icon={<Clock />} title={t('timePlanner.noBlocks')} />}
            {blocks.length === 0 && !isRead && <EmptyState failed title={t('timePlanner.loadFailed')} />}
            <ul className={clsx('divide-y divide-line', !standalone && 'max-h-80 overflow-y-auto')}>
              {blocks.map((block) => (
                <li key={block.id}>
                  <BlockCard
                    block={block}
                    day={day}
                    isOverlapping={overlapping.has(block.id)}
                    isEdited={editedId === block.id}
                    isSaving={isSaving}
                    onEdit={(isEdited) => setEditedId(isEdited ? block.id : null)}
                    onSave={(opened, from, minutes) => void adjust(opened, from, minutes)}
                    onDelete={() => void remove(block.id)}
                  />
                </li>
              ))}
            </ul>
          </div>
        </div>
      )}
    </PlanningPanel>
  )
}

function byStart(blocks: readonly PlannedBlock[]): PlannedBlock[] {
  return [...blocks].sort((a, b) => (a.startAt < b.startAt ? -1 : Number(a.startAt > b.startAt)))
}

const timeZone = () => Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC'

/** Today, or tomorrow if the next half hour starts at midnight. */
const firstPlannedDay = () => dateKeyFromToday(nextHalfHourStart() === '00:00' ? 1 : 0)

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

interface HoursFieldsProps {
  start: string
  length: number
  onStart(value: string): void
  onLength(minutes: number): void
}

function HoursFields({ start, length, onStart, onLength }: HoursFieldsProps) {
  const { t } = useTranslation()
  const isChinese = resolvedLanguage() === 'zh-CN'
  const startField = useDateInput('time', start, onStart)
  const lengths = [...new Set<number>([...PLANNER_BLOCK_LENGTHS, length])].sort((a, b) => a - b)
  return (
    <div className="flex gap-3">
      <Field label={t('timePlanner.start')}>{(id) => <Input id={id} {...startField} />}</Field>
      <Field label={t('timePlanner.duration')}>
        {(id) => (
          <Select
            id={id}
            value={String(length)}
            options={lengths.map((minutes) => ({
              value: String(minutes),
              label: formatDurationMinutes(minutes, isChinese),
            }))}
            onValueChange={(value) => onLength(Number(value))}
            className="w-full"
          />
        )}
      </Field>
    </div>
  )
}

interface BlockCardProps {
  block: PlannedBlock
  day: string
  isOverlapping: boolean
  isEdited: boolean
  isSaving: boolean
  onEdit(isEdited: boolean): void
  onSave(opened: PlannedBlock, start: string, minutes: number): void
  onDelete(): void
}

/** A time block, with its start time emphasized at the left edge. */
function BlockCard(props: BlockCardProps) {
  const { block, day, isOverlapping, isEdited, onEdit, onDelete } = props
  const { t } = useTranslation()
  const isChinese = resolvedLanguage() === 'zh-CN'
  const pencil = useRef<HTMLButtonElement>(null)
  const isCompleted = !!block.isCompleted
  const minutes = minutesBetween(block.startAt, block.endAt)
  const wasEdited = useRef(isEdited)
  useEffect(() => {
    // Returns the focus to the edit button when the fields are removed.
    if (wasEdited.current && !isEdited && document.activeElement === document.body) pencil.current?.focus()
    wasEdited.current = isEdited
  }, [isEdited])
  return (
    <div
      className={clsx(
        'relative flex min-h-14 items-center gap-1 py-2 pl-4',
        'before:absolute before:inset-y-2.5 before:left-0 before:w-[3px] before:rounded-full',
        isOverlapping ? 'before:bg-warning' : isCompleted ? 'before:bg-field' : 'before:bg-accent',
        isCompleted && 'opacity-60',
      )}
    >
      {isEdited ? (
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
          <IconButton ref={pencil} label={t('timePlanner.edit')} onClick={() => onEdit(true)}>
            <Pencil />
          </IconButton>
          <IconButton label={t('common.delete')} onClick={firstClick(onDelete)}>
            <Trash2 />
          </IconButton>
        </>
      )}
    </div>
  )
}

interface BlockEditorProps extends Pick<BlockCardProps, 'block' | 'isSaving' | 'onSave'> {
  minutes: number
  onCancel(): void
}

function BlockEditor({ block, isSaving, minutes, onSave, onCancel }: BlockEditorProps) {
  const { t } = useTranslation()
  const [opened] = useState(block)
  const [start, setStart] = useState(() => formatClockTime(block.startAt))
  const [length, setLength] = useState(minutes)
  const form = useRef<HTMLFormElement>(null)
  useLayer(true, onCancel, 'page')
  useEffect(() => form.current?.querySelector('input')?.focus(), [])
  return (
    <form
      ref={form}
      onSubmit={(event) => {
        event.preventDefault()
        if (start && !isSaving) onSave(opened, start, length)
      }}
      className="flex min-w-0 flex-1 flex-wrap items-end gap-3"
    >
      <p className="min-w-40 flex-1 truncate pb-2 font-medium text-md">{titleText(block.taskTitle)}</p>
      <HoursFields start={start} length={length} onStart={setStart} onLength={setLength} />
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
