import { execFile } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'

/** How this server was installed and started: what the commands of an upgrade depend on. */
interface Installation {
  /** The folder of the program. */
  folder: string
  dataFolder: string
  platform: NodeJS.Platform
  processId: number
  env: NodeJS.ProcessEnv
  /** The unit under which systemd runs it. */
  unit?: { name: string; isOfUser: boolean }
  /** Whether the folder knows where its newer versions come from. */
  followsRepository: boolean
}

const secrets = ['SORNA_ADMIN_PASSWORD', 'SORNA_STORAGE_KEY_ID', 'SORNA_STORAGE_SECRET']

export async function findInstallation(dataFolder: string): Promise<Installation> {
  const folder = fileURLToPath(new URL('../..', import.meta.url)).replace(/[\\/]$/, '')
  return {
    folder,
    dataFolder,
    platform: process.platform,
    // There, a server can only be broken off: whoever has it back then has to end, too.
    processId: process.platform === 'win32' && process.connected ? process.ppid : process.pid,
    env: process.env,
    unit: findUnit(process.env, readControlGroup()),
    followsRepository: existsSync(`${folder}/.git`) && (await hasUpstream(folder)),
  }
}

async function hasUpstream(folder: string): Promise<boolean> {
  try {
    await promisify(execFile)('git', ['-C', folder, 'rev-parse', '--abbrev-ref', '@{upstream}'], { timeout: 5000 })
    return true
  } catch {
    return false
  }
}

function readControlGroup(): string {
  try {
    return readFileSync('/proc/self/cgroup', 'utf8')
  } catch {
    return '' // only Linux has it
  }
}

/** The last part of the path is a unit of its own for services, and the login's for everything started by hand. */
export function findUnit(env: NodeJS.ProcessEnv, controlGroup: string): Installation['unit'] {
  const name = /\/([^/\s]+\.service)$/m.exec(controlGroup)?.[1]
  if (!env.INVOCATION_ID || !name) return undefined
  return { name, isOfUser: /\/user@\d+\.service\/./.test(controlGroup) }
}

/** Commands that can be pasted one after the other, or all at once. */
export function upgradeSteps(installation: Installation, now: Date, sourceUrl?: string): string[] {
  const { folder, dataFolder, followsRepository } = installation
  const isWindows = installation.platform === 'win32'
  const quote = isWindows ? (text: string) => `"${text}"` : quoteForShell
  const copy = `${dataFolder}-${now.toISOString().slice(0, 19).replace(/\D/g, '')}`
  const { stop, start } = isWindows ? onWindows(installation) : elsewhere(installation)
  return [
    `cd ${isWindows ? '/d ' : ''}${quote(folder)}`,
    stop,
    isWindows ? `xcopy ${quote(dataFolder)} ${quote(copy)} /E /I /H /Q` : `cp -a ${quote(dataFolder)} ${quote(copy)}`,
    ...(followsRepository ? ['git pull --ff-only'] : []),
    // `-m`: files as new as now, or the start would take what was built of the old ones for the newest.
    ...(!followsRepository && sourceUrl ? [`curl -fL ${quote(sourceUrl)} | tar -xzm --strip-components=1`] : []),
    ...start,
  ]
}

function elsewhere({ processId, env, unit }: Installation): { stop: string; start: string[] } {
  if (unit) {
    const systemctl = unit.isOfUser ? 'systemctl --user' : 'sudo systemctl'
    const name = quoteForShell(unit.name)
    return { stop: `${systemctl} stop ${name}`, start: [`${systemctl} start ${name}`] }
  }
  const settings = settingsOf(env).map(([name, value]) => `${name}=${quoteForShell(value)} `)
  return {
    // What is still being written would be missing in the copy.
    stop: `kill ${processId}; while kill -0 ${processId} 2>/dev/null; do sleep 1; done`,
    start: [`${settings.join('')}npm start`],
  }
}

function onWindows({ processId, env }: Installation): { stop: string; start: string[] } {
  return {
    stop: `taskkill /PID ${processId} /T /F`,
    start: [...settingsOf(env).map(([name, value]) => `set "${name}=${value}"`), 'npm start'],
  }
}

/** Started without them, the server would open other data. Secrets are left to whoever knows them. */
function settingsOf(env: NodeJS.ProcessEnv): [string, string][] {
  return Object.entries(env).flatMap(([name, value]) =>
    value && /^(SORNA_|PUBLIC_WEB_ORIGIN$)/.test(name) && !secrets.includes(name) ? [[name, value]] : [],
  )
}

/** Those that have to be set again, by name. */
export function missingSecrets({ env, unit }: Installation): string[] {
  return unit ? [] : secrets.slice(1).filter((name) => env[name])
}

const quoteForShell = (text: string) => (/^[\w@%+=:,./-]+$/.test(text) ? text : `'${text.replaceAll("'", "'\\''")}'`)
