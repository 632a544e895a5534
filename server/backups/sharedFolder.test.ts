/*
 * Runs test servers on a shared backup folder, and checks which files they make and delete. The
 * mocked schedule module still creates real schedules, but keeps them by data folder, so that
 * `start` can configure a server's schedule and `tick` can run it directly. The date moves only
 * when a test sets it, which decides when the next backup is due.
 */
import { cpSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import SqliteDatabase from 'better-sqlite3'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startTestServer, type TestServer } from '../tests/testServer'
import type { createSchedule } from './schedule'

type Schedule = ReturnType<typeof createSchedule>

/** By data folder. */
const { schedules } = vi.hoisted(() => ({ schedules: new Map<string, Schedule>() }))
// Vitest moves this call above the imports, so the map must come from `vi.hoisted` to exist by
// then.
vi.mock('./schedule', async (original) => {
  const real = await original<{ createSchedule: typeof createSchedule }>()
  return {
    ...real,
    createSchedule: (...[services, ...rest]: Parameters<typeof createSchedule>) => {
      const schedule = real.createSchedule(services, ...rest)
      schedules.set(services.settings.dataFolder, schedule)
      return schedule
    },
  }
})

const hour = 3_600_000
let folder: string
const servers: TestServer[] = []
const backups = () => readdirSync(folder).filter((name) => !name.startsWith('.'))

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'sorna-shared-'))
  // Only `Date` stands still. Timers stay real, so that the servers' asynchronous work isn't held
  // up.
  vi.useFakeTimers({ toFake: ['Date'] })
})
afterEach(async () => {
  vi.useRealTimers()
  // `splice(0)` also empties the list, so that the next test starts without servers.
  await Promise.all(servers.splice(0).map(({ close }) => close()))
  rmSync(folder, { recursive: true })
})

/** A server that backs up into the shared folder every hour, and keeps two backups. */
async function start(dataFolder?: string) {
  const server = await startTestServer({ backupFolder: folder, ...(dataFolder && { dataFolder }) })
  servers.push(server)
  const schedule = schedules.get(dataFolder ?? server.dataFolder) as Schedule
  schedule.write({ ...schedule.read(), enabled: true, intervalHours: 1, keepCount: 2 })
  return {
    server,
    /** Returns the names of the backups that this made. */
    async tick() {
      const before = backups()
      await schedule.tick()
      // A tick catches its own errors, so a failed backup would otherwise go unnoticed here.
      expect(schedule.readFailures().reason).toBeNull()
      return backups().filter((name) => !before.includes(name))
    },
  }
}

test('servers that share a folder back up in the same millisecond, and delete only their own backups', async () => {
  const [first, second] = [await start(), await start()]
  // Both see the same time. Whoever finds the file name taken moves on by a millisecond.
  await Promise.all([first.tick(), second.tick()])
  expect(backups()).toHaveLength(2)
  const made: string[] = []
  for (let round = 0; round < 3; round += 1) {
    vi.setSystemTime(Date.now() + hour)
    made.push(...(await first.tick()))
  }
  expect(made).toHaveLength(3)
  // The first server made four backups and kept its last two. The third file belongs to the second
  // server.
  expect(backups()).toHaveLength(3)
  expect(backups()).toEqual(expect.arrayContaining(made.slice(1)))
  expect(await second.tick()).toHaveLength(1)
  expect(backups()).toHaveLength(4)
})

test('a backup deletes what killed servers left, but no files of others that may still be in progress', async () => {
  const { tick } = await start()
  const now = Date.now() / 1000
  for (const [name, date] of [
    ['.making-elsewhere', now - 60],
    ['.making-until-the-server-was-killed', now - 4000],
    ['film.part', now - 90_000],
  ] as const) {
    writeFileSync(join(folder, name), '')
    // Takes seconds, not milliseconds. The hidden file from 4000 seconds ago counts as abandoned,
    // the one from 60 seconds ago doesn't, and `film.part` stays although it is 25 hours old.
    utimesSync(join(folder, name), date, date)
  }
  await tick()
  expect(readdirSync(folder).filter((name) => !name.endsWith('.bak'))).toEqual(['.making-elsewhere', 'film.part'])
})

test('a server with a copied data folder makes backups of its own', async () => {
  const original = await start()
  await original.tick()
  await original.server.stop()
  const copy = mkdtempSync(join(tmpdir(), 'sorna-copied-'))
  cpSync(original.server.dataFolder, copy, { recursive: true })
  const [first, second] = [await start(original.server.dataFolder), await start(copy)]
  // The copied list of own backups includes the first backup, so both servers count the hour from
  // it.
  vi.setSystemTime(Date.now() + hour)
  expect(await first.tick()).toHaveLength(1)
  expect(await second.tick()).toHaveLength(1)
  rmSync(copy, { recursive: true })
})

test('after the update from a version without a list of own backups, a server deletes none in a shared folder', async () => {
  const { server, tick } = await start()
  await tick()
  const made = backups()
  await server.stop()
  const db = new SqliteDatabase(join(server.dataFolder, 'sorna-note.db'))
  db.exec("DELETE FROM settings WHERE key = 'backup.directory.own'")
  db.close()
  const updated = await start(server.dataFolder)
  // Three rounds exceed the two backups to keep, so the server does delete some, but only newer
  // ones of its own.
  for (let turn = 0; turn < 3; turn += 1) {
    vi.setSystemTime(Date.now() + hour)
    await updated.tick()
  }
  expect(backups()).toEqual(expect.arrayContaining(made))
})
