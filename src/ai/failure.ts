import { t } from '@/i18n'
import './texts'

/** What the server says. A broken line has only the browser's words for it, so the fallback speaks. */
export function aiFailureText(error: unknown, fallback = t('ai.requestFailed')): string {
  const isFromServer = error instanceof Error && !(error instanceof TypeError)
  return (isFromServer && error.message) || fallback
}

/** For an answer without a word, which is no failure of the line or the settings. */
export const nothingSaid = () => t('aiFailure.emptyAnswer')

export const nothingToRead = () => t('aiFailure.noText')
