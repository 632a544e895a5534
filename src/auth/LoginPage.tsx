import './texts'
import { Check, Eye, EyeOff, NotebookPen, ShieldCheck, X } from 'lucide-react'
import { type ComponentProps, type ReactNode, type SubmitEvent, useEffect, useId, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { useTranslation } from 'react-i18next'
import { clearServerUrl, getServerUrl, setServerUrl } from '@/api'
import type { User } from '@/api/records'
import { fetchRegisterConfig, registerAccount } from '@/api/registration'
import { buildServerUrl, parseServerUrl } from '@/api/serverAddress'
import { storeAuthToken, tokenKey, wasSessionEnded } from '@/api/session'
import { getDesktopBridge } from '@/platform/desktopBridge'
import { isNativeApp } from '@/platform/nativeApp'
import { useNativeKeyboardInsets } from '@/platform/useNativeKeyboardInsets'
import { useSiteConfig } from '@/shell/site'
import { Button } from '@/ui/Button'
import { Checkbox } from '@/ui/Checkbox'
import { Input } from '@/ui/Input'
import { Spinner } from '@/ui/Spinner'
import { AccountHistoryList } from './AccountHistoryList'
import { type AccountToSwitchTo, holdsPasswordOf } from './accountSwitch'
import { LanServerList } from './LanServerList'
import {
  findRegistrationFault,
  type SecondFactorRequest,
  type SignedIn,
  SignInRefused,
  signInWithPassword,
  verifySecondFactor,
} from './loginFlow'
import { loadRememberedCredentials } from './rememberLogin'
import { ServerAddressField } from './ServerAddressField'
import { type ConnectionStatus, checkServer, emptyServer, initialServer, takeServer } from './serverCheck'
import { hasPendingTwoFactorChallenge } from './twoFactorChallenge'
import { isUgreenAccessUrl } from './ugreenAccess'
import { useRememberedLogin } from './useRememberedLogin'
import { useUgreenSignIn } from './useUgreenSignIn'

interface LoginPageProps {
  /** The token is stored by then. */
  onLogin(token: string, user: User): void
  /** The same, after a switch to an account that this device knows. */
  onAccountLogin?(token: string, user: User): void
  /** The page belongs to a client that people bring along, so it also asks for the server. */
  isClientMode?: boolean
  /** It took the place of something in which somebody may be typing on. */
  isUnexpected?: boolean
  /** After the server's address was cleared. */
  onDisconnect?(): void
}

type Mode = 'login' | 'register'

const loginFields = ['username', 'password'] as const
const emptyForm = { username: '', password: '', confirmation: '', email: '', displayName: '' }

export function LoginPage({
  onLogin,
  onAccountLogin = onLogin,
  isClientMode = false,
  isUnexpected = false,
  onDisconnect,
}: LoginPageProps) {
  const { t } = useTranslation()
  const id = useId()
  useNativeKeyboardInsets()
  const { siteConfig } = useSiteConfig()
  const [mode, setMode] = useState<Mode>('login')
  const [form, setForm] = useState(emptyForm)
  const [secondFactor, setSecondFactor] = useState<SecondFactorRequest | null>(null)
  const [code, setCode] = useState('')
  const [submitting, setSubmitting] = useState(false)
  const [error, setError] = useState(() => (wasSessionEnded() ? t('auth.loginHistory.sessionExpired') : ''))
  const [{ parts, status }, setServer] = useState(() =>
    isClientMode ? initialServer() : { parts: emptyServer, status: 'idle' as ConnectionStatus },
  )
  // Who was writing when the session ended still looks at the keys: the next words are no name.
  const [takesFocus] = useState(() => !isUnexpected && !wasSessionEnded())
  const { allowRegistration, hasUsers } = useRegisterConfig(isClientMode, status)
  const fillIn = ({
    serverUrl,
    username,
    password = '',
  }: {
    serverUrl: string
    username: string
    password?: string
  }) => {
    if (serverUrl) {
      setServerUrl(serverUrl)
      setServer({ parts: parseServerUrl(serverUrl), status: 'ok' })
    }
    setForm((now) => ({ ...now, username: username || now.username, password: password || now.password }))
  }
  const askForPassword = (account: Omit<AccountToSwitchTo, 'id'>, message = t('auth.loginHistory.sessionExpired')) => {
    setMode('login')
    setForm({ ...emptyForm, username: account.username })
    fillIn(account)
    setError(message)
  }
  /** The last sign-in is read meanwhile, which takes a phone its time. */
  const hasTyped = useRef(false)
  const remembered = useRememberedLogin(isClientMode, {
    account: askForPassword,
    login(last) {
      if (hasTyped.current) return
      flushSync(() => fillIn(last))
      // Whoever is about to type there means another name, and not a longer one.
      const focused = document.activeElement
      if (focused instanceof HTMLInputElement && loginFields.some((name) => focused.id === `${id}-${name}`))
        focused.select()
    },
  })
  const loginForm = useRef<HTMLFormElement>(null)
  const [isGatewayReady, setGatewayReady] = useState(false)
  const setStatus = (next: ConnectionStatus) => setServer((now) => ({ ...now, status: next }))
  const ugreen = useUgreenSignIn({
    onReady(url) {
      takeServer(url)
      setStatus('ok')
      setError('')
      setGatewayReady(true)
    },
    onFailed(message) {
      setStatus('fail')
      setError(message)
    },
  })
  // Before the page is drawn again, its form can't be sent.
  useEffect(() => {
    if (!isGatewayReady || submitting || ugreen.isWaiting) return
    setGatewayReady(false)
    loginForm.current?.requestSubmit()
  }, [isGatewayReady, submitting, ugreen.isWaiting])
  const page = useRef<HTMLElement>(null)
  useFocusedFieldInView(page)

  const isRegistering = mode === 'register'
  const isIncomplete =
    !form.username.trim() || !form.password || (isClientMode && !parts.host) || (isRegistering && !form.confirmation)
  const field = (name: keyof typeof emptyForm) => ({
    id: `${id}-${name}`,
    value: form[name],
    onChange(event: { target: { value: string } }) {
      hasTyped.current = true
      setForm({ ...form, [name]: event.target.value })
    },
  })

  const check = async () => {
    setServer({ parts, status: 'checking' })
    const result = await checkServer(parts)
    // An address edited meanwhile has not been tested.
    setServer((now) => (now.parts === parts ? { parts, status: 'url' in result ? 'ok' : 'fail' } : now))
    return result
  }

  const enter = ({ token, user }: SignedIn) => {
    storeAuthToken(token)
    onLogin(token, user)
  }

  const submitCredentials = async () => {
    const server = isClientMode ? await check() : { url: '' }
    if ('error' in server) {
      const url = buildServerUrl(parts)
      if (!getDesktopBridge()?.isDesktop || !isUgreenAccessUrl(url)) return setError(server.error)
      setStatus('checking')
      return ugreen.begin(url)
    }
    if (!isRegistering) {
      const { password } = form
      const username = form.username.trim()
      const answer = await signInWithPassword(server.url, username, password)
      await remembered.keep({ serverUrl: server.url, username, password })
      if ('signedIn' in answer) return enter(answer.signedIn)
      // The page's overlay asks for the code; the step below is for answers that it doesn't know.
      if (hasPendingTwoFactorChallenge()) return
      setCode('')
      return setSecondFactor(answer.secondFactor)
    }
    const fault = findRegistrationFault(form)
    if (fault) return setError(fault)
    const request = {
      username: form.username.trim(),
      password: form.password,
      email: form.email.trim() || undefined,
      displayName: form.displayName.trim() || undefined,
    }
    enter(await registerAccount(request, server.url || undefined))
  }

  const submitCode = async (request: SecondFactorRequest) => {
    if (!code.trim()) return setError(t('auth.twoFactor.codeRequired'))
    try {
      enter(await verifySecondFactor(request, code))
    } catch (failure) {
      const reason = failure instanceof SignInRefused ? failure.code : undefined
      if (reason === 'TFA_TICKET_EXPIRED') setSecondFactor(null)
      if (reason === 'TFA_TICKET_EXPIRED') setError(t('auth.twoFactor.ticketExpired'))
      else if (reason === 'TFA_INVALID_CODE') setError(t('auth.twoFactor.verifyFailed'))
      else throw failure
    }
  }

  const submit = async (event: SubmitEvent) => {
    event.preventDefault()
    if (submitting || ugreen.isWaiting || (!secondFactor && isIncomplete)) return
    setSubmitting(true)
    setError('')
    try {
      await (secondFactor ? submitCode(secondFactor) : submitCredentials())
    } catch (failure) {
      if (!(failure instanceof SignInRefused)) console.warn('[login] request failed', failure)
      if (failure instanceof TypeError)
        setError(`${t('auth.networkError')}${isClientMode ? t('login.networkHint') : ''}`)
      else setError(failure instanceof Error && failure.message ? failure.message : t('auth.networkError'))
    }
    setSubmitting(false)
  }

  const switchMode = (next: Mode) => {
    setMode(next)
    setError('')
    setForm({ ...form, password: '', confirmation: '' })
  }

  const resetServer = () => {
    // A sign-in that still waits for this server ends there first.
    onDisconnect?.()
    clearServerUrl()
    localStorage.removeItem(tokenKey)
    setServer({ parts: emptyServer, status: 'idle' })
    setForm(emptyForm)
    setError('')
  }

  const signInAgain = async (account: AccountToSwitchTo, message?: string) => {
    askForPassword(account, message)
    const login = await loadRememberedCredentials()
    if (!holdsPasswordOf(login, account)) return
    fillIn({ ...account, password: login.password })
    remembered.setRemember(true)
  }

  const subtitle = () => {
    if (secondFactor) return t('auth.twoFactor.prompt', { username: secondFactor.username })
    if (isRegistering) return t('auth.registerSubtitle')
    return t(isClientMode ? 'auth.subtitleClient' : 'auth.subtitle')
  }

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
                onRequiresReauth={signInAgain}
              />
            </div>
          )}

          {!secondFactor && (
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
          )}

          <form ref={loginForm} onSubmit={submit} className="flex flex-col gap-4">
            {secondFactor ? (
              <Labelled id={`${id}-code`} label={t('auth.twoFactor.codeLabel')} hint={t('auth.twoFactor.codeHint')}>
                <Input
                  id={`${id}-code`}
                  value={code}
                  onChange={(event) => setCode(event.target.value)}
                  placeholder="123456 / xxxxx-xxxxx"
                  autoComplete="one-time-code"
                  inputMode="numeric"
                  autoFocus
                />
              </Labelled>
            ) : (
              <>
                {isClientMode && (
                  <Labelled id={`${id}-server`} label={t('auth.serverAddress')} hint={t('auth.serverHint')}>
                    <ServerAddressField
                      id={`${id}-server`}
                      value={parts}
                      onChange={(next) => {
                        hasTyped.current ||= next.host !== parts.host
                        setServer({ parts: next, status: 'idle' })
                      }}
                      onHostBlur={() => void (parts.host && check())}
                      autoFocus={takesFocus}
                      rightSlot={<ConnectionMark status={status} />}
                    />
                  </Labelled>
                )}
                {isClientMode && (
                  <LanServerList
                    currentHostIsEmpty={!parts.host.trim()}
                    onSelect={(found) => setServer({ parts: found, status: 'idle' })}
                  />
                )}
                <Labelled id={`${id}-username`} label={t('auth.username')}>
                  <Input
                    {...field('username')}
                    placeholder="admin"
                    autoComplete="username"
                    autoCapitalize="none"
                    autoFocus={takesFocus && !isClientMode}
                    required
                  />
                </Labelled>
                {isRegistering && (
                  <>
                    <Labelled id={`${id}-email`} label={t('auth.emailOptional')}>
                      <Input {...field('email')} type="email" autoComplete="email" placeholder="you@example.com" />
                    </Labelled>
                    <Labelled id={`${id}-displayName`} label={t('auth.displayNameOptional')}>
                      <Input
                        {...field('displayName')}
                        autoComplete="name"
                        placeholder={t('auth.displayNamePlaceholder')}
                      />
                    </Labelled>
                  </>
                )}
                <Labelled id={`${id}-password`} label={t('auth.password')}>
                  <PasswordField
                    {...field('password')}
                    autoComplete={isRegistering ? 'new-password' : 'current-password'}
                  />
                </Labelled>
                {isRegistering && (
                  <Labelled id={`${id}-confirmation`} label={t('auth.confirmPassword')}>
                    <PasswordField {...field('confirmation')} autoComplete="new-password" />
                  </Labelled>
                )}
              </>
            )}

            {!secondFactor && !isRegistering && remembered.canKeep && (
              <Checkbox
                checked={remembered.remember}
                onCheckedChange={remembered.setRemember}
                label={t('auth.rememberMe')}
              />
            )}
            {error && (
              <p role="alert" className="break-words text-danger text-sm">
                {error}
              </p>
            )}
            {ugreen.isWaiting && (
              <p role="status" className="flex items-start gap-2 text-secondary text-sm">
                <Spinner className="mt-0.5 size-3.5 shrink-0" />
                {t('auth.ugreenAccess.waiting')}
              </p>
            )}
            <Button
              type="submit"
              size="lg"
              busy={submitting || ugreen.isWaiting}
              disabled={!secondFactor && isIncomplete}
              className="mt-1"
            >
              {t(
                ugreen.isWaiting
                  ? 'auth.ugreenAccess.authorizing'
                  : secondFactor
                    ? 'auth.twoFactor.verifyButton'
                    : isRegistering
                      ? 'auth.registerButton'
                      : 'auth.loginButton',
              )}
            </Button>
            {secondFactor && (
              <Button
                variant="ghost"
                onClick={() => {
                  setSecondFactor(null)
                  setError('')
                }}
              >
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
                <Button variant="ghost" size="sm" onClick={resetServer}>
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

function Labelled({ id, label, hint, children }: { id: string; label: string; hint?: string; children: ReactNode }) {
  return (
    <div className="flex flex-col gap-1.5">
      <label htmlFor={id} className="font-medium text-secondary text-sm">
        {label}
      </label>
      {children}
      {hint && <p className="text-sm text-tertiary">{hint}</p>}
    </div>
  )
}

function PasswordField(props: ComponentProps<typeof Input>) {
  const { t } = useTranslation()
  const [visible, setVisible] = useState(false)
  const label = t(visible ? 'login.hidePassword' : 'login.showPassword')
  return (
    <div className="relative">
      <Input {...props} type={visible ? 'text' : 'password'} placeholder="••••••••" className="w-full pr-9" required />
      <button
        type="button"
        tabIndex={-1}
        aria-label={label}
        title={label}
        onClick={() => setVisible(!visible)}
        className="absolute inset-y-0 right-0 grid w-9 place-items-center text-tertiary hover:text-primary"
      >
        {visible ? <EyeOff className="size-4" /> : <Eye className="size-4" />}
      </button>
    </div>
  )
}

function ConnectionMark({ status }: { status: ConnectionStatus }) {
  if (status === 'checking') return <Spinner className="size-4" />
  if (status === 'ok') return <Check className="size-4 text-success" />
  return status === 'fail' ? <X className="size-4 text-danger" /> : null
}

/** Asked again whenever the server may be another one; until it answers, nothing is closed and no password is hinted at. */
function useRegisterConfig(isClientMode: boolean, status: ConnectionStatus) {
  const [config, setConfig] = useState({ allowRegistration: true, hasUsers: true })
  // biome-ignore lint/correctness/useExhaustiveDependencies: a passed test changes the server
  useEffect(() => {
    let active = true
    void fetchRegisterConfig((isClientMode && getServerUrl()) || undefined).then((answer) => {
      if (!active) return
      const hasUsers = answer.hasUsers === undefined || answer.hasUsers || (answer.userCount ?? 0) > 0
      setConfig({ allowRegistration: answer.allowRegistration, hasUsers })
    })
    return () => {
      active = false
    }
  }, [isClientMode, status])
  return config
}

/** Keeps the field being filled in above a phone's keyboard. */
function useFocusedFieldInView(page: { current: HTMLElement | null }) {
  useEffect(() => {
    let timer: number | undefined
    const scroll = () => {
      window.clearTimeout(timer)
      timer = window.setTimeout(() => {
        const focused = document.activeElement
        const container = page.current
        if (!container || !(focused instanceof HTMLInputElement) || !container.contains(focused)) return
        if (container.scrollHeight <= container.clientHeight) return
        const top = focused.getBoundingClientRect().top - container.getBoundingClientRect().top
        container.scrollTo({ top: container.scrollTop + top - container.clientHeight / 4, behavior: 'smooth' })
      }, 80)
    }
    document.addEventListener('focusin', scroll)
    window.visualViewport?.addEventListener('resize', scroll)
    return () => {
      window.clearTimeout(timer)
      document.removeEventListener('focusin', scroll)
      window.visualViewport?.removeEventListener('resize', scroll)
    }
  }, [page])
}
