/*
 * Registers the texts of the My Day panel in Chinese and English as a side effect of the import,
 * and adds their keys to the typed texts.
 */
import { addTexts } from '@/i18n/texts'

/**
 * The focus limit is written out as 3 in both languages, so these texts must change together with
 * maxFocusTasks.
 */
const zhCN = {
  myDay: {
    title: '我的一天',
    subtitle: '主动选择今天要完成的任务，不修改原截止日期',
    focus: '今日重点',
    planned: '今日计划',
    suggestions: '建议加入',
    searchResults: '搜索结果',
    search: '搜索其他任务加入今天…',
    empty: '今天还没有安排任务',
    emptyHint: '从建议中加入，或搜索任意未完成任务。',
    completed: '已完成',
    refresh: '刷新任务',
    remove: '移出今日计划',
    add: '加入今天',
    setFocus: '设为今日重点',
    unsetFocus: '取消重点',
    focusLimit: '今日重点最多选择 3 个',
    loadFailed: '加载今日计划失败',
    saveFailed: '保存今日计划失败',
    overdue: '已逾期',
    dueToday: '今天到期',
    noSuggestions: '没有需要优先处理的建议任务',
  },
}

/**
 * The declaration below takes its keys from this object, so a key added to the Chinese texts alone
 * has no type.
 */
const en = {
  myDay: {
    title: 'My Day',
    subtitle: 'Choose what to do today without changing task deadlines',
    focus: 'Focus',
    planned: "Today's plan",
    suggestions: 'Suggested',
    searchResults: 'Search results',
    search: 'Search unfinished tasks…',
    empty: 'Nothing planned for today',
    emptyHint: 'Add one of the suggestions, or search for any unfinished task.',
    completed: 'completed',
    refresh: 'Refresh tasks',
    remove: 'Remove from My Day',
    add: 'Add to My Day',
    setFocus: 'Mark as focus',
    unsetFocus: 'Remove focus',
    focusLimit: 'You can choose up to 3 focus tasks',
    loadFailed: 'Failed to load My Day',
    saveFailed: 'Failed to save My Day',
    overdue: 'Overdue',
    dueToday: 'Due today',
    noSuggestions: 'No urgent suggestions right now',
  },
}

addTexts({ 'zh-CN': zhCN, en })

/**
 * Merges into the existing interface and has no effect at run time.
 */
declare module '@/i18n/keys' {
  interface TextSources {
    tasksMyDay: typeof en
  }
}
