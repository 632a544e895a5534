import { type RefObject, useEffect } from 'react'
import type { WindowedNote } from './windowedNote'

/** Switches to a single editor when a selection or a drag spans several sections. */
export function useSectionGuards(scroller: RefObject<HTMLElement | null>, windowed: WindowedNote): void {
  useEffect(() => {
    const area = scroller.current
    let dragged: Element | null = null
    const selected = () => {
      const { anchorNode = null, focusNode = null } = document.getSelection() ?? {}
      const isHere = area?.contains(anchorNode)
      if (isHere && areApart(sectionAround(anchorNode), sectionAround(focusNode))) {
        windowed.fallBack('subdocument-cross-section-selection')
      }
    }
    const dragStarted = ({ target }: DragEvent) => {
      dragged = sectionAround(target)
    }
    const dropped = (event: DragEvent) => {
      const from = dragged
      dragged = null
      if (!areApart(from, sectionAround(event.target))) return
      event.preventDefault()
      event.stopPropagation()
      windowed.fallBack('subdocument-cross-section-drop')
    }
    const listening = new AbortController()
    const { signal } = listening
    document.addEventListener('selectionchange', selected, { signal })
    area?.addEventListener('dragstart', dragStarted, { capture: true, signal })
    area?.addEventListener('drop', dropped, { capture: true, signal })
    return () => listening.abort()
  }, [scroller, windowed])
}

function sectionAround(node: EventTarget | null): Element | null {
  const element = node instanceof Element ? node : node instanceof Node ? node.parentElement : null
  return element?.closest('[data-windowed-tiptap-section]') ?? null
}

const areApart = (one: Element | null, other: Element | null) => one !== null && other !== null && one !== other
