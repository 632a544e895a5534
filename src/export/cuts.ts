/** Where a long page may be cut. All heights are measured from its top, in its own pixels. */
export interface PageSlice {
  offset: number
  height: number
}

/** What must not be cut through: a line of text, a picture, a row of a table. */
export interface Line {
  top: number
  bottom: number
}

const pageSliceHeight = 1400
/** A slice ends with a block, unless that would leave more than this part of it empty. */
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
    /** Beside a paragraph that ends, another cell of the table may go on. */
    const isBreak = (at: number) => at >= earliest && at <= end && !lineAt(at, earliest, lines)
    const next = end === height ? height : (blockBottoms.findLast(isBreak) ?? aboveLines(end, earliest, lines))
    slices.push({ offset, height: next - offset })
    offset = next
  }
  return slices
}

/** The line that a cut would part. What begins too far above is taller than a page should be short. */
function lineAt(cut: number, earliest: number, lines: readonly Line[]): Line | undefined {
  return lines.find(({ top, bottom }) => top < cut && cut < bottom && top >= earliest)
}

/** The nearest place above that parts no line. Cells of a table have lines of their own, so moving may meet another. */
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
      // Letters of other fonts reach above their line's box; below, a "g" fills it.
      if (height > 0) lines.push({ top: top - start - height / 10, bottom: bottom - start })
    }
  }
  for (const whole of article.querySelectorAll('img, svg, input, tr, .katex-html')) {
    const { top, bottom } = whole.getBoundingClientRect()
    // Rows touch, at fractions of a pixel.
    lines.push({ top: top - start, bottom: bottom - start - 1 })
  }
  // A box of a few lines stays whole, and of none its upper edge alone is left behind.
  for (const box of article.querySelectorAll('pre, blockquote, .callout')) {
    const { top, bottom, height } = box.getBoundingClientRect()
    lines.push({ top: top - start, bottom: (height < maxSmallBox ? bottom : top + firstLine) - start })
  }
  // Nothing is cut between a head and what it stands over: a cut through the next line moves up to it, and then above it.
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
