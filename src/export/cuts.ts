/** A part of a long page. All offsets in this module are pixels from the top of the page. */
export interface PageSlice {
  offset: number
  height: number
}

/** A range that must not be split: a line of text, an image, a table row. */
export interface Line {
  top: number
  bottom: number
}

const pageSliceHeight = 1400
/** Slices end after a block, but are at least this share of the full height. */
const earliestBreak = 0.58
const blocks = 'h1, h2, h3, p, li, pre, table, blockquote, figure, img, hr'
const maxSmallBox = 240
const firstLine = 56

export function cutPageSlices(
  height: number,
  sliceHeight = pageSliceHeight,
  blockBottoms: readonly number[] = [],
  lines: readonly Line[] = [],
): PageSlice[] {
  const slices: PageSlice[] = []
  for (let offset = 0; offset < height; ) {
    const end = Math.min(height, offset + sliceHeight)
    const earliest = offset + Math.floor(sliceHeight * earliestBreak)
    /** Excludes ends of paragraphs beside a line of another table cell. */
    const isBreak = (at: number) => at >= earliest && at <= end && !lineAt(at, earliest, lines)
    const next = end === height ? height : (blockBottoms.findLast(isBreak) ?? aboveLines(end, earliest, lines))
    slices.push({ offset, height: next - offset })
    offset = next
  }
  return slices
}

/** The line that a cut would split. Ignores those that begin above `earliest`: they are too tall to keep whole. */
function lineAt(cut: number, earliest: number, lines: readonly Line[]): Line | undefined {
  return lines.find(({ top, bottom }) => top < cut && cut < bottom && top >= earliest)
}

/** The nearest offset above `end` that splits no line. Repeats, since this may split a line in another table cell. */
function aboveLines(end: number, earliest: number, lines: readonly Line[]): number {
  let at = end
  for (let line = lineAt(at, earliest, lines); line; line = lineAt(at, earliest, lines)) at = Math.floor(line.top)
  return at
}

export function collectBlockBottoms(article: Element): number[] {
  const { top } = article.getBoundingClientRect()
  return [...article.children, ...article.querySelectorAll(blocks)]
    .map((block) => Math.ceil(block.getBoundingClientRect().bottom - top))
    .filter((bottom) => Number.isFinite(bottom) && bottom > 0)
    .sort((a, b) => a - b)
}

export function collectLines(article: Element): Line[] {
  const { top: start } = article.getBoundingClientRect()
  const range = article.ownerDocument.createRange()
  const texts = article.ownerDocument.createTreeWalker(article, NodeFilter.SHOW_TEXT)
  const lines: Line[] = []
  while (texts.nextNode()) {
    range.selectNodeContents(texts.currentNode)
    for (const { top, bottom, height } of range.getClientRects()) {
      // Letters of fallback fonts may extend above the line's box.
      if (height > 0) lines.push({ top: top - start - height / 10, bottom: bottom - start })
    }
  }
  for (const whole of article.querySelectorAll('img, svg, input, tr, .katex-html')) {
    const { top, bottom } = whole.getBoundingClientRect()
    // Adjacent rows may overlap by a fraction of a pixel.
    lines.push({ top: top - start, bottom: bottom - start - 1 })
  }
  // Small boxes stay whole. Others keep their first line with their upper edge.
  for (const box of article.querySelectorAll('pre, blockquote, .callout')) {
    const { top, bottom, height } = box.getBoundingClientRect()
    lines.push({ top: top - start, bottom: (height < maxSmallBox ? bottom : top + firstLine) - start })
  }
  // Keeps headings and table headers together with the next line.
  for (const head of article.querySelectorAll('h1, h2, h3, h4, h5, h6, tr:not(:has(td))')) {
    const next = followerOf(head)?.getBoundingClientRect()
    if (next) lines.push({ top: head.getBoundingClientRect().top - start, bottom: next.top - start + 2 })
  }
  return lines
}

function followerOf(head: Element): Element | null | undefined {
  if (head.nodeName !== 'TR') return head.nextElementSibling
  const rows = [...(head.closest('table')?.rows ?? [])]
  return rows[rows.indexOf(head as HTMLTableRowElement) + 1]
}
