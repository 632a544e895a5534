import { broadcastLogout } from '@/api'
import { isDesktopApp } from '@/platform/desktopBridge'
import { saveBeforeLeaving } from '@/shell/saveBeforeLeaving'
import { isDesktopCloudAccount, leaveLocalAccount } from './desktopAccount'

export async function signOut(): Promise<void> {
  if (!(await saveBeforeLeaving())) return
  if (isDesktopApp() && !(await isDesktopCloudAccount())) await leaveLocalAccount()
  else await broadcastLogout('user_logout')
  location.reload()
}
