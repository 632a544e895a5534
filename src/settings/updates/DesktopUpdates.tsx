import { useEffect, useState } from 'react'
import { isDesktopApp } from '@/platform/desktopBridge'
import { onFirstUse } from '@/ui/onFirstUse'

const DesktopUpdateManager = onFirstUse(async () => (await import('./DesktopUpdateManager')).DesktopUpdateManager)

/** A browser has nothing to update. */
export function DesktopUpdates() {
  const [isLoaded, setLoaded] = useState(false)
  useEffect(() => {
    // Without it there are no updates until the next start; the page has nothing to say of that.
    if (isDesktopApp()) DesktopUpdateManager.load().then(() => setLoaded(true), console.error)
  }, [])
  return isLoaded && <DesktopUpdateManager />
}
