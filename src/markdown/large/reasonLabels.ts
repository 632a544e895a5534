import type { EditorRuntimeReason } from '@/content/runtime'
import { inlineText } from '@/i18n/inlineTexts'

const labels: Record<EditorRuntimeReason, readonly [zh: string, en: string]> = {
  'serialized-size': ['原始内容体积过大', 'Very large content'],
  'line-count': ['文本行数过多', 'Too many lines'],
  'long-line': ['存在异常超长单行', 'An extremely long line'],
  'node-count': ['富文本结构节点过多', 'Too many rich-text nodes'],
  'media-count': ['图片、附件或嵌入节点过多', 'Too many pictures, files or embeds'],
  'code-block-count': ['代码块数量过多', 'Too many code blocks'],
  'initialization-timeout': ['编辑器初始化超过时间预算', 'The editor took too long to start'],
  'runtime-long-task': ['编辑器连续产生主线程长任务', 'The editor kept blocking the page'],
}

/** Why a note is not opened like others, in words. */
export function runtimeReasonLabel(reason: string): string {
  return Object.hasOwn(labels, reason) ? inlineText(labels[reason as EditorRuntimeReason]) : reason
}
