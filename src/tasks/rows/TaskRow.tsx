/*
 * Renders one task as a row of a tree or flat list, with its title, extra lines, state icons and
 * tools. The row keeps no state: what it shows comes from props, and clicks and drags are passed
 * to the shared actions with the task or its id. Its height is calculated from the task instead of
 * being measured, so the calculation and the rendered lines must be changed together. Narrow lists
 * move the due day and creator to a line of their own and reduce the tools.
 */
import clsx from 'clsx'
import { Ban, Bell, ChevronRight, Plus, Repeat2, Trash2, User } from 'lucide-react'
import { type DragEvent, memo } from 'react'
import { useTranslation } from 'react-i18next'
import type { Task } from '@/api/routes/tasks'
import { sliceText } from '@/lib/sliceText'
import { Checkbox } from '@/ui/Checkbox'
import { IconButton } from '@/ui/IconButton'
import { onFirstClick } from '@/ui/onFirstClick'
import { useMayWriteInSpace } from '@/workspace/workspaces'
import { taskDueDay } from '../model/fields'
import { isRepeating } from '../model/repeat'
import { isDone, type TaskProgress } from '../model/tree'
import { Meter } from '../panels/Meter'
import { PriorityFlag, TaskCheck } from './statusAndPriority'
import { TaskDueBadge } from './TaskDueBadge'
import { TaskTitleView } from './TaskTitleView'
import { descriptionLine, titleText } from './titleParts'
import '../texts'

/** Actions of rows. The functions must be stable, so that only changed rows are rendered. */
export interface TaskRowActions {
  toggle(id: string): void
  /**
   * Called by the title and, during multi-selection, by the checkbox, so the receiver has to tell
   * opening from selecting.
   */
  openOrSelect(task: Task): void
  openById(id: string): void
  remove(id: string): void
  toggleExpanded(id: string): void
  addChild(id: string): void
  startDrag(event: DragEvent, id: string): void
  /** `id`: the row under the pointer; null below the list. */
  dragOver(event: DragEvent, id: string | null): void
  /**
   * Takes the same id as dragOver, so null is possible here too.
   */
  drop(event: DragEvent, id: string | null): void
  /**
   * Handed to the row as the event handler itself, so it must work without being called on the
   * actions object.
   */
  endDrag(): void
}

interface TaskRowProps {
  task: Task
  /** Depth in the tree; missing in flat lists. */
  depth?: number
  isExpanded?: boolean
  /**
   * Without it, the row counts as having no children and shows neither the expand button nor the
   * counts.
   */
  progress?: TaskProgress
  /** Ancestors shown above a subtask in a flat list, starting with the topmost. */
  ancestors?: readonly Task[]
  isBlocked: boolean
  /**
   * Whether this is the task currently open; it is highlighted and marked with aria-current.
   */
  open: boolean
  /** undefined: multi-selection is off. */
  isChosen?: boolean
  /** Where a dragged task would land. */
  dropEdge?: 'top' | 'bottom'
  isDraggable: boolean
  isCreatorShown: boolean
  isNarrow: boolean
  actions: TaskRowActions
}

/**
 * In characters; the full title is in the tooltip.
 */
const maxAncestorLength = 12

/** Indentation in px; smaller in narrow lists, to leave room for titles. */
export const taskIndent = (depth: number, isNarrow: boolean) => Math.min(depth, 6) * (isNarrow ? 12 : 24)

/** The height of a row in px. Description, ancestors, creator and, in narrow lists, the due day need another line. */
export function taskRowHeight({
  task,
  ancestors,
  isCreatorShown,
  isNarrow,
}: Pick<TaskRowProps, 'task' | 'ancestors' | 'isCreatorShown' | 'isNarrow'>): number {
  // Whitespace alone doesn't count as a description, here as well as where the line is rendered.
  // If the two checks differed, the row would be too high or cut its content.
  const hasDescription = task.description?.trim() ? 1 : 0
  const hasAncestors = ancestors && ancestors.length > 0 ? 1 : 0
  const hasCreator = isCreatorShown && task.creatorName ? 1 : 0
  // A description and a creator give 36 + 16 * 2 = 68.
  if (!isNarrow) return 36 + 16 * (hasDescription + hasAncestors + hasCreator)
  // Due day and creator share one line of 18 px, so it is added once even if both exist. A
  // description and a due day give 44 + 16 + 18 = 78.
  return 44 + 16 * (hasDescription + hasAncestors) + (taskDueDay(task) || hasCreator ? 18 : 0)
}

/**
 * Memoized with a shallow comparison, so arrays and objects such as ancestors and progress must
 * keep their identity while their content is unchanged. The title button covers the whole row
 * through its ::after element, which makes the row clickable. The other controls are positioned
 * with a z-index above it; a new control without one would be covered, and its clicks would open
 * the task.
 */
export const TaskRow = memo(function TaskRow(props: TaskRowProps) {
  // A missing depth marks a flat list, which has no room for the expand button and a fixed padding
  // of 16 px. In a wide tree, depth 2 gives 4 + 2 * 24 = 52 px, and from depth 6 on the padding
  // stays at 148 px.
  const { task, depth, isExpanded, progress, isBlocked, open, isChosen, isNarrow, actions } = props
  const { t } = useTranslation()
  // Decides whether the buttons for adding a subtask and deleting are rendered.
  const mayWrite = useMayWriteInSpace()
  // Besides the look of the title, this hides the blocked icon, as a finished task no longer waits
  // for others.
  const isCompleted = isDone(task)
  const hasChildren = (progress?.totalChildren ?? 0) > 0
  // Serves as the accessible name of the row and of its checkbox.
  const name = titleText(task.title)
  // The name, or a falsy value if there is none or it isn't wanted. The row height depends on the
  // same condition.
  const creator = props.isCreatorShown && task.creatorName
  return (
    // biome-ignore lint/a11y/useSemanticElements: a row of several controls; its title is the button for the keyboard
    <div
      role="group"
      aria-label={name}
      aria-current={open || undefined}
      data-task-id={task.id}
      draggable={props.isDraggable}
      onDragStart={(event) => actions.startDrag(event, task.id)}
      onDragOver={(event) => actions.dragOver(event, task.id)}
      onDrop={(event) => actions.drop(event, task.id)}
      onDragEnd={actions.endDrag}
      style={{ height: taskRowHeight(props), paddingLeft: depth === undefined ? 16 : 4 + taskIndent(depth, isNarrow) }}
      className={clsx(
        'ui-host relative flex items-center gap-2.5 rounded-card pr-2 md:gap-3',
        open || isChosen ? 'bg-active' : 'hover:bg-hover',
        props.dropEdge && 'before:absolute before:inset-x-0 before:h-0.5 before:rounded-full before:bg-accent',
        props.dropEdge === 'top' && 'before:top-0',
        props.dropEdge === 'bottom' && 'before:bottom-0',
      )}
    >
      {depth !== undefined && (
        // Above the enlarged click area of the checkbox.
        <span className="relative z-20 -mr-1.5 w-4 shrink-0 md:-mr-2">
          {hasChildren && (
            <button
              type="button"
              aria-expanded={isExpanded}
              aria-label={t(isExpanded ? 'tasks.collapse' : 'tasks.expand')}
              onClick={() => actions.toggleExpanded(task.id)}
              className="relative grid size-4 place-items-center rounded-[4px] text-faint before:absolute before:-inset-y-3.5 before:right-0 before:-left-4 hover:text-primary pointer-fine:before:hidden"
            >
              <ChevronRight className={clsx('size-3.5 transition-transform', isExpanded && 'rotate-90')} />
            </button>
          )}
        </span>
      )}
      {isChosen === undefined ? (
        <TaskCheck task={task} label={name} onToggle={() => actions.toggle(task.id)} />
      ) : (
        <Checkbox
          checked={isChosen}
          aria-label={name}
          onCheckedChange={() => actions.openOrSelect(task)}
          className="relative z-10"
        />
      )}
      <div className="min-w-0 flex-1">
        {props.ancestors && props.ancestors.length > 0 && (
          <p className="truncate text-quaternary text-xs">
            {props.ancestors.map((ancestor, index) => (
              <span key={ancestor.id}>
                {index > 0 && ' / '}
                <button
                  type="button"
                  title={titleText(ancestor.title)}
                  onClick={() => actions.openById(ancestor.id)}
                  className="relative z-10 hover:text-primary hover:underline"
                >
                  {shorten(titleText(ancestor.title), maxAncestorLength)}
                </button>
              </span>
            ))}
          </p>
        )}
        <button
          type="button"
          onClick={() => actions.openOrSelect(task)}
          className="block w-full text-left outline-none after:absolute after:inset-0 after:rounded-card after:content-[''] focus-visible:after:outline-2 focus-visible:after:outline-accent [&>span]:line-clamp-1"
        >
          <TaskTitleView title={task.title} compact isCompleted={isCompleted} />
        </button>
        {task.description?.trim() && (
          <p className="truncate text-quaternary text-sm leading-4">{descriptionLine(task.description)}</p>
        )}
        {isNarrow && (taskDueDay(task) || creator) && (
          <p className="flex items-center gap-3 leading-[18px]">
            <TaskDueBadge dateStr={taskDueDay(task)} dueAt={task.dueAt} isCompleted={isCompleted} />
            {creator && <Creator name={creator} />}
          </p>
        )}
        {!isNarrow && creator && <Creator name={creator} />}
      </div>
      <div className="relative z-10 flex shrink-0 items-center gap-2 text-faint">
        {mayWrite && (
          <IconButton
            label={t('tasks.addChild')}
            onClick={() => actions.addChild(task.id)}
            className="ui-tools max-md:order-last"
          >
            <Plus />
          </IconButton>
        )}
        {hasChildren && progress && !isNarrow && <Progress progress={progress} />}
        {hasChildren && progress && isNarrow && (
          <span className="text-sm text-tertiary tabular-nums">
            {progress.completedChildren}/{progress.totalChildren}
          </span>
        )}
        {isNarrow && <StatusIcons task={task} isBlocked={isBlocked && !isCompleted} />}
        {!isNarrow && (
          <>
            <span className="flex w-26">
              <TaskDueBadge dateStr={taskDueDay(task)} dueAt={task.dueAt} isCompleted={isCompleted} />
            </span>
            <span className="flex w-13 items-center justify-end gap-1.5">
              <StatusIcons task={task} isBlocked={isBlocked && !isCompleted} />
            </span>
          </>
        )}
        <PriorityFlag
          priority={task.priority}
          className={clsx(task.priority < 3 && (isNarrow ? 'hidden' : 'ui-tools'))}
        />
        {!isNarrow && mayWrite && (
          <IconButton
            label={t('tasks.deleteTask')}
            danger
            onClick={onFirstClick(() => actions.remove(task.id))}
            className="ui-tools pointer-coarse:hidden"
          >
            <Trash2 />
          </IconButton>
        )}
      </div>
    </div>
  )
})

/**
 * Icons for active reminders, repetition and blocking, in this order. The caller has already set
 * isBlocked to false for completed tasks. The tooltips are on the spans, because a title attribute
 * on an SVG element isn't shown as one.
 */
function StatusIcons({ task, isBlocked }: { task: Task; isBlocked: boolean }) {
  const { t } = useTranslation()
  // Its text key is the one that the repeat editor uses for the option of the same kind.
  const rule = task.repeatRule
  return (
    <>
      {(task.activeReminderCount ?? 0) > 0 && (
        <span title={t('tasks.reminder.title')}>
          <Bell aria-label={t('tasks.reminder.title')} className="size-3.5" />
        </span>
      )}
      {isRepeating(task) && (
        <span title={t(`tasks.repeat.${rule}`)}>
          <Repeat2 aria-label={t(`tasks.repeat.${rule}`)} className="size-3.5" />
        </span>
      )}
      {isBlocked && (
        <span title={t('tasks.dependencies.blockedByIncomplete')}>
          <Ban aria-label={t('tasks.dependencies.blockedByIncomplete')} className="size-3.5 text-danger" />
        </span>
      )}
    </>
  )
}

/**
 * Used in wide rows, and hidden by CSS below the lg breakpoint, where the title needs the space.
 * The percentage is passed to the meter as it comes and isn't derived from the two counts.
 */
function Progress({ progress: { completedChildren, totalChildren, progress } }: { progress: TaskProgress }) {
  const counts = `${completedChildren}/${totalChildren}`
  return (
    <span title={counts} className="flex items-center gap-2 text-sm text-tertiary tabular-nums max-lg:hidden">
      {counts}
      <Meter percent={progress} className="w-11" />
    </span>
  )
}

/**
 * The visible name may be truncated, so the tooltip holds it in full.
 */
function Creator({ name }: { name: string }) {
  const { t } = useTranslation()
  return (
    <span title={t('common.createdBy', { name })} className="flex items-center gap-1 text-quaternary text-xs leading-4">
      <User className="size-3" />
      <span className="truncate">{name}</span>
    </span>
  )
}

/**
 * The ellipsis comes on top of the limit: with a limit of 12, a title of 12 characters stays
 * whole, and a longer one is cut and gets "…". As a const it may stand below TaskRow, because it
 * is called when a row renders, after the module has been evaluated.
 */
const shorten = (text: string, limit: number): string => (text.length > limit ? `${sliceText(text, 0, limit)}…` : text)
