import { addTexts } from '@/i18n/texts'

const zhCN = {
  answerStream: {
    aiRequestFailed: 'AI 请求失败',
  },
}

const en = {
  answerStream: {
    aiRequestFailed: 'AI request failed',
  },
}

addTexts({ 'zh-CN': zhCN, en })

declare module '@/i18n/keys' {
  interface TextSources {
    api: typeof en
  }
}
