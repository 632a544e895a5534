/*
 * Turns a caught value into text for the user and looks up fixed texts for answers that bring
 * nothing to show.
 */
import { t } from '@/i18n'
import './texts'

export function aiFailureText(error: unknown, fallback = t('ai.requestFailed')): string {
  // fetch rejects with a TypeError when it gets no response, and the browser's own wording would
  // not help users.
  if (error instanceof TypeError) return t('aiFailure.noServer')
  return (error instanceof Error && error.message) || fallback
}

export const getEmptyAnswerText = () => t('aiFailure.emptyAnswer')

export const getNoTextMessage = () => t('aiFailure.noText')
