/*
 * Shows how the offline sync stands: a heading with an icon, buttons to pause and to sync now,
 * progress bars, the last error and figures about the stored copy. What it shows comes from the
 * `progress` and `settings` passed in; it holds no state of its own. Pausing and resuming return
 * new settings, which go up through `onSettings`, while a started sync becomes visible through
 * later `progress` values.
 */
import { CircleCheck, HardDriveDownload, TriangleAlert } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { Figures, Notice } from '@/data/parts'
import { formatBytes } from '@/lib/formatBytes'
import { formatDayAndTime } from '@/lib/formatDate'
import {
  type OfflineSyncState,
  type OfflineWorkspaceSettings,
  pauseOfflineWorkspaceSync,
  resumeOfflineWorkspaceSync,
  startOfflineWorkspaceSync,
} from '@/offline/workspaceSync/controls'
import { Button } from '@/ui/Button'
import { ProgressBar } from '@/ui/ProgressBar'
import { Spinner } from '@/ui/Spinner'
import './texts'

/**
 * Names the states in which work is going on; others, such as `ready` or `error`, count as not
 * busy. The settings panel uses it too, for its spinner and to block clearing, so a new working
 * state has to be added here.
 */
export function isOfflineSyncBusy({ state }: OfflineSyncState): boolean {
  return ['planning', 'downloading-notes', 'downloading-attachments', 'applying-changes'].includes(state)
}

/**
 * `onSettings` must take over the settings it is given, or the pause button keeps its old label,
 * because `paused` is read from the props.
 */
interface SyncStatusProps {
  progress: OfflineSyncState
  settings: OfflineWorkspaceSettings
  onSettings(settings: OfflineWorkspaceSettings): void
}

export function SyncStatus({ progress, settings: { enabled, paused }, onSettings }: SyncStatusProps) {
  const { t } = useTranslation()
  // A `ready` state with an error left is headed as incomplete and gets the warning icon, but its
  // message is shown as information, since `state` itself is not `error`. The heading for `off`
  // appears only when the state is idle and sync is disabled.
  const { state, scopeLabel, lastSyncAt, lastError, storage } = progress
  const isBusy = isOfflineSyncBusy(progress)
  // All notes were downloaded, but some files failed.
  const isIncomplete = state === 'ready' && lastError !== null
  // Falls back to the text for never when the formatter returns nothing.
  const lastSyncText = formatDayAndTime(lastSyncAt) || t('offlineSync.never')
  return (
    <section className="mb-8 flex flex-col gap-4 border-line border-y py-4">
      <div className="flex flex-wrap items-center gap-x-3 gap-y-2.5">
        <StatusIcon state={isIncomplete ? 'error' : state} busy={isBusy} />
        <div role="status" className="min-w-0 flex-1 basis-48">
          <h3 className="font-semibold text-primary">
            {t(isIncomplete ? 'offlineSync.incomplete' : `offlineSync.${state === 'idle' && !enabled ? 'off' : state}`)}
          </h3>
          <p className="text-sm text-tertiary">
            {scopeLabel && `${t('offlineSync.current')}${scopeLabel} · `}
            {t('offlineSync.last')}
            {lastSyncText}
          </p>
        </div>
        <div className="flex gap-2">
          <Button
            size="sm"
            variant="outline"
            disabled={!enabled}
            onClick={() => onSettings(paused ? resumeOfflineWorkspaceSync() : pauseOfflineWorkspaceSync())}
          >
            {t(paused ? 'offlineSync.resume' : 'offlineSync.pause')}
          </Button>
          <Button
            size="sm"
            variant="outline"
            disabled={!enabled || paused || isBusy}
            onClick={() => void startOfflineWorkspaceSync({ force: true })}
          >
            {t('offlineSync.now')}
          </Button>
        </div>
      </div>
      {state !== 'ready' && <ProgressBars progress={progress} busy={isBusy} />}
      <Notice message={lastError ? { kind: state === 'error' ? 'error' : 'info', text: lastError } : null} />
      <Figures
        items={[
          { label: t('offlineSync.cachedNotes'), value: `${storage?.cachedNotes ?? '–'}${t('offlineSync.notesUnit')}` },
          { label: t('offlineSync.fileBytes'), value: storage ? formatSize(storage.attachmentBytes) : '–' },
          {
            label: t('offlineSync.fileCount'),
            value: `${storage?.attachmentCount ?? '–'}${t('offlineSync.filesUnit')}`,
          },
        ]}
      />
    </section>
  )
}

/**
 * Used for the stored files and for the download progress, so both sizes are written alike.
 */
const formatSize = (bytes: number) => formatBytes(bytes, { wholeFrom: 10 })

/**
 * Busy wins over the state. An incomplete sync arrives here as `error`, because the caller
 * replaces `ready`; states not named below get the neutral drive icon.
 */
function StatusIcon({ state, busy }: { state: OfflineSyncState['state']; busy: boolean }) {
  if (busy) return <Spinner className="size-5 text-accent" />
  if (state === 'error') return <TriangleAlert className="size-5 text-warning" />
  if (state === 'ready') return <CircleCheck className="size-5 text-success" />
  return <HardDriveDownload className="size-5 text-tertiary" />
}

/**
 * While busy, the note bar is shown even at 0 / 0, so it is there before the totals are known. The
 * file bar waits for a total above 0. With no work running, totals of 40 notes and 0 files leave
 * just the note bar.
 */
function ProgressBars({ progress, busy }: { progress: OfflineSyncState; busy: boolean }) {
  const { t } = useTranslation()
  const { completedNotes, totalNotes, completedAttachments, totalAttachments, downloadedBytes } = progress
  // Without this, an empty box would still take up a gap in the column of the section.
  if (!busy && totalNotes === 0 && totalAttachments === 0) return null
  return (
    <div className="flex flex-col gap-3">
      {(busy || totalNotes > 0) && (
        <LabeledProgressBar label={t('offlineSync.noteProgress')} done={completedNotes} total={totalNotes} />
      )}
      {totalAttachments > 0 && (
        <LabeledProgressBar
          label={t('offlineSync.fileProgress', { size: formatSize(downloadedBytes) })}
          done={completedAttachments}
          total={totalAttachments}
        />
      )}
    </div>
  )
}

/**
 * The label is printed above the bar and also given to ProgressBar, as nothing in this markup ties
 * the visible text to the bar.
 */
function LabeledProgressBar({ label, done, total }: { label: string; done: number; total: number }) {
  return (
    <div>
      <div className="mb-1.5 flex justify-between gap-3 text-sm text-tertiary tabular-nums">
        <span>{label}</span>
        <span>
          {done} / {total}
        </span>
      </div>
      <ProgressBar label={label} value={done} max={total} />
    </div>
  )
}
