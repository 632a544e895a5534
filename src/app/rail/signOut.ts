import { broadcastLogout } from '@/api'
import { isDesktopApp } from '@/platform/desktopBridge'
import { saveBeforeLeaving } from '@/shell/saveBeforeLeaving'

export async function signOut(): Promise<void> {
  if (!(await saveBeforeLeaving())) return
  const desktop = isDesktopApp() ? await import('./desktopAccount').catch(() => null) : null
  if (desktop && !(await desktop.isDesktopCloudAccount())) await desktop.leaveLocalAccount()
  else await broadcastLogout('user_logout')
  location.reload()
}
