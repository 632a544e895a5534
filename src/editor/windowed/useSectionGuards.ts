/*
 * Watches one scroll container and asks the note to fall back when a selection or a drop reaches
 * from one section into another. A selection is judged by its two ends, a drop by the section
 * remembered when the drag began. One abort signal removes the listeners together.
 */
import { type RefObject, useEffect } from 'react'
import type { WindowedNote } from './windowedNote'

/** Switches to a single editor when a selection or a drag spans several sections. */
export function useSectionGuards(scroller: RefObject<HTMLElement | null>, windowed: WindowedNote): void {
  useEffect(() => {
    const container = scroller.current
    let draggedSection: Element | null = null
    const onSelectionChange = () => {
      const { anchorNode = null, focusNode = null } = document.getSelection() ?? {}
      const startsInNote = container?.contains(anchorNode)
      if (startsInNote && areDifferent(sectionAround(anchorNode), sectionAround(focusNode))) {
        windowed.fallBack('subdocument-cross-section-selection')
      }
    }
    const onDragStart = ({ target }: DragEvent) => {
      draggedSection = sectionAround(target)
    }
    const onDrop = (event: DragEvent) => {
      const from = draggedSection
      draggedSection = null
      if (!areDifferent(from, sectionAround(event.target))) return
      // Stopped in the capture phase, before the drop reaches an editor inside the container.
      event.preventDefault()
      event.stopPropagation()
      windowed.fallBack('subdocument-cross-section-drop')
    }
    const listeners = new AbortController()
    const { signal } = listeners
    document.addEventListener('selectionchange', onSelectionChange, { signal })
    container?.addEventListener('dragstart', onDragStart, { capture: true, signal })
    container?.addEventListener('drop', onDrop, { capture: true, signal })
    return () => listeners.abort()
  }, [scroller, windowed])
}

function sectionAround(node: EventTarget | null): Element | null {
  // A selection often ends in a text node, which has no `closest`, so the search starts at its
  // parent.
  const element = node instanceof Element ? node : node instanceof Node ? node.parentElement : null
  return element?.closest('[data-windowed-tiptap-section]') ?? null
}

/**
 * A point outside the sections gives null and doesn't count as a crossing.
 */
const areDifferent = (one: Element | null, other: Element | null) => one !== null && other !== null && one !== other
