/**
 * Chinese texts for the task and habit statistics. Names in double braces are replaced by the
 * values passed along: a `count` of 3 turns `逾期 {{count}} 项` into `逾期 3 项`. `taskCompletion` has
 * its own percent sign, so `percent` comes without one.
 */
export const stats = {
  loadFailed: '加载统计失败',
  overview: {
    taskCompletion: '完成率 {{percent}}%',
    overdueTasks: '逾期 {{count}} 项',
    archivedHabits: '归档 {{count}} 个',
    totalCheckins: '累计打卡 {{count}} 次',
  },
  task: {
    completed: '已完成 {{count}} 项',
    pending: '待完成 {{count}} 项',
    today: '今天到期 {{count}} 项',
    projectCoverageHint: '{{count}} 项已归类到项目',
    trendTitle: '近 12 周任务趋势',
    trendDesc: '左侧为创建数，右侧为完成数',
    trendLegend: '创建 {{created}} · 完成 {{completed}}',
    heatmapTitle: '年度完成热力图',
    empty: '暂无可统计的任务',
  },
  habit: {
    activeArchived: '活跃 {{active}} · 归档 {{archived}}',
    checkinDays: '累计打卡 {{count}} 天',
    successRate: '有效打卡率',
    totalCheckins: '累计打卡 {{count}} 次',
    todayCheckinsHint: '已有 {{count}} 个活跃习惯打卡',
    noCheckin: '未打卡',
  },
}
