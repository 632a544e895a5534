/** Where a long page may be cut. All heights are measured from its top, in its own pixels. */
export interface PageSlice {
  offset: number
  height: number
}

/** What must not be cut through: a line of text, or a picture. */
export interface Line {
  top: number
  bottom: number
}

export const PAGE_SLICE_HEIGHT = 1400
/** A slice ends with a block, unless that would leave more than this part of it empty. */
const earliestBreak = 0.58

export function cutPageSlices(
  height: number,
  sliceHeight = PAGE_SLICE_HEIGHT,
  blockBottoms: readonly number[] = [],
  lines: readonly Line[] = [],
): PageSlice[] {
  const slices: PageSlice[] = []
  for (let offset = 0; offset < height; ) {
    const end = Math.min(height, offset + sliceHeight)
    const earliest = offset + Math.floor(sliceHeight * earliestBreak)
    const blockEnd = end === height ? height : blockBottoms.findLast((bottom) => bottom >= earliest && bottom <= end)
    const next = blockEnd ?? aboveLines(end, earliest, lines)
    slices.push({ offset, height: next - offset })
    offset = next
  }
  return slices
}

/** The nearest place above that parts no line. Cells of a table have lines of their own, so moving may meet another. */
function aboveLines(end: number, earliest: number, lines: readonly Line[]): number {
  const crossed = (at: number) => lines.find(({ top, bottom }) => top < at && at < bottom && top >= earliest)
  let at = end
  for (let line = crossed(at); line; line = crossed(at)) at = Math.floor(line.top)
  return at
}

const blocks = 'h1, h2, h3, p, li, pre, table, blockquote, figure, img, hr'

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
  const boxes: DOMRect[] = []
  while (texts.nextNode()) {
    range.selectNodeContents(texts.currentNode)
    boxes.push(...range.getClientRects())
  }
  for (const picture of article.querySelectorAll('img, svg, input, .katex-html'))
    boxes.push(picture.getBoundingClientRect())
  // Letters of other fonts reach above their line's box, and below them is room.
  return boxes
    .filter(({ height }) => height > 0)
    .map(({ top, bottom, height }) => ({ top: top - start - height / 10, bottom: bottom - start - height / 6 }))
}
