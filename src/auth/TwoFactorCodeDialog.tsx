/*
 * Shows a dialog for the second sign-in factor and sends the typed code with the ticket of the
 * current challenge. Success stores the token, clears the challenge and loads the target page,
 * while a wrong code leaves the dialog open for another try. Cancelling, an expired challenge or
 * an invalid ticket clears the challenge and reloads. The `isVerifying` ref, shared with the
 * parent, holds back cancelling and expiry while a request is running. It must be set before
 * sending and reset only when the user may try again.
 */
import { ShieldCheck } from 'lucide-react'
import { Dialog } from 'radix-ui'
import { type SubmitEvent, useCallback, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { sendSecondFactor } from '@/api/routes/signIn'
import { storeAuthToken } from '@/api/session'
import { useSending } from '@/shell/feedback/useSending'
import { buildAppPathUrl, readRedirect } from '@/shell/paths'
import { Button } from '@/ui/Button'
import { ErrorLine } from '@/ui/Field'
import { Input } from '@/ui/Input'
import { useLayer } from '@/ui/layers'
import { getDeviceId } from './deviceId'
import { recordNewSignIn } from './newSignIn'
import {
  clearTwoFactorChallenge,
  isTicketInvalid,
  loadTwoFactorChallenge,
  type TwoFactorLoginChallenge,
} from './twoFactorChallenge'
import './texts'

interface CodeDialogProps {
  challenge: TwoFactorLoginChallenge
  /**
   * Owned by the parent, which ignores challenge events while it is true. As a ref it changes at
   * once, without waiting for a render.
   */
  isVerifying: { current: boolean }
}

/** Milliseconds to show the reason before the page reloads. */
const readingDelay = 300
/** Never settles: the form stays disabled until the page reloads. */
const untilReload = new Promise<never>(() => {})

export function TwoFactorCodeDialog({ challenge, isVerifying }: CodeDialogProps) {
  const { t } = useTranslation()
  const [code, setCode] = useState('')
  const { isBusy, error, setError, send } = useSending()
  const field = useRef<HTMLInputElement>(null)

  // Does nothing during verification, since a reload then could drop the answer to a code that the
  // server has already accepted.
  const cancel = useCallback(() => {
    if (!isVerifying.current) restartSignIn()
  }, [isVerifying])

  useLayer(true, cancel)
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout>
    /** Timers stop while the device sleeps, so this is also called when the page becomes visible. */
    const check = () => {
      clearTimeout(timer)
      const remaining = challenge.expiresAt - Date.now()
      // With 10,000 ms left, the next check runs after 10,025 ms, just past the expiry. If the
      // challenge expires during verification, `remaining` is zero or less and the check repeats
      // every 500 ms until the request has ended.
      if (remaining <= 0 && !isVerifying.current) restartSignIn()
      else timer = setTimeout(check, Math.max(remaining + 25, 500))
    }
    check()
    window.addEventListener('pageshow', check)
    document.addEventListener('visibilitychange', check)
    return () => {
      clearTimeout(timer)
      window.removeEventListener('pageshow', check)
      document.removeEventListener('visibilitychange', check)
    }
  }, [challenge, isVerifying])

  const verify = async () => {
    const { ticket, verifyUrl } = challenge
    // A failed request becomes null and then an empty body, so it passes the ticket and success
    // checks and ends in the general error below.
    const answer = await sendSecondFactor(verifyUrl, { ticket, code, deviceId: getDeviceId() }).catch(() => null)
    const body = answer?.body ?? {}
    if (isTicketInvalid(body.code)) {
      setError(t('twoFactorCode.expired'))
      // Calls `restartSignIn` directly, because `isVerifying` is still true here and `cancel`
      // would do nothing.
      setTimeout(restartSignIn, readingDelay)
      return untilReload
    }
    if (answer?.ok && body.token && body.user) {
      // The token must be stored before the navigation below, because the page that loads next
      // starts without this component's state.
      storeAuthToken(body.token)
      recordNewSignIn(challenge.username)
      clearTwoFactorChallenge()
      const target = readRedirect(location.search)
      // `replace` keeps the sign-in page out of the browser history, so going back does not return
      // to it.
      if (target) location.replace(buildAppPathUrl(target))
      else location.reload()
      return untilReload
    }
    // Other failures keep the typed code, so the user can send it again. Only a code reported as
    // wrong is cleared.
    if (body.code !== 'TFA_INVALID_CODE') throw new Error(body.error || t('twoFactorCode.failed'))
    setCode('')
    throw new Error(t('twoFactorCode.codeInvalid'))
  }

  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    // Stops a second submit, for example by the Enter key, before the busy state has been
    // rendered.
    if (isVerifying.current) return
    // Another sign-in in this tab may have replaced the challenge.
    if (loadTwoFactorChallenge()?.ticket !== challenge.ticket) {
      setError(t('twoFactorCode.expired'))
      restartSignIn()
      return
    }
    if (!code.trim()) {
      setError(t('twoFactorCode.codeRequired'))
      field.current?.focus()
      return
    }
    isVerifying.current = true
    void send(() =>
      verify().catch((error) => {
        // Runs only when `verify` throws. On success or an invalid ticket its promise never
        // settles, so the flag stays true until the page reloads. The error is thrown again so
        // that `send` receives it too.
        isVerifying.current = false
        field.current?.focus()
        throw error
      }),
    )
  }
  return (
    <Dialog.Root open>
      <Dialog.Portal>
        <Dialog.Overlay
          data-swipe-blocker="two-factor-login"
          className="fixed inset-0 z-second-factor overflow-y-auto bg-backdrop px-4 pt-[calc(var(--safe-area-top,0px)+24px)] pb-[calc(var(--safe-area-bottom,0px)+24px)] backdrop-blur-sm"
        >
          <div className="grid min-h-full place-items-center">
            <Dialog.Content
              aria-modal="true"
              aria-labelledby="two-factor-login-title"
              onOpenAutoFocus={(event) => {
                // Replaces the dialog's own choice of first focus with the code field.
                event.preventDefault()
                field.current?.focus()
              }}
              onInteractOutside={(event) => event.preventDefault()}
              className="ui-panel w-full max-w-[420px] px-7 py-8"
            >
              <header className="mb-5 flex items-start gap-3">
                <span className="mt-0.5 grid size-9 shrink-0 place-items-center rounded-card bg-active text-accent-strong">
                  <ShieldCheck className="size-5" />
                </span>
                <div className="min-w-0">
                  <Dialog.Title id="two-factor-login-title" className="font-semibold text-primary text-xl">
                    {t('twoFactorCode.title')}
                  </Dialog.Title>
                  <Dialog.Description className="mt-0.5 text-tertiary">{t('twoFactorCode.prompt')}</Dialog.Description>
                  {challenge.username && (
                    <p className="mt-1.5 break-words text-secondary">
                      {t('twoFactorCode.account')} <b className="font-medium text-primary">{challenge.username}</b>
                    </p>
                  )}
                </div>
              </header>
              <form noValidate onSubmit={submit} className="flex flex-col gap-4">
                <div className="flex flex-col gap-1.5">
                  <label htmlFor="two-factor-login-code" className="font-medium text-secondary text-sm">
                    {t('twoFactorCode.code')}
                  </label>
                  <Input
                    ref={field}
                    id="two-factor-login-code"
                    value={code}
                    placeholder="123456 / xxxxx-xxxxx"
                    autoComplete="one-time-code"
                    autoCapitalize="none"
                    spellCheck={false}
                    onChange={(event) => setCode(event.target.value)}
                  />
                  <p className="text-sm text-tertiary">{t('twoFactorCode.note')}</p>
                </div>
                <ErrorLine text={error} />
                <Button type="submit" size="lg" busy={isBusy}>
                  {t('twoFactorCode.verify')}
                </Button>
                <Button variant="ghost" disabled={isBusy} onClick={cancel}>
                  {t('twoFactorCode.back')}
                </Button>
              </form>
            </Dialog.Content>
          </div>
        </Dialog.Overlay>
      </Dialog.Portal>
    </Dialog.Root>
  )
}

/**
 * The challenge is cleared before the reload, because the overlay loads the stored challenge when
 * it mounts and would otherwise show this dialog again.
 */
function restartSignIn(): void {
  clearTwoFactorChallenge()
  location.reload()
}
