/*
 * Adds the Chinese and English texts of the shortcut help and the shortcut settings to the app's
 * translations. This happens as a side effect of importing the module, which exports nothing, so
 * it must be imported before these texts are shown. The declaration at the end makes their keys
 * known to the type checker.
 */
import { addTexts } from '@/i18n/texts'

/**
 * Names in double braces are filled in when a text is shown. They must be spelled as in the
 * English texts, since the same values are passed for both languages.
 */
const zhCN = {
  shortcutHelp: {
    title: '键盘快捷键',
    current: '当前显示 {{platform}} {{surface}}键位',
    surface: {
      web: 'Web 端',
      desktop: '桌面端',
    },
    close: '关闭快捷键帮助',
    search: '搜索命令或分类…',
    collisions: '检测到 {{count}} 组快捷键冲突，请在合并前修复注册表。',
    nothing: '没有匹配的快捷键',
    sameKeys: '工具栏悬停提示与当前运行端使用同一套键位',
    escape: 'Esc 关闭',
  },
  shortcutSettings: {
    title: '快捷键',
    current: '当前编辑 {{platform}} {{surface}}键位。配置仅保存在本机，并按平台隔离。',
    export: '导出',
    import: '导入',
    resetAll: '全部默认',
    closeNotice: '关闭提示',
    note: '桌面端的原生菜单项仍可点击；可自定义命令的键盘触发由应用内的快捷键注册表处理，修改后无需重启。',
    nothing: '没有匹配的命令',
    changed: '已修改',
    fixed: '系统保留',
    default: '默认：{{keys}}',
    noDefault: '无默认键位',
    unbound: '未绑定',
    pressKeys: '请按组合键…',
    record: '录制',
    recordFor: '录制“{{command}}”的快捷键',
    clearFor: '清空“{{command}}”的快捷键',
    restore: '恢复默认',
    incomplete: '请按下包含 Ctrl/Cmd、Alt 或 Shift 的完整组合键。',
    saved: '快捷键已保存，仅应用于当前设备和平台。',
    notStored: '浏览器的存储空间已满或不可用，更改没有保存。',
    conflict: '快捷键冲突',
    taken: '{{keys}} 已被以下命令占用：',
    takenBy: '{{command}}（{{surfaces}}）',
    takeOver: '解除旧绑定并应用',
    takenByFixed: '该组合键与不可修改的系统命令冲突，请选择其他键位。（{{commands}}）',
    imported: '已导入 {{count}} 项快捷键配置。',
    resetQuestion: '恢复 {{platform}} 的全部默认快捷键？',
    resetDone: '已恢复当前平台的全部默认快捷键。',
  },
}

/**
 * The surface names are in lower case because they are put into the middle of a sentence, as in
 * 'Shortcuts for {{platform}}, web'. Counts follow a colon, so 'Shortcuts imported: 1' needs no
 * separate singular.
 */
const en = {
  shortcutHelp: {
    title: 'Keyboard shortcuts',
    current: 'Shortcuts for {{platform}}, {{surface}}',
    surface: {
      web: 'web',
      desktop: 'desktop',
    },
    close: 'Close the shortcut help',
    search: 'Search commands or groups…',
    collisions: 'Conflicting shortcuts: {{count}}. Change them in Settings > Shortcuts.',
    nothing: 'No matching shortcut',
    sameKeys: 'Toolbar tooltips show the same shortcuts',
    escape: 'Esc to close',
  },
  shortcutSettings: {
    title: 'Shortcuts',
    current: 'Shortcuts for {{platform}}, {{surface}}. Stored on this device, separately for each platform.',
    export: 'Export',
    import: 'Import',
    resetAll: 'Restore all',
    closeNotice: 'Close the message',
    note: 'Desktop menu items can still be clicked. Changes to shortcuts apply without a restart.',
    nothing: 'No matching command',
    changed: 'Changed',
    fixed: 'Reserved',
    default: 'Default: {{keys}}',
    noDefault: 'No default keys',
    unbound: 'No keys',
    pressKeys: 'Press the keys…',
    record: 'Record',
    recordFor: 'Record keys for “{{command}}”',
    clearFor: 'Clear the keys of “{{command}}”',
    restore: 'Restore the default',
    incomplete: 'Press a combination with Ctrl/Cmd, Alt or Shift.',
    saved: 'Saved for this device and platform.',
    notStored: 'Browser storage is full or unavailable, so nothing was saved.',
    conflict: 'Shortcut conflict',
    taken: '{{keys}} is already used by:',
    takenBy: '{{command}} ({{surfaces}})',
    takeOver: 'Reassign',
    takenByFixed: 'This shortcut is reserved. Choose another one. ({{commands}})',
    imported: 'Shortcuts imported: {{count}}',
    resetQuestion: 'Restore all default shortcuts for {{platform}}?',
    resetDone: 'Default shortcuts for this platform restored.',
  },
}

addTexts({ 'zh-CN': zhCN, en })

/**
 * Merges with the interface of the i18n module. The type comes from `en` alone, so this
 * declaration does not notice a key that is absent from `zhCN`. The property name must not clash
 * with that of another declaration merged into the interface.
 */
declare module '@/i18n/keys' {
  interface TextSources {
    shortcuts: typeof en
  }
}
