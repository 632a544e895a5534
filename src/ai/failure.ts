import { t } from '@/i18n'
import './texts'

/** The error message for users. For connection errors, it replaces the technical message of the browser. */
export function aiFailureText(error: unknown, fallback = t('ai.requestFailed')): string {
  if (error instanceof TypeError) return t('aiFailure.noServer')
  return (error instanceof Error && error.message) || fallback
}

export const getEmptyAnswerText = () => t('aiFailure.emptyAnswer')

export const getNoTextMessage = () => t('aiFailure.noText')
