/*
 * Shows the server's backups and brings together everything that can be done with them. One load
 * function fetches status and list, and the panels and dialogs call it after their changes, so
 * both are always replaced together. One sudo prompt is shared by the actions here and handed to
 * most of the panels. Creating and uploading run through the server work hook and its message,
 * while loading and deleting report into a separate error line.
 */
import { ArchiveRestore, DatabaseBackup, Mail, RefreshCw, Trash2, Upload } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { BackupEntry, BackupStatus, BackupType } from '@/api/routes/admin'
import { messageOf } from '@/lib/errors'
import { formatDayAndTime } from '@/lib/formatDate'
import { useLoad } from '@/lib/useLoad'
import { pickFile } from '@/platform/pickFile'
import { showConfirmDialog } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { IconButton } from '@/ui/IconButton'
import { formatDataSize } from '../formatDataSize'
import { Block, Notice } from '../parts'
import { useServerWork } from '../useServerWork'
import { useSudo } from '../useSudo'
import { waitForServerRestart } from '../waitForServerRestart'
import { BackupDirCard } from './BackupDirCard'
import { BackupState } from './BackupState'
import { RestoreBackupDialog } from './RestoreBackupDialog'
import { ScheduleForm } from './ScheduleForm'
import { SendBackupEmailDialog } from './SendBackupEmailDialog'
import { SmtpSettingsPanel } from './SmtpSettingsPanel'
import { WebDavBackupPanel } from './WebDavBackupPanel'
import '../texts'

/**
 * Holds the kind together with its backup, so at most one dialog is open and it can't lack the
 * entry it works on.
 */
interface OpenDialog {
  kind: 'restore' | 'mail'
  backup: BackupEntry
}

/** The server's backups: state, schedule, copies and restoring. */
export function BackupTab({ isAdmin, userEmail }: { isAdmin: boolean; userEmail: string }) {
  const { t } = useTranslation()
  const [status, setStatus] = useState<BackupStatus | null>(null)
  const [backups, setBackups] = useState<readonly BackupEntry[]>([])
  const [isLoading, setLoading] = useState(false)
  const [error, setError] = useState('')
  // The kind of work in progress, used to mark the matching button as busy.
  const { running, message, run } = useServerWork<BackupType | 'upload'>()
  const [openDialog, setOpenDialog] = useState<OpenDialog | null>(null)
  const runWithSudo = useSudo({
    title: t('dataManager.backup.sudoTitle'),
    description: t('dataManager.backup.sudoPrompt'),
    placeholder: t('dataManager.backup.sudoPasswordPlaceholder'),
  })

  // May be called again while an earlier call is still waiting, for example by the refresh button
  // after a change. Each step after the wait therefore asks isLatest, so a slow older answer can't
  // overwrite a newer one.
  const load = useLoad(
    async (isLatest) => {
      setLoading(true)
      setError('')
      try {
        // Both requests run at the same time and must both succeed. If one fails, the status and
        // list from the last load stay visible under the error.
        const [state, list] = await Promise.all([api.backup.status(), api.backup.list()])
        if (isLatest()) {
          setStatus(state)
          setBackups(list)
        }
      } catch (error) {
        if (isLatest()) setError(messageOf(error, t('dataFailure.loading')))
      }
      // An outdated call must not end the busy state, because the newer one is still running.
      if (isLatest()) setLoading(false)
    },
    [t],
  )

  // Creating and uploading share this path, as both need a sudo token and end with a new backup
  // entry. They differ only in the request and the texts.
  const createOrUpload = (kind: BackupType | 'upload', action: (sudoToken: string) => Promise<BackupEntry>) => {
    const isUpload = kind === 'upload'
    return run(
      kind,
      async () => {
        const newBackup = await runWithSudo(action)
        // Null means no message: the user closed the prompt, and nothing has changed on the
        // server.
        if (newBackup === 'cancelled') return null
        // Not awaited, so the result is shown without waiting for the list. A failure to load goes
        // to the error line and doesn't make the finished backup look failed.
        void load()
        const values = { filename: newBackup.filename, size: formatDataSize(newBackup.size) }
        const text = t(isUpload ? 'dataManager.backup.importSuccess' : 'dataManager.backup.createSuccess', values)
        const { missingFiles } = newBackup
        // Zero and a missing value both count as complete.
        if (!missingFiles) return { kind: 'success', text }
        // The backup exists, but files are missing from it. The usual success text is kept and
        // extended, and shown as an error so that it isn't overlooked.
        return { kind: 'error', text: `${text} · ${t('dataManager.backup.missingFiles', { missingFiles })}` }
      },
      (error) => t(isUpload ? 'dataManager.backup.importFailed' : 'dataManager.backup.createFailed', { error }),
    )
  }

  const create = (type: BackupType) => createOrUpload(type, (token) => api.backup.create(type, token))

  const upload = async () => {
    const file = await pickFile('.bak,.zip,application/octet-stream,application/zip')
    // Without a chosen file nothing happens, and no password is asked for.
    if (file) await createOrUpload('upload', (token) => api.backup.upload(file, token))
  }

  const remove = async ({ filename }: BackupEntry) => {
    // The question comes before the password prompt, so a user who changes their mind needn't type
    // anything. Backups whose names start with 'pre-restore' get an extra line of explanation.
    const isAgreed = await showConfirmDialog({
      title: t('dataManager.backup.deleteConfirm'),
      description: filename.startsWith('pre-restore')
        ? `${filename}\n${t('dataManager.backup.deletePreRestore')}`
        : filename,
      confirmText: t('common.delete'),
      danger: true,
    })
    if (!isAgreed) return
    try {
      // The list is loaded again only after a real deletion. A cancelled prompt leaves everything
      // as it is.
      if ((await runWithSudo((token) => api.backup.remove(filename, token))) !== 'cancelled') void load()
    } catch (error) {
      // Shares the line with loading errors, so the next load clears it.
      setError(messageOf(error, t('dataFailure.deleting')))
    }
  }

  // True for either kind, so while one is being created both create buttons are off, though only
  // one shows as busy.
  const isCreating = running === 'full' || running === 'db-only'
  return (
    <>
      <Block
        icon={<DatabaseBackup />}
        title={t('dataManager.backup.title')}
        text={t('dataManager.backup.description')}
        action={
          <Button size="sm" variant="ghost" icon={<RefreshCw />} busy={isLoading} onClick={load}>
            {t('dataManager.backup.refresh')}
          </Button>
        }
      >
        {status && <BackupState status={status} />}
        {error && <Notice message={{ kind: 'error', text: error }} />}
        <div className="flex flex-wrap gap-2">
          <Button busy={running === 'full'} disabled={isCreating} onClick={() => void create('full')}>
            {t(running === 'full' ? 'dataManager.backup.creating' : 'dataManager.backup.createFull')}
          </Button>
          <Button
            variant="outline"
            busy={running === 'db-only'}
            disabled={isCreating}
            onClick={() => void create('db-only')}
          >
            {t(running === 'db-only' ? 'dataManager.backup.creating' : 'dataManager.backup.createDb')}
          </Button>
          <Button
            variant="outline"
            icon={<Upload />}
            busy={running === 'upload'}
            disabled={running !== null}
            onClick={upload}
          >
            {t(running === 'upload' ? 'dataManager.backup.importing' : 'dataManager.backup.importBackup')}
          </Button>
        </div>
        <Notice message={message} />
        <p className="text-sm text-tertiary">{t('dataManager.backup.importHint')}</p>
        {backups.length === 0 ? (
          <p className="py-6 text-center text-tertiary">{t('dataManager.backup.noBackups')}</p>
        ) : (
          <ul className="max-h-[400px] divide-y divide-line overflow-y-auto overscroll-contain border-line border-y">
            {backups.map((backup) => (
              <BackupRow
                key={backup.filename}
                backup={backup}
                onOpen={(kind) => setOpenDialog({ kind, backup })}
                onRemove={() => void remove(backup)}
              />
            ))}
          </ul>
        )}
      </Block>
      <ScheduleForm status={status} runWithSudo={runWithSudo} onSaved={load} />
      <BackupDirCard status={status} runWithSudo={runWithSudo} onSwitched={load} />
      <WebDavBackupPanel backups={backups} onRefresh={load} />
      {isAdmin && <SmtpSettingsPanel runWithSudo={runWithSudo} />}
      {openDialog?.kind === 'mail' && (
        <SendBackupEmailDialog
          backup={openDialog.backup}
          defaultTo={userEmail}
          runWithSudo={runWithSudo}
          onClose={() => setOpenDialog(null)}
          onSent={load}
        />
      )}
      {openDialog?.kind === 'restore' && (
        <RestoreBackupDialog
          backup={openDialog.backup}
          runWithSudo={runWithSudo}
          onClose={() => setOpenDialog(null)}
          onSuccess={() => {
            // The dialog closes first, since the wait can take a while. Loading has to follow the
            // restart, as requests sent during it could fail.
            setOpenDialog(null)
            void waitForServerRestart().then(load)
          }}
        />
      )}
    </>
  )
}

interface BackupRowProps {
  backup: BackupEntry
  /**
   * The row only names the dialog it wants. The parent adds the backup and keeps the state.
   */
  onOpen(kind: OpenDialog['kind']): void
  onRemove(): void
}

/**
 * Missing files come before the type: a 'full' backup lacking 3 files shows that number instead of
 * 'withFiles'. The warning colour marks each backup that can't bring back all files, so one of
 * type 'db-only' has it too.
 */
function BackupRow({ backup, onOpen, onRemove }: BackupRowProps) {
  const { t } = useTranslation()
  const { filename, type, size, createdAt, noteCount, notebookCount, schemaVersion, missingFiles } = backup
  return (
    <li className="flex items-center gap-2 py-2">
      <div className="min-w-0 flex-1">
        <p title={filename} className="truncate font-mono text-xs">
          {filename}
        </p>
        <p className="mt-0.5 flex flex-wrap gap-x-3 text-sm text-tertiary tabular-nums">
          <span className="w-14">{type}</span>
          <span className={type === 'full' && !missingFiles ? undefined : 'text-warning'}>
            {missingFiles
              ? t('dataManager.backup.missingFiles', { missingFiles })
              : t(type === 'full' ? 'dataManager.backup.withFiles' : 'dataManager.backup.withoutFiles')}
          </span>
          <span className="w-16">{formatDataSize(size)}</span>
          <span>{formatDayAndTime(createdAt)}</span>
          <span>{t('dataManager.backup.contents', { notes: noteCount, notebooks: notebookCount })}</span>
          <span className="text-faint">{t('dataManager.backup.schema', { version: schemaVersion })}</span>
        </p>
      </div>
      <IconButton label={t('dataManager.backup.restoreTooltip')} onClick={() => onOpen('restore')}>
        <ArchiveRestore />
      </IconButton>
      <IconButton label={t('dataManager.backup.sendEmailTooltip')} onClick={() => onOpen('mail')}>
        <Mail />
      </IconButton>
      <IconButton label={t('dataManager.backup.delete')} onClick={onRemove}>
        <Trash2 />
      </IconButton>
    </li>
  )
}
