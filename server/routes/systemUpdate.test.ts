/*
 * Tests the upgrade help at three levels. The routes are asked through a test server, the
 * generated commands are really run by bash on a small Git repository in a temporary folder, and
 * the detection of the service unit is fed with sample control group lines.
 */
import { execFileSync, spawn } from 'node:child_process'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import type { SystemUpdateStatus } from '@/api/systemUpdate'
import { findUnit, upgradeSteps } from '../site/upgradeGuide'
import { startTestServer } from '../tests/testServer'

it('shows update instructions only to administrators, and never updates itself', async () => {
  const server = await startTestServer()
  const [admin, other] = [await server.signIn(), await server.register('vera')]
  const { body } = await admin.ask<SystemUpdateStatus>('/settings/system-update/status')
  expect(body).toMatchObject({ canPreflight: false, updater: { available: false, configured: false } })
  expect(body.manualGuidance?.steps?.join('\n')).toContain(server.dataFolder)
  const answers = [
    ['/status', 'GET', 200],
    ['/preflight', 'POST', 409],
    ['/apply', 'POST', 409],
    ['/jobs/1', 'GET', 404],
    ['/jobs/1/cancel', 'POST', 409],
  ] as const
  // The other user gets 403 even where the administrator gets 404 or 409, which shows that rights
  // are checked before anything else is answered.
  for (const [path, method, status] of answers) {
    const ask = { method, body: method === 'POST' ? {} : undefined }
    expect((await admin.ask(`/settings/system-update${path}`, ask)).status).toBe(status)
    expect((await other.ask(`/settings/system-update${path}`, ask)).status).toBe(403)
  }
  await server.close()
})

it.skipIf(process.platform === 'win32')('returns commands that install the new version and keep the data', () => {
  const root = mkdtempSync(join(tmpdir(), 'sorna-upgrade-'))
  // The space and the apostrophe in the folder name make the test fail if a command doesn't quote
  // its paths properly.
  const [origin, folder] = [join(root, 'origin'), join(root, "Ada's notes")]
  const dataFolder = join(folder, 'data')
  // Git refuses to commit without an identity, and the machine running the test may have none
  // configured.
  const author = ['-c', 'user.name=Ada', '-c', 'user.email=ada@notes.example']
  const release = (version: string) => {
    // Instead of starting a server, the start script writes down its version, port and data
    // folder. The test reads them later to see which version ran and with which environment.
    const start = `echo ${version} $SORNA_PORT "$SORNA_DATA" > started`
    writeFileSync(join(origin, 'package.json'), JSON.stringify({ version, scripts: { start } }))
    execFileSync('git', ['add', '.'], { cwd: origin })
    execFileSync('git', [...author, 'commit', '-qm', version], { cwd: origin })
  }
  mkdirSync(origin)
  execFileSync('git', ['init', '-q'], { cwd: origin })
  release('1.0.0')
  execFileSync('git', ['clone', '-q', origin, folder])
  // Released after the clone, so the installation is exactly one version behind its origin.
  release('1.1.0')
  mkdirSync(dataFolder)
  writeFileSync(join(dataFolder, 'notes'), 'all of them')
  // Supplies a living process whose id stands in the commands as that of the running server.
  const server = spawn('sleep', ['60'])

  const env = { SORNA_PORT: '4000', SORNA_DATA: dataFolder, SORNA_STORAGE_SECRET: 'hidden' }
  const installation = { folder, dataFolder, platform: process.platform, env, followsRepository: true }
  // The fixed date makes the name of the backup folder predictable: `new Date(0)` leads to
  // `data-19700101000000`.
  const steps = upgradeSteps({ ...installation, processId: server.pid as number }, new Date(0))
  // The commands may name a secret setting, but must not show its value.
  expect(steps.join('\n')).not.toContain('hidden')
  // This process plays the parent of the server and waits for the commands.
  const script = steps.join('\n').replace(/while kill -0 .* done/, ':')
  // This call blocks Node, which therefore can't collect the ended `sleep` process. `kill -0`
  // would keep finding it and the loop would never end, so the loop was replaced with `:`. With
  // `-e`, the first failing command fails the test.
  execFileSync('bash', ['-e', '-c', script], { stdio: 'ignore' })
  expect(readFileSync(join(folder, 'started'), 'utf8').trim()).toBe(`1.1.0 4000 ${dataFolder}`)
  expect(readFileSync(join(folder, 'data-19700101000000', 'notes'), 'utf8')).toBe('all of them')
  expect(readdirSync(folder)).toContain('data')
  rmSync(root, { recursive: true })
})

// Only names ending in `.service` are units to restart. A login session and a terminal are scopes,
// so they give undefined.
it.each([
  ['0::/system.slice/notes.service\n', { name: 'notes.service', isUserUnit: false }],
  [
    '0::/user.slice/user-1000.slice/user@1000.service/app.slice/notes.service\n',
    { name: 'notes.service', isUserUnit: true },
  ],
  ['0::/user.slice/user-1000.slice/session-3.scope\n', undefined],
  ['0::/user.slice/user-1000.slice/user@1000.service/app.slice/terminal.scope\n', undefined],
])('knows the service it runs as from %s', (controlGroup, unit) => {
  expect(findUnit({ INVOCATION_ID: 'x' }, controlGroup)).toEqual(unit)
})
