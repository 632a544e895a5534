/*
 * Shows one synced folder as a list item with its target, settings, last times and counters, plus
 * buttons to run, edit and remove it. The parent owns the configuration and carries out the
 * actions; the card itself holds only whether the editor and the report are open. Settings travel
 * down from config and the stored preferences, and edits come back up from the editor through
 * save, which closes the editor once the parent reports success. The report is mounted only while
 * open, so each opening reads its data again.
 */
import { ChevronDown, ChevronUp, Folder, Pencil, RefreshCw, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { formatDayAndTime } from '@/lib/formatDate'
import type { FolderSyncChanges, FolderSyncConfig, FolderSyncScanResult } from '@/platform/desktopBridge'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { IconButton } from '@/ui/IconButton'
import { Spinner } from '@/ui/Spinner'
import { FolderSyncEditor } from './FolderSyncEditor'
import { FolderSyncReport } from './FolderSyncReport'
import type { NotebookOption } from './notebookOptions'
import { type FolderSyncPrefs, getFolderSyncAccount, loadFolderSyncPrefs } from './prefs'
import { scheduleLabel } from './texts'
import './texts'

interface FolderSyncConfigCardProps {
  config: FolderSyncConfig
  notebooks: readonly NotebookOption[]
  /**
   * True while an action on this folder runs. It blocks running and removing, but the editor can
   * still be opened and closed.
   */
  busy: boolean
  /**
   * Result of a run since the settings page was opened, undefined before the first one.
   */
  lastScan: FolderSyncScanResult | undefined
  onRun(): void
  onRemove(): void
  /** Resolves to false if it failed. */
  onSave(changes: FolderSyncChanges, prefs: FolderSyncPrefs): Promise<boolean>
  onOpenNote(noteId: string): void
}

/**
 * Pairs each counter field with its text key, in display order. "as const" keeps the literal
 * names, which the lookup in counts and the composed text key need for type checking.
 */
const counters = [
  ['total', 'total'],
  ['added', 'addedCount'],
  ['changed', 'changedCount'],
  ['deleted', 'deletedCount'],
  ['skipped', 'skippedCount'],
  ['errors', 'errors'],
] as const

export function FolderSyncConfigCard({
  config,
  notebooks,
  busy,
  lastScan,
  onRun,
  onRemove,
  onSave,
  onOpenNote,
}: FolderSyncConfigCardProps) {
  const { t } = useTranslation()
  const [isEditing, setEditing] = useState(false)
  const [isReportOpen, setReportOpen] = useState(false)
  const { folderId, folderPath, targetNotebookId, enabled, intervalMinutes, lastScanAt, lastSyncedAt } = config
  // Read again on each render instead of being kept in state, so the badges follow a save as soon
  // as the parent reloads.
  const prefs = loadFolderSyncPrefs(folderId, config)
  const account = getFolderSyncAccount(folderId)
  // Another user's folder can be neither run nor edited here, only removed. A folder that is
  // neither 'own' nor 'other' just gets a warning and stays usable.
  const isOtherUsersFolder = account === 'other'
  // Falls back to the "no target" text for a null target, for an id not in the list and while the
  // notebooks are still loading.
  const target = notebooks.find(({ id }) => id === targetNotebookId)?.label ?? t('folderSyncPage.noTarget')
  // One source is used as a whole, with no mixing of single counters. A number missing from it is
  // shown as 0.
  const counts = lastScan ?? config.lastScanStats

  // Failure arrives as false, not as a rejection. The editor then stays mounted, because closing
  // it would discard what the user typed.
  const save = async (changes: FolderSyncChanges, next: FolderSyncPrefs) => {
    if (await onSave(changes, next)) setEditing(false)
  }
  return (
    <li data-folder-sync={folderId} className="py-4">
      <div className="flex items-start gap-2.5">
        <Folder className="mt-0.5 size-4 shrink-0 text-tertiary" />
        <div className="min-w-0 flex-1">
          <p title={folderPath} className="truncate font-medium">
            {folderPath}
          </p>
          <p className="truncate text-sm text-tertiary">{t('folderSyncPage.target', { target })}</p>
        </div>
        <IconButton label={t('folderSyncPage.run')} disabled={busy || isOtherUsersFolder} onClick={onRun}>
          {busy ? <Spinner /> : <RefreshCw />}
        </IconButton>
        <IconButton
          label={t('folderSyncPage.edit')}
          aria-expanded={isEditing}
          disabled={isOtherUsersFolder}
          onClick={() => setEditing(!isEditing)}
        >
          <Pencil />
        </IconButton>
        <IconButton label={t('folderSyncPage.remove')} danger disabled={busy} onClick={onRemove}>
          <Trash2 />
        </IconButton>
      </div>
      <div className="mt-2 ml-6.5 flex flex-wrap gap-1.5">
        <Badge tone={enabled ? 'success' : 'plain'}>{t(enabled ? 'folderSyncPage.on' : 'folderSyncPage.off')}</Badge>
        <Badge>{scheduleLabel(intervalMinutes)}</Badge>
        <Badge>{t('folderSyncPage.conflictBadge') + t(`folderSyncPage.conflictShort.${prefs.conflictPolicy}`)}</Badge>
        <Badge>{t('folderSyncPage.deletionBadge') + t(`folderSyncPage.deletionShort.${prefs.deletionPolicy}`)}</Badge>
      </div>
      {account !== 'own' && (
        <p className="mt-2 ml-6.5 text-sm text-warning">
          {t(isOtherUsersFolder ? 'folderSyncPage.otherAccount' : 'folderSyncPage.unknownAccount')}
        </p>
      )}
      {(lastScanAt || lastSyncedAt) && (
        <p className="mt-2 ml-6.5 flex flex-wrap gap-x-4 text-sm text-tertiary">
          {lastScanAt && <span>{t('folderSyncPage.scanned', { time: formatDayAndTime(lastScanAt) })}</span>}
          {lastSyncedAt && <span>{t('folderSyncPage.synced', { time: formatDayAndTime(lastSyncedAt) })}</span>}
        </p>
      )}
      {counts && (
        <dl className="mt-3 ml-6.5 grid grid-cols-6 gap-3 max-sm:grid-cols-3">
          {counters.map(([name, label]) => (
            <div key={name} className="flex flex-col-reverse">
              <dt className="text-quaternary text-xs">{t(`folderSyncPage.${label}`)}</dt>
              <dd className="font-semibold tabular-nums">{counts[name] ?? 0}</dd>
            </div>
          ))}
        </dl>
      )}
      {isEditing && <FolderSyncEditor config={config} notebooks={notebooks} busy={busy} onSave={save} />}
      <Button
        size="sm"
        variant="ghost"
        icon={isReportOpen ? <ChevronUp /> : <ChevronDown />}
        aria-expanded={isReportOpen}
        onClick={() => setReportOpen(!isReportOpen)}
        className="mt-2 ml-4"
      >
        {t(isReportOpen ? 'folderSyncPage.closeReport' : 'folderSyncPage.openReport')}
      </Button>
      {isReportOpen && <FolderSyncReport folderId={folderId} onOpenNote={onOpenNote} />}
    </li>
  )
}
