/*
 * Supplies the Chinese and English texts for note icons, AI tags, printing, image export, import
 * and search. Both tables nest their keys in the same way, so a path such as `notes.drop.partial`
 * exists in either language; English adds some singular forms. The module exports no values and
 * registers both tables as it loads, so it has to be imported before one of these texts is looked
 * up.
 */
import { addTexts } from '@/i18n/texts'

/**
 * Has no `_one` keys, because Chinese uses the same form for one and for many. The names in double
 * braces must match the English ones, since both languages get the same values: `partial` needs
 * `count` and `failed`. `noResultText` quotes the label in `scopeAll`, so the two have to change
 * together.
 */
const zhCN = {
  noteIcon: {
    title: '设置笔记图标',
    subtitle: '选择 emoji，或粘贴一个自定义短图标。',
    custom: '自定义图标',
    picture: '从思源笔记导入的图片图标',
    pictureHint: '可直接保留，也可以选择 emoji 或输入新图标进行替换。',
    placeholder: '例如：📝',
    remove: '移除图标',
    saving: '保存中…',
    done: '笔记图标已更新',
    failed: '更新笔记图标失败',
    locked: '笔记已锁定，无法修改图标',
    invalid: '图标最多 {{longestIcon}} 个字符，且不能包含换行',
  },
  notesByAi: {
    aiNamedNoTags: 'AI 没有给出标签',
  },
  note: {
    printFailed: '无法打开系统打印服务',
    exportImageExporting: '正在导出图片…',
    exportImageSuccess: '图片导出成功',
    exportImageFailed: '图片导出失败',
    format: {
      markdownShort: 'MD',
      richTextShort: 'RT',
      html: 'HTML 笔记',
    },
  },
  notes: {
    imported: '导入成功',
    importFailed: '导入失败',
    drop: {
      ignored: '已忽略 {{count}} 个不支持的文件（仅支持 {{kinds}}）',
      importingMany: '正在导入 {{count}} 个文件…',
      importingOne: '正在导入文件…',
      imported: '导入成功 {{count}} 个文件',
      partial: '导入完成：成功 {{count}} 个，失败 {{failed}} 个',
    },
  },
  search: {
    title: '全文搜索',
    placeholder: '搜索笔记标题与正文…',
    results: '{{count}} 个搜索结果',
    filteredResults: '{{count}} 个筛选结果',
    scopeAll: '全部',
    scopeTitle: '仅标题',
    scopeContent: '仅正文',
    sortRelevance: '相关度',
    sortRecent: '最近更新',
    matches: '{{count}} 个匹配项',
    inTitle: '标题命中',
    inContent: '正文命中',
    inBoth: '标题与正文',
    emptyTitle: '输入关键词开始搜索',
    emptyText: '支持标题和正文全文检索，点击结果即可打开笔记。',
    noResultTitle: '没有找到匹配的笔记',
    noResultText: '尝试更换关键词，或切换到“全部”范围。',
    failed: '搜索失败，请稍后重试',
    close: '退出搜索',
    keys: '↑↓ 选择 · Enter 打开 · Esc 退出',
  },
}

/**
 * The `_one` keys follow the plural convention of i18next: a `count` of 1 takes `results_one` and
 * reads "1 result", while 0 or 3 takes `results`. `importingOne` isn't such a form but a separate
 * text without a number. `partial` does without a singular, since "1 imported, 1 failed" reads
 * well too.
 */
const en = {
  noteIcon: {
    title: 'Set note icon',
    subtitle: 'Choose an emoji or paste a short custom icon.',
    custom: 'Custom icon',
    picture: 'Image icon imported from SiYuan',
    pictureHint: 'Keep it as-is, or replace it with an emoji or another short icon.',
    placeholder: 'For example: 📝',
    remove: 'Remove icon',
    saving: 'Saving…',
    done: 'Note icon updated',
    failed: 'Failed to update note icon',
    locked: 'This note is locked and its icon cannot be changed',
    invalid: 'The icon must be at most {{longestIcon}} characters without line breaks',
  },
  notesByAi: {
    aiNamedNoTags: 'The AI named no tags.',
  },
  note: {
    printFailed: 'Unable to open the system print service',
    exportImageExporting: 'Exporting image…',
    exportImageSuccess: 'Image exported',
    exportImageFailed: 'Failed to export image',
    format: {
      markdownShort: 'MD',
      richTextShort: 'RT',
      html: 'HTML note',
    },
  },
  notes: {
    imported: 'Import complete',
    importFailed: 'Import failed',
    drop: {
      ignored: 'Ignored {{count}} unsupported files (only {{kinds}})',
      ignored_one: 'Ignored {{count}} unsupported file (only {{kinds}})',
      importingMany: 'Importing {{count}} files…',
      importingMany_one: 'Importing {{count}} file…',
      importingOne: 'Importing file…',
      imported: 'Imported {{count}} files',
      imported_one: 'Imported {{count}} file',
      partial: 'Import done: {{count}} imported, {{failed}} failed',
    },
  },
  search: {
    title: 'Full-text search',
    placeholder: 'Search note titles and content…',
    results: '{{count}} results',
    results_one: '{{count}} result',
    filteredResults: '{{count}} filtered results',
    filteredResults_one: '{{count}} filtered result',
    scopeAll: 'All',
    scopeTitle: 'Title',
    scopeContent: 'Content',
    sortRelevance: 'Relevance',
    sortRecent: 'Recently updated',
    matches: '{{count}} matches',
    matches_one: '{{count}} match',
    inTitle: 'Title match',
    inContent: 'Content match',
    inBoth: 'Title & content',
    emptyTitle: 'Type to search your notes',
    emptyText: 'Search across note titles and content, then open a result in one click.',
    noResultTitle: 'No matching notes',
    noResultText: 'Try another keyword or switch the scope back to All.',
    failed: 'Search failed. Please try again.',
    close: 'Exit search',
    keys: '↑↓ select · Enter open · Esc exit',
  },
}

addTexts({ 'zh-CN': zhCN, en })

/**
 * Merges into the existing interface, so other modules can add their tables under other names. The
 * type comes from the English table alone: a key that is missing in Chinese causes no type error
 * here. It holds the keys but not the wording, because the values widen to `string`.
 */
declare module '@/i18n/keys' {
  interface TextSources {
    notes: typeof en
  }
}
