/**
 * English texts for the statistics of tasks and habits, with figures filled in at run time.
 * `percent` is passed without its sign, so 75 gives "Completion 75%". `trendLegend` and
 * `activeArchived` take two named values each, and those names have to be the same in both
 * languages, whatever their order in the sentence.
 */
export const stats = {
  loadFailed: 'Failed to load statistics',
  overview: {
    taskCompletion: 'Completion {{percent}}%',
    overdueTasks: '{{count}} overdue',
    archivedHabits: '{{count}} archived',
    totalCheckins: '{{count}} total check-ins',
  },
  task: {
    completed: '{{count}} completed',
    pending: '{{count}} pending',
    today: '{{count}} due today',
    projectCoverageHint: '{{count}} task(s) assigned to projects',
    trendTitle: '12-Week Task Trend',
    trendDesc: 'Left bar is created, right bar is completed',
    trendLegend: 'Created {{created}} · Completed {{completed}}',
    heatmapTitle: 'Yearly Completion Heatmap',
    empty: 'No tasks available for analytics',
  },
  habit: {
    activeArchived: '{{active}} active · {{archived}} archived',
    checkinDays: '{{count}} check-in days',
    successRate: 'Effective Check-in Rate',
    totalCheckins: '{{count}} total check-ins',
    todayCheckinsHint: '{{count}} active habit(s) checked in today',
    noCheckin: 'No check-in',
  },
}
