/*
 * Turns the backup status from the server into notices and figures, without any state or requests
 * of its own. Several notices can appear at once, since each condition is tested separately. The
 * time since the last success is judged against the interval in force and put into words by a
 * small component below.
 */
import { useTranslation } from 'react-i18next'
import type { BackupStatus } from '@/api/routes/admin'
import { formatDataSize } from '../formatDataSize'
import { Figures, Notice } from '../parts'
import '../texts'

/** Warnings about the backups, followed by four figures. */
export function BackupState({ status }: { status: BackupStatus }) {
  const { t } = useTranslation()
  // Gives a title line and a description line. Only the text for 'notWritable' names the folder.
  const warningText = (key: 'notWritable' | 'degraded' | 'sameVolume') =>
    [
      t(`dataManager.backup.${key}Title`),
      key === 'notWritable'
        ? t('dataManager.backup.notWritableDesc', { dir: status.backupDir })
        : t(`dataManager.backup.${key}Desc`),
    ].join('\n')

  // Added to the 'degraded' notice only, and empty without failures. It starts with a line break
  // because it follows that notice's description.
  const failureText =
    status.consecutiveFailures > 0
      ? `\n${t('dataManager.backup.consecutiveFailures', { n: status.consecutiveFailures, count: status.consecutiveFailures })} ${status.lastFailureReason ?? ''}`
      : ''
  // In daily mode, the stored interval is ignored.
  const interval = status.autoBackupMode === 'daily' ? 24 : status.autoBackupIntervalHours
  // Null means that no backup has succeeded yet. That is not marked as a warning; otherwise the
  // mark appears after more than two intervals: in daily mode, 48 hours is still fine and 49 is
  // not.
  const hours = status.hoursSinceLastSuccess
  return (
    <>
      {!status.backupDirWritable && <Notice message={{ kind: 'error', text: warningText('notWritable') }} />}
      {status.degraded && <Notice message={{ kind: 'error', text: warningText('degraded') + failureText }} />}
      {status.notSentReason && (
        <Notice message={{ kind: 'error', text: `${t('dataManager.backup.notSentTitle')}\n${status.notSentReason}` }} />
      )}
      {status.sameVolume && <Notice message={{ kind: 'info', text: warningText('sameVolume') }} />}
      <Figures
        items={[
          {
            label: t('dataManager.backup.lastSuccess'),
            value: <SinceLastSuccess hours={hours} />,
            isWarning: hours !== null && hours > 2 * interval,
          },
          {
            label: status.autoBackupRunning
              ? t('dataManager.backup.autoOn', { hours: interval })
              : t('dataManager.backup.autoOff'),
            value: status.autoBackupRunning ? (
              <span className="text-success">●</span>
            ) : (
              <span className="text-faint">○</span>
            ),
          },
          { label: t('dataManager.backup.freeSpace'), value: formatDataSize(status.backupDirFreeBytes) },
          {
            label: t('dataManager.backup.backupDir'),
            value: (
              <span title={status.backupDir} className="font-mono font-normal text-xs">
                {status.backupDir}
              </span>
            ),
          },
        ]}
      />
    </>
  )
}

function SinceLastSuccess({ hours }: { hours: number | null }) {
  const { t } = useTranslation()
  if (hours === null) return t('dataManager.backup.neverSuccess')
  // At least one minute is shown: 0.004 hours is 0.24 minutes, which would round to 0. Just under
  // an hour can read as 60 minutes, as with 0.995 hours.
  if (hours < 1) return t('dataManager.backup.minutesAgo', { minutes: Math.max(1, Math.round(hours * 60)) })
  // From one hour on, one decimal is kept, so 90 minutes reads 1.5. Days are not used: two days
  // are 48.0 hours.
  return t('dataManager.backup.hoursAgo', { hours: hours.toFixed(1) })
}
