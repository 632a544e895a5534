/*
 * Shows one task next to the list, or above it in a narrow window, and reports each edit to the
 * parent through callbacks. The title and the description are typed into drafts, which are saved
 * with a merge base; the other properties are sent through `save` as soon as they change. If the
 * task has been deleted, just these two texts remain, and their changes go to `storeUnsavedText`
 * instead of the parent. Without the right to write, the same layout serves for reading.
 */
import clsx from 'clsx'
import { Trash2, X } from 'lucide-react'
import { type ClipboardEvent, type ReactNode, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { Task, TaskChange, TaskDependency } from '@/api/routes/tasks'
import { formatDay, formatSortableTime } from '@/lib/formatDate'
import { isComposing } from '@/lib/isComposing'
import { getPastedPictures } from '@/lib/pastedFiles'
import { parseServerDate } from '@/lib/serverTime'
import { sliceText } from '@/lib/sliceText'
import { toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { ErrorLine, WarningLine } from '@/ui/Field'
import { useFitHeight } from '@/ui/growingField'
import { IconButton } from '@/ui/IconButton'
import { lazyComponent } from '@/ui/lazyComponent'
import { useReturnFocusFromField } from '@/ui/returnFocus'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import { Spinner } from '@/ui/Spinner'
import { Switch } from '@/ui/Switch'
import { useMayWriteInSpace } from '@/workspace/workspaces'
import { DependencyArea } from '../dependencies/DependencyArea'
import { pictureMarkup, uploadTaskPictures } from '../input/pictures'
import { taskDueDay } from '../model/fields'
import { buildTaskTree, computeTaskProgress, isDone, type TaskTreeNode } from '../model/tree'
import { Meter } from '../panels/Meter'
import { ReminderBox } from '../reminders/ReminderBox'
import { RepeatEditor } from '../repeat/RepeatEditor'
import { PriorityFlag, TaskCheck, taskPriorities, taskStatusLabels } from '../rows/statusAndPriority'
import { TaskTitleView } from '../rows/TaskTitleView'
import { readTitleParts, titleText } from '../rows/titleParts'
import { SaveTaskTemplateForm } from '../templates/SaveTaskTemplateForm'
import { DateField } from './DateField'
import { TaskAiBreakdown } from './TaskAiBreakdown'
import { useDeletedTask } from './useDeletedTask'
import { useTaskDates } from './useTaskDates'
import { useTaskTextDraft } from './useTaskTextDraft'
import '../texts'

interface TaskDetailPanelProps {
  task: Task
  /** Whether the task list still contains the task. */
  isListed: boolean
  /**
   * Subtasks, progress and dependencies are derived from this list, so it has to include the
   * children of the task and not only the task itself.
   */
  allTasks: readonly Task[]
  dependencies: readonly TaskDependency[]
  onClose(): void
  /** `base`: the merge base of edited texts; by default the listed values. Resolves to false on failure. */
  onUpdate(id: string, change: TaskChange, base?: TaskChange): Promise<boolean>
  onDelete(id: string): void
  /** Creates a new task from unsaved text of a task that another user has deleted. */
  onRestore(): void
  onToggle(id: string): void
  onSelectTask(id: string): void
  onReminderCountChange(id: string, count: number): void
  onCreateDependency(predecessorId: string, successorId: string): Promise<void>
  onDeleteDependency(id: string): Promise<void>
  /** Called after subtasks were created. */
  onTasksCreated(): void
}

/**
 * Loads the Markdown renderer when a preview is first shown, so that someone who only edits
 * doesn't wait for it. For users who may not write, that is as soon as the panel opens.
 */
const TaskDescriptionPreview = lazyComponent(
  async () => (await import('./TaskDescriptionPreview')).TaskDescriptionPreview,
  { Waiting: Spinner },
)

/** The details of a task. Each change is saved separately. Needs a `key` per task. */
export function TaskDetailPanel(props: TaskDetailPanelProps) {
  const { task, isListed, allTasks, dependencies, onClose, onUpdate } = props
  const { t } = useTranslation()
  const mayWrite = useMayWriteInSpace()
  useReturnFocusFromField()
  // For fields without a draft. The result is dropped, as there is no typed text to keep after a
  // failure, and no `base` is given, so the listed values serve as one.
  const save = (change: TaskChange) => void onUpdate(task.id, change)
  // Only direct children. Deeper levels are reached by opening a subtask.
  const subtasks = allTasks.filter(({ parentId }) => parentId === task.id)
  const { isDeleted, hasUnsavedText, storeUnsavedText } = useDeletedTask(task, isListed)
  // For a deleted task there is nothing left to update, so both text fields get `storeUnsavedText`
  // as their `onUpdate`. `hasUnsavedText` then decides whether the button for `onRestore` is
  // offered.
  const fieldProps = { task, isListed, isDeleted, onUpdate: isDeleted ? storeUnsavedText : onUpdate }
  // A disabled `fieldset` turns off all form controls inside it, so the parts within need no check
  // of their own. The text fields stand outside and check the right to write themselves, which
  // keeps their text readable and selectable. The subtasks are outside too: a reader can still
  // open them.
  return (
    <aside
      aria-label={t('tasks.taskDetail')}
      // The panel overlays the list if less than 320 px would remain for it.
      className="flex w-95 shrink-0 flex-col border-line border-l bg-bg md:@max-[900px]/tasks:absolute md:@max-[900px]/tasks:inset-y-0 md:@max-[900px]/tasks:right-0 md:@max-[900px]/tasks:z-20 md:@max-[900px]/tasks:shadow-floating max-md:fixed max-md:inset-0 max-md:z-drawer max-md:w-full max-md:border-l-0 max-md:pt-(--safe-area-top,0px)"
    >
      <header className="flex h-13 shrink-0 items-center justify-between pr-3 pl-5">
        <h2 className="font-medium text-sm text-tertiary">{t('tasks.taskDetail')}</h2>
        <IconButton label={t('common.close')} onClick={onClose}>
          <X />
        </IconButton>
      </header>
      <div className="min-h-0 flex-1 space-y-4 overflow-y-auto px-5 pb-6 [&>*+*]:border-line [&>*+*]:border-t [&>*+*]:pt-4">
        <section className="space-y-3">
          {isDeleted && (
            <WarningLine role="alert" className="space-y-2">
              <p>
                {t('tasks.deletedMeanwhile')} {hasUnsavedText && t('tasks.writtenIsKept')}
              </p>
              {hasUnsavedText && (
                <Button size="sm" variant="outline" onClick={props.onRestore}>
                  {t('tasks.saveAsNew')}
                </Button>
              )}
            </WarningLine>
          )}
          <TitleField {...fieldProps} />
          <DescriptionField {...fieldProps} />
        </section>
        {!isDeleted && (
          <>
            <fieldset disabled={!mayWrite} className="min-w-0">
              <TaskProperties task={task} save={save} />
            </fieldset>
            <ProgressPart task={task} allTasks={allTasks} />
            {subtasks.length > 0 && <Subtasks {...props} subtasks={subtasks} />}
            <fieldset
              disabled={!mayWrite}
              className="min-w-0 space-y-4 [&>section+section]:border-line [&>section+section]:border-t [&>section+section]:pt-4"
            >
              <section>
                <TaskAiBreakdown task={task} onCreated={props.onTasksCreated} />
              </section>
              <section>
                <SaveTaskTemplateForm task={task} allTasks={allTasks} />
              </section>
              <section>
                <DependencyArea
                  task={task}
                  allTasks={allTasks}
                  dependencies={dependencies}
                  onApply={save}
                  onCreate={props.onCreateDependency}
                  onDelete={props.onDeleteDependency}
                />
              </section>
              <section>
                <RepeatEditor task={task} save={save} />
              </section>
              <section>
                <ReminderBox task={task} onCountChange={props.onReminderCountChange} />
              </section>
            </fieldset>
          </>
        )}
      </div>
      {mayWrite && !isDeleted && (
        <footer className="flex shrink-0 border-line border-t px-3 py-2 pb-[calc(8px+var(--safe-area-bottom,0px))]">
          <Button variant="ghost" icon={<Trash2 />} onClick={() => props.onDelete(task.id)} className="text-danger">
            {t('tasks.deleteTask')}
          </Button>
        </footer>
      )}
    </aside>
  )
}

/**
 * What both text fields need. They must save through this `onUpdate` and not through another path,
 * because the panel exchanges it when the task is deleted.
 */
interface FieldProps extends Pick<TaskDetailPanelProps, 'task' | 'isListed' | 'onUpdate'> {
  isDeleted: boolean
}

/**
 * Edits the title as raw text in a growing field. Enter doesn't add a line but leaves the field,
 * and leaving it commits the draft. Pasted pictures are the one case that commits without leaving.
 */
function TitleField({ task, isListed, isDeleted, onUpdate }: FieldProps) {
  const { t } = useTranslation()
  const mayWrite = useMayWriteInSpace()
  // Only shows the spinner. The field stays editable during an upload, which is why `paste` reads
  // its content again for each picture.
  const [isUploading, setUploading] = useState(false)
  const {
    text,
    textarea: area,
    change,
    commit,
    onCompositionStart,
    onCompositionEnd,
  } = useTaskTextDraft({
    taskId: task.id,
    field: 'title',
    stored: task.title,
    title: task.title,
    isListed,
    isDeleted,
    // Passes on the `base` of the draft. The default, the listed title, may already contain a
    // change that someone else made while this user was typing.
    save: (change, base) => onUpdate(task.id, change, base),
  })
  useFitHeight(area)
  // The field shows pictures and other markup as source text, so a rendered view is added below
  // it. A title that consists of text parts alone needs none.
  const hasMarkup = readTitleParts(text).some(({ kind }) => kind !== 'text')

  // Uploads pasted pictures and inserts the markup of each at the caret as it arrives. A paste
  // without pictures is left to the browser.
  const paste = async (event: ClipboardEvent<HTMLTextAreaElement>) => {
    const files = getPastedPictures(event.clipboardData)
    if (files.length === 0) return
    // This and the reading of the caret must happen before the first `await`: afterwards the
    // browser has already pasted, and React has reset `currentTarget`.
    event.preventDefault()
    // The end of the selection: selected text isn't replaced, the markup goes behind it.
    let caret = event.currentTarget.selectionEnd
    let next = text
    setUploading(true)
    await uploadTaskPictures(
      files,
      (picture) => {
        const markup = pictureMarkup(picture)
        // Starts from the current content of the field, which may have changed during the upload.
        // If the field no longer exists, the last known text is used.
        next = (area.current?.value ?? next).slice(0, caret) + markup + (area.current?.value ?? next).slice(caret)
        // Puts the next picture behind this one. With the caret at 3 and markup of 20 characters,
        // the second picture is inserted at 23.
        caret += markup.length
        change(next)
        // The next picture may arrive before React has rendered the changed text. Without this
        // line, it would be inserted into the old content, and the markup of this picture would be
        // lost.
        if (area.current) area.current.value = next
      },
      task.id,
    )
    setUploading(false)
    // Waits for a frame so that React can render the new text first, since setting the value of a
    // field can move its caret. The commit is explicit because the focus ends up in the field, and
    // no blur would save the picture soon.
    requestAnimationFrame(() => {
      area.current?.focus()
      area.current?.setSelectionRange(caret, caret)
      void commit()
    })
  }
  return (
    <div className="relative">
      <textarea
        ref={area}
        value={text}
        readOnly={!mayWrite}
        rows={1}
        aria-label={t('tasks.taskTitle')}
        onChange={(event) => change(event.target.value)}
        onKeyDown={(event) => {
          // Shift+Enter keeps its default, a line break, and an Enter that confirms a composed
          // character, as in Chinese input, mustn't end the editing.
          if (event.key !== 'Enter' || event.shiftKey || isComposing(event.nativeEvent)) return
          event.preventDefault()
          // Saves through `onBlur`. Calling `commit` here as well would start a second one for the
          // same text.
          event.currentTarget.blur()
        }}
        onCompositionStart={onCompositionStart}
        onCompositionEnd={onCompositionEnd}
        onBlur={commit}
        onPaste={paste}
        className="field-sizing-content -mx-1.5 block max-h-40 w-[calc(100%+12px)] resize-none rounded-input bg-transparent px-1.5 py-0.5 font-semibold text-xl tracking-tight outline-none hover:bg-hover focus:bg-input focus:ring-1 focus:ring-accent"
      />
      {isUploading && <Spinner className="absolute top-2 right-0 size-4" />}
      {hasMarkup && (
        <div className="mt-2 rounded-card border border-line p-2">
          <TaskTitleView title={text} isCompleted={isDone(task)} />
        </div>
      )}
    </div>
  )
}

/**
 * Edits the description as Markdown source or shows it rendered. Both modes use the text of the
 * draft, so the preview includes what isn't saved yet. Unlike in the title, Enter adds a line
 * here, and the draft is committed when the field loses the focus.
 */
function DescriptionField({ task, isListed, isDeleted, onUpdate }: FieldProps) {
  const { t } = useTranslation()
  const mayWrite = useMayWriteInSpace()
  const [chosenMode, setMode] = useState<'edit' | 'preview'>('edit')
  // Without the right to write, the preview is forced whatever was chosen, and the switch between
  // the modes is hidden.
  const mode = mayWrite ? chosenMode : 'preview'
  const {
    text,
    textarea: area,
    change,
    commitOnBlur,
    onCompositionStart,
    onCompositionEnd,
  } = useTaskTextDraft({
    taskId: task.id,
    field: 'description',
    stored: task.description ?? '',
    title: task.title,
    isListed,
    isDeleted,
    save: (change, base) => onUpdate(task.id, change, base),
  })
  useFitHeight(area)
  return (
    <div>
      <div className="mb-1 flex items-center gap-2">
        <span className="ui-caption">{t('tasks.fields.description')}</span>
        {mayWrite && (
          <>
            <span className="flex-1 text-quaternary text-xs">{t('tasks.descriptionMarkdownHint')}</span>
            <SegmentedChoice
              look="raised"
              small
              label={t('tasks.fields.description')}
              value={mode}
              options={(['edit', 'preview'] as const).map((value) => ({
                value,
                label: t(`tasks.descriptionMode.${value}`),
              }))}
              onChange={setMode}
            />
          </>
        )}
      </div>
      {mode === 'preview' ? (
        <TaskDescriptionPreview
          description={text}
          placeholder={mayWrite ? t('tasks.fields.descriptionPlaceholder') : '–'}
        />
      ) : (
        <textarea
          ref={area}
          value={text}
          rows={3}
          aria-label={t('tasks.fields.description')}
          placeholder={t('tasks.fields.descriptionPlaceholder')}
          onChange={(event) => change(event.target.value)}
          onCompositionStart={onCompositionStart}
          onCompositionEnd={onCompositionEnd}
          onBlur={async () => {
            // No message if `commitOnBlur` reports that there is nothing to announce, nor for a
            // deleted task, whose text was only set aside and didn't update anything.
            if ((await commitOnBlur()) && !isDeleted) toast.success(t('tasks.toast.descriptionUpdated'))
          }}
          className="field-sizing-content -mx-1.5 block max-h-100 min-h-17 w-[calc(100%+12px)] resize-none rounded-input bg-transparent px-1.5 py-1 text-secondary outline-none placeholder:text-quaternary hover:bg-hover focus:bg-input focus:ring-1 focus:ring-accent"
        />
      )}
    </div>
  )
}

/**
 * The properties that are saved as soon as they change. The background of the selected priority is
 * looked up with its value as the index: 2 gives `bg-warning-muted`, and 0 gives no color. A new
 * priority value therefore needs an entry in that array.
 */
function TaskProperties({ task, save }: { task: Task; save(change: TaskChange): void }) {
  const { t } = useTranslation()
  // The hook turns the dates of the task into the strings of the four inputs, and its setters save
  // through `save`. An empty string is a missing date: a time field stays disabled until its day
  // is set, and both time fields are absent for an all-day task.
  const { dates, isAllDay, isRangeInvalid, canBeAllDay, ...setters } = useTaskDates(task, save)
  const created = parseServerDate(task.createdAt)
  return (
    <section className="grid grid-cols-[max-content_1fr] items-center gap-x-4 gap-y-1 text-secondary [&>span]:text-sm [&>span]:text-tertiary">
      <span>{t('tasks.priority')}</span>
      <div role="radiogroup" aria-label={t('tasks.priority')} className="-mx-1.5 flex gap-0.5">
        {taskPriorities.map(({ value, labelKey }) => (
          // biome-ignore lint/a11y/useSemanticElements: an option with an icon and a label
          <button
            key={value}
            type="button"
            role="radio"
            aria-checked={task.priority === value}
            onClick={() => save({ priority: value })}
            className={clsx(
              'flex h-7 items-center gap-1.5 rounded-button px-2 text-sm',
              task.priority === value
                ? ['', 'bg-accent-muted', 'bg-warning-muted', 'bg-danger-muted'][value]
                : 'text-tertiary hover:bg-hover',
            )}
          >
            <PriorityFlag priority={value} className={task.priority === value ? undefined : 'opacity-50'} />
            {t(labelKey)}
          </button>
        ))}
      </div>
      <span>{t('tasks.allDay')}</span>
      <div className="flex h-7 items-center gap-2">
        <Switch
          aria-label={t('tasks.allDay')}
          checked={isAllDay}
          disabled={!canBeAllDay}
          onCheckedChange={setters.toggleAllDay}
        />
        {!canBeAllDay && <span className="text-quaternary text-xs">{t('tasks.allDayRequiresDate')}</span>}
      </div>
      <span>{t('tasks.startDate')}</span>
      <DateAndTime>
        <DateField type="date" label={t('tasks.startDate')} value={dates.startDay} onChange={setters.setStartDay} />
        {!isAllDay && (
          <DateField
            type="time"
            label={t('tasks.startAt')}
            value={dates.startTime}
            disabled={!dates.startDay}
            onChange={setters.setStartTime}
          />
        )}
      </DateAndTime>
      <span>{t('tasks.dueDate')}</span>
      <DateAndTime>
        <DateField type="date" label={t('tasks.dueDate')} value={dates.dueDay} onChange={setters.setDueDay} />
        {!isAllDay && (
          <DateField
            type="time"
            label={t('tasks.dueAt')}
            value={dates.dueTime}
            disabled={!dates.dueDay}
            onChange={setters.setDueTime}
          />
        )}
      </DateAndTime>
      {isRangeInvalid && <ErrorLine text={t('tasks.gantt.invalidDateRange')} className="col-span-2" />}
      <span>{t('tasks.createdAt')}</span>
      <p className="flex h-7 items-center tabular-nums">{formatSortableTime(created) || '-'}</p>
    </section>
  )
}

/** A date field and a time field, which wraps to the next line if there isn't enough room. */
function DateAndTime({ children }: { children: ReactNode }) {
  // Lines are broken by the flex basis, 134 px for a date and 119 px for a time, before anything
  // shrinks, so the time moves down rather than being squeezed. The selectors match direct `input`
  // children: an element wrapped around the inputs would disable these rules.
  return (
    <div className="flex flex-wrap gap-x-3 [&>input::-webkit-calendar-picker-indicator]:ms-1 [&>input[type=date]]:max-w-40 [&>input[type=date]]:flex-[1_1_134px] [&>input[type=time]]:max-w-32 [&>input[type=time]]:flex-[1_0_119px]">
      {children}
    </div>
  )
}

function ProgressPart({ task, allTasks }: Pick<TaskDetailPanelProps, 'task' | 'allTasks'>) {
  const { t } = useTranslation()
  // Builds the tree of all tasks, not only of this one's children, so it is kept until the list or
  // the task changes.
  const node = useMemo(() => findNode(buildTaskTree(allTasks), task.id), [allTasks, task.id])
  // The task can be missing from `allTasks`; then the whole section is left out.
  if (!node) return null
  const { progress, completedChildren: completed, totalChildren: total } = computeTaskProgress(node)
  const due = taskDueDay(task)
  return (
    <section>
      <h3 className="ui-caption mb-1">{t('tasks.progress.title')}</h3>
      <p className="flex items-baseline gap-2">
        <strong className="font-semibold text-xl tabular-nums">{progress}%</strong>
        <span className="flex-1 text-sm text-tertiary">
          {total > 0
            ? t('tasks.progress.childrenStats', { completed, total, count: total })
            : t(taskStatusLabels[isDone(task) ? 'done' : task.status] ?? taskStatusLabels.todo)}
        </span>
        {due && (
          <span className="text-sm text-tertiary">
            {t('tasks.progress.dueLabel')}: {formatDay(due)}
          </span>
        )}
      </p>
      <Meter percent={progress} className="mt-2 block" />
    </section>
  )
}

/**
 * Depth-first search with its own stack, so deep nesting can't exhaust the call stack. With the
 * roots A and B, and C below B, it visits B, C, A.
 */
function findNode(nodes: readonly TaskTreeNode[], id: string): TaskTreeNode | undefined {
  // A copy, because `pop` and `push` would otherwise change the tree that `useMemo` keeps.
  const stack = [...nodes]
  for (let node = stack.pop(); node; node = stack.pop()) {
    if (node.id === id) return node
    stack.push(...node.children)
  }
  return undefined
}

/**
 * Lists the direct subtasks with the number of done ones. The check box toggles a subtask in
 * place, while its name opens it in the panel.
 */
function Subtasks({ subtasks, onToggle, onSelectTask }: TaskDetailPanelProps & { subtasks: readonly Task[] }) {
  const { t } = useTranslation()
  return (
    <section>
      <h3 className="ui-caption mb-1">
        {t('tasks.subtasks')}{' '}
        <span className="tabular-nums">
          {subtasks.filter(isDone).length}/{subtasks.length}
        </span>
      </h3>
      {subtasks.map((subtask) => {
        // The title as plain text, used for the label, the tooltip and the button. The button
        // shows up to 30 characters in full; a longer name is cut and gets three dots, and the
        // tooltip still has all of it.
        const name = titleText(subtask.title)
        return (
          <div key={subtask.id} className="-mx-2 flex h-7 items-center gap-2.5 rounded-button px-2 hover:bg-hover">
            <TaskCheck task={subtask} label={name} onToggle={() => onToggle(subtask.id)} />
            <button
              type="button"
              title={name}
              onClick={() => onSelectTask(subtask.id)}
              className={clsx('min-w-0 flex-1 truncate text-left', isDone(subtask) && 'text-tertiary line-through')}
            >
              {name.length > 30 ? `${sliceText(name, 0, 30)}...` : name}
            </button>
            <PriorityFlag priority={subtask.priority} />
          </div>
        )
      })}
    </section>
  )
}
