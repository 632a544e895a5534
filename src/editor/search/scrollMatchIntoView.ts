import type { EditorView } from '@tiptap/pm/view'
import { clamp } from '@/lib/clamp'
import { findScrollArea } from '@/platform/scrollCaretIntoView'
import type { SearchMatch } from './searchMatches'

/** Scrolls a match to the middle of its scroll container. Returns the new scroll position; null without a container. */
export function scrollMatchIntoView(
  view: EditorView,
  match: SearchMatch,
  container: Element | null = findScrollArea(view.dom),
  behavior: ScrollBehavior = 'auto',
): number | null {
  if (!container) return null
  try {
    const start = view.coordsAtPos(match.from, 1)
    const end = view.coordsAtPos(match.to, -1)
    const box = container.getBoundingClientRect()
    const middle = (Math.min(start.top, end.top) + Math.max(start.bottom, end.bottom)) / 2
    const target = container.scrollTop + middle - (box.top + box.bottom) / 2
    const top = clamp(target, 0, container.scrollHeight - container.clientHeight)
    container.scrollTo({ top, behavior })
    return top
  } catch {
    return null // the position isn't rendered
  }
}
