#!/usr/bin/env node
// `npm start` and `npm run dev`: install what is missing, build what is old, start the server.
// Plain Node without packages, since the first start has none.
import { spawn, spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { checkNode } from './checkNode.mjs'
import { canBuild, ensure, installPackages, modified, prepareDatabase } from './installPackages.mjs'
import { serverArguments } from './joinServer.mjs'
import { keepRunning } from './keepRunning.mjs'

/** npm doesn't pass signals on, so this process has to notice itself when `npm start` was ended. */
const parent = process.ppid
const isLeftAlone = () => !!process.env.npm_lifecycle_event && process.ppid !== parent
const root = join(dirname(fileURLToPath(import.meta.url)), '..')
const dev = process.argv.includes('--dev')

checkNode()
// A release with a built client and installed server packages is complete.
const isReady =
  !dev && !canBuild(root) && ['dist/index.html', 'node_modules/tsx'].every((path) => existsSync(join(root, path)))
if (!(isReady ? prepareDatabase(root) : installPackages(root)))
  stop('The packages could not be installed; the lines above say why.')
if (dev) startDevelopment()
else {
  if (!isReady) ensure(root, isClientCurrent, buildClient)
  await startServer()
}

function isClientCurrent() {
  const built = modified(join(root, 'dist/index.html'))
  const sources = ['src', 'public', 'index.html', 'vite.config.ts', 'scripts', 'package.json', 'package-lock.json']
  return built > 0 && sources.every((source) => newestIn(join(root, source)) <= built)
}

/** Into a folder of its own at first: until the build is complete, a running server needs the one before. */
function buildClient() {
  console.log('Building the application …')
  const fresh = join(root, '.cache/client')
  const result = spawnSync(
    process.execPath,
    [
      join(root, 'node_modules/vite/bin/vite.js'),
      ...['build', '--logLevel', 'error', '--bypass-lock', '--emptyOutDir', '--outDir', fresh],
    ],
    { cwd: root, stdio: 'inherit' },
  )
  if (result.status !== 0) stop('The application could not be built; the lines above say why.')
  const earlier = join(root, '.cache/earlier')
  move(join(root, 'dist'), earlier)
  move(fresh, join(root, 'dist'))
  // Open pages continue to use the files of their own build until they are reloaded.
  move(join(earlier, 'assets'), join(root, 'dist/before/assets'))
  rmSync(earlier, { recursive: true, force: true })
  return true
}

function move(folder, place) {
  if (!existsSync(folder)) return
  rmSync(place, { recursive: true, force: true })
  mkdirSync(dirname(place), { recursive: true })
  renameSync(folder, place)
}

async function startServer() {
  passOn(keepRunning(await serverArguments(root), { cwd: root }))
}

function startDevelopment() {
  const server = spawn(process.execPath, ['--import', 'tsx', '--watch', '--watch-preserve-output', 'server/main.ts'], {
    cwd: root,
    stdio: 'inherit',
    env: { ...process.env, SORNA_DEV: '1' },
  })
  const client = spawn(process.execPath, [join(root, 'node_modules/vite/bin/vite.js')], { cwd: root, stdio: 'inherit' })
  client.on('exit', () => server.kill())
  server.on('exit', (code, signal) => {
    client.kill()
    process.exit(code ?? (signal ? 0 : 1))
  })
  passOn(server, client)
}

/** Signals go to the children, and this process ends with the server. */
function passOn(...children) {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
    process.on(signal, () => {
      for (const child of children) child.kill(signal)
    })
  }
  const watch = setInterval(() => {
    if (!isLeftAlone()) return
    clearInterval(watch)
    for (const child of children) child.kill()
  }, 500)
}

function newestIn(path) {
  if (!existsSync(path)) return 0
  const own = modified(path)
  if (!statSync(path).isDirectory()) return own
  return readdirSync(path).reduce((newest, name) => Math.max(newest, newestIn(join(path, name))), own)
}

function stop(sentence) {
  console.error(sentence)
  process.exit(1)
}
