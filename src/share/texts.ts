import { addTexts } from '@/i18n/texts'

const zhCN = {
  share: {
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
    outline: {
      title: 'Outline',
      empty: 'This shared note has no outline',
      open: 'Open outline',
      close: 'Close outline',
    },
  },
}

addTexts({ 'zh-CN': zhCN, en })

declare module '@/i18n/keys' {
  interface TextSources {
    share: typeof en
  }
}
