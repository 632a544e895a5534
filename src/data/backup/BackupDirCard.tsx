/*
 * Shows the server's present backup and data folders and lets the user switch to another backup
 * folder in two steps. The first step sends the typed path for a check only, and the switch button
 * appears only if the result is good. The second asks for confirmation, obtains a sudo token and
 * sends the same path to be applied. Editing the path discards the check, so the path being
 * switched to is the one that was checked.
 */
import { FolderCog } from 'lucide-react'
import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { BackupDirCheck, BackupStatus } from '@/api/routes/admin'
import { showConfirmDialog } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { Input } from '@/ui/Input'
import { formatDataSize } from '../formatDataSize'
import { Block, Notice } from '../parts'
import { useServerWork } from '../useServerWork'
import type { RunWithSudo } from '../useSudo'
import '../texts'

interface BackupDirCardProps {
  /**
   * Null until the parent has loaded it. The card then shows dashes for both folders.
   */
  status: BackupStatus | null
  runWithSudo: RunWithSudo
  /**
   * Called after a successful switch only, so that the parent can load the new status.
   */
  onSwitched(): void
}

/** Changes the folder for future backups. The server checks it before the user confirms. */
export function BackupDirCard({ status, runWithSudo, onSwitched }: BackupDirCardProps) {
  const { t } = useTranslation()
  const id = useId()
  const [path, setPath] = useState('')
  const [dirCheck, setDirCheck] = useState<BackupDirCheck | null>(null)
  const { running, message, setMessage, run } = useServerWork<'check' | 'switch'>()
  // The trimmed path is used for the check, for the switch and for disabling the check button, so
  // spaces alone count as nothing typed.
  const typed = path.trim()

  const check = () =>
    run(
      'check',
      async () => {
        // The old result goes first, so the switch button is hidden during the check and stays
        // hidden if the request fails.
        setDirCheck(null)
        // With true, the server only checks the folder. The switch below passes false and a sudo
        // token.
        setDirCheck(await api.backup.setDir(typed, true))
        // No message is needed here, because the notice is built from dirCheck, also when the
        // folder was found unusable.
        return null
      },
      (error) => `${t('dataManager.backup.dirCheckFailed')}\n${error}`,
    )

  const change = async () => {
    // One translation holds both texts: its first line becomes the title and its second the
    // description. Any further lines would be lost.
    const [title = '', description] = t('dataManager.backup.dirSwitchConfirm', { path: dirCheck?.resolved }).split('\n')
    // The question names the path as the server resolved it, which may differ from what was typed.
    if (!(await showConfirmDialog({ title, description }))) return
    await run(
      'switch',
      async () => {
        const result = await runWithSudo((token) => api.backup.setDir(typed, false, token))
        // Cancelling the password prompt isn't an error. The path and its check stay, so the user
        // can try again at once.
        if (result === 'cancelled') return null
        // The server can refuse with an ordinary answer instead of an exception, so ok has to be
        // tested here as well.
        if (!result.ok) return { kind: 'error', text: result.message || 'switch failed' }
        setPath('')
        // Hides the switch button again, since the path it stood for has been applied.
        setDirCheck(null)
        onSwitched()
        return { kind: 'success', text: t('dataManager.backup.dirSwitchSuccess', { path: result.resolved }) }
      },
      t('dataFailure.switching'),
    )
  }

  const isUsable = !!dirCheck?.ok
  // Built in every render, but shown only for a usable folder. A folder on the same volume adds a
  // warning line without preventing the switch.
  const facts = [
    t('dataManager.backup.dirCheckOk'),
    `→ ${dirCheck?.resolved ?? typed}`,
    `${t('dataManager.backup.freeSpace')}: ${formatDataSize(dirCheck?.freeBytes)}`,
    ...(dirCheck?.sameVolume ? [`⚠ ${t('dataManager.backup.dirCheckSameVolume')}`] : []),
  ]
  return (
    <Block icon={<FolderCog />} title={t('dataManager.backup.dirConfigTitle')}>
      <dl className="grid grid-cols-[auto_1fr] gap-x-6 gap-y-1 text-secondary">
        <dt>{t('dataManager.backup.currentBackupDir')}</dt>
        <dd title={status?.backupDir} className="truncate font-mono text-xs">
          {status?.backupDir || '—'}
        </dd>
        <dt>{t('dataManager.backup.currentDataDir')}</dt>
        <dd title={status?.dataDir} className="truncate font-mono text-xs">
          {status?.dataDir || '—'}
        </dd>
      </dl>
      <div>
        <label htmlFor={id} className="text-secondary text-sm">
          {t('dataManager.backup.dirInputLabel')}
        </label>
        <div className="mt-1 flex gap-2">
          <Input
            id={id}
            value={path}
            disabled={running !== null}
            autoCapitalize="none"
            placeholder={t('dataManager.backup.dirInputPlaceholder')}
            onChange={(event) => {
              setPath(event.target.value)
              // Without this, the switch button would remain and send a path that the server
              // hasn't checked.
              setDirCheck(null)
              setMessage(null)
            }}
            className="min-w-0 flex-1 font-mono text-xs"
          />
          <Button
            variant="outline"
            busy={running === 'check'}
            disabled={typed === '' || running !== null}
            onClick={check}
          >
            {t(running === 'check' ? 'dataManager.backup.dirChecking' : 'dataManager.backup.dirCheck')}
          </Button>
        </div>
      </div>
      {dirCheck && (
        <Notice
          message={
            isUsable
              ? { kind: 'success', text: facts.join('\n') }
              : {
                  kind: 'error',
                  text: `${t('dataManager.backup.dirCheckFailed')}\n${dirCheck.message || dirCheck.reason || ''}`,
                }
          }
        />
      )}
      <Notice message={message} />
      <p className="text-sm text-tertiary">{t('dataManager.backup.dirMigrateHint')}</p>
      {isUsable && (
        <Button busy={running === 'switch'} onClick={change} className="self-start">
          {t(running === 'switch' ? 'dataManager.backup.dirSwitching' : 'dataManager.backup.dirSwitch')}
        </Button>
      )}
    </Block>
  )
}
