import clsx from 'clsx'
import { ChevronLeft, ChevronRight, Clock, Pencil, Plus, RefreshCw, Trash2, TriangleAlert } from 'lucide-react'
import { type ReactNode, useCallback, useEffect, useId, useMemo, useRef, useState } from 'react'
import { api } from '@/api'
import type { Task } from '@/api/routes/tasks'
import { useInlineTexts } from '@/i18n/inlineTexts'
import { addDaysToDateKey, dateKeyFromToday } from '@/lib/dateKeys'
import { toast } from '@/shell/feedback'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { EmptyState } from '@/ui/EmptyState'
import { IconButton } from '@/ui/IconButton'
import { Input } from '@/ui/Input'
import { Select } from '@/ui/Select'
import { Spinner } from '@/ui/Spinner'
import { DateField } from '../detail/DateField'
import { isDone } from '../model/tree'
import { PlanningPanel, type PlanningPanelProps, useExpanded } from '../panels/PlanningPanel'
import { useFreshLoad } from '../panels/useFreshLoad'
import {
  addMinutesToIso,
  dayRangeIso,
  findOverlappingBlocks,
  formatClockTime,
  formatDurationMinutes,
  formatPlannerDayLabel,
  localDateTimeToIso,
  minutesBetween,
  nextHalfHourStart,
  occupiedMinutes,
  PLANNER_BLOCK_LENGTHS,
  PLANNER_DAY_CAPACITY_MINUTES,
  PLANNER_ESTIMATE_PRESETS,
} from '../planning/planner'
import {
  createTimeBlock,
  deleteTimeBlock,
  listTimeBlocks,
  type PlannedBlock,
  saveTaskEstimate,
  updateTimeBlock,
} from '../planning/requests'
import { titleText } from '../rows/titleParts'
import { texts } from './texts'

const marks: Record<number, string> = { 3: '● ', 2: '• ' }
const byStart = (blocks: readonly PlannedBlock[]) =>
  [...blocks].sort((a, b) => (a.startAt < b.startAt ? -1 : Number(a.startAt > b.startAt)))
const timeZone = () => Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC'

/** Gives tasks an hour of a day, and measures the day. No task's dates change. */
export function TaskTimePlanner(props: PlanningPanelProps) {
  const { onTaskMutated, standalone } = props
  const { text, isChinese } = useInlineTexts(texts)
  const { isExpanded, toggle } = useExpanded('sorna-task-time-planner-expanded', props, false)
  const [day, setDay] = useState(() => dateKeyFromToday())
  const [tasks, setTasks] = useState<readonly Task[]>([])
  const [blocks, setBlocks] = useState<readonly PlannedBlock[]>([])
  const [isLoading, setLoading] = useState(true)
  const [isSaving, setSaving] = useState(false)
  const [selectedId, setSelectedId] = useState('')
  const [start, setStart] = useState(() => nextHalfHourStart())
  const [length, setLength] = useState(30)
  const [editedId, setEditedId] = useState<string | null>(null)
  const { run, changed } = useFreshLoad()
  /** Answers may come back to another day. */
  const shownDay = useRef(day)
  shownDay.current = day

  const load = useCallback(async () => {
    setLoading(true)
    try {
      const answer = await run(() => Promise.all([api.getTasks('all'), listTimeBlocks(dayRangeIso(day))]))
      if (!answer) return
      const [loaded, planned] = answer.value
      setTasks(loaded)
      setBlocks(planned.blocks)
      const open = loaded.filter((task) => !isDone(task))
      setSelectedId((id) => (open.some((task) => task.id === id) ? id : (open[0]?.id ?? '')))
    } catch (error) {
      console.error('[TaskTimePlanner] load failed', error)
      toast.error(text('loadFailed'))
    }
    setLoading(false)
  }, [run, day, text])
  // biome-ignore lint/correctness/useExhaustiveDependencies: a changed language asks for nothing
  useEffect(() => {
    if (isExpanded) void load()
  }, [isExpanded, day])

  const format = (minutes: number) => formatDurationMinutes(minutes, isChinese)
  const candidates = useMemo(() => {
    const due = (task: Task) => task.dueAt || task.dueDate || '9999'
    return tasks.filter((task) => !isDone(task)).sort((a, b) => b.priority - a.priority || due(a).localeCompare(due(b)))
  }, [tasks])
  const selected = tasks.find(({ id }) => id === selectedId)
  const overlapping = useMemo(() => findOverlappingBlocks(blocks), [blocks])
  const scheduled = blocks.reduce((sum, block) => sum + minutesBetween(block.startAt, block.endAt), 0)
  const occupied = occupiedMinutes(blocks)
  const isOver = scheduled > PLANNER_DAY_CAPACITY_MINUTES
  const percent = Math.min(100, Math.round((scheduled / PLANNER_DAY_CAPACITY_MINUTES) * 100))

  function select(id: string) {
    setSelectedId(id)
    const minutes = tasks.find((task) => task.id === id)?.estimatedMinutes
    if (minutes) setLength(minutes)
  }

  const hours = (from: string, minutes: number) => {
    const startAt = localDateTimeToIso(day, from)
    return { startAt, endAt: addMinutesToIso(startAt, minutes), timeZone: timeZone() }
  }

  /** One change of the day's hours; it only counts in the list while that day is shown. */
  async function change(send: () => Promise<void>, said: string, failure: keyof typeof texts) {
    changed()
    try {
      await send()
    } catch (error) {
      console.error(`[TaskTimePlanner] ${said}`, error)
      toast.error(text(failure))
    }
    changed()
  }

  async function schedule() {
    if (!selected || isSaving) return
    setSaving(true)
    await change(
      async () => {
        const block = await createTimeBlock({ taskId: selected.id, ...hours(start, length) })
        if (shownDay.current !== day) return
        setBlocks((known) => byStart([...known.filter(({ id }) => id !== block.id), block]))
        setStart(formatClockTime(block.endAt))
      },
      'create block failed',
      'saveFailed',
    )
    setSaving(false)
  }

  async function adjust(id: string, from: string, minutes: number) {
    if (isSaving) return
    setSaving(true)
    await change(
      async () => {
        const block = await updateTimeBlock(id, hours(from, minutes))
        setBlocks((known) => byStart(known.map((one) => (one.id === id ? block : one))))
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
        setBlocks((known) => known.filter((one) => one.id !== id))
        setEditedId((edited) => (edited === id ? null : edited))
      },
      'delete block failed',
      'deleteFailed',
    )

  async function estimate(minutes: number | null) {
    if (!selected) return
    await change(
      async () => {
        await saveTaskEstimate(selected.id, minutes)
        setTasks((known) => known.map((one) => (one.id === selected.id ? { ...one, estimatedMinutes: minutes } : one)))
        if (minutes !== null) setLength(minutes)
        onTaskMutated?.()
      },
      'estimate update failed',
      'estimateFailed',
    )
  }

  return (
    <PlanningPanel
      icon={<Clock />}
      title={text('title')}
      detail={<span className="text-tertiary">{formatPlannerDayLabel(day, isChinese)}</span>}
      subtitle={text('subtitle')}
      isExpanded={isExpanded}
      standalone={standalone}
      onToggle={toggle}
      actions={
        <span className="flex gap-2 max-md:hidden">
          <Badge tone={isOver ? 'danger' : 'plain'}>{`${text('capacity')} ${format(scheduled)} / 8h`}</Badge>
          {overlapping.size > 0 && (
            <Badge tone="warning">
              <TriangleAlert aria-hidden className="size-3" />
              {`${text('conflicts')} ${overlapping.size}`}
            </Badge>
          )}
        </span>
      }
    >
      <div className="flex items-center gap-1 pb-4">
        <IconButton label={text('previousDay')} onClick={() => setDay(addDaysToDateKey(day, -1))}>
          <ChevronLeft />
        </IconButton>
        <span className="w-36">
          <DateField
            type="date"
            label={text('day')}
            value={day}
            onChange={(value) => setDay(value || dateKeyFromToday())}
          />
        </span>
        <IconButton label={text('nextDay')} onClick={() => setDay(addDaysToDateKey(day, 1))}>
          <ChevronRight />
        </IconButton>
        <Button size="sm" variant="ghost" onClick={() => setDay(dateKeyFromToday())}>
          {text('today')}
        </Button>
        <span className="flex-1" />
        <IconButton label={text('refresh')} onClick={load}>
          <RefreshCw />
        </IconButton>
      </div>
      {isLoading ? (
        <div className="grid h-40 place-items-center text-tertiary">
          <Spinner />
        </div>
      ) : (
        <div className="grid gap-8 lg:grid-cols-[minmax(280px,340px)_1fr]">
          <div className="space-y-4">
            <Field label={text('task')}>
              {(id) => (
                // A native list: it stays quick with thousands of tasks.
                <select
                  id={id}
                  className="ui-field w-full"
                  value={selectedId}
                  onChange={(event) => select(event.target.value)}
                >
                  <option value="">{text(candidates.length > 0 ? 'chooseTask' : 'noTasks')}</option>
                  {candidates.map((task) => (
                    <option key={task.id} value={task.id}>
                      {`${marks[task.priority] ?? ''}${titleText(task.title)}`}
                    </option>
                  ))}
                </select>
              )}
            </Field>
            <div>
              <p className="flex items-baseline justify-between pb-1.5 text-secondary">
                {text('estimate')}
                {selected?.estimatedMinutes ? (
                  <button type="button" className="text-accent-strong text-sm" onClick={() => estimate(null)}>
                    {text('clearEstimate')}
                  </button>
                ) : null}
              </p>
              <div className="flex flex-wrap gap-1.5">
                {PLANNER_ESTIMATE_PRESETS.map((minutes) => (
                  <button
                    key={minutes}
                    type="button"
                    disabled={!selected}
                    aria-pressed={selected?.estimatedMinutes === minutes}
                    className="h-6.5 rounded-button border border-line px-2 text-sm tabular-nums hover:bg-hover disabled:opacity-40 aria-pressed:border-accent aria-pressed:bg-accent-muted aria-pressed:text-accent-strong"
                    onClick={() => estimate(minutes)}
                  >
                    {format(minutes)}
                  </button>
                ))}
              </div>
            </div>
            <HoursFields {...{ start, length }} onStart={setStart} onLength={setLength} />
            <Button
              className="w-full"
              icon={<Plus />}
              disabled={!selected || isSaving}
              busy={isSaving}
              onClick={schedule}
            >
              {text('add')}
            </Button>
          </div>
          <div className="min-w-0">
            <div className="flex flex-wrap items-end justify-between gap-x-6 gap-y-2 pb-3">
              <div>
                <h3 className="font-medium">{text('scheduled')}</h3>
                <p className="text-tertiary tabular-nums">
                  {`${format(scheduled)} · ${blocks.length} ${text('blocks')}`}
                  {occupied !== scheduled && ` · ${text('occupied')} ${format(occupied)}`}
                </p>
              </div>
              <div className="flex items-center gap-2 text-sm text-tertiary tabular-nums">
                0h
                <span aria-hidden className="h-1.5 w-32 overflow-hidden rounded-full bg-hover">
                  <span
                    className={clsx('block h-full rounded-full', isOver ? 'bg-danger' : 'bg-accent')}
                    style={{ width: `${percent}%` }}
                  />
                </span>
                8h
              </div>
            </div>
            {isOver && <Warning>{text('overCapacity')}</Warning>}
            {overlapping.size > 0 && <Warning>{text('conflictHint')}</Warning>}
            {blocks.length === 0 && <EmptyState icon={<Clock />} title={text('noBlocks')} />}
            <ul className={clsx('space-y-2', !standalone && 'max-h-80 overflow-y-auto')}>
              {blocks.map((block) => (
                <li key={block.id}>
                  <BlockCard
                    block={block}
                    overlaps={overlapping.has(block.id)}
                    isEdited={editedId === block.id}
                    isSaving={isSaving}
                    onEdit={(isEdited) => setEditedId(isEdited ? block.id : null)}
                    onSave={(from, minutes) => adjust(block.id, from, minutes)}
                    onDelete={() => remove(block.id)}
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

function Field({ label, children }: { label: string; children(id: string): ReactNode }) {
  const id = useId()
  return (
    <div className="min-w-0 flex-1">
      <label htmlFor={id} className="block pb-1.5 text-secondary">
        {label}
      </label>
      {children(id)}
    </div>
  )
}

function Warning({ children }: { children: ReactNode }) {
  return (
    <p className="flex items-center gap-1.5 pb-2 text-warning">
      <TriangleAlert aria-hidden className="size-4 shrink-0" />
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
  const { text, isChinese } = useInlineTexts(texts)
  const lengths = [...new Set<number>([...PLANNER_BLOCK_LENGTHS, length])].sort((a, b) => a - b)
  return (
    <div className="flex gap-3">
      <Field label={text('start')}>
        {(id) => <Input id={id} type="time" value={start} onChange={(event) => onStart(event.target.value)} />}
      </Field>
      <Field label={text('duration')}>
        {(id) => (
          <Select
            id={id}
            className="w-full"
            value={String(length)}
            options={lengths.map((minutes) => ({
              value: String(minutes),
              label: formatDurationMinutes(minutes, isChinese),
            }))}
            onValueChange={(value) => onLength(Number(value))}
          />
        )}
      </Field>
    </div>
  )
}

interface BlockCardProps {
  block: PlannedBlock
  overlaps: boolean
  isEdited: boolean
  isSaving: boolean
  onEdit(isEdited: boolean): void
  onSave(start: string, minutes: number): void
  onDelete(): void
}

function BlockCard({ block, overlaps, isEdited, isSaving, onEdit, onSave, onDelete }: BlockCardProps) {
  const { text, isChinese } = useInlineTexts(texts)
  const [start, setStart] = useState('')
  const [length, setLength] = useState(30)
  const minutes = minutesBetween(block.startAt, block.endAt)
  const frame = clsx(
    'rounded-card border bg-elevated px-3 py-2.5',
    overlaps ? 'border-warning' : 'border-line',
    block.isCompleted === 1 && 'opacity-60',
  )
  if (isEdited) {
    return (
      <div className={clsx(frame, 'space-y-3')}>
        <HoursFields {...{ start, length }} onStart={setStart} onLength={setLength} />
        <div className="flex justify-end gap-2">
          <Button size="sm" variant="ghost" onClick={() => onEdit(false)}>
            {text('cancel')}
          </Button>
          <Button size="sm" busy={isSaving} disabled={!start} onClick={() => onSave(start, length)}>
            {text('save')}
          </Button>
        </div>
      </div>
    )
  }
  return (
    <div className={clsx(frame, 'flex items-center gap-4')}>
      <div className="w-28 shrink-0 tabular-nums">
        <p className="font-semibold">{formatClockTime(block.startAt)}</p>
        <p className="text-sm text-tertiary">
          {`${formatClockTime(block.endAt)} · ${formatDurationMinutes(minutes, isChinese)}`}
        </p>
      </div>
      <div className="min-w-0 flex-1">
        <p className={clsx('truncate', block.isCompleted === 1 && 'line-through')}>{titleText(block.taskTitle)}</p>
        <p className="flex flex-wrap gap-x-3 text-sm text-tertiary">
          {block.estimatedMinutes ? (
            <span>{`${text('estimate')} ${formatDurationMinutes(block.estimatedMinutes, isChinese)}`}</span>
          ) : null}
          {block.isCompleted === 1 && <span>{text('completed')}</span>}
          {overlaps && <span className="text-warning">{text('conflicts')}</span>}
        </p>
      </div>
      <IconButton
        label={text('edit')}
        onClick={() => {
          setStart(formatClockTime(block.startAt))
          setLength(minutes)
          onEdit(true)
        }}
      >
        <Pencil />
      </IconButton>
      <IconButton label={text('delete')} onClick={onDelete}>
        <Trash2 />
      </IconButton>
    </div>
  )
}
