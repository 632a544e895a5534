/*
 * Shows the form for a new account and sends it to the server. The values belong to the caller,
 * who gets a complete new form at each edit. On submit, the passwords are checked first; then the
 * trimmed account goes out through `send`, which supplies the busy state and the error line.
 * Creating an admin also takes a token from `withTabSudo`.
 */
import { type SubmitEvent, useId, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import { toast } from '@/shell/feedback'
import { useSending } from '@/shell/feedback/useSending'
import { Dialog } from '@/ui/Dialog'
import { DialogActions } from '@/ui/DialogActions'
import { ErrorLine, TextField } from '@/ui/Field'
import { RoleField } from './RoleField'
import { type CreateUserForm, getPasswordErrorKey } from './userForms'
import type { WithTabSudo } from './useTabSudo'
import './texts'

interface CreateUserDialogProps {
  form: CreateUserForm
  onChange(form: CreateUserForm): void
  withTabSudo: WithTabSudo
  onClose(): void
  /**
   * Called only after the server has created the account. The dialog does not call `onClose` then,
   * so closing it is up to the caller.
   */
  onCreated(): void
}

export function CreateUserDialog({ form, onChange, withTabSudo, onClose, onCreated }: CreateUserDialogProps) {
  const { t } = useTranslation()
  const formId = useId()
  const firstField = useRef<HTMLInputElement>(null)
  const { isBusy, error, setError, send } = useSending(t('userManagement.createFailed'))
  // Leaves out `role`, which is not free text and has its own field. Each edit copies the other
  // values from the form of the current render.
  const bindField = (name: Exclude<keyof CreateUserForm, 'role'>) => ({
    value: form[name],
    onChange: (value: string) => onChange({ ...form, [name]: value }),
  })

  const create = (event: SubmitEvent) => {
    event.preventDefault()
    // A second submit during the request would ask for the same account twice.
    if (isBusy) return
    const errorKey = getPasswordErrorKey(form)
    if (errorKey) {
      setError(t(errorKey))
      return
    }
    const { password, role } = form
    // The name " alice " is sent as "alice", and a blank email or display name as undefined, not
    // as an empty string. The password keeps its spaces, and `confirm` is not sent.
    const user = {
      username: form.username.trim(),
      password,
      email: form.email.trim() || undefined,
      displayName: form.displayName.trim() || undefined,
      role,
    }
    void send(async () => {
      const created =
        role === 'admin'
          ? await withTabSudo((token) => api.adminCreateUser(user, token))
          : await api.adminCreateUser(user)
      // Cancelling is not an error: the dialog stays open with its values, without a message.
      if (created === 'cancelled') return
      toast.success(t('userManagement.createSuccess'))
      onCreated()
    })
  }
  return (
    <Dialog
      open
      initialFocus={firstField}
      onOpenChange={onClose}
      dismissible={!isBusy}
      title={t('userManagement.createUser')}
      footer={
        <DialogActions onCancel={onClose} type="submit" form={formId} busy={isBusy}>
          {t('userManagement.create')}
        </DialogActions>
      }
    >
      <form id={formId} onSubmit={create} className="grid gap-3 sm:grid-cols-2">
        <TextField
          {...bindField('username')}
          label={t('userManagement.fieldUsername')}
          placeholder="e.g. alice"
          autoComplete="off"
          required
          ref={firstField}
        />
        <TextField {...bindField('displayName')} label={t('userManagement.fieldDisplayName')} autoComplete="off" />
        <TextField {...bindField('email')} label={t('userManagement.fieldEmail')} type="email" autoComplete="off" />
        <RoleField value={form.role} onChange={(role) => onChange({ ...form, role })} />
        <TextField
          {...bindField('password')}
          label={t('userManagement.fieldPassword')}
          type="password"
          autoComplete="new-password"
          required
        />
        <TextField
          {...bindField('confirm')}
          label={t('userManagement.fieldConfirmPassword')}
          type="password"
          autoComplete="new-password"
          required
        />
        <div className="sm:col-span-2">
          <ErrorLine text={error} />
        </div>
      </form>
    </Dialog>
  )
}
