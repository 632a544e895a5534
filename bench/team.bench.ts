/*
 * Runs a real server in a process of its own, fills it with a large team's notes and tasks, and
 * measures how it holds up. The steps build on one another: a first device visits and keeps its
 * cache, and the requests it made are replayed as the traffic of further pages. After that come
 * many pages at once, a new note, the first device's return and finally a long stretch of writing.
 * Most figures are held against a fixed limit instead of a bare twin.
 */
import { execFile, spawn } from 'node:child_process'
import { mkdtemp, rm } from 'node:fs/promises'
import { get } from 'node:http'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { Browser, BrowserContext, Page } from 'playwright-core'
import type { ListingAnswer } from '@/api/listingRecords'
import type { BackgroundJob, Note, Notebook } from '@/api/records'
import packageInfo from '../package.json' with { type: 'json' }
import { withClient } from './benchPage'
import type { BenchRow } from './run'

const noteCount = 30_000
const taskCount = 20_000
/**
 * Three of the twenty pages are real browser pages; the other 17 only replay requests, which loads
 * the server without needing a browser for each.
 */
const pageCount = 20
/** The others are the same requests. */
const realPages = 3
const missedChanges = 500
/** Who adds the note that the others see. */
const writer = 4
/** Of ten people writing. The goal is meant for fifteen. */
const minutes = Number(process.env.BENCH_MINUTES || 1)
const people = Array.from({ length: 10 }, (_, index) => (index ? `person${index}` : 'admin'))
const password = 'bench-password'
const words = 'river stone garden winter letter window music harbour lantern meadow copper silver 会议 旅行 笔记'.split(
  ' ',
)

/**
 * What is left out falls back to a plain GET by person 0, the admin.
 */
interface Question {
  /** Which of the people asks. */
  person?: number
  method?: string
  body?: unknown
  headers?: Record<string, string>
}

type Team = Awaited<ReturnType<typeof startTeam>>

/** A team with the notes of many years on the smallest server: half a gigabyte of memory. */
export function rows(): Promise<BenchRow[]> {
  return withClient(undefined, async (browser, clientFolder) => {
    const team = await startTeam(clientFolder)
    try {
      await team.fill()
      const device = await browser.newContext()
      // The context outlives its page, so what this visit has kept is still there when comeBack
      // opens the next one.
      const { page, paths } = await openPage(device, team)
      await untilKept(page)
      await page.close()
      // These run strictly one after another, so no measurement disturbs the next.
      return [
        ...(await openTogether(browser, team, paths)),
        ...(await addNote(browser, team)),
        ...(await comeBack(device, team)),
        await write(team),
      ]
    } finally {
      await team.close()
    }
  })
}

async function startTeam(clientFolder: string) {
  const data = await mkdtemp(join(tmpdir(), 'sorna-bench-team-'))
  const port = await freePort()
  const url = `http://127.0.0.1:${port}`
  // A separate process lets the heap be limited to 512 MB and its memory be read from outside,
  // free of the bench's own.
  const server = spawn(process.execPath, ['--max-old-space-size=512', '--import', 'tsx', 'server/main.ts'], {
    env: {
      ...process.env,
      SORNA_PORT: String(port),
      SORNA_HOST: '127.0.0.1',
      SORNA_DATA: data,
      SORNA_CLIENT: clientFolder,
      SORNA_ADMIN_PASSWORD: password,
    },
    stdio: ['ignore', 'ignore', 'inherit'],
  })
  // Listens from the start, so that an exit before close is called is not missed.
  const ended = new Promise((resolve) => server.once('exit', resolve))

  // Reads `tokens`, which is declared further down, so it may be called only after that line has
  // run. Headers given by the caller come last and win over the usual ones.
  async function request(path: string, { person = 0, method = 'GET', body, headers }: Question = {}) {
    const answer = await fetch(`${url}/api${path}`, {
      method,
      headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${tokens[person]}`, ...headers },
      ...(body !== undefined && { body: JSON.stringify(body) }),
    })
    if (!answer.ok) throw new Error(`${method} ${path}: ${answer.status} ${await answer.text()}`)
    return answer
  }
  const ask = async <T>(path: string, question?: Question) => (await (await request(path, question)).json()) as T

  // Asks with a bare fetch because there are no tokens yet. A refused connection becomes null and
  // counts as not ready.
  while (!(await fetch(`${url}/api/health`).catch(() => null))?.ok) await sleep(50)
  const tokens: string[] = []
  // Answers with the new token's place in the list. People sign in one by one in the order of
  // `people`, so this place is also their number: person3 gets 3.
  const signIn = async (username: string) => {
    const { token } = await ask<{ token: string }>('/auth/login', { method: 'POST', body: { username, password } })
    return tokens.push(token) - 1
  }
  await signIn('admin')
  const { id: space } = await ask<{ id: string }>('/workspaces', { method: 'POST', body: { name: 'Team' } })
  const invite = { method: 'POST', body: { role: 'editor', maxUses: people.length } }
  const { code } = await ask<{ code: string }>(`/workspaces/${space}/invites`, invite)
  for (const username of people.slice(1)) {
    await ask('/users', { method: 'POST', body: { username, password } })
    // The argument is worked out first, so the person is signed in before the request to join goes
    // out.
    await ask('/workspaces/join', { person: await signIn(username), method: 'POST', body: { code } })
  }
  const inSpace = `workspaceId=${space}`

  return {
    url,
    tokens,
    space,
    inSpace,
    ask,
    /** An answer to its end, packed as it came: the other pages unpack theirs on machines of their own. */
    read: (path: string, person = 0) =>
      new Promise<void>((resolve, reject) => {
        const headers = { Authorization: `Bearer ${tokens[person]}`, 'Accept-Encoding': 'gzip, deflate, br' }
        get(`${url}/api${path}`, { headers }, (answer) => answer.resume().once('end', resolve)).once('error', reject)
      }),
    async fill() {
      // Thirty batches go round the ten people, so each brings 3,000 notes. The batch at 12,000
      // belongs to person 2.
      for (let at = 0; at < noteCount; at += 1000) {
        const notes = Array.from({ length: 1000 }, (_, index) => noteAt(at + index))
        await ask(`/export/import?${inSpace}`, { person: (at / 1000) % people.length, method: 'POST', body: { notes } })
      }
      for (let at = 0; at < taskCount; at += 50) {
        const titles = Array.from({ length: 50 }, (_, index) => `Task ${at + index}`)
        // Fifty requests run side by side, five for each person, and the next fifty wait for them.
        await Promise.all(
          titles.map((title, person) =>
            ask(`/tasks?${inSpace}`, { person: person % people.length, method: 'POST', body: { title } }),
          ),
        )
      }
    },
    /** In MB. */
    async memory() {
      // The process list gives the resident memory in units of 1024 bytes, so 512,000 becomes 500.
      const { stdout } = await promisify(execFile)('ps', ['-o', 'rss=', '-p', String(server.pid)])
      return Number(stdout) / 1024
    },
    async close() {
      server.kill()
      // The folder may go only after the process has ended, since until then it can still write
      // there.
      await ended
      await rm(data, { recursive: true, force: true })
    },
  }
}

const noteText = (text: string) => ({ content: text, contentText: text, contentFormat: 'markdown' })

/**
 * Sends the version of the note it was given and answers with the saved one. Callers must carry
 * that answer into their next save, or they would send an old version.
 */
const save = (team: Team, { id, content, version }: Note, more: string, person: number) =>
  team.ask<Note>(`/notes/${id}`, { person, method: 'PUT', body: { ...noteText(content + more), version } })

function noteAt(index: number) {
  // The words depend on the index alone, so a note can be made again at will. Note 0 takes the 15
  // words in order; in note 2 the second word is number 2 * 2 + 1, window.
  const text = Array.from({ length: 300 }, (_, at) => words[(index * (at + 1) + at) % words.length]).join(' ')
  return {
    title: `Note ${index}`,
    content: text,
    contentText: text,
    contentFormat: 'markdown',
    notebookName: `Folder ${index % 800}`,
  }
}

/** Its note list is there. `paths`: what it has asked the server for. */
async function openPage(context: BrowserContext, team: Team, person = 0) {
  const page = await context.newPage()
  page.setDefaultTimeout(120_000)
  const paths: string[] = []
  // Listens before the page loads, so the first requests are in the list too. Only GETs are kept,
  // since replaying others would change data. An address ending in /api/notes?a=1 becomes
  // /notes?a=1.
  page.on('request', (request) => {
    const [, path] = request.url().split('/api/')
    if (request.method() === 'GET' && path) paths.push(`/${path}`)
  })
  const remembered = {
    'sorna-token': team.tokens[person] as string,
    'sorna-current-workspace': team.space,
    'sorna-note-workspace-layout': 'three-column',
    'sorna-seen-version': packageInfo.version,
  }
  await page.addInitScript((entries) => {
    // Browsers keep 250 of these entries by default and drop later ones, which would make
    // `fetched` count too little.
    performance.setResourceTimingBufferSize(5000)
    for (const [key, value] of Object.entries(entries)) localStorage.setItem(key, value)
  }, remembered)
  const begun = performance.now()
  await page.goto(team.url)
  await page.locator('[role=option][data-note-id]').first().waitFor()
  return { page, paths, time: performance.now() - begun }
}

/** What a device knows, it begins to keep two seconds later. Until that is done, nobody else can read there. */
async function untilKept(page: Page): Promise<void> {
  await page.waitForTimeout(5000)
  await page.evaluate(async () => {
    const [{ name = '' } = {}] = (await indexedDB.databases()).filter(({ name }) => name?.startsWith('sorna-cache-'))
    await new Promise((resolve) => {
      const opening = indexedDB.open(name)
      opening.onsuccess = () => {
        // IndexedDB lets a reading transaction wait for earlier writing ones on the same store.
        // When this one completes, the writing before it is done.
        const reading = opening.result.transaction('meta')
        reading.oncomplete = resolve
        reading.objectStore('meta').count()
      }
    })
  })
}

/** In kB, as it came over the line. */
const fetched = (page: Page) =>
  page.evaluate(() => {
    const all = performance.getEntriesByType('resource') as PerformanceResourceTiming[]
    const answers = all.filter(({ name }) => name.includes('/api/'))
    return answers.reduce((sum, { encodedBodySize }) => sum + encodedBodySize, 0) / 1000
  })

async function openTogether(browser: Browser, team: Team, paths: string[]): Promise<BenchRow[]> {
  const pages = Array.from({ length: realPages }, async (_, person) =>
    openPage(await browser.newContext(), team, person),
  )
  // The real pages are already on their way here, as nothing has been awaited yet, so all twenty
  // load together. Each replayed page sends its requests at once and counts until the last answer
  // ends.
  const others = Array.from({ length: pageCount - realPages }, (_, page) =>
    timeOf(() => Promise.all(paths.map((path) => team.read(path, page % people.length)))),
  )
  const opened = await Promise.all(pages)
  const longest = Math.max(...opened.map(({ time }) => time), ...(await Promise.all(others)))
  // Gives the pages time for what they fetch after the list is shown, so that it counts in their
  // size.
  await sleep(3000)
  const size = Math.max(...(await Promise.all(opened.map(({ page }) => fetched(page)))))
  await Promise.all(opened.map(({ page }) => page.context().close()))
  return [
    plain(`${pageCount} pages show the list of 30,000 notes, opened together`, longest / 1000, 10, 's'),
    plain('What each of them fetches', size / 1000, 7, 'MB'),
  ]
}

async function addNote(browser: Browser, team: Team): Promise<BenchRow[]> {
  const opened = await Promise.all(
    Array.from({ length: realPages }, async (_, person) => openPage(await browser.newContext(), team, person)),
  )
  const [folder] = await team.ask<Notebook[]>(`/notebooks?${team.inSpace}`)
  const add = (title: string) =>
    team.ask<Note>('/notes', {
      person: writer,
      method: 'POST',
      body: { notebookId: folder?.id, title, ...noteText('x') },
    })
  // A note of its own for the saves further down, apart from the one that the pages wait for.
  let mine = await add('Saved meanwhile')
  // By then a page has brought what it keeps for times without the server.
  await sleep(20_000)
  // What a page asks for when a note is new, the others ask for as well: those who may do the same.
  const [, first] = opened
  // Emptied in place, because the page's listener goes on pushing into this very array.
  if (first) first.paths.length = 0
  await add('To learn from')
  await sleep(5000)
  // A copy, since the original keeps growing when the measured note arrives.
  const paths = [...(first?.paths ?? [])]
  // Taken after the trial note, so that only what the measured one causes is in the difference.
  const before = await Promise.all(opened.map(({ page }) => fetched(page)))

  // The time in the title makes it unlike any title already on the pages, so finding it proves
  // that the new note has come.
  const title = `New at ${Date.now()}`
  const begun = performance.now()
  await add(title)
  const shown = opened.map(async ({ page }) => {
    await page.getByText(title).first().waitFor()
    return performance.now() - begun
  })
  // Persons 1 to 9 take turns and the admin is left out: page 9 asks as 1 + 9 % 9, so person 1.
  const others = Array.from({ length: pageCount - realPages }, (_, page) =>
    Promise.all(paths.map((path) => team.read(path, 1 + (page % (people.length - 1))))),
  )
  let isOver = false
  const all = Promise.all([...shown, ...others]).finally(() => {
    isOver = true
  })
  const saves: number[] = []
  // The first pass starts before anything else can finish, so there is at least one save for the
  // maximum below.
  while (!isOver) {
    saves.push(
      await timeOf(async () => {
        mine = await save(team, mine, 'a', writer)
      }),
    )
    await sleep(50)
  }
  // Passes on an error from a page or a replayed request, which the loop by itself would not show.
  await all
  const longest = Math.max(...(await Promise.all(shown)))
  await sleep(3000)
  const after = await Promise.all(opened.map(({ page }) => fetched(page)))
  await Promise.all(opened.map(({ page }) => page.context().close()))
  return [
    plain('A note that somebody adds is on the other pages', longest / 1000, 2, 's'),
    plain('What each fetches for it', Math.max(...after.map((size, index) => size - (before[index] ?? 0))), 10, 'kB'),
    plain('The longest save meanwhile', Math.max(...saves), 200, 'ms'),
  ]
}

/** A device that has been here before, after some changes, and after none. */
async function comeBack(device: BrowserContext, team: Team): Promise<BenchRow[]> {
  const notes = Array.from({ length: missedChanges }, (_, index) => noteAt(noteCount + index))
  await team.ask(`/export/import?${team.inSpace}`, { method: 'POST', body: { notes } })
  const visit = async () => {
    let rows = 0
    let size = 0
    const answers: Promise<void>[] = []
    const follow = async (page: Page) => {
      page.on('response', (response) => {
        // Only whole lists count: /api/notes?a=1 matches, /api/notes/7 does not.
        if (!/\/api\/(knowledge-tree\/|notes|notebooks)(\?|$)/.test(response.url())) return
        const read = async () => {
          const body = await response.body()
          // The header gives the size as sent, packed or not; without it the length of the
          // unpacked body has to do.
          size += Number(response.headers()['content-length'] ?? body.length) / 1000
          const answer = JSON.parse(body.toString()) as ListingAnswer | unknown[]
          rows += Array.isArray(answer) ? answer.length : answer.parts.reduce((sum, part) => sum + part.notes.length, 0)
        }
        answers.push(read())
      })
    }
    // openPage hands over its page only when the list is shown. This event comes as soon as the
    // page exists, so no early answer is missed. It listens once, since each visit brings its own
    // counters.
    device.once('page', follow)
    const { page } = await openPage(device, team)
    await untilKept(page)
    // The bodies must be read before the page closes.
    await Promise.all(answers)
    await page.close()
    return { rows, size }
  }
  // The new notes of the measurements before are among them.
  const missed = await visit()
  // The first visit has caught up with the changes, so this one starts with nothing missed, and
  // only its size is of interest.
  const { size } = await visit()
  return [
    {
      name: 'Notes that a device fetches which missed 500',
      ours: missed.rows,
      bare: missedChanges,
      goal: 1.02,
      unit: 'notes',
    },
    plain('What its lists fetch when it has missed nothing', size, 10, 'kB'),
  ]
}

/** Ten people write, while a backup and an export are made. */
async function write(team: Team): Promise<BenchRow> {
  const end = Date.now() + minutes * 60_000
  const folders = await team.ask<Notebook[]>(`/notebooks?${team.inSpace}`)
  const person = async (_: string, person: number) => {
    for (let round = 0; Date.now() < end; round += 1) {
      // Nobody else comes into this folder.
      const folder = folders[(round * people.length + person) % folders.length]
      const [first] = await team.ask<Note[]>(`/notes?${team.inSpace}&notebookId=${folder?.id}`, { person })
      // Saving appends to the whole text and needs the current version, so the note itself is
      // fetched after the list.
      let note = await team.ask<Note>(`/notes/${first?.id}`, { person })
      // Eight saves two seconds apart keep a person in one folder for a little over 16 seconds.
      // The end is checked before each wait, so the last save may come slightly late.
      for (let saves = 0; saves < 8 && Date.now() < end; saves += 1) {
        await sleep(2000)
        note = await save(team, note, ' word', person)
      }
      await team.read(`/search?q=harbour&${team.inSpace}`, person)
    }
  }
  const keepAll = async () => {
    // A quarter of the time passes first, 15 seconds of one minute, so the backup starts while
    // everybody is writing.
    await sleep(minutes * 15_000)
    const { sudoToken } = await team.ask<{ sudoToken: string }>('/auth/sudo', { method: 'POST', body: { password } })
    const order = { method: 'POST', body: { type: 'full' }, headers: { 'X-Sudo-Token': sudoToken } }
    const { job } = await team.ask<{ job: BackgroundJob }>('/backups', order)
    const look = () => team.ask<{ job?: BackgroundJob; failed?: unknown }>(`/jobs/${job.id}`)
    let last = await look()
    // The job is in the answer as long as it is under way. Once it is gone, the last answer tells
    // whether it failed, and only then does the export begin.
    for (; last.job; last = await look()) await sleep(500)
    if (last.failed) throw new Error(`The backup has failed: ${JSON.stringify(last.failed)}`)
    await team.read(`/export/sorna-package?${team.inSpace}`)
  }
  let isOver = false
  const work = Promise.all([keepAll(), ...people.map(person)]).finally(() => {
    isOver = true
  })
  let most = 0
  // Looks about five times a second and keeps the highest figure, so a shorter peak in between can
  // go unseen.
  for (; !isOver; await sleep(200)) most = Math.max(most, await team.memory())
  // Brings up an error from the writing, the backup or the export, which has ended the loop just
  // like success.
  await work
  const name = `Memory of the server while ten people write for ${minutes} min, with a backup and an export`
  return plain(name, most, 700, 'MB')
}

/**
 * With a bare value of 1 the ratio is the figure itself, so the goal is an upper limit in the
 * row's own unit: 8.2 s against 10 passes.
 */
const plain = (name: string, ours: number, goal: number, unit: string): BenchRow => ({
  name,
  ours,
  bare: 1,
  goal,
  unit,
})

const sleep = (time: number) => new Promise((resolve) => setTimeout(resolve, time))

async function timeOf(work: () => unknown): Promise<number> {
  const begun = performance.now()
  await work()
  return performance.now() - begun
}

function freePort(): Promise<number> {
  return new Promise((resolve) => {
    // Port 0 lets the system choose a free port. The probe is closed before the number is handed
    // on, so that the server can listen there.
    const probe = createServer().listen(0, '127.0.0.1', () => {
      const { port } = probe.address() as { port: number }
      probe.close(() => resolve(port))
    })
  })
}
