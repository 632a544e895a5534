/*
 * Pins down which bracketed formulas become dollar formulas and which text must come through
 * untouched: code, escaped backslashes and brackets around ordinary words. Also covers showing
 * formulas as plain text, and the time taken on long input that holds no complete formula.
 */
import { expect, it } from 'vitest'
import { normalizeFormulaDelimiters, withFormulasAsText } from './bracketFormulas'
import { markdownToHtml } from './markdownToHtml'
import { parseInertHtml } from './richTextHtml'

it.each([
  ['As \\(x_1 * y_2\\) and \\( \\frac{1}{2} \\).', 'As $x_1 * y_2$ and $\\frac{1}{2}$.'],
  ['The \\(n\\)th, 5\\(\\mu\\)m', 'The $n\\text{th}$, 5 $\\mu\\text{m}$'],
  ['So\n\n\\[\na = b \\\\[2pt]\nc\n\\]\n\nend', 'So\n\n$$\na = b \\\\[2pt]\nc\n$$\n\nend'],
  ['- a\n\n  \\[ \\sqrt{2} \\]', '- a\n\n  $$\n  \\sqrt{2}\n  $$'],
  [
    '2. So \\[\\begin{pmatrix} a & b \\\\ c & d\\end{pmatrix}\\].',
    '2. So $\\begin{pmatrix} a & b \\\\ c & d\\end{pmatrix}$.',
  ],
  ['**Thus:** \\[\n  x = \\sqrt 2\n\\] holds', '**Thus:** $x = \\sqrt 2$ holds'],
  ['\\[see below\\]', '\\[see below\\]'],
  ['`\\(x\\)` and \\\\(x\\\\)\n\n```\n\\(x\\)\n```', '`\\(x\\)` and \\\\(x\\\\)\n\n```\n\\(x\\)\n```'],
])('converts the formula delimiters of %j', (markdown, expected) => {
  expect(normalizeFormulaDelimiters(markdown)).toBe(expected)
})

it('escapes formulas for parsers that do not support them', () => {
  const text = 'So $a*b*c$, \\(\\{x\\}\\) and `$a*b$` for $5 *now*'
  // Dollar signs are left unescaped, so they can be turned into entities here. The parser decodes
  // these in prose but not in code, hence the `&#36;` in the expected text.
  const [shown] = parseInertHtml(markdownToHtml(withFormulasAsText(text).replaceAll('$', '&#36;'))).children
  expect(shown?.textContent).toBe('So $a*b*c$, $\\{x\\}$ and &#36;a*b&#36; for $5 now')
})

it.each(['\\(', '\\[', '\\(a', '\n\\[\n', '\\\\'])('handles a long text of %j in linear time', (unit) => {
  const text = unit.repeat(200_000 / unit.length)
  const start = process.cpuUsage()
  expect(normalizeFormulaDelimiters(text)).toBe(text)
  // `cpuUsage` counts microseconds, so the limit is one second of CPU time, which waiting doesn't
  // affect.
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(1000)
})
