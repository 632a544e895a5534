import { t } from '@/i18n'
import './texts'

/** What the server says. A broken line has only the browser's words for it, so the fallback speaks. */
export function aiFailureText(failure: unknown, fallback = t('ai.requestFailed')): string {
  const isFromServer = failure instanceof Error && !(failure instanceof TypeError)
  return (isFromServer && failure.message) || fallback
}

/** For an answer without a word, which is no failure of the line or the settings. */
export const nothingSaid = () => t('aiFailure.emptyAnswer')

export const nothingToRead = () => t('aiFailure.noText')
