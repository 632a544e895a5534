/*
 * Runs two test files with vitest in a process of its own and turns the waits they report into
 * rows. The numbers travel through a JSON report in a temporary folder, which is removed once it
 * has been read.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { BenchRow } from './run'

const tests = ['server/tests/everyField.test.ts', 'server/tests/floods.test.ts']

/**
 * Just the parts of the report that are read here. A test leaves its waits in meta, as a name with
 * milliseconds; tests without waits add no rows.
 */
interface Report {
  testResults: {
    message: string
    assertionResults: { fullName: string; failureMessages: string[]; meta: { waits?: Record<string, number> } }[]
  }[]
}

/** How long others wait while one account sends the worst requests: tests that measure themselves (`testMeasures.ts`). */
export async function rows(): Promise<BenchRow[]> {
  const folder = await mkdtemp(join(tmpdir(), 'sorna-bench-floods-'))
  const path = join(folder, 'report.json')
  // The test files run one after the other, so that neither slows what the other measures.
  const runner = ['node_modules/vitest/vitest.mjs', 'run', '--no-file-parallelism']
  const child = spawn(process.execPath, [...runner, '--reporter=json', `--outputFile=${path}`, ...tests], {
    env: { ...process.env, SORNA_BENCH: '1' },
    stdio: ['ignore', 'ignore', 'inherit'],
  })
  // The exit code is not looked at: failures are read from the report and printed below, and
  // measured waits still become rows.
  await once(child, 'exit')
  const { testResults } = JSON.parse(await readFile(path, 'utf8')) as Report
  await rm(folder, { recursive: true })
  for (const { message, assertionResults } of testResults) {
    if (message) console.log(`✗ ${message}`)
    for (const { fullName, failureMessages } of assertionResults) {
      if (failureMessages.length > 0) console.log(`✗ ${fullName}\n${failureMessages.join('\n')}`)
    }
  }
  return testResults
    .flatMap(({ assertionResults }) => assertionResults.flatMap(({ meta }) => Object.entries(meta.waits ?? {})))
    .map(([name, ours]) => ({ name, ours, bare: 1, goal: 1000, unit: 'ms' }))
}
