/*
 * Supplies the palette's texts in Chinese and English. Importing the module is enough to register
 * them, which is why its users import it without taking anything from it. The declaration at the
 * end adds the keys to the typed text sources.
 */
import { addTexts } from '@/i18n/texts'

/**
 * `{{query}}` is filled in when the text is shown, so both languages need it under the same name.
 */
const zhCN = {
  palette: {
    title: '全局搜索与工作台命令',
    placeholder: '搜索笔记，或输入 > 执行命令…',
    commands: '工作台命令',
    notes: '笔记搜索结果',
    nothing: '未找到与 “{{query}}” 匹配的笔记或命令',
    noCommand: '没有匹配的命令',
    hint: '输入关键词搜索笔记；输入 > 只筛选命令',
    fullscreen: {
      enter: '进入编辑器全屏',
      enterHint: '临时隐藏全部外侧导航，专注当前文档',
      leave: '退出编辑器全屏',
      leaveHint: '恢复统一内容树和工作台导航',
    },
    split: {
      right: '在右侧分屏参考当前文档',
      rightHint: '创建左右双编辑区；同一文档会自动以只读镜像打开',
      down: '在下方分屏参考当前文档',
      downHint: '创建上下双编辑区；同一文档会自动以只读镜像打开',
      close: '关闭分屏',
      closeHint: '副屏文档仍保留在已打开标签页中',
    },
  },
}

/**
 * The declared keys take their type from this object. A key added to the Chinese texts alone would
 * be registered but not declared.
 */
const en = {
  palette: {
    title: 'Search notes and run commands',
    placeholder: 'Search notes, or type > for commands…',
    commands: 'Commands',
    notes: 'Notes',
    nothing: 'No note or command matches “{{query}}”',
    noCommand: 'No matching command',
    hint: 'Type to search notes, or > for commands alone',
    fullscreen: {
      enter: 'Enter full screen',
      enterHint: 'Only this note, without the navigation',
      leave: 'Leave full screen',
      leaveHint: 'Bring the tree and the navigation back',
    },
    split: {
      right: 'Split right',
      rightHint: 'Keep this note in view on the right, read-only',
      down: 'Split down',
      downHint: 'Keep this note in view below, read-only',
      close: 'Close split',
      closeHint: 'The second note stays open in its tab',
    },
  },
}

// Runs on import, so the module has to be loaded before one of its texts is looked up.
addTexts({ 'zh-CN': zhCN, en })

declare module '@/i18n/keys' {
  interface TextSources {
    palette: typeof en
  }
}
