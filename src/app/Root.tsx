import { TriangleAlert } from 'lucide-react'
import { type ComponentType, StrictMode, useEffect } from 'react'
import { createRoot } from 'react-dom/client'
import { useTranslation } from 'react-i18next'
import { TwoFactorChallengeOverlay } from '@/auth/TwoFactorChallengeOverlay'
import { FormatShortcutInterceptor } from '@/shell/shortcuts'
import { SiteConfigProvider } from '@/shell/site'
import { Button } from '@/ui/Button'
import { EmptyState } from '@/ui/EmptyState'
import { ErrorBoundary } from '@/ui/ErrorBoundary'
import { App } from './App'
import { scheduleSplashRemoval } from './startup/splash'

/** Components that are rendered before `App`, in this order, and stay mounted, even before sign-in. */
const alwaysMounted: readonly ComponentType[] = [PageLanguage, FormatShortcutInterceptor, TwoFactorChallengeOverlay]

export function renderRoot(): void {
  createRoot(document.getElementById('root') as HTMLElement).render(
    <StrictMode>
      <SiteConfigProvider>
        <BootSplashRemover />
        {alwaysMounted.map((Component, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes
          <Component key={index} />
        ))}
        <ErrorBoundary Failed={ApplicationFailed}>
          <App />
        </ErrorBoundary>
      </SiteConfigProvider>
    </StrictMode>,
  )
}

/** Shown if the whole layout fails. Unsent text is stored on the device, and is restored after a reload. */
function ApplicationFailed() {
  const { t } = useTranslation()
  return (
    <main className="grid h-dvh place-items-center bg-bg p-6">
      <EmptyState
        failed
        icon={<TriangleAlert />}
        title={t('app.partFailed.title')}
        action={<Button onClick={() => location.reload()}>{t('app.partFailed.reload')}</Button>}
      />
    </main>
  )
}

declare global {
  interface Window {
    /** The host page's watchdog, which offers a reload if loading takes too long. */
    __SORNA_BOOT_TIMER__?: number
  }
}

function BootSplashRemover() {
  useEffect(() => {
    clearTimeout(window.__SORNA_BOOT_TIMER__)
    scheduleSplashRemoval()
  }, [])
  return null
}

/** Sets the page's `lang`, which screen readers, hyphenation and font selection depend on. */
function PageLanguage() {
  const { i18n } = useTranslation()
  useEffect(() => {
    document.documentElement.lang = i18n.resolvedLanguage ?? 'zh-CN'
  }, [i18n.resolvedLanguage])
  return null
}
