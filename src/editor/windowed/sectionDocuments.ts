import * as Y from 'yjs'
import { isSectionContent, type NoteSection } from '@/content/sections'
import { replacedStretch } from '@/lib/replacedStretch'

/** How sections reach the server. */
export interface SectionTransport {
  load(sectionId: string): Promise<{ guid: string; state: Uint8Array }>
  send(sectionId: string, update: Uint8Array): Promise<void>
  /** A change has not arrived. Gives whether it may yet. */
  failed(error: unknown): boolean
}

interface Loaded {
  doc: Y.Doc
  /** What the server is known to have. */
  confirmed: Uint8Array
  /** Something was written since the last change left. */
  isAhead: boolean
  sending: Promise<void> | null
}

const RETRY_PAUSE = 10_000
/** The name in each document under which both sides find its text. */
const textOf = (doc: Y.Doc) => doc.getText('content')

/**
 * The shared documents of a long note's sections: fetched when a section is shown, sent as they change, one change of
 * each section at a time. What the server hasn't got yet is also in the note's draft.
 */
export class SectionDocuments {
  private readonly loaded = new Map<string, Loaded>()
  private readonly loading = new Map<string, Promise<string | null>>()
  private retryTimer: ReturnType<typeof setTimeout> | undefined
  private isOver = false

  constructor(
    private readonly sections: readonly NoteSection[],
    private readonly transport: SectionTransport,
  ) {}

  /** The section's text on the server; null when nobody waits for it any more. */
  load(sectionId: string): Promise<string | null> {
    const known = this.loaded.get(sectionId)
    if (known) return Promise.resolve(textOf(known.doc).toString())
    const loading = this.loading.get(sectionId) ?? this.fetch(sectionId)
    this.loading.set(sectionId, loading)
    return loading.finally(() => this.loading.delete(sectionId))
  }

  private async fetch(sectionId: string): Promise<string | null> {
    const { guid, state } = await this.transport.load(sectionId)
    if (this.isOver) return null
    if (this.sections.find(({ id }) => id === sectionId)?.guid !== guid) {
      throw new Error(`Subdocument GUID 不匹配: ${sectionId}`)
    }
    const doc = new Y.Doc({ guid })
    Y.applyUpdate(doc, state)
    const text = textOf(doc).toString()
    if (!isSectionContent(text)) throw new Error(`Subdocument 内容无效: ${sectionId}`)
    this.loaded.set(sectionId, { doc, confirmed: Y.encodeStateVector(doc), isAhead: false, sending: null })
    return text
  }

  /** Writes only the stretch that differs, or every pause in typing would carry the whole section. */
  write(sectionId: string, content: string): boolean {
    const section = this.loaded.get(sectionId)
    if (this.isOver || !section || !isSectionContent(content)) return false
    const text = textOf(section.doc)
    const before = text.toString()
    if (before === content) return true
    const { from, to, insert } = replacedStretch(before, content)
    section.doc.transact(() => {
      text.delete(from, to - from)
      text.insert(from, insert)
    })
    section.isAhead = true
    void this.send(sectionId, section)
    return true
  }

  get hasUnsent(): boolean {
    return [...this.loaded.values()].some(({ isAhead, sending }) => isAhead || sending)
  }

  /** Waits for what is on its way. Resolves to whether nothing is left. */
  async settle(): Promise<boolean> {
    await Promise.all([...this.loaded.values()].map(({ sending }) => sending))
    return !this.hasUnsent
  }

  /** Tries everything that waits. Resolves to whether nothing is left. */
  async flush(): Promise<boolean> {
    clearTimeout(this.retryTimer)
    for (const [id, section] of this.loaded) {
      await section.sending
      await this.send(id, section)
    }
    return !this.hasUnsent
  }

  private send(sectionId: string, section: Loaded): Promise<void> {
    if (!section.isAhead || this.isOver) return Promise.resolve()
    section.sending ??= this.deliver(sectionId, section)
    return section.sending
  }

  private async deliver(sectionId: string, section: Loaded): Promise<void> {
    const { doc } = section
    while (section.isAhead && !this.isOver) {
      const held = Y.encodeStateVector(doc)
      section.isAhead = false
      try {
        await this.transport.send(sectionId, Y.encodeStateAsUpdate(doc, section.confirmed))
        section.confirmed = held
      } catch (error) {
        section.isAhead = true
        if (!this.isOver && this.transport.failed(error)) this.retryLater()
        break
      }
    }
    section.sending = null
  }

  private retryLater(): void {
    clearTimeout(this.retryTimer)
    this.retryTimer = setTimeout(() => void this.flush(), RETRY_PAUSE)
  }

  /** Nothing more is sent. */
  end(): void {
    this.isOver = true
    clearTimeout(this.retryTimer)
    for (const { doc } of this.loaded.values()) doc.destroy()
  }
}
