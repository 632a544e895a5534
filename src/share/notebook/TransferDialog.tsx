import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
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
  const { others, isBusy, transfer } = sharing
  const [userId, setUserId] = useState(others[0]?.userId ?? '')
  const recipient = others.find((member) => member.userId === userId)
  return (
    <Dialog
      open
      dismissible={!isBusy}
      onOpenChange={onClose}
      title={t('notebookSharing.transfer')}
      description={t('notebookSharing.transferText')}
      footer={
        <>
          <Button variant="ghost" disabled={isBusy} onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button
            busy={isBusy}
            disabled={!recipient}
            onClick={async () => {
              if (recipient && (await transfer(recipient))) onTransferred()
            }}
          >
            {t(isBusy ? 'notebookSharing.transferring' : 'notebookSharing.confirmTransfer')}
          </Button>
        </>
      }
    >
      <Field label={t('notebookSharing.recipient')}>
        {(id) => (
          <Select
            id={id}
            value={userId}
            options={others.map((member) => ({ value: member.userId, label: memberDisplayName(member) }))}
            onValueChange={setUserId}
          />
        )}
      </Field>
    </Dialog>
  )
}
