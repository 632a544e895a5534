/*
 * Checks how blocks that links can point to are found in rich text and in Markdown, and how a
 * Markdown block gets its marker. Rich text carries ids in its attributes, while Markdown has them
 * as `^blk_` markers at the end of a block. The last test runs the full cycle: list blocks with
 * derived ids, store one id as a marker, then read it back.
 */
import { expect, test } from 'vitest'
import { stripBlockMarkers } from './blockMarkers'
import {
  addBlockMarker,
  listLinkableBlocks,
  listMarkdownBlocks,
  listRichTextBlocks,
  richTextToPlainText,
} from './noteBlocks'

test('returns one line per text block of rich text, and lists its blocks', () => {
  const text = (value: string) => ({ type: 'text', text: value })
  const paragraph = (blockId: string, ...content: { type: string; text?: string }[]) => ({
    type: 'paragraph',
    attrs: { blockId },
    content,
  })
  // The list item and its paragraph each have an id, so both are listed with the text "c", which
  // appears only once in the plain text. The formula adds a line of text but is not listed, as its
  // id is null.
  const document = {
    type: 'doc' as const,
    content: [
      paragraph('blk_1', text('a'), { type: 'hardBreak' }, text('b')),
      {
        type: 'bulletList',
        content: [{ type: 'listItem', attrs: { blockId: 'blk_2' }, content: [paragraph('blk_3', text('c'))] }],
      },
      { type: 'mathBlock', attrs: { latex: 'x^2', blockId: null } },
    ],
  }
  expect(richTextToPlainText(document)).toBe('a\nb\nc\nx^2')
  expect(listRichTextBlocks(document)).toEqual([
    { blockId: 'blk_1', blockType: 'paragraph', plainText: 'a\nb' },
    { blockId: 'blk_2', blockType: 'listItem', plainText: 'c' },
    { blockId: 'blk_3', blockType: 'paragraph', plainText: 'c' },
  ])
})

test('lists marked blocks of Markdown with their offset', () => {
  // The marker inside the fence is code. The one right after the closing fence belongs to the code
  // block.
  const text =
    'plain\n\none\ntwo **x** ^blk_000001\n\n- a ^blk_000002\n- [ ] b ^blk_000003\n\n```js\n\nx ^blk_nothing\n```\n^blk_000004\n\n## T ^blk_000005'
  const offset = (part: string) => text.indexOf(part)
  expect(listMarkdownBlocks(text)).toEqual([
    { blockId: 'blk_000001', blockType: 'paragraph', plainText: 'one\ntwo x', startOffset: offset('one') },
    { blockId: 'blk_000002', blockType: 'listItem', plainText: 'a', startOffset: offset('- a') },
    { blockId: 'blk_000003', blockType: 'taskItem', plainText: 'b', startOffset: offset('- [') },
    { blockId: 'blk_000004', blockType: 'codeBlock', plainText: '\nx ^blk_nothing', startOffset: offset('```') },
    { blockId: 'blk_000005', blockType: 'heading', plainText: 'T', startOffset: offset('## ') },
  ])
})

test('adds a marker to any Markdown block without changing its text', () => {
  const text =
    '# T\nunder it\n\n---\n\n- a\n  - b\n\n```js\n\nx\n```\ntwice\n\ntwice\n\n| h |\n|---|\n| c |\n\n$$\nx\n$$\n\nold ^blk_000001\n\n```\nopen'
  const blocks = listLinkableBlocks(text, 'note', 100)
  const texts = blocks.map(({ plainText }) => plainText.trim())
  // The rule `---` has no plain text and the last fence never closes, so neither is listed.
  expect(texts).toEqual(['T', 'under it', 'a', 'b', 'x', 'twice', 'twice', '| h |\n|---|\n| c |', '$$\nx\n$$', 'old'])
  expect(new Set(blocks.map(({ blockId }) => blockId)).size).toBe(blocks.length)
  for (const block of blocks) {
    const marked = addBlockMarker(text, 'note', block.blockId) ?? ''
    // Blocks read from markers never have `isUnmarked`. Offsets still match because the marker
    // goes after the block's start.
    const { isUnmarked: _, ...found } = block
    expect(listMarkdownBlocks(marked).find(({ blockId }) => blockId === block.blockId)).toEqual(found)
    if (block.isUnmarked) expect(stripBlockMarkers(marked)).toBe(stripBlockMarkers(text))
    // Adding the marker again changes nothing.
    expect(addBlockMarker(marked, 'note', block.blockId)).toBe(marked)
  }
  const second = blocks.findLast(({ plainText }) => plainText === 'twice')
  // Equal texts are told apart by their count, so the first "twice" stays unmarked.
  expect(addBlockMarker(text, 'note', second?.blockId ?? '')).toContain('twice\n\ntwice ^blk_')
  expect(addBlockMarker('other text', 'note', second?.blockId ?? '')).toBeNull()
})
