import { spawnSync } from 'node:child_process'
import { existsSync, statSync, utimesSync } from 'node:fs'
import { join } from 'node:path'

/** Brings the packages up to their list. False: it failed, and npm has said why. */
export function installPackages(root) {
  const installed = join(root, 'node_modules/.package-lock.json')
  if (modified(installed) >= modified(join(root, 'package-lock.json'))) return true
  console.log('Installing packages (only the first time, and after an update) …')
  const result = spawnSync('npm', ['ci', '--no-audit', '--no-fund', '--loglevel=error'], {
    cwd: root,
    stdio: ['ignore', 'ignore', 'inherit'],
    shell: process.platform === 'win32',
  })
  if (result.status !== 0) return false
  if (existsSync(installed)) utimesSync(installed, new Date(), new Date())
  return true
}

/** 0 for what isn't there. */
export function modified(path) {
  return existsSync(path) ? statSync(path).mtimeMs : 0
}
