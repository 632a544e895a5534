/*
 * Runs made-up Word markup through the whole paste normalization and checks the resulting lists:
 * numbering, nesting and the recognition of labels. Where only the structure matters, a reduced
 * outline of the HTML is compared instead of the full markup.
 */
import { expect, it } from 'vitest'
import { normalizePastedHtmlForBlocks } from './normalizeHtml'

/**
 * Imitates Word's markup: the level is in the outer `mso-list` style, the label in a nested span
 * that has such a style, too.
 */
const item = (level: number, marker: string, text: string) =>
  `<p class=MsoListParagraph style='text-indent:-18pt;mso-list:l0 level${level} lfo1'><![if !supportLists]><span
  style='mso-list:Ignore'>${marker}<span>&nbsp; </span></span><![endif]>${text}</p>\n`

/**
 * Tags become spaces rather than nothing, so that the texts of neighbouring items stay apart.
 */
const outline = (html: string) =>
  normalizePastedHtmlForBlocks(html)
    .html.replace(/<!--.*?-->|<\/?(?:p|li)\b[^>]*>|\s/g, ' ')
    .replace(/ +/g, ' ')
    .trim()

// "i)" could be 1 or 9. After "h)" the list starts at 8 and has one item, so 9 is expected and the
// letter wins.
it.each([
  ['5 to 7', [item(1, '5.', 'a'), item(1, '6.', 'b'), item(1, '7.', 'c')], '<ol start="5"> a b c </ol>'],
  [
    'after a paragraph in between',
    [item(1, '1.', 'a'), item(1, '2.', 'b'), '<p class=MsoNormal>remark</p>', item(1, '3.', 'c'), item(1, '4.', 'd')],
    '<ol> a b </ol> remark <ol start="3"> c d </ol>',
  ],
  [
    'with nested lists in letters and Roman numerals',
    [item(1, '1.', 'a'), item(2, 'h)', 'b'), item(2, 'i)', 'c'), item(3, 'iv.', 'd'), item(1, '2.', 'e')],
    '<ol> a <ol start="8" type="a"> b c <ol start="4" type="i"> d </ol> </ol> e </ol>',
  ],
  [
    'restarted in the next list',
    [item(1, '1.', 'a'), item(1, '2.', 'b'), item(1, '1.', 'c')],
    '<ol> a b </ol> <ol> c </ol>',
  ],
  ['below a level that was not copied', [item(2, 'b)', 'a'), item(2, 'c)', 'b')], '<ol start="2" type="a"> a b </ol>'],
])('numbered lists from Word keep their numbers: %s', (_, items, expected) => {
  expect(outline(items.join(''))).toBe(expected)
})

// In "第一〇三条" the digits add up as 1, 10 * 1 + 0 = 10, 10 * 10 + 3 = 103. A lone "l" is a bullet,
// but "B." is a number.
it.each([
  ['1、', '<ol>'],
  ['2．', '<ol start="2">'],
  ['（3）', '<ol start="3">'],
  ['④', '<ol start="4">'],
  ['二十三、', '<ol start="23">'],
  ['（十）', '<ol start="10">'],
  ['第一〇三条', '<ol start="103">'],
  ['丙、', '<ol start="3">'],
  ['Step 5:', '<ol start="5">'],
  ['Article IV', '<ol start="4" type="I">'],
  ['B.', '<ol start="2" type="A">'],
  ['l', '<ul>'],
  ['Ø', '<ul>'],
  ['Note:', '<ul> Note:'],
  ['б)', '<ul> б)'],
])('the list label %s', (character, expected) => {
  expect(outline(item(1, character, 'a'))).toBe(`${expected} a </${expected.slice(1, 3)}>`)
})

it('converts lists from Word with all their levels', () => {
  const { html } = normalizePastedHtmlForBlocks(
    `<p class=MsoNormal>Before</p>${item(1, '·', 'a')}${item(2, 'o', 'b')}${item(1, '·', 'c')}${item(1, '1.', 'd')}
    <p class=MsoNormal>Between</p>${item(2, '(a)', 'e')}`,
  )
  // Keeps `<p>` and `<li>`, to check that a nested list is inside its parent's item.
  const lists = html.replace(/<!--.*?-->|\s*\n\s*| class="\w+"/g, '')
  expect(lists).toBe(
    '<p>Before</p><ul><li><p>a</p><ul><li><p>b</p></li></ul></li><li><p>c</p></li></ul><ol><li><p>d</p></li></ol>' +
      '<p>Between</p><ol type="a"><li><p>e</p></li></ol>',
  )
})

// 9 doesn't follow 5, so it starts a new list; 10 follows 9 and stays.
it('keeps explicit item numbers of a web page', () => {
  const list = '<ol><li value="4">a</li><li>b</li><li value="9">c</li><li value="10">d</li></ol>'
  expect(outline(list)).toBe('<ol start="4"> a b </ol><ol start="9"> c d </ol>')
})
