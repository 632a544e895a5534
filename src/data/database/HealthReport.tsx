/*
 * Draws one attachment health report: its state and time, the key figures, and a list for each
 * kind of problem found. It keeps no state and repairs nothing itself; its buttons call onReplace
 * and onRemoveDangling, and the parent passes in a new report after a repair. Findings lays out
 * the list for either kind, and Facts the text of one entry. The figures count all entries, even
 * when a list is cut short.
 */
import { CircleCheck, TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import type { AttachmentHealthReport } from '@/api/routes/admin'
import { formatDayAndTime } from '@/lib/formatDate'
import { Button } from '@/ui/Button'
import { formatDataSize } from '../formatDataSize'
import { Figures } from '../parts'
import '../texts'

interface HealthReportProps {
  report: AttachmentHealthReport
  /**
   * One flag for both repairs: it disables the replace buttons and marks the dangling one as busy.
   */
  isRepairing: boolean
  /**
   * Typed as void, so an async handler fits too, but its promise isn't awaited here and it must
   * deal with its own errors.
   */
  onReplace(entry: AttachmentHealthReport['missingPhysicalFiles'][number]): void
  onRemoveDangling(): void
}

/**
 * Limits what each list shows, not what is repaired: onRemoveDangling gets no selection.
 */
const maxShown = 8

/**
 * report.ok picks the icon and isn't worked out here from the lists. Dangling entries are keyed by
 * note and attachment together, since either id alone can occur more than once.
 */
export function HealthReport({ report, isRepairing, onReplace, onRemoveDangling }: HealthReportProps) {
  const { t } = useTranslation()
  const { missingPhysicalFiles: missing, danglingReferences: dangling } = report
  return (
    <section className="flex flex-col gap-4 rounded-card border border-line p-4">
      <header className="flex flex-wrap items-center gap-2 [&>svg]:size-4">
        {report.ok ? <CircleCheck className="text-success" /> : <TriangleAlert className="text-warning" />}
        <h5 className="font-medium">{t('dataManager.dataFile.healthReportTitle')}</h5>
        <span className="text-sm text-tertiary">{formatDayAndTime(report.checkedAt)}</span>
      </header>
      <Figures
        items={[
          { label: t('dataManager.dataFile.healthMissingFiles'), value: missing.length, isWarning: missing.length > 0 },
          {
            label: t('dataManager.dataFile.healthDanglingRefs'),
            value: dangling.length,
            isWarning: dangling.length > 0,
          },
          { label: t('dataManager.dataFile.healthSharedFiles'), value: report.sharedPhysicalFiles.length },
          {
            label: t('dataManager.dataFile.healthReclaimable'),
            value: formatDataSize(report.orphans.reclaimableBytes),
          },
        ]}
      />
      {missing.length > 0 && (
        <Findings title={t('dataManager.dataFile.healthMissingFilesTitle')} items={missing}>
          {(entry) => (
            <li key={entry.id} className="flex items-center gap-3 py-2">
              <Facts
                id={entry.id}
                facts={[
                  entry.noteTitle || entry.noteId,
                  entry.filename,
                  formatDataSize(entry.size),
                  t('dataManager.dataFile.healthReferencedBy', { count: entry.referencedBy }),
                ]}
              />
              <Button size="sm" variant="outline" disabled={isRepairing} onClick={() => onReplace(entry)}>
                {t('dataManager.dataFile.repairUploadButton')}
              </Button>
            </li>
          )}
        </Findings>
      )}
      {dangling.length > 0 && (
        <Findings
          title={t('dataManager.dataFile.healthDanglingRefsTitle')}
          items={dangling}
          action={
            <Button size="sm" variant="outline" busy={isRepairing} onClick={onRemoveDangling}>
              {t(isRepairing ? 'dataManager.dataFile.repairing' : 'dataManager.dataFile.repairDanglingButton')}
            </Button>
          }
        >
          {({ attachmentId, noteId, noteTitle }) => (
            <li key={`${noteId} ${attachmentId}`} className="py-2">
              <Facts id={attachmentId} facts={[noteTitle || noteId]} />
            </li>
          )}
        </Findings>
      )}
      <p className="text-sm text-tertiary">{t('dataManager.dataFile.healthHint')}</p>
    </section>
  )
}

interface FindingsProps<T> {
  title: string
  items: readonly T[]
  action?: ReactNode
  /**
   * Called for each shown item. It must return an element with a key, because the results become
   * siblings in one list.
   */
  children(item: T): ReactNode
}

/**
 * With 11 items, slice shows the first 8 and the line below counts the other 3; with exactly 8
 * that line is left out.
 */
function Findings<T>({ title, items, action, children }: FindingsProps<T>) {
  const { t } = useTranslation()
  return (
    <div>
      <header className="flex items-center justify-between gap-3">
        <h6 className="font-medium">{title}</h6>
        {action}
      </header>
      <ul className="mt-1 max-h-72 divide-y divide-line overflow-y-auto">{items.slice(0, maxShown).map(children)}</ul>
      {items.length > maxShown && (
        <p className="text-sm text-tertiary">
          {t('dataManager.dataFile.healthMore', { count: items.length - maxShown })}
        </p>
      )}
    </div>
  )
}

/**
 * Null and empty facts are dropped before joining, so no separator is left hanging: 'Cellar', ''
 * and '2 KB' become 'Cellar · 2 KB'.
 */
function Facts({ id, facts }: { id: string; facts: readonly (string | null)[] }) {
  return (
    <div className="min-w-0 flex-1">
      <p className="truncate font-mono text-xs">{id}</p>
      <p className="truncate text-sm text-tertiary">{facts.filter(Boolean).join(' · ')}</p>
    </div>
  )
}
