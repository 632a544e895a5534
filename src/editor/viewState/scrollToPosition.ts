/*
 * Scrolls an editor to the heading at a document position in two phases. The selection and focus
 * change at once, and the scrolling follows in the next animation frame, if no later call has
 * replaced it by then. Afterwards `keepInView` takes over, until the next scroll or `cancel` stops
 * it at the latest.
 */
import type { Editor } from '@tiptap/core'
import { Selection } from '@tiptap/pm/state'
import { clamp } from '@/lib/clamp'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { keepInView } from '@/ui/keepInView'
import { scrollToOutlineTarget } from '../analysis/outlineScroll'

interface PositionScroll {
  /** Places the caret at a position and scrolls the heading there to the top. */
  scrollTo(position: number): void
  cancel(): void
}

export function createPositionScroll(
  editor: Editor,
  getScrollContainer: () => HTMLElement | null,
  getTopOverlay: () => Element | null,
): PositionScroll {
  const beginScroll = trackLatestRequest()
  let stopKeepingInView = () => {}
  return {
    scrollTo(position) {
      if (editor.isDestroyed) return
      const { doc, tr } = editor.state
      // A position from an older state may be past the end, where `resolve` would throw.
      const target = clamp(position, 0, doc.content.size)
      const isLatest = beginScroll()
      stopKeepingInView()
      editor.view.dispatch(tr.setSelection(Selection.near(doc.resolve(target), 1)))
      // `view.focus()` also updates the DOM selection. Otherwise the editor would restore it later and scroll there.
      if (editor.isEditable) editor.view.focus()
      else editor.view.dom.focus({ preventScroll: true })
      requestAnimationFrame(() => {
        const container = getScrollContainer()
        if (!isLatest() || editor.isDestroyed || !container) return
        // `findHeading` looks only upwards from a DOM node. Before a block that wraps the heading
        // it finds nothing, so the position one further in is tried.
        const heading = findHeading(editor, target) ?? findHeading(editor, Math.min(doc.content.size, target + 1))
        if (!heading) return
        const scrollToHeading = (behavior?: ScrollBehavior) =>
          scrollToOutlineTarget({ container, target: heading, topOverlay: getTopOverlay(), behavior })
        scrollToHeading()
        stopKeepingInView = keepInView(editor.view.dom, () => heading.isConnected && scrollToHeading('auto'))
      })
    },
    cancel() {
      // Starting a request without using it makes a scroll that still waits for its frame
      // outdated.
      beginScroll()
      stopKeepingInView()
    },
  }
}

function findHeading(editor: Editor, position: number): Element | null {
  const domNode = editor.view.nodeDOM(position) ?? editor.view.domAtPos(position).node
  const element = domNode instanceof Element ? domNode : domNode?.parentElement
  return element?.closest('h1,h2,h3,h4,h5,h6') ?? null
}
