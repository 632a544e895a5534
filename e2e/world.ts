import { type ChildProcess, spawn } from 'node:child_process'
import { mkdtemp, rm } from 'node:fs/promises'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Browser, type BrowserContext, type BrowserContextOptions, chromium, type Page } from 'playwright-core'
import { expect, inject, onTestFinished } from 'vitest'
import * as Y from 'yjs'
import type { Note, Notebook } from '@/api/records'
import { tokenKey } from '@/api/session'
import packageInfo from '../package.json' with { type: 'json' }
import { findChromium } from '../scripts/chromium.mjs'

export const admin = { username: 'admin', password: 'journey-password' }

const unusedFeatures = [
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'WebUIOmniboxFullPopup',
  'PreloadTopChromeWebUI',
  'SpareRendererForSitePerProcess',
  // Features that Playwright disables by default, because this list replaces its own.
  'AvoidCorsURLLoaderRestartOnRedirect',
  'AvoidUnnecessaryBeforeUnloadCheckSync',
  'DestroyProfileOnBrowserClose',
  'HttpsFirstBalancedModeAutoEnable',
  'HttpsUpgrades',
  'MediaRouter',
  'NetworkTimeServiceQuerying',
  'OptimizationHints',
  'PaintHolding',
  'PreconnectToSearch',
  'SuppressFullscreenFromUnfocusedView',
  'ThirdPartyStoragePartitioning',
]

interface WindowOptions extends BrowserContextOptions {
  signedIn?: boolean
  path?: string
  /** The URL to open, if a proxy is used. */
  at?: string
  /** Blocks WebSockets, as some proxies do: Markdown notes are then saved with ordinary requests. */
  withoutSocket?: boolean
}

/** A browser and a server with an empty data folder, separate for each test file. */
export interface World {
  url: string
  browser: Browser
  /** Opens a window with separate storage, signed in as the administrator by default. */
  open(options?: WindowOptions): Promise<Page>
  /** Opens another window of the same browser profile. */
  openBeside(page: Page, path?: string): Promise<Page>
  /** `settings`: further environment variables. */
  startServer(settings?: Record<string, string>): Promise<void>
  /** Kills the server, like a power failure. */
  stopServer(): Promise<void>
  /** Sends an API request as the administrator, without the client. */
  request<T>(path: string, init?: { method?: string; body?: unknown }): Promise<T>
  close(): Promise<void>
}

export async function createWorld(): Promise<World> {
  const port = await freePort()
  const url = `http://127.0.0.1:${port}`
  const data = await mkdtemp(join(tmpdir(), 'sorna-journey-'))
  let server: ChildProcess | undefined
  let token = ''

  async function startServer(settings: Record<string, string> = {}) {
    server = spawn(process.execPath, ['--import', './e2e/quickPasswords.mjs', inject('server')], {
      env: {
        ...process.env,
        SORNA_PORT: String(port),
        SORNA_HOST: '127.0.0.1',
        SORNA_DATA: data,
        SORNA_ADMIN_PASSWORD: admin.password,
        ...settings,
      },
      stdio: ['ignore', 'ignore', 'inherit'],
    })
    for (let tries = 0; tries < 800; tries += 1) {
      const healthy = await fetch(`${url}/api/health`).then(
        ({ ok }) => ok,
        () => false, // not listening yet
      )
      if (healthy) return
      await new Promise((resolve) => setTimeout(resolve, 50))
    }
    throw new Error('The server did not start.')
  }

  /** Stops the server, and restarts it after the test if the test hasn't done so. */
  async function stopServer() {
    onTestFinished(async () => {
      if (!server) await startServer()
    })
    await endServer()
  }

  async function endServer() {
    const running = server
    server = undefined
    if (!running || running.exitCode !== null) return
    const ended = new Promise((resolve) => running.once('exit', resolve))
    running.kill('SIGKILL')
    await ended
  }

  /** Creates a separate session for each window. */
  async function startSession() {
    const { token } = await request<{ token: string }>('/auth/login', { method: 'POST', body: admin })
    return { name: tokenKey, value: token }
  }

  async function request<T>(path: string, init: { method?: string; body?: unknown } = {}): Promise<T> {
    if (!token && path !== '/auth/login') {
      token = (await request<{ token: string }>('/auth/login', { method: 'POST', body: admin })).token
    }
    const answer = await fetch(`${url}/api${path}`, {
      method: init.method ?? 'GET',
      headers: { 'Content-Type': 'application/json', ...(token && { Authorization: `Bearer ${token}` }) },
      body: init.body === undefined ? undefined : JSON.stringify(init.body),
    })
    if (!answer.ok) throw new Error(`${init.method ?? 'GET'} ${path}: ${answer.status} ${await answer.text()}`)
    return (await answer.json()) as T
  }

  const [browser] = await Promise.all([openBrowser(), startServer()])

  return {
    url,
    browser,
    startServer,
    stopServer,
    request,
    async open({ signedIn = true, path = '/', at = url, withoutSocket = false, ...options } = {}) {
      const isKnown = !Object.hasOwn(options, 'storageState')
      const localStorage = [...(isKnown ? usedBefore : []), ...(signedIn ? [await startSession()] : [])]
      const context = await browser.newContext({
        viewport: { width: 1440, height: 900 },
        locale: 'en-US',
        ...options,
        storageState: { cookies: [], origins: [{ origin: at, localStorage }] },
      })
      if (withoutSocket) await context.routeWebSocket(/\/ws/, (socket) => socket.close())
      await prepareWindows(context)
      const page = await context.newPage()
      await page.goto(at + path)
      const splash = page.locator('#app-boot-splash:not(.app-boot-splash--leaving)')
      if (signedIn) await splash.waitFor({ state: 'detached' })
      return page
    },
    async openBeside(page, path = '/') {
      const beside = await page.context().newPage()
      await beside.goto(url + path)
      return beside
    },
    async close() {
      await Promise.all(browser.contexts().map((context) => context.close()))
      await endServer()
      await rm(data, { recursive: true, force: true })
    },
  }
}

/**
 * Local storage of a returning user: the note list is open and the release notes were read. Tests of these start with
 * `storageState: undefined`.
 */
export const usedBefore = [
  { name: 'sorna-note-workspace-layout', value: 'three-column' },
  { name: 'sorna-seen-version', value: packageInfo.version },
]

/**
 * Prepares a browser profile, which is closed when the test ends. Idle pages normally load data for offline use, which
 * would take half of the test time: here they only do so when `fetchAhead` is called.
 */
export async function prepareWindows(context: BrowserContext): Promise<void> {
  onTestFinished(() => context.close())
  await context.addInitScript(() => {
    const whenIdle = window.requestIdleCallback
    window.requestIdleCallback = (work, options) => {
      // Only `usePreloading` uses this timeout.
      if (options?.timeout !== 10_000) return whenIdle(work, options)
      Object.assign(window, { fetchAhead: work })
      return 0
    }
  })
}

/** Loads all data for offline use. Call before the server is stopped. */
export async function fetchAhead(page: Page): Promise<void> {
  await page.waitForFunction(() => 'fetchAhead' in window)
  await page.evaluate(() => (window as unknown as { fetchAhead(): Promise<void> }).fetchAhead())
}

/**
 * Resolves when the text is stored in the browser's database. Call before closing a page or killing its browser.
 */
export async function untilOnDisk(page: Page, text: string): Promise<void> {
  const read = async () => {
    const { texts, documents } = await page.evaluate(readDatabases)
    const markdown = documents.map((updates) => {
      const doc = new Y.Doc()
      for (const update of updates) Y.applyUpdate(doc, new Uint8Array(update))
      return doc.getText('content').toString()
    })
    return [...texts, ...markdown].join('\n')
  }
  await expect.poll(read).toContain(text)
}

/** Runs in the page. Returns the copy of its local storage, and the updates of each Markdown note's document. */
async function readDatabases(): Promise<{ texts: string[]; documents: number[][][] }> {
  const answerTo = <T>(request: IDBRequest<T>) =>
    new Promise<T>((resolve, reject) => {
      request.onsuccess = () => resolve(request.result)
      request.onerror = () => reject(request.error)
    })
  const readAll = async <T>(name: string, store: string): Promise<T[]> => {
    const db = await answerTo(indexedDB.open(name))
    const all = await answerTo(db.transaction(store).objectStore(store).getAll())
    db.close()
    return all
  }
  const names = (await indexedDB.databases()).map(({ name = '' }) => name)
  const documents = names.filter((name) => name.startsWith('sorna-y-v2'))
  return {
    texts: names.includes('sorna-disk-copy') ? await readAll<string>('sorna-disk-copy', 'texts') : [],
    documents: await Promise.all(
      documents.map(async (name) => (await readAll<Uint8Array>(name, 'updates')).map((update) => [...update])),
    ),
  }
}

/** Simulates a slow connection: holds requests with this method until the returned function is called. */
export async function holdRequests(page: Page, url: string | RegExp, method: string): Promise<() => void> {
  let release = () => {}
  const isReleased = new Promise<void>((resolve) => {
    release = resolve
  })
  await page.route(url, async (route) => {
    if (route.request().method() === method) await isReleased
    await route.fallback()
  })
  return release
}

/** Resolves after two frames, when the page has rendered all data received before. */
export const nextFrames = (page: Page) =>
  page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))))

export const editor = (page: Page) => page.locator('.ProseMirror, .cm-content').first()

/** Creates an empty note and opens it in a new window, with the caret in its text. */
export async function openNewNote(
  world: World,
  title: string,
  contentFormat: string,
  options?: WindowOptions,
): Promise<{ page: Page; note: Note }> {
  const [notebook] = await world.request<Notebook[]>('/notebooks')
  const body = { notebookId: notebook?.id, title, content: '', contentText: '', contentFormat }
  const note = await world.request<Note>('/notes', { method: 'POST', body })
  const page = await world.open(options)
  await page.locator('[role=option][data-note-id]', { hasText: title }).click()
  await editor(page).click()
  return { page, note }
}

export async function signIn(page: Page, account = admin): Promise<void> {
  await enterPassword(page, account)
  const left = page.locator('input[autocomplete="current-password"]').waitFor({ state: 'detached' })
  await left.catch(async (error) => {
    throw new Error(`Not signed in. ${await page.getByRole('alert').allInnerTexts()}`, { cause: error })
  })
}

/** Submits username and password, without waiting for the sign-in: a second factor may follow. */
export async function enterPassword(page: Page, account = admin): Promise<void> {
  await page.locator('input[autocomplete="username"]').fill(account.username)
  await page.locator('input[autocomplete="current-password"]').fill(account.password)
  await page.keyboard.press('Enter')
}

/** Restarts a killed browser, and signs in again if the session wasn't written to disk. */
export async function restartBrowser(profile: string, { url }: World): ReturnType<typeof startBrowser> {
  const browser = await startBrowser(profile)
  await browser.page.goto(url)
  const login = browser.page.locator('input[autocomplete="username"]')
  await login.or(browser.page.locator('.nav-rail')).waitFor()
  if (await login.isVisible()) await signIn(browser.page)
  return browser
}

let sharedBrowser: Browser | undefined

/** The browser is shared by all test files of a process, and closed when the process ends. */
async function openBrowser(): Promise<Browser> {
  if (!sharedBrowser?.isConnected()) sharedBrowser = await chromium.launch(browserSettings())
  return sharedBrowser
}

/**
 * Disables features that tests don't need, such as address suggestions and spare processes. Pages live for seconds here:
 * optimizing their code takes longer than it saves.
 */
const browserSettings = () => ({
  executablePath: findChromium(),
  args: [
    '--disable-gpu',
    '--disable-quic',
    '--js-flags=--no-opt,--no-maglev',
    `--disable-features=${unusedFeatures.join()}`,
  ],
})

function freePort(): Promise<number> {
  return new Promise((resolve, reject) => {
    const probe = createServer()
    probe.on('error', reject)
    probe.listen(0, '127.0.0.1', () => {
      const address = probe.address()
      const port = typeof address === 'object' && address ? address.port : 0
      probe.close(() => resolve(port))
    })
  })
}

/** Starts a browser with a profile on disk. `kill` ends all its processes at once, like a power failure. */
export async function startBrowser(profile: string): Promise<{ page: Page; kill(): Promise<void> }> {
  const context = await chromium.launchPersistentContext(profile, { ...browserSettings(), locale: 'en-US' })
  await context.addInitScript((entries) => {
    if (!location.protocol.startsWith('http')) return
    for (const { name, value } of entries) if (localStorage.getItem(name) === null) localStorage.setItem(name, value)
  }, usedBefore)
  await prepareWindows(context)
  return {
    page: await context.newPage(),
    async kill() {
      const devTools = await context.browser()!.newBrowserCDPSession()
      const { processInfo } = await devTools.send('SystemInfo.getProcessInfo')
      const closed = context.waitForEvent('close')
      for (const { id } of processInfo) process.kill(id, 'SIGKILL')
      await closed
    },
  }
}
