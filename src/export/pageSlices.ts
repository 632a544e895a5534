/** A part of a long page. All offsets in this module are pixels from the top of the page. */
export interface PageSlice {
  offset: number
  height: number
}

/** A range that must not be split: a line of text, an image, a table row. */
export interface UnbrokenRange {
  top: number
  bottom: number
}

const pageSliceHeight = 1400
/** Slices end after a block, but are at least this share of the full height. */
const minSliceShare = 0.58
const blockSelector = 'h1, h2, h3, p, li, pre, table, blockquote, figure, img, hr'
const maxSmallBoxHeight = 240
const firstLineHeight = 56

export function cutPageSlices(
  height: number,
  sliceHeight = pageSliceHeight,
  blockBottoms: readonly number[] = [],
  ranges: readonly UnbrokenRange[] = [],
): PageSlice[] {
  const slices: PageSlice[] = []
  for (let offset = 0; offset < height; ) {
    const end = Math.min(height, offset + sliceHeight)
    const earliest = offset + Math.floor(sliceHeight * minSliceShare)
    /** A block may end beside a line of another table cell, which the cut would split. */
    const canBreakAt = (offset: number) => offset >= earliest && offset <= end && !findSplit(offset, earliest, ranges)
    const next = end === height ? height : (blockBottoms.findLast(canBreakAt) ?? moveAboveRanges(end, earliest, ranges))
    slices.push({ offset, height: next - offset })
    offset = next
  }
  return slices
}

/** The line that a cut would split. Ignores those that begin above `earliest`: they are too tall to keep whole. */
function findSplit(cut: number, earliest: number, ranges: readonly UnbrokenRange[]): UnbrokenRange | undefined {
  return ranges.find(({ top, bottom }) => top < cut && cut < bottom && top >= earliest)
}

/** The nearest offset above `end` that splits no line. Repeats, since this may split a line in another table cell. */
function moveAboveRanges(end: number, earliest: number, ranges: readonly UnbrokenRange[]): number {
  let offset = end
  for (
    let splitRange = findSplit(offset, earliest, ranges);
    splitRange;
    splitRange = findSplit(offset, earliest, ranges)
  )
    offset = Math.floor(splitRange.top)
  return offset
}

export function collectBlockBottoms(article: Element): number[] {
  const { top } = article.getBoundingClientRect()
  return [...article.children, ...article.querySelectorAll(blockSelector)]
    .map((block) => Math.ceil(block.getBoundingClientRect().bottom - top))
    .filter((bottom) => Number.isFinite(bottom) && bottom > 0)
    .sort((a, b) => a - b)
}

export function collectUnbrokenRanges(article: Element): UnbrokenRange[] {
  const { top: articleTop } = article.getBoundingClientRect()
  const range = article.ownerDocument.createRange()
  const texts = article.ownerDocument.createTreeWalker(article, NodeFilter.SHOW_TEXT)
  const ranges: UnbrokenRange[] = []
  while (texts.nextNode()) {
    range.selectNodeContents(texts.currentNode)
    for (const { top, bottom, height } of range.getClientRects()) {
      // Letters of fallback fonts may extend above the line's box.
      if (height > 0) ranges.push({ top: top - articleTop - height / 10, bottom: bottom - articleTop })
    }
  }
  for (const element of article.querySelectorAll('img, svg, input, tr, .katex-html')) {
    const { top, bottom } = element.getBoundingClientRect()
    // Adjacent rows may overlap by a fraction of a pixel.
    ranges.push({ top: top - articleTop, bottom: bottom - articleTop - 1 })
  }
  // Small boxes stay whole. Others keep their first line with their upper edge.
  for (const box of article.querySelectorAll('pre, blockquote, .callout')) {
    const { top, bottom, height } = box.getBoundingClientRect()
    ranges.push({
      top: top - articleTop,
      bottom: (height < maxSmallBoxHeight ? bottom : top + firstLineHeight) - articleTop,
    })
  }
  // Keeps headings and table headers together with the next line.
  for (const heading of article.querySelectorAll('h1, h2, h3, h4, h5, h6, tr:not(:has(td))')) {
    const next = findNextBlock(heading)?.getBoundingClientRect()
    if (next) ranges.push({ top: heading.getBoundingClientRect().top - articleTop, bottom: next.top - articleTop + 2 })
  }
  return ranges
}

function findNextBlock(heading: Element): Element | null | undefined {
  if (heading.nodeName !== 'TR') return heading.nextElementSibling
  const rows = [...(heading.closest('table')?.rows ?? [])]
  return rows[rows.indexOf(heading as HTMLTableRowElement) + 1]
}
