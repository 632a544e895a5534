/*
 * Asks for the name, description and icon of a new workspace and creates it through the API. The
 * fields share one state object, and `useSending` supplies the busy state and the error shown
 * below them. While the request runs, the dialog can't be dismissed.
 */
import { type SubmitEvent, useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { Workspace } from '@/api/routes/accounts'
import { toast } from '@/shell/feedback'
import { useSending } from '@/shell/feedback/useSending'
import { Dialog } from '@/ui/Dialog'
import { DialogActions } from '@/ui/DialogActions'
import { ErrorLine, TextField } from '@/ui/Field'
import { WorkspaceIconField } from './WorkspaceIconField'
import { DEFAULT_WORKSPACE_ICON } from './workspaceLabels'
import './texts'

/**
 * On success only `onCreated` is called, not `onClose`, so the owner has to close the dialog in
 * both.
 */
interface CreateWorkspaceDialogProps {
  onClose(): void
  onCreated(workspace: Workspace): void
}

/**
 * Always open while it is mounted: the owner shows and closes it by rendering it or not.
 */
export function CreateWorkspaceDialog({ onClose, onCreated }: CreateWorkspaceDialogProps) {
  const { t } = useTranslation()
  // Connects the submit button to the form, since the footer is outside of the form element.
  const formId = useId()
  const firstField = useRef<HTMLInputElement>(null)
  const [form, setForm] = useState({ name: '', description: '', icon: DEFAULT_WORKSPACE_ICON })
  const { isBusy, error, send } = useSending(t('createWorkspace.failed'))

  const create = (event: SubmitEvent) => {
    // Otherwise the browser would submit the form itself and load a page.
    event.preventDefault()
    // A second submit during the request would create another workspace. A name of spaces counts
    // as empty.
    if (isBusy || !form.name.trim()) return
    void send(async () => {
      // Only the name is trimmed, so " Team " becomes "Team"; the description is sent as typed. If
      // the request fails, neither the toast nor `onCreated` follows.
      const workspace = await api.createWorkspace({ ...form, name: form.name.trim() })
      toast.success(t('createWorkspace.created'))
      onCreated(workspace)
    })
  }
  return (
    <Dialog
      open
      size="sm"
      initialFocus={firstField}
      onOpenChange={onClose}
      dismissible={!isBusy}
      title={t('createWorkspace.title')}
      footer={
        <DialogActions onCancel={onClose} type="submit" form={formId} busy={isBusy} disabled={!form.name.trim()}>
          {t(isBusy ? 'createWorkspace.creating' : 'createWorkspace.create')}
        </DialogActions>
      }
    >
      <form id={formId} onSubmit={create} className="flex flex-col gap-3">
        <WorkspaceIconField
          icon={form.icon}
          label={t('workspaceManagement.fieldIcon')}
          disabled={isBusy}
          onChange={(icon) => setForm({ ...form, icon })}
        />
        <TextField
          ref={firstField}
          label={t('createWorkspace.name')}
          required
          placeholder={t('createWorkspace.nameExample')}
          value={form.name}
          maxLength={100}
          onChange={(name) => setForm({ ...form, name })}
        />
        <TextField
          label={t('createWorkspace.description')}
          placeholder={t('createWorkspace.descriptionExample')}
          value={form.description}
          maxLength={1000}
          onChange={(description) => setForm({ ...form, description })}
        />
        <ErrorLine text={error} />
      </form>
    </Dialog>
  )
}
