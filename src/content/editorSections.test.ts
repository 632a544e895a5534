/*
 * Splits generated documents into sections, checks their ids and block ranges, and joins them
 * again to get the original text. Invalid input has to give null in both directions.
 */
import { expect, it } from 'vitest'
import { assembleWindowedDocument, buildSubdocumentSections } from './editorSections'

const block = (blockId: string | null, level?: number) => ({
  type: level ? 'heading' : 'paragraph',
  attrs: { blockId, ...(level && { level }) },
})

const document = (...content: object[]) => JSON.stringify({ type: 'doc', content })
const many = (count: number) => Array.from({ length: count }, () => block(null))

// Blocks with null ids name their section by its index. A level 3 heading opens no section. `a/ü`
// becomes `a__`, and its second use gets the index 1 appended.
it.each<[string, string, [id: string, start: number, end: number][]]>([
  [
    'too many blocks',
    document(...many(600)),
    [
      ['section-0', 0, 250],
      ['section-1', 250, 500],
      ['section-2', 500, 600],
    ],
  ],
  [
    'headings of levels 1 and 2',
    document(block('blk_a', 1), block(null), block('blk_b', 3), block('blk_c', 2)),
    [
      ['section-blk_a', 0, 3],
      ['section-blk_c', 3, 4],
    ],
  ],
  [
    'duplicate ids, and ids with special characters',
    document(block('a/ü'), block('a/ü', 1)),
    [
      ['section-a__', 0, 1],
      ['section-a__-1', 1, 2],
    ],
  ],
  ['an empty document', document(), [['section-0', 0, 0]]],
])('splits a note: %s', (_, content, expected) => {
  const sections = buildSubdocumentSections('n', content) ?? []
  expect(sections.map(({ id, startBlock, endBlock }) => [id, startBlock, endBlock])).toEqual(expected)
  // Compares strings, so key order counts too. The empty document's section adds no blocks, not
  // even a comma.
  expect(assembleWindowedDocument(sections.map(({ content }) => content))).toBe(content)
})

it('returns null for invalid documents', () => {
  expect(buildSubdocumentSections('n', '# Title')).toBeNull()
  // The second text has the expected start and end, so only parsing it reveals the stray brace.
  expect(assembleWindowedDocument([document(), '{"type":"doc","content":[}]}'])).toBeNull()
})
