/*
 * Chooses what the page shows: a public space, a shared note or notebook, the notice that the web
 * interface is disabled, or the app behind its sign-in. The address decides between guest pages
 * and the app, and a setting loaded from the server can replace all but public spaces with the
 * notice. Guest pages are rendered without user preferences and sign-in, but share the theme,
 * dialogs and toasts.
 */
import { MonitorOff } from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import { UserPreferencesProvider } from '@/auth/UserPreferencesProvider'
import { whenIdle } from '@/lib/whenIdle'
import { isDesktopApp } from '@/platform/desktopBridge'
import { DialogHost, DialogView, ToastStack } from '@/shell/feedback'
import { getAppPath, matchPublicRoute, matchShareRoute } from '@/shell/paths'
import { ThemeProvider } from '@/shell/theme'
import { EmptyState } from '@/ui/EmptyState'
import { lazyComponent } from '@/ui/lazyComponent'
import { TooltipProvider } from '@/ui/Tooltip'
import { loadOverlays } from '@/ui/useOverlays'
import { AuthGate } from './AuthGate'
import { isClientShell } from './signIn'

/**
 * Guest pages are loaded on demand, so visitors of the normal app don't download them.
 */
const SharedNoteRoute = lazyComponent(async () => (await import('@/share/guest/GuestNamePrompt')).SharedNoteRoute)
const NotebookShareJoinPage = lazyComponent(
  async () => (await import('@/share/notebook/JoinPage')).NotebookShareJoinPage,
)
const PublicSpaceRoute = lazyComponent(async () => (await import('@/share/public/PublicSpaceRoute')).PublicSpaceRoute)

const DesktopUpdateManager = lazyComponent(
  async () => (await import('@/settings/updates/DesktopUpdateManager')).DesktopUpdateManager,
  { isOptional: true },
)

export function App() {
  useOverlayPreload()
  const isWebUiDisabled = useIsWebUiDisabled()
  const publicPath = matchPublicRoute(getAppPath())
  // Public spaces stay reachable while the web interface is disabled, but share links don't. The
  // hooks above must stay before this return, since React needs the same hooks in each render.
  if (isWebUiDisabled && !publicPath.matched) return <WebUiDisabledPage />
  // A public route wins over a share route. If neither matches, `guestPage` is empty and the app
  // itself is rendered.
  const guestPage = publicPath.matched ? <PublicSpaceRoute token={publicPath.token} /> : renderSharePage()
  return (
    <ThemeProvider>
      <DialogHost>
        {guestPage ? (
          <TooltipProvider>{guestPage}</TooltipProvider>
        ) : (
          <UserPreferencesProvider>
            <AuthGate />
            {isDesktopApp() && <DesktopUpdateManager />}
          </UserPreferencesProvider>
        )}
        <ToastStack />
      </DialogHost>
    </ThemeProvider>
  )
}

/** Preloads menus and dialogs right after the start, so that they work even if the connection is lost. */
function useOverlayPreload(): void {
  useEffect(() => {
    const load = () => {
      // If this fails, they load when they are opened.
      Promise.all([loadOverlays(), DialogView.load()]).catch(() => {})
    }
    // The result of `whenIdle` is returned to React, which runs it as the cleanup on unmount.
    return whenIdle(load, 500)
  }, [])
}

function renderSharePage(): ReactNode {
  const shareRoute = matchShareRoute(location.pathname)
  if (shareRoute?.kind === 'note') return <SharedNoteRoute shareToken={shareRoute.token} />
  // Without a match this passes on the empty value of `shareRoute`. Any kind other than 'note' is
  // treated as a notebook.
  return shareRoute && <NotebookShareJoinPage token={shareRoute.token} />
}

/** Whether an administrator has disabled the web interface. Always false in the desktop and phone apps. */
function useIsWebUiDisabled(): boolean {
  // Starts as false, so the app is rendered without waiting for the setting and is replaced by the
  // notice if the answer says so.
  const [isDisabled, setDisabled] = useState(false)
  useEffect(() => {
    if (isClientShell()) return
    let isCurrent = true
    // An answer that arrives after the cleanup is dropped, so a discarded effect can't change the
    // state.
    void isWebUiEnabled().then((enabled) => isCurrent && setDisabled(!enabled))
    return () => {
      isCurrent = false
    }
  }, [])

  return isDisabled
}

async function isWebUiEnabled(): Promise<boolean> {
  try {
    const settings = await api.getSiteSettingsPublic()
    // The setting is a string. Only exactly 'false' disables the interface, so a missing value
    // leaves it enabled.
    return settings.web_ui_enabled !== 'false'
  } catch {
    return true // The web interface stays available if the setting can't be loaded.
  }
}

/**
 * Needs its own ThemeProvider, because `App` returns this page before it renders the shared one.
 */
function WebUiDisabledPage() {
  const { t } = useTranslation()
  return (
    <ThemeProvider>
      <main className="grid h-dvh place-items-center bg-surface p-6">
        <EmptyState
          icon={<MonitorOff />}
          title={<h1 className="text-lg text-primary">{t('app.webDisabled.title')}</h1>}
          description={t('app.webDisabled.text')}
          className="w-full max-w-sm rounded-window border border-line bg-bg"
        />
      </main>
    </ThemeProvider>
  )
}
