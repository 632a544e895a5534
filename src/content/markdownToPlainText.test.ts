/*
 * Turns Markdown samples into plain text and compares the result with an exact expected string,
 * all through one table-driven test. Many rows mix several kinds of markup, so they also check
 * that the steps don't disturb each other: asterisks in code, URLs, formulas and products must
 * survive while emphasis marks disappear. No row passes a second argument, so a note link without
 * an alias gets the default label.
 */
import { expect, test } from 'vitest'
import { markdownToPlainText } from './markdownToPlainText'

/**
 * A note id in UUID form. The first link in the row that uses it has the alias `a` and becomes
 * `a`; the embedded one has none and becomes the default label.
 */
const id = '0a1b2c3d-1111-4222-8333-444455556666'

test.each([
  ['', ''],
  ['## Title ^blk_0a1b2c3d-1111-4222-8333-444455556666\n\n> said\n> twice', 'Title\n\nsaid\ntwice'],
  ['- [x] done\n  - sub\n* **bold** and _it_\n12. ~~no~~ ==yes==', 'done\nsub\nbold and it\nno yes'],
  ['`a*b*c` and snake_case_name, 2 * 3 * 4, \\*stars\\*', 'a*b*c and snake_case_name, 2 * 3 * 4, *stars*'],
  ['![pic](a.png) [site](https://a.b/c_(d)) <https://x.y> <b>x</b> 1 < 2 > 0', 'pic site https://x.y x 1 < 2 > 0'],
  [`[[note:${id}|a]] ![[note:${id}#blk:blk_1]]`, 'a 关联笔记'],
  ['a\n\n```js\ncode\n```\n\n\nb', 'a\n\nb'],
  ['| a | b |\n| --- | :-: |\n| c | d |', '| a | b |\n\n| c | d |'],
  ['x[^1] $a_1$\n\n* * *\n\n[^1]: note', 'x $a_1$\n\nnote'],
  ['x ^blk_abcdef\ny', 'x\ny'],
  ['@[video](/api/attachments/1 "first steps.mp4")', 'first steps.mp4'],
  ['<table><tr><td><p>Tea</p><p>pot</p></td><td>cup</td></tr></table>\n\na<br>b', 'Tea pot cup\n\na b'],
  ['https://a.org/?d=*e* (www.a.org/_f_)', 'https://a.org/?d=*e* (www.a.org/_f_)'],
  ['- 3\\\\\\*4\n- 5*6\n- 7*8, 火__init__.py', '3\\*4\n5*6\n7*8, 火__init__.py'],
  ['| 2*3 | 4*5 |\n| - | - |\n\n$a\\&b^*$ and $x^*$', '| 2*3 | 4*5 |\n\n$a\\&b^*$ and $x^*$'],
  [
    '2<sup>10</sup> 10<sup>0.5</sup> 2<sup>2<sup>3</sup></sup> H<sub>2</sub>O 2<sup>nd</sup>',
    '2¹⁰ 10^0.5 2^(2³) H₂O 2nd',
  ],
  ['a\n\n<iframe src="https://a.b/embed/1" allow="autoplay"> </iframe>\n\nb', 'a\n\nb'],
  ['Tom &amp; Anna&nbsp;&lt;3 \\&amp; &#42;a&#42;', 'Tom & Anna <3 &amp; *a*'],
])('%j becomes %j', (markdown, text) => expect(markdownToPlainText(markdown)).toBe(text))
