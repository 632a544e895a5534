import { spawnSync } from 'node:child_process'
import { existsSync, lstatSync, mkdirSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/** Brings the packages up to their list. False: it failed, and npm has said why. */
export function installPackages(root) {
  return areCurrent(root) || alone(root, () => areCurrent(root) || install(root))
}

/** False where only the packages of a server are installed. */
export function canBuild(root) {
  return existsSync(join(root, 'node_modules/vite'))
}

/** 0 for what isn't there. */
export function modified(path) {
  return existsSync(path) ? statSync(path).mtimeMs : 0
}

const installedList = (root) => join(root, 'node_modules/.package-lock.json')

function areCurrent(root) {
  // Behind a link lie the packages of another folder, which `npm ci` would empty.
  if (lstatSync(join(root, 'node_modules'), { throwIfNoEntry: false })?.isSymbolicLink()) return true
  return canBuild(root) && modified(installedList(root)) >= modified(join(root, 'package-lock.json'))
}

function install(root) {
  console.log('Installing packages (only the first time, and after an update) …')
  // Those that build the client, too, also where the environment says "production".
  const result = spawnSync('npm', ['ci', '--include=dev', '--no-audit', '--no-fund', '--loglevel=error'], {
    cwd: root,
    stdio: ['ignore', 'ignore', 'inherit'],
    shell: process.platform === 'win32',
  })
  if (result.status !== 0) return false
  if (existsSync(installedList(root))) utimesSync(installedList(root), new Date(), new Date())
  return true
}

/** Two installations at once, as of a start beside a test, would leave nothing. */
function alone(root, work) {
  const lock = join(root, '.cache/installing')
  mkdirSync(join(root, '.cache'), { recursive: true })
  while (!take(lock)) Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 300)
  try {
    return work()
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
