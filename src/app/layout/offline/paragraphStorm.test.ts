/*
 * Simulates two browsers in one process: each writer's code runs inside an `AsyncLocalStorage`
 * context that holds its device, and the replaced storage globals and window listeners look up
 * that context to keep the two apart. `storm` opens a page for each device and types numbered
 * words through both editors, while a shared test server gets delayed requests and loses some
 * answers. It then waits for the queues to empty and counts how often each word occurs in the
 * stored notes. Timers and `Date.now` run ten times faster, and `beforeEach` must install all
 * replacements before a page opens.
 */
import { AsyncLocalStorage } from 'node:async_hooks'
import type { Editor } from '@tiptap/core'
import { IDBFactory } from 'fake-indexeddb'
import { JSDOM } from 'jsdom'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { Note } from '@/api/records'
import type { RichTextNode } from '@/content/formats'
import { closeAllPages, createSeededRandom, openPage, signIn, stormSeeds, TestServer } from '@/offline/testBench'

/*
 * Two users on two devices type in the same paragraph, over slow connections that lose responses. In the end, each word must be
 * there once, in the note or in its conflict copy.
 */

// ---- accelerated time ----

const speed = 10
/**
 * Taken before `hurry` replaces the globals. The replacements call these, since calling the global
 * timers would make them call themselves.
 */
const { setTimeout: wait, setInterval: repeat } = globalThis
const clock = Date.now
let startedAt = clock()
/**
 * Accelerated milliseconds since the start: 500 real ones count as 5000.
 */
const since = () => (clock() - startedAt) * speed
const pause = (milliseconds: number) => new Promise<void>((resolve) => wait(resolve, milliseconds / speed))

function hurry(): void {
  startedAt = clock()
  vi.spyOn(Date, 'now').mockImplementation(() => Math.round(startedAt + since()))
  // Delays shrink by the same factor as the clock grows, so a 30,000 ms interval fires after 3000
  // real ms, when `Date.now` has advanced by 30,000.
  vi.stubGlobal('setTimeout', (work: () => void, delay = 0) => wait(work, delay / speed))
  vi.stubGlobal('setInterval', (work: () => void, delay = 0) => repeat(work, delay / speed))
}

// ---- devices, each with its own storage and events ----

interface Device {
  storage: Storage
  databases: IDBFactory
}

const makeDevice = (): Device => ({
  storage: new JSDOM('', { url: 'http://localhost' }).window.localStorage,
  databases: new IDBFactory(),
})

const current = new AsyncLocalStorage<Device>()
const nobodys = makeDevice()
/**
 * Code outside `current.run` gets a spare device, so the storage getters work there too.
 */
const here = () => current.getStore() ?? nobodys

type Listening = [type: string, listener: EventListener, options?: boolean]
const addListener = window.addEventListener
const listening: Listening[] = []

function separate(): void {
  // `stubGlobal` remembers the original, which `unstubAllGlobals` puts back. The getters defined
  // next replace the stub and choose the device at each access.
  vi.stubGlobal('localStorage', undefined)
  vi.stubGlobal('indexedDB', undefined)
  Object.defineProperty(globalThis, 'localStorage', { configurable: true, get: () => here().storage })
  Object.defineProperty(globalThis, 'indexedDB', { configurable: true, get: () => here().databases })
  window.addEventListener = function listen(
    type: string,
    listener: EventListenerOrEventListenerObject,
    options?: boolean,
  ) {
    const device = here()
    function hear(event: Event): void {
      // A listener added by one device ignores events dispatched in the context of the other.
      // Events from outside both devices reach everyone.
      if (device !== here() && here() !== nobodys) return
      if (typeof listener === 'function') listener.call(window, event)
      else listener.handleEvent(event)
    }
    // Keeps the wrapper, because removing a listener needs the same function that was added.
    listening.push([type, hear, options])
    Reflect.apply(addListener, window, [type, hear, options])
  } as typeof addListener
}

/**
 * Must run inside `current.run`, and after note `n1` was added to the server. The imports come
 * after `openPage`, so that they belong to this page.
 */
async function openDevice() {
  signIn('u1')
  const page = await openPage()
  const { openWindow } = await import('./testWindow')
  const { typeText } = await import('@/editor/typeText')
  const { realtimeClient } = await import('@/api/realtime')
  const shown = await openWindow(await page.api.getNote('n1'))
  // Waits for modules that this page is still loading, which must not belong to the next one.
  await pause(5000)
  return { page, editor: shown.editor, stop: shown.stop, type: typeText, realtimeClient }
}

// ---- the storm ----

const paragraph = (blockId: string, text: string): RichTextNode => ({
  type: 'paragraph',
  attrs: { blockId },
  content: [{ type: 'text', text }],
})

const readLine = (block: RichTextNode) => (block.content ?? []).map(({ text }) => text).join('')
const readLines = (content: string) => (JSON.parse(content) as RichTextNode).content?.map(readLine) ?? []

function putCaret(editor: Editor, isBefore: boolean): void {
  editor.state.doc.forEach((node, offset) => {
    if (node.textContent.includes('AB:')) {
      // `offset` is the position before the paragraph, so one more is the start of its text. After
      // "Head", which takes 6 positions, "AB:" has its start at 7 and its end at 10.
      editor.commands.setTextSelection(offset + 1 + (isBefore ? 0 : node.content.size))
    }
  })
}

async function storm(seed: number, milliseconds: number) {
  const roll = createSeededRandom(seed)
  const server = new TestServer()
  const content = JSON.stringify({ type: 'doc', content: ['Head', 'AB:', 'end'].map((text) => paragraph(text, text)) })
  server.add({ id: 'n1', content, contentFormat: 'tiptap-json' })
  const log: string[] = []
  const writers: { name: string; device: Device; shown: Awaited<ReturnType<typeof openDevice>> }[] = []
  for (const name of ['a', 'b']) {
    const device = makeDevice()
    writers.push({ name, device, shown: await current.run(device, openDevice) })
  }

  // The upper limit of the random delays for this storm, so some seeds have a fast network and
  // others a slow one.
  const slowness = [20, 100, 400, 1500][roll(4)]!
  // Tells both writers, including the one who saved. Each gets the event after its own random
  // delay, so events can arrive late or out of order.
  function notify(note: Note): void {
    for (const { device, shown } of writers) {
      const hear = () => shown.realtimeClient.emit('note:list-updated', { note })
      void pause(roll(slowness)).then(() => current.run(device, hear))
    }
  }
  server.beforeRequest = async ({ method, path, body }) => {
    await pause(10 + roll(slowness))
    if (method !== 'PUT' && method !== 'POST') return undefined
    const id = path.split('/')[2] ?? body.id!
    // Read before the server handles the request, to log what the write meets and to notice below
    // whether it changed anything.
    const version = server.notes.get(id)?.version
    server.losesNextAnswer = roll(8) === 0
    const { name } = writers.find(({ device }) => device === here()) ?? {}
    const lines = body.content && readLines(body.content).map((line) => line.slice(-40))
    log.push(`${since()} ${name}: ${method} ${id} ${body.version} over ${version}, ${lines}`)
    // Postponed by a timer, since this hook runs before the request is handled. If the version is
    // still the same then, nobody is notified.
    wait(() => {
      const note = server.notes.get(id)
      if (note && note.version !== version) notify(note)
    })
    return undefined
  }

  const words: string[] = []
  const end = since() + milliseconds
  const rest = [300, 700, 2500][roll(3)]!
  const wordsAtOnce = 3 + roll(8)
  async function write(name: string, { editor, type }: (typeof writers)[number]['shown']): Promise<void> {
    // Writer a types after "AB:", while b starts before it in about half of the storms.
    putCaret(editor, name === 'b' && roll(2) === 0)
    for (let count = 1; since() < end; count += 1) {
      // The fixed width keeps words distinct in the count at the end: `a1` would also be found in
      // `a10`, but `a001` isn't in `a010`.
      const word = name + String(count).padStart(3, '0')
      words.push(word)
      for (const character of `${word} `) {
        type(editor, character)
        await pause(30 + roll(80))
      }
      if (count % wordsAtOnce === 0) await pause(rest)
    }
  }
  await Promise.all(writers.map(({ name, device, shown }) => current.run(device, () => write(name, shown))))
  const countWaiting = () =>
    writers.reduce((sum, { device, shown }) => sum + current.run(device, shown.page.countQueuedWrites), 0)
  // Waits at least 5 accelerated seconds, even if the queues are empty, and at most 60 while
  // writes are left.
  for (let round = 0; round < 5 || (round < 60 && countWaiting() > 0); round += 1) await pause(1000)
  for (const { device, shown } of writers) current.run(device, shown.stop)
  server.crashBrowser()

  const texts = [...server.notes.values()].map((note) => readLines(note.content).join('\n'))
  const all = texts.join('\n')
  // Splitting at a word that occurs once gives two parts. One part means that it was lost, three
  // that it was duplicated.
  const wrong = words.filter((word) => all.split(word).length !== 2)
  return { wrong, copies: texts.length - 1, left: countWaiting(), log: [...log, ...texts].join('\n') }
}

beforeEach(() => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false)
  separate()
  hurry()
})
afterEach(async () => {
  const { cleanup } = await import('@testing-library/react')
  cleanup()
  // `splice(0)` also empties the list, so the next test starts without old listeners.
  for (const [type, listener, options] of listening.splice(0)) window.removeEventListener(type, listener, options)
  window.addEventListener = addListener
  closeAllPages()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

it.each(stormSeeds(3))('storm %i over one paragraph keeps every word once, with one copy', async (seed) => {
  for (const method of ['warn', 'error', 'info'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  const { wrong, copies, left, log } = await storm(seed, 25_000)
  // The log is the failure message, so a failed storm shows its requests and final texts.
  expect(wrong, log).toEqual([])
  expect({ copies, left }, log).toEqual({ copies: 1, left: 0 })
})
