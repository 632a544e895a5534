/*
 * Renders a note as a list of sections and gives each shown one its own `TiptapEditor`, while one
 * `WindowedNote` holds what they share, such as the active section, statistics and version.
 * Visibility, composition and focus reported by the sections go into that object, and its
 * observable value decides which editors are rendered. Edits take the same way: a section's update
 * goes to `WindowedNote`, which saves through the callbacks of the parent. The parent gets one
 * handle and one scroll function, as for a single editor.
 */
import { useCallback, useEffect, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react'
import { useObservableValue } from '@/lib/observableValue'
import { useLatest } from '@/lib/useLatest'
import { ToTopButton } from '../BackToTop'
import type { RichTextEditorInputs } from '../editorInputs'
import type { EditorHandle } from '../saveContract'
import { TiptapEditor } from '../TiptapEditor'
import type { SplitNote } from './useNoteSections'
import { useSectionGuards } from './useSectionGuards'
import { WindowedEditorSection } from './WindowedEditorSection'
import { type Section, WindowedNote } from './windowedNote'

interface WindowedEditorInputs extends RichTextEditorInputs {
  splitNote: SplitNote
  onFallback(): void
}

const estimatedHeight = 640

/** Edits a long note in sections. Only sections near the visible area have an editor. */
export function WindowedTiptapEditor({ splitNote, onFallback, ref, ...inputs }: WindowedEditorInputs) {
  const { sections, content } = splitNote
  const { note, onEditorReady, searchQuery } = inputs
  // The `WindowedNote` below is created once, so it reads the current props through this ref
  // instead of keeping those of the first render.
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
  const { shownIds, activeId, stats, version } = useObservableValue(windowed)
  const scroller = useRef<HTMLDivElement>(null)
  // State instead of a ref, because the active section's editor must be rendered again once the
  // element exists.
  const [toolbarContainer, setToolbarContainer] = useState<HTMLDivElement | null>(null)
  const [heights, setHeights] = useState<Readonly<Record<string, number>>>({})
  useSectionGuards(scroller, windowed)
  useEffect(() => {
    windowed.start()
    return () => windowed.stop()
  }, [windowed])

  // On mount, this runs before `start()`, because React runs layout effects before other effects.
  useLayoutEffect(() => windowed.applyNote(note), [windowed, note])

  const bringIntoView = useCallback((sectionId: string, block: ScrollLogicalPosition) => {
    const section = scroller.current?.querySelector(`[data-windowed-tiptap-section="${CSS.escape(sectionId)}"]`)
    section?.scrollIntoView({ block, behavior: 'smooth' })
  }, [])

  useEffect(() => {
    onEditorReady?.((headingIndex) => {
      const sectionId = windowed.goToHeading(headingIndex)
      if (sectionId) bringIntoView(sectionId, 'start')
    })
  }, [windowed, onEditorReady, bringIntoView])

  useEffect(() => {
    const matchingSectionId = searchQuery?.trim() ? windowed.findText(searchQuery.trim()) : null
    if (!matchingSectionId) return
    windowed.show(matchingSectionId)
    // The section may have had only a placeholder until now. Waiting a frame gives its editor time
    // to be rendered.
    requestAnimationFrame(() => bringIntoView(matchingSectionId, 'center'))
  }, [windowed, searchQuery, bringIntoView])

  useImperativeHandle(ref, () => createHandle(windowed), [windowed])

  const updateVisibility = useCallback(
    (sectionId: string, isVisible: boolean, height: number) => {
      // A height of 0 is not stored, because the placeholder would collapse to it and move the
      // sections below. Sections that aren't measured yet use the estimate of 640 px.
      if (height > 0) setHeights((previous) => ({ ...previous, [sectionId]: height }))
      if (isVisible) windowed.show(sectionId)
      else windowed.hide(sectionId)
    },
    [windowed],
  )
  // The section editors get the version from `windowed` instead of that of `note`. Only the active
  // one gets the toolbar container.
  return (
    <div data-note-editor data-windowed-tiptap-shell className="relative flex h-full min-h-0 flex-col">
      <div ref={setToolbarContainer} className="contents" />
      <div ref={scroller} data-windowed-tiptap-editor className="min-h-0 flex-1 overflow-y-auto overflow-x-hidden">
        {sections.map((section, index) => (
          <WindowedEditorSection
            key={section.id}
            section={section}
            index={index}
            height={heights[section.id] ?? estimatedHeight}
            onVisibility={updateVisibility}
            onComposition={windowed.setComposing}
            onFocus={windowed.activate}
          >
            {shownIds.has(section.id) && (
              <SectionEditor
                {...inputs}
                windowed={windowed}
                section={section}
                isFirst={index === 0}
                note={{ ...note, version }}
                toolbarContainer={section.id === activeId ? toolbarContainer : null}
                noteStats={stats}
              />
            )}
          </WindowedEditorSection>
        ))}
      </div>
      <ToTopButton scroller={scroller} data-windowed-back-to-top />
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
  // Must be stable: React calls a changed ref callback's predecessor with null and then the new
  // one with the editor, so each render would register the editor again.
  const registerEditor = useCallback((editor: EditorHandle | null) => windowed.setEditor(id, editor), [windowed, id])
  const registerScroller = useCallback(
    (scrollTo: (position: number) => void) => windowed.setScroller(id, scrollTo),
    [windowed, id],
  )
  // The overrides come after `inputs`, so that the section's own content and callbacks win.
  // Headings aren't reported from here, since they would cover one section and not the note.
  return (
    <TiptapEditor
      {...inputs}
      ref={registerEditor}
      note={{ ...inputs.note, content: windowed.contentOf(id) }}
      presentationMode={!isFirst}
      windowedSection={!isFirst}
      useParentScrollContainer
      onHeadingsChange={undefined}
      onEditorReady={registerScroller}
      onUpdate={(update) => windowed.saveSection(id, update)}
      onSaveDraft={(update) => windowed.saveDraft(id, update)}
    />
  )
}

function createHandle(windowed: WindowedNote): EditorHandle {
  return {
    flushSave: () => windowed.flush(),
    discardPending: () => windowed.discard(),
    getSnapshot: () => windowed.snapshot(),
    // Asks only `handles[0]`; without it, the editor counts as not ready.
    isReady: () => windowed.handles[0]?.isReady() ?? false,
    appendMarkdown: () => false,
  }
}
