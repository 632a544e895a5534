import type { ComponentType } from 'react'
import type { CheckinStatus, Habit, HabitCheckin, HabitStats } from '@/api/routes/habits'
import type { Task, TaskDependency, TaskProject, TaskStats, TaskStatus } from '@/api/routes/tasks'
import { onFirstUse } from '@/ui/onFirstUse'
import { taskOffline } from '../offline/install'
import type { MovedDates } from '../planning/timeline'

/** A panel that brings its own data, and tells when it has changed a task. */
interface PlanningPanelProps {
  initiallyExpanded: boolean
  standalone: boolean
  onTaskMutated(): void
}

/** The screens that the task page hosts. */
export interface PlanningScreens {
  TaskKanbanBoard: ComponentType<{
    tasks: readonly Task[]
    onSelect(task: Task): void
    onStatusChange(taskId: string, status: TaskStatus): void
  }>
  TaskMonthCalendar: ComponentType<{
    tasks: readonly Task[]
    onSelect(task: Task): void
    onMoveTaskDate(taskId: string, dateKey: string): void
  }>
  TaskGanttView: ComponentType<{
    tasks: readonly Task[]
    projects: readonly TaskProject[]
    dependencies: readonly TaskDependency[]
    onSelect(task: Task): void
    onUpdateTaskDateRange(taskId: string, patch: MovedDates): void
  }>
  ReminderCenter: ComponentType<{ open: boolean; onClose(): void; onSelectTask(taskId: string): void }>
  CalendarFeedPanel: ComponentType
  CalendarExportTargetsPanel: ComponentType
  HabitRow: ComponentType<{
    habit: Habit
    onCheckin(habit: Habit, status: CheckinStatus, note: string): Promise<void>
    onArchiveToggle(habit: Habit, archived: boolean): Promise<void>
    onDelete(habit: Habit): Promise<void>
  }>
  HabitStatsStrip: ComponentType<{ stats: HabitStats | null }>
  TaskStatsPage: ComponentType<{
    tasks: readonly Task[]
    projects: readonly TaskProject[]
    taskStats: TaskStats | null
    habits: readonly Habit[]
    habitStats: HabitStats | null
    checkins: readonly HabitCheckin[]
    loading: boolean
    onRefresh(): void
  }>
  TaskInbox: ComponentType<PlanningPanelProps>
  MyDay: ComponentType<PlanningPanelProps>
  TaskTimePlanner: ComponentType<PlanningPanelProps>
}

/**
 * What stands here is on offer: its tab, view, menu entry and count. Each arrives on first use:
 * `TaskInbox: onFirstUse(async () => (await import('…')).TaskInbox)`.
 */
const onOffer = {
  TaskKanbanBoard: onFirstUse(async () => (await import('../board/TaskKanbanBoard')).TaskKanbanBoard),
  TaskMonthCalendar: onFirstUse(async () => (await import('../month/TaskMonthCalendar')).TaskMonthCalendar),
  TaskGanttView: onFirstUse(async () => (await import('../timeline/TaskGanttView')).TaskGanttView),
  ReminderCenter: onFirstUse(async () => (await import('../reminderCenter/ReminderCenter')).ReminderCenter),
  CalendarFeedPanel: onFirstUse(async () => (await import('../calendarFeed/CalendarFeedPanel')).CalendarFeedPanel),
  CalendarExportTargetsPanel: onFirstUse(
    async () => (await import('../calendarFeed/CalendarFeedPanel')).CalendarExportTargetsPanel,
  ),
  HabitRow: onFirstUse(async () => (await import('../habits/HabitRow')).HabitRow),
  HabitStatsStrip: onFirstUse(async () => (await import('../habits/HabitStatsStrip')).HabitStatsStrip),
  TaskStatsPage: onFirstUse(async () => (await import('../stats/TaskStatsPage')).TaskStatsPage),
  TaskInbox: onFirstUse(async () => (await import('../inbox/TaskInbox')).TaskInbox),
  MyDay: onFirstUse(async () => (await import('../myDay/MyDay')).MyDay),
  TaskTimePlanner: onFirstUse(async () => (await import('../planner/TaskTimePlanner')).TaskTimePlanner),
}

export const planningScreens: Partial<PlanningScreens> = onOffer

/** Fetches them all, one after the other, and what they show: plans are made on the train. */
export async function loadPlanningScreens(): Promise<void> {
  for (const screen of Object.values(onOffer)) await screen.load()
  await import('../capture/TaskCaptureDialog')
  await (await taskOffline())?.readAhead()
}
