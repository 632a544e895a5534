/*
 * Asks which collaborator becomes the new owner and starts the transfer. The choice is local
 * state, and the request, its messages and the busy flag belong to `sharing`. Success is reported
 * by `onTransferred` and cancelling by `onClose`, so the caller can treat the two differently.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Dialog } from '@/ui/Dialog'
import { DialogActions } from '@/ui/DialogActions'
import { Field } from '@/ui/Field'
import { Select } from '@/ui/Select'
import { memberDisplayName } from './records'
import type { NotebookSharing } from './useNotebookSharing'
import './texts'

interface TransferDialogProps {
  sharing: NotebookSharing
  onClose(): void
  onTransferred(): void
}

export function TransferDialog({ sharing, onClose, onTransferred }: TransferDialogProps) {
  const { t } = useTranslation()
  const { collaborators, isBusy, transfer } = sharing
  // Preselects the first collaborator. The empty string stands for an empty list and matches
  // nobody.
  const [userId, setUserId] = useState(collaborators[0]?.userId ?? '')
  // Looked up on each render, since a reload may drop the chosen person. The confirm button is
  // then disabled until another one is picked.
  const recipient = collaborators.find((member) => member.userId === userId)
  // While the transfer runs the dialog can't be dismissed, so its result isn't missed.
  return (
    <Dialog
      open
      dismissible={!isBusy}
      onOpenChange={onClose}
      title={t('notebookSharing.transfer')}
      description={t('notebookSharing.transferText')}
      footer={
        <DialogActions
          onCancel={onClose}
          busy={isBusy}
          disabled={!recipient}
          onClick={async () => {
            // After a failure `transfer` has already shown the error and returns false, so the
            // dialog stays open.
            if (recipient && (await transfer(recipient))) onTransferred()
          }}
        >
          {t(isBusy ? 'notebookSharing.transferring' : 'notebookSharing.confirmTransfer')}
        </DialogActions>
      }
    >
      <Field label={t('notebookSharing.recipient')}>
        {(id) => (
          <Select
            id={id}
            value={userId}
            options={collaborators.map((member) => ({ value: member.userId, label: memberDisplayName(member) }))}
            onValueChange={setUserId}
          />
        )}
      </Field>
    </Dialog>
  )
}
