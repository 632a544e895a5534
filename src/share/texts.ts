/*
 * Registers the Chinese and English texts under `share` when the module is imported; callers fill
 * in `{{max}}`.
 */
import { addTexts } from '@/i18n/texts'

const zhCN = {
  share: {
    behindPassword: '文件夹设有密码期间，链接无法打开；取消密码后会自动恢复。',
    commentCut: '评论最多 {{max}} 个字符，超出部分没有粘贴。',
    outline: {
      title: '大纲',
      empty: '当前分享内容暂无大纲',
      open: '打开大纲',
      close: '关闭大纲',
    },
  },
}

const en = {
  share: {
    behindPassword: 'Links do not open while a folder password is set. They work again once it is removed.',
    commentCut: 'A comment takes {{max}} characters. The end of what you pasted was left out.',
    outline: {
      title: 'Outline',
      empty: 'This shared note has no outline',
      open: 'Open outline',
      close: 'Close outline',
    },
  },
}

addTexts({ 'zh-CN': zhCN, en })

/**
 * The English object defines the type of the keys, so a new text has to be added there as well.
 */
declare module '@/i18n/keys' {
  interface TextSources {
    share: typeof en
  }
}
