/*
 * Shows what the last syncs did to a folder: its indexed files, filterable by status, and the
 * latest log entries. An effect reads both lists from the desktop bridge once per folder id, and a
 * waiting line stands in until they have arrived together. Filtering, counting and trimming then
 * happen on each render from that single state. A list that cannot be read is treated as empty, so
 * the report still opens with whatever is available.
 */
import clsx from 'clsx'
import {
  CircleAlert,
  CircleCheck,
  CirclePlus,
  CircleSlash,
  ExternalLink,
  type LucideIcon,
  RefreshCw,
  ShieldAlert,
} from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { formatDayAndTime } from '@/lib/formatDate'
import { type FolderSyncIndexEntry, type FolderSyncLogEntry, getDesktopFolderSync } from '@/platform/desktopBridge'
import { IconButton } from '@/ui/IconButton'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import { Spinner } from '@/ui/Spinner'
import { prefsLogPrefix } from './prefs'
import { folderSyncStatusLabel, formatFolderSyncSize } from './texts'
import './texts'

/**
 * Apart from 'all', these are status values compared directly with those of the files. Files with
 * other statuses, such as new or synced, appear only under 'all'.
 */
const filters = ['all', 'conflict', 'error', 'skipped', 'deleted'] as const
const maxLogEntries = 30

/**
 * Keyed by plain string because the status arrives as one. FolderSyncStatusIcon covers values that
 * are not listed.
 */
const icons: Record<string, [Icon: LucideIcon, color: string]> = {
  new: [CirclePlus, 'text-success'],
  changed: [RefreshCw, 'text-warning'],
  renamed: [RefreshCw, 'text-warning'],
  synced: [CircleCheck, 'text-success'],
  unchanged: [CircleCheck, 'text-success'],
  deleted: [CircleAlert, 'text-warning'],
  skipped: [CircleSlash, 'text-quaternary'],
  error: [CircleAlert, 'text-danger'],
  conflict: [ShieldAlert, 'text-warning'],
}

export function FolderSyncReport({ folderId, onOpenNote }: { folderId: string; onOpenNote(noteId: string): void }) {
  const { t } = useTranslation()
  // Null means still reading, while empty lists mean that nothing was found or could be read.
  const [report, setReport] = useState<{ files: FolderSyncIndexEntry[]; log: FolderSyncLogEntry[] } | null>(null)
  const [filter, setFilter] = useState<(typeof filters)[number]>('all')

  useEffect(() => {
    let isCurrent = true
    const folderSync = getDesktopFolderSync()
    // Turns a missing bridge, a rejected call and an answer that is not an array into an empty
    // list, so one failing list does not hide the other. The comma in <T,> keeps TSX from parsing
    // it as a tag.
    const readList = async <T,>(list: Promise<readonly T[]> | undefined) => {
      const answer = await list?.catch(() => [])
      return Array.isArray(answer) ? answer : []
    }
    void Promise.all([readList(folderSync?.getIndex(folderId)), readList(folderSync?.getLogs(folderId))]).then(
      ([files, log]) => isCurrent && setReport({ files, log }),
    )
    // Runs on unmount and before reading another folder, so that a late answer cannot replace the
    // report of the current one.
    return () => {
      isCurrent = false
    }
  }, [folderId])

  // Has to stay below the hooks, as React needs the same hooks to run in each render.
  if (!report) {
    return (
      <p role="status" className="ml-6.5 flex items-center gap-2 py-3 text-tertiary">
        <Spinner />
        {t('folderSyncPage.loadingReport')}
      </p>
    )
  }
  const { files, log } = report
  // Serves both the visible list and the count on each filter button, so the counts refer to the
  // whole index and not to the current selection. A count of 0 is passed as undefined.
  const filterByStatus = (name: (typeof filters)[number]) =>
    name === 'all' ? files : files.filter(({ status }) => status === name)

  const listedFiles = filterByStatus(filter)
  // Drops the preference entries before cutting, so they do not use up the limit. Of 50 entries
  // with 5 such ones, 45 remain, the last 30 are kept, and the final entry of the log comes out on
  // top.
  const logEntries = log
    .filter(({ message }) => !message.startsWith(prefsLogPrefix))
    .slice(-maxLogEntries)
    .reverse()
  return (
    <div className="mt-2 ml-6.5 space-y-4">
      <section>
        <h4 className="font-medium">{t('folderSyncPage.files', { count: files.length })}</h4>
        <SegmentedChoice
          look="plain"
          value={filter}
          options={filters.map((value) => ({
            value,
            label: value === 'all' ? t('folderSyncPage.all') : folderSyncStatusLabel(value),
            count: filterByStatus(value).length || undefined,
          }))}
          onChange={setFilter}
          className="my-2"
        />
        {listedFiles.length === 0 ? (
          <p className="text-sm text-tertiary">{t('folderSyncPage.noFiles')}</p>
        ) : (
          <ul className="max-h-64 divide-y divide-line overflow-y-auto">
            {listedFiles.map(({ relativePath, status, error, size, noteId }) => (
              <li key={relativePath} className="flex min-h-8 items-center gap-2 py-1 text-sm">
                <FolderSyncStatusIcon status={status} />
                <span className="min-w-0 flex-1">
                  <span title={relativePath} className="block truncate">
                    {relativePath}
                  </span>
                  {error && <span className="block break-words text-danger">{error}</span>}
                </span>
                <span className="text-tertiary">{folderSyncStatusLabel(status)}</span>
                <span className="w-16 text-right text-quaternary tabular-nums">{formatFolderSyncSize(size)}</span>
                {noteId ? (
                  <IconButton label={t('folderSyncPage.openNote')} onClick={() => onOpenNote(noteId)}>
                    <ExternalLink />
                  </IconButton>
                ) : (
                  <span className="w-6.5" />
                )}
              </li>
            ))}
          </ul>
        )}
      </section>
      <section>
        <h4 className="mb-1 font-medium">{t('folderSyncPage.lastLog')}</h4>
        {logEntries.length === 0 ? (
          <p className="text-sm text-tertiary">{t('folderSyncPage.noLog')}</p>
        ) : (
          <ul className="max-h-48 space-y-0.5 overflow-y-auto text-sm">
            {logEntries.map(({ id, createdAt, type, message }) => (
              <li key={id} className="break-words text-tertiary">
                <span className="text-quaternary tabular-nums">{formatDayAndTime(createdAt)} </span>
                <span className={logColor(type)}>[{type}]</span> {message}
              </li>
            ))}
          </ul>
        )}
      </section>
    </div>
  )
}

/**
 * Matches parts of the type, except for 'error', which must be the whole word. Failure is tested
 * first, so a type containing both "failed" and "warn" is red.
 */
function logColor(type: string): string {
  if (type.includes('failed') || type === 'error') return 'text-danger'
  return type.includes('warn') ? 'text-warning' : 'text-accent-strong'
}

function FolderSyncStatusIcon({ status }: { status: string }) {
  // A status without an entry gets the green check mark instead of breaking the row.
  const [Icon, color] = icons[status] ?? [CircleCheck, 'text-success']
  return <Icon aria-hidden className={clsx('size-3.5 shrink-0', color)} />
}
