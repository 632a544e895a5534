import { execFile } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'

/** How this server was installed and started, as far as the upgrade commands depend on it. */
interface Installation {
  folder: string
  dataFolder: string
  platform: NodeJS.Platform
  processId: number
  env: NodeJS.ProcessEnv
  /** The unit under which systemd runs it. */
  unit?: { name: string; isUserUnit: boolean }
  /** The folder is a git clone with an upstream branch. */
  followsRepository: boolean
}

const secretVariables = ['SORNA_ADMIN_PASSWORD', 'SORNA_STORAGE_KEY_ID', 'SORNA_STORAGE_SECRET']

export async function findInstallation(dataFolder: string): Promise<Installation> {
  const folder = fileURLToPath(new URL('../..', import.meta.url)).replace(/[\\/]$/, '')
  return {
    folder,
    dataFolder,
    platform: process.platform,
    // On Windows, the parent would restart a killed server: the parent has to end.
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

/** Finds the systemd unit in the control group. Processes started by hand have no `INVOCATION_ID`. */
export function findUnit(env: NodeJS.ProcessEnv, controlGroup: string): Installation['unit'] {
  const name = /\/([^/\s]+\.service)$/m.exec(controlGroup)?.[1]
  if (!env.INVOCATION_ID || !name) return undefined
  return { name, isUserUnit: /\/user@\d+\.service\/./.test(controlGroup) }
}

/** Shell commands, to be run one by one or pasted together. */
export function upgradeSteps(installation: Installation, now: Date, sourceUrl?: string): string[] {
  const { folder, dataFolder, followsRepository } = installation
  const isWindows = installation.platform === 'win32'
  const quote = isWindows ? (text: string) => `"${text}"` : quoteForShell
  const copy = `${dataFolder}-${now.toISOString().slice(0, 19).replace(/\D/g, '')}`
  const { stop, start } = isWindows ? windowsCommands(installation) : unixCommands(installation)
  return [
    `cd ${isWindows ? '/d ' : ''}${quote(folder)}`,
    stop,
    isWindows ? `xcopy ${quote(dataFolder)} ${quote(copy)} /E /I /H /Q` : `cp -a ${quote(dataFolder)} ${quote(copy)}`,
    ...(followsRepository ? ['git pull --ff-only'] : []),
    // `-m` sets the current time: with the archive's dates, `npm start` would not build the client again.
    ...(!followsRepository && sourceUrl ? [`curl -fL ${quote(sourceUrl)} | tar -xzm --strip-components=1`] : []),
    ...start,
  ]
}

function unixCommands({ processId, env, unit }: Installation): { stop: string; start: string[] } {
  if (unit) {
    const systemctl = unit.isUserUnit ? 'systemctl --user' : 'sudo systemctl'
    const name = quoteForShell(unit.name)
    return { stop: `${systemctl} stop ${name}`, start: [`${systemctl} start ${name}`] }
  }
  const settings = settingsOf(env).map(([name, value]) => `${name}=${quoteForShell(value)} `)
  return {
    // Waits for the end of the process, so that the copy of the data is complete.
    stop: `kill ${processId}; while kill -0 ${processId} 2>/dev/null; do sleep 1; done`,
    start: [`${settings.join('')}npm start`],
  }
}

function windowsCommands({ processId, env }: Installation): { stop: string; start: string[] } {
  return {
    stop: `taskkill /PID ${processId} /T /F`,
    start: [...settingsOf(env).map(([name, value]) => `set "${name}=${value}"`), 'npm start'],
  }
}

/** The environment variables to set again. Secrets are left out, and listed by `missingSecrets`. */
function settingsOf(env: NodeJS.ProcessEnv): [string, string][] {
  return Object.entries(env).flatMap(([name, value]) =>
    value && /^(SORNA_|PUBLIC_WEB_ORIGIN$)/.test(name) && !secretVariables.includes(name) ? [[name, value]] : [],
  )
}

/** Names of the secrets that the administrator has to set again. The first password only counts at the first start. */
export function missingSecrets({ env, unit }: Installation): string[] {
  return unit ? [] : secretVariables.slice(1).filter((name) => env[name])
}

const quoteForShell = (text: string) => (/^[\w@%+=:,./-]+$/.test(text) ? text : `'${text.replaceAll("'", "'\\''")}'`)
