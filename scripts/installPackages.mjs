import { spawnSync } from 'node:child_process'
import {
  accessSync,
  constants,
  existsSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { createRequire } from 'node:module'
import { homedir } from 'node:os'
import { join } from 'node:path'

/** Brings the packages up to their list. False: it failed, and the output says why. */
export function installPackages(root) {
  const isCurrent = () =>
    isLinked(root) || (canBuild(root) && modified(installedList(root)) >= modified(join(root, 'package-lock.json')))
  return ensure(root, isCurrent, () => download(root)) && prepareDatabase(root)
}

/** The database is native code, which only runs in the version of Node.js that it was built for. */
export function prepareDatabase(root) {
  const isUsable = () => isLinked(root) || isDatabaseUsable(root)
  return ensure(root, isUsable, () => buildDatabase(root))
}

/** False where only the packages of a server are installed. */
export function canBuild(root) {
  return existsSync(join(root, 'node_modules/vite'))
}

/** 0 for what isn't there. */
export function modified(path) {
  return existsSync(path) ? statSync(path).mtimeMs : 0
}

/** Runs `work` unless it `isDone`. If another process is at work, such as a second start, it waits for that one. */
export function ensure(root, isDone, work) {
  if (isDone()) return true
  const lock = join(root, '.cache/installing')
  mkdirSync(join(root, '.cache'), { recursive: true })
  while (!take(lock)) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 300)
  try {
    return isDone() || work()
  } finally {
    rmSync(lock, { force: true })
  }
}

function take(lock) {
  try {
    writeFileSync(lock, String(process.pid), { flag: 'wx' })
    return true
  } catch (error) {
    if (error.code !== 'EEXIST') throw error
  }
  try {
    process.kill(Number(readFileSync(lock, 'utf8')), 0)
  } catch {
    // The process that held the lock has ended.
    rmSync(lock, { force: true })
  }
  return false
}

const installedList = (root) => join(root, 'node_modules/.package-lock.json')

/** Behind a link lie the packages of another folder, which `npm ci` would empty. */
const isLinked = (root) => lstatSync(join(root, 'node_modules'), { throwIfNoEntry: false })?.isSymbolicLink()

function isDatabaseUsable(root) {
  try {
    const Database = createRequire(join(root, 'package.json'))('better-sqlite3')
    new Database(':memory:').close()
    return true
  } catch {
    return false
  }
}

function download(root) {
  console.log('Installing packages (only the first time, and after an update) …')
  // Those that build the client, too, also where the environment says "production".
  const { status } = npm(root, ['ci', '--include=dev', '--ignore-scripts', '--loglevel=error'], 'inherit')
  if (status === 0 && existsSync(installedList(root))) utimesSync(installedList(root), new Date(), new Date())
  return status === 0
}

/** Fetches the native code, or compiles it. */
function buildDatabase(root) {
  console.log('Preparing the database …')
  // Some accounts turn scripts off. At this level, the output names the address.
  const { status, stderr } = npm(root, ['rebuild', '--ignore-scripts=false', '--loglevel=http'], 'pipe')
  if (status === 0) return true
  const [, address] = /request GET (\S+)/.exec(stderr) ?? []
  const hasNoCompiler =
    /gyp ERR! (?:find (?:Python|VS)|stack Error: not found: make)|make: \S*(?:cc|\+\+): No such file/.test(stderr)
  console.error(
    address && hasNoCompiler
      ? `A part of the database could not be fetched from ${address}, and this machine lacks what building it takes: Python, make and a C++ compiler.`
      : stderr,
  )
  return false
}

function npm(root, args, stderr) {
  const cache = process.env.npm_config_cache ?? join(homedir(), '.npm')
  return spawnSync('npm', [...args, '--no-audit', '--no-fund', '--no-update-notifier'], {
    cwd: root,
    stdio: ['ignore', 'ignore', stderr],
    encoding: 'utf8',
    shell: process.platform === 'win32',
    env: isWritable(join(cache, '_cacache'))
      ? process.env
      : { ...process.env, npm_config_cache: join(root, '.cache/npm') },
  })
}

/** Accounts of services often have no home that they can write to. */
function isWritable(folder) {
  try {
    mkdirSync(folder, { recursive: true })
    accessSync(folder, constants.W_OK)
    return true
  } catch {
    return false
  }
}
