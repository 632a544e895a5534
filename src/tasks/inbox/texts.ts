/*
 * Registers the Chinese and English texts of the inbox when the module is first imported. It
 * exports nothing, so a module that needs these texts imports it for that side effect. Both
 * objects have the same keys under taskInbox, and a new text belongs in both.
 */
import { addTexts } from '@/i18n/texts'

const zhCN = {
  taskInbox: {
    title: '收集箱',
    subtitle: '先捕获，稍后再决定项目、日期和执行方式',
    capture: '快速捕获',
    refresh: '刷新',
    empty: '收集箱已清空',
    emptyHint: '在任意页面按 Ctrl/⌘ + Shift + A，或选中文本后快速创建待办。',
    organize: '整理完成',
    organizeHint: '移出收集箱，任务仍保留在全部任务中',
    complete: '完成任务',
    source: '来源',
    loadFailed: '加载收集箱失败',
    updateFailed: '更新收集箱失败',
    completeFailed: '完成任务失败',
    captured: '捕获',
    justNow: '刚刚',
    remaining: '条待整理',
    high: '高优先级',
    fromNote: '笔记',
    fromDiary: '说说',
    fromSelection: '选中文本',
    fromAnywhere: '快速捕获',
  },
}

const en = {
  taskInbox: {
    title: 'Inbox',
    subtitle: 'Capture first, decide projects, dates and execution later',
    capture: 'Quick capture',
    refresh: 'Refresh',
    empty: 'Inbox zero',
    emptyHint: 'Press Ctrl/⌘ + Shift + A anywhere, or select text before capturing a task.',
    organize: 'Organized',
    organizeHint: 'Remove from Inbox; the task remains in All tasks',
    complete: 'Complete task',
    source: 'Source',
    loadFailed: 'Failed to load Inbox',
    updateFailed: 'Failed to update Inbox',
    completeFailed: 'Failed to complete task',
    captured: 'Captured',
    justNow: 'just now',
    remaining: 'to organize',
    high: 'High',
    fromNote: 'Note',
    fromDiary: 'Diary',
    fromSelection: 'Selection',
    fromAnywhere: 'Quick capture',
  },
}

addTexts({ 'zh-CN': zhCN, en })

/**
 * Merges the shape of the English object into the shared TextSources interface. Because the type
 * comes from en alone, a key added just to zhCN would stay unknown to it.
 */
declare module '@/i18n/keys' {
  interface TextSources {
    tasksInbox: typeof en
  }
}
