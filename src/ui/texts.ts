/*
 * Registers the Chinese and English texts of the interface and declares their type. It exports
 * nothing: importing it runs `addTexts`, and the declaration below merges `ui` into `TextSources`.
 */
import { addTexts } from '@/i18n/texts'

/**
 * Has the same nested keys as `en`. A text added to one needs its counterpart in the other.
 */
const zhCN = {
  pictureViewer: {
    title: '图片预览',
    failed: '图片加载失败',
    zoomIn: '放大',
    zoomOut: '缩小',
    previous: '上一张',
    next: '下一张',
    rotateLeft: '向左旋转',
    rotateRight: '向右旋转',
    upright: '还原',
  },
  tiptap: { titlePlaceholder: '笔记标题' },
  pager: { previous: '上一页', next: '下一页' },
  emojiPicker: {
    title: '选择 Emoji 图标',
    search: '搜索 Emoji',
    searchPlaceholder: '搜索 Emoji，如：文件夹、猫、rocket',
    searchResults: '搜索结果',
    recent: '最近使用',
    noResults: '没有找到匹配的 Emoji',
    hint: '选择后会自动保存；最近使用仅保存在当前设备',
    smileys: '表情与人物',
    nature: '动物与自然',
    food: '食物与饮品',
    activities: '活动与娱乐',
    travel: '旅行与地点',
    objects: '物品',
    symbols: '符号',
    flags: '旗帜',
  },
}

/**
 * Also the source of the declared type. Without `as const`, its values have the type `string`, so
 * the type fixes the keys but not the English wording.
 */
const en = {
  pictureViewer: {
    title: 'Picture',
    failed: 'The picture could not be loaded',
    zoomIn: 'Zoom in',
    zoomOut: 'Zoom out',
    previous: 'Previous image',
    next: 'Next image',
    rotateLeft: 'Rotate left',
    rotateRight: 'Rotate right',
    upright: 'Reset',
  },
  tiptap: { titlePlaceholder: 'Note Title' },
  pager: { previous: 'Previous', next: 'Next' },
  emojiPicker: {
    title: 'Choose an emoji icon',
    search: 'Search emoji',
    searchPlaceholder: 'Search emoji, e.g. folder, cat, rocket',
    searchResults: 'Search results',
    recent: 'Recently used',
    noResults: 'No matching emoji',
    hint: 'Your choice is saved at once; recent emoji stay on this device',
    smileys: 'Smileys & people',
    nature: 'Animals & nature',
    food: 'Food & drink',
    activities: 'Activities',
    travel: 'Travel & places',
    objects: 'Objects',
    symbols: 'Symbols',
    flags: 'Flags',
  },
}

addTexts({ 'zh-CN': zhCN, en })

/**
 * Only `en` is used here, so a key that exists in `zhCN` alone would be missing from the type.
 */
declare module '@/i18n/keys' {
  interface TextSources {
    ui: typeof en
  }
}
