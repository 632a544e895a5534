/*
 * Asks for a password in a small modal dialog and hands it to the caller. The field is the only
 * state here; the caller runs the request and reports back through `busy` and `error`. After a
 * failure the typed password stays in the field, as long as the dialog remains mounted.
 */
import { ShieldCheck } from 'lucide-react'
import { type SubmitEvent, useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { ErrorLine } from '@/ui/Field'
import { Input } from '@/ui/Input'
import '../texts'

interface SudoPasswordDialogProps {
  busy: boolean
  error: string
  onClose(): void
  onSubmit(password: string): void
}

/** Mount it for each prompt, so that the field is empty. */
export function SudoPasswordDialog({ busy, error, onClose, onSubmit }: SudoPasswordDialogProps) {
  const { t } = useTranslation()
  const [password, setPassword] = useState('')
  const passwordField = useRef<HTMLInputElement>(null)
  // The submit button sits in the dialog's footer, outside the form. Only this id connects the
  // two.
  const formId = useId()
  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    // Repeats the button's conditions for submits that reach the form another way: an empty
    // password or a second submit during a running request does nothing.
    if (password && !busy) onSubmit(password)
  }
  return (
    <Dialog
      open
      onOpenChange={onClose}
      dismissible={!busy}
      size="sm"
      icon={<ShieldCheck />}
      title={t('sudoPassword.title')}
      description={t('sudoPassword.text')}
      initialFocus={passwordField}
      footer={
        <Button type="submit" form={formId} busy={busy} disabled={!password}>
          {t('sudoPassword.submit')}
        </Button>
      }
    >
      <form id={formId} noValidate onSubmit={submit}>
        <Input
          ref={passwordField}
          type="password"
          autoComplete="current-password"
          aria-label={t('sudoPassword.placeholder')}
          placeholder={t('sudoPassword.placeholder')}
          value={password}
          onChange={(event) => setPassword(event.target.value)}
          className="w-full"
        />
        <ErrorLine text={error} className="mt-2" />
      </form>
    </Dialog>
  )
}
