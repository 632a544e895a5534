/*
 * Runs the real schedule on an in-memory database, with a fake clock, backup maker and store. The
 * maker and the store share one list of backups, and the `disk` switches make either of them, or
 * the sending, fail. The tests move the clock with `at`, which runs one tick and returns the names
 * left in the list. Failures are read from the stored settings, since a tick catches them itself.
 */
import SqliteDatabase from 'better-sqlite3'
import { expect, test } from 'vitest'
import type { BackupEntry } from '@/api/routes/admin'
import { migrate } from '../data/db'
import { migrations } from '../data/migrations'
import type { LocalizedText } from '../httpError'
import type { Services } from '../services'
import type { BackupMaker } from './create'
import { createSchedule, defaultSchedule } from './schedule'
import type { BackupStore } from './store'

/** A schedule with a mocked clock and backup maker. */
function start(settings: Partial<typeof defaultSchedule>) {
  const db = new SqliteDatabase(':memory:')
  migrate(db, migrations)
  const made: BackupEntry[] = []
  const disk = { isThere: true, isAppendOnly: false, sendError: null as LocalizedText | null }
  let now = new Date()
  const maker = {
    isLocked: () => false,
    async make() {
      if (!disk.isThere) throw new Error('no disk')
      const backup = {
        filename: `auto-${made.length}.bak`,
        type: 'db-only',
        createdAt: now.toISOString(),
      } as BackupEntry
      // Newest first, as the schedule expects: it takes the first match as the last backup, and
      // prunes from the end.
      made.unshift(backup)
      return backup
    },
  } as unknown as BackupMaker
  const store = {
    listOwn: async () => (disk.isThere ? [...made] : []),
    remove: async (filename: string) => {
      if (disk.isAppendOnly) throw new Error('not permitted')
      made.splice(
        made.findIndex((one) => one.filename === filename),
        1,
      )
    },
  } as unknown as BackupStore
  const schedule = createSchedule({ db } as Services, store, maker, async () => disk.sendError)
  // Stops the timer that ticks every minute, so that only `at` runs the schedule.
  schedule.stop()
  schedule.write({ ...defaultSchedule, enabled: true, ...settings })
  return {
    schedule,
    disk,
    /** Runs the schedule at this time (day and time of March 2026). Returns the names of all backups, newest first. */
    async at(time: string) {
      // Without a zone this is local time, like the due time made from `dailyAt`.
      now = new Date(`2026-03-${time}:00`)
      await schedule.tick(now)
      return made.map(({ filename }) => filename).join(' ')
    },
  }
}

test('counts the interval from the last automatic backup, and deletes the oldest ones', async () => {
  const { at } = start({ intervalHours: 6, keepCount: 2 })
  expect(await at('01T10:00')).toBe('auto-0.bak')
  // One minute short of six hours since 10:00. At 16:00 the interval is reached exactly, which is
  // enough.
  expect(await at('01T15:59')).toBe('auto-0.bak')
  expect(await at('01T16:00')).toBe('auto-1.bak auto-0.bak')
  expect(await at('01T22:00')).toBe('auto-2.bak auto-1.bak')
})

test('makes daily backups at their time only, also the first one', async () => {
  const { at } = start({ mode: 'daily', dailyAt: '03:00' })
  // Seven hours past 03:00, outside the ten minutes in which a daily backup may start.
  expect(await at('01T10:00')).toBe('')
  expect(await at('02T03:00')).toBe('auto-0.bak')
  expect(await at('02T03:01')).toBe('auto-0.bak')
  expect(await at('03T03:00')).toBe('auto-1.bak auto-0.bak')
})

test('a changed time of day applies today if it is still to come', async () => {
  const { schedule, at } = start({ mode: 'daily', dailyAt: '03:00' })
  expect(await at('01T03:00')).toBe('auto-0.bak')
  const change = (dailyAt: string) => schedule.write({ ...schedule.read(), dailyAt }, new Date('2026-03-01T10:00:00'))
  // Already past at 10:00, so today counts as done. Otherwise 10:01 would be due, six minutes
  // after 09:55.
  change('09:55')
  expect(await at('01T10:01')).toBe('auto-0.bak')
  change('15:00')
  expect(await at('01T15:00')).toBe('auto-1.bak auto-0.bak')
})

test('ignores backups that are dated in the future', async () => {
  const { at } = start({ intervalHours: 6 })
  expect(await at('20T10:00')).toBe('auto-0.bak')
  // The backup of the 20th doesn't count as the last one, so there is none and a backup is due at
  // once.
  expect(await at('01T10:00')).toBe('auto-1.bak auto-0.bak')
  expect(await at('01T11:00')).toBe('auto-1.bak auto-0.bak')
})

test('retries a failed daily backup after an hour, at any time of day', async () => {
  const { schedule, disk, at } = start({ mode: 'daily', dailyAt: '03:00' })
  disk.isThere = false
  await at('01T03:00')
  await at('01T03:01')
  expect(schedule.readFailures()).toMatchObject({ count: 1, reason: { en: 'no disk' } })
  disk.isThere = true
  // The failure at 03:00 blocks attempts until 04:00. The retry then ignores the ten-minute
  // window.
  expect(await at('01T03:59')).toBe('')
  expect(await at('01T04:00')).toBe('auto-0.bak')
  expect(schedule.readFailures().count).toBe(0)
  expect(await at('01T04:01')).toBe('auto-0.bak')
})

test('a daily backup is not made again because an old one could not be deleted', async () => {
  const { schedule, disk, at } = start({ mode: 'daily', dailyAt: '03:00', keepCount: 1 })
  await at('01T03:00')
  disk.isAppendOnly = true
  disk.sendError = { en: 'no mail', zh: '' }
  expect(await at('02T03:00')).toBe('auto-1.bak auto-0.bak')
  expect(schedule.readFailures()).toMatchObject({ reason: { en: 'not permitted' }, notSent: { en: 'no mail' } })
  // `make` succeeded before the deletion failed, so no retry is pending when the pause ends at
  // 04:00.
  expect(await at('02T05:00')).toBe('auto-1.bak auto-0.bak')
})
