/** Language and buttons above the code of displayed texts, which can't be selected. */
export const codeHeaderSelector = '.code-view > header, .shared-code-toolbar'
/** Shown for highlights without a colour of their own. */
const defaultHighlightColor = '#fef08a'

/**
 * Adapts copied HTML to word processors. They drop empty elements, such as our formulas, and the text of elements that
 * they don't know, such as `mark`. Pasted into a note, the HTML gives the same content as before.
 */
export function adaptToWordProcessors(copy: ParentNode): void {
  for (const formula of copy.querySelectorAll<HTMLElement>('[data-math-inline], [data-math-block]')) {
    const { latex, mathBlock } = formula.dataset
    if (latex) formula.textContent = writeFormula(latex, mathBlock !== undefined)
  }
  for (const highlight of copy.querySelectorAll('mark')) {
    // A `span` would become a text style in notes.
    const text = highlight.ownerDocument.createElement('font')
    text.style.backgroundColor = highlight.style.backgroundColor || defaultHighlightColor
    text.append(...highlight.childNodes)
    highlight.append(text)
  }
}

/** The formula as in Markdown. */
export const writeFormula = (latex: string, isBlock: boolean) => (isBlock ? `$$\n${latex}\n$$` : `$${latex}$`)
