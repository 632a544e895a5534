import { t } from '@/i18n'
import './texts'

/** Browsers have a wording of their own for a server that isn't there. */
export function failureMessage(error: unknown): string {
  if (!(error instanceof Error)) return String(error)
  const isUnreachable = error instanceof TypeError && /fetch|network|load failed/i.test(error.message)
  return isUnreachable ? t('taskTransferFiles.serverAway') : error.message
}
