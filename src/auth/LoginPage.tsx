/*
 * Renders one page for signing in, registering and entering a second-factor code. Its state is
 * split among hooks that build on each other: `useLoginServer` comes first, `useLoginForm`
 * receives the server, and `useSignIn` receives both and handles the submission. The last two
 * report problems through the shared `setError`. Once `secondFactor` is set, the code field
 * replaces the tabs, fields and footer; client mode adds the server fields and the saved accounts.
 * A login ends in `onLogin`, a switch to a saved account in `onAccountLogin`.
 */
import { NotebookPen, ShieldCheck } from 'lucide-react'
import { type ComponentProps, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { getServerUrl } from '@/api'
import type { User } from '@/api/records'
import { wasSessionEnded } from '@/api/session'
import { isNativeApp } from '@/platform/nativeApp'
import { useNativeKeyboardInsets } from '@/platform/useNativeKeyboardInsets'
import { useSiteConfig } from '@/shell/site'
import { Button } from '@/ui/Button'
import { Checkbox } from '@/ui/Checkbox'
import { ErrorLine } from '@/ui/Field'
import { Spinner } from '@/ui/Spinner'
import { AccountHistoryList } from './AccountHistoryList'
import { AccountFields, CodeField, ServerFields } from './LoginFields'
import { type LoginForm, useLoginForm } from './useLoginForm'
import { useLoginServer, useRegisterConfig } from './useLoginServer'
import { useSignIn } from './useSignIn'
import './texts'

interface LoginPageProps {
  onLogin(token: string, user: User): void
  /** Called after a switch to a saved account. */
  onAccountLogin?(token: string, user: User): void
  /** The page runs in a shell or as a separate client, so it also asks for the server. */
  isClientMode?: boolean
  /** The page replaced another one while the user may have been typing: no field takes the focus. */
  isUnexpected?: boolean
  /** Called before the server's address is cleared. */
  onDisconnect?(): void
}

/**
 * Without `onAccountLogin`, switching to a saved account is handled like an ordinary login.
 */
export function LoginPage({
  onLogin,
  onAccountLogin = onLogin,
  isClientMode = false,
  isUnexpected = false,
  onDisconnect,
}: LoginPageProps) {
  const { t } = useTranslation()
  useNativeKeyboardInsets()
  const page = useRef<HTMLElement>(null)
  useFocusedFieldInView(page)
  const { siteConfig } = useSiteConfig()
  // Evaluated once, so the notice about the ended session is a starting value that later messages
  // can replace.
  const [error, setError] = useState(() => (wasSessionEnded() ? t('auth.loginHistory.sessionExpired') : ''))
  // A user who was typing when the session ended may still be typing: this text must not land in the name field.
  const [takesFocus] = useState(() => !isUnexpected && !wasSessionEnded())
  const server = useLoginServer(isClientMode)
  const form = useLoginForm(isClientMode, server, setError)
  const signIn = useSignIn({ isClientMode, server, form, setError, onLogin })
  // Decides whether the register tab can be chosen and which hints the footer shows. The hint
  // about default credentials needs three things: no users yet, login mode and no client mode.
  const { allowRegistration, hasUsers } = useRegisterConfig(isClientMode, server.status)
  const { isRegistering, remembered } = form
  const { secondFactor, isWaitingForGateway } = signIn

  // The second factor is tested first, since it takes over the page whatever mode was chosen
  // before.
  const subtitle = () => {
    if (secondFactor) return t('auth.twoFactor.prompt', { username: secondFactor.username })
    if (isRegistering) return t('auth.registerSubtitle')
    return t(isClientMode ? 'auth.subtitleClient' : 'auth.subtitle')
  }

  // Waiting for the gateway goes before the other cases, so the button names it in whichever step
  // the form is.
  const submitLabel = () => {
    if (isWaitingForGateway) return t('auth.ugreenAccess.authorizing')
    if (secondFactor) return t('auth.twoFactor.verifyButton')
    return t(isRegistering ? 'auth.registerButton' : 'auth.loginButton')
  }
  // Both steps share one form element and one submit handler, so Enter and the button work alike
  // in each. In the code step the button ignores `form.isIncomplete`, because the code is kept in
  // `signIn` and isn't part of that check. In client mode the server field gets the focus,
  // otherwise the username. The wrappers with `empty:hidden` vanish when their content renders
  // nothing, for example when there are no saved accounts, and so leave no gap.
  return (
    <main
      ref={page}
      className="flex h-(--page-height) flex-col overflow-y-auto bg-surface px-4 pt-[var(--safe-area-top,0px)] pb-[var(--safe-area-bottom,0px)]"
    >
      <div className="m-auto w-full max-w-[420px] py-6">
        <div className="rounded-window border border-line bg-bg px-7 py-8">
          <header className="mb-5 flex items-start gap-3">
            <span className="mt-0.5 grid size-9 shrink-0 place-items-center rounded-card bg-active text-accent-strong">
              {secondFactor ? <ShieldCheck className="size-5" /> : <NotebookPen className="size-5" />}
            </span>
            <div className="min-w-0">
              <h1 className="truncate font-semibold text-primary text-xl">
                {secondFactor ? t('auth.twoFactor.title') : siteConfig.title || t('auth.appTitle')}
              </h1>
              <p className="mt-0.5 text-tertiary">{subtitle()}</p>
            </div>
          </header>

          {isClientMode && !isRegistering && !secondFactor && (
            <div className="mb-5 empty:hidden">
              <AccountHistoryList
                title={t('auth.loginHistory.recentAccounts')}
                onSwitched={onAccountLogin}
                onRequiresReauth={form.fillInAccount}
              />
            </div>
          )}
          {!secondFactor && <ModeTabs {...form} allowRegistration={allowRegistration} />}

          <form ref={signIn.formElement} onSubmit={signIn.submit} className="flex flex-col gap-4">
            {secondFactor ? (
              <CodeField id={`${form.id}-code`} value={signIn.code} onChange={signIn.setCode} />
            ) : (
              <>
                {isClientMode && <ServerFields form={form} server={server} takesFocus={takesFocus} />}
                <AccountFields form={form} takesFocus={takesFocus && !isClientMode} />
              </>
            )}

            {!secondFactor && !isRegistering && remembered.canStorePassword && (
              <Checkbox
                checked={remembered.isRemembered}
                label={t('auth.rememberMe')}
                onCheckedChange={remembered.setRemember}
              />
            )}
            <ErrorLine text={error} />
            {isWaitingForGateway && (
              <p role="status" className="flex items-start gap-2 text-secondary text-sm">
                <Spinner className="mt-0.5 size-3.5 shrink-0" />
                {t('auth.ugreenAccess.waiting')}
              </p>
            )}
            <Button
              type="submit"
              size="lg"
              busy={signIn.isBusy}
              disabled={!secondFactor && form.isIncomplete}
              className="mt-1"
            >
              {submitLabel()}
            </Button>
            {secondFactor && (
              <Button variant="ghost" onClick={signIn.leaveSecondFactor}>
                {t('auth.twoFactor.backToLogin')}
              </Button>
            )}
          </form>

          {!secondFactor && (
            <footer className="mt-5 flex flex-col items-center gap-1 text-center text-sm text-tertiary empty:hidden">
              {isRegistering && <p>{t('auth.registerHint')}</p>}
              {!isRegistering && !hasUsers && !isClientMode && <p>{t('auth.defaultCredentials')}</p>}
              {!isRegistering && !allowRegistration && <p>{t('auth.registerClosed')}</p>}
              {isClientMode && getServerUrl() && (
                <Button
                  size="sm"
                  variant="ghost"
                  onClick={() => {
                    // Signs out while the server's address is still known.
                    onDisconnect?.()
                    form.disconnect()
                  }}
                >
                  {t('auth.resetServer')}
                </Button>
              )}
            </footer>
          )}
        </div>
        <div className="mt-4 flex flex-col items-center gap-1 text-center text-sm text-tertiary empty:hidden">
          {isClientMode && <p>{t('auth.clientNote')}</p>}
          {siteConfig.icpBeian.trim() && !isNativeApp() && (
            <a href="https://beian.miit.gov.cn/" target="_blank" rel="noopener noreferrer" className="hover:underline">
              {siteConfig.icpBeian.trim()}
            </a>
          )}
        </div>
      </div>
    </main>
  )
}

/**
 * Takes its members from `LoginForm`, so the page can spread the whole form into the tabs.
 */
interface ModeTabsProps extends Pick<LoginForm, 'isRegistering' | 'switchMode'> {
  allowRegistration: boolean
}

/**
 * With registration closed, the register tab is disabled, except while it is the selected one.
 * That can happen if the setting changes after the user chose it; the login tab remains usable in
 * either case.
 */
function ModeTabs({ isRegistering, switchMode, allowRegistration }: ModeTabsProps) {
  const { t } = useTranslation()
  return (
    <div role="tablist" className="mb-5 grid grid-cols-2 gap-1 rounded-button bg-surface p-1">
      <ModeTab selected={!isRegistering} onClick={() => switchMode('login')}>
        {t('auth.loginTab')}
      </ModeTab>
      <ModeTab
        selected={isRegistering}
        disabled={!allowRegistration && !isRegistering}
        title={allowRegistration ? undefined : t('auth.registerDisabled')}
        onClick={() => switchMode('register')}
      >
        {t('auth.registerTab')}
      </ModeTab>
    </div>
  )
}

/**
 * The attributes after the spread can't be overridden by callers. The look of the selected tab
 * follows from `aria-selected`, so style and accessibility state can't drift apart. A disabled tab
 * still receives pointer events, which lets its title explain why it can't be chosen.
 */
function ModeTab({ selected, ...rest }: ComponentProps<'button'> & { selected: boolean }) {
  return (
    <button
      {...rest}
      type="button"
      role="tab"
      aria-selected={selected}
      className="h-8 rounded-button text-tertiary hover:text-primary disabled:pointer-events-auto disabled:cursor-not-allowed disabled:opacity-50 aria-selected:bg-bg aria-selected:font-medium aria-selected:text-primary"
    />
  )
}

/** Keeps the field being filled in above a phone's keyboard. */
function useFocusedFieldInView(page: { current: HTMLElement | null }): void {
  useEffect(() => {
    // Shared by both events: a focus change and the resize caused by the keyboard lead to one
    // scroll if they come within 80 milliseconds of each other.
    let timer: ReturnType<typeof setTimeout> | undefined
    const scroll = () => {
      clearTimeout(timer)
      timer = setTimeout(() => {
        // Read after the delay and not from the event, as the focus may have moved on by then.
        const focused = document.activeElement
        const container = page.current
        // Buttons and inputs outside the page are ignored.
        if (!container || !(focused instanceof HTMLInputElement) || !container.contains(focused)) return
        // Everything fits, so there is nothing to scroll.
        if (container.scrollHeight <= container.clientHeight) return
        // Distance from the container's visible top edge to the field, which is negative if the
        // field is scrolled out above.
        const top = focused.getBoundingClientRect().top - container.getBoundingClientRect().top
        // Places the field a quarter of the height below the top. With a height of 600, a scroll
        // position of 100 and a field 400 below the edge, the target is 100 + 400 - 150 = 350,
        // which leaves the field 150 below the edge. The browser limits targets beyond either end.
        container.scrollTo({ top: container.scrollTop + top - container.clientHeight / 4, behavior: 'smooth' })
      }, 80)
    }
    document.addEventListener('focusin', scroll)
    // The keyboard may open after the field got the focus, which changes the visible area without
    // another focus event. Browsers without `visualViewport` rely on the focus alone.
    window.visualViewport?.addEventListener('resize', scroll)
    return () => {
      // Keeps a scroll that is still waiting from running after the page is gone.
      clearTimeout(timer)
      document.removeEventListener('focusin', scroll)
      window.visualViewport?.removeEventListener('resize', scroll)
    }
  }, [page])
}
