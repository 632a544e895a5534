/*
 * Starts the real server as a child process on a free port with a temporary data folder, then lets
 * one account flood it in several ways at once while a second account keeps sending ordinary
 * requests. The main loop times each of those requests and samples the server's memory; afterwards
 * the growth of the data folder is compared with what was sent. Setup fills the shared `url` and
 * `data` before the helpers use them, and `ask` adds to `sent`. Memory and thread times come from
 * `/proc`, so this needs Linux.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { readdirSync, readFileSync, statSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { WebSocket } from 'ws'
import type { Note } from '@/api/records'

/**
 * One account does its worst, while somebody else wants to see her folders. `SORNA_FLOOD_SECONDS=600` lets it do so for
 * ten minutes, and says what it came to; with `SORNA_FLOOD_ONLY=sockets` in one way only.
 */
const isLong = !!process.env.SORNA_FLOOD_SECONDS
const seconds = Number(process.env.SORNA_FLOOD_SECONDS || 4)
const only = process.env.SORNA_FLOOD_ONLY
const password = 'secret-password'

let server: ChildProcess
let url = ''
let data = ''
let sent = 0

beforeAll(async () => {
  const port = await freePort()
  url = `http://127.0.0.1:${port}`
  data = await mkdtemp(join(tmpdir(), 'sorna-floods-'))
  // The flag limits only V8's old heap, while buffers live outside it, so the test also checks the
  // resident memory of the whole process. Errors of the server reach the test's own output through
  // the inherited stderr.
  server = spawn(process.execPath, ['--max-old-space-size=1024', '--import', 'tsx', 'server/main.ts'], {
    env: { ...process.env, SORNA_PORT: String(port), SORNA_HOST: '127.0.0.1', SORNA_DATA: data },
    stdio: ['ignore', 'ignore', 'inherit'],
  })
  const isUp = () => ask('/health').then(({ status }) => status === 200)
  while (!(await isUp().catch(() => false))) await sleep(50) // not listening yet
})
afterAll(async () => {
  // SIGKILL can't be handled or delayed, so a server that is still busy with the flood ends too.
  server.kill('SIGKILL')
  await rm(data, { recursive: true, force: true })
})

async function ask<T = Record<string, unknown>>(path: string, token = '', method = 'GET', body?: unknown) {
  // A string is sent as it stands, so a large body can be serialized once and reused for each
  // attempt.
  const text = body === undefined || typeof body === 'string' ? body : JSON.stringify(body)
  const answer = await fetch(`${url}/api${path}`, {
    method,
    headers: { Authorization: `Bearer ${token}`, ...(text && { 'Content-Type': 'application/json' }) },
    body: text,
  })
  // Added only after an answer has arrived: a request that was cut off doesn't raise the permitted
  // disk growth. What the sockets send isn't counted either.
  sent += text?.length ?? 0
  return { status: answer.status, body: (await answer.json()) as T }
}

const register = async (username: string) =>
  (await ask<{ token: string }>('/auth/register', '', 'POST', { username, password })).body.token

it('one account does its worst, and everybody else is answered within a second', {
  timeout: (seconds + 60) * 1000,
}, async () => {
  const [mallory, alice] = [await register('mallory'), await register('alice')]
  const write = async (title: string, content: string) => {
    const note = { title, content, contentText: content, contentFormat: 'markdown' }
    return (await ask<Note>('/notes', mallory, 'POST', note)).body
  }
  const text = 'All work and no play. '.repeat(200_000)
  // One heading with 200,000 links that are opened and never closed, then 400,000 one-letter
  // words: 1.6 million characters in all.
  const slow = await write('slow', `# ${'[a]('.repeat(200_000)}\n${'a '.repeat(400_000)}`)
  const long = await write('long', text)
  const [folder] = (await ask<{ id: string }[]>('/notebooks', mallory)).body
  const share = (await ask<{ shareToken: string }>('/shares', mallory, 'POST', { noteId: long.id, password })).body
  // Measured after the setup, as is `sentBefore`, so that the notes written above count neither as
  // growth nor as sent.
  const disk = sizeOf(data)
  const sentBefore = sent
  const end = Date.now() + seconds * 1000

  /** So many at once, again and again. */
  const many = (count: number, attempt: (index: number) => Promise<unknown>) => () =>
    Promise.all(
      Array.from({ length: count }, async (_, index) => {
        // Each of the `count` loops waits for its attempt before it starts the next, so no more
        // than `count` run at once per flood. The deadline is checked between attempts only, and
        // the pause keeps attempts that fail at once from spinning.
        while (Date.now() < end) {
          await attempt(index).catch(() => {}) // refused, or cut off
          await sleep(5)
        }
      }),
    )
  // Holds the text twice, as content and as contentText. At 22 characters times 200,000 that is
  // 4.4 million each, so one save sends about 8.8 million.
  const large = JSON.stringify({ title: 'x', content: text, contentText: text, contentFormat: 'markdown' })
  const floods: Record<string, () => Promise<unknown>> = {
    search: many(20, (index) => ask(`/search?q=${index % 2 ? 'a.'.repeat(1500) : 'a b c'}`, mallory)),
    headings: many(20, () => ask(`/notes/${slow.id}/headings`, mallory)),
    blocks: many(5, () => ask(`/blocks/note/${slow.id}`, mallory)),
    passwords: many(100, (index) =>
      index % 2
        ? ask('/shares', mallory, 'POST', { noteId: long.id, password })
        : ask(`/shared/${share.shareToken}/verify`, '', 'POST', { password: `${index}` }),
    ),
    folders: many(50, () =>
      ask(`/knowledge-tree/nodes/notebook:${folder?.id}/password`, mallory, 'PUT', { newPassword: password }),
    ),
    saves: many(10, () => ask('/notes', mallory, 'POST', large)),
    unread: many(100, (index) => readNothing(`/api/notes/${long.id}`, mallory, index % 2 === 0, end)),
    sockets: many(200, (index) => shout(mallory, long.id, index % 2 === 0, end)),
  }
  // Not awaited, since the loop below has to measure while the floods run. If `only` is set, a
  // flood starts just when its name matches exactly.
  void Promise.all(Object.entries(floods).map(([name, flood]) => (!only || only === name) && flood()))

  // Beside other tests the machine itself holds everybody up: there, only what the server worked in the meantime counts.
  const startClock = isLong ? startWatch : () => watchWork(server)
  const waits: number[] = []
  let memory = 0
  for (let round = 0; Date.now() < end; round += 1) {
    const readClock = startClock()
    // Rounds 1, 21, 41 and so on sign in, the others list the notebooks.
    const signsIn = round % 20 === 1
    const { status } = signsIn
      ? await ask('/auth/login', '', 'POST', { username: 'alice', password })
      : await ask('/notebooks', alice)
    waits.push(readClock())
    expect(status).toBe(200)
    memory = Math.max(memory, memoryOf(server))
    await sleep(50)
  }
  const grown = sizeOf(data) - disk
  // Longest first, so `waits[0]` is the worst case and the first five are the ones a long run
  // prints.
  waits.sort((a, b) => b - a)
  const inMegabytes = { memory: memory >> 20, grown: grown >> 20, sent: (sent - sentBefore) >> 20 }
  if (isLong) console.log({ longest: waits.slice(0, 5), ...inMegabytes })
  // A long run holds the elapsed time against one second, a short one the work of the busiest
  // thread against ten.
  expect(waits[0]).toBeLessThan(isLong ? 1000 : 10_000)
  expect(memory).toBeLessThan(2 ** 30)
  // The search index and the database's own log take their share.
  expect(grown).toBeLessThan((sent - sentBefore) * 1.25 + 20 * 2 ** 20)
})

/** Asks for a long answer and never takes it. */
async function readNothing(path: string, token: string, isPacked: boolean, end: number): Promise<void> {
  // `fetch` resolves as soon as the headers are there. The body stays unread, so the server can't
  // get rid of the rest once the buffers between them are full.
  const answer = await fetch(url + path, {
    headers: { Authorization: `Bearer ${token}`, 'Accept-Encoding': isPacked ? 'gzip' : 'identity' },
  })
  await sleep(Math.min(10_000, end - Date.now()))
  await answer.body?.cancel()
}

/** Says much, and listens or not. */
async function shout(token: string, noteId: string, listens: boolean, end: number): Promise<void> {
  const socket = new WebSocket(`${url.replace('http', 'ws')}/ws?token=${token}`)
  // An error resolves this as well, so the race below can't hang, and the listener keeps a refused
  // connection from ending the test process. Neither a close code nor an error equals `true`,
  // which only opening gives.
  const closed = new Promise((resolve) => socket.on('close', resolve).on('error', resolve))
  const isOpen = await Promise.race([new Promise((resolve) => socket.on('open', () => resolve(true))), closed])
  if (isOpen === true) {
    // A paused socket reads nothing more, so whatever the server sends to it has to wait on the
    // way.
    if (!listens) socket.pause()
    while (Date.now() < end && socket.readyState === socket.OPEN) {
      for (const type of ['presence', 'y:join', 'subscribe', 'cursor']) {
        // Bounds what this process itself buffers per socket: about a million bytes plus one
        // message of some 10,000.
        if (socket.bufferedAmount < 1_000_000) {
          socket.send(
            JSON.stringify({ type, noteId, room: `note:${noteId}`, editing: true, cursor: 'x'.repeat(10_000) }),
          )
        }
      }
      await sleep(20)
    }
  }
  socket.terminate()
  await sleep(100)
}

function memoryOf({ pid }: ChildProcess): number {
  const status = readFileSync(`/proc/${pid}/status`, 'utf8')
  // The kernel gives VmRSS in units of 1024 bytes. If the line is missing, the result is NaN,
  // which stays in the maximum and fails the final comparison.
  return Number(/VmRSS:\s+(\d+)/.exec(status)?.[1]) * 1024
}

function startWatch(): () => number {
  const begun = performance.now()
  return () => Math.round(performance.now() - begun)
}

/** How long the busiest of its threads works from now on, in milliseconds: the others work at the same time. */
function watchWork({ pid }: ChildProcess): () => number {
  const readThreads = () =>
    new Map(readdirSync(`/proc/${pid}/task`).map((id) => [id, workOf(`/proc/${pid}/task/${id}`)]))
  const before = readThreads()
  // A thread that started after the first reading counts from 0, and one that has ended since is
  // left out.
  return () => Math.max(...[...readThreads()].map(([id, work]) => work - (before.get(id) ?? 0)))
}

function workOf(thread: string): number {
  try {
    // The thread's name stands in parentheses and may contain spaces, so the fields are counted
    // only from behind it. There the state has index 0, and the times in user and kernel mode have
    // 11 and 12.
    const [, figures = ''] = readFileSync(`${thread}/stat`, 'utf8').split(') ')
    const [asProgram = 0, inSystem = 0] = figures.split(' ').slice(11, 13).map(Number)
    // Takes a clock tick as 10 ms, the usual 100 per second on Linux: 30 and 12 ticks make 420 ms.
    return (asProgram + inSystem) * 10
  } catch {
    return 0 // ended in this moment
  }
}

function sizeOf(path: string): number {
  // The server may delete a file between the listing and this call; it then counts as 0.
  const found = statSync(path, { throwIfNoEntry: false })
  if (!found?.isDirectory()) return found?.size ?? 0
  return readdirSync(path).reduce((sum, name) => sum + sizeOf(join(path, name)), 0)
}

function freePort(): Promise<number> {
  return new Promise((resolve) => {
    // Port 0 lets the system choose. The promise resolves only when the probe has closed, since
    // the server couldn't bind the port before.
    const probe = createServer().listen(0, '127.0.0.1', () => {
      const { port } = probe.address() as { port: number }
      probe.close(() => resolve(port))
    })
  })
}
