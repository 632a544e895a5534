#!/usr/bin/env node
// `npm test`: types, lint, unit tests and build side by side, and the journeys in a real browser as soon as it is built.
// `npm test <file> …`: these files alone. Journeys always get a client that was built for this run.
// The last line counts what the runners themselves reported.
import { spawn } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { availableParallelism, tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { checkNode } from './checkNode.mjs'
import { findChromium } from './chromium.mjs'
import { installPackages } from './installPackages.mjs'
import { tryOwnPackages } from './ownPackages.mjs'

checkNode()
const root = join(fileURLToPath(import.meta.url), '../..')
const reports = mkdtempSync(join(tmpdir(), 'sorna-test-'))
/** The journeys' own client: `dist` belongs to the application that may be running, or being built, beside them. */
const client = join(reports, 'client')
const total = { passed: 0, failed: 0 }
/** The failures, repeated at the end of the output. */
const faults = []
const named = process.argv.slice(2)
const isJourney = (file) => /(^|\/)e2e\//.test(file)

process.exitCode = 1
try {
  if (!installPackages(root)) throw new Error('The packages could not be installed.')
  if (named.length > 0) await testNamed()
  else await testEverything()
  if (total.failed === 0) process.exitCode = 0
} finally {
  rmSync(reports, { recursive: true, force: true })
  for (const fault of faults) console.log(`${fault.slice(0, 4000)}\n`)
  console.log(`${total.passed} passed, ${total.failed} failed`)
}

async function testEverything() {
  const browser = prepareChromium()
  await Promise.all([
    buildClient().then((isBuilt) => isBuilt && Promise.all([startAlone(), browser.then(() => journeys([]))])),
    check('types', '../scripts/types.mjs', []),
    check('lint and format', '@biomejs/biome/bin/biome', ['check', '.']),
    // The journeys take longer, and have most of the machine.
    testTwice('unit tests', [], { maxWorkers: Math.ceil((availableParallelism() * 3) / 8) }),
  ])
}

async function testNamed() {
  const files = named.filter((file) => !isJourney(file))
  const journeyFiles = named.filter(isJourney)
  if (files.length > 0) await testTwice('unit tests', files)
  if (journeyFiles.length === 0) return
  const [isBuilt] = await Promise.all([buildClient(), prepareChromium()])
  if (isBuilt) await journeys(journeyFiles)
}

function buildClient() {
  return check('build', 'vite/bin/vite.js', ['build', '--logLevel', 'error', '--bypass-lock', '--outDir', client])
}

/** The server, with nothing but what it gets on a server. */
async function startAlone() {
  const fault = await tryOwnPackages(root, client)
  if (fault) fail(`✗ start with the packages of a server\n${fault}`)
  else console.log('✓ start with the packages of a server')
}

async function journeys(files) {
  const chromium = findChromium()
  if (!chromium) {
    fail('The journeys need Chromium: install it, or name its program in SORNA_CHROMIUM.')
    return
  }
  await testTwice(
    'journeys',
    files,
    { config: 'vitest.journeys.config.ts' },
    { SORNA_CHROMIUM: chromium, SORNA_CLIENT: client },
  )
}

/** Runs up to three failed files again, because a busy machine can cause failures. The second result counts. */
async function testTwice(name, files, options = {}, env = {}) {
  const given = Object.entries(options).map(([option, value]) => `--${option}=${value}`)
  const first = await runTests(name, [...given, ...files], env)
  const { failedFiles } = first
  if (failedFiles.length === 0 || failedFiles.length > 3) return count(first)
  const again = await runTests(`failed ${name}, once more`, [...given, ...failedFiles.map((file) => file.name)], env)
  total.passed += first.passed - failedFiles.reduce((sum, { passed }) => sum + passed, 0)
  if (again.failed === 0) faults.push(...faultsOf(first).map((fault) => `At the first try only: ${fault}`))
  count(again)
}

/** On Debian as root the browser can simply be installed; elsewhere that is the developer's business. */
async function prepareChromium() {
  if (findChromium()?.endsWith('headless-shell') || process.getuid?.() !== 0 || !existsSync('/usr/bin/apt-get')) return
  const quiet = { env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }, stdio: 'ignore' }
  await finished(spawn('apt-get', ['update'], quiet))
  // The shell needs a third less time than the whole browser. Older systems don't have it.
  for (const name of ['chromium-headless-shell', 'chromium']) {
    if ((await finished(spawn('apt-get', ['install', '-y', '--no-install-recommends', name], quiet))) === 0) return
  }
}

async function check(name, program, args) {
  const { code, output } = await run(program, args)
  if (code === 0) console.log(`✓ ${name}`)
  else fail(`✗ ${name}\n${output}`)
  return code === 0
}

async function runTests(name, args, env = {}) {
  const report = join(reports, `${name}.json`)
  const { code, output } = await run(
    'vitest/vitest.mjs',
    ['run', '--reporter=default', '--reporter=json', `--outputFile.json=${report}`, ...args],
    env,
  )
  const result = existsSync(report) ? JSON.parse(readFileSync(report, 'utf8')) : undefined
  const passed = result?.numPassedTests ?? 0
  // A run can also fail outside its tests.
  const failed = result?.numFailedTests || (code === 0 && result ? 0 : 1)
  console.log(failed === 0 ? `✓ ${name}: ${passed}` : `✗ ${name}\n${output}`)
  const failedFiles = (result?.testResults ?? [])
    .filter(({ status }) => status === 'failed')
    .map((file) => ({
      name: file.name,
      passed: file.assertionResults.filter(({ status }) => status === 'passed').length,
      faults: [
        file.message,
        ...file.assertionResults.flatMap(({ fullName, failureMessages = [] }) =>
          failureMessages.map((message) => `${fullName}\n${message}`),
        ),
      ].filter(Boolean),
    }))
  return { passed, failed, failedFiles, output }
}

function count(result) {
  total.passed += result.passed
  total.failed += result.failed
  if (result.failed > 0) faults.push(...faultsOf(result).map((fault) => `✗ ${fault}`))
}

/** Errors outside of tests are only at the end of the output. */
function faultsOf({ failedFiles, output }) {
  const said = failedFiles.flatMap((file) =>
    file.faults.map((fault) => `${file.name} > ${fault.replaceAll(/\n +at .*\/node_modules\/.*/g, '')}`),
  )
  return said.length > 0 ? said : [output.slice(-4000)]
}

function run(program, args, env = {}) {
  const child = spawn(process.execPath, [join(root, 'node_modules', program), ...args], {
    cwd: root,
    env: { ...process.env, ...env },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  let output = ''
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding('utf8')
    stream.on('data', (text) => {
      output += text
    })
  }
  return finished(child).then((code) => ({ code, output }))
}

function finished(child) {
  return new Promise((resolve) => {
    child.on('error', () => resolve(1))
    child.on('close', (code) => resolve(code ?? 1))
  })
}

function fail(text) {
  total.failed += 1
  faults.push(text)
  console.log(text)
}
