import { sanitizeFormulaHtml } from '@/content/sanitize'
import { renderLatex } from '@/content/typesetter'
import type { DrawnFormula } from '@/files/word/richTextToWordIr'
import { formulaStyles } from './fonts'
import { breakFormula } from './formulaLines'
import { waitForFonts } from './frame'
import { paintPreviewSlice } from './paint'

const fontSize = 44 / 3 // 11 points, as in the Word document
/** Rendered at four times the size, for print. */
const scale = 4
/** Text width of a page in Word, in pixels. */
const lineWidth = 600
/** Formulas up to this width are still readable when Word shrinks them to the line. */
const maxWidth = lineWidth / 0.6
/** In pixels, since letters extend beyond their boxes. */
const margin = 3

/** Renders a formula as an image, for Word documents. Returns null if it is invalid. */
export async function drawFormula(latex: string, isBlock: boolean): Promise<DrawnFormula | null> {
  const { html } = await renderLatex(latex, { displayMode: isBlock })
  if (!html) return null
  const host = document.createElement('div')
  host.setAttribute('aria-hidden', 'true')
  host.style.cssText = 'all:initial;position:fixed;left:-100000px;top:0;width:max-content;pointer-events:none'
  const formula = document.createElement('div')
  formula.style.cssText = `display:inline-block;padding:${margin}px 1px;color:#000;font-size:${fontSize}px;line-height:1.2`
  formula.innerHTML = sanitizeFormulaHtml(html)
  for (const display of formula.querySelectorAll<HTMLElement>('.katex-display')) display.style.margin = '0'
  const baseline = document.createElement('span')
  baseline.style.cssText = 'display:inline-block;width:0;height:0'
  const inner = formula.querySelector('.katex-base') ?? formula
  inner.append(baseline)
  const style = document.createElement('style')
  style.textContent = await formulaStyles(formula)
  // In a shadow root, since the application has its own styles for formulas.
  host.attachShadow({ mode: 'open' }).append(style, formula)
  document.body.append(host)
  try {
    await waitForFonts(formula)
    // Reserves space for the formula's number at the right edge.
    const tagWidth = formula.querySelector('.katex-tag')?.getBoundingClientRect().width ?? 0
    const tagLine = tagWidth > 0 && formula.querySelector<HTMLElement>('.katex-display .katex-html')
    if (tagLine) tagLine.style.paddingRight = `${tagWidth + 2 * fontSize}px`
    const typeset = formula.querySelector<HTMLElement>('.katex')
    if (typeset && formula.getBoundingClientRect().width > maxWidth) {
      formula.style.width = `${lineWidth}px`
      breakFormula(typeset)
      // Parts without line breaks, such as a matrix, keep their width.
      const widest = Math.max(...[...formula.querySelectorAll('.katex-base')].map(({ scrollWidth }) => scrollWidth))
      if (widest > lineWidth) formula.style.width = `${widest + margin}px`
    }
    const { top: formulaTop, width } = formula.getBoundingClientRect()
    // Crops the line height above and below the formula.
    const parts = [...formula.querySelectorAll('.katex-base')].map((part) => part.getBoundingClientRect())
    const offset = Math.floor(Math.min(...parts.map(({ top }) => top)) - formulaTop) - margin
    const bottom = Math.ceil(Math.max(...parts.map(({ bottom }) => bottom)) - formulaTop) + margin
    const size = { width: Math.ceil(width), height: bottom - offset }
    const page = { article: formula, styleText: style.textContent, background: 'transparent', width: size.width }
    const canvas = await paintPreviewSlice(page, { offset, height: size.height }, scale)
    const depth = formulaTop + bottom - baseline.getBoundingClientRect().bottom
    if (isBlock) return { address: canvas.toDataURL('image/png'), ...size, depth }
    const blankRows = countBlankRows(canvas)
    // Some programs ignore `depth` and put images on the baseline, so blank rows below it are removed.
    const below = Math.min(blankRows.below, Math.max(0, Math.floor(depth)))
    const cropped = cropRows(canvas, blankRows.above, below)
    return {
      address: cropped.toDataURL('image/png'),
      ...size,
      height: size.height - blankRows.above - below,
      depth: depth - below,
    }
  } finally {
    host.remove()
  }
}

/** The number of transparent rows at the top and the bottom, in CSS pixels. */
function countBlankRows(canvas: HTMLCanvasElement): { above: number; below: number } {
  const { width, height } = canvas
  const pixels = new Uint32Array(canvas.getContext('2d')?.getImageData(0, 0, width, height).data.buffer ?? [])
  const first = pixels.findIndex(Boolean)
  if (first < 0) return { above: 0, below: 0 }
  const toCssPixels = (count: number) => Math.floor(count / width / scale)
  return { above: toCssPixels(first), below: toCssPixels(pixels.length - 1 - pixels.findLastIndex(Boolean)) }
}

function cropRows(canvas: HTMLCanvasElement, above: number, below: number): HTMLCanvasElement {
  const cropped = document.createElement('canvas')
  cropped.width = canvas.width
  cropped.height = canvas.height - (above + below) * scale
  cropped.getContext('2d')?.drawImage(canvas, 0, -above * scale)
  return cropped
}
