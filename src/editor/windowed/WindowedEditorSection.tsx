import { type ReactNode, useEffect, useRef } from 'react'

interface WindowedEditorSectionProps {
  section: { id: string }
  index: number
  /** Without it the section is an empty place of about its height. */
  children: ReactNode
  /** The section's last height, or a guess. */
  height: number
  onVisibility(sectionId: string, isVisible: boolean, height: number): void
  onComposition(sectionId: string, isComposing: boolean): void
  onFocus(sectionId: string): void
}

/** So far above and below the screen, sections have their editors. */
const margin = 1200

/** One section of a long note. The first always has its editor: it holds the note's title. */
export function WindowedEditorSection({
  section,
  index,
  children,
  height,
  onVisibility,
  onComposition,
  onFocus,
}: WindowedEditorSectionProps) {
  const element = useRef<HTMLElement>(null)
  const isFirst = index === 0
  const isMounted = !!children

  useEffect(() => {
    const { current } = element
    if (!current || isFirst) return
    const report = (isVisible: boolean) =>
      onVisibility(section.id, isVisible, Math.ceil(current.getBoundingClientRect().height))
    const observer = new IntersectionObserver((entries) => report(entries.at(-1)?.isIntersecting ?? false), {
      root: current.closest('[data-windowed-tiptap-editor]'),
      rootMargin: `${margin}px 0px`,
    })
    observer.observe(current)
    return () => observer.disconnect()
  }, [section.id, isFirst, onVisibility])
  return (
    <section
      ref={element}
      data-windowed-tiptap-section={section.id}
      data-section-index={index}
      onCompositionStartCapture={() => onComposition(section.id, true)}
      onCompositionEndCapture={() => onComposition(section.id, false)}
      onFocusCapture={() => onFocus(section.id)}
      style={{ containIntrinsicSize: `auto ${height}px` }}
    >
      {isMounted ? children : <div aria-hidden style={{ minHeight: height }} />}
    </section>
  )
}
