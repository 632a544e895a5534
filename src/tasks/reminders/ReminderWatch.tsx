import { useEffect } from 'react'
import { api } from '@/api'
import { getAuthToken } from '@/api/session'
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import { wait } from '@/lib/wait'
import { getOfflineScope, withWindowLock } from '@/offline'
import { canNotify } from './notifications'

const firstDelay = 3000
const pollInterval = 30_000
/** Milliseconds until other windows can read what this one has written to local storage. */
const storageDelay = 1000

/**
 * Checks for due reminders twice a minute. All windows share a lock and the time of the last check, so that each
 * reminder is shown once, and those due since the last visit aren't missed.
 */
export function ReminderWatch(): null {
  useEffect(() => {
    /** Hidden pages only check if they may show system notifications. */
    const poll = () => {
      if (!getAuthToken() || (document.visibilityState === 'hidden' && !canNotify())) return
      withWindowLock('sorna-task-reminders', checkReminders).catch((error) =>
        console.warn('[tasks] reminders not asked for', error),
      )
    }
    const firstTimer = setTimeout(poll, firstDelay)
    const timer = setInterval(poll, pollInterval)
    document.addEventListener('visibilitychange', poll)
    return () => {
      clearTimeout(firstTimer)
      clearInterval(timer)
      document.removeEventListener('visibilitychange', poll)
    }
  }, [])
  return null
}

async function checkReminders(): Promise<void> {
  const key = `sorna-task-reminders-since:${getOfflineScope()}`
  const since = Number(readLocalStorage(key)) || Date.now()
  const answer = await api.getRecentReminders(since).catch(() => null)
  // After a failure the same period is requested again. Timestamps use the server's clock.
  if (!answer) return
  if (answer.reminders?.length) (await import('./notifyReminders')).notifyReminders(answer.reminders)
  writeLocalStorage(key, String(answer.now ?? Date.now()))
  await wait(storageDelay)
}
