import { sanitizeFormulaHtml } from '@/content/sanitize'
import { renderLatex } from '@/content/typesetter'
import type { DrawnFormula } from '@/files/word/richTextToWordIr'
import { formulaStyles } from './fonts'
import { breakFormula } from './formulaLines'
import { paintPreviewSlice } from './paint'

/** That of a Word document's text, in pixels. */
const fontSize = 44 / 3
/** Paper shows more than a screen. */
const scale = 4
/** Between the margins of a Word document's page. */
const lineWidth = 600
/** Shrunk to that line, it can still be read. */
const maxWidth = lineWidth / 0.6
/** Letters reach a little beyond their boxes. */
const margin = 3

/** A formula as a picture, for documents that have no typesetter. null: it can't be drawn. */
export async function drawFormula(latex: string, isBlock: boolean): Promise<DrawnFormula | null> {
  const { html } = await renderLatex(latex, { displayMode: isBlock })
  if (!html) return null
  const place = document.createElement('div')
  place.setAttribute('aria-hidden', 'true')
  place.style.cssText = 'all:initial;position:fixed;left:-100000px;top:0;width:max-content;pointer-events:none'
  const formula = document.createElement('div')
  formula.style.cssText = `display:inline-block;padding:${margin}px 1px;color:#000;font-size:${fontSize}px;line-height:1.2`
  formula.innerHTML = sanitizeFormulaHtml(html)
  for (const display of formula.querySelectorAll<HTMLElement>('.katex-display')) display.style.margin = '0'
  // It stands on the line, and shows where that is.
  const line = document.createElement('span')
  line.style.cssText = 'display:inline-block;width:0;height:0'
  const inner = formula.querySelector('.katex-base') ?? formula
  inner.append(line)
  const style = document.createElement('style')
  style.textContent = await formulaStyles(formula)
  // Apart from the application, which has rules of its own for formulas.
  place.attachShadow({ mode: 'open' }).append(style, formula)
  document.body.append(place)
  try {
    await document.fonts.ready
    // Its number stands at the right edge of its line, and needs a place of its own there.
    const tag = formula.querySelector('.katex-tag')?.getBoundingClientRect().width ?? 0
    const lineOfTag = tag > 0 && formula.querySelector<HTMLElement>('.katex-display .katex-html')
    if (lineOfTag) lineOfTag.style.paddingRight = `${tag + 2 * fontSize}px`
    const typeset = formula.querySelector<HTMLElement>('.katex')
    if (typeset && formula.getBoundingClientRect().width > maxWidth) {
      formula.style.width = `${lineWidth}px`
      breakFormula(typeset)
      // What has no places to break, such as a matrix, keeps its whole width.
      const widest = Math.max(...[...formula.querySelectorAll('.katex-base')].map(({ scrollWidth }) => scrollWidth))
      if (widest > lineWidth) formula.style.width = `${widest + margin}px`
    }
    const { top: start, width } = formula.getBoundingClientRect()
    // The lines around them are higher.
    const parts = [...formula.querySelectorAll('.katex-base')].map((part) => part.getBoundingClientRect())
    const offset = Math.floor(Math.min(...parts.map(({ top }) => top)) - start) - margin
    const bottom = Math.ceil(Math.max(...parts.map(({ bottom }) => bottom)) - start) + margin
    const size = { width: Math.ceil(width), height: bottom - offset }
    const page = { article: formula, styleText: style.textContent, background: 'transparent', width: size.width }
    const canvas = await paintPreviewSlice(page, { offset, height: size.height }, scale)
    const depth = start + bottom - line.getBoundingClientRect().bottom
    if (isBlock) return { address: canvas.toDataURL('image/png'), ...size, depth }
    const blank = blankEdges(canvas)
    // Some programs set every picture on the line, whatever reaches below it.
    const below = Math.min(blank.below, Math.max(0, Math.floor(depth)))
    const cut = cutRows(canvas, blank.above, below)
    return {
      address: cut.toDataURL('image/png'),
      ...size,
      height: size.height - blank.above - below,
      depth: depth - below,
    }
  } finally {
    place.remove()
  }
}

/** How many lines of pixels, as a page counts them, have nothing in them. */
function blankEdges(canvas: HTMLCanvasElement): { above: number; below: number } {
  const { width, height } = canvas
  const pixels = new Uint32Array(canvas.getContext('2d')?.getImageData(0, 0, width, height).data.buffer ?? [])
  const first = pixels.findIndex(Boolean)
  if (first < 0) return { above: 0, below: 0 }
  const rows = (count: number) => Math.floor(count / width / scale)
  return { above: rows(first), below: rows(pixels.length - 1 - pixels.findLastIndex(Boolean)) }
}

function cutRows(canvas: HTMLCanvasElement, above: number, below: number): HTMLCanvasElement {
  const cut = document.createElement('canvas')
  cut.width = canvas.width
  cut.height = canvas.height - (above + below) * scale
  cut.getContext('2d')?.drawImage(canvas, 0, -above * scale)
  return cut
}
