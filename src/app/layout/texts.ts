/*
 * Registers the Chinese and English texts of the version banner and the text selection menu when
 * the module is loaded. The English object also gives the keys their type, so both objects need
 * the same structure.
 */
import { addTexts } from '@/i18n/texts'

const zhCN = {
  versionBanner: {
    newVersion: '有新版本',
    current: '，当前',
    refresh: '刷新',
    later: '稍后再说',
    tooOld: '需要更新应用',
    tooOldText: '当前版本 v{{current}} 已不兼容服务端（需 v{{needed}} 或更高）。请下载并安装新版本 APK 后继续使用。',
    toDownloads: '前往下载页',
    releasePage: '发布页 · 请选择最新的 Android APK 资源',
    askAdmin: '请向管理员索取新版本。',
  },
  androidSelection: {
    label: '文本选择操作',
    copy: '复制',
    copyLabel: '复制选中文本',
    copied: '已复制',
    failed: '复制失败',
    selectAll: '全选',
    selectAllLabel: '全选编辑器文本',
  },
}

/**
 * Keep `{{current}}` and `{{needed}}` spelled alike in both languages: they are placeholders, not
 * words to translate.
 */
const en = {
  versionBanner: {
    newVersion: 'New version',
    current: ', yours is',
    refresh: 'Reload',
    later: 'Later',
    tooOld: 'Please update the app',
    tooOldText:
      'Version v{{current}} no longer works with this server, which needs v{{needed}} or later. Install the new version to go on.',
    toDownloads: 'Go to the downloads',
    releasePage: 'Release page · choose the newest Android APK',
    askAdmin: 'Ask your administrator for the new version.',
  },
  androidSelection: {
    label: 'Selected text',
    copy: 'Copy',
    copyLabel: 'Copy selected text',
    copied: 'Copied',
    failed: 'Copy failed',
    selectAll: 'Select all',
    selectAllLabel: 'Select the whole text',
  },
}

addTexts({ 'zh-CN': zhCN, en })

/**
 * Merges these keys into the shared interface under `appLayout`. This affects type checking only
 * and adds nothing at run time.
 */
declare module '@/i18n/keys' {
  interface TextSources {
    appLayout: typeof en
  }
}
