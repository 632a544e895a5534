import { mathJaxToMathMl } from './mathJaxToMathMl'
import { mathMlToLatex } from './mathMl'

/* Web pages contain formulas several times: visible, for screen readers, as source. Any may be the only one copied. */

/** Formulas on this program's own pages, which contain their source as an attribute. */
export const ownFormulaSelector = '.math-view-inline, .math-view-block, [data-math-source], [data-math-source-md]'
/** From the outermost element to the innermost. */
const renderedSelectors = [
  ownFormulaSelector,
  '.mwe-math-element',
  '.katex-display',
  '.katex',
  '.MathJax_Display',
  '.MathJax',
  'mjx-container',
  'math',
]
const blockFormulaSelector =
  '.math-view-block, [data-math-display="1"], .mwe-math-element-block, .katex-display, .MathJax_Display, mjx-container[display="true"], math[display="block"]'
const svgSelector = '[data-mml-node="math"]'
const imageSelector = 'img[alt]:is(.latex, .tex, [class*="math"])'
const latexPattern = /\\[a-z]|[_^=]|^\S$/i

export interface ForeignFormula {
  /** The outermost element of the formula. */
  element: Element
  latex: string
  isBlock: boolean
}

/** In document order. */
export function findFormulas(body: HTMLElement): ForeignFormula[] {
  const seen = new Set<Element>()
  return [...body.querySelectorAll(`${renderedSelectors.join()}, ${svgSelector}, ${imageSelector}`)].flatMap((part) => {
    const element = [...renderedSelectors, 'svg'].map((selector) => part.closest(selector)).find(Boolean) ?? part
    if (seen.has(element)) return []
    seen.add(element)
    // A dollar sign inside the formula would end it.
    const latex = sourceOf(element).replace(/\\\$/g, '\\text{\\textdollar}')
    if (!latex) return []
    const script = element.closest('sup, sub')
    if (script && script.textContent?.trim() === element.textContent?.trim()) {
      return [{ element: script, latex: `{}${script.matches('sup') ? '^' : '_'}{${latex}}`, isBlock: false }]
    }
    return [
      {
        element,
        latex,
        isBlock: element.matches(blockFormulaSelector) || element.querySelector(blockFormulaSelector) !== null,
      },
    ]
  })
}

function sourceOf(element: Element): string {
  const ownLatex = element.matches(ownFormulaSelector) && readOwnSource(element as HTMLElement)
  if (ownLatex) return ownLatex
  const annotation = element.querySelector('annotation[encoding="application/x-tex"]')?.textContent?.trim()
  if (annotation) return removeSizeCommand(annotation)
  const math = element.matches('math') ? element : element.querySelector('math')
  const alternativeText = (
    math ??
    element.closest(imageSelector) ??
    element.querySelector(imageSelector)
  )?.getAttribute(math ? 'alttext' : 'alt')
  if (alternativeText && latexPattern.test(alternativeText)) return removeSizeCommand(alternativeText.trim())
  const formula = math ?? mathJaxToMathMl(element)
  return formula ? mathMlToLatex(formula).trim() : ''
}

export function readOwnSource({ dataset }: HTMLElement): string {
  const { latex = '', mathSource, mathSourceMd } = dataset
  try {
    const bytes = Uint8Array.from(atob(mathSource ?? mathSourceMd ?? ''), (character) => character.charCodeAt(0))
    return (latex || new TextDecoder().decode(bytes)).trim()
  } catch {
    return '' // damaged
  }
}

/** Removes `\displaystyle` and `\textstyle`: the position in the note determines the size. */
function removeSizeCommand(latex: string): string {
  const inner = /^\{\\(?:display|text)style\s*([^{}]*(?:\{[^{}]*(?:\{[^{}]*\}[^{}]*)*\}[^{}]*)*)\}$/.exec(latex)?.[1]
  return inner?.trim() || latex
}
