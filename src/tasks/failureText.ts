import { t } from '@/i18n'
import { statusOf } from '@/lib/errors'
import { isServerAway } from '@/offline'
import { refusalText } from '@/workspace/workspaces'

/**
 * For what is asked for once: without an answer, nobody knows whether it was done. Whoever tries again gets no second one
 * (`src/api/requestKeys.ts`).
 */
export function failureText(error: unknown, otherwise: string): string {
  const isOpen = isServerAway(error) && !statusOf(error) && navigator.onLine !== false
  return isOpen ? t('api.notConfirmed') : refusalText(error, otherwise)
}
