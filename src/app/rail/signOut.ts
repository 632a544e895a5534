/*
 * Saves first, then signs out through the desktop shell or together with the local data, and
 * finally reloads the page or announces the sign-out.
 */
import { broadcastLogout } from '@/api'
import { isServerReachable } from '@/api/routes/site'
import { announce } from '@/lib/events'
import { oneAtATime } from '@/lib/oneAtATime'
import { signOutAndDeleteLocalData } from '@/offline'
import { isDesktopApp } from '@/platform/desktopBridge'
import { saveBeforeLeaving } from '@/shell/saveBeforeLeaving'
import { isClientShell } from '../signIn'

export const signOut = oneAtATime(async () => {
  if (!(await saveBeforeLeaving())) return
  // If the module can't be loaded, null leads to the same branch as in a browser.
  const desktop = isDesktopApp() ? await import('./desktopAccount').catch(() => null) : null
  if (desktop && !(await desktop.isDesktopCloudAccount())) await desktop.leaveLocalAccount()
  else await signOutAndDeleteLocalData(() => broadcastLogout('user_logout'))
  // Offline, a reload would show the browser's error page.
  if (isClientShell() || (await isServerReachable())) location.reload()
  else announce('sorna:signed-out')
})
