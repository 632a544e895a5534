/*
 * Puts a real server process under heavy load over HTTP and WebSocket and checks that another
 * account still gets its answers. The tests share one server, started on a free port with a
 * temporary data folder, so usernames must differ between tests and the heap has to shrink again
 * after each load. A separate watcher process records how long the other account waits, while
 * `probe` asks the server itself about blocked time and heap. `bear` combines both around a given
 * load. The test that kills the server starts its own, and then looks for every text that was
 * confirmed.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { readdirSync, readFileSync, statSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { request } from 'node:http'
import { connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, it, onTestFinished, type TestContext, vi } from 'vitest'
import { WebSocket } from 'ws'
import * as Y from 'yjs'
import type { YjsSyncMessage } from '@/api/realtime'
import type { Note, SearchHit } from '@/api/records'
import type { YjsExchange } from '@/api/routes/notes'
import type { NoteVersion } from '@/api/routes/sharing'
import { zipStream } from '../files/zip'
import { floodSeconds, isBench } from './testMeasures'
import { countSlowLetters, createSlowUpdate, decode, encode } from './testSharedNotes'
import type { Wait } from './testWaits'

/**
 * One account sends as many requests as possible while the server has to keep answering another one. `npm run bench floods`
 * sends more and measures the response times. `SORNA_FLOOD_SECONDS=600` runs for ten minutes and prints details;
 * `SORNA_FLOOD_ONLY=sockets` selects one kind of request.
 */
const isLong = floodSeconds > 0
/**
 * Chooses the larger amounts of data and of parallel requests. Without a benchmark or a long run,
 * the smaller ones apply.
 */
const isFull = isBench || isLong
/**
 * Length of the first test's flood. A `floodSeconds` of 600 gives 600; with 0 it is 30 in a
 * benchmark and 3 otherwise.
 */
const seconds = floodSeconds || (isBench ? 30 : 3)
const only = process.env.SORNA_FLOOD_ONLY
const password = 'secret-password'

let server: ChildProcess
let url = ''
let data = ''
/**
 * Running total of what was uploaded, the yardstick for how much the data folder may grow. `ask`,
 * the picture uploads and `spoil` add to it; `sendLong` and `sendSlowly` do not, as only the first
 * test reads it.
 */
let sent = 0

beforeAll(async () => {
  const port = await freePort()
  url = `http://127.0.0.1:${port}`
  data = await mkdtemp(join(tmpdir(), 'sorna-floods-'))
  // The server has to work with this limit.
  const memory = ['--max-old-space-size=700', '--expose-gc']
  // Both `--import` modules are loaded before `server/main.ts`: `tsx` so that Node can run
  // TypeScript, and the probe so that it is in place when the server starts.
  const program = ['--import', 'tsx', '--import', './server/tests/testProbe.mjs', 'server/main.ts']
  // The fourth `stdio` entry opens the message channel without which `server.send` in `probe`
  // would not work. Errors of the server still appear in the test output, its normal output does
  // not.
  server = spawn(process.execPath, [...memory, ...program], {
    env: { ...process.env, SORNA_PORT: String(port), SORNA_HOST: '127.0.0.1', SORNA_DATA: data },
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
  })
  const isUp = () => ask('/health').then(({ status }) => status === 200)
  // A refused connection makes `fetch` reject, which counts as not up yet, so the loop goes on
  // until the health check answers with 200.
  while (!(await isUp().catch(() => false))) await sleep(50) // not listening yet
})
afterAll(async () => {
  server.kill('SIGKILL')
  await rm(data, { recursive: true, force: true })
})

async function ask<T = Record<string, unknown>>(
  path: string,
  token = '',
  method = 'GET',
  body?: unknown,
  more: Record<string, string> = {},
) {
  // A string is sent as it is, so a large body can be serialized once and reused by many requests.
  // An undefined body leaves out both the body and its content type.
  const text = body === undefined || typeof body === 'string' ? body : JSON.stringify(body)
  const answer = await fetch(`${url}/api${path}`, {
    method,
    headers: { Authorization: `Bearer ${token}`, ...(text && { 'Content-Type': 'application/json' }), ...more },
    body: text,
  })
  // Reached only when the server has answered, so refused or broken requests do not raise the
  // total. It counts characters, which equals bytes only for ASCII text.
  sent += text?.length ?? 0
  return { status: answer.status, body: (await answer.json()) as T }
}

/** The longest time for which the server's thread was blocked since the last call, and its heap size. */
async function probe(): Promise<{ longest: number; heap: number }> {
  // Listens before asking, so that the reply cannot be missed. Replies carry nothing that links
  // them to a question, so two calls must not overlap: both would take the first reply.
  const told = once(server, 'message')
  server.send('look')
  return (await told)[0]
}

/**
 * The token goes into `ask` as it is. Every account gets the same password, which `watchAs` relies
 * on when it passes the password to the watcher.
 */
const register = async (username: string) =>
  (await ask<{ token: string }>('/auth/register', '', 'POST', { username, password })).body.token

it('answers others while one account sends all kinds of requests at once', {
  timeout: (seconds + 300) * 1000,
}, async ({ task }) => {
  const mallory = await register('mallory')
  await register('alice')
  const write = async (title: string, content: string) => {
    const note = { title, content, contentText: content, contentFormat: 'markdown' }
    return (await ask<Note>('/notes', mallory, 'POST', note)).body
  }
  // The sentence has 22 characters, so this makes 2.2 million characters, or 4.4 million in a full
  // run.
  const text = 'All work and no play. '.repeat(isFull ? 200_000 : 100_000)
  // A heading of 200,000 links that are opened but never closed, then 400,000 short words: 1.6
  // million characters that are laborious to parse. The `headings` and `blocks` floods request
  // this note.
  const slow = await write('slow', `# ${'[a]('.repeat(200_000)}\n${'a '.repeat(400_000)}`)
  const long = await write('long', text)
  const [folder] = (await ask<{ id: string }[]>('/notebooks', mallory)).body
  const share = (await ask<{ shareToken: string }>('/shares', mallory, 'POST', { noteId: long.id, password })).body
  const line = await write('line', 'a'.repeat(7000))
  const letters = await write('letters', 'a'.repeat(7000))
  const open = { noteId: letters.id, permission: 'comment' }
  const door = (await ask<{ shareToken: string }>('/shares', mallory, 'POST', open)).body.shareToken
  // About 6 MB of text that turns into 2,000,001 separate objects when parsed, and so takes far
  // more memory than its length suggests.
  const manyValues = `{"type":"doc","content":[${'{},'.repeat(2_000_000)}{}]}`
  // The picture has 6500 × 6500 pixels with 3 bytes each, so decoding it takes about 127 MB. It is
  // made before the watcher starts, to keep this work out of the measured time.
  const picture = await vastPicture()
  const stopWatching = await watchAs('alice')
  // Disk size and sent amount are both noted after the preparations, so that only the flood counts
  // in the comparison at the end.
  const disk = sizeOf(data)
  const sentBefore = sent
  const end = Date.now() + seconds * 1000

  /** Sends this number of requests in parallel, repeatedly. */
  const many = (count: number, attempt: (index: number, until: number) => Promise<unknown>) => (until: number) =>
    Promise.all(
      Array.from({ length: count }, async (_, index) => {
        // Each of the parallel loops waits for its own attempt before starting the next, so
        // `count` is also the highest number of attempts running at once. The short pause keeps
        // instantly refused attempts from spinning.
        while (Date.now() < until) {
          await attempt(index, until).catch(() => {}) // rejected or aborted
          await sleep(5)
        }
      }),
    )
  const large = JSON.stringify({ title: 'x', content: text, contentText: text, contentFormat: 'markdown' })
  const floods: Record<string, (until: number) => Promise<unknown>> = {
    search: many(20, (index) => ask(`/search?q=${index % 2 ? 'a.'.repeat(1500) : 'a b c'}`, mallory)),
    headings: many(20, () => ask(`/notes/${slow.id}/headings`, mallory)),
    blocks: many(5, () => ask(`/blocks/note/${slow.id}`, mallory)),
    passwords: many(isFull ? 100 : 10, (index) =>
      index % 2
        ? ask('/shares', mallory, 'POST', { noteId: long.id, password })
        : ask(`/shared/${share.shareToken}/verify`, '', 'POST', { password: `${index}` }),
    ),
    folders: many(isFull ? 50 : 5, () =>
      ask(`/knowledge-tree/nodes/notebook:${folder?.id}/password`, mallory, 'PUT', { newPassword: password }),
    ),
    saves: many(isFull ? 10 : 3, () => ask('/notes', mallory, 'POST', large)),
    unread: many(isFull ? 100 : 20, (index, until) =>
      readNothing(`/api/notes/${long.id}`, mallory, index % 2 === 0, until),
    ),
    values: many(3, (index) =>
      index % 2
        ? ask('/notes', mallory, 'POST', { title: 'x', content: manyValues, contentFormat: 'tiptap-json' })
        : ask('/mindmaps', mallory, 'POST', { title: 'x', data: manyValues }),
    ),
    icons: many(3, () => ask('/notebooks', mallory, 'POST', { name: 'x', icon: text })),
    dates: many(5, async () => {
      // A week after this date lies in the year 10000, which no longer fits the four-digit form.
      // Marking the task as done then makes the server deal with the repetition.
      const task = { title: 'x', dueDate: '9999-12-31', repeatRule: 'weekly' }
      const { id } = (await ask<{ id: string }>('/tasks', mallory, 'POST', task)).body
      await ask(`/tasks/${id}`, mallory, 'PUT', { status: 'done' })
      await sleep(200)
    }),
    depths: many(3, async (_, until) => {
      // Each new folder becomes the parent of the next, giving a chain of up to 600 levels. The
      // loop ends early when an answer has no id, for example because the server refused.
      let parentId = folder?.id
      for (let depth = 0; depth < 600 && parentId && Date.now() < until; depth += 1) {
        parentId = (await ask<{ id?: string }>('/notebooks', mallory, 'POST', { name: 'x', parentId })).body.id
      }
    }),
    zones: many(20, () => ask('/tasks', mallory, 'GET', undefined, { 'X-Time-Zone': `Europe/${Math.random()}` })),
    pictures: many(3, async () => {
      // `ask` sends only JSON, so the form goes through `fetch` directly and its size is added to
      // `sent` by hand. No content type is given, because `fetch` has to add the form's boundary
      // itself.
      const form = new FormData()
      form.append('noteId', long.id)
      form.append('file', new Blob([new Uint8Array(picture)], { type: 'image/png' }), 'vast.png')
      const headers = { Authorization: `Bearer ${mallory}` }
      const answer = await fetch(`${url}/api/attachments`, { method: 'POST', headers, body: form })
      sent += picture.length
      const { id } = (await answer.json()) as { id: string }
      // Reading the whole answer makes the attempt last until the reduced picture has been
      // delivered, instead of starting the next upload early.
      await (await fetch(`${url}/api/attachments/${id}?size=480`, { headers })).arrayBuffer()
    }),
    comments: many(20, async (index) => {
      // Every loop keeps its own session but uses a new guest name for each comment.
      const session = { 'X-Share-Session': `session-${index}` }
      await ask(`/shared/${door}/content`, '', 'GET', undefined, session)
      await ask(`/shared/${door}/comments`, '', 'POST', { content: 'x', guestName: `${Math.random()}` }, session)
    }),
    // Both at once and letter by letter.
    words: many(5, (index, until) => spoil(mallory, line.id, 6500 - index, until)),
    letters: many(1, (_, until) => spoil(mallory, letters.id, 1, until)),
    rewritten: many(3, async (index) => {
      // Replaces the whole text while `letters` changes the same note letter by letter. Cutting at
      // 7000 characters keeps the note from growing with each round. Three loops compete for the
      // same version, so some of these saves may be turned down.
      const { content, version } = (await ask<Note>(`/notes/${letters.id}`, mallory)).body
      const next = `${content.slice(0, 7000)}${index}`
      await ask(`/notes/${letters.id}`, mallory, 'PUT', { content: next, contentText: next, version })
    }),
    sockets: many(isFull ? 200 : 60, (index, until) => shout(mallory, long.id, index % 2 === 0, until)),
  }
  const chosen = Object.entries(floods).filter(([name]) => !only || only === name)
  const begun: { at: number; name: string }[] = []
  /** With enough time, each kind of request runs alone before all run together, because accounts are limited. */
  async function flood(): Promise<void> {
    // One equal part of the time for each kind and one for the joint run. With 600 seconds and all
    // 18 kinds, that is 600,000 / 19, or about 31.6 seconds each.
    const share = (seconds * 1000) / (chosen.length + 1)
    for (const [name, flood] of isLong ? chosen : []) {
      begun.push({ at: Date.now(), name })
      // The race moves on when the time is up, even if a request of this kind is still hanging.
      await Promise.race([flood(Date.now() + share), sleep(share)])
    }
    begun.push({ at: Date.now(), name: 'all' })
    // The joint run lasts until the common `end`. In a short run, where the loop above is skipped,
    // this is the whole time.
    await Promise.all(chosen.map(([, flood]) => flood(end)))
  }
  // Not awaited, because hanging requests could delay it far beyond `end`. The clock alone decides
  // when measuring stops.
  void flood()
  await sleep(end - Date.now())
  const waits = stopWatching()
  // Later compared with 1.25 times the amount sent plus 20 MB: after 100 MB of requests, the
  // folder may have grown by 145 MB.
  const grown = sizeOf(data) - disk
  // Puts the answer that cost the most work first. Both the printed list and `waits[0]` below
  // depend on this order.
  waits.sort((a, b) => b.work - a.work)
  const memory = Math.max(...waits.map(({ memory }) => memory))
  const inMegabytes = { memory: memory >> 20, grown: grown >> 20, sent: Math.round((sent - sentBefore) / 2 ** 20) }
  if (isLong)
    console.log({
      answers: waits.length,
      longest: waits.slice(0, 12).map(({ at, wait, work }) => {
        // `begun` is filled in order of time, so the last entry that is not later than the answer
        // names the flood running at that moment.
        const current = begun.findLast((flood) => flood.at <= at)?.name
        return `${work} ms of work in ${wait} ms: ${current}`
      }),
      ...inMegabytes,
    })
  expect(waits.filter(({ status }) => status !== 200)).toEqual([])
  task.meta.waits = {
    'Waiting for an answer beside a flood of all kinds of requests': waits[0]?.work ?? 0,
    'Signing in beside a hundred checks of passwords': Math.max(...waits.map(({ workBeside }) => workBeside)),
  }
  // The limit is 1 GB although the heap is restricted to 700 MB, as buffers and native libraries
  // use memory outside of it.
  expect(memory).toBeLessThan(2 ** 30)
  // Includes the search index and the log of the database.
  expect(grown).toBeLessThan((sent - sentBefore) * 1.25 + 20 * 2 ** 20)
})

/** Runs an attack, and checks the response times of another user and the memory afterwards. */
async function bear({ task }: TestContext, username: string, attack: () => Promise<unknown>): Promise<void> {
  await register(username)
  // Asking resets the longest blocked time, so the preparations of the test are not blamed on the
  // load that follows.
  await probe()
  const stopWatching = await watchAs(username)
  await attack()
  const waits = stopWatching()
  const { longest, heap } = await probe()
  // Without any recorded save this is 0, and the entry for saves is then left out of the results
  // below.
  const save = Math.max(0, ...waits.filter(({ isSave }) => isSave).map(({ wait }) => wait))
  if (isLong) console.log({ longest, heap: heap >> 20, save, wait: Math.max(...waits.map(({ wait }) => wait)) })
  expect(server.exitCode).toBeNull()
  expect(waits.filter(({ status }) => status !== 200)).toEqual([])
  task.meta.waits = {
    [`Thread blocked: ${task.name}`]: longest,
    ...(save > 0 && { [`Slowest save of another user: ${task.name}`]: save }),
  }
  // Memory may take a while to be released, so the heap gets 30 seconds to fall below 250 MB.
  // These further probes reset the blocked time, which does no harm because `longest` was read
  // before.
  await vi.waitFor(async () => expect((await probe()).heap).toBeLessThan(250 * 2 ** 20), {
    timeout: 30_000,
    interval: 500,
  })
}

/** Stops after this number of answers or a time limit, because the worst delays occur at the beginning. */
async function atOnce(
  asked: ((signal: AbortSignal) => Promise<Response>)[],
  enough = asked.length,
  timeout = 10_000,
): Promise<Record<number, number>> {
  const end = new AbortController()
  const { signal } = end
  // Resolves to undefined, whereas a body that was read is an `ArrayBuffer`, which is truthy even
  // when empty. That is how the race below tells an abort from a finished answer.
  const aborted = once(signal, 'abort').then(() => undefined)
  // In a long run the limit is ten minutes, whatever `timeout` says.
  const patience = setTimeout(() => end.abort(), isLong ? 600_000 : timeout)
  let answered = 0
  const counts: Record<number, number> = {}
  await Promise.all(
    asked.map(async (one) => {
      try {
        const answer = await one(signal)
        // In Node 20, reading a compressed body may never settle after an abort.
        if (!(await Promise.race([answer.arrayBuffer(), aborted]))) throw signal.reason
        // Counted only after the whole body has arrived, so an answer that breaks off midway goes
        // under 0 instead of its status.
        counts[answer.status] = (counts[answer.status] ?? 0) + 1
        answered += 1
        // Answers of any status count towards `enough`. The abort then ends all requests still
        // open, which land under 0. A long run skips this and lets every request finish or time
        // out.
        if (answered >= enough && !isLong) end.abort()
      } catch {
        counts[0] = (counts[0] ?? 0) + 1 // aborted
      }
    }),
  )
  // Otherwise the timer would stay active after all requests have ended, for up to ten minutes in
  // a long run.
  clearTimeout(patience)
  return counts
}

/** Posts JSON without copying it, as `fetch` would, and skips the content of the answer. */
function sendLong(path: string, token: string, body: Buffer, signal: AbortSignal): Promise<Response> {
  const headers = {
    Authorization: `Bearer ${token}`,
    'Content-Type': 'application/json',
    'Content-Length': body.length,
  }
  return new Promise((resolve, reject) => {
    const sending = request(`${url}/api${path}`, { method: 'POST', headers, signal }, (answer) => {
      // Wraps the bare status in a `Response`, so that `atOnce` can treat this like a result of
      // `fetch`.
      answer.on('end', () => resolve(new Response(null, { status: answer.statusCode }))).on('error', reject)
      // Without reading, `end` would never fire and the promise would stay open.
      answer.resume()
    })
    sending.on('error', reject).end(body)
  })
}

it('survives many accounts sending two notes of 30 MB each at once', { timeout: 700_000 }, async (test) => {
  const people = await Promise.all(Array.from({ length: isFull ? 25 : 8 }, (_, index) => register(`person${index}`)))
  // A single character beyond Latin-1 doubles the memory of a string.
  const text = `中${'All work and no play makes. '.repeat(500_000)}`
  // The text has 14 million characters and appears twice, so the body is about 28 MB. Eight
  // accounts sending it twice each come to about 450 MB at once. All requests share this one
  // buffer, which keeps the memory of the test process low.
  const body = Buffer.from(JSON.stringify({ title: 'x', content: text, contentText: text, contentFormat: 'markdown' }))
  const post = (token: string) => (signal: AbortSignal) => sendLong('/notes', token, body, signal)
  await bear(test, 'bea', async () => {
    const counts = await atOnce(
      people.flatMap((token) => [post(token), post(token)]),
      isFull ? 4 : 2,
      60_000,
    )
    if (isLong) console.log(counts)
    // 0 stands for requests that were aborted or failed to connect. A 503 is accepted because the
    // server may decline work under load; any other status fails the test.
    expect(Object.keys(counts).filter((status) => !['0', '200', '503'].includes(status))).toEqual([])
    // Declining every request would satisfy the check above, so at least one note has to be saved.
    expect(counts[200]).toBeGreaterThan(0)
  })
})

it('survives each kind of job being started many times at once', { timeout: 700_000 }, async (test) => {
  const eve = await register('eve')
  const text = 'All work and no play makes. '.repeat(isFull ? 10_000 : 2000)
  const length = isFull ? 50_000 : 5000
  // Random ids that belong to no note, so the jobs have to cope with long lists of unknown
  // entries.
  const ids = Array.from({ length }, () => randomUUID())
  const notes = Array.from({ length: 10 }, (_, index) => ({ title: `${index}`, content: text }))
  for (const { title, content } of notes) {
    await ask('/notes', eve, 'POST', { title, content, contentText: content, contentFormat: 'markdown' })
  }
  const items = Array.from({ length: 1000 }, () => ({ title: 'x' }))
  const template = await ask<{ id: string }>('/task-templates', eve, 'POST', { name: 'x', items })
  const parts = { sy: '20250101000000-abcdefg.sy', favorites: 'conversations/1/messages.json' }
  const nodes = Array.from({ length }, () => ({
    Type: 'NodeParagraph',
    Children: [{ Type: 'NodeText', Data: 'x' }],
  }))
  const messages = Array.from({ length }, (_, index) => ({ id: `favorite_${index}_1_text_0`, content: 'x' }))
  const box = await packed(`box/${parts.sy}`, { Type: 'NodeDocument', Children: nodes })
  const favorites = await packed(parts.favorites, { conversation: { username: '__favorites__' }, messages })
  const markdown = notes.map((note) => ({ ...note, markdown: text, inlineAssets: [] }))

  // Only prepares a request; it starts when `atOnce` passes in the signal. A `Blob` is uploaded as
  // a form, another object as JSON, and without a body it becomes a GET.
  const send = (path: string, body?: object) => (signal: AbortSignal) => {
    const isFile = body instanceof Blob
    const form = new FormData()
    if (isFile) form.append('file', body, 'x.zip')
    return fetch(`${url}/api${path}`, {
      method: body ? 'POST' : 'GET',
      headers: { Authorization: `Bearer ${eve}`, ...(body && !isFile ? { 'Content-Type': 'application/json' } : {}) },
      body: isFile ? form : body && JSON.stringify(body),
      signal,
    })
  }
  const kinds = [
    send('/attachments/remote-image-localization/jobs', { noteIds: ids }),
    send('/attachments/remote-image-localization/scan', { noteIds: ids }),
    send('/note-transfers/preview', { sourceNoteIds: ids, mode: 'copy', targetNotebookId: ids[0] }),
    send(`/task-templates/${template.body.id}/apply`, { projectId: null }),
    send('/icloud/import', { notes }),
    send('/export/import', { notes }),
    send('/export/import/siyuan-package', box),
    send('/attachments/import-wechat-favorites-package?dryRun=1', favorites),
    send('/export/markdown-package/jobs', { notes: markdown }),
    send('/export/notes'),
    send('/settings/import-batches/package'),
  ]
  await bear(test, 'fay', async () => {
    // Eleven kinds, three times each, make 33 requests, or 220 in a full run. `atOnce` gives up
    // after ten seconds, so slow jobs may be cut off and counted under 0.
    const counts = await atOnce(kinds.flatMap((kind) => Array.from({ length: isFull ? 20 : 3 }, () => kind)))
    if (isLong) console.log(counts)
    // Refused and aborted jobs are fine here; only an internal error is not.
    expect(counts[500]).toBeUndefined()
  })
})

/** Announces a large body and sends 5 kB per second. */
function sendSlowly(path: string, token = ''): () => void {
  // A plain socket, because the request is deliberately left incomplete and its pace is set by
  // hand.
  const line = connect(Number(new URL(url).port), '127.0.0.1')
  // Without a listener, an `error` event would be thrown in the test process.
  line.on('error', () => {}) // refused, or ended below
  // Without a token the header is left out, so the upload comes from someone who is not signed in.
  const userId = token && `Authorization: Bearer ${token}\r\n`
  const head = `POST /api${path} HTTP/1.1\r\nHost: x\r\nContent-Type: application/json\r\n${userId}`
  // Announces about 31.5 MB. At 5 kB per second this would take over 100 minutes, so the upload
  // never completes during the test.
  line.write(`${head}Content-Length: ${30 * 2 ** 20}\r\n\r\n{"title":"`)
  const timer = setInterval(() => line.write('x'.repeat(500)), 100)
  // The caller has to call this, or the timer goes on writing.
  return () => {
    clearInterval(timer)
    line.destroy()
  }
}

it('survives slow uploads, early disconnects and unread answers', { timeout: 700_000 }, async (test) => {
  const gus = await register('gus')
  const note = async (length: number) => {
    // The sentence has ten characters, so `length` should be a multiple of 10. The long note
    // repeats it 400,000 times, the short one holds it once.
    const fields = { title: 'x', content: 'All work. '.repeat(length / 10), contentFormat: 'markdown' }
    return (await ask<Note>('/notes', gus, 'POST', fields)).body
  }
  const [long, short] = [await note(4_000_000), await note(10)]
  const link = { noteId: short.id, permission: 'comment' }
  const { shareToken } = (await ask<{ shareToken: string }>('/shares', gus, 'POST', link)).body
  const [folder] = (await ask<{ id: string }[]>('/notebooks', gus)).body
  const content = 'All work and no play makes. '.repeat(isLong ? 600_000 : isBench ? 200_000 : 100_000)
  const notes = Array.from({ length: isLong ? 5 : 3 }, () => ({ title: 'x', content, contentFormat: 'markdown' }))
  const source = { targetNotebookId: folder?.id, filename: 'x.md', sha256: 'x', contentText: content }
  // Valid Base64, but the bytes in it are ordinary text and not an encoded Yjs update.
  const long64 = Buffer.from(content).toString('base64')
  const bodies: Record<string, object> = {
    '/notes': { title: 'x', content, contentFormat: 'markdown' },
    [`/notes/${short.id}/yjs/exchange`]: { updateBase64: long64 },
    '/folder-sync/import-file': { ...source, sourcePathHash: 'x' },
    '/export/import': { notes },
    '/icloud/import': { notes },
    '/oppocloud/import': { notes },
    '/export/markdown-package/jobs': { notes: notes.map((one) => ({ ...one, markdown: content, inlineAssets: [] })) },
    '/export/download-jobs': { content },
  }
  // Breaks the connection after three seconds, whether the body is still being sent or the answer
  // is still awaited.
  async function hangUp(path: string, body: Buffer): Promise<void> {
    await sendLong(path, gus, body, AbortSignal.timeout(3000)).catch(() => {}) // as wanted
  }
  await bear(test, 'hal', async () => {
    // Eight paths, each with and without a token, plus five uploads to the shared note make 21
    // slow connections.
    const slow = Object.keys(bodies).flatMap((path) => [sendSlowly(path, gus), sendSlowly(path)])
    slow.push(...Array.from({ length: 5 }, () => sendSlowly(`/shared/${shareToken}/comments`)))
    const until = Date.now() + (isLong ? 60_000 : 6000)
    const unread = Array.from({ length: 40 }, (_, index) => {
      return readNothing(`/api/notes/${long.id}`, gus, index % 2 === 0, until).catch(() => {}) // refused
    })
    const hangUps = Object.entries(bodies).flatMap(([path, body]) => {
      const text = Buffer.from(JSON.stringify(body))
      return Array.from({ length: isLong ? 12 : 2 }, () => hangUp(path, text))
    })
    // The final sleep keeps the slow uploads open for the full time, even when everything else has
    // ended sooner.
    await Promise.all([...hangUps, ...unread, sleep(until - Date.now())])
    // Ends the uploads before `bear` checks the heap, which could otherwise still hold their
    // unfinished bodies.
    for (const end of slow) end()
  })
})

it('saves and changes notes with millions of characters or thousands of images', {
  timeout: 700_000,
}, async (test) => {
  const lea = await register('lea')
  const size = isBench ? 10 : 1
  const text = 'All work and no play. '.repeat(90_000 * size)
  // Each link with its line break has 59 characters, so 33,000 of them give about 1.9 million,
  // close to the length of `text`.
  const pictures = Array.from({ length: 33_000 * size }, () => `![](/api/attachments/${randomUUID()})`).join('\n')
  await bear(test, 'max', async () => {
    for (const begun of [text, pictures]) {
      const note = { title: 'x', content: begun, contentText: begun.slice(0, 4_000_000), contentFormat: 'markdown' }
      const { id, version } = (await ask<Note>('/notes', lea, 'POST', note, { 'X-Request-Key': randomUUID() })).body
      // Changes both the beginning and the end. The length makes the added word different for the
      // two notes, so the search after the loop can match only one of them.
      const content = `${begun.slice(30)} lighthouse${begun.length}`
      const saved = await ask<Note>(`/notes/${id}`, lea, 'PUT', { content, contentText: 'x', version })
      // Compares first and then checks the boolean, because a failed `toBe` on the texts would
      // print a difference of millions of characters.
      expect(saved.body.content === content).toBe(true)
      // The text read in advance must equal the stored one.
      const history = `/shares/note/${id}/versions`
      const { versions } = (await ask<{ versions: NoteVersion[] }>(history, lea)).body
      // The last entry in the list has to hold the text from before the change.
      const before = await ask<NoteVersion>(`${history}/${versions.at(-1)?.id}`, lea)
      expect(before.body.content === begun).toBe(true)
    }
  })
  // The change was sent with `x` as its plain text, so this word can be found only through the
  // content itself.
  expect((await ask<SearchHit[]>(`/search?q=lighthouse${pictures.length}`, lea)).body).toHaveLength(1)
})

it('dissolves a folder with thousands of notes', { timeout: 700_000 }, async (test) => {
  const ida = await register('ida')
  const { id } = (await ask<{ id: string }>('/notebooks', ida, 'POST', { name: 'Large' })).body
  const notes = Array.from({ length: isFull ? 5000 : 2000 }, (_, index) => ({ title: `${index}`, content: 'x' }))
  const parts = isBench ? 3 : 1
  for (let part = 0; part < parts; part += 1) await ask('/export/import', ida, 'POST', { notebookId: id, notes })
  await bear(test, 'jon', async () => {
    expect((await ask(`/knowledge-tree/nodes/notebook:${id}?mode=promote`, ida, 'DELETE')).status).toBe(200)
  })
  const left = (await ask<{ notebookId: string | null }[]>('/notes', ida)).body
  // Dissolving the folder must not delete its notes: all of them still have to exist, and none may
  // refer to the removed folder.
  expect(left.filter(({ notebookId }) => notebookId !== id)).toHaveLength(parts * notes.length)
})

/** A server that is restarted after crashes, as with `npm start`. */
async function startKept() {
  const folder = await mkdtemp(join(tmpdir(), 'sorna-killed-'))
  const port = await freePort()
  // The keeper passes SIGTERM on to the server, so that ending the keeper does not leave the
  // server running.
  const script = `import { serverArguments } from './scripts/joinServer.mjs'
    import { keepRunning } from './scripts/keepRunning.mjs'
    const server = keepRunning(await serverArguments(process.cwd()), {})
    process.on('SIGTERM', () => server.kill('SIGTERM'))`
  const keeper = spawn(process.execPath, ['--input-type=module', '-e', script], {
    env: { ...process.env, SORNA_PORT: String(port), SORNA_HOST: '127.0.0.1', SORNA_DATA: folder },
    stdio: 'ignore',
  })
  const address = `http://127.0.0.1:${port}/api`
  return {
    address,
    /** Returns its process. */
    async isUp(): Promise<number> {
      const isHealthy = () => fetch(`${address}/health`).then(({ ok }) => ok)
      while (!(await isHealthy().catch(() => false))) await sleep(10) // not listening yet
      // Linux lists the child processes of a thread here. The conversion works because the keeper
      // has exactly one child, and it yields a new number after each restart.
      return Number(readFileSync(`/proc/${keeper.pid}/task/${keeper.pid}/children`, 'utf8'))
    },
    async end() {
      // Listens before the signal is sent, and removes the folder only after the keeper has
      // exited.
      const ended = once(keeper, 'exit')
      keeper.kill()
      await ended
      await rm(folder, { recursive: true })
    },
  }
}

/** CPU time of all threads of a process in milliseconds. */
function workOf(pid: number): number {
  // The process name stands in parentheses and may contain spaces, so counting starts after it.
  // There, fields 11 and 12 are the user and system time in ticks of usually 10 ms: 120 and 30
  // ticks give 1500 ms.
  const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ')[1]?.split(' ') ?? []
  return (Number(fields[11]) + Number(fields[12])) * 10
}

it('loses no confirmed text when the server is killed while users are writing', async ({ task }) => {
  const { address, isUp, end } = await startKept()
  // Registered before the first check, so the keeper is also stopped when the test fails.
  onTestFinished(end)
  const killed = await isUp()

  let answers = 0
  // Waits until more than 50 further answers have arrived. This proves that the writers are busy
  // before the kill, and that they really go on after the restart.
  const moreAnswers = () => {
    const before = answers
    return vi.waitFor(() => expect(answers).toBeGreaterThan(before + 50), { timeout: 30_000 })
  }

  /** Like the client: repeats unanswered requests unchanged. */
  async function send<T>(path: string, token: string, method = 'GET', body?: object): Promise<T> {
    // Created once, outside the loop, so each repetition carries the same key. A change may have
    // been stored although its answer was lost, and the key lets the server recognize it.
    const headers = {
      'X-Request-Key': randomUUID(),
      Authorization: `Bearer ${token}`,
      ...(body && { 'Content-Type': 'application/json' }),
    }
    for (;;) {
      const sent = fetch(address + path, { method, headers, body: body && JSON.stringify(body) })
      // A refused connection and an answer that breaks off both become undefined and lead to
      // another attempt.
      const answer = await sent.then(async (got) => ({ ok: got.ok, body: await got.json() })).catch(() => undefined)
      // An error status is a real answer, so it ends the test instead of being repeated.
      if (answer && !answer.ok) throw new Error(`${method} ${path}: ${JSON.stringify(answer.body)}`)
      if (answer) answers += 1
      if (answer) return answer.body as T
      await sleep(20)
    }
  }

  const { token } = await send<{ token: string }>('/auth/register', '', 'POST', { username: 'kay', password })
  const newNote = { title: 'x', content: 'Begun.', contentText: 'Begun.', contentFormat: 'markdown' }
  const shared = await send<Note>('/notes', token, 'POST', newNote)
  let isEnough = false

  /** Saves complete texts of separate notes. */
  async function writeAlone(): Promise<[Note, string]> {
    let note = await send<Note>('/notes', token, 'POST', { ...newNote, id: randomUUID() })
    let text = newNote.content
    // Each save builds on the version from the previous answer. The loop ends only after an
    // answer, so the returned text is always one that the server has confirmed.
    for (let word = 0; !isEnough; word += 1) {
      text += ` word${word}`
      const change = { content: text, contentText: text, version: note.version }
      note = await send<Note>(`/notes/${note.id}`, token, 'PUT', change)
    }
    return [note, text]
  }

  /** Adds single words to one shared text. */
  async function writeTogether(name: string): Promise<string[]> {
    const doc = new Y.Doc()
    const words: string[] = []
    const exchange = async (update: Uint8Array) => {
      const body = { updateBase64: encode(update) }
      const { stateBase64 } = await send<YjsExchange>(`/notes/${shared.id}/yjs/exchange`, token, 'POST', body)
      Y.applyUpdate(doc, decode(stateBase64))
    }
    // Sending the empty document fetches the current shared text before the first word is added.
    await exchange(Y.encodeStateAsUpdate(doc))
    while (!isEnough) {
      // Remembers the state before the insertion, so the update below contains only what came
      // after it, the new word.
      const before = Y.encodeStateVector(doc)
      // The dot marks the end of a word: without it, `a1` would also be found inside `a12`.
      const word = `${name}${words.length}.`
      doc.getText('content').insert(0, word)
      words.push(word)
      await exchange(Y.encodeStateAsUpdate(doc, before))
    }
    return words
  }

  const alone = Promise.all(Array.from({ length: 5 }, writeAlone))
  const together = Promise.all(['a', 'b', 'c'].map(writeTogether))
  await moreAnswers()
  // SIGKILL cannot be handled, so the server gets no chance to write anything out before it dies.
  process.kill(killed, 'SIGKILL')
  const back = await isUp()
  task.meta.waits = { 'Starting again after a kill': workOf(back) }
  expect(back).not.toBe(killed)
  await moreAnswers()
  // Each writer still finishes its current request, so awaiting both groups below leaves nothing
  // unconfirmed.
  isEnough = true
  for (const [{ id }, text] of await alone) {
    expect((await send<Note>(`/notes/${id}`, token)).content).toBe(text)
  }
  const words = (await together).flat()
  const { content } = await send<Note>(`/notes/${shared.id}`, token)
  // Splitting at a word gives two parts when it occurs exactly once. One part means that it was
  // lost, three that it was added twice.
  expect(words.filter((word) => content.split(word).length !== 2)).toEqual([])
})

async function packed(name: string, content: object): Promise<Blob> {
  const chunks = await zipStream([{ name, bytes: JSON.stringify(content) }]).toArray()
  return new Blob(chunks)
}

/** Requests a long answer and never reads it. */
async function readNothing(path: string, token: string, isPacked: boolean, until: number): Promise<void> {
  // `fetch` returns as soon as the headers have arrived. The body is left alone, so the server
  // cannot get rid of a long answer.
  const answer = await fetch(url + path, {
    headers: { Authorization: `Bearer ${token}`, 'Accept-Encoding': isPacked ? 'gzip' : 'identity' },
    signal: AbortSignal.timeout(Math.max(0, until - Date.now())),
  })
  await sleep(Math.min(10_000, until - Date.now()))
  answer.body?.cancel().catch(() => {}) // aborted already
}

/** Sends many messages, with or without reading answers. */
async function shout(token: string, noteId: string, listens: boolean, until: number): Promise<void> {
  const socket = new WebSocket(`${url.replace('http', 'ws')}/ws?token=${token}`)
  // Also resolves on errors, whose event needs a listener in any case. It never yields `true`,
  // which is why `isOpen` is compared strictly below.
  const closed = new Promise((resolve) => socket.on('close', resolve).on('error', resolve))
  const isOpen = await Promise.race([new Promise((resolve) => socket.on('open', () => resolve(true))), closed])
  if (isOpen === true) {
    // Stops reading from the connection, so the server's messages pile up on their way.
    if (!listens) socket.pause()
    while (Date.now() < until && socket.readyState === socket.OPEN) {
      for (const type of ['presence', 'y:join', 'subscribe', 'cursor']) {
        // When the server reads slowly, unsent messages collect in the test process. Above 1 MB
        // the message is skipped, so the test does not run out of memory itself.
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

/** Sends malicious changes to a shared note for a while. */
async function spoil(token: string, noteId: string, count: number, until: number): Promise<void> {
  const socket = new WebSocket(`${url.replace('http', 'ws')}/ws?token=${token}`)
  const closed = new Promise<void>((resolve) => {
    socket.on('close', () => resolve()).on('error', () => resolve())
  })
  // The state last received from the server and the number of slow letters in it. Each update is
  // built from both, and the next one is sent only after the last was acknowledged.
  let document = new Uint8Array()
  let letters = 0
  function write(): void {
    const update = encode(createSlowUpdate(document, count, letters))
    sent += update.length
    socket.send(JSON.stringify({ type: 'y:update', noteId, operationId: 'x', update }))
  }
  socket.on('message', (data) => {
    const { type, state } = JSON.parse(data.toString()) as YjsSyncMessage & { type: string }
    // The order is fixed: greeting, joining, receiving the state, and then updates in turn with
    // acknowledgements.
    if (type === 'connected') socket.send(JSON.stringify({ type: 'y:join', noteId }))
    if (type === 'y:sync') {
      document = decode(state)
      // Counts the letters from earlier connections too, so a new connection continues where the
      // last one stopped.
      letters = countSlowLetters(document)
    }
    // Closing depends on this sum. With one letter per update and 37 already there, the 63rd
    // acknowledgement reaches 100 and closes the connection, after which `many` opens a new one.
    if (type === 'y:ack') letters += count
    // Repeatedly, so that the server has to load the document.
    if (type === 'error' || (type === 'y:ack' && letters % 100 === 0)) socket.close()
    else if (type === 'y:sync' || type === 'y:ack') write()
  })
  await Promise.race([closed, sleep(Math.max(0, until - Date.now()))])
  socket.terminate()
}

/** A small archive that becomes extremely large when extracted. */
const vastPicture = () =>
  sharp({ create: { width: 6500, height: 6500, channels: 3, background: 'white' } })
    .png({ progressive: true })
    .toBuffer()

/** Records the response times of another user until it is stopped. */
async function watchAs(username: string): Promise<() => Wait[]> {
  // A process of its own, because the load keeps this one busy and would distort the measured
  // times. The account must already be registered.
  const watcher = spawn(
    process.execPath,
    ['--import', 'tsx', 'server/tests/testWaits.ts', url, String(server.pid), username, password],
    { stdio: ['ignore', 'pipe', 'inherit'] },
  )
  let message = ''
  await new Promise<void>((resolve) => {
    watcher.stdout.on('data', (text) => {
      message += text
      // The first output shows that measuring has begun, so no load starts before that. Later
      // calls have no effect.
      resolve()
    })
  })
  return () => {
    watcher.kill('SIGKILL')
    // The kill can cut off the last line halfway, so everything after the last line break is
    // dropped before parsing.
    const lines = message.slice(0, message.lastIndexOf('\n')).split('\n')
    return lines.map((line) => JSON.parse(line) as Wait)
  }
}

function sizeOf(path: string): number {
  // The server keeps working while the folder is read, so a file may vanish after it was listed.
  // It then counts as 0 bytes.
  const found = statSync(path, { throwIfNoEntry: false })
  if (!found?.isDirectory()) return found?.size ?? 0
  return readdirSync(path).reduce((sum, name) => sum + sizeOf(join(path, name)), 0)
}

function freePort(): Promise<number> {
  return new Promise((resolve) => {
    // Port 0 lets the system choose a free one. It is passed on only after closing, so that the
    // server can bind to it.
    const probe = createServer().listen(0, '127.0.0.1', () => {
      const { port } = probe.address() as { port: number }
      probe.close(() => resolve(port))
    })
  })
}
