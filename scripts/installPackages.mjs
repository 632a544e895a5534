import { spawnSync } from 'node:child_process'
import { existsSync, lstatSync, statSync, utimesSync } from 'node:fs'
import { join } from 'node:path'

/** Brings the packages up to their list. False: it failed, and npm has said why. */
export function installPackages(root) {
  const installed = join(root, 'node_modules/.package-lock.json')
  // Behind a link lie the packages of another folder, which `npm ci` would empty.
  if (lstatSync(join(root, 'node_modules'), { throwIfNoEntry: false })?.isSymbolicLink()) return true
  if (canBuild(root) && modified(installed) >= modified(join(root, 'package-lock.json'))) return true
  console.log('Installing packages (only the first time, and after an update) …')
  // Those that build the client, too, also where the environment says "production".
  const result = spawnSync('npm', ['ci', '--include=dev', '--no-audit', '--no-fund', '--loglevel=error'], {
    cwd: root,
    stdio: ['ignore', 'ignore', 'inherit'],
    shell: process.platform === 'win32',
  })
  if (result.status !== 0) return false
  if (existsSync(installed)) utimesSync(installed, new Date(), new Date())
  return true
}

/** False where only the packages of a server are installed. */
export function canBuild(root) {
  return existsSync(join(root, 'node_modules/vite'))
}

/** 0 for what isn't there. */
export function modified(path) {
  return existsSync(path) ? statSync(path).mtimeMs : 0
}
