/*
 * Registers the Chinese and English texts for large notes as a side effect of being imported, and
 * adds their keys to the types of the translation module.
 */
import { addTexts } from '@/i18n/texts'

const zhCN = {
  largeNoteViewer: {
    characters: ' 字符',
    about: '约 ',
    nodes: ' 个节点',
  },
  largeNoteReasons: {
    'serialized-size': '原始内容体积过大',
    'line-count': '文本行数过多',
    'long-line': '存在异常超长单行',
    'node-count': '富文本结构节点过多',
    'media-count': '图片、附件或嵌入节点过多',
    'code-block-count': '代码块数量过多',
    'initialization-timeout': '编辑器初始化超过时间预算',
    'runtime-long-task': '编辑器连续产生主线程长任务',
  },
}

/**
 * The type below is taken from this object only, so a key that exists just in the Chinese one is
 * unknown to it.
 */
const en = {
  largeNoteViewer: {
    characters: ' characters',
    about: 'About ',
    nodes: ' nodes',
  },
  largeNoteReasons: {
    'serialized-size': 'Very large content',
    'line-count': 'Too many lines',
    'long-line': 'An extremely long line',
    'node-count': 'Too many rich-text nodes',
    'media-count': 'Too many pictures, files or embeds',
    'code-block-count': 'Too many code blocks',
    'initialization-timeout': 'The editor took too long to start',
    'runtime-long-task': 'The editor kept blocking the page',
  },
}

addTexts({ 'zh-CN': zhCN, en })

declare module '@/i18n/keys' {
  interface TextSources {
    markdownLarge: typeof en
  }
}
