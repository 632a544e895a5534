/*
 * Shows a form for a new invite code and sends it to the server. The number fields are kept as
 * typed text and become numbers on submit, so a field can be empty while the user edits it.
 * useSending supplies the busy state and the error line. The dialog does not close itself after a
 * success, so onCreated has to do that.
 */
import { type SubmitEvent, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { WorkspaceRole } from '@/api/routes/accounts'
import { toast } from '@/shell/feedback'
import { useSending } from '@/shell/feedback/useSending'
import { Dialog } from '@/ui/Dialog'
import { DialogActions } from '@/ui/DialogActions'
import { ErrorLine, TextField } from '@/ui/Field'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import { assignableRoles } from '../roles'
import './texts'

interface CreateInviteDialogProps {
  workspaceId: string
  onClose(): void
  onCreated(): void
}

/**
 * Turns days into milliseconds: 7 days end 604,800,000 ms after openedAt.
 */
const millisecondsPerDay = 86_400_000

export function CreateInviteDialog({ workspaceId, onClose, onCreated }: CreateInviteDialogProps) {
  const { t } = useTranslation()
  const formId = useId()
  const [role, setRole] = useState<WorkspaceRole>('editor')
  const [maxUses, setMaxUses] = useState('10')
  const [days, setDays] = useState('7')
  // The expiry is relative to this time, so that a retry sends the same request and creates no second code.
  const [openedAt] = useState(Date.now)
  const { isBusy, error, send } = useSending(t('workspaceManage.generateFailed'))

  // The submit button sits in the dialog's footer, outside the form, and reaches this handler
  // through formId.
  const create = (event: SubmitEvent) => {
    event.preventDefault()
    // Enter in a field can submit the form again while a request is running, which would start a
    // second one.
    if (isBusy) return
    // A throw in here skips the toast and onCreated, so the dialog stays open with the typed
    // values.
    void send(async () => {
      const dayCount = parseWholeNumber(days)
      // An empty or zero maxUses becomes 10. With 0 days the spread adds nothing and the request
      // has no expiresAt; '7' gives openedAt plus 7 days as an ISO time in UTC.
      await api.createWorkspaceInvite(workspaceId, {
        role,
        maxUses: parseWholeNumber(maxUses) || 10,
        ...(dayCount > 0 && { expiresAt: new Date(openedAt + dayCount * millisecondsPerDay).toISOString() }),
      })
      toast.success(t('workspaceManage.generated'))
      onCreated()
    })
  }
  return (
    <Dialog
      open
      size="sm"
      onOpenChange={onClose}
      dismissible={!isBusy}
      title={t('workspaceManage.createInvite')}
      footer={
        <DialogActions onCancel={onClose} type="submit" form={formId} busy={isBusy}>
          {t(isBusy ? 'workspaceManage.generating' : 'workspaceManage.generate')}
        </DialogActions>
      }
    >
      <form id={formId} onSubmit={create} className="flex flex-col gap-3">
        <div>
          <p className="mb-1 text-secondary">{t('workspaceManage.role')}</p>
          <SegmentedChoice
            label={t('workspaceManage.role')}
            value={role}
            options={assignableRoles.map((value) => ({ value, label: t(`workspaceRoles.${value}`) }))}
            onChange={setRole}
          />
        </div>
        <TextField label={t('workspaceManage.maxUses')} type="number" min={1} value={maxUses} onChange={setMaxUses} />
        <TextField
          label={t('workspaceManage.days')}
          type="number"
          min={0}
          placeholder={t('workspaceManage.daysExample')}
          value={days}
          onChange={setDays}
        />
        <p className="-mt-2 text-sm text-tertiary">{t('workspaceManage.daysHint')}</p>
        <ErrorLine text={error} />
      </form>
    </Dialog>
  )
}

/**
 * Gives 0 for text that does not start with a number: '' becomes 0, '7.9' becomes 7. It can stand
 * below the component because it is first read on submit, after the module has loaded.
 */
const parseWholeNumber = (typed: string) => Number.parseInt(typed, 10) || 0
