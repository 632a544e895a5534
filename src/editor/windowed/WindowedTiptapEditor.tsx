import '@/editor/texts'
import {
  useCallback,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import type { NoteSection } from '@/content/sections'
import { ToTopButton } from '../BackToTop'
import type { RichTextEditorInputs } from '../RichTextNoteEditor'
import type { EditorHandle } from '../saveContract'
import { TiptapEditor } from '../TiptapEditor'
import { useSectionGuards } from './useSectionGuards'
import { WindowedEditorSection } from './WindowedEditorSection'
import { type FallbackReason, type SectionRoad, WindowedNote } from './windowedNote'

export interface WindowedEditorInputs extends RichTextEditorInputs {
  sections: readonly NoteSection[]
  road: SectionRoad
  onFallback(reason: FallbackReason): void
}

/** Edits one long note in sections, of which only those near the screen have an editor. Another text needs another one. */
export function WindowedTiptapEditor(inputs: WindowedEditorInputs) {
  const latest = useRef(inputs)
  const [windowed, setWindowed] = useState<WindowedNote | null>(null)
  useLayoutEffect(() => {
    latest.current = inputs
  })
  useEffect(() => {
    const { sections, road } = latest.current
    const opened = new WindowedNote(sections, {
      ...road,
      getNote: () => latest.current.note,
      saveTitle: (title) => void latest.current.onUpdate({ title, _noteId: latest.current.note.id }),
      onHeadings: (headings) => latest.current.onHeadingsChange?.(headings),
      onFallback: (reason) => latest.current.onFallback(reason),
    })
    setWindowed(opened)
    void opened.start()
    return () => void opened.stop()
  }, [])
  return windowed && <Sections {...inputs} windowed={windowed} />
}

const UNKNOWN_HEIGHT = 640

function Sections({ windowed, ref, sections, road: _, ...inputs }: WindowedEditorInputs & { windowed: WindowedNote }) {
  const { note, onEditorReady, searchQuery } = inputs
  const { isReady, shown, active, stats } = useSyncExternalStore(windowed.subscribe, windowed.getState)
  const scroller = useRef<HTMLDivElement>(null)
  const [toolbars, setToolbars] = useState<HTMLDivElement | null>(null)
  const [heights, setHeights] = useState<Readonly<Record<string, number>>>({})
  useSectionGuards(scroller, windowed)

  const bringIntoView = useCallback((sectionId: string, block: ScrollLogicalPosition) => {
    const section = scroller.current?.querySelector(`[data-windowed-tiptap-section="${CSS.escape(sectionId)}"]`)
    section?.scrollIntoView({ block, behavior: 'smooth' })
  }, [])

  useEffect(() => {
    onEditorReady?.((place) => {
      const sectionId = windowed.goToHeading(place)
      if (sectionId) bringIntoView(sectionId, 'start')
    })
  }, [windowed, onEditorReady, bringIntoView])

  useEffect(() => {
    const found = isReady && searchQuery?.trim() ? windowed.find(searchQuery.trim()) : null
    if (!found) return
    void windowed.show(found).then(() => requestAnimationFrame(() => bringIntoView(found, 'center')))
  }, [windowed, isReady, searchQuery, bringIntoView])

  useEffect(() => {
    window.addEventListener('online', windowed.flush)
    return () => window.removeEventListener('online', windowed.flush)
  }, [windowed])

  useImperativeHandle(ref, () => handleOf(windowed), [windowed])

  const follow = useCallback(
    (sectionId: string, isVisible: boolean, height: number) => {
      if (height > 0) setHeights((before) => ({ ...before, [sectionId]: height }))
      if (isVisible) void windowed.show(sectionId)
      else windowed.hide(sectionId)
    },
    [windowed],
  )

  return (
    <div data-windowed-tiptap-shell="true" className="relative flex h-full min-h-0 flex-col">
      <div ref={setToolbars} className="contents" />
      <div
        ref={scroller}
        data-windowed-tiptap-editor="true"
        className="min-h-0 flex-1 overflow-y-auto overflow-x-hidden"
      >
        {!isReady && <div data-windowed-tiptap-loading="true" className="h-full" />}
        {isReady &&
          sections.map((section, index) => (
            <WindowedEditorSection
              key={section.id}
              section={section}
              index={index}
              height={heights[section.id] ?? UNKNOWN_HEIGHT}
              onVisibility={follow}
              onComposition={windowed.setComposing}
              onFocus={windowed.activate}
            >
              {shown.has(section.id) && (
                <SectionEditor
                  {...inputs}
                  windowed={windowed}
                  section={section}
                  isFirst={index === 0}
                  note={note}
                  toolbarPlace={section.id === active ? toolbars : null}
                  noteStats={stats}
                />
              )}
            </WindowedEditorSection>
          ))}
      </div>
      <ToTopButton sheet={scroller} data-windowed-back-to-top="true" />
    </div>
  )
}

type SectionEditorProps = Omit<RichTextEditorInputs, 'ref'> & {
  windowed: WindowedNote
  section: NoteSection
  isFirst: boolean
}

function SectionEditor({ windowed, section, isFirst, ...inputs }: SectionEditorProps) {
  const { id } = section
  const keepEditor = useCallback((editor: EditorHandle | null) => windowed.setEditor(id, editor), [windowed, id])
  const keepScroller = useCallback(
    (scrollTo: (position: number) => void) => windowed.setScroller(id, scrollTo),
    [windowed, id],
  )
  return (
    <TiptapEditor
      {...inputs}
      ref={keepEditor}
      note={{ ...inputs.note, content: windowed.textOf(id) }}
      presentationMode={!isFirst}
      windowedSection={!isFirst}
      useParentScrollContainer
      onHeadingsChange={undefined}
      onEditorReady={keepScroller}
      onUpdate={(update) => windowed.edit(id, update)}
    />
  )
}

function handleOf(windowed: WindowedNote): EditorHandle {
  return {
    flushSave() {
      for (const editor of windowed.handles) void editor.flushSave()
    },
    discardPending() {
      for (const editor of windowed.handles) editor.discardPending()
    },
    acknowledgeSave(ack) {
      for (const editor of windowed.handles) editor.acknowledgeSave?.(ack)
    },
    getSnapshot: () => windowed.read(),
    isReady: () => windowed.handles[0]?.isReady() ?? false,
    appendMarkdown: () => false,
    holdsText: () => windowed.hasUnsent,
  }
}
