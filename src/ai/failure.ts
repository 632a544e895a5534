import { t } from '@/i18n'
import './texts'

/** What the server says. A broken line has only the browser's words for it. */
export function aiFailureText(error: unknown, fallback = t('ai.requestFailed')): string {
  if (error instanceof TypeError) return t('aiFailure.noServer')
  return (error instanceof Error && error.message) || fallback
}

/** For an answer without a word, which is no failure of the line or the settings. */
export const nothingSaid = () => t('aiFailure.emptyAnswer')

export const nothingToRead = () => t('aiFailure.noText')
