import { broadcastLogout } from '@/api'
import { saveBeforeLeaving } from '@/shell/saveBeforeLeaving'

export async function signOut(): Promise<void> {
  if (!(await saveBeforeLeaving())) return
  await broadcastLogout('user_logout')
  location.reload()
}
