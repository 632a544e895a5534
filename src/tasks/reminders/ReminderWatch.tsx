import { useEffect } from 'react'
import { api } from '@/api'
import { getAuthToken } from '@/api/session'
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import { wait } from '@/lib/wait'
import { getOfflineScope, withWindowLock } from '@/offline'
import { canNotify } from './notifications'

const firstDelay = 3000
const pollEvery = 30_000
/** By then, the other windows read what this one has written. */
const writtenDelay = 1000

/**
 * Always there: asks twice a minute what has come due, whatever is on the screen. All windows share one question, so each
 * notice comes once; and it goes on where the last visit ended, so nothing is missed in between.
 */
export function ReminderWatch(): null {
  useEffect(() => {
    /** Out of sight, only the system's own notices are seen. */
    const poll = () => {
      if (!getAuthToken() || (document.visibilityState === 'hidden' && !canNotify())) return
      withWindowLock('sorna-task-reminders', ask).catch((error) =>
        console.warn('[tasks] reminders not asked for', error),
      )
    }
    const first = setTimeout(poll, firstDelay)
    const timer = setInterval(poll, pollEvery)
    document.addEventListener('visibilitychange', poll)
    return () => {
      clearTimeout(first)
      clearInterval(timer)
      document.removeEventListener('visibilitychange', poll)
    }
  }, [])
  return null
}

async function ask(): Promise<void> {
  const key = `sorna-task-reminders-since:${getOfflineScope()}`
  const since = Number(readLocalStorage(key)) || Date.now()
  const answer = await api.getRecentReminders(since).catch(() => null)
  // After a failure the same stretch is asked for again. The server's clock counts, not this device's.
  if (!answer) return
  if (answer.reminders?.length) (await import('./notifyReminders')).notifyReminders(answer.reminders)
  writeLocalStorage(key, String(answer.now ?? Date.now()))
  await wait(writtenDelay)
}
