import type { CommentAnchor } from './anchor'
import { type AnchoredText, anchoredText, locateAnchor } from './relocate'

/* Locates commented passages in Markdown previews by their letters, since previews show the text without its markup. */

interface PreviewText extends AnchoredText {
  ranges: Map<string, Range | null>
}

const previewTexts = new WeakMap<HTMLElement, PreviewText>()

/** null: the preview doesn't contain the passage, for example while a long one is still rendering. */
export function rangeInPreview(preview: HTMLElement, passage: CommentAnchor | null): Range | null {
  if (!passage) return null
  const text = preview.textContent ?? ''
  let cached = previewTexts.get(preview)
  if (cached?.text !== text) {
    cached = { ...anchoredText('tiptap', text), ranges: new Map() }
    previewTexts.set(preview, cached)
  }
  const key = `${passage.prefix}\n${passage.quote}\n${passage.suffix}`
  const known = cached.ranges.get(key)
  // A cached range is outdated once its nodes were rendered again.
  if (known === null || (known && !known.collapsed && preview.contains(known.startContainer))) return known
  const match = locateAnchor(cached, passage)
  const range = match && rangeOver(preview, match.start, match.end)
  cached.ranges.set(key, range)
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
