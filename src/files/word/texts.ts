/*
 * Registers the Chinese and English wording used where a Word document is shown, replaced or
 * exported. The Chinese object sets the shape, and the English one is typed against it, so both
 * have the same keys. Both are handed over as soon as the module is loaded, so an import for its
 * side effect is enough. The declaration at the end tells the type checker about the keys under
 * "word".
 */
import { addTexts } from '@/i18n/texts'

const zhCN = {
  word: {
    parsing: '正在解析 {{name}}…',
    previewFailed: '无法预览此文档',
    zoomIn: '放大',
    zoomInHint: '放大（Ctrl+滚轮）',
    zoomOut: '缩小',
    zoomOutHint: '缩小（Ctrl+滚轮）',
    zoomFull: '重置为 100%',
    zoomReset: '重置缩放',
    uploadVersion: '上传新版本',
    uploadVersionHint: '上传修改后的 .docx 覆盖原附件',
    uploading: '上传中…',
    limits: {
      TOO_MANY_ENTRIES: '文档内部文件数量过多（{{value}}），上限为 {{limit}}',
      UNCOMPRESSED_TOO_LARGE: '文档解压后体积过大（{{value}}），上限为 {{limit}}',
      XML_TOO_LARGE: '文档正文 XML 过大（{{value}}），上限为 {{limit}}',
      TOO_MANY_IMAGES: '文档图片数量过多（{{value}}），上限为 {{limit}}',
      IMAGE_TOO_LARGE: '文档包含超大单张图片（{{value}}），上限为 {{limit}}',
      EXPANSION_RATIO_TOO_HIGH: '文档压缩比异常（{{value}} 倍），为避免压缩炸弹已停止导入',
    },
    damaged: '文件已损坏，或不是 .docx 文档',
    replaced: '已上传新版本',
    replaceFailed: '上传新版本失败',
    noNote: '无法识别当前笔记，刷新后重试',
    linkGone: '笔记中已没有指向此文件的链接，新版本未插入',
    untitled: '未命名文档',
    pictureMissing: '[图片缺失]',
    pictureLost: '[图片：{{address}}]',
  },
}

/**
 * With typeof zhCN, a missing or misspelt key does not compile. The texts themselves are plain
 * strings to the compiler, so it does not notice a placeholder such as {{limit}} that is left out
 * or renamed in one language.
 */
const en: typeof zhCN = {
  word: {
    parsing: 'Reading {{name}}…',
    previewFailed: 'This document can’t be previewed',
    zoomIn: 'Zoom in',
    zoomInHint: 'Zoom in (Ctrl + wheel)',
    zoomOut: 'Zoom out',
    zoomOutHint: 'Zoom out (Ctrl + wheel)',
    zoomFull: 'Back to 100%',
    zoomReset: 'Reset zoom',
    uploadVersion: 'Upload new version',
    uploadVersionHint: 'Put your edited .docx in place of this file',
    uploading: 'Uploading…',
    limits: {
      TOO_MANY_ENTRIES: 'The document holds too many files ({{value}}); the limit is {{limit}}',
      UNCOMPRESSED_TOO_LARGE: 'The document is too large once unpacked ({{value}}); the limit is {{limit}}',
      XML_TOO_LARGE: 'The text of the document is too large ({{value}}); the limit is {{limit}}',
      TOO_MANY_IMAGES: 'The document holds too many pictures ({{value}}); the limit is {{limit}}',
      IMAGE_TOO_LARGE: 'A picture of the document is too large ({{value}}); the limit is {{limit}}',
      EXPANSION_RATIO_TOO_HIGH:
        'The document would grow {{value}} times when unpacked, as harmful files do. It was not opened',
    },
    damaged: 'The file is damaged, or no .docx document',
    replaced: 'New version uploaded',
    replaceFailed: 'The new version was not uploaded',
    noNote: 'The open note is unknown. Reload the page and try again',
    linkGone: 'The note no longer links to this file, so the new version was not put in',
    untitled: 'Untitled document',
    pictureMissing: '[missing picture]',
    pictureLost: '[picture: {{address}}]',
  },
}

addTexts({ 'zh-CN': zhCN, en })

/**
 * Merges the shape into an interface of another module. This exists for the type checker alone and
 * vanishes at run time, so a new text needs its entry in the objects above, not here.
 */
declare module '@/i18n/keys' {
  interface TextSources {
    word: typeof en
  }
}
