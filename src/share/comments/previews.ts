import type { CommentAnchor } from './anchor'
import { type AnchoredText, anchoredText, locateAnchor } from './relocate'

/* What a Markdown note looks like has its words, but not its marks: passages are found there by their letters. */

interface Page extends AnchoredText {
  ranges: Map<string, Range | null>
}

const pages = new WeakMap<HTMLElement, Page>()

/** null: the preview doesn't show it, as while a long one is still being drawn. */
export function rangeInPreview(preview: HTMLElement, passage: CommentAnchor | null): Range | null {
  if (!passage) return null
  const text = preview.textContent ?? ''
  let page = pages.get(preview)
  if (page?.text !== text) {
    page = { ...anchoredText('tiptap', text), ranges: new Map() }
    pages.set(preview, page)
  }
  const key = `${passage.prefix}\n${passage.quote}\n${passage.suffix}`
  const known = page.ranges.get(key)
  // A part that was drawn anew has other nodes.
  if (known === null || (known && !known.collapsed && preview.contains(known.startContainer))) return known
  const match = locateAnchor(page, passage)
  const range = match && rangeOver(preview, match.start, match.end)
  page.ranges.set(key, range)
  return range
}

function rangeOver(root: HTMLElement, start: number, end: number): Range | null {
  const nodes = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
  const range = document.createRange()
  let at = 0
  let isOpen = false
  for (let node = nodes.nextNode() as Text | null; node; node = nodes.nextNode() as Text | null) {
    const next = at + node.length
    if (!isOpen && start < next) {
      range.setStart(node, start - at)
      isOpen = true
    }
    if (isOpen && end <= next) {
      range.setEnd(node, end - at)
      return range
    }
    at = next
  }
  return null
}
