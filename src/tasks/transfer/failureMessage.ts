import { t } from '@/i18n'
import './texts'

/** The message of an error; browser-specific network errors get a common one. */
export function failureMessage(error: unknown): string {
  if (!(error instanceof Error)) return String(error)
  const isUnreachable = error instanceof TypeError && /fetch|network|load failed/i.test(error.message)
  return isUnreachable ? t('taskTransferFiles.serverAway') : error.message
}
