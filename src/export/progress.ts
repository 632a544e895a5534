import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import type { OnProgress } from '@/lib/transferProgress'
import { describeMissingFile, type ExportImageStats } from './archiveMetadata'
import type { FailedResource } from './pictures'
import './texts'

const maxListedFailures = 3

/** The number of missing files, with the names of the first three. */
export function describeMissingImages({ failed, failures }: Pick<ExportImageStats, 'failed' | 'failures'>): string {
  return `${t('export.someImagesFailed', { count: failed })}\n${describeFirstFailures(failures)}`
}

/** The same for print, PDF and images, where placeholders replace missing images. */
export function describeLostPictures(failures: readonly Pick<FailedResource, 'src'>[]): string {
  return `${t('noteImage.picturesLost', { lost: failures.length })}\n${describeFirstFailures(failures)}`
}

function describeFirstFailures(failures: readonly Parameters<typeof describeMissingFile>[0][]): string {
  const more = failures.length > maxListedFailures ? ' …' : ''
  return failures.slice(0, maxListedFailures).map(describeMissingFile).join('\n') + more
}

/** The final message. Mentions notes with unsent changes, and those in locked folders, which aren't exported. */
export function describeExportResult(unsentCount: number, lockedCount = 0): string {
  return [
    t('export.exportComplete'),
    unsentCount > 0 && t('export.waiting', { count: unsentCount }),
    lockedCount > 0 && t('export.locked', { count: lockedCount }),
  ]
    .filter(Boolean)
    .join(' ')
}

export function reportExportFailure(error: unknown, onProgress: OnProgress): false {
  const message = t('export.exportFailed', { error: messageOf(error) })
  onProgress({ phase: 'error', current: 0, total: 0, message })
  return false
}
