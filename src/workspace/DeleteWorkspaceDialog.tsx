/*
 * Asks for confirmation before a workspace is deleted, showing its owner, if there is one, and how
 * much is in it. Confirming runs the request through useSending, whose busy flag keeps the dialog
 * from being dismissed and whose error appears under the summary. The list of workspaces isn't
 * touched here: the parent reacts to onDeleted.
 */
import clsx from 'clsx'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { Workspace } from '@/api/routes/accounts'
import { toast } from '@/shell/feedback'
import { useSending } from '@/shell/feedback/useSending'
import { Dialog } from '@/ui/Dialog'
import { DialogActions } from '@/ui/DialogActions'
import { ErrorLine } from '@/ui/Field'
import { ownerOf } from './workspaceLabels'
import './texts'

interface DeleteWorkspaceDialogProps {
  workspace: Workspace
  onClose(): void
  /**
   * Called once the deletion request has succeeded. The dialog doesn't call onClose as well, so
   * the parent must close it here.
   */
  onDeleted(): void
}

export function DeleteWorkspaceDialog({ workspace, onClose, onDeleted }: DeleteWorkspaceDialogProps) {
  const { t } = useTranslation()
  const { isBusy, error, send } = useSending(t('workspaceManagement.deleteFailed'))
  const owner = ownerOf(workspace)

  const confirm = () =>
    send(async () => {
      // If this rejects, the toast and onDeleted are skipped, so the dialog stays open for another
      // try.
      await api.deleteWorkspace(workspace.id)
      toast.success(t('workspaceManagement.deleteSuccess'))
      onDeleted()
    })
  // With a memberCount of 3 and no notebookCount, the summary has one row. A notebookCount of 0
  // adds a second one in the faint colour, since 0 is a known count and undefined is not.
  return (
    <Dialog
      open
      onOpenChange={onClose}
      dismissible={!isBusy}
      title={t('workspaceManagement.deleteTitle', { name: workspace.name })}
      description={
        owner
          ? t('workspaceManagement.deleteConfirmHint', { owner })
          : t('workspaceManagement.deleteConfirmHintNoOwner')
      }
      footer={
        <DialogActions onCancel={onClose} variant="destructive" busy={isBusy} onClick={confirm}>
          {t('workspaceManagement.confirmDelete')}
        </DialogActions>
      }
    >
      <dl className="mb-3 flex flex-col gap-1.5 rounded-card border border-line bg-surface px-4 py-3 text-sm">
        {[
          [t('workspaceManagement.deleteSummaryMembers'), workspace.memberCount ?? 0] as const,
          // Only known in the administrators' list.
          ...(workspace.notebookCount === undefined
            ? []
            : [[t('workspaceManagement.deleteSummaryNotebooks'), workspace.notebookCount] as const]),
        ].map(([label, count]) => (
          <div key={label} className="flex justify-between">
            <dt className="text-secondary">{label}</dt>
            <dd className={clsx('tabular-nums', count > 0 ? 'font-semibold' : 'text-quaternary')}>{count}</dd>
          </div>
        ))}
      </dl>
      <ErrorLine text={error} />
    </Dialog>
  )
}
