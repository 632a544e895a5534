import type { ExportedNote } from '@/api/routes/transfer'
import type { LeftOut } from '@/content/htmlToMarkdown'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import type { OnProgress } from '@/lib/transferProgress'
import { describeMissingFile, type ExportImageStats } from './archiveForm'
import type { FailedResource } from './pictures'
import './texts'

type Marked = Pick<ExportedNote, 'marks'>

const maxNamed = 3

/** How many files are missing, and the first of them by name. */
export function describeMissingImages({ failed, failures }: Pick<ExportImageStats, 'failed' | 'failures'>): string {
  return `${t('export.someImagesFailed', { count: failed })}\n${nameFirst(failures)}`
}

/** The same for pages, where something stands in the place of each lost picture. */
export function describeLostPictures(failures: readonly Pick<FailedResource, 'src'>[]): string {
  return `${t('noteImage.picturesLost', { lost: failures.length })}\n${nameFirst(failures)}`
}

function nameFirst(failures: readonly Parameters<typeof describeMissingFile>[0][]): string {
  const more = failures.length > maxNamed ? ' …' : ''
  return failures.slice(0, maxNamed).map(describeMissingFile).join('\n') + more
}

/** The last message says what is not in the file. */
export function describeExportResult(
  leftOut: ReadonlySet<LeftOut>,
  { waiting = 0, locked = 0, notes = [] }: { waiting?: number; locked?: number; notes?: readonly Marked[] } = {},
): string {
  const marks = new Set(notes.flatMap(({ marks = [] }) => marks))
  const named = (['tags', 'favorites', 'pins', 'icons'] as const).filter((mark) => marks.has(mark))
  const list = named.map((mark) => t(`export.marks.${mark}`)).join(t('export.between'))
  return [
    t('export.exportComplete'),
    waiting > 0 && t('export.waiting', { count: waiting }),
    locked > 0 && t('export.locked', { count: locked }),
    ...[...leftOut].sort().map((what) => t(`export.leftOut.${what}`)),
    named.length > 0 && t('export.withoutMarks', { marks: list }),
  ]
    .filter(Boolean)
    .join(' ')
}

export function reportExportFailure(error: unknown, onProgress: OnProgress): false {
  const message = t('export.exportFailed', { error: messageOf(error) })
  onProgress({ phase: 'error', current: 0, total: 0, message })
  return false
}
