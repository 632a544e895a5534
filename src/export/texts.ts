/*
 * Registers the messages of the export in Chinese and English as soon as it is imported, which is
 * why other modules import it without using a value from it. They then request a message by its
 * key under `export`, and pass the values for the names in double braces.
 */
import { addTexts } from '@/i18n/texts'

/**
 * Has no `_one` entries, since Chinese uses the same wording for one note and for several.
 */
const zhCN = {
  export: {
    fetchingData: '正在获取笔记数据...',
    noNotesToExport: '没有可导出的笔记',
    converting: '正在转换: {{title}}',
    uncategorized: '未分类',
    generatingZip: '正在生成压缩包...',
    compressing: '压缩中 {{percent}}%...',
    exportComplete: '导出成功！',
    exportFailed: '导出失败: {{error}}',
    exportingNote: '正在导出笔记「{{name}}」...',
    someImagesFailed: '有 {{count}} 张图片下载失败，已在 md 中保留原链接',
    metaCreated: '创建于',
    metaUpdated: '更新于',
    tooLarge: '文件总大小超过 4 GB，浏览器无法打包。请分别导出子目录，或导出整个空间。',
    waiting: '有 {{count}} 篇笔记的最新内容尚未上传，未包含在内。',
    locked: '{{count}} 篇笔记位于已锁定的目录中，未包含在内。',
    personalSpace: '个人空间',
    chosenWorkspace: '所选工作区',
    currentSpace: '当前空间',
    scope: '{{text}}（范围：{{scope}}）',
    jobTimeout: '导出任务超时，请稍后重试',
    spaceTimeout: '导出任务超时，请缩小导出范围后重试',
    jobFailed: '生成 ZIP 失败',
    noLink: '导出任务完成但没有生成下载链接',
    jobLost: '服务器在打包过程中停止了，请重新导出',
    pictureFailed: '图片加载失败：',
    pictureLost: '图片加载失败',
  },
}

/**
 * `waiting_one` and `locked_one` are the wording for a single note. Callers name only `waiting` or
 * `locked`, and pass `count`.
 */
const en = {
  export: {
    fetchingData: 'Fetching note data...',
    noNotesToExport: 'No notes to export',
    converting: 'Converting: {{title}}',
    uncategorized: 'Uncategorized',
    generatingZip: 'Generating ZIP archive...',
    compressing: 'Compressing {{percent}}%...',
    exportComplete: 'Export complete!',
    exportFailed: 'Export failed: {{error}}',
    exportingNote: 'Exporting note "{{name}}"...',
    someImagesFailed: '{{count}} image(s) failed to download; original URLs kept in md',
    metaCreated: 'Created',
    metaUpdated: 'Updated',
    tooLarge:
      'The files come to more than 4 GB, which a browser can not pack. Export the folders below one by one, or the whole space.',
    waiting: 'The latest text of {{count}} notes has not reached the server and is missing.',
    waiting_one: 'The latest text of {{count}} note has not reached the server and is missing.',
    locked: '{{count}} notes lie in locked folders and were left out.',
    locked_one: '{{count}} note lies in a locked folder and was left out.',
    personalSpace: 'personal space',
    chosenWorkspace: 'chosen workspace',
    currentSpace: 'current space',
    scope: '{{text}} ({{scope}})',
    jobTimeout: 'The export took too long. Please try again later',
    spaceTimeout: 'The export took too long. Please export less at once',
    jobFailed: 'The ZIP archive could not be made',
    noLink: 'The export ended without a download',
    jobLost: 'The server stopped while it was packing. Please export again',
    pictureFailed: 'Picture not loaded: ',
    pictureLost: 'Picture not loaded',
  },
}

// Runs on import, so a module that shows these messages has to import this one first.
addTexts({ 'zh-CN': zhCN, en })

/**
 * Adds the keys to the type of all texts. They come from `en` alone, so a key that exists only in
 * Chinese is unknown to the type, and one that exists only in English isn't reported here.
 */
declare module '@/i18n/keys' {
  interface TextSources {
    export: typeof en
  }
}
