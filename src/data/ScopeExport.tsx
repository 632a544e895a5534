/*
 * Offers two exports of the target space, a ZIP of its notes and a package, each with its own
 * button. Both share one running state, but they report differently: the ZIP export sends its
 * progress into state that is shown in the card, and the package export ends with a toast. The
 * target comes from the parent, which mounts this component anew for another space.
 */
import { Package, PackageOpen } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { personalWorkspace } from '@/api/session'
import { downloadSpacePackage } from '@/export/package/downloadSpacePackage'
import { exportAllNotes } from '@/export/space'
import { messageOf } from '@/lib/errors'
import type { TransferProgress } from '@/lib/transferProgress'
import { toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { Checkbox } from '@/ui/Checkbox'
import { ProgressBar } from '@/ui/ProgressBar'
import type { ScopeTarget } from './dataScope'
import { Block, Notice } from './parts'
import './texts'

/** Exports a whole space: as Markdown for other programs, or as a package for another server. */
export function ScopeExport({ target }: { target: ScopeTarget }) {
  const { t } = useTranslation()
  // Stays after the export has ended, so the final message remains visible until the next start.
  const [progress, setProgress] = useState<TransferProgress | null>(null)
  const [running, setRunning] = useState<'zip' | 'package' | null>(null)
  const [inlineImages, setInlineImages] = useState(false)

  const exportZip = async () => {
    setRunning('zip')
    // Removes the result of the previous run, which would otherwise stand beside the new one until
    // the first report.
    setProgress(null)
    // The state setter is the progress callback. The phase it receives decides between the bar,
    // the success notice and the error notice.
    await exportAllNotes(setProgress, { inlineImages, workspaceId: target.workspaceId })
    setRunning(null)
  }

  const exportPackage = async () => {
    setRunning('package')
    try {
      // Whether the user manages the workspace is passed along. For the personal space it is
      // false.
      await downloadSpacePackage(target.workspaceId || personalWorkspace, { mayManage: target.mayManage })
      toast.success(t('scopeExport.success'))
    } catch (error) {
      console.error('[SornaPackageExport] Failed:', error)
      // The error's own message is preferred, with the translated text as the fallback.
      toast.error(messageOf(error, t('scopeExport.failed')))
    }
    // Reached after success and failure alike, as the catch above doesn't throw again.
    setRunning(null)
  }

  const isDone = progress?.phase === 'done'
  // Running is tested first, so a new export shows 'exporting' even if the last one was done.
  // After an error the label is 'exportAsZip' again, which invites another try.
  const label = running === 'zip' ? 'exporting' : isDone ? 'exportSuccess' : 'exportAsZip'
  // An empty id means there is no space to export, such as when the user has no workspace. This
  // turns off both exports, as does a ban on exporting.
  const isDisabled = target.isExportOff || target.workspaceId === ''
  return (
    <>
      {target.isExportOff && (
        <Notice message={{ kind: 'error', text: t('dataManager.scope.personalExportDisabled') }} />
      )}
      <Block icon={<PackageOpen />} title={t('dataManager.exportBackup')} text={t('dataManager.exportDescription')}>
        <div>
          <Checkbox
            checked={inlineImages}
            disabled={running === 'zip'}
            label={t('dataManager.exportInlineImages')}
            onCheckedChange={setInlineImages}
          />
          <p className="mt-1 pl-6 text-sm text-tertiary">{t('dataManager.exportInlineImagesHint')}</p>
        </div>
        {progress && (
          <Notice
            message={{
              kind: isDone ? 'success' : progress.phase === 'error' ? 'error' : 'info',
              text: progress.message,
            }}
          />
        )}
        {progress?.phase === 'packing' && <ProgressBar label={progress.message} value={progress.current} />}
        <Button busy={running === 'zip'} disabled={isDisabled} onClick={exportZip} className="self-start">
          {t(`dataManager.${label}`)}
        </Button>
      </Block>
      <Block icon={<Package />} title={t('scopeExport.title')} text={t('scopeExport.text')}>
        <Button
          variant="outline"
          busy={running === 'package'}
          disabled={isDisabled}
          onClick={exportPackage}
          className="self-start"
        >
          {t(running === 'package' ? 'scopeExport.exporting' : 'scopeExport.title')}
        </Button>
      </Block>
    </>
  )
}
