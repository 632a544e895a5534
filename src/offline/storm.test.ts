import { IDBFactory } from 'fake-indexeddb'
import { afterEach, expect, it, vi } from 'vitest'
import type { Note } from '@/api/records'
import type { ConflictResolvedDetail } from './index'
import { closeAllPages, openPage, signIn, TestServer } from './testBench'

/*
 * Several windows write into one note while the line, the server and other devices do what they like. Whatever happened:
 * once all is quiet, every word can be found on the server.
 */

type Page = Awaited<ReturnType<typeof openPage>>

function dice(seed: number) {
  let state = seed * 2654435761
  return (sides: number) => {
    state = Math.imul(state ^ (state >>> 15), 2246822519) + 0x9e3779b9
    return ((state ^ (state >>> 13)) >>> 0) % sides
  }
}

/** A note on screen, as the pane keeps it. */
class Editor {
  private shown!: Note
  private text = ''
  private saving: Promise<unknown> = Promise.resolve()
  private confirmed = true
  private readonly sent = new Set<string>()
  private readonly listen: (event: Event) => void

  constructor(readonly page: Page) {
    this.listen = (event) => this.settled((event as CustomEvent<ConflictResolvedDetail>).detail)
    window.addEventListener(page.CONFLICT_AUTO_RESOLVED_EVENT, this.listen)
  }

  async open(): Promise<void> {
    this.show(await this.page.api.getNote('n1'))
    const waiting = this.page.takeOverQueuedText('n1')
    if (waiting?.content !== undefined) {
      this.show({ ...this.shown, ...waiting, version: waiting.baseVersion! } as Note)
      this.confirmed = false
      return
    }
    const draft = this.page.loadDraft('n1')
    const { version, updatedAt, content, title } = this.shown
    if (!draft || !this.page.shouldOfferRestore(draft, version, updatedAt, content, title)) return
    this.page.takeOverDraft(draft)
    this.show({ ...this.shown, content: draft.content, version: draft.baseVersion })
    this.write('')
  }

  write(word: string): void {
    this.text += word
    this.confirmed = false
    const sent = this.text
    this.sent.add(sent)
    this.saving = this.page.type(this.shown, sent).then((saved) => {
      if (typeof saved === 'string') return
      this.shown = { ...this.shown, version: saved.version }
      if (this.text !== sent) return
      this.confirmed = true
      this.text = saved.content
    })
  }

  /** The server has told of a newer version. */
  async refresh(): Promise<void> {
    const note = await this.page.api.getNote('n1')
    if (this.confirmed && note.version > this.shown.version) this.show(note)
  }

  close(): Promise<unknown> {
    window.removeEventListener(this.page.CONFLICT_AUTO_RESOLVED_EVENT, this.listen)
    return this.saving
  }

  private show(note: Note): void {
    this.shown = note
    this.text = note.content
    this.confirmed = true
  }

  private settled(detail: ConflictResolvedDetail): void {
    // All pages of a test share one window: the event is for the one that wrote the text.
    if (!this.sent.has(detail.resolvedLocal.content)) return
    const { title, version } = this.shown
    if (this.page.hasUnresolvedLocalEdits({ content: this.text }, title, detail)) {
      const payload = { title, content: this.text, contentText: this.text, version }
      this.page.recordVersionConflict('n1', payload, version, detail.note)
    } else this.show(detail.note)
  }
}

async function storm(seed: number, steps: number): Promise<{ missing: string[]; left: number; log: string[] }> {
  const roll = dice(seed)
  const server = new TestServer()
  server.add({ id: 'n1', content: 'start ' })
  const words: string[] = []
  const log: string[] = []
  const editors = [new Editor(await openPage())]
  await editors[0]!.open()
  server.before = async () => {
    await new Promise((resolve) => setTimeout(resolve, roll(3)))
    return undefined
  }
  for (let step = 0; step < steps; step++) {
    const index = roll(editors.length)
    const editor = editors[index]!
    const word = `w${step} `
    const events: Record<string, () => unknown> = {
      [`${index} writes ${word}`]: () => {
        words.push(word)
        editor.write(word)
      },
      [`${index} writes more ${word}`]: () => {
        words.push(word)
        editor.write(word)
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
        await editor.open().catch(() => {})
      },
      [`${index} reloads`]: async () => {
        await editor.close()
        editors[index] = new Editor(await openPage())
        await editors[index].open().catch(() => editors.splice(index, 1, editor))
      },
      'another window': async () => {
        if (editors.length > 2) return
        const next = new Editor(await openPage())
        await next
          .open()
          .then(() => editors.push(next))
          .catch(() => {})
      },
      [`device writes d${step}`]: () => {
        if (roll(2) === 0) return
        const word = `d${step} `
        words.push(word)
        server.change('n1', { content: server.notes.get('n1')!.content + word })
      },
    }
    const names = Object.keys(events)
    const name = names[roll(names.length)]!
    log.push(name)
    await events[name]!()
  }
  await Promise.all(editors.map((editor) => editor.close()))
  server.isDown = false
  server.losesNextAnswer = false
  let left = 0
  for (let round = 0; round < 3; round++) {
    const last = new Editor(await openPage())
    await last.open()
    await last.close()
    await last.page.syncNow()
    left = last.page.countQueuedWrites()
  }
  const all = server.texts().join('\n')
  return { missing: words.filter((word) => !all.includes(word)), left, log }
}

afterEach(() => {
  closeAllPages()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

const seeds = Number(process.env.STORMS ?? 12)

it.each(Array.from({ length: seeds }, (_, index) => index + 1))('storm %i loses no word', async (seed) => {
  for (const method of ['warn', 'error', 'info'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  vi.stubGlobal('indexedDB', new IDBFactory())
  signIn('u1')
  const { missing, left, log } = await storm(seed, 30)
  expect({ missing, left, log: missing.length + left > 0 ? log : [] }).toEqual({ missing: [], left: 0, log: [] })
})
