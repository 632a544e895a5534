import { broadcastLogout } from '@/api'
import { t } from '@/i18n'
import { announce } from '@/lib/events'
import { countQueuedWrites } from '@/offline'
import { showConfirmDialog } from '@/shell/feedback'
import type { AppState } from '@/shell/store'
import { hasWaited, taskOffline } from '@/tasks/offline/install'

const longestWait = 4000
const step = 50

/** The open note is saved first. What can't reach the server waits on this device, and the user knows of it. */
export async function signOut(getState: () => AppState): Promise<void> {
  announce('sorna:before-note-switch')
  const deadline = Date.now() + longestWait
  do await new Promise((resolve) => setTimeout(resolve, step))
  while (getState().syncStatus === 'saving' && Date.now() < deadline)

  const tasks = hasWaited() ? ((await taskOffline())?.pending() ?? 0) : 0
  const waiting = countQueuedWrites() + tasks
  if (waiting > 0) {
    const confirmed = await showConfirmDialog({
      title: t('fixed.app.signOut.title'),
      description: t('fixed.app.signOut.text', { count: waiting }),
      confirmText: t('sidebar.logout'),
    })
    if (!confirmed) return
  }
  await broadcastLogout('user_logout')
  location.reload()
}
