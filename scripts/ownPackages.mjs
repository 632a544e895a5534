// The server as `npm ci --omit=dev` leaves it: with the packages of `dependencies` alone, beside a built client.
import { spawn } from 'node:child_process'
import { constants, cpSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

const password = 'first-password'

/** Starts it once, opens the page and signs in. Gives what went wrong, or nothing. */
export async function tryOwnPackages(root, client) {
  // Elsewhere on the disk: from below the project, Node would find all its packages.
  const place = mkdtempSync(join(tmpdir(), 'sorna-own-packages-'))
  let server
  try {
    copyServer(root, place)
    const port = await freePort()
    server = spawn(process.execPath, ['--import', 'tsx', 'server/main.ts'], {
      cwd: place,
      env: {
        ...process.env,
        NODE_ENV: 'production',
        NODE_PATH: '',
        SORNA_PORT: String(port),
        SORNA_HOST: '127.0.0.1',
        SORNA_DATA: join(place, 'data'),
        SORNA_CLIENT: client,
        SORNA_ADMIN_PASSWORD: password,
      },
      stdio: ['ignore', 'pipe', 'pipe'],
    })
    await running(server)
    const url = `http://127.0.0.1:${port}`
    const page = await fetch(url)
    if (!page.ok || !(await page.text()).includes('<script')) throw new Error(`The page answered ${page.status}.`)
    const body = JSON.stringify({ username: 'admin', password })
    const headers = { 'Content-Type': 'application/json' }
    const signIn = await fetch(`${url}/api/auth/login`, { method: 'POST', headers, body })
    if (!(await signIn.json()).token) throw new Error(`Signing in was answered with ${signIn.status}.`)
  } catch (error) {
    return String(error.message ?? error)
  } finally {
    if (server?.exitCode === null) {
      server.kill()
      await new Promise((resolve) => server.once('exit', resolve))
    }
    rmSync(place, { recursive: true, force: true })
  }
}

function copyServer(root, place) {
  const copy = (path, filter) =>
    cpSync(join(root, path), join(place, path), { recursive: true, mode: constants.COPYFILE_FICLONE, filter })
  for (const path of ['package.json', 'tsconfig.json', 'server', 'src']) copy(path)
  const { packages } = JSON.parse(readFileSync(join(root, 'node_modules/.package-lock.json'), 'utf8'))
  for (const [path, { dev }] of Object.entries(packages)) {
    // What lies below is listed by itself.
    const below = join(root, path, 'node_modules')
    if (!dev) copy(path, (file) => file !== below)
  }
}

/** Resolves once it says so, and rejects with its last words. */
function running(server) {
  return new Promise((resolve, reject) => {
    let output = ''
    for (const stream of [server.stdout, server.stderr]) {
      stream.setEncoding('utf8')
      stream.on('data', (text) => {
        output += text
        if (output.includes('is running')) resolve()
      })
    }
    server.on('error', reject)
    server.on('exit', () => reject(new Error(output || 'The server ended without a word.')))
  })
}

function freePort() {
  return new Promise((resolve) => {
    const probe = createServer().listen(0, '127.0.0.1', () => {
      const { port } = probe.address()
      probe.close(() => resolve(port))
    })
  })
}
