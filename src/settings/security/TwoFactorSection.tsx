/*
 * Shows whether two-factor login is on and leads through switching it on or off and renewing the
 * recovery codes. The status from the server and the open panel are separate states; after a
 * change, load() brings the status up to date. Switching off and renewing go through withPassword
 * and share one sudo token, while setup needs none. Failures to start the setup or renew the codes
 * appear as a notice; a wrong code is reported within the panel where it was typed.
 */
import { ShieldCheck, Smartphone } from 'lucide-react'
import { useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { useTranslation } from 'react-i18next'
import { api, withSudo } from '@/api'
import type { TwoFactorSetup, TwoFactorStatus } from '@/api/routes/accounts'
import { messageOf } from '@/lib/errors'
import { formatDayAndTime } from '@/lib/formatDate'
import { useLoad } from '@/lib/useLoad'
import { copyTextToClipboard } from '@/platform/clipboard'
import { showPromptDialog } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { Spinner } from '@/ui/Spinner'
import { DisableTwoFactorPanel } from './DisableTwoFactorPanel'
import { LoadFailed } from './LoadFailed'
import { RecoveryCodesPanel } from './RecoveryCodesPanel'
import { DangerButton, LinkButton, SecuritySection } from './SecuritySection'
import { TwoFactorSetupPanel } from './TwoFactorSetupPanel'
import { useNotice } from './useNotice'
import './texts'

/**
 * At most one panel is open at a time. Each mode carries just the data its panel needs, so a setup
 * or a list of codes leaves this state as soon as the mode changes.
 */
type Panel =
  | { mode: 'idle' }
  | { mode: 'setup'; setup: TwoFactorSetup }
  | { mode: 'disabling' }
  | { mode: 'showRecovery'; codes: string[] }

const idle: Panel = { mode: 'idle' }

export function TwoFactorSection() {
  const { t } = useTranslation()
  const { status, load } = useTwoFactorStatus()
  const [panel, setPanel] = useState<Panel>(idle)
  const [notice, showNotice] = useNotice()
  /** Reused until the server rejects it. */
  const sudoToken = useRef<string>(null)
  // Belongs to the enable or the disable button, whichever is rendered, so closePanel() needn't
  // know the status.
  const toggleButton = useRef<HTMLButtonElement>(null)
  // Also false while loading or after a failure, since status is a string then.
  const isEnabled = typeof status === 'object' && status.enabled

  const copy = async (text: string, success: string) =>
    showNotice((await copyTextToClipboard(text)) ? success : t('security.copyFailed'))

  /** undefined if the user cancels the password prompt. */
  const withPassword = async <T,>(title: string, action: (token: string) => Promise<T>) => {
    const placeholder = t('securitySettings.currentPasswordPlaceholder')
    const promptForPassword = () => showPromptDialog({ title, description: placeholder, type: 'password', placeholder })
    const runWithToken = (token: string) => {
      // Keeps the token, so that a wrong code doesn't require the password again.
      sudoToken.current = token
      return action(token)
    }
    // The token is null on the first call and later the one kept by runWithToken. A cancelled
    // prompt gives no object to unwrap, hence the optional access.
    return (await withSudo(runWithToken, promptForPassword, sudoToken.current))?.result
  }

  const closePanel = () => {
    // An open dialog would keep the focus.
    flushSync(() => setPanel(idle))
    toggleButton.current?.focus()
  }

  // Used after activation as well as renewal. Both change the codes, and activation also the
  // enabled state, so the status is reloaded while the dialog is open.
  const showRecoveryCodes = (codes: string[]) => {
    setPanel({ mode: 'showRecovery', codes })
    void load()
  }

  const startSetup = async () => {
    try {
      // The panel opens only after the server has answered, so it never renders without its data.
      // setup.pending is also its key: a setup with another value starts with empty input.
      setPanel({ mode: 'setup', setup: await api.setupTwoFactor() })
    } catch (error) {
      showNotice(messageOf(error, t('security.setupFailed')))
      // It may have been switched on in another window.
      void load()
    }
  }

  const disable = async (code: string) => {
    // Errors aren't caught here but reach send() in DisableTwoFactorPanel, which keeps the form
    // open and shows them there.
    const result = await withPassword(t('securitySettings.twoFactor.disableTitle'), (token) =>
      api.disableTwoFactor(code, token),
    )
    // The prompt was cancelled, so the panel stays open with the code still typed in.
    if (!result) return
    setPanel(idle)
    void load()
    showNotice(t('securitySettings.twoFactor.disableSuccess'))
  }

  const regenerateCodes = async () => {
    try {
      // There's no panel for this action, so errors are caught here and shown as a notice. The API
      // function is passed directly and gets the token as its argument.
      const result = await withPassword(t('securitySettings.twoFactor.regenerateHint'), api.regenerateRecoveryCodes)
      if (result) showRecoveryCodes(result.recoveryCodes)
    } catch (error) {
      showNotice(messageOf(error, t('security.renewalFailed')))
    }
  }
  return (
    <SecuritySection
      icon={<Smartphone />}
      title={t('securitySettings.twoFactor.title')}
      description={t(
        isEnabled ? 'securitySettings.twoFactor.descriptionEnabled' : 'securitySettings.twoFactor.descriptionDisabled',
      )}
    >
      {status === 'loading' && <Spinner className="mt-4 size-4 text-tertiary" />}
      {status === 'failed' && <LoadFailed onRetry={load} />}
      {typeof status === 'object' && (
        <div className="mt-3.5 flex flex-wrap items-center gap-3">
          {status.enabled ? (
            <>
              <ShieldCheck className="size-[18px] text-success" />
              <div className="min-w-0 flex-1">
                <p className="font-medium tabular-nums">
                  {t('securitySettings.twoFactor.enabledAt', { date: formatDayAndTime(status.enabledAt) })}
                </p>
                <p className="text-sm text-tertiary">
                  {t('securitySettings.twoFactor.recoveryRemaining', { count: status.recoveryCodesRemaining })}
                </p>
              </div>
              <DangerButton ref={toggleButton} onClick={() => setPanel({ mode: 'disabling' })}>
                {t('securitySettings.twoFactor.disableButton')}
              </DangerButton>
            </>
          ) : (
            <>
              <p className="flex-1">{t('security.notEnabled')}</p>
              <Button ref={toggleButton} variant="outline" onClick={startSetup}>
                {t('securitySettings.twoFactor.enableButton')}
              </Button>
            </>
          )}
        </div>
      )}
      {isEnabled && panel.mode === 'idle' && (
        <div className="mt-1.5 pl-[30px]">
          <LinkButton onClick={regenerateCodes}>{t('securitySettings.twoFactor.regenerateCodes')}</LinkButton>
        </div>
      )}
      {panel.mode === 'setup' && (
        <TwoFactorSetupPanel
          key={panel.setup.pending}
          setup={panel.setup}
          onCopy={copy}
          onActivated={showRecoveryCodes}
          onCancel={closePanel}
        />
      )}
      {panel.mode === 'disabling' && <DisableTwoFactorPanel onDisable={disable} onCancel={closePanel} />}
      {panel.mode === 'showRecovery' && <RecoveryCodesPanel codes={panel.codes} onCopy={copy} onClose={closePanel} />}
      {notice}
    </SecuritySection>
  )
}

/**
 * The status is a string while loading or failed and an object once known, which the section tells
 * apart by typeof.
 */
function useTwoFactorStatus() {
  const [status, setStatus] = useState<TwoFactorStatus | 'loading' | 'failed'>('loading')
  // Doesn't go back to 'loading', so on a reload the old status and its button stay visible until
  // the answer arrives.
  const load = useLoad(async (isLatest) => {
    const answer = await api.getTwoFactorStatus().catch(() => null)
    // Outdated answers are ignored, as a slow one could otherwise bring back the status from
    // before a change.
    if (isLatest()) setStatus(answer ?? 'failed')
  }, [])

  return { status, load }
}
