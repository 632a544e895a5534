import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import type { OnProgress } from '@/lib/transferProgress'
import { type ExportImageStats, nameMissing } from './archiveForm'
import './texts'

const maxNamed = 3

/** How many files are missing, and the first of them by name. */
export function toldImages({ failed, failures }: Pick<ExportImageStats, 'failed' | 'failures'>): string {
  const named = failures.slice(0, maxNamed).map(nameMissing)
  const more = failures.length > maxNamed ? ' …' : ''
  return `${t('export.someImagesFailed', { count: failed })}\n${named.join('\n')}${more}`
}

/** The last message says what is not in the file. */
export function toldNotes(waiting: number, locked = 0): string {
  return [
    t('export.exportComplete'),
    waiting > 0 && t('export.waiting', { count: waiting }),
    locked > 0 && t('export.locked', { count: locked }),
  ]
    .filter(Boolean)
    .join(' ')
}

export function tellFailure(error: unknown, onProgress: OnProgress): false {
  const message = t('export.exportFailed', { error: messageOf(error) })
  onProgress({ phase: 'error', current: 0, total: 0, message })
  return false
}
