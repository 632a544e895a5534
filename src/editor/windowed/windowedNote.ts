import type { Note } from '@/api/records'
import { withDerivedIds } from '@/content/derivedIds'
import { assembleWindowedDocument, buildSubdocumentSections } from '@/content/editorSections'
import type { RichTextDocument } from '@/content/formats'
import type { TextCounts } from '@/lib/countText'
import { createObservableValue, type ObservableValue } from '@/lib/observableValue'
import { analyzeTiptapDoc } from '../analysis/documentAnalysis'
import type { DocumentHeading, EditorHandle, EditorSnapshot, EditorUpdate, NoteEditorInputs } from '../saveContract'
import { distributeBlocks } from './distributeBlocks'
import { createSectionOutline, type SectionOutline } from './sectionOutline'

export interface Section {
  id: string
  content: string
  /** Computed on first use. */
  contentText?: string
  /** The version that the text is based on, if its editor lacks newer remote changes. */
  baseVersion?: number
}

const firstHeadingsDelay = 16
const maxEmitted = 8

/** Splits a long note into sections, which stay the same while it is open. Returns null for other notes. */
export function splitIntoSections({ id, content }: Pick<Note, 'id' | 'content'>): Section[] | null {
  const document = readDocument(id, content)
  const sections = document && buildSubdocumentSections(id, JSON.stringify(document))
  if (!sections || sections.length < 2) return null
  return sections.map((section) => ({ id: section.id, content: section.content }))
}

function readDocument(noteId: string, content: string): RichTextDocument | null {
  try {
    const document = JSON.parse(content)
    const isDocument = document?.type === 'doc' && Array.isArray(document.content)
    return isDocument ? withDerivedIds(noteId, document) : null
  } catch {
    return null
  }
}

/** Why the editor switched from sections to a single document. */
type FallbackReason =
  'subdocument-materialization-failed' | 'subdocument-cross-section-selection' | 'subdocument-cross-section-drop'

interface WindowedHost {
  getNote(): Note
  save: NoteEditorInputs['onUpdate']
  saveDraft: NoteEditorInputs['onSaveDraft']
  onHeadings(headings: readonly DocumentHeading[]): void
  /** Called after all text was emitted, to replace the sections with a single editor. */
  onFallback(reason: FallbackReason): void
}

interface WindowedState {
  shownIds: ReadonlySet<string>
  /** The section with the focus, which the toolbar applies to. */
  activeId: string | undefined
  stats: TextCounts
  /** The version of the note that the sections show. */
  version: number
}

/** A long note edited in sections, each with its own editor. For all other code it is one text, like any other note. */
export class WindowedNote {
  private readonly state: ObservableValue<WindowedState>
  private readonly editors = new Map<string, EditorHandle>()
  private readonly scrollers = new Map<string, (position: number) => void>()
  private readonly composing = new Set<string>()
  /** Sections far from the visible area. */
  private readonly offscreen = new Set<string>()
  private readonly outline: SectionOutline
  private pendingHeading: { sectionId: string; localPos: number } | null = null
  private headingsTimer: ReturnType<typeof setTimeout> | undefined
  /** The texts emitted last. A note with one of them has no remote changes. */
  private emitted: string[] = []
  private isStopped = false

  /** `shownContent`: the content that was split into sections. The note may have changed since. */
  constructor(
    readonly sections: readonly Section[],
    private readonly host: WindowedHost,
    private shownContent: string,
  ) {
    const { version } = host.getNote()
    this.outline = createSectionOutline(sections)
    const first = this.sections[0]?.id ?? ''
    this.state = createObservableValue({
      shownIds: new Set([first]),
      activeId: first,
      stats: this.outline.sumCounts(),
      version,
    })
  }

  readonly get = () => this.state.get()
  readonly subscribe = (listener: () => void) => this.state.subscribe(listener)

  start(): void {
    this.isStopped = false
    this.host.onHeadings([])
    this.headingsTimer = setTimeout(() => this.readHeadings(0), firstHeadingsDelay)
  }

  stop(): void {
    clearTimeout(this.headingsTimer)
    this.isStopped = true
  }

  /** Emits all text and switches to a single editor for the whole note. */
  fallBack(reason: FallbackReason): void {
    if (this.isStopped) return
    console.warn('[tiptap-windowing] fallback to monolithic editor', reason)
    this.flush()
    this.isStopped = true
    this.host.onFallback(reason)
  }

  // ---- text ----

  private sectionOf(sectionId: string): Section {
    return this.sections.find(({ id }) => id === sectionId) as Section
  }

  contentOf(sectionId: string): string {
    return this.sectionOf(sectionId).content
  }

  /** Combines the latest text of all sections. The argument overrides the text of one section. */
  private join({ id, title, baseTitle, ...override }: Partial<Section> & { title?: string; baseTitle?: string } = {}) {
    const sections = this.sections.map((section) => (section.id === id ? { ...section, ...override } : section))
    const content = assembleWindowedDocument(sections.map(({ content }) => content))
    if (content === null) return null
    const note = this.host.getNote()
    const contentText = sections.map((section) => section.contentText ?? textOf(section.content)).join('\n')
    const versions = sections.map(({ baseVersion }) => baseVersion ?? this.get().version)
    // Only the first section shows the title.
    const hasTitle = id === sections[0]?.id && title
    const titleFields = hasTitle ? { title, _baseTitle: baseTitle } : { title: note.title, _baseTitle: note.title }
    return { _noteId: note.id, ...titleFields, content, contentText, _baseVersion: Math.min(...versions) }
  }

  saveSection(sectionId: string, update: EditorUpdate): ReturnType<NoteEditorInputs['onUpdate']> {
    const { title, _baseTitle: baseTitle, content, contentText, _baseVersion: baseVersion } = update
    if (content === undefined) return this.host.save(update)
    Object.assign(this.sectionOf(sectionId), { content, contentText, baseVersion })
    const noteUpdate = this.join({ id: sectionId, title, baseTitle })
    if (!noteUpdate) {
      this.fallBack('subdocument-materialization-failed')
      return Promise.resolve(false)
    }
    this.readOutline(sectionId)
    this.emitted = [...this.emitted, noteUpdate.content].slice(-maxEmitted)
    return this.host.save(noteUpdate)
  }

  /** Stores text that is still being typed in a section as a local draft. */
  saveDraft(sectionId: string, { title, content = '', contentText, _baseVersion: baseVersion }: EditorUpdate): void {
    const noteUpdate = this.join({ id: sectionId, title, content, contentText, baseVersion })
    if (noteUpdate) this.host.saveDraft?.(noteUpdate)
  }

  /** Distributes a remote change to its sections. The other sections aren't changed. */
  applyNote({ id, content, version }: Note): void {
    const isOwnChange = content === this.shownContent || this.emitted.includes(content)
    this.shownContent = content
    if (isOwnChange) {
      if (version !== this.get().version) this.state.change({ version })
      return
    }
    const document = readDocument(id, content)
    if (!document) return
    this.emitted = []
    const parts = distributeBlocks(this.sections.map(blocksOf), document.content ?? [])
    parts.forEach((blocks, index) => {
      const section = this.sections[index] as Section
      const text = JSON.stringify({ type: 'doc', content: blocks })
      section.baseVersion = undefined
      if (text === section.content) return
      section.content = text
      section.contentText = undefined
      this.readOutline(section.id)
    })
    this.state.change({ version })
  }

  /** A snapshot of the whole note, including text that wasn't emitted yet. */
  snapshot(): EditorSnapshot | null {
    const snapshots = new Map([...this.editors].map(([id, editor]) => [id, editor.getSnapshot()]))
    const sections = this.sections.map((section) => snapshots.get(section.id) ?? section)
    const content = assembleWindowedDocument(sections.map(({ content }) => content))
    const contentText = sections.map((section) => section.contentText ?? textOf(section.content)).join('\n')
    const title = snapshots.get(this.sections[0]?.id ?? '')?.title
    return content === null ? null : { content, contentText, ...(title !== undefined && { title }) }
  }

  /** Makes all editors emit their pending changes. */
  readonly flush = (): void => {
    for (const editor of this.handles) void editor.flushSave()
  }

  discard(): void {
    this.emitted = []
    for (const editor of this.handles) editor.discardPending()
  }

  // ---- visible sections ----

  show(sectionId: string): void {
    this.offscreen.delete(sectionId)
    if (!this.get().shownIds.has(sectionId))
      this.state.change({ shownIds: new Set(this.get().shownIds).add(sectionId) })
  }

  /** Removes the editor of a section, which emits its pending text. The focused section keeps its editor. */
  hide(sectionId: string): void {
    this.offscreen.add(sectionId)
    const { shownIds, activeId } = this.get()
    if (this.composing.has(sectionId) || activeId === sectionId || !shownIds.has(sectionId)) return
    const remaining = new Set(shownIds)
    remaining.delete(sectionId)
    this.state.change({ shownIds: remaining })
  }

  readonly activate = (sectionId: string): void => {
    const { activeId } = this.get()
    if (activeId === sectionId) return
    this.state.change({ activeId: sectionId })
    if (activeId && this.offscreen.has(activeId)) this.hide(activeId)
  }

  readonly setComposing = (sectionId: string, isComposing: boolean): void => {
    if (isComposing) this.composing.add(sectionId)
    else this.composing.delete(sectionId)
    if (!isComposing && this.offscreen.has(sectionId)) this.hide(sectionId)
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

  /** Reads the headings of one section at a time, so that a long note opens quickly. */
  private readHeadings(index: number): void {
    const section = this.sections[index]
    if (!section || this.isStopped) return
    this.readOutline(section.id)
    this.headingsTimer = setTimeout(() => this.readHeadings(index + 1))
  }

  private readOutline(sectionId: string): void {
    this.host.onHeadings(this.outline.updateSection(sectionId, this.contentOf(sectionId)))
    this.state.change({ stats: this.outline.sumCounts() })
  }

  setScroller(sectionId: string, scrollTo: (position: number) => void): void {
    this.scrollers.set(sectionId, scrollTo)
    if (this.pendingHeading?.sectionId !== sectionId) return
    const { localPos } = this.pendingHeading
    this.pendingHeading = null
    scrollTo(localPos)
  }

  /** Scrolls to a heading. Returns the section's id if its editor isn't mounted yet: the caller scrolls there first. */
  goToHeading(headingIndex: number): string | null {
    const target = this.outline.findHeading(headingIndex)
    if (!target) return null
    const scrollTo = this.scrollers.get(target.sectionId)
    if (scrollTo) {
      scrollTo(target.localPos)
      return null
    }
    this.pendingHeading = target
    this.show(target.sectionId)
    return target.sectionId
  }

  findText(query: string): string | null {
    const lowerCaseQuery = query.toLocaleLowerCase()
    return this.sections.find(({ id }) => this.contentOf(id).toLocaleLowerCase().includes(lowerCaseQuery))?.id ?? null
  }
}

const textOf = (content: string) => analyzeTiptapDoc(JSON.parse(content)).plainText

const blocksOf = ({ content }: Section) => (JSON.parse(content) as RichTextDocument).content ?? []
