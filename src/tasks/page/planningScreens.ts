import { onFirstUse } from '@/ui/onFirstUse'
import { taskOffline } from '../offline/install'

/** The screens that the task page hosts. Each arrives on first use. */
export const planningScreens = {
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

/** Fetches them all, one after the other, and what they show: plans are made on the train. */
export async function loadPlanningScreens(): Promise<void> {
  for (const screen of Object.values(planningScreens)) await screen.load()
  await import('../capture/TaskCaptureDialog')
  await (await taskOffline())?.readAhead()
}
