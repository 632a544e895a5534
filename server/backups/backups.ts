import { errorTextOf } from '../httpError'
import type { Services } from '../services'
import { createBackupMaker } from './create'
import { createMailer } from './mail'
import { createRestorer } from './restore'
import { createSchedule } from './schedule'
import { createBackupStore } from './store'
import { createWebDavChannel } from './webdav'

type Backups = ReturnType<typeof create>

/** Milliseconds in which the client can fetch the result before the server restarts. */
const restartDelay = 2500
const instances = new WeakMap<Services, Backups>()

/** Returns the same services for each call with the same server. */
export function createBackups(services: Services): Backups {
  const backups = instances.get(services) ?? create(services)
  instances.set(services, backups)
  return backups
}

function create(services: Services) {
  const store = createBackupStore(services)
  const maker = createBackupMaker(services, store)
  const restorer = createRestorer(services, store, maker)
  const mailer = createMailer(services)
  const webDav = createWebDavChannel(services)
  const schedule = createSchedule(services, store, maker, async ({ filename }, { emailOnSuccess, emailTo }) => {
    const backup = await store.find(filename)
    // The backup itself is complete, so a failed channel is only reported.
    const channels = [
      emailOnSuccess && emailTo && mailer.sendAutomaticBackup(emailTo, backup),
      webDav.read().enabled && webDav.read().uploadOnAutoBackup && webDav.upload(backup),
    ]
    const errors = (await Promise.allSettled(channels)).flatMap((result) =>
      result.status === 'rejected' ? result.reason : [],
    )
    for (const error of errors) console.error('A backup was not sent:', error)
    return errors.length > 0 ? errorTextOf(errors[0]) : null
  })
  function restart(): void {
    setTimeout(() => {
      services.settings.restart?.().catch((error) => {
        // The service manager starts the server again, which completes the restore.
        console.error('The server could not begin again:', error)
        process.exit(1)
      })
    }, restartDelay)
  }
  return { store, maker, restorer, mailer, webDav, schedule, restart, stop: schedule.stop }
}
