/*
 * Gives the task page its screens through one map of lazy components, so that opening the page
 * doesn't fetch the code of each view. A screen's module is imported when its component is first
 * needed, or earlier when the loader below walks through the same map. That loader then fetches
 * the capture dialog, which isn't in the map, and finally the offline data.
 */
import { lazyComponent } from '@/ui/lazyComponent'
import { taskOffline } from '../offline/install'

/** The screens of the task page, loaded on first use. */
export const planningScreens = {
  TaskKanbanBoard: lazyComponent(async () => (await import('../board/TaskKanbanBoard')).TaskKanbanBoard),
  TaskMonthCalendar: lazyComponent(async () => (await import('../month/TaskMonthCalendar')).TaskMonthCalendar),
  TaskGanttView: lazyComponent(async () => (await import('../timeline/TaskGanttView')).TaskGanttView),
  ReminderCenter: lazyComponent(async () => (await import('../reminderCenter/ReminderCenter')).ReminderCenter),
  CalendarFeedPanel: lazyComponent(async () => (await import('../calendarFeed/CalendarFeedPanel')).CalendarFeedPanel),
  CalendarExportTargetsPanel: lazyComponent(
    async () => (await import('../calendarFeed/CalendarFeedPanel')).CalendarExportTargetsPanel,
  ),
  HabitRow: lazyComponent(async () => (await import('../habits/HabitRow')).HabitRow),
  HabitStatsStrip: lazyComponent(async () => (await import('../habits/HabitStatsStrip')).HabitStatsStrip),
  TaskStatsPage: lazyComponent(async () => (await import('../stats/TaskStatsPage')).TaskStatsPage),
  TaskInbox: lazyComponent(async () => (await import('../inbox/TaskInbox')).TaskInbox),
  MyDay: lazyComponent(async () => (await import('../myDay/MyDay')).MyDay),
  TaskTimePlanner: lazyComponent(async () => (await import('../planner/TaskTimePlanner')).TaskTimePlanner),
}

/** Loads all screens and their data one by one, for offline use. */
export async function loadPlanningScreens(): Promise<void> {
  // Each load is awaited before the next one starts. If one import fails, the returned promise
  // rejects and the remaining steps are skipped.
  for (const screen of Object.values(planningScreens)) await screen.load()
  await import('../capture/TaskCaptureDialog')
  // Without offline support there is nothing to prefetch, and the function still resolves.
  await (await taskOffline())?.prefetch()
}
