import { errorTextOf } from '../refusal'
import type { Services } from '../services'
import { createBackupMaker } from './create'
import { createMailer } from './mail'
import { createRestorer } from './restore'
import { createSchedule } from './schedule'
import { createBackupStore } from './store'
import { createWebDavChannel } from './webdav'

type Backups = ReturnType<typeof create>

/** Time for the page to fetch the answer before the server begins again. */
const restartDelay = 2500
const made = new WeakMap<Services, Backups>()

/** Everything about backups, once for each running server. */
export function createBackups(services: Services): Backups {
  const known = made.get(services) ?? create(services)
  made.set(services, known)
  return known
}

function create(services: Services) {
  const store = createBackupStore(services)
  const maker = createBackupMaker(services, store)
  const restorer = createRestorer(services, store, maker)
  const mailer = createMailer(services)
  const webDav = createWebDavChannel(services)
  const schedule = createSchedule(services, store, maker, async ({ filename }, { emailOnSuccess, emailTo }) => {
    const backup = await store.find(filename)
    // The backup is good, wherever it doesn't arrive.
    const channels = [
      emailOnSuccess && emailTo && mailer.report(emailTo, backup),
      webDav.read().enabled && webDav.read().uploadOnAutoBackup && webDav.upload(backup),
    ]
    const failed = (await Promise.allSettled(channels)).flatMap((end) => (end.status === 'rejected' ? end.reason : []))
    for (const error of failed) console.error('A backup was not sent:', error)
    return failed.length > 0 ? errorTextOf(failed[0]) : null
  })
  function restart(): void {
    setTimeout(() => {
      services.settings.restart?.().catch((error) => {
        // Whoever keeps the server running starts it again, and the change is finished then.
        console.error('The server could not begin again:', error)
        process.exit(1)
      })
    }, restartDelay)
  }
  return { store, maker, restorer, mailer, webDav, schedule, restart, stop: schedule.stop }
}
