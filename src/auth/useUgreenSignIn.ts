import { useEffect, useRef, useState } from 'react'
import { t } from '@/i18n'
import { useLatest } from '@/lib/useLatest'
import { onDesktopEvent } from '@/platform/desktopBridge'
import { isUgreenAccessUrl, openUgreenAccess } from './ugreenAccess'
import './texts'

interface UgreenSignInCallbacks {
  /** The gateway now accepts requests to this server. */
  onReady(serverUrl: string): void
  onFailed(message: string): void
}

/** Follows the shell's sign-in window for the remote access of a NAS. */
export function useUgreenSignIn(callbacks: UgreenSignInCallbacks) {
  const [isWaiting, setWaiting] = useState(false)
  /** A ref, since events may arrive before the next render. They are ignored unless this page has opened the window. */
  const isRunning = useRef(false)
  const latestCallbacks = useLatest(callbacks)

  const begin = async (url: string) => {
    if (isRunning.current) return
    isRunning.current = true
    setWaiting(true)
    try {
      await openUgreenAccess(url)
    } catch (error) {
      console.warn('[login] failed to open UGREEN authentication', error)
      end(() => latestCallbacks.current.onFailed(t('auth.ugreenAccess.openFailed')))
    }
  }

  const end = (notify: () => void) => {
    if (!isRunning.current) return
    isRunning.current = false
    setWaiting(false)
    notify()
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: `end` reads refs only
  useEffect(() => {
    const stops = [
      onDesktopEvent('ugreen:gateway-ready', (detail) => {
        const url = detail?.serverUrl
        if (typeof url === 'string' && isUgreenAccessUrl(url)) end(() => latestCallbacks.current.onReady(url))
      }),
      onDesktopEvent('ugreen:auth-cancelled', () =>
        end(() => latestCallbacks.current.onFailed(t('auth.ugreenAccess.cancelled'))),
      ),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }, [])

  return { isWaiting, begin }
}
