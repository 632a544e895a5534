import { addTexts } from '@/i18n/texts'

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
    exportingNotebook: '正在导出笔记本「{{name}}」...',
    exportingNote: '正在导出笔记「{{name}}」...',
    someImagesFailed: '有 {{count}} 张图片下载失败，已在 md 中保留原链接',
    metaCreated: '创建于',
    metaUpdated: '更新于',
  },
}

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
    exportingNotebook: 'Exporting notebook "{{name}}"...',
    exportingNote: 'Exporting note "{{name}}"...',
    someImagesFailed: '{{count}} image(s) failed to download; original URLs kept in md',
    metaCreated: 'Created',
    metaUpdated: 'Updated',
  },
}

addTexts({ 'zh-CN': zhCN, en })

declare module '@/i18n/keys' {
  interface TextSources {
    export: typeof en
  }
}
