import { type ReactNode, useEffect, useRef } from 'react'

interface WindowedEditorSectionProps {
  section: { id: string }
  index: number
  /** The section's editor; without it, an empty placeholder of about the same height is shown. */
  children: ReactNode
  height: number
  onVisibility(sectionId: string, isVisible: boolean, height: number): void
  onComposition(sectionId: string, isComposing: boolean): void
  onFocus(sectionId: string): void
}

/** In pixels: sections within this distance of the visible area have an editor. */
const margin = 1200

/** One section of a long note. The first one always has an editor, because it contains the title. */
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
