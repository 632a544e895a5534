/*
 * Deletes everything on the server after the user has typed a fixed word and the password, then
 * removes what this device has stored. The card only opens the dialog, which does the work in a
 * strict order: reset the server, wait for its restart, clear the local data, reload the page.
 * While this runs, the dialog can't be dismissed.
 */
import { TriangleAlert } from 'lucide-react'
import { type SubmitEvent, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import { withSudo } from '@/api/sudo'
import { clearDiskCopy } from '@/offline'
import { useSending } from '@/shell/feedback/useSending'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { DialogActions } from '@/ui/DialogActions'
import { ErrorLine, TextField } from '@/ui/Field'
import { Block } from './parts'
import { waitForServerRestart } from './waitForServerRestart'
import './texts'

/**
 * Compared exactly, including case, and also sent to the server with the request.
 */
const confirmationWord = 'RESET'

export function FactoryReset() {
  const { t } = useTranslation()
  // The dialog is mounted only while this is true, so closing it discards the typed word and
  // password.
  const [isOpen, setOpen] = useState(false)
  return (
    <Block icon={<TriangleAlert />} title={t('dataManager.dangerZone')} text={t('dataManager.dangerDescription')}>
      <Button variant="destructive" onClick={() => setOpen(true)} className="self-start">
        {t('dataManager.factoryReset')}
      </Button>
      {isOpen && <ResetDialog onClose={() => setOpen(false)} />}
    </Block>
  )
}

function ResetDialog({ onClose }: { onClose(): void }) {
  const { t } = useTranslation()
  // Ties the submit button to the form, since the button sits in the dialog's footer, outside the
  // form element.
  const formId = useId()
  const [typed, setTyped] = useState('')
  const [password, setPassword] = useState('')
  const { isBusy, error, setError, send } = useSending(t('dataManager.resetFailed'))

  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    // Repeats the conditions that disable the button, so the request doesn't depend on the
    // button's state alone.
    if (isBusy || typed !== confirmationWord || !password) return
    void send(async () => {
      // The second function supplies the password already typed here, so no further prompt is
      // needed to get the token.
      const result = await withSudo(
        (token) => api.factoryReset(typed, token),
        async () => password,
      )
      // Without a result, nothing has been confirmed as reset, so the local data must stay.
      if (!result) return
      // Clearing comes after this wait: if it fails, the storage on this device is still
      // untouched.
      await waitForServerRestart()
      // The server is empty now, so everything on this device is outdated, also unsaved text.
      localStorage.clear()
      // Errors don't matter: the data belongs to deleted accounts.
      await clearDiskCopy().catch(() => {})
      sessionStorage.clear()
      // Needed because the running page still holds data of the old accounts in memory.
      location.reload()
      await new Promise(() => {}) // The dialog stays busy until the reload.
    })
  }
  return (
    <Dialog
      open
      onOpenChange={onClose}
      dismissible={!isBusy}
      size="sm"
      title={t('dataManager.resetConfirmTitle')}
      description={t('dataManager.resetConfirmDesc')}
      footer={
        <DialogActions
          onCancel={onClose}
          variant="destructive"
          type="submit"
          form={formId}
          busy={isBusy}
          disabled={typed !== confirmationWord || password === ''}
        >
          {t('dataManager.confirmDestroy')}
        </DialogActions>
      }
    >
      <form id={formId} onSubmit={submit} className="flex flex-col gap-3">
        <ul className="list-disc pl-5 text-secondary">
          <li>{t('dataManager.resetItem1')}</li>
          <li>{t('dataManager.resetItem2')}</li>
          <li>{t('factoryReset.password')}</li>
        </ul>
        <TextField
          label={t('dataManager.resetInputHint')}
          placeholder={t('dataManager.resetInputPlaceholder')}
          autoComplete="off"
          value={typed}
          onChange={(value) => {
            setTyped(value)
            // An error belongs to the previous attempt, so changing either field removes it.
            setError('')
          }}
          className="font-mono"
        />
        <TextField
          label={t('dataManager.sudoPasswordLabel')}
          type="password"
          autoComplete="current-password"
          placeholder={t('dataManager.sudoPasswordPlaceholder')}
          value={password}
          onChange={(value) => {
            setPassword(value)
            setError('')
          }}
        />
        <ErrorLine text={error} />
      </form>
    </Dialog>
  )
}
