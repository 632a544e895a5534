/*
 * Walks the user through replacing the server's data with a backup. Mounting requests a dry run,
 * whose plan fills the preview; confirming sends the real request with a token from `runWithSudo`.
 * `phase` decides what is visible: loading leads to preview, preview to restoring, and restoring
 * to done. Either request can end in failed, from which only closing is offered. Cancelling in
 * `runWithSudo` goes back to the preview, with the plan and the typed name kept.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { BackupEntry, BackupRestorePlan } from '@/api/routes/admin'
import { messageOf } from '@/lib/errors'
import { formatNumber } from '@/lib/formatDate'
import { saveBeforeLeaving } from '@/shell/saveBeforeLeaving'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { TextField } from '@/ui/Field'
import { Spinner } from '@/ui/Spinner'
import { Figures, Notice } from '../parts'
import type { RunWithSudo } from '../useSudo'
import '../texts'

type Phase = 'loading' | 'preview' | 'restoring' | 'done' | 'failed'

interface RestoreBackupDialogProps {
  backup: BackupEntry
  runWithSudo: RunWithSudo
  onClose(): void
  /**
   * Called `closingDelay` after the restore has succeeded, which leaves the success notice visible
   * until then. `onClose` isn't called on this path.
   */
  onSuccess(): void
}

/** Milliseconds until the dialog closes after a successful restore. */
const closingDelay = 2500

/** Shows what the backup replaces. To confirm, the user types its name and the password. */
export function RestoreBackupDialog({ backup, runWithSudo, onClose, onSuccess }: RestoreBackupDialogProps) {
  const { t } = useTranslation()
  const [phase, setPhase] = useState<Phase>('loading')
  // Null until the dry run has succeeded. It is kept while restoring, so the figures stay visible
  // behind the busy button.
  const [plan, setPlan] = useState<BackupRestorePlan | null>(null)
  const [error, setError] = useState('')
  // Must equal the file name exactly. It isn't trimmed, so a trailing space keeps the restore
  // button disabled.
  const [typed, setTyped] = useState('')

  const fail = (reason: string) => {
    setError(reason)
    setPhase('failed')
  }

  // An effect event sees the current `t` without being a dependency of the effect below. With `t`
  // as a dependency, changing the language would request the preview again. A missing or empty
  // reason is replaced by the general text.
  const failPreview = useEffectEvent((reason = '') => fail(reason || t('dataFailure.preview')))

  useEffect(() => {
    let isCurrent = true
    // `true` asks for the dry run, which is sent without a token. The real restore below passes
    // `false` and a token.
    api.backup.restore(backup.filename, true).then(
      ({ success, error, dryRun }) => {
        // The answer is dropped if the dialog has gone or shows another backup by now; otherwise
        // the plan of one file could appear under the name of another.
        if (!isCurrent) return
        // Success without a plan also counts as a failure, because the preview would have nothing
        // to show.
        if (!success || !dryRun) {
          failPreview(error)
          return
        }
        setPlan(dryRun)
        setPhase('preview')
      },
      (error) => isCurrent && failPreview(messageOf(error, '')),
    )
    return () => {
      isCurrent = false
    }
  }, [backup.filename])

  // Checks the typed name first, so `saveBeforeLeaving` isn't started for a wrong name. If that
  // step doesn't succeed, the dialog stays in the preview and nothing is sent to the server.
  const restore = async () => {
    if (typed !== backup.filename || !(await saveBeforeLeaving())) return
    setPhase('restoring')
    try {
      const result = await runWithSudo((token) => api.backup.restore(backup.filename, false, token))
      // Three outcomes arrive without an exception: cancelled, refused by the server, and done.
      // Only a thrown error reaches the `catch` below, so both failure paths have to call `fail`.
      if (result === 'cancelled') setPhase('preview')
      else if (!result.success) fail(result.error || t('dataFailure.restoring'))
      else {
        setPhase('done')
        setTimeout(onSuccess, closingDelay)
      }
    } catch (error) {
      fail(messageOf(error, t('dataFailure.restoring')))
    }
  }

  // Adds up one column over all tables of the plan, including those missing from the list below.
  // Tables with `willClear` 3, 0 and 4 give 7. Without a plan the sum is 0.
  const sum = (key: 'willClear' | 'willInsert') =>
    formatNumber((plan?.tables ?? []).reduce((rows, table) => rows + table[key], 0))

  // A finished restore still counts as busy. The dialog therefore can't be dismissed in the time
  // before `onSuccess` runs.
  const isBusy = phase === 'restoring' || phase === 'done'
  // Leaves out tables that the restore neither empties nor fills. A table with `willClear` 0 and
  // `willInsert` 5 gives 5 and is listed, with an empty cell in place of the 0; one with 0 and 0
  // is dropped.
  const changedTables = plan?.tables.filter(({ willClear, willInsert }) => willClear + willInsert > 0) ?? []
  return (
    <Dialog
      open
      onOpenChange={onClose}
      dismissible={!isBusy}
      title={t('dataManager.backup.restoreTitle')}
      description={backup.filename}
      footer={
        phase !== 'done' && (
          <>
            <Button variant="ghost" disabled={isBusy} onClick={onClose}>
              {t(phase === 'failed' ? 'dataManager.backup.close' : 'dataManager.backup.cancel')}
            </Button>
            {(phase === 'preview' || phase === 'restoring') && (
              <Button
                variant="destructive"
                busy={phase === 'restoring'}
                disabled={typed !== backup.filename}
                onClick={restore}
              >
                {t(phase === 'restoring' ? 'dataManager.backup.restoring' : 'dataManager.backup.confirmRestore')}
              </Button>
            )}
          </>
        )
      }
    >
      <div className="flex flex-col gap-4">
        <Notice
          message={{
            kind: 'error',
            text: `${t('dataManager.backup.restoreDangerTitle')}\n${t('dataManager.backup.restoreDangerDesc')}`,
          }}
        />
        {phase === 'loading' && (
          <p className="flex items-center gap-2 text-tertiary">
            <Spinner />
            {t('dataManager.backup.restoreLoadingPreview')}
          </p>
        )}
        {plan && (phase === 'preview' || phase === 'restoring') && (
          <>
            <Figures
              items={[
                {
                  label: t('dataManager.backup.willClear'),
                  value: <span className="text-danger">{sum('willClear')}</span>,
                },
                {
                  label: t('dataManager.backup.willInsert'),
                  value: <span className="text-success">{sum('willInsert')}</span>,
                },
                { label: t('dataManager.backup.schemaVersion'), value: `v${plan.schemaVersion}` },
              ]}
            />
            <p className="text-sm text-tertiary">{t('dataManager.backup.fileBundle', { ...plan.files })}</p>
            {plan.warnings?.map((warning) => (
              <Notice key={warning} message={{ kind: 'info', text: warning }} />
            ))}
            <div className="max-h-48 overflow-y-auto border-line border-y">
              <table className="w-full text-left text-sm tabular-nums">
                <thead className="sticky top-0 bg-elevated text-tertiary">
                  <tr>
                    <th className="py-1.5 font-normal">{t('dataManager.backup.tableName')}</th>
                    <th className="w-20 text-right font-normal">{t('dataManager.backup.colClear')}</th>
                    <th className="w-20 text-right font-normal">{t('dataManager.backup.colInsert')}</th>
                  </tr>
                </thead>
                <tbody>
                  {changedTables.map(({ name, willClear, willInsert }) => (
                    <tr key={name}>
                      <td className="truncate py-0.5 font-mono text-xs">{name}</td>
                      <td className="text-right text-danger">{willClear || ''}</td>
                      <td className="text-right text-success">{willInsert || ''}</td>
                    </tr>
                  ))}
                </tbody>
              </table>
            </div>
            <TextField
              label={t('dataManager.backup.confirmFilenamePrompt')}
              placeholder={backup.filename}
              disabled={phase === 'restoring'}
              autoComplete="off"
              spellCheck={false}
              value={typed}
              onChange={setTyped}
              className="font-mono text-xs"
            />
          </>
        )}
        {phase === 'done' && (
          <Notice
            message={{
              kind: 'success',
              text: `${t('dataManager.backup.restoreDoneTitle')}\n${t('dataManager.backup.restoreDoneDesc')}`,
            }}
          />
        )}
        {phase === 'failed' && (
          <Notice message={{ kind: 'error', text: `${t('dataManager.backup.restoreFailed')}\n${error}` }} />
        )}
      </div>
    </Dialog>
  )
}
