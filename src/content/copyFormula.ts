import { escapeHtmlAttribute, escapeHtmlText } from './escapeHtml'
import { ownFormulaSelector, ownSource } from './foreignFormulas'

/**
 * Copies a selected formula as LaTeX. Browsers would copy only its symbols, so that a fraction becomes one number. Does
 * nothing if other text is selected, too.
 */
export function installFormulaCopyHandler(): void {
  document.addEventListener('copy', (event) => {
    const selection = getSelection()
    if (event.target instanceof Element && event.target.closest('input, textarea')) return
    if (event.defaultPrevented || !event.clipboardData || !selection?.rangeCount) return
    const formula = selectedFormula(selection.getRangeAt(0))
    const latex = formula && ownSource(formula)
    if (!latex) return
    const isBlock = formula.matches('.math-view-block, .shared-math-block')
    const written = isBlock ? `$$\n${latex}\n$$` : `$${latex}$`
    const [tag, kind] = isBlock ? ['div', 'data-math-block'] : ['span', 'data-math-inline']
    const source = `${kind}="true" data-latex="${escapeHtmlAttribute(latex)}"`
    event.clipboardData.setData('text/plain', written)
    event.clipboardData.setData('text/html', `<${tag} ${source}>${escapeHtmlText(written)}</${tag}>`)
    event.preventDefault()
  })
}

/** Returns the formula if the selection contains nothing else. */
function selectedFormula(range: Range): HTMLElement | null {
  const { commonAncestorContainer: place } = range
  const enclosing = (place instanceof Element ? place : place.parentElement)?.closest<HTMLElement>(ownFormulaSelector)
  if (enclosing || range.collapsed) return range.collapsed ? null : (enclosing ?? null)
  const part = range.cloneContents()
  const [formula, other] = part.querySelectorAll<HTMLElement>(ownFormulaSelector)
  formula?.remove()
  return formula && !other && !part.textContent?.trim() && !part.querySelector('img, svg') ? formula : null
}
