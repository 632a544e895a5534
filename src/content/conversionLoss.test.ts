/*
 * Checks the loss report on pairs of texts written by hand and on real conversions between
 * Markdown and rich text. The pairs show what counts as a loss. The conversions must report
 * nothing, except where a loss is expected: letters of lists, indents, line heights and links that
 * aren't allowed.
 */
import { expect, test } from 'vitest'
import { findConversionLoss } from './conversionLoss'
import { buildConvertedNoteContent } from './noteConversion'

const markdown = (content: string) => ({ content, contentFormat: 'markdown' as const })

test.each([
  ['one tea, two tea', 'one tea, two', ['tea'], []],
  ['a **bo**ld word', 'a bold word', [], []],
  ['see [this](https://a.b) and <https://c.d>', 'see this and https://c.d', [], ['a.b']],
  ['[x][1] ![y](/p.png)\n\n[1]: /z', 'x y', [], ['/p.png', '/z']],
  ['10<sup>2</sup> &eacute;t&eacute;', '10² été', [], []],
  ['3. [x] done ^blk_123456', '- done', [], []],
])('finds what is missing between %j and %j', (before, after, words, links) => {
  // `toEqual` ignores undefined keys but not extra ones with a value, so this also proves that no
  // renumbering or layout is reported.
  expect(findConversionLoss(markdown(before), markdown(after))).toEqual({ words, links })
})

test.each([
  '---\ntitle: A\n---\n\nb',
  '> [!warning] **Careful**, see [it](https://a.b)\n> hot [^a]',
  'a\n@[video](/api/attachments/1 "clip")\nb ==c== [^d]\n\n[^d]: e',
  '@[video](https://a.b/watch?v=1 "clip")',
  '| $x|y$ | b |\n| - | - |\n| [c](<https://a.b/x(y>) | <!-- d --> |',
  '| a |\n| - |\n| $x\\|y$ |',
])('finds no loss when %j is converted to rich text and back', (content) => {
  const note = markdown(content)
  const rich = buildConvertedNoteContent(content, '', 'tiptap-json')
  expect(findConversionLoss(note, rich)).toEqual({ words: [], links: [] })
  // Starts from the rich text, not from the original, so that each direction is compared on its
  // own and a loss can be pinned to one step.
  const back = buildConvertedNoteContent(rich.content, '', 'markdown')
  expect(findConversionLoss(rich, back)).toEqual({ words: [], links: [] })
})

test('reports lettered lists that become numbered', () => {
  const list = (type: string) => ({
    type: 'orderedList',
    attrs: { type },
    content: [{ type: 'listItem', content: [{ type: 'paragraph', content: [{ type: 'text', text: 'step' }] }] }],
  })
  // In a table cell, the same list must cause no report: the Markdown has to keep the list type
  // there, so that both counts stay equal.
  const cell = { type: 'tableCell', content: [list('a')] }
  const table = { type: 'table', content: [{ type: 'tableRow', content: [cell] }] }
  const isRenumbered = (...content: object[]) => {
    const rich = { content: JSON.stringify({ type: 'doc', content }), contentFormat: 'tiptap-json' as const }
    return findConversionLoss(rich, buildConvertedNoteContent(rich.content, '', 'markdown')).isRenumbered
  }
  expect([list('a'), list('I'), list('1'), table].map((block) => isRenumbered(block))).toEqual([
    true,
    true,
    undefined,
    undefined,
  ])
})

test('reports lost indents and line heights', () => {
  const block = (attrs: object) => ({ type: 'paragraph', attrs, content: [{ type: 'text', text: 'a' }] })
  const lossOf = (attrs: object) => {
    const content = JSON.stringify({ type: 'doc', content: [block(attrs)] })
    // The source is passed without a format, so it has to be detected from the JSON.
    return findConversionLoss({ content }, buildConvertedNoteContent(content, '', 'markdown')).layout
  }
  expect(
    [
      { indent: 2, lineHeight: '1.5' },
      { indent: 0, lineHeight: null },
    ].map(lossOf),
  ).toEqual([['indent', 'lineHeight'], undefined])
})

test('reports links that rich text does not allow', () => {
  const note = markdown('call [home](javascript:alert) or [Ann](https://a.b)')
  const rich = buildConvertedNoteContent(note.content, '', 'tiptap-json')
  // Only the address is lost: `home` stays as text, and `a.b` stays as a link.
  expect(findConversionLoss(note, rich)).toEqual({ words: [], links: ['javascript:alert'] })
})
