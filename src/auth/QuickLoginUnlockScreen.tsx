/*
 * Runs the quick login unlock once on mount and shows a view for the step it has reached. `unlock`
 * reports its progress through a callback, and its final result either goes to the caller or
 * becomes a local fallback view with the failure message. The fallback leaves this screen only
 * when the user chooses the password, which reports `false` to the caller. One abort controller
 * ties the whole run to the mounted screen.
 */
import { Fingerprint, LockKeyhole } from 'lucide-react'
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '@/ui/Button'
import { Spinner } from '@/ui/Spinner'
import type { SignedIn } from './loginFlow'
import { type UnlockStep, unlock } from './unlock'
import './texts'

interface QuickLoginUnlockScreenProps {
  /** `ok`: signed in, and the token is stored. Otherwise show the login page. */
  onSettled(ok: boolean, session?: SignedIn): void
}

/** Signs in by fingerprint, face or screen lock, before the login page is shown. */
export function QuickLoginUnlockScreen({ onSettled }: QuickLoginUnlockScreenProps) {
  const { t } = useTranslation()
  // `unlock` supplies its own steps. This screen adds `probing`, shown until the first step is
  // reported, and `fallback`, which holds the message of a failed unlock.
  const [state, setState] = useState<UnlockStep | { name: 'probing' } | { name: 'fallback'; message: string }>({
    name: 'probing',
  })
  const latestOnSettled = useRef(onSettled)

  useEffect(() => {
    const controller = new AbortController()
    // The `||` drops steps reported after the abort, so an unmounted screen gets no state updates.
    // The same signal goes to `unlock` itself.
    void unlock((step) => controller.signal.aborted || setState(step), controller.signal).then((result) => {
      if (controller.signal.aborted) return
      // There are three outcomes: 'login-page' settles with false and no message, a session
      // settles with true, and a failure stays on this screen so that its message can be read.
      if (result === 'login-page') latestOnSettled.current(false)
      else if ('session' in result) latestOnSettled.current(true, result.session)
      else setState({ name: 'fallback', message: result.failure })
    })
    return () => controller.abort()
  }, [])
  return (
    <main className="grid h-dvh place-items-center overflow-y-auto bg-surface px-6 pt-(--safe-area-top,0px) pb-(--safe-area-bottom,0px)">
      {state.name === 'probing' && <Spinner className="size-5 text-tertiary" />}
      {state.name === 'authenticating' && (
        <Card icon={<Fingerprint />} title={t('quickLoginScreen.unlocking')}>
          <p>
            {t('quickLoginScreen.confirm')}
            {state.username && t('quickLoginScreen.account')}
            {state.username && <b className="font-medium text-primary">{state.username}</b>}
          </p>
        </Card>
      )}
      {state.name === 'verifying' && (
        <p role="status" className="flex flex-col items-center gap-3 text-tertiary">
          <Spinner className="size-5" />
          {t('quickLoginScreen.signingIn')}
        </p>
      )}
      {state.name === 'fallback' && (
        <Card icon={<LockKeyhole />} title={t('quickLoginScreen.failed')}>
          <p role="alert">{state.message}</p>
          <Button size="lg" onClick={() => onSettled(false)} className="mt-6 w-full">
            {t('quickLoginScreen.usePassword')}
          </Button>
        </Card>
      )}
    </main>
  )
}

function Card({ icon, title, children }: { icon: ReactNode; title: string; children: ReactNode }) {
  return (
    <section className="w-full max-w-sm rounded-window border border-line bg-bg px-7 py-8 text-center text-secondary">
      <span className="mx-auto mb-4 grid size-14 place-items-center rounded-full bg-active text-accent-strong [&_svg]:size-7">
        {icon}
      </span>
      <h1 className="mb-1.5 font-semibold text-primary text-xl">{title}</h1>
      {children}
    </section>
  )
}
