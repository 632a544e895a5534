/*
 * Runs one server in this process and starts rivals as child processes on the same data folder.
 * The rival must give up while the lock is held, a later server must start once it is released,
 * and a damaged database must be reported.
 */
import { spawn } from 'node:child_process'
import { existsSync, statSync } from 'node:fs'
import { chmod, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { startServer } from '../startServer'

test('a data folder is locked by its server and closed to other accounts', async () => {
  const dataFolder = await mkdtemp(join(tmpdir(), 'sorna-two-'))
  await mkdir(join(dataFolder, 'files'))
  // `mkdtemp` creates folders with mode 0700, so the test first opens this one for the start to
  // close.
  await chmod(dataFolder, 0o755)
  const place = { port: 0, host: '127.0.0.1' }
  const first = await startServer({ dataFolder }, place)
  const isOpen = (name: string) => (statSync(join(dataFolder, name)).mode & 0o077) !== 0
  expect(['', 'files', 'sorna-note.db', 'secret.key'].filter(isOpen)).toEqual([])

  // A server that starts deletes this folder.
  await mkdir(join(dataFolder, 'change'))
  const failureOfNext = () => {
    const { stderr } = spawn(process.execPath, ['--import', 'tsx', 'server/main.ts'], {
      env: { ...process.env, SORNA_PORT: String(first.port), SORNA_DATA: dataFolder },
      stdio: ['ignore', 'ignore', 'pipe'],
    })
    // Ends when the child closes stderr, so awaiting it also waits for the failed start, including
    // the 5 seconds of retries for the lock.
    return text(stderr)
  }
  expect(await failureOfNext()).toContain('Another sorna-note is running')
  // Still there because the lock is taken before unfinished swaps are cleared away.
  expect(existsSync(join(dataFolder, 'change'))).toBe(true)

  await first.close()
  const next = await startServer({ dataFolder }, place)
  expect(existsSync(join(dataFolder, 'change'))).toBe(false)
  await next.close()

  await writeFile(join(dataFolder, 'sorna-note.db'), 'A broken disk wrote this. '.repeat(200))
  expect(await failureOfNext()).toContain('is damaged')
  await rm(dataFolder, { recursive: true })
})
