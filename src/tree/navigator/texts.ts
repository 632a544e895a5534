/*
 * Registers the navigator's texts in Chinese and English and adds their keys to the types of the
 * translation function. This happens on import, so a component that uses these keys imports the
 * module for its effect alone.
 */
import { addTexts } from '@/i18n/texts'

/**
 * Keep the keys and the names in double braces equal in both languages. Callers pass the values by
 * name, as in `sortLabel` with `mode`, so a renamed placeholder would not be filled.
 */
const zhCN = {
  navigator: {
    tabs: '内容浏览方式',
    recent: '最近',
    browse: '全部',
    search: '搜索目录与文档',
    searchShort: '搜索…',
    clearSearch: '清空搜索',
    sortLabel: '目录排序，当前为{{mode}}',
    toggleWhileSearching: '清除搜索后可批量展开或收起',
    createIn: '在“{{title}}”中新建',
    moreActions: '更多目录操作',
    path: '当前位置',
    back: '返回上一级',
    results: '搜索结果 · {{count}}',
    noResults: '没有匹配内容',
    noResultsHint: '可尝试缩短关键词或检查名称。',
    recentTitle: '最近使用',
    recentHint: '最近打开优先，其他文档按最近更新时间补充',
    noRecent: '暂无最近文档',
    noRecentHint: '打开过或最近更新的文档会出现在这里。',
    emptyFolder: '当前目录为空',
    emptyFolderHint: '点击右上角加号创建文档或子目录。',
    empty: '暂无内容',
    emptyHint: '点击右上角加号创建第一个根目录。',
    showChildren: '查看“{{title}}”的子内容',
    createUnder: '在“{{title}}”下新建内容',
    more: '更多：{{title}}',
  },
}

/**
 * The English object also serves as the source of the key types below.
 */
const en = {
  navigator: {
    tabs: 'Ways to browse',
    recent: 'Recent',
    browse: 'All',
    search: 'Search folders and notes',
    searchShort: 'Search…',
    clearSearch: 'Clear search',
    sortLabel: 'Sort folders, now by {{mode}}',
    toggleWhileSearching: 'Clear the search to expand or collapse all',
    createIn: 'Create in "{{title}}"',
    moreActions: 'More actions',
    path: 'Where you are',
    back: 'Up one level',
    results: 'Search results · {{count}}',
    noResults: 'No matches',
    noResultsHint: 'Try fewer letters, or check the name.',
    recentTitle: 'Recently used',
    recentHint: 'Opened last comes first, then what was updated last',
    noRecent: 'No recent notes',
    noRecentHint: 'Notes that you open or change appear here.',
    emptyFolder: 'This folder is empty',
    emptyFolderHint: 'Use the plus above to create a note or a folder.',
    empty: 'Nothing here yet',
    emptyHint: 'Use the plus above to create your first folder.',
    showChildren: 'Show what is in "{{title}}"',
    createUnder: 'Create below "{{title}}"',
    more: 'More: {{title}}',
  },
}

addTexts({ 'zh-CN': zhCN, en })

/**
 * Merges into the interface of the i18n module. The shape is taken from `en`, so a key that exists
 * only in `zhCN` is not part of the type.
 */
declare module '@/i18n/keys' {
  interface TextSources {
    navigator: typeof en
  }
}
