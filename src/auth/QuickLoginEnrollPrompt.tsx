/*
 * Checks whether this device can offer quick login and, if so, shows a dialog that turns it on for
 * the account that has just signed in. On mount, an asynchronous search picks the unlock method,
 * which stays null until then and also decides the wording. Nothing is rendered before a method is
 * found and a dialog may open. If there is no method, the caller is told to close at once.
 * Otherwise the prompt ends through one shared step that records the offer as made and then
 * closes.
 */
import { Fingerprint, ShieldCheck } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { getServerUrl } from '@/api'
import { hasBiometry } from '@/platform/biometry'
import { hasSecureStorage } from '@/platform/secureStorage'
import { useSending } from '@/shell/feedback/useSending'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { ErrorLine } from '@/ui/Field'
import { useCanOpenDialog } from '@/ui/useCanOpenDialog'
import {
  checkBiometry,
  enableQuickLogin,
  hasAskedEnroll,
  isQuickLoginEnabled,
  isQuickLoginPlatformSupported,
  markEnrollAsked,
} from './quickLogin'
import './texts'

interface QuickLoginEnrollPromptProps {
  username: string
  token: string
  onClose(): void
}

/** Offers quick login after a sign-in, once on each phone. */
export function QuickLoginEnrollPrompt({ username, token, onClose }: QuickLoginEnrollPromptProps) {
  const { t } = useTranslation()
  const [method, setMethod] = useState<'biometry' | 'screenLock' | null>(null)
  const { isBusy, error, send } = useSending(t('quickLoginOffer.failed'))
  const latestOnClose = useRef(onClose)
  const enableButton = useRef<HTMLButtonElement>(null)

  useEffect(() => {
    // Cleared on unmount, so an answer that arrives late neither sets state nor calls the caller's
    // close handler.
    let isCurrent = true
    void findUnlockMethod().then((found) => {
      if (!isCurrent) return
      if (found) setMethod(found)
      else latestOnClose.current()
    })
    return () => {
      isCurrent = false
    }
  }, [])

  const canOpen = useCanOpenDialog(method !== null)
  if (!method || !canOpen) return null
  // Declining, closing the dialog and enabling successfully all end here, so each of them counts
  // as having been asked.
  const finish = () => {
    markEnrollAsked()
    onClose()
  }

  const enable = () =>
    send(async () => {
      const result = await enableQuickLogin({ token, serverUrl: getServerUrl(), username })
      // Throwing skips `finish`, so after a failure the dialog stays open and the offer is not
      // marked as made.
      if (!result.ok) throw new Error(result.error)
      finish()
    })
  return (
    <Dialog
      open
      onOpenChange={finish}
      dismissible={!isBusy}
      size="sm"
      icon={<Fingerprint />}
      title={t('quickLoginOffer.title')}
      closeLabel={t('quickLoginOffer.skip')}
      initialFocus={enableButton}
      footer={
        <>
          <Button variant="ghost" disabled={isBusy} onClick={finish}>
            {t('quickLoginOffer.notNow')}
          </Button>
          <Button ref={enableButton} busy={isBusy} onClick={enable}>
            {isBusy ? t('quickLoginOffer.enabling') : t('quickLoginOffer.enable') + t(`quickLoginOffer.${method}`)}
          </Button>
        </>
      }
    >
      <p className="text-secondary">
        {t('quickLoginOffer.next')}
        <b className="font-medium text-primary">{t(`quickLoginOffer.${method}`)}</b>
        {t('quickLoginOffer.signsIn')}
        <b className="font-medium text-primary">{username || t('quickLoginOffer.thisAccount')}</b>
        {t('quickLoginOffer.noPassword')}
      </p>
      <p className="mt-3 flex gap-2 text-sm text-tertiary">
        <ShieldCheck className="mt-0.5 size-4 shrink-0" />
        {t('quickLoginOffer.note')}
      </p>
      <ErrorLine text={error} className="mt-3" />
    </Dialog>
  )
}

/** null: quick login is not available. */
async function findUnlockMethod(): Promise<'biometry' | 'screenLock' | null> {
  // Older apps lack the plug-ins. Their users get the offer after an update.
  const isSupported = isQuickLoginPlatformSupported() && hasBiometry() && hasSecureStorage()
  // The synchronous checks come first, so the stored state is queried only on a supported device
  // that has not been asked. Returning here does not mark the offer as made.
  if (!isSupported || hasAskedEnroll() || (await isQuickLoginEnabled())) return null
  const { available, deviceSecure } = await checkBiometry()
  if (available) return 'biometry'
  if (deviceSecure) return 'screenLock'
  // With neither biometry nor a screen lock, the offer counts as made, although no dialog was
  // shown.
  markEnrollAsked()
  return null
}
