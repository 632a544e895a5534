/*
 * Asks for a two-factor code and hands it to the parent, which does the actual switching off. The
 * typed text lives in local state; submitting passes it through useSending, which supplies the
 * busy flag and the error text shown below the input. Closing is left to the parent as well, both
 * after success and on cancel.
 */
import { type SubmitEvent, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useSending } from '@/shell/feedback/useSending'
import { Button } from '@/ui/Button'
import { ErrorLine } from '@/ui/Field'
import { Input } from '@/ui/Input'
import { DangerButton } from './SecuritySection'
import './texts'

interface DisableTwoFactorPanelProps {
  /** Has no effect if the user cancels the password prompt. */
  onDisable(code: string): Promise<void>
  onCancel(): void
}

export function DisableTwoFactorPanel({ onDisable, onCancel }: DisableTwoFactorPanelProps) {
  const { t } = useTranslation()
  const id = useId()
  const [code, setCode] = useState('')
  const { isBusy, error, send } = useSending(t('securitySettings.twoFactor.codeInvalid'))

  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    // Only blanks at the ends are dropped, so " 123456 " is sent as "123456". Letters and other
    // lengths pass, unlike in TwoFactorSetupPanel with its six digits. The busy check keeps a
    // second Enter from sending again while a request is running.
    if (!isBusy && code.trim()) void send(() => onDisable(code.trim()))
  }
  return (
    <form onSubmit={submit} className="mt-4">
      <h4 className="font-semibold">{t('securitySettings.twoFactor.disableTitle')}</h4>
      <label htmlFor={`${id}-code`} className="mt-0.5 block text-sm text-tertiary">
        {t('securitySettings.twoFactor.disableHint')}
      </label>
      <div className="mt-2.5 flex flex-wrap items-center gap-2">
        <Input
          id={`${id}-code`}
          value={code}
          placeholder="123456"
          autoComplete="one-time-code"
          autoCapitalize="none"
          aria-invalid={error !== ''}
          aria-describedby={`${id}-error`}
          autoFocus
          onChange={(event) => setCode(event.target.value)}
          className="font-mono sm:w-[206px]"
        />
        <DangerButton type="submit" busy={isBusy} disabled={!code.trim()}>
          {t('securitySettings.twoFactor.disableButton')}
        </DangerButton>
        <Button variant="ghost" onClick={onCancel}>
          {t('common.cancel')}
        </Button>
      </div>
      <ErrorLine id={`${id}-error`} text={error} className="mt-1.5" />
    </form>
  )
}
