/*
 * Tests `keepRunning` in a Node process of its own, with a small generated script in the server's
 * place. `run` writes the script, waits until the process has ended, and returns its exit code,
 * the number of starts and its error output.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'

/* `npm start` keeps the server running. A few lines play the server here. */

let folder: string
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'sorna-running-'))
})
afterAll(() => rm(folder, { recursive: true, force: true }))

/** Each start leaves a line. */
async function run(server: string): Promise<{ code: number; starts: number; said: string }> {
  const path = join(folder, 'server.mjs')
  const log = join(folder, 'starts')
  // The tests share the folder, so the count of the previous one has to go.
  await writeFile(log, '')
  await writeFile(path, `import { appendFileSync, readFileSync } from 'node:fs'\n${server}`)
  const script = `import { keepRunning } from ${JSON.stringify(join(import.meta.dirname, '../scripts/keepRunning.mjs'))}
    keepRunning([${JSON.stringify(path)}, ${JSON.stringify(log)}], {})`
  const child = spawn(process.execPath, ['--input-type=module', '-e', script], { stdio: ['ignore', 'pipe', 'pipe'] })
  let message = ''
  child.stderr.on('data', (text) => {
    message += text
  })
  // Unlike `exit`, `close` comes after the output has ended, so `message` is complete.
  const [code] = await once(child, 'close')
  return { code, starts: (await readFile(log, 'utf8')).length, said: message }
}

/**
 * One dot per start: the length of the file tells a new process which start it is.
 */
const start = 'appendFileSync(process.argv[2], "."); const starts = readFileSync(process.argv[2]).length;'
/**
 * Waits until the message is sent, since the script may kill itself right after.
 */
const isUp = 'await new Promise((done) => process.send("running", done));'

it.each([
  [
    'is back after it was killed, until it is told to end',
    `${isUp} if (starts < 3) process.kill(process.pid, 'SIGKILL')`,
    0,
    3,
  ],
  ['stays off when it never came to run', 'process.exit(7)', 7, 1],
  ['is not started for ever', `${isUp} throw new Error('broken')`, 1, 5],
])('%s', async (_, server, code, starts) => {
  const ended = await run(start + server)
  expect(ended).toMatchObject({ code, starts })
  // Of three starts with code 0, two were killed, which gives 2 messages. With code 1, all five
  // starts failed, which gives 5. A server that never reported running gives none.
  expect(ended.said.match(/was ended by/g)?.length ?? 0).toBe(code === 0 ? starts - 1 : code === 1 ? starts : 0)
})
