/*
 * Plays random but repeatable sequences of typing, reloads, crashes and connection failures, then
 * repairs the connection and compares the server's text with the words that were typed. `storm`
 * drives `Editor` objects, which save whole texts and may end up with conflict copies;
 * `sharedStorm` inserts words into a shared document, where each must be found exactly once. Both
 * draw their events from a seeded generator and return a log of them, which the tests use as the
 * failure message.
 */
import { IDBFactory } from 'fake-indexeddb'
import { openDB } from 'idb'
import { afterEach, expect, it, vi } from 'vitest'
import type { Note } from '@/api/records'
import type { ConflictResolvedDetail } from './openNote'
import { TestDocuments } from './shared/testDocuments'
import { closeAllPages, createSeededRandom, openPage, signIn, stormSeeds, TestServer } from './testBench'

/*
 * Randomized test: several windows write in one note while connections and the server fail, and other devices edit it.
 * In the end, the server must have every word.
 */

type Page = Awaited<ReturnType<typeof openPage>>

/** An open note, with the state of its pane. */
class Editor {
  /**
   * Its version is the base of the next save. Undefined until `open` has loaded the note, despite
   * the type.
   */
  private shown!: Note
  /**
   * The text in the pane, which may be ahead of `shown.content`.
   */
  private text = ''
  /**
   * Only the latest save; `settle` and `close` don't wait for earlier ones.
   */
  private saving: Promise<unknown> = Promise.resolve()
  /**
   * False while the pane has text that no save has confirmed. `refresh` must not replace the pane
   * then.
   */
  private confirmed = true
  /**
   * Every text this editor has tried to save, so that `settled` can recognize its own.
   */
  private readonly sent = new Set<string>()
  private readonly listen: (event: Event) => void

  constructor(readonly page: Page) {
    this.listen = (event) => this.settled((event as CustomEvent<ConflictResolvedDetail>).detail)
    window.addEventListener('sorna:note-conflict-auto-resolved', this.listen)
  }

  /**
   * Restores at most one unsent text: queued text comes first, and a draft is considered only
   * without it. The merge base is set before either replaces the loaded text.
   */
  async open(): Promise<void> {
    this.show(await this.page.api.getNote('n1'))
    this.page.setMergeBaseToShown(this.shown)
    const waiting = this.page.takeOverQueuedText('n1')
    if (waiting?.content !== undefined) {
      // The queued text keeps the version it was written on, so that later changes by others are
      // still noticed. `show` marks it as confirmed, which has to be undone afterwards.
      this.show({ ...this.shown, ...waiting, version: waiting.baseVersion! } as Note)
      this.confirmed = false
      return
    }
    const draft = this.page.loadDraft('n1')
    const { version, updatedAt, content, title } = this.shown
    if (!draft || !this.page.shouldOfferRestore(draft, version, updatedAt, content, title)) return
    this.page.takeOverDraft(draft)
    this.show({ ...this.shown, content: draft.content, version: draft.baseVersion })
    // Adds no word, but saves the restored draft at once and marks it as unconfirmed.
    this.write('')
  }

  /**
   * Returns whether the word was added, not whether it was saved. The caller expects only added
   * words on the server.
   */
  write(word: string): boolean {
    if (!this.shown) return false // the note could not be opened
    this.text += word
    this.confirmed = false
    // Typing may go on during the save, so the answer is compared with the text of this call.
    const sent = this.text
    this.sent.add(sent)
    this.saving = this.page.type(this.shown, sent).then((saved) => {
      if (typeof saved === 'string') return
      // Merged text includes changes of others, which this editor doesn't have yet.
      if (this.text !== sent && saved.content !== sent) return
      // If `a ` was saved while the pane already has `a b `, only the version advances. The longer
      // text stays unconfirmed until its own save is answered.
      this.shown = { ...this.shown, version: saved.version }
      if (this.text !== sent) return
      this.confirmed = true
      this.text = saved.content
    })
    return true
  }

  /** The server has announced a newer version. */
  async refresh(): Promise<void> {
    const note = await this.page.api.getNote('n1')
    // Checked after the request, so that text typed while it was running isn't overwritten.
    if (!this.confirmed || note.version <= this.shown.version) return
    this.page.setMergeBaseToShown(note)
    this.show(note)
  }

  settle(): Promise<unknown> {
    return this.saving
  }

  close(): Promise<unknown> {
    window.removeEventListener('sorna:note-conflict-auto-resolved', this.listen)
    return this.saving
  }

  private show(note: Note): void {
    this.shown = note
    this.text = note.content
    this.confirmed = true
  }

  private settled(detail: ConflictResolvedDetail): void {
    // All pages of a test share one window object: only the page that wrote the text handles the event.
    if (!this.sent.has(detail.resolvedLocal.content)) return
    const { title, version } = this.shown
    // Text typed after the resolved one isn't on the server yet: it is recorded as a new conflict
    // instead of being replaced by the server's note.
    if (this.page.hasUnresolvedLocalEdits(this.text, detail)) {
      const payload = { title, content: this.text, contentText: this.text, version }
      this.page.recordVersionConflict('n1', payload, version, detail.note)
    } else if (detail.note) this.show(detail.note)
  }
}

/** Resolves once IndexedDB has the same texts as local storage. */
async function untilOnDisk(): Promise<void> {
  await vi.waitUntil(async () => {
    const db = await openDB('sorna-disk-copy')
    const times: number[] = db.objectStoreNames.contains('times') ? await db.getAll('times') : []
    db.close()
    // Without a mark in local storage, 0 >= 0 ends the wait at once. Otherwise the newest stored
    // time must have reached the mark.
    return Math.max(0, ...times) >= (Number(localStorage.getItem('sorna-disk-copy-at')) || 0)
  })
}

async function storm(seed: number, steps: number, isAlone: boolean) {
  const roll = createSeededRandom(seed)
  const server = new TestServer()
  const words: string[] = []
  const log: string[] = []
  const first = await openPage()
  if (seed % 3 > 0) server.add({ id: 'n1', content: 'start ' })
  else {
    // The server doesn't know this note yet.
    server.isDown = true
    // With the server down, the note exists only on this device. The editor may open it only after
    // it has reached the local store.
    await first.api.createNote({ id: 'n1', notebookId: 'nb', title: 'Title', content: 'start ', contentText: '' })
    await vi.waitFor(async () => expect(await first.getNote('n1')).toBeDefined())
  }
  let editors = [new Editor(first)]
  await editors[0]!.open()
  // Delays each request by 0 to 2 ms, so that requests and typing can overlap in different orders.
  server.beforeRequest = async () => {
    await new Promise((resolve) => setTimeout(resolve, roll(3)))
    return undefined
  }
  const startAgain = async () => {
    editors = [new Editor(await openPage())]
    // Opening can fail while the server is down. The line is then switched and stays so for the
    // following steps.
    await editors[0]!.open().catch(async () => {
      server.isDown = !server.isDown
      await editors[0]!.open()
    })
  }
  const savedStorage: Record<string, string>[] = []
  for (let step = 0; step < steps; step += 1) {
    // Taken before the event, so entry 5 is the storage as step 5 found it.
    savedStorage.push({ ...localStorage })
    const index = roll(editors.length)
    const editor = editors[index]!
    // The space at the end keeps `w1 ` from being found within `w12 `.
    const word = `w${step} `
    const events: Record<string, () => unknown> = {
      [`${index} writes ${word}`]: () => {
        if (editor.write(word)) words.push(word)
      },
      // A second entry for the same action makes writing twice as likely as other events.
      [`${index} writes more ${word}`]: () => {
        if (editor.write(word)) words.push(word)
      },
      pause: () => new Promise((resolve) => setTimeout(resolve, 8)),
      [`line ${server.isDown ? 'up' : 'down'}`]: () => {
        server.isDown = !server.isDown
      },
      'answer lost': () => {
        server.losesNextAnswer = true
      },
      [`${index} syncs`]: () => editor.page.syncNow(),
      [`${index} refreshes`]: () => editor.refresh().catch(() => {}),
      [`${index} opens again`]: async () => {
        // Opened within the very milliseconds in which a save is answered, a note may show its older text: then a copy
        // is made, and nothing is lost.
        if (isAlone) await editor.settle()
        await editor.open().catch(() => {})
      },
      [`${index} reloads`]: async () => {
        await editor.close()
        editor.page.leave()
        editors[index] = new Editor(await openPage())
        await editors[index].open().catch(() => {})
      },
      'another window': async () => {
        if (editors.length > 2) return
        const next = new Editor(await openPage())
        await next
          .open()
          .then(() => editors.push(next))
          .catch(() => {})
      },
      [`${index} trashes or restores`]: () => {
        // Not awaited, so that the change competes with saves from the next steps.
        editor.page.api.updateNote('n1', { isTrashed: roll(2) ? 1 : 0 }).catch(() => {})
      },
      'browser crashes': () => {
        server.crashBrowser()
        return startAgain()
      },
      'browser is killed': async () => {
        // In this test, timers of a killed page would still run, and use the next page's storage.
        await new Promise((resolve) => setTimeout(resolve, 150))
        await untilOnDisk() // text typed right before the crash may be lost
        server.crashBrowser()
        // Browsers write local storage to the disk with a delay.
        const onDisk = savedStorage[Math.max(0, step - roll(8))]!
        localStorage.clear()
        for (const [key, text] of Object.entries(onDisk)) localStorage.setItem(key, text)
        await startAgain()
      },
      [`device writes d${step}`]: () => {
        // Half of the draws do nothing. The word is expected only if the server really receives
        // it.
        if (roll(2) === 0 || !server.notes.has('n1')) return
        const word = `d${step} `
        words.push(word)
        server.change('n1', { content: server.notes.get('n1')!.content + word })
      },
    }
    // Without other windows and devices, all text comes from one editor, so no copy is justified.
    const names = Object.keys(events).filter((name) => !isAlone || !/^another window|^device/.test(name))
    const name = names[roll(names.length)]!
    log.push(name)
    await events[name]!()
  }
  await Promise.all(editors.map((editor) => editor.close()))
  server.isDown = false
  server.losesNextAnswer = false
  let left = 0
  // Each round opens a new page, which picks up what earlier ones left. The first round always
  // runs; later ones stop once neither queued writes nor a draft remain.
  for (let round = 0; round < 12; round += 1) {
    if (round > 0 && left === 0 && !editors[0]!.page.loadDraft('n1')) break
    for (const { page } of editors) page.leave()
    const last = new Editor(await openPage())
    await last.open()
    await last.close()
    await last.page.syncNow()
    left = last.page.countQueuedWrites()
    editors = [last]
  }
  // Searches all notes, so a word that survives only in a conflict copy isn't missing.
  const all = server.texts().join('\n')
  return { missing: words.filter((word) => !all.includes(word)), left, notes: server.notes.size, log }
}

afterEach(() => {
  closeAllPages()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

const storms = stormSeeds(5)

function clearSky(): void {
  for (const method of ['warn', 'error', 'info'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  vi.stubGlobal('indexedDB', new IDBFactory())
  signIn('u1')
}

async function weather(seed: number, isAlone: boolean) {
  clearSky()
  const { log, ...outcome } = await storm(seed, 30, isAlone)
  return { ...outcome, log: log.join('\n') }
}

it.each(storms)('storm %i loses no text', async (seed) => {
  const { missing, left, log } = await weather(seed, false)
  expect(missing, log).toEqual([])
  expect(left, log).toBe(0)
})

it.each(storms)('storm %i causes no conflict between the texts of one user', async (seed) => {
  const { missing, left, notes, log } = await weather(seed, true)
  expect(missing, log).toEqual([])
  // A second note would be a conflict copy.
  expect({ left, notes }, log).toEqual({ left: 0, notes: 1 })
})

/** A window that edits a note in its shared document. */
async function openSharedWindow() {
  const page = await openPage()
  // Use the modules of this page, not of the previous one.
  const { realtimeClient } = await import('@/api/realtime')
  const { closeSharedNote, openSharedNote } = await import('./shared/openNotes')
  const note = openSharedNote('n1')!
  // While the server is down the document can't be synced, so local text is enough to go on.
  await vi.waitUntil(() => note.getStatus() === 'synced' || (note.hasLocalText && !realtimeClient.isOpen()))
  return { page, note, realtimeClient, close: () => closeSharedNote(note) }
}

async function sharedStorm(seed: number, steps: number) {
  const roll = createSeededRandom(seed)
  const documents = new TestDocuments()
  new TestServer().add({ id: 'n1', content: 'start ' })
  documents.create('n1', 'start ')
  const pause = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds))
  const words: string[] = []
  const log: string[] = []
  let windows = [await openSharedWindow()]
  const reconnect = () => {
    for (const { realtimeClient } of windows) realtimeClient.retryNow()
  }
  for (let step = 0; step < steps; step += 1) {
    const index = roll(windows.length)
    const { page, note, close } = windows[index]!
    const write = () => {
      const { text } = note
      // Insert between words, as users do.
      const places = [...text.toString().matchAll(/ |$/g)].map((match) => match.index + match[0].length)
      text.insert(places[roll(places.length)]!, `w${step} `)
      words.push(`w${step}`)
    }
    const events: Record<string, () => unknown> = {
      [`${index} writes w${step}`]: write,
      [`${index} writes on, w${step}`]: write,
      pause: () => pause(12),
      'frames lost': () => {
        documents.framesToDrop = 1 + roll(2)
      },
      'lines break': () => documents.closeConnections(),
      'lines are back': reconnect,
      'server killed': () => documents.kill(),
      'server started': () => {
        documents.isDown = false
        reconnect()
      },
      [`${index} closes and opens again`]: async () => {
        // Not awaited: the page leaves while the note is still closing.
        void close()
        page.leave()
        windows[index] = await openSharedWindow()
      },
      'another window': async () => {
        if (windows.length < 3) windows.push(await openSharedWindow())
      },
      'browser crashes': async () => {
        // Unlike when opening again, no window gets to close its note first.
        closeAllPages()
        documents.forgetPages()
        windows = [await openSharedWindow()]
      },
    }
    const names = Object.keys(events)
    const name = names[roll(names.length)]!
    log.push(name)
    await events[name]!()
  }
  // Failures must end before the windows close, or the final sync could fail as well.
  documents.isDown = false
  documents.framesToDrop = 0
  for (const { page, close } of windows) {
    void close()
    page.leave()
  }
  // The note isn't opened again: the next start sends the remaining text.
  const last = await openPage()
  await last.syncNow()
  const found = documents.text('n1').match(/\w+/g) ?? []
  // Compares whole words: 0 means lost text, 2 means that an insertion was applied twice.
  const counts = ['start', ...words].map((word) => [word, found.filter((other) => other === word).length])
  return { wrong: counts.filter(([, count]) => count !== 1), left: last.countQueuedWrites(), log: log.join('\n') }
}

it.each(storms)('storm %i in a shared note keeps every word once', async (seed) => {
  clearSky()
  const { wrong, left, log } = await sharedStorm(seed, 30)
  expect(wrong, log).toEqual([])
  expect(left, log).toBe(0)
})
