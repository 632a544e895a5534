import { mathJaxToMathMl } from './mathJaxToMathMl'
import { latexOf } from './mathMl'

/*
 * Pages write a formula several times over, for eyes and for ears, and perhaps its source beside. Browsers copy only what they
 * show, so any one of these may be all that there is.
 */

/** The pages of our own that show notes, which name the source on the formula itself. */
export const ownFormulaSelector = '.math-view-inline, .math-view-block, [data-math-source], [data-math-source-md]'
/** From the outermost, which holds all ways in which a formula is drawn. */
const drawn = [
  ownFormulaSelector,
  '.mwe-math-element',
  '.katex-display',
  '.katex',
  '.MathJax_Display',
  '.MathJax',
  'mjx-container',
  'math',
]
const displayed =
  '.math-view-block, [data-math-display="1"], .mwe-math-element-block, .katex-display, .MathJax_Display, mjx-container[display="true"], math[display="block"]'
const shapes = '[data-mml-node="math"]'
const pictures = 'img[alt]:is(.latex, .tex, [class*="math"])'
const tex = /\\[a-z]|[_^=]|^\S$/i

export interface ForeignFormula {
  /** All of it. */
  element: Element
  latex: string
  isBlock: boolean
}

/** In the order of the page. */
export function findFormulas(body: HTMLElement): ForeignFormula[] {
  const known = new Set<Element>()
  return [...body.querySelectorAll(`${drawn.join()}, ${shapes}, ${pictures}`)].flatMap((part) => {
    const element = [...drawn, 'svg'].map((kind) => part.closest(kind)).find(Boolean) ?? part
    if (known.has(element)) return []
    known.add(element)
    // Within a formula a dollar sign would end it.
    const latex = sourceOf(element).replace(/\\\$/g, '\\text{\\textdollar}')
    if (!latex) return []
    const raised = element.closest('sup, sub')
    if (raised && raised.textContent?.trim() === element.textContent?.trim()) {
      return [{ element: raised, latex: `{}${raised.matches('sup') ? '^' : '_'}{${latex}}`, isBlock: false }]
    }
    return [{ element, latex, isBlock: element.matches(displayed) || element.querySelector(displayed) !== null }]
  })
}

function sourceOf(element: Element): string {
  const ours = element.matches(ownFormulaSelector) && ownSource(element as HTMLElement)
  if (ours) return ours
  const written = element.querySelector('annotation[encoding="application/x-tex"]')?.textContent?.trim()
  if (written) return withoutStyle(written)
  const math = element.matches('math') ? element : element.querySelector('math')
  const named = (math ?? element.closest(pictures) ?? element.querySelector(pictures))?.getAttribute(
    math ? 'alttext' : 'alt',
  )
  if (named && tex.test(named)) return withoutStyle(named.trim())
  const formula = math ?? mathJaxToMathMl(element)
  return formula ? latexOf(formula).trim() : ''
}

export function ownSource({ dataset }: HTMLElement): string {
  const { latex = '', mathSource, mathSourceMd } = dataset
  try {
    const bytes = Uint8Array.from(atob(mathSource ?? mathSourceMd ?? ''), (character) => character.charCodeAt(0))
    return (latex || new TextDecoder().decode(bytes)).trim()
  } catch {
    return '' // damaged
  }
}

/** A place in a line decides for itself how large its formulas are. */
function withoutStyle(latex: string): string {
  const inner = /^\{\\(?:display|text)style\s*([^{}]*(?:\{[^{}]*(?:\{[^{}]*\}[^{}]*)*\}[^{}]*)*)\}$/.exec(latex)?.[1]
  return inner?.trim() || latex
}
