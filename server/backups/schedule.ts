import type { AutoBackupSettings, BackupEntry } from '@/api/routes/admin'
import { readSetting, writeSetting } from '../data/siteSettings'
import { errorTextOf, type LocalizedText } from '../httpError'
import { parseStoredJson } from '../requests/json'
import type { Services } from '../services'
import type { BackupMaker } from './create'
import { type BackupStore, isDatedInFuture } from './store'

interface Failures {
  count: number
  reason: LocalizedText | null
  /** The error if the last automatic backup was made, but could not be sent. */
  notSent?: LocalizedText | null
}

const scheduleSetting = 'backup.schedule'
const failureSetting = 'backup.failures'

export const defaultSchedule: AutoBackupSettings = {
  enabled: false,
  intervalHours: 24,
  mode: 'interval',
  dailyAt: '03:00',
  keepCount: 15,
  emailOnSuccess: false,
  emailTo: '',
}

const minute = 60_000
const hour = 60 * minute

/**
 * Makes automatic backups. Checks every minute whether one is due, since timers longer than 24 days fire immediately.
 * The interval counts from the last automatic backup, not from the start of the server. `sendBackup` sends a new backup
 * through the configured channels and returns the error, or null.
 */
export function createSchedule(
  { db }: Services,
  store: BackupStore,
  maker: BackupMaker,
  sendBackup: (backup: BackupEntry, schedule: AutoBackupSettings) => Promise<LocalizedText | null>,
) {
  function read(): AutoBackupSettings {
    return {
      ...defaultSchedule,
      ...parseStoredJson<Partial<AutoBackupSettings>>(readSetting(db, scheduleSetting, '{}')),
    }
  }

  const readFailures = () => parseStoredJson<Failures>(readSetting(db, failureSetting, '{"count":0,"reason":null}'))
  const storeFailures = (next: Failures) => writeSetting(db, failureSetting, JSON.stringify(next))

  /** Earliest time of the next attempt, an hour after a failure. */
  let notBefore = 0
  let lastDailyRun: string | undefined
  /** The last daily backup wasn't made, and is retried at any time of day. */
  let isRetryPending = false

  /** A changed time of day applies today if it is still to come. */
  function write(schedule: AutoBackupSettings, now = new Date()): void {
    const { dailyAt, mode } = read()
    if (schedule.dailyAt !== dailyAt || schedule.mode !== mode) {
      lastDailyRun = now < dueTimeOn(now, schedule.dailyAt) ? undefined : now.toDateString()
    }
    writeSetting(db, scheduleSetting, JSON.stringify(schedule))
  }

  async function findLastAutomaticBackup(now: Date): Promise<BackupEntry | undefined> {
    return (await store.listOwn()).find(
      (backup) => backup.filename.startsWith('auto-') && !isDatedInFuture(backup, now),
    )
  }

  async function isDue(schedule: AutoBackupSettings, now: Date): Promise<boolean> {
    const isPausedAfterFailure = now.getTime() < notBefore && notBefore - now.getTime() <= hour
    if (!schedule.enabled || maker.isLocked() || isPausedAfterFailure) return false
    const last = await findLastAutomaticBackup(now)
    const lastAt = last ? Date.parse(last.createdAt) : 0
    if (schedule.mode === 'interval') return now.getTime() - lastAt >= schedule.intervalHours * hour
    return isRetryPending || (isDailyDue(schedule.dailyAt, now, lastAt) && lastDailyRun !== now.toDateString())
  }

  async function tick(now = new Date()): Promise<void> {
    const schedule = read()
    if (!(await isDue(schedule, now))) return
    if (schedule.mode === 'daily') lastDailyRun = now.toDateString()
    isRetryPending = true
    try {
      const backup = await maker.make('db-only', 'auto')
      isRetryPending = false
      storeFailures({ count: 0, reason: null })
      storeFailures({ count: 0, reason: null, notSent: await sendBackup(backup, schedule) })
      await prune(schedule.keepCount)
    } catch (error) {
      notBefore = now.getTime() + hour
      const before = readFailures()
      storeFailures({ ...before, count: before.count + 1, reason: errorTextOf(error) })
      console.error('The automatic backup failed:', error)
    }
  }

  /** Deletes the oldest automatic backups of the database. Always keeps the newest one. */
  async function prune(keepCount: number): Promise<void> {
    const automatic = (await store.listOwn()).filter(
      ({ filename, type }) => filename.startsWith('auto-') && type === 'db-only',
    )
    for (const { filename } of automatic.slice(Math.max(1, keepCount))) await store.remove(filename)
  }

  const timer = setInterval(() => {
    tick().catch((error) => console.error('The backup schedule could not be read:', error))
  }, minute)
  timer.unref()

  return { read, write, readFailures, storeFailures, prune, tick, stop: () => clearInterval(timer) }
}

function dueTimeOn(day: Date, dailyAt: string): Date {
  const [hours = 0, minutes = 0] = dailyAt.split(':').map(Number)
  const due = new Date(day)
  due.setHours(hours, minutes, 0, 0)
  return due
}

/** Up to ten minutes after today's time, if there was no backup since. A server that starts later waits a day. */
function isDailyDue(dailyAt: string, now: Date, lastAt: number): boolean {
  const due = dueTimeOn(now, dailyAt)
  const delay = now.getTime() - due.getTime()
  return delay >= 0 && delay < 10 * minute && lastAt < due.getTime()
}
