/*
 * Asks for a new password twice and sets it for another account. A submit first checks both
 * entries locally, then sends them through useSending, with withTabSudo supplying the token that
 * the request needs. The dialog closes only after the server has accepted the password; a failed
 * check, a failed request or a cancelled prompt leaves it open with the entries kept.
 */
import { type SubmitEvent, useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { ManagedUser } from '@/api/routes/accounts'
import { toast } from '@/shell/feedback'
import { useSending } from '@/shell/feedback/useSending'
import { Dialog } from '@/ui/Dialog'
import { DialogActions } from '@/ui/DialogActions'
import { ErrorLine, TextField } from '@/ui/Field'
import { getPasswordErrorKey } from './userForms'
import type { WithTabSudo } from './useTabSudo'
import './texts'

interface ResetPasswordDialogProps {
  user: ManagedUser
  withTabSudo: WithTabSudo
  onClose(): void
}

export function ResetPasswordDialog({ user, withTabSudo, onClose }: ResetPasswordDialogProps) {
  const { t } = useTranslation()
  // The submit button sits in the dialog's footer, outside the form element. This id connects the
  // two, so that the button triggers the form's onSubmit.
  const formId = useId()
  const firstField = useRef<HTMLInputElement>(null)
  const [form, setForm] = useState({ password: '', confirm: '' })
  const { isBusy, error, setError, send } = useSending(t('userManagement.updateFailed'))

  const reset = (event: SubmitEvent) => {
    event.preventDefault()
    // A second submit during a running request would send the password again.
    if (isBusy) return
    // Length is checked before equality, so '12345' entered twice is reported as too short.
    // Nothing is sent while a key comes back.
    const errorKey = getPasswordErrorKey(form)
    if (errorKey) {
      setError(t(errorKey))
      return
    }
    void send(async () => {
      const result = await withTabSudo((token) => api.adminResetUserPassword(user.id, form.password, token))
      // The password prompt was closed without a token, so nothing was changed. Returning here
      // skips the success toast and keeps this dialog open for another try.
      if (result === 'cancelled') return
      toast.success(t('userManagement.passwordResetSuccess'))
      onClose()
    })
  }
  return (
    <Dialog
      open
      initialFocus={firstField}
      onOpenChange={onClose}
      dismissible={!isBusy}
      size="sm"
      title={t('userManagement.resetPasswordFor', { name: user.username })}
      footer={
        <DialogActions onCancel={onClose} type="submit" form={formId} busy={isBusy}>
          {t('userManagement.confirmReset')}
        </DialogActions>
      }
    >
      <form id={formId} noValidate onSubmit={reset} className="flex flex-col gap-3">
        <TextField
          ref={firstField}
          label={t('userManagement.fieldPassword')}
          type="password"
          autoComplete="new-password"
          value={form.password}
          onChange={(password) => setForm({ ...form, password })}
        />
        <TextField
          label={t('userManagement.fieldConfirmPassword')}
          type="password"
          autoComplete="new-password"
          value={form.confirm}
          onChange={(confirm) => setForm({ ...form, confirm })}
        />
        <ErrorLine text={error} />
      </form>
    </Dialog>
  )
}
