/*
 * Checks that the plain text of a copy regains the formulas and superscripts that only the HTML
 * beside it still describes. The rows vary the formula markup and its surroundings, such as
 * paragraphs, tables and lists. The last row has text that doesn't match the HTML, and it must
 * come back unchanged.
 */
import { expect, it } from 'vitest'
import { restoreMathInPlainText } from './copiedText'

const power = '<math><msup><mi>e</mi><mi>x</mi></msup></math>'
const root = '<math display="block"><mi>a</mi><mo>=</mo><msqrt><mi>b</mi></msqrt></math>'
/**
 * Contains no text at all: the character shows only in a class name, so the plain text has a gap
 * where `$x$` is expected.
 */
const drawing =
  '<mjx-container><mjx-math><mjx-mi><mjx-c class="mjx-c1D465"></mjx-c></mjx-mi></mjx-math></mjx-container>'

/** HTML and plain text as browsers put them on the clipboard. */
it.each([
  [`<p>So ${power} grows, ${power}.</p>`, 'So \ne\nx\n grows, \ne\nx\n.', 'So $e^{x}$ grows, $e^{x}$.'],
  [`<p>One</p><p>${power} and</p><p>two</p>`, 'One\n\ne\nx\n and\n\ntwo', 'One\n\n$e^{x}$ and\n\ntwo'],
  [`<p>As ${power}th</p>`, 'As \ne\nx\nth', 'As $e^{x}$ th'],
  [`<p>One</p>${root}<p>10<sup>2</sup></p>`, 'One\n\na\n=\nb\n102', 'One\n\n$$\na=\\sqrt{b}\n$$\n\n10²'],
  [
    `<p>So <span class="katex"><span>${power}</span><span aria-hidden="true"><i>e</i><i>x</i></span></span> is</p>`,
    'So \ne\nx\ne\nx\n is',
    'So $e^{x}$ is',
  ],
  [
    '<p>An area <img class="mwe-math-fallback-image-inline" alt="{\\displaystyle \\pi r^{2}}"> is</p>',
    'An area {\\displaystyle \\pi r^{2}} is',
    'An area $\\pi r^{2}$ is',
  ],
  [`<p>Now ${drawing} is, and ${drawing}</p>`, 'Now \n is, and \n\n', 'Now $x$ is, and $x$\n\n'],
  [`<table><tr><td>${power}</td><td>2</td></tr></table>`, 'e\nx\t2', '$e^{x}$\t2'],
  [`<ul><li>${power}</li><li>2</li></ul>`, 'e\nx\t\n2', '$e^{x}$\n2'],
  ['<p>2<sup>2<sup>3</sup></sup> is 2<sup>8</sup></p>', '223 is 28', '2^(2³) is 2⁸'],
  ['<p><img alt="A tree"> 10<sup>2</sup></p>', 'A tree 102', 'A tree 10²'],
  [`<p>another page ${power}</p>`, 'What somebody else wrote', 'What somebody else wrote'],
])('restores superscripts and formulas in the plain text of %s', (html, text, expected) => {
  // A superscript within a superscript has to be written as `2^(2³)`, while a simple one becomes
  // `2⁸`.
  expect(restoreMathInPlainText(text, html)).toBe(expected)
})
