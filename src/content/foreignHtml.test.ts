/*
 * Checks the conversion of foreign HTML at two depths. The first table runs whole conversions:
 * HTML to rich text, HTML to Markdown, and that Markdown on to rich text. Both rich-text results
 * are reduced to short lines and must equal the same expected list. The second table runs only the
 * adapter on parsed HTML and compares plain text, which suits superscripts and subscripts because
 * their result is text.
 */
import { expect, it } from 'vitest'
import { adaptForeignHtml } from './foreignHtml'
import { parseInertHtml } from './richTextHtml'
import { runConversion } from './runConversion'
import { visibleContentOf } from './testNotes'

/** HTML of web pages, and the expected content of a note in either format. */
it.each([
  ['10<sup>8</sup> <audio src="https://a.org/our%20song.mp3"></audio><!-- c -->', ['10⁸ {link}♪ our song.mp3']],
  ['<video><source src="https://a.org/b.mp4"></video>', ['video https://a.org/b.mp4']],
  ['<p>a</p><iframe src="https://vimeo.com/12"></iframe>', ['a', 'video https://player.vimeo.com/video/12']],
  ['<iframe src="//player.bilibili.com/x?bvid=1"> </iframe>', ['video https://player.bilibili.com/x?bvid=1']],
  [
    '<ul><li><p><input type="checkbox" checked> a</p></li><li><input type="checkbox">b</li><li>c</li></ul>',
    ['☑ a', '☐ b', '• c'],
  ],
  ['<ol><li>a</li><li value="5">b</li></ol>', ['1. a', '5. b']],
  ['<header>one</header><nav>two</nav><q>three</q>', ['one', 'two', '“three”']],
  ['<table><caption>Sizes</caption><tr><th>a</th></tr><tr><td>1</td></tr></table>', ['Sizes', 'th a', 'td 1']],
  [
    'is <span class="katex"><math><mi>x</mi><annotation encoding="application/x-tex">x^2</annotation></math><i>x2</i></span>',
    ['is ƒ(x^2)'],
  ],
  [
    'So <math><mfrac><mn>1</mn><mn>2</mn></mfrac></math> of <mjx-container><svg></svg><math><msup><mi>x</mi><mi>k</mi></msup></math></mjx-container>',
    ['So ƒ(\\frac{1}{2}) of ƒ(x^{k})'],
  ],
  ['10<sup><math><mi>k</mi></math></sup>', ['10ƒ({}^{k})']],
  [
    '<p>a <math alttext="{\\displaystyle r^{2}}"><mi>r</mi></math> <img class="mwe-math-fallback-image-inline" alt="{\\textstyle \\pi }"></p>',
    ['a ƒ(r^{2}) ƒ(\\pi)'],
  ],
  ['<p>So <math display="block"><mi>x</mi></math></p><p>b</p>', ['So', 'mathBlock x', 'b']],
])('converts %s without loss', (html, expected) => {
  // Three conversions give two results to compare: `rich` comes straight from the HTML, while
  // `back` takes the way through Markdown. A loss that happens only while Markdown is written or
  // read therefore shows up in `back` alone.
  const rich = runConversion({ text: html, from: 'html', to: 'tiptap-json' }).content
  const markdown = runConversion({ text: html, from: 'html', to: 'markdown' }).content
  const back = runConversion({ text: markdown, from: 'markdown', to: 'tiptap-json' }).content
  for (const content of [rich, back]) expect(visibleContentOf(JSON.parse(content)).map(shortened)).toEqual(expected)
})

/**
 * Shortens the prefixes of list items and table cells so that the expected lists stay readable:
 * `taskList: taskItem true: ` becomes `☑ `. The paragraph prefix is removed wherever it occurs,
 * the others once per line. As a `const` it gets its value after `it.each` above has registered
 * its tests, which works because their callbacks run later.
 */
const shortened = (line: string) =>
  line
    .replace(/paragraph: /g, '')
    .replace(/taskList: taskItem (\w+): /, (_, isDone) => (isDone === 'true' ? '☑ ' : '☐ '))
    .replace('bulletList: listItem: ', '• ')
    .replace(/orderedList (\d+): listItem: /, '$1. ')
    .replace(/table: tableRow: table(Header|Cell): /, (_, kind) => (kind === 'Header' ? 'th ' : 'td '))
    .replace(/\{link [^{}]*\}/, '{link}')

// Exponents with Unicode forms use them, as in `2ⁿ⁺¹`; others are written with `^`, and with
// parentheses where the end of the exponent would be unclear, as in `2^(2/3)`. Ordinals and
// abbreviations such as `2nd` or `Mlle` become plain text, and linked note numbers get brackets.
it.each([
  [
    '10<sup>0.5</sup>, 100<sup>2/3</sup>, 100<sup>(2/3)</sup>, 10<sup>−k</sup>x',
    '10^0.5, 100^(2/3), 100^(2/3), 10^(-k)x',
  ],
  ['2<sup>k</sup> and 2<sup>n+1</sup>, x<sub>i+1</sub>, x<sub>i</sub>', '2^k and 2ⁿ⁺¹, x_(i+1), xᵢ'],
  [
    '2<sup>2<sup>3</sup></sup>, 2<sup>2<sup>2<sup>k</sup></sup></sup>, e<sup>−x<sup>2</sup>/2</sup>, 2<sup>x<sub>i</sub></sup>, a<sub>n<sup>2</sup></sub>',
    '2^(2³), 2^(2^(2^k)), e^(-x²/2), 2^(xᵢ), a_(n²)',
  ],
  [
    '9<sup>.5</sup>, 2<sup>½</sup>, a<sup>mn</sup>, e<sup>−λt</sup>, 2<sup>|S|</sup>, n<sup>th</sup>, M<sup>lle</sup>',
    '9^.5, 2^½, a^(mn), e^(-λt), 2^(|S|), nth, Mlle',
  ],
  [
    '2<sup>⌊n/2⌋</sup>, |x|<sup>p</sup>, {0,1}<sup>k</sup>, x<sup>k′</sup>, e<sup>st</sup>, x<sup>a</sup>, 1<sup>st</sup>, 5<sup>a</sup>',
    '2^(⌊n/2⌋), |x|^p, {0,1}^k, x^(k′), e^(st), x^a, 1st, 5a',
  ],
  [
    '(X<sup>T</sup>X)<sup>−1</sup>X<sup>T</sup>y, ∫e<sup>x</sup>dx, p<sup>a</sup>q<sup>b</sup>, ℝ<sup>d</sup>, 2<sup>s</sup>',
    '(X^(T)X)⁻¹X^(T)y, ∫e^(x)dx, p^(a)q^b, ℝ^d, 2^s',
  ],
  [
    'O(n<sup>d</sup>), 2<sup>e</sup> = 6, k<sup>th</sup>, XIX<sup>e</sup> siècle, n<sup>o</sup> 5, D<sup>r</sup> Mar, 25<sup>o</sup>C',
    'O(n^d), 2^e = 6, kth, XIXe siècle, no 5, Dr Mar, 25°C',
  ],
  ['10<sup><span style="vertical-align: super">8</span></sup>, 5<sup>see note<sup>2</sup></sup>', '10⁸, 5see note²'],
  ['1969<sup><a href="#3">3</a></sup>, 1970<a href="#4"><sup>4</sup></a>', '1969[3], 1970[4]'],
  ['1969<sup><a href="#3">[3]</a></sup> <a href="#a">10<sup>8</sup> stars</a>', '1969[3] 10⁸ stars'],
  ['2<sup>nd</sup>, 2<sup>e</sup>, M<sup>c</sup>Donald, $19<sup>.99</sup>', '2nd, 2e, McDonald, $19.99'],
  [
    'PM<sub>2.5</sub>, CO<sub>2e</sub>, SO<sub>4</sub><sup>2−</sup>, Smith<sup>1,2</sup>',
    'PM2.5, CO2e, SO₄²⁻, Smith¹,²',
  ],
])('keeps superscripts of %s readable', (html, expected) => {
  // The adapter changes the parsed tree itself, so `body` is the already converted tree.
  const body = adaptForeignHtml(parseInertHtml(html))
  // The text is read after a second pass over the same tree. A conversion that would alter its own
  // output again, for example by adding a second pair of brackets to `[3]`, fails here.
  expect(adaptForeignHtml(body).textContent).toBe(expected)
})
