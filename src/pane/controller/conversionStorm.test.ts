/*
 * storm draws one event per step from a seeded generator and runs it against a TestServer and an
 * opened page, recording the words it writes. The page lives in shown, which a reload replaces, so
 * events must read it when they run, not when they are built. Afterwards the connection is
 * restored, the page gets several rounds to sync, and the stored note is compared as Markdown with
 * a text built from the recorded words. Listeners added to the window are collected from
 * beforeEach on, so that endPage can detach a page after a reload or at the end of a test.
 */
import { cleanup } from '@testing-library/react'
import { IDBFactory } from 'fake-indexeddb'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { Note } from '@/api/records'
import { withDerivedIds } from '@/content/derivedIds'
import type { RichTextDocument } from '@/content/formats'
import { buildConvertedNoteContent } from '@/content/noteConversion'
import { closeAllPages, createSeededRandom, openPage, signIn, stormSeeds, TestServer } from '@/offline/testBench'

/*
 * Several users edit a note and convert it repeatedly while the connection, the server and the browser fail at random.
 * In the end, the note has each word once, and there are no conflict copies.
 */

type Text = Pick<Note, 'content' | 'contentFormat'>

/**
 * Adding own3. to the line "own: o" gives "own: o own3.", in Markdown through the first line that
 * starts with the name, in rich text through the first text node of a block. The closing dot keeps
 * own1. from being a part of own12.
 */
function withWord({ content, contentFormat }: Text, name: string, word: string): string {
  if (contentFormat === 'markdown') return content.replace(new RegExp(`^${name}:.*$`, 'm'), `$& ${word}`)
  const document = withDerivedIds('n1', JSON.parse(content) as RichTextDocument)
  for (const { content: [line] = [] } of document.content ?? []) {
    if (line?.text?.startsWith(`${name}:`)) line.text += ` ${word}`
  }
  return JSON.stringify(document)
}

type Listening = Parameters<typeof window.addEventListener>

/** All pages of a test share one window, so a closed page must not receive events. */
const listening: Listening[] = []
function endPage(): void {
  cleanup()
  // splice empties the list while returning its entries, so the next page starts with a list of
  // its own.
  for (const [type, listener, options] of listening.splice(0)) window.removeEventListener(type, listener, options)
}

async function openWindow() {
  const page = await openPage()
  const { openPane } = await import('./testPane')
  const { realtimeClient } = await import('@/api/realtime')
  return { page, pane: await openPane(await page.api.getNote('n1')), realtimeClient }
}

async function storm(seed: number, steps: number) {
  const roll = createSeededRandom(seed)
  const server = new TestServer()
  const markdown = 'own: o\n\nbetween\n\ndevice: d'
  const convert = (text: Text, target: 'markdown' | 'tiptap-json') =>
    buildConvertedNoteContent(text.content, '', target, text.contentFormat)
  const start: Text = { content: markdown, contentFormat: 'markdown' }
  // Odd seeds start with a Markdown note and even seeds with the same text as rich text, so both
  // directions of conversion can come first.
  server.add({ id: 'n1', ...(seed % 2 ? start : convert(start, 'tiptap-json')) })
  const words: Record<string, string[]> = { own: [], device: [] }
  const log: string[] = []
  let shown = await openWindow()
  const stored = () => server.notes.get('n1') as Note
  const notify = () => shown.realtimeClient.emit('note:list-updated', { note: { ...stored() } })
  const pause = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds))
  const openAgain = async () => {
    // Opening can fail while the server is down. The server then comes back and the page is opened
    // once more; a second failure ends the test.
    shown = await openWindow().catch(() => {
      server.isDown = false
      return openWindow()
    })
  }
  const write = (step: number) => () => {
    const { pane } = shown
    const note = pane.state.activeNote
    // A word must not be recorded if the pane takes no input, or the expected text would contain a
    // word that was never typed.
    if (!pane.controller.isEditable || !note) return
    words.own?.push(`own${step}.`)
    // The format comes from the active note but the text from the editor, which holds the latest
    // typing.
    pane.editor.type(withWord({ ...note, content: pane.editor.content }, 'own', `own${step}.`))
    // This isn't awaited, so the next event can begin while the page is still handling the typing.
    void pane.editor.pause()
  }
  for (let step = 0; step < steps; step += 1) {
    // Three of the twelve entries write, so that a quarter of the steps are typing on average.
    // Their names must differ, because equal keys would collapse into one entry.
    const events: Record<string, () => unknown> = {
      [`writes own${step}`]: write(step),
      [`writes on, own${step}`]: write(step),
      [`writes more, own${step}`]: write(step),
      rests: () => shown.pane.settled(),
      'rests for a moment': () => pause(5),
      [`device writes device${step}`]: () => {
        server.change('n1', { content: withWord(stored(), 'device', `device${step}.`) })
        words.device?.push(`device${step}.`)
        // Half of the time the page isn't told, so it has to find out about the change in another
        // way.
        if (roll(2)) notify()
      },
      'device converts': () => {
        server.change('n1', convert(stored(), stored().contentFormat === 'markdown' ? 'tiptap-json' : 'markdown'))
        if (roll(2)) notify()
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
        // The event must come before endPage, which removes the listeners that would receive it.
        window.dispatchEvent(new Event('pagehide'))
        endPage()
        server.crashBrowser()
        await pause(20)
        await openAgain()
      },
    }
    const names = Object.keys(events)
    const name = names[roll(names.length)] as string
    await events[name]?.()
    log.push(`${name}: ${shown.pane.editor.content}\n      stored v${stored().version} ${stored().content}`)
  }
  server.isDown = false
  server.losesNextAnswer = false
  // There are at least 4 rounds, and up to 12 as long as writes are still queued. The limit ends
  // the loop if the queue never empties, and the count in the result then makes the test fail.
  for (let round = 0; round < 4 || (round < 12 && shown.page.countQueuedWrites() > 0); round += 1) {
    await shown.pane.settled()
    await shown.page.syncNow()
    notify()
    await shown.pane.settled()
  }
  // The note may end in either format, so it is compared as Markdown. If steps 3 and 7 wrote, the
  // expected first line is "own: o own3. own7."
  const text = convert(stored(), 'markdown').content
  const expected = `own: ${['o', ...(words.own ?? [])].join(' ')}\n\nbetween\n\ndevice: ${['d', ...(words.device ?? [])].join(' ')}`
  for (const note of server.notes.values()) log.push(`${note.title}: ${note.content}`)
  return {
    text,
    expected,
    state: { notes: server.notes.size, left: shown.page.countQueuedWrites() },
    log: log.join('\n'),
  }
}

const addListener = window.addEventListener
beforeEach(() => {
  window.addEventListener = function listen(...args: Listening) {
    listening.push(args)
    addListener.apply(window, args)
  } as typeof addListener
})
afterEach(() => {
  // The listeners go first, while the page they belong to still exists.
  endPage()
  window.addEventListener = addListener
  closeAllPages()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

it.each(stormSeeds(4))(
  'keeps every word exactly once during conversions and random failures (seed %i)',
  async (seed) => {
    for (const method of ['warn', 'error', 'info'] as const) vi.spyOn(console, method).mockImplementation(() => {})
    vi.stubGlobal('indexedDB', new IDBFactory())
    localStorage.clear()
    signIn('u1')
    const { text, expected, state, log } = await storm(seed, 24)
    // The log is passed as the message, so a failing seed shows each step with the editor's and
    // the server's text.
    expect(text, log).toEqual(expected)
    expect(state, log).toEqual({ notes: 1, left: 0 })
  },
)
