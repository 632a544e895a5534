/*
 * Registers the Chinese and English messages of the API code as soon as the module is imported.
 * The declaration at the end takes its keys from the English object, so new keys belong in both
 * objects.
 */
import { addTexts } from '@/i18n/texts'

/**
 * Placeholders such as `{{status}}` are filled in by name and must be spelled the same in both
 * languages.
 */
const zhCN = {
  answerStream: {
    aiRequestFailed: 'AI 请求失败',
  },
  markdown: {
    blockSaveTimeout: '块级保存超时，请检查网络后使用同一 operationId 重试',
  },
  noteSplit: {
    timeout: '拆分操作超时，请检查服务器状态后重试',
  },
  miCloudJobs: {
    create: '创建小米导入任务失败: ',
    read: '读取小米导入任务失败: ',
    events: '连接导入进度失败: {{status}}',
    cancel: '取消导入失败: ',
    retry: '重试失败项失败: ',
    goesOn: '导入任务仍在后台运行，但进度连接已中断：',
    network: '网络错误',
  },
}

const en = {
  answerStream: {
    aiRequestFailed: 'AI request failed',
  },
  markdown: {
    blockSaveTimeout: 'Saving took too long. Check the network and try again.',
  },
  noteSplit: {
    timeout: 'Splitting took too long. Check the server, then try again.',
  },
  miCloudJobs: {
    create: 'The import could not be started: ',
    read: 'The import could not be loaded: ',
    events: 'The progress could not be loaded: {{status}}',
    cancel: 'The import could not be cancelled: ',
    retry: 'The failed notes could not be tried again: ',
    goesOn: 'The import continues in the background, but its progress is unavailable: ',
    network: 'network error',
  },
}

addTexts({ 'zh-CN': zhCN, en })

/**
 * Adds to the existing interface by declaration merging. It affects only types, while `addTexts`
 * supplies the texts at runtime.
 */
declare module '@/i18n/keys' {
  interface TextSources {
    api: typeof en
  }
}
