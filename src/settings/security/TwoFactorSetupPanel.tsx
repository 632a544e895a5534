/*
 * Guides the user through pairing an authenticator app. The same setup is offered as a QR code, as
 * a secret to copy and, under the advanced settings, as a full URI; then a code from the app is
 * asked for. That code is sent together with setup.pending, and the recovery codes in the answer
 * go to onActivated, upon which the parent replaces this panel with the dialog showing them.
 */
import { ChevronDown, ChevronRight, Copy, Eye, EyeOff } from 'lucide-react'
import { type SubmitEvent, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { TwoFactorSetup } from '@/api/routes/accounts'
import { useSending } from '@/shell/feedback/useSending'
import { Button } from '@/ui/Button'
import { ErrorLine } from '@/ui/Field'
import { IconButton } from '@/ui/IconButton'
import { Input } from '@/ui/Input'
import { OtpauthQrCode } from './OtpauthQrCode'
import './texts'

interface TwoFactorSetupPanelProps {
  /**
   * Comes from the parent and isn't changed here. pending goes back to the server with the code,
   * so that it can tell which setup is being activated; secret and otpauthUri are only displayed
   * and copied.
   */
  setup: TwoFactorSetup
  onCopy(text: string, success: string): void
  /**
   * Called only after the server has accepted the code. The recovery codes are passed straight on
   * and not kept here.
   */
  onActivated(recoveryCodes: readonly string[]): void
  onCancel(): void
}

export function TwoFactorSetupPanel({ setup, onCopy, onActivated, onCancel }: TwoFactorSetupPanelProps) {
  const { t } = useTranslation()
  // Prefix for the ids of both inputs and the error line, which tie the labels and the error text
  // to their inputs without clashing with other forms on the page.
  const id = useId()
  // Holds at most six characters without blanks. The input removes blanks before it cuts: "123
  // 456" becomes "123456", whereas cutting first would leave "123 45" and lose the last digit.
  const [code, setCode] = useState('')
  const { isBusy, error, send } = useSending(t('securitySettings.twoFactor.codeInvalid'))
  // While false, the secret isn't rendered at all instead of being covered by CSS. Copying works
  // regardless, since it reads from setup. The same goes for the URI and isAdvancedShown.
  const [isSecretShown, setSecretShown] = useState(false)
  const [isAdvancedShown, setAdvancedShown] = useState(false)
  // Blanks are gone by now, but other characters aren't: "12a456" has the right length and still
  // fails here, which keeps the button disabled.
  const isComplete = /^[0-9]{6}$/.test(code)

  const activate = (event: SubmitEvent) => {
    event.preventDefault()
    // Checks the same conditions as the button, so sending doesn't depend on how the form was
    // submitted.
    if (isBusy || !isComplete) return
    void send(async () => {
      // If this rejects, onActivated is skipped and the error goes to send(). The panel stays open
      // with the code in place, so the user can correct it and try again with the same setup.
      const { recoveryCodes } = await api.activateTwoFactor(setup.pending, code)
      onActivated(recoveryCodes)
    })
  }
  return (
    <form onSubmit={activate} className="mt-4">
      <h4 className="font-semibold">{t('securitySettings.twoFactor.setupTitle')}</h4>
      <p className="mt-0.5 text-sm text-tertiary">{t('securitySettings.twoFactor.setupHint')}</p>
      <div className="mt-3.5 flex gap-6 max-sm:flex-col">
        <div className="shrink-0 self-start rounded-card border border-line bg-white p-3 max-sm:self-center">
          <OtpauthQrCode value={setup.otpauthUri} size={180} />
        </div>
        <div className="flex min-w-0 flex-1 flex-col items-start gap-2 max-sm:items-stretch">
          <div className="flex flex-wrap items-center gap-2 max-sm:justify-center">
            <span className="text-sm text-tertiary">{t('securitySettings.twoFactor.cannotScan')}</span>
            <Button
              size="sm"
              variant="outline"
              icon={<Copy />}
              onClick={() => onCopy(setup.secret, t('securitySettings.twoFactor.secretCopied'))}
            >
              {t('securitySettings.twoFactor.copySecret')}
            </Button>
            <Button
              size="sm"
              variant="ghost"
              icon={isSecretShown ? <EyeOff /> : <Eye />}
              onClick={() => setSecretShown(!isSecretShown)}
            >
              {t(isSecretShown ? 'securitySettings.twoFactor.hideSecret' : 'securitySettings.twoFactor.showSecret')}
            </Button>
          </div>
          {isSecretShown && (
            <p className="w-full select-all break-all text-center font-mono text-sm tracking-widest">{setup.secret}</p>
          )}
          <button
            type="button"
            aria-expanded={isAdvancedShown}
            onClick={() => setAdvancedShown(!isAdvancedShown)}
            className="flex items-center gap-1 rounded-button py-1 text-sm text-tertiary hover:text-primary"
          >
            {isAdvancedShown ? <ChevronDown className="size-3.5" /> : <ChevronRight className="size-3.5" />}
            {t('securitySettings.twoFactor.advancedSettings')}
          </button>
          {isAdvancedShown && (
            <div className="w-full">
              <label htmlFor={`${id}-uri`} className="text-secondary text-sm">
                {t('securitySettings.twoFactor.otpauthUri')}
              </label>
              <div className="mt-1 flex items-center gap-1">
                <Input
                  id={`${id}-uri`}
                  value={setup.otpauthUri}
                  readOnly
                  onFocus={(event) => event.target.select()}
                  className="font-mono"
                />
                <IconButton
                  label={t('common.copy')}
                  onClick={() => onCopy(setup.otpauthUri, t('securitySettings.twoFactor.uriCopied'))}
                >
                  <Copy />
                </IconButton>
              </div>
            </div>
          )}
          <label htmlFor={`${id}-code`} className="mt-auto text-secondary max-sm:mt-1.5">
            {t('securitySettings.twoFactor.activateLabel')}
          </label>
          <Input
            id={`${id}-code`}
            value={code}
            placeholder="123456"
            inputMode="numeric"
            autoComplete="one-time-code"
            aria-invalid={error !== ''}
            aria-describedby={`${id}-error`}
            autoFocus
            // Other programs show the code with a blank in the middle.
            onChange={(event) => setCode(event.target.value.replaceAll(/\s/g, '').slice(0, 6))}
            className="h-11 pl-[calc(10px+.32em)] text-center font-medium font-mono text-xl tracking-[.32em] sm:w-[206px]"
          />
          <ErrorLine id={`${id}-error`} text={error} />
          <div className="flex gap-2">
            <Button type="submit" busy={isBusy} disabled={!isComplete} className="max-sm:flex-[2]">
              {t('securitySettings.twoFactor.activateButton')}
            </Button>
            <Button variant="ghost" onClick={onCancel} className="max-sm:flex-1">
              {t('common.cancel')}
            </Button>
          </div>
        </div>
      </div>
    </form>
  )
}
