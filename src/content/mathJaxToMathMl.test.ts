/*
 * Gives the same formula to `findFormulas` once as an HTML rendering and twice as an SVG
 * rendering, and expects identical LaTeX. Small builders create the glyph nodes, the rows nest
 * them in the order in which each format draws them, and the test body wraps them in pages. The
 * rows cover limits, paired scripts, a root with a degree and a fraction with a nested root.
 */
import { expect, it } from 'vitest'
import { findFormulas } from './foreignFormulas'
import { parseInertHtml } from './richTextHtml'

/** A node with one character, as HTML and as SVG. */
const element = (kind: string, code: string) => `<mjx-${kind}><mjx-c class="mjx-c${code} TEX-I"></mjx-c></mjx-${kind}>`
/**
 * `y` is the only thing that tells an upper from a lower script in the SVG form: 363 for the 2 and
 * -247 for the i in `x_{i}^{2}`. It can stay 0 where the height doesn't matter.
 */
const shape = (kind: string, code: string, y = 0) =>
  `<g data-mml-node="${kind}" transform="translate(5,${y}) scale(0.7)"><use data-c="${code}"></use></g>`
/**
 * The drawn root sign. It must not reach the LaTeX as a character, since `\sqrt` already stands
 * for it.
 */
const surd = element('mo', '221A')

it.each([
  [
    `<mjx-munderover><mjx-over>${element('mi', '1D45B')}</mjx-over><mjx-box><mjx-munder><mjx-row><mjx-base>` +
      `${element('mo', '2211')}</mjx-base></mjx-row><mjx-row><mjx-under>${element('mn', '31')}</mjx-under></mjx-row>` +
      '</mjx-munder></mjx-box></mjx-munderover>',
    `<g data-mml-node="munderover">${shape('mo', '2211')}${shape('mn', '31', -1087)}${shape('mi', '1D45B', 1150)}</g>`,
    '∑_{1}^{n}',
  ],
  [
    `<mjx-msubsup>${element('mi', '1D465')}<mjx-script>${element('mn', '32')}<mjx-spacer></mjx-spacer>` +
      `${element('mi', '1D456')}</mjx-script></mjx-msubsup>`,
    `<g data-mml-node="msubsup">${shape('mi', '1D465')}${shape('mn', '32', 363)}${shape('mi', '1D456', -247)}</g>`,
    'x_{i}^{2}',
  ],
  [
    `<mjx-mroot><mjx-root>${element('mn', '33')}</mjx-root><mjx-sqrt><mjx-surd>${surd}</mjx-surd><mjx-box>` +
      `${element('mi', '1D465')}${element('mi', '1D466')}</mjx-box></mjx-sqrt></mjx-mroot>`,
    `<g data-mml-node="mroot"><g>${shape('mi', '1D465')}${shape('mi', '1D466')}</g>${shape('mn', '33', 461)}` +
      `${shape('mo', '221A')}<rect></rect></g>`,
    '\\sqrt[3]{xy}',
  ],
  [
    `<mjx-mfrac><mjx-frac><mjx-num>${element('mn', '31')}</mjx-num><mjx-dbox><mjx-row><mjx-den><mjx-msqrt><mjx-sqrt>` +
      `<mjx-surd>${surd}</mjx-surd><mjx-box>${element('mn', '32')}</mjx-box></mjx-sqrt></mjx-msqrt></mjx-den></mjx-row>` +
      '</mjx-dbox></mjx-frac></mjx-mfrac>',
    `<g data-mml-node="mfrac">${shape('mn', '31', 700)}<g data-mml-node="msqrt"><g>${shape('mn', '32')}</g>` +
      `${shape('mo', '221A')}<rect></rect></g><rect></rect></g>`,
    '\\frac{1}{\\sqrt{2}}',
  ],
])('reads a formula from its HTML or SVG rendering (%#)', (elements, shapes, latex) => {
  // The third page has no `mjx-container`, so its formula must be found through the SVG alone, and
  // the empty SVG beside it must not count as a formula.
  const pages = [
    `<mjx-container><mjx-math>${elements}</mjx-math></mjx-container>`,
    `<mjx-container><svg><g><g data-mml-node="math">${shapes}</g></g></svg></mjx-container>`,
    `<span><svg><g data-mml-node="math">${shapes}</g></svg><svg></svg></span>`,
  ]
  const found = pages.flatMap((page) => findFormulas(parseInertHtml(page)))
  // Comparing the whole array also checks the number of formulas: a page that yields none or two
  // fails.
  expect(found.map((formula) => formula.latex)).toEqual([latex, latex, latex])
})
