import { escapeHtmlAttribute, escapeHtmlText } from './escapeHtml'
import { ownFormulaSelector, ownSource } from './foreignFormulas'

/**
 * Of a formula that is copied by itself browsers take the signs alone, and a fraction becomes one number. It is copied as
 * notes write it. Beside other words it takes its source along.
 */
export function installFormulaCopyHandler(): void {
  document.addEventListener('copy', (event) => {
    const selection = getSelection()
    if (event.target instanceof Element && event.target.closest('input, textarea')) return
    if (event.defaultPrevented || !event.clipboardData || !selection?.rangeCount) return
    const formula = onlyFormula(selection.getRangeAt(0))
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

/** The formula in which all lies that is selected. */
function onlyFormula(range: Range): HTMLElement | null {
  const { commonAncestorContainer: place } = range
  const around = (place instanceof Element ? place : place.parentElement)?.closest<HTMLElement>(ownFormulaSelector)
  if (around || range.collapsed) return range.collapsed ? null : (around ?? null)
  const part = range.cloneContents()
  const [formula, other] = part.querySelectorAll<HTMLElement>(ownFormulaSelector)
  formula?.remove()
  return formula && !other && !part.textContent?.trim() && !part.querySelector('img, svg') ? formula : null
}
