/*
 * Draws a map as a standalone SVG text and returns it with its size, from which the PNG export
 * derives its canvas. Node sizes are measured first, wide enough for the whole text, because the
 * layout places nodes by them. Edges are written before nodes, since SVG paints in document order
 * and the nodes belong on top.
 */
import { mindMapDepthStyle } from '../appearance'
import { type MindMapDocument, type MindMapNode, nodeStyleOf } from '../document'
import { getLayoutBounds, type Size } from '../layout/bounds'
import { computeMindMapLayout, mindMapNodeSize } from '../layout/layout'

export interface MindMapPicture {
  svgContent: string
  width: number
  height: number
}

const padding = 40
const textPadding = 12
/** Character widths relative to the font size, from the widest common font: images are also opened with other fonts. */
const characterWidths: readonly [RegExp, number][] = [
  [/[\p{M}\p{Cf}]/u, 0],
  [/[\s.,:;'’!|()[\]ijlftrI-]/, 0.41],
  [/\p{Extended_Pictographic}/u, 1.3],
  [/[\u1100-\u11ff\u2e80-\u{3ffff}]/u, 1],
  [/[mwMW@%—…]/, 1],
  [/[\p{Lu}+=<>~&]/u, 0.8],
]
const defaultCharacterWidth = 0.65
const boldWidthFactor = 1.1
const entities: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&apos;' }

/** Draws the map on a white background, with the "right" layout and the colors of each depth. */
export function buildMindMapSvg(document: MindMapDocument): MindMapPicture {
  const isMinimal = nodeStyleOf(document) === 'minimal'
  const { nodes, edges } = computeMindMapLayout(document, null, 'right', measureNodeInImage)
  // The padding is part of the bounds: nodes that span 260 by 36 from the origin give -40, -40,
  // 340 and 116.
  const { minX, minY, width, height } = getLayoutBounds(nodes, padding)
  const lines = edges.map(({ from, to }) => {
    // Lines run from the right side of a node to the left side of its child, which fits only the
    // "right" layout chosen above.
    const [x1, y1, x2, y2] = [from.x + from.width, from.y + from.height / 2, to.x, to.y + to.height / 2]
    // Both control points lie halfway, so the curve leaves and arrives horizontally. Between x 130
    // and 180, they are at 155.
    const mx = (x1 + x2) / 2
    const d = `M${x1},${y1} C${mx},${y1} ${mx},${y2} ${x2},${y2}`
    return `  ${openTag('path', { d, fill: 'none', stroke: 'rgb(203,213,225)', 'stroke-width': 2 })}/>`
  })
  for (const { x, y, width: w, height: h, depth, text } of nodes) {
    const { bg, text: color, border } = mindMapDepthStyle(depth)
    // In the minimal style, only the root keeps its box. The other nodes get an invisible one and
    // a fixed text color.
    const isBoxed = !isMinimal || depth === 0
    const box = isBoxed
      ? { fill: bg, stroke: border, 'stroke-width': 1.5 }
      : { fill: 'none', stroke: 'none', 'stroke-width': 0 }
    lines.push(`  ${openTag('rect', { x, y, width: w, height: h, rx: 8, ...box })}/>`)
    const textAttributes = {
      x: x + textPadding,
      y: y + h / 2,
      'dominant-baseline': 'central',
      'font-family': 'system-ui,-apple-system,sans-serif',
      'font-size': fontSizeOf(depth),
      'font-weight': depth === 0 ? 700 : 500,
      fill: isBoxed ? color : '#374151',
    }
    lines.push(`  ${openTag('text', textAttributes)}>${escapeXml(text)}</text>`)
  }
  const svgAttributes = {
    xmlns: 'http://www.w3.org/2000/svg',
    width,
    height,
    viewBox: [minX, minY, width, height].join(' '),
    style: 'background:#fff',
  }
  return { svgContent: [`${openTag('svg', svgAttributes)}>`, ...lines, '</svg>'].join('\n'), width, height }
}

const fontSizeOf = (depth: number) => (depth === 0 ? 14 : 13)

/** The size of a node in an image, where long text is shown completely. */
function measureNodeInImage({ text, width: customWidth }: MindMapNode, depth: number): Size {
  const { width, height } = mindMapNodeSize({ text, width: customWidth })
  let ems = 0
  for (const character of text) {
    // The first matching pattern wins, so the order of the list matters: `I` counts as 0.41 and
    // `W` as 1, although both are also uppercase letters.
    ems += characterWidths.find(([pattern]) => pattern.test(character))?.[1] ?? defaultCharacterWidth
  }
  const textWidth = ems * fontSizeOf(depth) * (depth === 0 ? boldWidthFactor : 1)
  // 40 Chinese characters below the root need 40 × 13 + 24 = 544, even if the node has a smaller
  // custom width.
  return { width: Math.max(width, Math.ceil(textWidth) + 2 * textPadding), height }
}

/**
 * Characters that XML forbids are removed, because escaping can't save them and a single one makes
 * the whole image unreadable. With the `u` flag, only unpaired surrogates match, so emojis stay.
 */
function escapeXml(text: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are removed
  const validText = text.replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f\ufffe\uffff]|\p{Surrogate}/gu, '')
  return validText.replace(/[&<>"']/g, (character) => entities[character] ?? character)
}

/** Returns the start of a tag. The caller adds `>` or `/>`. */
function openTag(name: string, attributes: Record<string, string | number>): string {
  return `<${name} ${Object.entries(attributes)
    .map(([key, value]) => `${key}="${value}"`)
    .join(' ')}`
}
