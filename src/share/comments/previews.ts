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
  const hit = cached.ranges.get(key)
  // A cached range is outdated once its nodes were rendered again.
  if (hit === null || (hit && !hit.collapsed && preview.contains(hit.startContainer))) return hit
  const match = locateAnchor(cached, passage)
  const range = match && createRange(preview, match.start, match.end)
  cached.ranges.set(key, range)
  return range
}

function createRange(root: HTMLElement, start: number, end: number): Range | null {
  const nodes = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
  const range = document.createRange()
  let offset = 0
  let hasStart = false
  for (let node = nodes.nextNode() as Text | null; node; node = nodes.nextNode() as Text | null) {
    const next = offset + node.length
    if (!hasStart && start < next) {
      range.setStart(node, start - offset)
      hasStart = true
    }
    if (hasStart && end <= next) {
      range.setEnd(node, end - offset)
      return range
    }
    offset = next
  }
  return null
}
