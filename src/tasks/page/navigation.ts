/*
 * Defines the tabs, filters and view kinds of the task page as plain data, each with its value,
 * text key and icon. The navigation and the list header map over these arrays, so their order here
 * is the order on screen.
 */
import {
  CalendarCheck,
  CalendarClock,
  CalendarDays,
  CalendarX,
  ChartNoAxesColumn,
  ChartNoAxesGantt,
  CircleCheck,
  Clock,
  Inbox,
  Kanban,
  List,
  ListTodo,
  type LucideIcon,
  Repeat2,
  Sun,
} from 'lucide-react'
import type { TaskFilter, TaskStats } from '@/api/routes/tasks'
import type { TextKey } from '@/i18n'
import '../texts'

/**
 * The tasks tab has no entry below, because it is reached through the filters.
 */
export type TaskTab = 'inbox' | 'tasks' | 'my-day' | 'planner' | 'habits' | 'stats'
export type TaskViewKind = 'list' | 'board' | 'calendar' | 'timeline'

interface Entry<T> {
  value: T
  labelKey: TextKey
  icon: LucideIcon
}

/**
 * count names the field of TaskStats that holds the number for the filter. It differs from the
 * value only for all, which reads total.
 */
export const taskFilters: readonly (Entry<TaskFilter> & { count: keyof TaskStats })[] = [
  { value: 'all', labelKey: 'tasks.allTasks', icon: ListTodo, count: 'total' },
  { value: 'today', labelKey: 'tasks.today', icon: CalendarCheck, count: 'today' },
  { value: 'week', labelKey: 'tasks.next7Days', icon: CalendarDays, count: 'week' },
  { value: 'overdue', labelKey: 'tasks.overdue', icon: CalendarX, count: 'overdue' },
  { value: 'completed', labelKey: 'tasks.completed', icon: CircleCheck, count: 'completed' },
]

export const inboxTab: Entry<TaskTab> = { value: 'inbox', labelKey: 'tasks.inbox', icon: Inbox }
/**
 * The sidebar and the strip look for the value habits to attach the count of open habits.
 */
export const planTabs: readonly Entry<TaskTab>[] = [
  { value: 'my-day', labelKey: 'tasks.myDay', icon: Sun },
  { value: 'planner', labelKey: 'tasks.timePlanning', icon: Clock },
  { value: 'habits', labelKey: 'habits.title', icon: Repeat2 },
  { value: 'stats', labelKey: 'stats.title', icon: ChartNoAxesColumn },
]

export const viewKinds: readonly Entry<TaskViewKind>[] = [
  { value: 'list', labelKey: 'tasks.listView', icon: List },
  { value: 'board', labelKey: 'tasks.boardView', icon: Kanban },
  { value: 'calendar', labelKey: 'tasks.calendarView', icon: CalendarClock },
  { value: 'timeline', labelKey: 'tasks.timelineView', icon: ChartNoAxesGantt },
]
