/*
 * Edits an existing account and sends the changes rather than the whole form. The form's first
 * state is kept beside the edited one; on saving, the two are compared, and the first also serves
 * as the base sent along. A new role takes a token from `withTabSudo`, while other edits go out
 * directly. `send` supplies the busy state and the error line.
 */
import { type SubmitEvent, useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { ManagedUser, UserChange } from '@/api/routes/accounts'
import { toast } from '@/shell/feedback'
import { useSending } from '@/shell/feedback/useSending'
import { Dialog } from '@/ui/Dialog'
import { DialogActions } from '@/ui/DialogActions'
import { ErrorLine, TextField } from '@/ui/Field'
import { Switch } from '@/ui/Switch'
import { SettingsRow } from '../SettingsRow'
import { RoleField } from './RoleField'
import { createEditUserForm, type EditUserForm, getChangedFields, toAccountFields } from './userForms'
import type { WithTabSudo } from './useTabSudo'
import './texts'

interface EditUserDialogProps {
  user: ManagedUser
  withTabSudo: WithTabSudo
  onClose(): void
  /**
   * Receives the submitted changes, not the server's answer, and only after a successful save.
   * Closing the dialog is left to the caller.
   */
  onSaved(change: UserChange): void
}

/**
 * Each name serves as the form field, the React key and part of the control's id. `as const` keeps
 * the names literal, so that `form[name]` can be type-checked.
 */
const permissionSwitches = [
  [
    'personalExportEnabled',
    'userManagement.fieldPersonalExportEnabled',
    'userManagement.fieldPersonalExportEnabledDesc',
  ],
  [
    'personalImportEnabled',
    'userManagement.fieldPersonalImportEnabled',
    'userManagement.fieldPersonalImportEnabledDesc',
  ],
] as const

export function EditUserDialog({ user, withTabSudo, onClose, onSaved }: EditUserDialogProps) {
  const { t } = useTranslation()
  // Prefix for the ids of the form and its switches. The footer's submit button refers to the form
  // by id.
  const id = useId()
  const firstField = useRef<HTMLInputElement>(null)
  // Created once and never replaced. If `user` changes while the dialog is open, edits are still
  // compared with the values it started from.
  const [initialForm] = useState(() => createEditUserForm(user))
  const [form, setForm] = useState(initialForm)
  const { isBusy, error, send } = useSending(t('userManagement.updateFailed'))
  // Merges into the form of the current render, so changes that belong together must go into one
  // call; a second call in the same event would drop the first.
  const edit = (changes: Partial<EditUserForm>) => setForm({ ...form, ...changes })

  const save = (event: SubmitEvent) => {
    event.preventDefault()
    if (isBusy) return
    const change = getChangedFields(initialForm, form)
    // Built from the initial form, not the edited one, so it tells the server which values the
    // edits started from.
    const base = toAccountFields(initialForm)
    void send(async () => {
      // Only a change with a role needs the token, so correcting a name does not go through
      // `withTabSudo`.
      const saved = change.role
        ? await withTabSudo((token) => api.adminUpdateUser(user.id, change, base, token))
        : await api.adminUpdateUser(user.id, change, base)
      // Keeps the dialog and its edits when the token request is cancelled, and reports nothing as
      // saved.
      if (saved === 'cancelled') return
      toast.success(t('userManagement.updateSuccess'))
      onSaved(change)
    })
  }
  return (
    <Dialog
      open
      initialFocus={firstField}
      onOpenChange={onClose}
      dismissible={!isBusy}
      title={t('userManagement.editUser', { name: user.username })}
      footer={
        <DialogActions onCancel={onClose} type="submit" form={`${id}-form`} busy={isBusy}>
          {t('common.save')}
        </DialogActions>
      }
    >
      <form id={`${id}-form`} noValidate onSubmit={save}>
        <div className="grid gap-3 sm:grid-cols-2">
          <TextField
            ref={firstField}
            label={t('userManagement.fieldUsername')}
            value={form.username}
            onChange={(username) => edit({ username })}
          />
          <TextField
            label={t('userManagement.fieldDisplayName')}
            value={form.displayName}
            onChange={(displayName) => edit({ displayName })}
          />
          <TextField label={t('userManagement.fieldEmail')} value={form.email} onChange={(email) => edit({ email })} />
          <RoleField value={form.role} onChange={(role) => edit({ role })} />
        </div>
        <h3 className="ui-caption mt-5">{t('userManagement.fieldPersonalFeatures')}</h3>
        <div className="mb-2 flex flex-col divide-y divide-line">
          {permissionSwitches.map(([name, label, hint]) => (
            <SettingsRow key={name} label={t(label)} hint={t(hint)} controlId={`${id}-${name}`}>
              <Switch
                id={`${id}-${name}`}
                checked={form[name]}
                onCheckedChange={(checked) => edit({ [name]: checked })}
              />
            </SettingsRow>
          ))}
        </div>
        <ErrorLine text={error} />
      </form>
    </Dialog>
  )
}
