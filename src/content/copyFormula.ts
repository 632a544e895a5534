import { adaptToWordProcessors, codeHeaderSelector, writeFormula } from './copiedMarkup'
import { restoreMathInPlainText } from './copiedText'
import { ownFormulaSelector, readOwnSource } from './foreignFormulas'

/** Elements that stay around their copied content: list items without a list would lose their markers. */
const keptContainers = 'ul, ol, table, thead, tbody, tr, blockquote, pre, a, strong, b, em, i, s, u, code, mark'

let isInstalled = false

/**
 * Copies formulas of displayed texts as LaTeX, and highlights so that word processors keep them. Browsers would copy a
 * fraction as one number. Call for each text: the handler is installed only once.
 */
export function installFormulaCopyHandler(): void {
  if (isInstalled) return
  isInstalled = true
  document.addEventListener('copy', (event) => {
    const selection = getSelection()
    if (event.target instanceof Element && event.target.closest('input, textarea')) return
    if (event.defaultPrevented || !event.clipboardData || !selection?.rangeCount || selection.isCollapsed) return
    const copy = copyContent(selection.getRangeAt(0))
    const html = copy.innerHTML
    const sources = replaceFormulas(copy)
    if (sources.length === 0 && !copy.querySelector('mark')) return
    const isFormulaAlone = sources.length === 1 && !copy.textContent?.trim() && !copy.querySelector('img, svg')
    const text = isFormulaAlone ? sources.join('') : restoreMathInPlainText(String(selection), html)
    adaptToWordProcessors(copy)
    event.clipboardData.setData('text/plain', text)
    event.clipboardData.setData('text/html', copy.innerHTML)
    event.preventDefault()
  })
}

/** Copies the selected content like browsers do, with its list, table or formatting. Formulas are copied whole. */
function copyContent(range: Range): HTMLElement {
  const { commonAncestorContainer: node } = range
  let container = node instanceof Element ? node : node.parentElement
  const copy = document.createElement('div')
  const formula = container?.closest(ownFormulaSelector)
  copy.append(formula ? formula.cloneNode(true) : range.cloneContents())
  for (const hidden of copy.querySelectorAll(`${codeHeaderSelector}, .sr-only`)) hidden.remove()
  // Other programs need whole addresses.
  for (const image of copy.querySelectorAll<HTMLImageElement>('img[src]')) image.setAttribute('src', image.src)
  for (const link of copy.querySelectorAll<HTMLAnchorElement>('a[href]')) link.setAttribute('href', link.href)
  if (formula) container = formula.parentElement
  for (; container?.matches(keptContainers); container = container.parentElement) {
    const outer = container.cloneNode() as Element
    outer.append(...copy.childNodes)
    copy.append(outer)
  }
  return copy
}

/** Replaces displayed formulas with those of notes, and returns their sources. */
function replaceFormulas(copy: HTMLElement): string[] {
  return [...copy.querySelectorAll<HTMLElement>(ownFormulaSelector)].flatMap((element) => {
    const latex = readOwnSource(element)
    if (!latex) return []
    const isBlock = element.matches('.math-view-block, .shared-math-block')
    const formula = document.createElement(isBlock ? 'div' : 'span')
    formula.setAttribute(isBlock ? 'data-math-block' : 'data-math-inline', 'true')
    formula.setAttribute('data-latex', latex)
    element.replaceWith(formula)
    return [writeFormula(latex, isBlock)]
  })
}
