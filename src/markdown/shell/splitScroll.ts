import type { EditorView } from '@codemirror/view'
import { clamp } from '@/lib/clamp'

/* Synchronizes the scroll positions of source and preview in the split view. */

interface Anchor {
  pos: number
  /** Distance from the top of the preview's content in pixels. */
  top: number
}

/** Milliseconds without scrolling after which the other side can take the lead. */
const leadDelay = 90

/** `source` is the element that scrolls the editor. */
export function startSplitScrollSync(view: EditorView, source: HTMLElement, preview: HTMLElement): () => void {
  let leader: HTMLElement | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  let frame = 0
  /** Cached until the layout of the preview changes. */
  let anchors: readonly Anchor[] | null = null

  function clearAnchors(): void {
    anchors = null
  }

  const resizeObserver = new ResizeObserver(clearAnchors)
  const mutationObserver = new MutationObserver(clearAnchors)
  mutationObserver.observe(preview, { childList: true, subtree: true, attributeFilter: ['data-md-pos'] })

  function readAnchors(): readonly Anchor[] {
    if (anchors) return anchors
    resizeObserver.disconnect()
    for (const element of [preview, ...preview.children]) resizeObserver.observe(element)
    anchors = collectScrollAnchors(preview, view.state.doc.length)
    return anchors
  }

  const createScrollHandler = (side: HTMLElement, scrollOtherSide: () => void) => () => {
    if (leader && leader !== side) return
    leader = side
    clearTimeout(timer)
    timer = setTimeout(() => {
      leader = null
    }, leadDelay)
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(() => {
      scrollOtherSide()
      // Distant content had only an estimated height until now.
      frame = requestAnimationFrame(scrollOtherSide)
    })
  }

  function scrollSource(): void {
    const position = interpolate(readAnchors(), 'top', 'pos', preview.scrollTop)
    source.scrollTop += heightAt(view, position) - getVisibleTop(view, source)
  }

  function scrollPreview(): void {
    preview.scrollTop = interpolate(readAnchors(), 'pos', 'top', positionAt(view, getVisibleTop(view, source)))
  }

  const onSourceScroll = createScrollHandler(source, scrollPreview)
  const onPreviewScroll = createScrollHandler(preview, scrollSource)
  source.addEventListener('scroll', onSourceScroll, { passive: true })
  preview.addEventListener('scroll', onPreviewScroll, { passive: true })
  onSourceScroll()
  return () => {
    source.removeEventListener('scroll', onSourceScroll)
    preview.removeEventListener('scroll', onPreviewScroll)
    cancelAnimationFrame(frame)
    clearTimeout(timer)
    resizeObserver.disconnect()
    mutationObserver.disconnect()
  }
}

const getVisibleTop = (view: EditorView, source: HTMLElement) => source.getBoundingClientRect().top - view.documentTop

/** The text position at a height, interpolated within long wrapped lines. */
function positionAt(view: EditorView, height: number): number {
  const block = view.lineBlockAtHeight(Math.max(0, height))
  const fraction = block.height > 0 ? clamp((height - block.top) / block.height, 0, 1) : 0
  return block.from + Math.round(fraction * block.length)
}

function heightAt(view: EditorView, position: number): number {
  const block = view.lineBlockAt(clamp(position, 0, view.state.doc.length))
  return block.top + (block.length > 0 ? (position - block.from) / block.length : 0) * block.height
}

/** Collects the positions of preview elements, except footnotes, which are rendered at the end of the note. */
function collectScrollAnchors(preview: HTMLElement, length: number): Anchor[] {
  const origin = preview.getBoundingClientRect().top - preview.scrollTop
  const tops = new Map<number, number>()
  function add(pos: number, top: number): void {
    if (Number.isFinite(pos)) tops.set(pos, Math.min(top, tops.get(pos) ?? top))
  }
  add(0, 0)
  for (const element of preview.querySelectorAll<HTMLElement>('[data-md-pos]')) {
    if (element.closest('[data-footnotes]')) continue
    add(Number(element.dataset.mdPos), element.getBoundingClientRect().top - origin)
  }
  add(length, Math.max(0, preview.scrollHeight - preview.clientHeight))
  return Array.from(tops, ([pos, top]) => ({ pos, top })).sort((a, b) => a.pos - b.pos)
}

/** Interpolates linearly between the anchors before and after a value. */
function interpolate(anchors: readonly Anchor[], from: keyof Anchor, to: keyof Anchor, value: number): number {
  const sorted = from === 'pos' ? anchors : [...anchors].sort((a, b) => a.top - b.top)
  const index = sorted.findIndex((anchor) => anchor[from] >= value)
  const next = sorted.at(index)
  const previous = sorted[Math.max(0, index === -1 ? sorted.length - 1 : index - 1)]
  if (!next || !previous) return 0
  const distance = next[from] - previous[from]
  if (distance <= 0) return previous[to]
  return previous[to] + ((value - previous[from]) / distance) * (next[to] - previous[to])
}
