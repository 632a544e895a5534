import { api } from '@/api'
import { base64ToBytes, bytesToBase64 } from '@/api/realtime'
import type { Note } from '@/api/records'
import { ApiError } from '@/api/request'
import type { SubdocumentCommit, SubdocumentManifest } from '@/api/routes/notes'
import { assembleWindowedDocument, type NoteSection, subdocumentManifestMatches } from '@/content/sections'
import { isServerAway } from '@/offline'
import { analyzeTiptapDoc, type TextStats } from '../analysis/documentAnalysis'
import type { DocumentHeading, EditorHandle, EditorUpdate } from '../saveContract'
import { SectionDocuments } from './sectionDocuments'
import { SectionOutline } from './sectionOutline'

/** Why a note is edited as one document after all. */
export type FallbackReason =
  | 'subdocument-manifest-load-failed'
  | 'subdocument-server-unavailable'
  | 'subdocument-manifest-mismatch'
  | 'subdocument-generation-conflict'
  | 'subdocument-structure-changed'
  | 'subdocument-snapshot-load-failed'
  | 'subdocument-section-update-failed'
  | 'subdocument-materialization-failed'
  | 'subdocument-cross-section-selection'
  | 'subdocument-cross-section-drop'

/** What becomes of the words: a host of `WindowedNote`, or whoever stands behind it. */
export interface SectionRoad {
  /** They are on their way: until they have arrived, a reload must find them. */
  kept(update: EditorUpdate): void
  /** The server has stored a section; `written` is the whole note as it is shown. */
  arrived(commit: SubdocumentCommit, written: string | undefined): void
  delayed(): void
  saveWhole(update: EditorUpdate): Promise<boolean>
}

export interface WindowedHost extends SectionRoad {
  getNote(): Note
  saveTitle(title: string): void
  onHeadings(headings: DocumentHeading[]): void
  /** The whole note takes the place of its sections; words that the server lacks have been handed over. */
  onFallback(reason: FallbackReason): void
}

interface WindowedState {
  isReady: boolean
  /** Sections with an editor. */
  shown: ReadonlySet<string>
  /** The section that is written in: the toolbar is its. */
  active: string | undefined
  stats: TextStats
}

const FIRST_HEADINGS_AFTER = 16

/** One long note in sections, from its opening until it is left, or until it has to be edited as a whole. */
export class WindowedNote {
  private state: WindowedState
  private readonly listeners = new Set<() => void>()
  private readonly texts: Map<string, string>
  private readonly editors = new Map<string, EditorHandle>()
  private readonly scrollers = new Map<string, (position: number) => void>()
  private readonly composing = new Set<string>()
  /** Far from the screen. */
  private readonly away = new Set<string>()
  private readonly outline: SectionOutline
  private documents: SectionDocuments | null = null
  private wanted: { sectionId: string; localPos: number } | null = null
  private headingsTimer: ReturnType<typeof setTimeout> | undefined
  /** Something was typed that the server hasn't confirmed. */
  private isBehind = false
  private isOver = false

  constructor(
    readonly sections: readonly NoteSection[],
    private readonly host: WindowedHost,
  ) {
    this.texts = new Map(sections.map(({ id, content }) => [id, content]))
    this.outline = new SectionOutline(sections)
    this.state = { isReady: false, shown: new Set(), active: sections[0]?.id, stats: this.outline.count() }
  }

  readonly getState = () => this.state
  readonly subscribe = (listener: () => void) => {
    this.listeners.add(listener)
    return () => {
      this.listeners.delete(listener)
    }
  }
  private change(state: Partial<WindowedState>): void {
    this.state = { ...this.state, ...state }
    for (const listener of this.listeners) listener()
  }

  async start(): Promise<void> {
    const { id } = this.host.getNote()
    this.host.onHeadings([])
    let manifest: SubdocumentManifest
    try {
      manifest = await api.getYjsSubdocumentManifest(id)
    } catch (error) {
      const isUnavailable = error instanceof ApiError && error.status === 409
      this.fallBack(isUnavailable ? 'subdocument-server-unavailable' : 'subdocument-manifest-load-failed')
      return
    }
    if (this.isOver) return
    if (!subdocumentManifestMatches(id, this.sections, manifest)) {
      this.fallBack('subdocument-manifest-mismatch')
      return
    }
    this.documents = this.openDocuments(id, manifest)
    this.change({ isReady: true })
    void this.show((this.sections[0] as NoteSection).id)
    this.headingsTimer = setTimeout(() => this.readHeadings(0), FIRST_HEADINGS_AFTER)
  }

  private openDocuments(noteId: string, manifest: SubdocumentManifest): SectionDocuments {
    const { generation, structureVersion } = manifest
    const transport = {
      load: async (sectionId: string) => {
        const { guid, stateBase64 } = await api.getYjsSubdocumentState(noteId, sectionId)
        return { guid, state: base64ToBytes(stateBase64) }
      },
      send: async (sectionId: string, update: Uint8Array) => {
        const commit = await api.applyYjsSubdocumentUpdate(noteId, sectionId, bytesToBase64(update), generation)
        const written = this.read()?.content
        if (commit.content === written) this.isBehind = false
        this.host.arrived(commit, written)
        const isSame = commit.generation === generation && commit.structureVersion === structureVersion
        if (!isSame) this.fallBack('subdocument-structure-changed')
      },
      failed: (error: unknown) => {
        if (isServerAway(error)) {
          this.host.delayed()
          return true
        }
        const isConflict = (error as ApiError).code === 'SUBDOCUMENT_GENERATION_CONFLICT'
        this.fallBack(isConflict ? 'subdocument-generation-conflict' : 'subdocument-section-update-failed')
        return false
      },
    }
    return new SectionDocuments(this.sections, transport)
  }

  /** The note is left, or begins anew with another text. What the server lacks by then goes the way of every save. */
  async stop(): Promise<void> {
    clearTimeout(this.headingsTimer)
    const isLeft = !this.isOver
    this.isOver = true
    if (!isLeft || !this.documents) return
    const rest = this.read()
    const isSent = await this.documents.flush()
    this.documents.end()
    if (!isSent && rest) await this.host.saveWhole(rest)
  }

  /** Sections don't suffice: the whole note goes into one editor, with every word. */
  fallBack(reason: FallbackReason): void {
    if (this.isOver) return
    this.isOver = true
    for (const editor of this.editors.values()) void editor.flushSave()
    this.documents?.end()
    console.warn('[tiptap-windowing] fallback to monolithic editor', reason)
    const rest = this.isBehind ? this.read() : null
    if (rest) void this.host.saveWhole(rest)
    this.host.onFallback(reason)
  }

  // ---- text ----

  textOf(sectionId: string): string {
    return this.texts.get(sectionId) ?? ''
  }

  /** The note as a whole, as far as the editors have handed it over. */
  read(): (EditorUpdate & { content: string; contentText: string }) | null {
    const content = assembleWindowedDocument(this.sections.map(({ id }) => this.textOf(id)))
    if (content === null) return null
    const { id, title } = this.host.getNote()
    return { _noteId: id, title, content, contentText: analyzeTiptapDoc(JSON.parse(content)).plainText }
  }

  get hasUnsent(): boolean {
    return this.documents?.hasUnsent ?? false
  }

  /** From a section's editor. Resolves to whether the server has it. */
  async edit(sectionId: string, { title, content }: EditorUpdate): Promise<boolean> {
    const isFirst = sectionId === this.sections[0]?.id
    if (isFirst && title !== this.host.getNote().title) this.host.saveTitle(title)
    if (content === undefined) return true
    this.texts.set(sectionId, content)
    this.isBehind = true
    // On the way into one editor: whoever asked for that takes the text from here.
    if (this.isOver) return false
    this.readOutline(sectionId, content)
    const whole = this.read()
    if (whole) this.host.kept(whole)
    const isWritten = whole !== null && this.documents?.write(sectionId, content)
    if (!isWritten) {
      this.fallBack(whole ? 'subdocument-section-update-failed' : 'subdocument-materialization-failed')
      return false
    }
    return this.documents?.settle() ?? false
  }

  /** The line is back. */
  readonly flush = (): void => {
    void this.documents?.flush()
  }

  // ---- what is on screen ----

  async show(sectionId: string): Promise<void> {
    this.away.delete(sectionId)
    if (this.isOver || !this.documents || this.state.shown.has(sectionId)) return
    try {
      const text = await this.documents.load(sectionId)
      if (text === null || this.isOver) return
      this.texts.set(sectionId, text)
      this.change({ shown: new Set(this.state.shown).add(sectionId) })
    } catch (error) {
      console.warn('[tiptap-windowing] section not loaded', error)
      this.fallBack('subdocument-snapshot-load-failed')
    }
  }

  /** An editor hands over its last words when it goes. One that is written in stays, and so does the first. */
  hide(sectionId: string): void {
    this.away.add(sectionId)
    const { shown, active } = this.state
    if (this.composing.has(sectionId) || active === sectionId || !shown.has(sectionId)) return
    const left = new Set(shown)
    left.delete(sectionId)
    this.change({ shown: left })
  }

  readonly activate = (sectionId: string): void => {
    const { active } = this.state
    if (active === sectionId) return
    this.change({ active: sectionId })
    if (active && this.away.has(active)) this.hide(active)
  }

  readonly setComposing = (sectionId: string, isComposing: boolean): void => {
    if (isComposing) this.composing.add(sectionId)
    else this.composing.delete(sectionId)
    if (!isComposing && this.away.has(sectionId)) this.hide(sectionId)
  }

  setEditor(sectionId: string, editor: EditorHandle | null): void {
    if (editor) this.editors.set(sectionId, editor)
    else {
      this.editors.delete(sectionId)
      this.scrollers.delete(sectionId)
    }
  }

  get handles(): EditorHandle[] {
    return [...this.editors.values()]
  }

  // ---- the outline ----

  /** One section after the other, so that opening a long note doesn't wait for all of them. */
  private readHeadings(index: number): void {
    const section = this.sections[index]
    if (!section || this.isOver) return
    this.readOutline(section.id, this.textOf(section.id))
    this.headingsTimer = setTimeout(() => this.readHeadings(index + 1))
  }

  private readOutline(sectionId: string, content: string): void {
    this.host.onHeadings(this.outline.read(sectionId, content))
    this.change({ stats: this.outline.count() })
  }

  setScroller(sectionId: string, scrollTo: (position: number) => void): void {
    this.scrollers.set(sectionId, scrollTo)
    if (this.wanted?.sectionId !== sectionId) return
    const { localPos } = this.wanted
    this.wanted = null
    scrollTo(localPos)
  }

  /** Gives the section to bring into view when its editor isn't there yet: it goes on to the heading by itself. */
  goToHeading(place: number): string | null {
    const target = this.outline.find(place)
    if (!target) return null
    const scrollTo = this.scrollers.get(target.sectionId)
    if (scrollTo) {
      scrollTo(target.localPos)
      return null
    }
    this.wanted = target
    void this.show(target.sectionId)
    return target.sectionId
  }

  find(query: string): string | null {
    const wanted = query.toLocaleLowerCase()
    return this.sections.find(({ id }) => this.textOf(id).toLocaleLowerCase().includes(wanted))?.id ?? null
  }
}
