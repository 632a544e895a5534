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
import { type PlanningScreens, planningScreens } from './planningScreens'

export type TaskTab = 'inbox' | 'tasks' | 'my-day' | 'planner' | 'habits' | 'stats'
export type TaskViewKind = 'list' | 'board' | 'calendar' | 'timeline'

interface Entry<Value> {
  value: Value
  labelKey: TextKey
  icon: LucideIcon
  /** Offered only while this screen is there. */
  needs?: keyof PlanningScreens
}

const isOffered = ({ needs }: Entry<unknown>) => !needs || planningScreens[needs] !== undefined

export const taskFilters: readonly (Entry<TaskFilter> & { count: keyof TaskStats })[] = [
  { value: 'all', labelKey: 'tasks.allTasks', icon: ListTodo, count: 'total' },
  { value: 'today', labelKey: 'tasks.today', icon: CalendarCheck, count: 'today' },
  { value: 'week', labelKey: 'tasks.next7Days', icon: CalendarDays, count: 'week' },
  { value: 'overdue', labelKey: 'tasks.overdue', icon: CalendarX, count: 'overdue' },
  { value: 'completed', labelKey: 'tasks.completed', icon: CircleCheck, count: 'completed' },
]

const inbox: Entry<TaskTab> = { value: 'inbox', labelKey: 'tasks.inbox', icon: Inbox, needs: 'TaskInbox' }
const plans: readonly Entry<TaskTab>[] = [
  { value: 'my-day', labelKey: 'tasks.myDay', icon: Sun, needs: 'MyDay' },
  { value: 'planner', labelKey: 'tasks.timePlanning', icon: Clock, needs: 'TaskTimePlanner' },
  { value: 'habits', labelKey: 'habits.title', icon: Repeat2, needs: 'HabitRow' },
  { value: 'stats', labelKey: 'stats.title', icon: ChartNoAxesColumn, needs: 'TaskStatsPage' },
]

const viewKinds: readonly Entry<TaskViewKind>[] = [
  { value: 'list', labelKey: 'tasks.listView', icon: List },
  { value: 'board', labelKey: 'tasks.boardView', icon: Kanban, needs: 'TaskKanbanBoard' },
  { value: 'calendar', labelKey: 'tasks.calendarView', icon: CalendarClock, needs: 'TaskMonthCalendar' },
  { value: 'timeline', labelKey: 'tasks.timelineView', icon: ChartNoAxesGantt, needs: 'TaskGanttView' },
]

/** What there is to choose from by now. */
export const offeredTabs = () => ({ inbox: isOffered(inbox) ? inbox : undefined, plans: plans.filter(isOffered) })
export const offeredViewKinds = () => viewKinds.filter(isOffered)
