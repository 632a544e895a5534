/*
 * Plays random typing, failures and crashes against one note, n1, and compares the server's final
 * texts with the words recorded while typing. `storm` picks the events and keeps the words of each
 * paragraph's owner. A `Writer` stands for one window: it opens the note, takes over unsent text
 * from the queue or a draft, and saves after each word. A word is recorded only if the window
 * accepted it, so the lists hold exactly what must arrive. The last test instead repeats a fixed
 * series of offline crashes and asks only that no word is lost.
 */
import { IDBFactory } from 'fake-indexeddb'
import { afterEach, expect, it, vi } from 'vitest'
import type { Note } from '@/api/records'
import type { RichTextDocument, RichTextNode } from '@/content/formats'
import { closeAllPages, createSeededRandom, openPage, signIn, stormSeeds, TestServer } from './testBench'

/*
 * Randomized test: several windows write in one rich-text note, each in its own paragraph, while connections fail,
 * browsers crash and other devices edit. An opened note must show the text of this device's closed windows. In the end,
 * the note must contain every word once, in the order in which it was typed, and there must be no conflict copy.
 */

const names = ['a', 'b', 'c', 'device']

/**
 * Each paragraph holds a single text node; `withWord` and `textOf` rely on this and read only the
 * first child.
 */
const paragraph = (blockId: string, text: string): RichTextNode => ({
  type: 'paragraph',
  attrs: { blockId },
  content: [{ type: 'text', text }],
})

/**
 * Gives every writer a block of its own from the start, so `withWord` finds one to continue. The
 * prefixes, such as "a:", return in the expected texts.
 */
const blank: RichTextDocument = { type: 'doc', content: names.map((name) => paragraph(name, `${name}:`)) }
const read = (text: string) => JSON.parse(text) as RichTextDocument

/**
 * The owner is what precedes the first hyphen: blocks "a" and "a-w8" both belong to "a". Names
 * must therefore contain no hyphen.
 */
const writerOf = ({ attrs }: RichTextNode) => String(attrs?.blockId).split('-')[0]

/** Types at the end of the window's own part. Some words begin a new paragraph. */
function withWord(document: RichTextDocument, name: string, word: string): RichTextDocument {
  // A copy, because the given document may be the one that `save` is still sending.
  const content = [...(document.content ?? [])]
  const at = content.findLastIndex((block) => writerOf(block) === name)
  const { attrs, content: [text] = [] } = content[at]!
  // For "a", w8 starts the block "a-w8" right behind its last one, and w9 then continues that
  // block as "w8 w9".
  if (Number(word.slice(1)) % 4 === 0) content.splice(at + 1, 0, paragraph(`${name}-${word}`, word))
  else content[at] = paragraph(String(attrs?.blockId), `${text?.text} ${word}`)
  return { ...document, content }
}

function textOf({ content = [] }: RichTextDocument, name: string): string {
  const own = content.filter((block) => writerOf(block) === name)
  // Blocks are joined by a space, so it makes no difference to the comparison whether a word was
  // appended or began a paragraph.
  return own.map(({ content }) => content?.[0]?.text).join(' ')
}

/** The newest page, with the modules that the pane uses directly. */
async function openWindow() {
  const page = await openPage()
  // Imported on every call and after `openPage`, not once at the top, so that the modules go with
  // the page just opened.
  const { ancestryOf } = await import('./mergeBase/ancestry')
  const { rebaseOrMerge } = await import('./mergeBase/rebase')
  const { addUnsentToAncestry, hasTextOfOtherWindows } = await import('./reading/notesWithUnsentText')
  const { hasOrphanedDrafts } = await import('./drafts/orphanedDrafts')
  return {
    ...page,
    ancestryOf,
    rebaseOrMerge,
    addUnsentToAncestry,
    hasUnsentTextOfOthers: hasTextOfOtherWindows,
    hasOrphanedDrafts,
  }
}

/** A window that shows the note, with the state of pane and editor. */
class Writer {
  private note!: Note
  private typed!: RichTextDocument
  /**
   * False from each save until the server's note for the latest text is back. Meanwhile `refresh`
   * must not replace the text.
   */
  private isConfirmed = true
  private saving: Promise<unknown> = Promise.resolve()

  constructor(
    readonly page: Awaited<ReturnType<typeof openWindow>>,
    readonly name: string,
  ) {}

  /**
   * Shows the note first, then looks for unsent text: queued text has priority over a draft. If
   * `getNote` fails, nothing is shown and `write` refuses words.
   */
  async open(): Promise<void> {
    const { page } = this
    const note = await page.api.getNote('n1')
    this.show(note)
    page.setMergeBaseToShown(note)
    const waiting = page.takeOverQueuedText('n1')
    if (waiting?.content !== undefined) await this.goOn(waiting as Partial<Note>, waiting.baseVersion!, note)
    else {
      const draft = page.loadDraft('n1')
      if (!draft || draft.page === page.pageId) return
      const { title, content, contentText, ancestry } = draft
      const rest = await page.rebaseOrMerge({ title, content, contentText }, ancestry, note, { isUnattended: true })
      // The note already contains the draft's text, so the draft can go and the note stays as
      // shown.
      if (rest.kind === 'delivered') return page.forceClearDraft('n1', draft.page)
      page.takeOverDraft(draft)
      // After a conflict, the draft's content keeps the version that it was based on, so the save
      // doesn't pretend to know the newer one.
      this.show(rest.kind === 'send' ? { ...note, ...rest.payload } : { ...note, content, version: draft.baseVersion })
      this.save()
    }
  }

  /** Merges unsent text with what others have written since. */
  private async goOn(waiting: Partial<Note>, version: number, note: Note): Promise<void> {
    const { page } = this
    const { title, content, contentText } = waiting
    const text = { title, content, contentText }
    // Shown before any merge, so this is also what gets saved if no merge is needed or if it ends
    // in a conflict.
    this.show({ ...note, ...waiting, version } as Note)
    // Text waiting on version 2 is merged if the note is at 4. On equal versions, a merge is
    // needed only if other windows have unsent text.
    if (version < note.version || page.hasUnsentTextOfOthers(note)) {
      const rebased = await page.rebaseOrMerge(text, page.ancestryOf('n1', version), note, { isUnattended: true })
      if (rebased.kind !== 'conflict' && page.hasUnsentTextOfOthers(note)) page.addUnsentToAncestry('n1', note.version)
      // Nothing is left to send, so this returns without a save.
      if (rebased.kind === 'delivered') return this.show(note)
      if (rebased.kind === 'send') this.show({ ...note, ...(rebased.payload as Partial<Note>), version: note.version })
    }
    this.save()
  }

  /** null: the note could not be opened. */
  get shown(): RichTextDocument | null {
    return this.typed ?? null
  }

  /**
   * `part` lets a window type in another one's paragraph. Callers may record the word only if the
   * result is true.
   */
  write(word: string, part = this.name): boolean {
    if (!this.typed) return false // the note could not be opened
    this.typed = withWord(this.typed, part, word)
    this.save()
    return true
  }

  private save(): void {
    this.isConfirmed = false
    const sent = this.typed
    this.saving = this.page.type(this.note, JSON.stringify(sent)).then((saved) => {
      // If w5 was typed while w4 was being saved, the answer for w4 is ignored: showing it would
      // remove w5. A string is not a saved note, so the text stays unconfirmed.
      if (typeof saved === 'string' || this.typed !== sent) return
      this.isConfirmed = true
      this.show(saved)
    })
  }

  /** The server has announced a newer version. */
  async refresh(): Promise<void> {
    const note = await this.page.api.getNote('n1')
    if (this.isConfirmed && this.typed && note.version > this.note.version) {
      this.page.setMergeBaseToShown(note)
      this.show(note)
    }
  }

  close(): Promise<unknown> {
    return this.saving
  }

  private show(note: Note): void {
    this.note = note
    this.typed = read(note.content)
  }
}

async function storm(seed: number, steps: number) {
  const roll = createSeededRandom(seed)
  const server = new TestServer()
  server.add({ id: 'n1', content: JSON.stringify(blank), contentFormat: 'tiptap-json' })
  const words: Record<string, string[]> = Object.fromEntries(names.map((name) => [name, []]))
  const log: string[] = []
  let writers: Writer[] = []
  const open = async (name: string) => {
    const writer = new Writer(await openWindow(), name)
    // No typing while a page sends the text of closed ones.
    await writer.page.syncNow()
    // Waits at most 30 times 20 ms for drafts of closed pages, and not at all while the server is
    // down.
    for (let tries = 0; tries < 30 && !server.isDown && writer.page.hasOrphanedDrafts(); tries += 1)
      await new Promise((resolve) => setTimeout(resolve, 20))
    await writer.open().catch(() => {})
    const { shown } = writer
    for (const left of names.slice(0, 3)) {
      // Open windows may still hold text back, so only closed ones are checked. During a reload
      // the old writer is still in the list, hence the exception for the window's own name.
      const isOpen = left !== name && writers.some((other) => other.name === left)
      // Compares whole words, since a plain text search would find w1 in w12.
      const missing =
        !shown || isOpen ? [] : words[left]!.filter((word) => !textOf(shown, left).split(' ').includes(word))
      if (missing.length > 0) log.push(`${name} MISSES ${missing}`)
    }
    return writer
  }
  // The list must exist before this call, because `open` reads it.
  writers = [await open('a')]
  let isLate = false
  server.beforeRequest = async ({ method, path, body }) => {
    await new Promise((resolve) => setTimeout(resolve, roll(3)))
    if (!isLate || method !== 'PUT') return undefined
    // Reset first, so that only one PUT is hit. The page sees a failure, yet the same request
    // reaches the server later, perhaps after newer ones.
    isLate = false
    setTimeout(() => fetch(`/api${path}`, { method, body: JSON.stringify(body) }).catch(() => {}), roll(30))
    throw new TypeError('Failed to fetch')
  }
  for (let step = 0; step < steps; step += 1) {
    const index = roll(writers.length)
    const writer = writers[index]!
    const write = () => {
      // The step number makes each word unique in its run, so a lost or doubled word can be traced
      // to its event.
      if (writer.write(`w${step}`)) words[writer.name]!.push(`w${step}`)
    }
    // The keys are both the choices and the log entries. Three differently named entries for
    // writing make it 3 of 13 events.
    const events: Record<string, () => unknown> = {
      [`${writer.name} writes w${step}`]: write,
      [`${writer.name} writes on, w${step}`]: write,
      [`${writer.name} writes more, w${step}`]: write,
      pause: () => new Promise((resolve) => setTimeout(resolve, 8)),
      [`line ${server.isDown ? 'up' : 'down'}`]: () => {
        server.isDown = !server.isDown
      },
      'answer lost': () => {
        server.losesNextAnswer = true
      },
      'next write arrives late': () => {
        isLate = true
      },
      [`${writer.name} syncs`]: () => writer.page.syncNow(),
      [`${writer.name} refreshes`]: () => writer.refresh().catch(() => {}),
      [`${writer.name} reloads`]: async () => {
        await writer.close()
        writer.page.leave()
        writers[index] = await open(writer.name)
      },
      'another window': async () => {
        // One open window is followed by "b", two by "c". Windows disappear only all together in a
        // crash, so no name is used twice.
        if (writers.length < 3) writers.push(await open(names[writers.length]!))
      },
      'browser crashes': async () => {
        // Text typed right before the crash may become a copy.
        await Promise.all(writers.map((writer) => writer.close()))
        server.crashBrowser()
        // Emptied before the new window opens, so that it must show the words of all crashed
        // windows.
        writers = []
        writers = [await open('a')]
      },
      [`device writes w${step}`]: () => {
        words.device!.push(`w${step}`)
        const { content } = server.notes.get('n1')!
        server.change('n1', { content: JSON.stringify(withWord(read(content), 'device', `w${step}`)) })
      },
    }
    const kinds = Object.keys(events)
    const kind = kinds[roll(kinds.length)]!
    // Logged before the event runs, so that a MISSES line follows the event that led to it.
    log.push(kind)
    await events[kind]!()
  }
  await Promise.all(writers.map((writer) => writer.close()))
  server.isDown = false
  server.losesNextAnswer = false
  isLate = false
  // `splice` empties the list, so the windows opened below are checked for the words of "b" and
  // "c" too.
  for (const { page } of writers.splice(0)) page.leave()
  // Starts at 1 only to enter the loop. Up to 8 windows in turn may send what is left, until
  // neither queued writes nor a draft remain.
  let left = 1
  for (let round = 0; round < 8 && left > 0; round += 1) {
    const last = await open('a')
    await last.close()
    await last.page.syncNow()
    left = last.page.countQueuedWrites() + (last.page.loadDraft('n1') ? 1 : 0)
    last.page.leave()
  }
  // One row per note on the server: a conflict copy adds a second row and fails the comparison
  // with the single expected one.
  const texts = server.texts().map((text) => names.map((name) => textOf(read(text), name)))
  const expected = names.map((name) => [`${name}:`, ...words[name]!].join(' '))
  return { texts, expected: [expected], left, log: log.join('\n') }
}

afterEach(() => {
  closeAllPages()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

it.each(stormSeeds(5))('storm %i in a rich-text note keeps every word once, in its place', async (seed) => {
  for (const method of ['warn', 'error', 'info'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  // A new database for each seed, so that nothing stored by an earlier run can be taken over.
  vi.stubGlobal('indexedDB', new IDBFactory())
  signIn('u1')
  const { texts, expected, left, log } = await storm(seed, 30)
  expect(texts, log).toEqual(expected)
  expect(left, log).toBe(0)
  expect(log).not.toContain('MISSES')
})

it.each([1, 2, 3])('keeps the text of all windows after %i crashes offline', async (times) => {
  for (const method of ['warn', 'error', 'info'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  vi.stubGlobal('indexedDB', new IDBFactory())
  signIn('u1')
  const server = new TestServer()
  server.add({ id: 'n1', content: JSON.stringify(blank), contentFormat: 'tiptap-json' })
  async function open(name: string, word: string, part = name): Promise<Writer> {
    const writer = new Writer(await openWindow(), name)
    await writer.open()
    writer.write(word, part)
    await writer.close()
    return writer
  }
  await (await open('a', 'w1')).page.syncNow()
  server.isDown = true
  await open('a', 'w2', 'c')
  await open('b', 'w3')
  const words = ['w1', 'w2', 'w3']
  let writers: Writer[] = []
  for (let time = 1; time <= times; time += 1) {
    server.crashBrowser()
    writers = [await open('a', `w${time}1`), await open('b', `w${time}3`)]
    words.push(`w${time}1`, `w${time}3`)
  }
  // The other device writes in the paragraph of "c", where w2 was typed offline, so both changes
  // meet in the same place.
  server.change('n1', { content: JSON.stringify(withWord(read(server.notes.get('n1')!.content), 'c', 'w9')) })
  server.isDown = false
  for (const { page } of [...writers, ...writers]) await page.syncNow()
  const texts = server.texts().join()
  // Accepts a word in any note and any order, unlike the storm. The word boundaries keep w11 from
  // passing as w1.
  expect([...words, 'w9'].filter((word) => !new RegExp(`\\b${word}\\b`).test(texts))).toEqual([])
})
