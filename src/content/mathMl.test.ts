/*
 * Converts MathML fragments to LaTeX, compares the exact string and then renders it, so an
 * expectation that is itself invalid LaTeX fails as well. The rows cover scripts, limits, accents,
 * escaping, tables and brackets, including brackets that must not grow.
 */
import { expect, it } from 'vitest'
import { mathMlToLatex } from './mathMl'
import { parseInertHtml } from './richTextHtml'
import { renderLatex } from './typesetter'

// `lim` gets the starred operator because it stands in a `munder`, while `sin` doesn't. In the
// last row the outer brackets belong to different groups, so they stay plain despite the fraction
// between them.
it.each([
  ['<msup><mrow><mo>(</mo><mi>a</mi><mo>−</mo><mi>b</mi><mo>)</mo></mrow><mn>2</mn></msup>', '{(a-b)}^{2}'],
  [
    '<munderover><mo>∑</mo><mrow><mi>i</mi><mo>=</mo><mn>1</mn></mrow><mi>n</mi></munderover><msub><mi>x</mi><mi>i</mi></msub>',
    '∑_{i=1}^{n}x_{i}',
  ],
  [
    '<munder><mi>lim</mi><mi>x</mi></munder><mi>sin</mi><mo>\u2061</mo><mi>α</mi>',
    '\\operatorname*{lim}_{x}\\operatorname{sin}α',
  ],
  ['<mroot><mi>x</mi><mn>3</mn></mroot><mover><mi>v</mi><mo>→</mo></mover>', '\\sqrt[3]{x}\\vec{v}'],
  ['<mn>5</mn><mo>%</mo><mtext> of {all} </mtext><mo>{</mo>', '5\\%\\text{ of all }\\{'],
  [
    '<mtable><mtr><mtd><mn>1</mn></mtd><mtd><mn>2</mn></mtd></mtr><mtr><mtd><mn>3</mn></mtd></mtr></mtable>',
    '\\begin{matrix}1 & 2 \\\\ 3\\end{matrix}',
  ],
  [
    '<mrow><mo>(</mo><mfrac><mn>1</mn><mn>2</mn></mfrac><mo>)</mo></mrow><mrow><mo>{</mo><mtable><mtr><mtd><mi>x</mi></mtd></mtr></mtable></mrow>',
    '\\left(\\frac{1}{2}\\right)\\left\\{\\begin{matrix}x\\end{matrix}\\right.',
  ],
  [
    '<mrow><mo>(</mo><mi>a</mi><mo>)</mo><mfrac><mn>1</mn><mn>2</mn></mfrac><mo>(</mo><mi>b</mi><mo>)</mo></mrow>',
    '(a)\\frac{1}{2}(b)',
  ],
])('converts %s to LaTeX that can be rendered', async (formula, latex) => {
  const [math] = parseInertHtml(`<math>${formula}</math>`).children
  expect(mathMlToLatex(math as Element)).toBe(latex)
  const { html, error } = await renderLatex(latex, { displayMode: true })
  expect(error).toBe('')
  // KaTeX can also report bad input inside its markup, under this class, instead of throwing.
  expect(html).not.toContain('katex-error')
})
