/*
 * Plays a seeded sequence of edits and failures on one note, then compares the title on the test
 * server with the words each author wrote. `openWindow` loads a page with its pane, `storm` draws
 * the steps and lets everything settle, and the test judges the result. The prefix of a word names
 * its author, which is how the stored title is taken apart again. Reloads and crashes replace
 * `shown`, so code that runs later must read the window from it instead of keeping an old one.
 */
import { act, cleanup } from '@testing-library/react'
import { IDBFactory } from 'fake-indexeddb'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { Note } from '@/api/records'
import { TestDocuments } from '@/offline/shared/testDocuments'
import {
  closeAllPages,
  createSeededRandom,
  openPage,
  signIn,
  stormSeeds,
  TestServer,
  waitForIdlePages,
} from '@/offline/testBench'

/*
 * Several users add words to a note's title while the connection, the server and the browser fail at random. In the
 * end, the title has each word once, in its author's order, and no user was asked to resolve a conflict.
 */

const title = 'Title'

type Listening = Parameters<typeof window.addEventListener>

/** All pages of a test share one window, so a closed page must not receive events. */
const listening: Listening[] = []
/**
 * Unmounts first, while the page's listeners are still attached. `splice(0)` also empties the
 * list, so the next window starts with none.
 */
function endPage(): void {
  cleanup()
  for (const [type, listener, options] of listening.splice(0)) window.removeEventListener(type, listener, options)
}

async function openWindow() {
  const page = await openPage()
  const { openPane } = await import('./testPane')
  const { realtimeClient } = await import('@/api/realtime')
  const { renameNote } = await import('@/notes/commands/renameNote')
  const pane = await openPane(await page.api.getNote('n1'))
  pane.editor.startCollaboration = () => true
  realtimeClient.connect()
  /** Renames the note like the list and the tree do. */
  const rename = async (word: string) => {
    // Read anew for each rename, so that the word is added to the title as this page knows it now.
    const note = await page.api.getNote('n1')
    await renameNote({ app: pane.actions, getState: () => pane.state }, note, `${note.title} ${word}`)
  }
  return { page, pane, realtimeClient, rename }
}

const writeText = (text: string, contentFormat: Note['contentFormat']) =>
  contentFormat === 'markdown'
    ? text
    : JSON.stringify({ type: 'doc', content: [{ type: 'paragraph', content: [{ type: 'text', text }] }] })

async function storm(seed: number, steps: number, contentFormat: Note['contentFormat']) {
  const roll = createSeededRandom(seed)
  const server = new TestServer()
  server.add({ id: 'n1', title, content: writeText('text', contentFormat), contentFormat })
  const documents = new TestDocuments()
  documents.create('n1', 'text')
  // The order of the keys matters: the comparison at the end sorts `list` and `other` by their
  // positions 1 and 3.
  const words: Record<string, string[]> = { own: [], list: [], device: [], other: [] }
  const log: string[] = []
  let shown = await openWindow()
  // Sends a copy, so that the page doesn't hold the server's own object.
  const notify = () => shown.realtimeClient.emit('note:list-updated', { note: { ...(server.notes.get('n1') as Note) } })
  const pause = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds))
  const openAgain = async () => {
    // A window that can't open gets a second try with the server up, so this step may end an
    // outage.
    shown = await openWindow().catch(() => {
      server.isDown = false
      return openWindow()
    })
  }
  /** The last word may be finished later, when its beginning may be saved already, with or without a response. */
  const finish = () => {
    const { editor, controller } = shown.pane
    const begun = words.own?.at(-1)
    const typed = editor.title.trim().split(' ')
    // Skips a word that is already finished, as `own3.end` no longer ends with a dot, and one that
    // the editor's title doesn't contain. Otherwise "Title own3." becomes "Title own3.end", and
    // the expected word changes with it.
    if (!begun?.endsWith('.') || !typed.includes(begun) || !controller.isEditable) return
    editor.typeTitle(typed.map((word) => (word === begun ? `${word}end` : word)).join(' '))
    words.own?.splice(-1, 1, `${begun}end`)
    controller.onTitleTyping()
  }
  const write = (step: number) => () => {
    const { editor, controller } = shown.pane
    // A read-only pane takes no typing, so no word is expected from this step.
    if (!controller.isEditable) return
    editor.typeTitle(`${editor.title.trim()} own${step}.`)
    words.own?.push(`own${step}.`)
    controller.onTitleTyping()
  }
  for (let step = 0; step < steps; step += 1) {
    // Built anew for each step, because the names carry the step number and the state of the line.
    // Writing has two entries, which makes it twice as likely as another event.
    const events: Record<string, () => unknown> = {
      [`writes own${step}`]: write(step),
      [`writes on, own${step}`]: write(step),
      'finishes the word': finish,
      'leaves the field': () => shown.pane.editor.flushSave(),
      'leaves it for a while': async () => {
        shown.pane.editor.flushSave()
        await shown.pane.settled()
      },
      pause: () => shown.pane.settled(),
      [`named in the list, list${step}`]: async () => {
        // An unfinished title has been submitted by then.
        shown.pane.editor.flushSave()
        await shown.pane.settled()
        await act(() => shown.rename(`list${step}.`))
        words.list?.push(`list${step}.`)
      },
      [`another window writes other${step}`]: async () => {
        const { api, rememberNewTitle } = await openPage()
        const note = await api.getNote('n1').catch(() => null)
        // Ends before a word is recorded. Once recorded below, the word is expected in the final
        // title even if `updateNote` fails.
        if (!note) return
        words.other?.push(`other${step}.`)
        const name = `${note.title} other${step}.`
        rememberNewTitle('n1', note.version, note.title, name)
        await api.updateNote('n1', { title: name, version: note.version }).catch(() => {})
      },
      [`device writes device${step}`]: () => {
        server.change('n1', { title: `${server.notes.get('n1')?.title} device${step}.` })
        words.device?.push(`device${step}.`)
        // Without this notice, the pane may go on writing from an outdated title.
        if (roll(2)) notify()
      },
      'device writes in the text': () => {
        server.change('n1', contentFormat === 'markdown' ? {} : { content: writeText(`text ${step}`, contentFormat) })
        notify()
      },
      'the server tells': notify,
      [`line ${server.isDown ? 'up' : 'down'}`]: () => {
        server.isDown = !server.isDown
      },
      'answer lost': () => {
        server.losesNextAnswer = true
      },
      syncs: () => shown.page.syncNow(),
      reloads: async () => {
        // Must come before `endPage`, which removes the listeners that could react to it.
        window.dispatchEvent(new Event('pagehide'))
        endPage()
        await pause(20)
        shown.page.leave()
        await openAgain()
      },
      'browser crashes': async () => {
        // A crash must not save anything more, but `endPage` unmounts the editor, whose cleanup
        // submits unsent text. So `localStorage` is copied first and put back afterwards, and the
        // server is down in between, which keeps that last submission from reaching it.
        const onDisk = { ...localStorage }
        server.crashBrowser()
        documents.forgetPages()
        const { isDown } = server
        server.isDown = true
        endPage()
        // Work still running in the old page could otherwise write to `localStorage` after it was
        // restored.
        await waitForIdlePages()
        localStorage.clear()
        for (const [key, text] of Object.entries(onDisk)) localStorage.setItem(key, text)
        server.isDown = isDown
        await openAgain()
      },
    }
    const names = Object.keys(events)
    const name = names[roll(names.length)] as string
    await events[name]?.()
    log.push(`${name}: "${shown.pane.editor.title}", stored "${server.notes.get('n1')?.title}"`)
  }
  server.isDown = false
  server.losesNextAnswer = false
  // At least four rounds run even if the titles agree at once, and at most 30 if they don't.
  const isQuiet = () => shown.pane.editor.title === server.notes.get('n1')?.title
  // The pane checks for queued text two seconds after it was delivered.
  for (let round = 0; round < 4 || (round < 30 && !isQuiet()); round += 1) {
    shown.pane.editor.flushSave()
    await shown.pane.settled()
    await shown.page.syncNow()
    notify()
    await shown.pane.settled()
  }
  const stored = server.notes.get('n1')?.title ?? ''
  // Repeated words are kept, so a word stored twice fails the comparison just like a lost one. The
  // words of `own` and `device` must also be in the order they were written.
  const found = Object.keys(words).map((name) => stored.split(' ').filter((word) => word.startsWith(name)))
  // Another window has one word each, and comes when it can; names from the list pass those that wait.
  for (const lists of [found, Object.values(words)]) for (const at of [1, 3]) lists[at]?.sort()
  const state = { shown: shown.pane.editor.title, notes: server.notes.size, left: shown.page.countQueuedWrites() }
  const { n1 = [] } = await shown.page.readTrace()
  return { found, expected: Object.values(words), stored, state, log: [...log, ...n1].join('\n') }
}

const addListener = window.addEventListener
beforeEach(() => {
  // Notes each registration with its options, since `endPage` needs the same arguments to remove
  // the listener.
  window.addEventListener = function listen(...args: Listening) {
    listening.push(args)
    addListener.apply(window, args)
  } as typeof addListener
})
afterEach(() => {
  endPage()
  window.addEventListener = addListener
  closeAllPages()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

it.each(stormSeeds(4))('keeps every word of a title exactly once under random failures (seed %i)', async (seed) => {
  for (const method of ['warn', 'error', 'info'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  // Gives each seed an empty database.
  vi.stubGlobal('indexedDB', new IDBFactory())
  localStorage.clear()
  signIn('u1')
  // Odd seeds use Markdown, even ones rich text.
  const { found, expected, stored, state, log } = await storm(seed, 24, seed % 2 ? 'markdown' : 'tiptap-json')
  expect(found, log).toEqual(expected)
  // A second note on the server or a write left in the queue fails the test, even if the title is
  // right.
  expect(state, log).toEqual({ shown: stored, notes: 1, left: 0 })
})
