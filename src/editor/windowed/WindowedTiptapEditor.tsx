import { useCallback, useEffect, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react'
import { useObservableValue } from '@/lib/observableValue'
import { useLatest } from '@/lib/useLatest'
import { ToTopButton } from '../BackToTop'
import type { RichTextEditorInputs } from '../editorInputs'
import type { EditorHandle } from '../saveContract'
import { TiptapEditor } from '../TiptapEditor'
import type { CutNote } from './useNoteSections'
import { useSectionGuards } from './useSectionGuards'
import { WindowedEditorSection } from './WindowedEditorSection'
import { type Section, WindowedNote } from './windowedNote'

interface WindowedEditorInputs extends RichTextEditorInputs {
  cut: CutNote
  onFallback(): void
}

const unknownHeight = 640

/** Edits a long note in sections. Only sections near the visible area have an editor. */
export function WindowedTiptapEditor({ cut, onFallback, ref, ...inputs }: WindowedEditorInputs) {
  const { sections, content } = cut
  const { note, onEditorReady, searchQuery } = inputs
  const latest = useLatest({ ...inputs, onFallback })
  const [windowed] = useState(
    () =>
      new WindowedNote(
        sections,
        {
          getNote: () => latest.current.note,
          save: (update) => latest.current.onUpdate(update),
          saveDraft: (update) => latest.current.onSaveDraft?.(update),
          onHeadings: (headings) => latest.current.onHeadingsChange?.(headings),
          onFallback: () => latest.current.onFallback(),
        },
        content,
      ),
  )
  const { shown, active, stats, version } = useObservableValue(windowed)
  const scroller = useRef<HTMLDivElement>(null)
  const [toolbars, setToolbars] = useState<HTMLDivElement | null>(null)
  const [heights, setHeights] = useState<Readonly<Record<string, number>>>({})
  useSectionGuards(scroller, windowed)
  useEffect(() => {
    windowed.start()
    return () => windowed.stop()
  }, [windowed])

  useLayoutEffect(() => windowed.noteChanged(note), [windowed, note])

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
    const found = searchQuery?.trim() ? windowed.findText(searchQuery.trim()) : null
    if (!found) return
    windowed.show(found)
    requestAnimationFrame(() => bringIntoView(found, 'center'))
  }, [windowed, searchQuery, bringIntoView])

  useImperativeHandle(ref, () => handleOf(windowed), [windowed])

  const follow = useCallback(
    (sectionId: string, isVisible: boolean, height: number) => {
      if (height > 0) setHeights((before) => ({ ...before, [sectionId]: height }))
      if (isVisible) windowed.show(sectionId)
      else windowed.hide(sectionId)
    },
    [windowed],
  )
  return (
    <div data-note-editor data-windowed-tiptap-shell className="relative flex h-full min-h-0 flex-col">
      <div ref={setToolbars} className="contents" />
      <div ref={scroller} data-windowed-tiptap-editor className="min-h-0 flex-1 overflow-y-auto overflow-x-hidden">
        {sections.map((section, index) => (
          <WindowedEditorSection
            key={section.id}
            section={section}
            index={index}
            height={heights[section.id] ?? unknownHeight}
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
                note={{ ...note, version }}
                toolbarPlace={section.id === active ? toolbars : null}
                noteStats={stats}
              />
            )}
          </WindowedEditorSection>
        ))}
      </div>
      <ToTopButton sheet={scroller} data-windowed-back-to-top />
    </div>
  )
}

type SectionEditorProps = Omit<RichTextEditorInputs, 'ref'> & {
  windowed: WindowedNote
  section: Section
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
      onSaveDraft={(update) => windowed.saveDraft(id, update)}
    />
  )
}

function handleOf(windowed: WindowedNote): EditorHandle {
  return {
    flushSave: () => windowed.flush(),
    discardPending: () => windowed.discard(),
    getSnapshot: () => windowed.snapshot(),
    isReady: () => windowed.handles[0]?.isReady() ?? false,
    appendMarkdown: () => false,
  }
}
