import { escapeHtmlAttribute, escapeHtmlText } from './escapeHtml'
import { ownFormulaSelector, readOwnSource } from './foreignFormulas'

/** Copies a selected formula as LaTeX, if nothing else is selected. Browsers would copy a fraction as one number. */
export function installFormulaCopyHandler(): void {
  document.addEventListener('copy', (event) => {
    const selection = getSelection()
    if (event.target instanceof Element && event.target.closest('input, textarea')) return
    if (event.defaultPrevented || !event.clipboardData || !selection?.rangeCount) return
    const formula = selectedFormula(selection.getRangeAt(0))
    const latex = formula && readOwnSource(formula)
    if (!latex) return
    const isBlock = formula.matches('.math-view-block, .shared-math-block')
    const markdown = isBlock ? `$$\n${latex}\n$$` : `$${latex}$`
    const [tag, kind] = isBlock ? ['div', 'data-math-block'] : ['span', 'data-math-inline']
    const source = `${kind}="true" data-latex="${escapeHtmlAttribute(latex)}"`
    event.clipboardData.setData('text/plain', markdown)
    event.clipboardData.setData('text/html', `<${tag} ${source}>${escapeHtmlText(markdown)}</${tag}>`)
    event.preventDefault()
  })
}

/** Returns the formula if the selection contains nothing else. */
function selectedFormula(range: Range): HTMLElement | null {
  const { commonAncestorContainer: node } = range
  const enclosing = (node instanceof Element ? node : node.parentElement)?.closest<HTMLElement>(ownFormulaSelector)
  if (enclosing || range.collapsed) return range.collapsed ? null : (enclosing ?? null)
  const fragment = range.cloneContents()
  const [formula, other] = fragment.querySelectorAll<HTMLElement>(ownFormulaSelector)
  formula?.remove()
  return formula && !other && !fragment.textContent?.trim() && !fragment.querySelector('img, svg') ? formula : null
}
