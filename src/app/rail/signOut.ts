import { broadcastLogout } from '@/api'
import { oneAtATime } from '@/lib/oneAtATime'
import { leaveDevice } from '@/offline'
import { isDesktopApp } from '@/platform/desktopBridge'
import { saveBeforeLeaving } from '@/shell/saveBeforeLeaving'

export const signOut = oneAtATime(async () => {
  if (!(await saveBeforeLeaving())) return
  const desktop = isDesktopApp() ? await import('./desktopAccount').catch(() => null) : null
  if (desktop && !(await desktop.isDesktopCloudAccount())) await desktop.leaveLocalAccount()
  else await leaveDevice(() => broadcastLogout('user_logout'))
  location.reload()
})
