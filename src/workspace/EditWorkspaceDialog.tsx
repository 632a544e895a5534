/*
 * Edits the icon, name and description of a workspace. The form starts from a snapshot taken when
 * the dialog opens, and on submit workspaceChange compares the two. An empty result closes the
 * dialog without a request; otherwise the change is sent, and onSaved tells the parent after it
 * has succeeded.
 */
import { type SubmitEvent, useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { Workspace } from '@/api/routes/accounts'
import { toast } from '@/shell/feedback'
import { useSending } from '@/shell/feedback/useSending'
import { Dialog } from '@/ui/Dialog'
import { DialogActions } from '@/ui/DialogActions'
import { ErrorLine, Field, TextField } from '@/ui/Field'
import { Textarea } from '@/ui/Textarea'
import { WorkspaceIconField } from './WorkspaceIconField'
import { formOf, workspaceChange } from './workspaceChange'
import './texts'

interface EditWorkspaceDialogProps {
  workspace: Workspace
  onClose(): void
  onSaved(): void
}

export function EditWorkspaceDialog({ workspace, onClose, onSaved }: EditWorkspaceDialogProps) {
  const { t } = useTranslation()
  // The save button sits in the dialog's footer, outside the form element, so this id ties it to
  // the form.
  const formId = useId()
  const firstField = useRef<HTMLInputElement>(null)
  // Computed on the first render and then kept. If the workspace prop changes while the dialog is
  // open, the comparison still uses what the user started from.
  const [base] = useState(() => formOf(workspace))
  // Starts as the same object as base, so an edit must replace it with a copy, as the setForm
  // calls do. Changing it in place would alter base too and hide the change.
  const [form, setForm] = useState(base)
  const { isBusy, error, send } = useSending(t('workspaceManagement.saveFailed'))

  const save = (event: SubmitEvent) => {
    event.preventDefault()
    // Refuses a second submit while one is running, and a blank name: three spaces trim to nothing
    // and count as blank.
    if (isBusy || !form.name.trim()) return
    const change = workspaceChange(base, form)
    if (Object.keys(change).length === 0) {
      onClose()
      return
    }
    void send(async () => {
      await api.updateWorkspace(workspace.id, change, base)
      toast.success(t('workspaceManagement.saveSuccess'))
      onSaved()
    })
  }
  return (
    <Dialog
      open
      initialFocus={firstField}
      onOpenChange={onClose}
      dismissible={!isBusy}
      title={t('workspaceManagement.editTitle', { name: workspace.name })}
      footer={
        <DialogActions onCancel={onClose} type="submit" form={formId} busy={isBusy} disabled={!form.name.trim()}>
          {t('workspaceManagement.save')}
        </DialogActions>
      }
    >
      <form id={formId} onSubmit={save} className="flex flex-col gap-3">
        <WorkspaceIconField icon={form.icon} disabled={isBusy} onChange={(icon) => setForm({ ...form, icon })} />
        <TextField
          ref={firstField}
          label={t('workspaceManagement.fieldName')}
          required
          value={form.name}
          onChange={(name) => setForm({ ...form, name })}
        />
        <Field label={t('workspaceManagement.fieldDescription')}>
          {(id) => (
            <Textarea
              id={id}
              rows={3}
              value={form.description}
              onChange={(event) => setForm({ ...form, description: event.target.value })}
            />
          )}
        </Field>
        <ErrorLine text={error} />
      </form>
    </Dialog>
  )
}
