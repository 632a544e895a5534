import './texts'
import { t } from '@/i18n'
import { inlineText } from '@/i18n/inlineTexts'

/** What the server says. A broken line has only the browser's words for it, so the fallback speaks. */
export function aiFailureText(failure: unknown, fallback = t('ai.requestFailed')): string {
  const isFromServer = failure instanceof Error && !(failure instanceof TypeError)
  return (isFromServer && failure.message) || fallback
}

/** For an answer without a word, which is no failure of the line or the settings. */
export const nothingSaid = () =>
  inlineText(['AI 没有给出任何内容，请再试一次', 'The AI answered without a word. Ask again.'])

export const nothingToRead = () => inlineText(['这里还没有文字', 'There is no text yet.'])
