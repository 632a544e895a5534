/*
 * Registers the time planner's wording in Chinese and English as soon as the module is imported,
 * so importing it for its side effect is enough. Both objects go to `addTexts` in one call, and
 * the module declaration adds the English shape to the known text keys for the type checker.
 */
import { addTexts } from '@/i18n/texts'

/**
 * The capacity warning spells out 8 hours, so it has to change together with
 * `PLANNER_DAY_CAPACITY_MINUTES`, in both languages.
 */
const zhCN = {
  timePlanner: {
    title: '时间规划',
    subtitle: '把任务放进日程，不修改截止时间',
    today: '今天',
    task: '选择任务',
    chooseTask: '选择一个未完成任务…',
    estimate: '预估时长',
    clearEstimate: '清除预估',
    start: '开始时间',
    duration: '时间块',
    add: '加入日程',
    scheduled: '已安排',
    capacity: '日容量',
    conflicts: '时间冲突',
    noBlocks: '这一天还没有安排时间块',
    noTasks: '当前空间没有可安排的未完成任务',
    loadFailed: '加载时间规划失败',
    saveFailed: '保存时间规划失败',
    deleteFailed: '删除时间块失败',
    edit: '调整',
    completed: '已完成',
    overCapacity: '当天安排已超过 8 小时容量',
    conflictHint: '存在重叠时间块，请调整安排',
    refresh: '刷新',
    blocks: '个时间块',
    occupied: '实际占用',
    previousDay: '前一天',
    nextDay: '后一天',
    day: '日期',
  },
}

/**
 * `blocks_one` follows the plural suffixes of i18next and has no Chinese counterpart, because
 * Chinese has no separate singular form.
 */
const en = {
  timePlanner: {
    title: 'Time planning',
    subtitle: 'Schedule tasks without changing their deadlines',
    today: 'Today',
    task: 'Task',
    chooseTask: 'Choose an unfinished task…',
    estimate: 'Estimate',
    clearEstimate: 'Clear estimate',
    start: 'Start',
    duration: 'Time block',
    add: 'Schedule',
    scheduled: 'Scheduled',
    capacity: 'Daily capacity',
    conflicts: 'Conflicts',
    noBlocks: 'No time blocks scheduled for this day',
    noTasks: 'No unfinished tasks are available in this space',
    loadFailed: 'Failed to load time planning',
    saveFailed: 'Failed to save time planning',
    deleteFailed: 'Failed to delete time block',
    edit: 'Adjust',
    completed: 'Completed',
    overCapacity: 'This day exceeds the 8-hour planning capacity',
    conflictHint: 'Some time blocks overlap',
    refresh: 'Refresh',
    blocks: 'blocks',
    blocks_one: 'block',
    occupied: 'occupied',
    previousDay: 'Previous day',
    nextDay: 'Next day',
    day: 'Day',
  },
}

addTexts({ 'zh-CN': zhCN, en })

/**
 * The types come from `en`, so a key added just to `zhCN` stays unknown to them.
 */
declare module '@/i18n/keys' {
  interface TextSources {
    tasksPlanner: typeof en
  }
}
