/*
 * Shows one settings row whose control follows a single state value: a spinner while the setting
 * is read, a retry button after a failed read, and a switch once a boolean is known. Reading runs
 * on mount and from the retry button. Saving runs from the switch, which moves only after the
 * server has answered.
 */
import { useCallback, useEffect, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import { messageOf } from '@/lib/errors'
import { toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { Spinner } from '@/ui/Spinner'
import { Switch } from '@/ui/Switch'
import { SettingsRow } from '../SettingsRow'
import './texts'

/** Disabled until the current setting has loaded. */
export function RegistrationSwitch() {
  const { t } = useTranslation()
  const id = useId()
  // Load phase and setting share one value, so spinner, button and switch exclude each other. The
  // typeof check in the markup keeps a setting of false apart from the two phases.
  const [allowRegistration, setAllowRegistration] = useState<boolean | 'loading' | 'failed'>('loading')
  const [isBusy, setBusy] = useState(false)

  const load = useCallback(() => {
    setAllowRegistration('loading')
    api.getRegisterConfig().then(
      (answer) => setAllowRegistration(answer.allowRegistration),
      () => setAllowRegistration('failed'),
    )
  }, [])

  useEffect(load, [load])

  const saveAllowRegistration = async (allow: boolean) => {
    setBusy(true)
    try {
      // The answer decides, not the request: if true is requested and the server answers false,
      // the switch stays off and the toast reports closed registration.
      const { allowRegistration: isOpen } = await api.updateRegisterConfig(allow)
      setAllowRegistration(isOpen)
      toast.success(t(isOpen ? 'userManagement.registrationOpened' : 'userManagement.registrationClosed'))
    } catch (error) {
      toast.error(messageOf(error, t('userManagement.updateFailed')))
    }
    // Runs after a failure too, because the catch block doesn't rethrow. The switch then becomes
    // usable again and still shows the former setting.
    setBusy(false)
  }
  return (
    <div className="mt-4 border-line border-y">
      <SettingsRow
        label={t('userManagement.openRegistration')}
        hint={t('userManagement.openRegistrationDesc')}
        controlId={id}
      >
        {allowRegistration === 'loading' && <Spinner className="size-4 text-tertiary" />}
        {allowRegistration === 'failed' && (
          <Button size="sm" variant="outline" onClick={load}>
            {t('noteList.retryLoad')}
          </Button>
        )}
        {typeof allowRegistration === 'boolean' && (
          <Switch id={id} checked={allowRegistration} disabled={isBusy} onCheckedChange={saveAllowRegistration} />
        )}
      </SettingsRow>
    </div>
  )
}
