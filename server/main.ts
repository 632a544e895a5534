/*
 * Starts the server with settings from environment variables. The constants at the top read them
 * once, before anything else runs, and the functions below share them. An unusable port, release
 * address or proxy entry ends the process before `startServer` is called, while a bad public
 * origin or an absent backup folder only causes a warning. Once started, the program asks its own
 * routes for the registration state and the title, prints where to open it, announces itself if
 * other machines can connect, and then waits for a signal. An error thrown on the way is turned
 * into a sentence for the user and exit code 1.
 */
import { existsSync, statSync } from 'node:fs'
import { networkInterfaces } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import type { SiteSettings } from '@/api/records'
import { formatBytes } from '@/lib/formatBytes'
import { normalizePublicOrigin } from '@/lib/webOrigin'
import { freeBytes } from './data/freeBytes'
import { addLogTimestamps } from './log'
import { isIpRange } from './network/clientOrigin'
import { defaultAdminPassword } from './services'
import { startServer } from './startServer'

interface Registration {
  hasUsers: boolean
  allowRegistration: boolean
}

/**
 * `||` instead of `??` makes an empty variable count as unset. Text such as `80a` becomes NaN,
 * which the integer check below refuses.
 */
const port = Number(process.env.SORNA_PORT || 3001)
const host = process.env.SORNA_HOST || '127.0.0.1'
const dataFolder = resolve(process.env.SORNA_DATA || 'data')
/** Whether other machines can connect. */
const isReachableRemotely = !['127.0.0.1', 'localhost', '::1'].includes(host)
const isOnAllAddresses = host === '0.0.0.0' || host === '::'
/** Set by tests, which build their own client. */
const clientFolder = process.env.SORNA_CLIENT
const adminPassword = process.env.SORNA_ADMIN_PASSWORD || defaultAdminPassword
/** `SORNA_ADMIN_PASSWORD` is only read at the first start. */
const isFirstStart = !existsSync(join(dataFolder, 'sorna-note.db'))
const releaseUrl = process.env.SORNA_RELEASES || undefined
const publicWebOrigin = process.env.PUBLIC_WEB_ORIGIN
const backupFolder = process.env.SORNA_BACKUPS ? resolve(process.env.SORNA_BACKUPS) : undefined
const trustedProxies = (process.env.SORNA_TRUSTED_PROXIES ?? '').split(/[\s,]+/).filter(Boolean)
const enablesWebUi = process.env.SORNA_WEB_UI === 'on'

if (!Number.isInteger(port) || port < 1 || port > 65_535) {
  exitWithError(`SORNA_PORT isn't a port number: ${process.env.SORNA_PORT}`)
}

// `URL.canParse` alone would also accept schemes such as `file:`, hence the second test.
if (releaseUrl && !(URL.canParse(releaseUrl) && /^https?:/i.test(releaseUrl))) {
  exitWithError(`SORNA_RELEASES isn't a web address: ${releaseUrl}`)
}

if (publicWebOrigin && !normalizePublicOrigin(publicWebOrigin)) {
  console.warn(
    `PUBLIC_WEB_ORIGIN isn't a web address, such as https://notes.example.com, and is ignored: ${publicWebOrigin}`,
  )
}

if (backupFolder && !existsSync(backupFolder)) {
  console.warn(
    `SORNA_BACKUPS is a folder that doesn't exist, so no backups can be made there: ${backupFolder}. Create the folder, or mount its disk.`,
  )
}

for (const proxy of trustedProxies)
  if (!isIpRange(proxy)) exitWithError(`SORNA_TRUSTED_PROXIES contains neither an address nor a network: ${proxy}`)

addLogTimestamps()

try {
  const server = await startServer(
    {
      dataFolder,
      adminPassword,
      releaseUrl,
      publicWebOrigin,
      trustedProxies,
      enablesWebUi,
      backupFolder,
      storage: readStorageSettings(process.env),
      ...(clientFolder && { clientFolder }),
    },
    { port, host },
  )
  // `inject` needs no network connection, so this works whatever address the server listens on.
  printStartMessage((await server.app.inject('/api/auth/register/config')).json<Registration>())
  const { site_title: title } = (await server.app.inject('/api/settings')).json<SiteSettings>()
  // For a loopback host, the empty object leaves `announceServer` undefined, and the optional
  // calls below do nothing.
  const { announceServer } = isReachableRemotely ? await import('./network/announce') : {}
  const withdrawAnnouncement = announceServer?.({ host, port, title })
  // For `scripts/keepRunning.mjs`.
  process.send?.('running')
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    // The process ends only when the server is closed and the announcement withdrawn, so clients
    // don't keep an entry for a server that is gone.
    process.once(signal, () => void Promise.all([server.close(), withdrawAnnouncement?.()]).then(() => process.exit(0)))
  }
} catch (error) {
  exitWithError(describeStartError(error as NodeJS.ErrnoException))
}

/** Not validated here: the storage settings page names missing values. */
function readStorageSettings(env: NodeJS.ProcessEnv) {
  const { SORNA_STORAGE_ENDPOINT: endpoint = '', SORNA_STORAGE_BUCKET: bucket = '' } = env
  // One of the two values is enough to pass the settings on, so a half-filled configuration still
  // reaches the settings page.
  if (!endpoint && !bucket) return undefined
  return {
    endpoint,
    bucket,
    region: env.SORNA_STORAGE_REGION || 'auto',
    prefix: env.SORNA_STORAGE_PREFIX ?? '',
    accessKeyId: env.SORNA_STORAGE_KEY_ID ?? '',
    secretAccessKey: env.SORNA_STORAGE_SECRET ?? '',
  }
}

function printStartMessage({ hasUsers, allowRegistration }: Registration): void {
  // A server bound to one remote address doesn't answer on localhost, so the message has to show
  // that address instead.
  const isOnOneAddress = isReachableRemotely && !isOnAllAddresses
  const address = (name: string) => `http://${name.includes(':') ? `[${name}]` : name}:${port}`
  const lines = [
    // During development, Vite serves the client and prints its own address.
    [
      'Address',
      process.env.SORNA_DEV ? `${address('localhost')} (API only)` : address(isOnOneAddress ? host : 'localhost'),
    ],
    ...(isReachableRemotely ? networkAddresses().map((name) => ['On phones', address(name)]) : []),
    ['Data folder', dataFolder],
    ['Sign in', signInHint(hasUsers)],
    ...(allowRegistration ? [['Registration', 'open: anyone who can open this address can create an account']] : []),
  ]
  // The longest label, `Registration`, has 12 characters, so 13 columns leave a space before its
  // value.
  console.log(
    `\nsorna-note is running.\n${lines.map(([name = '', value]) => `  ${name.padEnd(13)}${value}`).join('\n')}\n`,
  )
}

function signInHint(hasUsers: boolean): string {
  if (!hasUsers) return `admin / ${defaultAdminPassword}`
  // `isFirstStart` was determined before `startServer` ran. Looking for the database file only now
  // could give another answer.
  return isFirstStart ? 'admin, with the password in SORNA_ADMIN_PASSWORD' : 'with your account'
}

function networkAddresses(): string[] {
  if (!isOnAllAddresses) return [host]
  return Object.values(networkInterfaces())
    .flat()
    .flatMap((address) => (address?.family === 'IPv4' && !address.internal ? address.address : []))
}

function describeStartError(error: NodeJS.ErrnoException): string {
  // Has to come first: a refused port also gives EACCES, which would otherwise be reported as a
  // problem of the data folder.
  if (error.syscall === 'listen') {
    if (error.code === 'EADDRINUSE') {
      return `Port ${port} is taken, perhaps by another sorna-note. Stop that program, or choose another port: SORNA_PORT=${port + 1} npm start`
    }
    return `The server can't listen on ${host}:${port} (${error.code}). Check SORNA_HOST and SORNA_PORT.`
  }
  const existingFolder = existsSync(dataFolder) ? dataFolder : dirname(dataFolder)
  // These codes count as a full disk only if less than 1 MiB (2 ** 20 bytes) is free. Otherwise
  // they match none of the later tests either, and the stack is printed.
  if (/^(ENOSPC|EDQUOT|SQLITE_(FULL|IOERR))/.test(error.code ?? '') && freeBytes(existingFolder) < 2 ** 20) {
    const disk = diskOf(existingFolder)
    const free = formatBytes(freeBytes(existingFolder))
    return `The disk at ${disk} is full (${free} free), and the data folder ${dataFolder} lies on it. Nothing is lost. Delete or move other files there, or make the disk larger, and start again.`
  }
  // The pattern has no end anchor, so extended codes such as SQLITE_READONLY_DIRECTORY match too.
  if (/^(EACCES|EPERM|EROFS|EEXIST|ENOTDIR|ENOENT|SQLITE_(CANTOPEN|READONLY))/.test(error.code ?? '')) {
    return `The data folder ${dataFolder} can't be written (${error.code}). Fix its permissions, or choose another folder: SORNA_DATA=… npm start`
  }
  if (/^SQLITE_(CORRUPT|NOTADB)/.test(error.code ?? '')) {
    return `The database in ${dataFolder} is damaged. Move all files there whose names begin with sorna-note.db elsewhere, start again, and restore the newest backup: settings, Data, System, Backup.`
  }
  // A plain `Error` has a message for users. All others are bugs, so their stack is printed.
  return error.constructor === Error && !error.code ? error.message : String(error.stack)
}

/** The mount point of the folder's file system. */
function diskOf(folder: string): string {
  // Climbs until the parent lies on another device: with a disk mounted at `/mnt/disk`,
  // `/mnt/disk/notes/data` leads to `/mnt/disk`. At the root, `dirname` returns its argument,
  // which ends the recursion.
  const parent = dirname(folder)
  return parent === folder || statSync(parent).dev !== statSync(folder).dev ? folder : diskOf(parent)
}

function exitWithError(sentence: string): never {
  process.stderr.write(`${sentence}\n`)
  process.exit(1)
}
