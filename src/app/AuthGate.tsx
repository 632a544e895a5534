import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { getServerUrl } from '@/api'
import type { User } from '@/api/records'
import { getAuthToken } from '@/api/session'
import { isAccountHistoryAvailable } from '@/auth/hasAccountHistory'
import { takeNewSignIn } from '@/auth/newSignIn'
import { bootstrap, teardown } from '@/offline'
import { hideNativeSplashScreen, isAndroidApp } from '@/platform/nativeApp'
import { hasStoredToken, isGuestPage } from '@/shell/paths'
import { withShortcutHint } from '@/shell/shortcuts'
import { AppProvider } from '@/shell/store'
import { lazyComponent } from '@/ui/lazyComponent'
import { NamedSection } from '@/ui/NamedSection'
import { Spinner } from '@/ui/Spinner'
import { TooltipProvider } from '@/ui/Tooltip'
import { AppLayout } from './layout/AppLayout'
import { Tasks } from './layout/screens'
import { followSignIn, isClientMode, type SignInState, type SignInTracker } from './signIn'
import { loadEditors } from './startup/splash'

/** Lazy, since signed-in users don't need it. */
const LoginPage = lazyComponent(async () => (await import('@/auth/LoginPage')).LoginPage, { Waiting: Verifying })

/** Call at the start, so that the code doesn't have to wait for the texts. */
export function preloadLoginPage(): void {
  // After a failure, the page offers to try again.
  if (!hasStoredToken() && !isGuestPage()) LoginPage.load().catch(() => {})
}

const QuickLoginUnlockScreen = lazyComponent(
  async () => (await import('@/auth/QuickLoginUnlockScreen')).QuickLoginUnlockScreen,
  { Waiting: Verifying },
)

const QuickLoginEnrollPrompt = lazyComponent(
  async () => (await import('@/auth/QuickLoginEnrollPrompt')).QuickLoginEnrollPrompt,
  { isOptional: true },
)

/** Shows the application to signed-in users, and the login page to all others. */
export function AuthGate() {
  const [{ isSignedIn, user }, setSignInState] = useState<SignInState>({ isSignedIn: null, user: null })
  const signIn = useRef<SignInTracker>(null)
  // Only the Android app has quick login. It isn't offered after a refused session: the sign-out has disabled it.
  const [canUnlock, setCanUnlock] = useState(() => isAndroidApp() && !getAuthToken())
  const [newSignIn, setNewSignIn] = useState(() => (isAndroidApp() ? takeNewSignIn() : null))

  useEffect(() => {
    const signInTracker = followSignIn(setSignInState)
    signIn.current = signInTracker
    return signInTracker.stop
  }, [])

  // Saved passwords are sent at once, and must not wait for this code.
  useEffect(() => {
    if (isSignedIn !== false) return
    const timer = setTimeout(preloadFirstPages, 300)
    return () => clearTimeout(timer)
  }, [isSignedIn])

  const wasSignedIn = useRef(false)
  useEffect(() => {
    if (isSignedIn) wasSignedIn.current = true
  }, [isSignedIn])

  const userId = user?.id
  useEffect(() => {
    if (!userId) return
    bootstrap({ id: userId }).catch((error) => console.error('[App] syncBootstrap failed:', error))
    return teardown
  }, [userId])

  useEffect(() => {
    const token = getAuthToken()
    const serverUrl = getServerUrl() || (location.origin.startsWith('http') ? location.origin : '')
    if (!user || !token || !serverUrl || !isAccountHistoryAvailable()) return
    void import('@/auth/accountHistory')
      .then(({ saveAccountHistoryRecord }) => saveAccountHistoryRecord({ serverUrl, token, user }))
      .then((saved) => {
        if (!saved.ok) console.warn('[App] save account login history failed:', saved.error)
      })
      .catch((error) => console.warn('[App] save account login history failed:', error))
  }, [user])

  useEffect(() => {
    if (isSignedIn !== null) void hideNativeSplashScreen()
  }, [isSignedIn])

  if (isSignedIn === null) return <Verifying />
  if (isSignedIn) {
    return (
      <AppProvider>
        <TooltipProvider formatText={withShortcutHint}>
          <NamedSection id="AppLayout">
            <AppLayout />
          </NamedSection>
          {newSignIn && <QuickLoginEnrollPrompt {...newSignIn} onClose={() => setNewSignIn(null)} />}
        </TooltipProvider>
      </AppProvider>
    )
  }
  const accept = (token: string, account: User) => signIn.current?.accept(token, account)
  if (canUnlock) {
    return (
      <QuickLoginUnlockScreen
        onSettled={(_, session) => (session ? accept(session.token, session.user) : setCanUnlock(false))}
      />
    )
  }
  const isClient = isClientMode()
  return (
    <LoginPage
      onLogin={(token, account) => {
        if (isAndroidApp()) setNewSignIn({ token, username: account.username })
        accept(token, account)
      }}
      onAccountLogin={accept}
      isClientMode={isClient}
      isUnexpected={wasSignedIn.current}
      onDisconnect={isClient ? () => signIn.current?.disconnect() : undefined}
    />
  )
}

/** While the user enters the password: what they may open right after it. */
async function preloadFirstPages(): Promise<void> {
  // After a failure, the page offers to try again.
  await Tasks.load().catch(() => {})
  await loadEditors()
}

function Verifying() {
  const { t } = useTranslation()
  return (
    <div role="status" className="flex h-dvh flex-col items-center justify-center gap-3 bg-bg text-tertiary">
      <Spinner className="size-5" />
      {t('auth.verifying')}
    </div>
  )
}
