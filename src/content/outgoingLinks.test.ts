/*
 * Checks that links to notes are found with their target and text, both in Markdown made from rich
 * text and in rich-text JSON. Each case runs the list of targets and the list with context on the
 * same content.
 */
import { expect, test } from 'vitest'
import { tiptapJsonToMarkdown } from './contentFormat'
import { listLinkTargets, listOutgoingLinks } from './outgoingLinks'

const noteId = '0a1b2c3d-1111-4222-8333-444455556666'
const marks = [{ type: 'link', attrs: { href: `note:${noteId}` } }]
const words = { type: 'text', text: 'the aim', marks }
const line = { type: 'paragraph', content: [words] }
/**
 * Markdown's own tables can't express a `colspan` of 2, unlike one of 1.
 */
const table = (colspan: number) => ({
  type: 'table',
  content: [{ type: 'tableRow', content: [{ type: 'tableCell', attrs: { colspan }, content: [line] }] }],
})

test.each<[string, object]>([
  ['a line', line],
  ['a centred line', { ...line, attrs: { textAlign: 'center' } }],
  ['a cell', table(1)],
  ['a merged cell', table(2)],
])('finds a link in %s after conversion to Markdown', (_, block) => {
  const markdown = tiptapJsonToMarkdown({ type: 'doc', content: [block] })
  expect(listLinkTargets(markdown, 'markdown')).toEqual([{ noteId, blockId: null }])
  expect(listOutgoingLinks(markdown, 'markdown')).toMatchObject([{ noteId, linkText: 'the aim' }])
  // The same text inside a code block must give no links.
  expect(listLinkTargets(`\`\`\`\n${markdown}\n\`\`\``, 'markdown')).toEqual([])
})

test('finds links in footnotes of rich text', () => {
  // In the JSON these quotation marks are escaped, so the footnote must not end at the first of
  // them.
  const attrs = { identifier: '1', content: `see "[[note:${noteId}|the aim]]"` }
  const content = JSON.stringify({ type: 'doc', content: [{ type: 'footnoteDefinition', attrs }] })
  expect(listLinkTargets(content, 'tiptap-json')).toEqual([{ noteId, blockId: null }])
  expect(listOutgoingLinks(content, 'tiptap-json')).toMatchObject([{ noteId, linkText: 'the aim' }])
})
