/*
 * Tests the block functions with small texts built by `block` and `page`, which give each
 * paragraph an anchor. Patches are checked in both directions: the planned operation types must
 * match, and applying them must give the new text. The other tests cover hashes, texts that can't
 * be split, rejected patches and headings.
 */
import { expect, test } from 'vitest'
import {
  applyMarkdownBlockPatch,
  computeMarkdownBlockPatch,
  hashMarkdownBlock,
  type MarkdownBlockPatchOperation,
  parseMarkdownBlocks,
  scanMarkdownHeadings,
} from './markdownBlocks'

const block = (id: string, text = `text of ${id}`) => `${text} ^blk_${id}`
const page = (...ids: string[]) => ids.map((id) => block(id)).join('\n\n')
const hash = (text: string) => hashMarkdownBlock(text)

test('hashes UTF-8 with 64-bit FNV-1a, independent of line endings', () => {
  expect(hash('')).toBe('cbf29ce484222325')
  expect(hash('abc')).toBe('e71fa2190541574b')
  // Computes the same hash with one 64-bit integer, to check the carry between the two halves in
  // the implementation. The text has characters of three and four bytes.
  let expected = 0xcbf29ce484222325n
  for (const byte of Buffer.from('笔记 😀 and more\n')) {
    expected = BigInt.asUintN(64, (expected ^ BigInt(byte)) * 0x100000001b3n)
  }
  expect(hash('笔记 😀 and more\r\n')).toBe(expected.toString(16).padStart(16, '0'))
})

test('splits a text into blocks, and removes their anchors and trailing blanks', () => {
  // The code block contains a blank line and a `~~~` line, and neither may end it. Its anchor is
  // on a line of its own, since it can't follow the closing fence.
  const code = '```js\na  \n\n~~~\n```\n^blk_code01'
  const parsed = parseMarkdownBlocks(`# Title ^blk_head01 \n\n${code}\n\n- a\n  b\n  ^blk_list01\n`)
  expect(parsed?.blocks.map(({ blockId, content }) => [blockId, content])).toEqual([
    ['blk_head01', '# Title'],
    ['blk_code01', '```js\na\n\n~~~\n```'],
    ['blk_list01', '- a\n  b'],
  ])
  expect(parsed?.trailingNewline).toBe(true)
})

// Anchors need six characters after `blk_`, so `blk_short` is none. In the last case, an anchor
// inside the code cuts off a block whose fence is never closed.
test.each([
  'no anchor',
  'x ^blk_short',
  'x ^blk_aaaaaa\r\n',
  ' x ^blk_aaaaaa',
  '\nx ^blk_aaaaaa',
  'x ^blk_aaaaaa\n\n',
  'x ^blk_aaaaaa\n ',
  'x ^blk_aaaaaa\ny ^blk_bbbbbb',
  'x ^blk_aaaaaa\n\n\ny ^blk_bbbbbb',
  'x ^blk_aaaaaa\n\ny ^blk_aaaaaa',
  'x ^blk_aaaaaa\n\n^blk_bbbbbb',
  'see ^blk_cccccc there ^blk_aaaaaa',
  '```\ncode ^blk_aaaaaa\n\n```\n^blk_bbbbbb',
])('%j can not be split into blocks', (text) => expect(parseMarkdownBlocks(text)).toBeNull())

test('computes a patch that turns the old text into the new one', () => {
  const old = page('aaaaaa', 'bbbbbb', 'cccccc', 'dddddd')
  // In the last case, `dddddd` is replaced, `bbbbbb` deleted and `new001` inserted after `dddddd`,
  // which gives a, c, d, new001. Moving d and then new001 before a gives the wanted order.
  const cases: [string, string[]][] = [
    [page('bbbbbb', 'aaaaaa', 'cccccc', 'dddddd'), ['move']],
    [page('new001', 'new002', 'aaaaaa', 'bbbbbb', 'cccccc', 'dddddd'), ['insert', 'insert']],
    [page('aaaaaa', 'dddddd'), ['delete', 'delete']],
    [
      [block('dddddd', 'changed'), block('new001'), block('aaaaaa'), block('cccccc')].join('\n\n'),
      ['replace', 'delete', 'insert', 'move', 'move'],
    ],
  ]
  for (const [text, types] of cases) {
    const plan = computeMarkdownBlockPatch(old, text)
    expect(plan?.operations.map(({ type }) => type)).toEqual(types)
    expect(applyMarkdownBlockPatch(old, plan?.operations ?? []).content).toBe(text)
  }
})

test('returns no patch if only a full save is safe', () => {
  // One block more than a patch may have operations, so replacing all of them exceeds the limit.
  const ids = Array.from({ length: 101 }, (_, index) => `many${String(index).padStart(3, '0')}`)
  const changed = ids.map((id) => block(id, 'changed')).join('\n\n')
  // The second pair differs only in the final line break, which no operation can change. In the
  // third, no old block is kept that an insertion could refer to.
  const pairs: [string, string][] = [
    [page('aaaaaa'), page('aaaaaa')],
    [page('aaaaaa'), `${page('aaaaaa')}\n`],
    [page('aaaaaa'), page('bbbbbb')],
    [page('aaaaaa'), ''],
    [page(...ids), changed],
  ]
  for (const [old, text] of pairs) expect(computeMarkdownBlockPatch(old, text)).toBeNull()
})

test('rejects patches that do not match the text, each with its error code', () => {
  const text = page('aaaaaa', 'bbbbbb')
  const expectedHash = hash('text of aaaaaa')
  const a = { blockId: 'blk_aaaaaa', expectedHash }
  // A replaced block that doesn't exist is reported as a hash conflict too. Moving a block next to
  // itself fails with `BLOCK_NOT_FOUND`, because it is taken out before its target is looked up.
  const cases: [MarkdownBlockPatchOperation[], string][] = [
    [[{ type: 'delete', blockId: 'blk_aaaaaa', expectedHash: hash('older') }], 'BLOCK_HASH_CONFLICT'],
    [[{ type: 'replace', blockId: 'blk_gone00', expectedHash, content: block('gone00') }], 'BLOCK_HASH_CONFLICT'],
    [[{ type: 'replace', ...a, content: `${block('aaaaaa')}\n` }], 'INVALID_MARKDOWN_PATCH'],
    [[{ type: 'replace', ...a, content: block('cccccc') }], 'INVALID_MARKDOWN_PATCH'],
    [[{ type: 'move', ...a, targetBlockId: 'blk_aaaaaa', position: 'after' }], 'BLOCK_NOT_FOUND'],
    [
      [
        {
          type: 'insert',
          blockId: 'blk_aaaaaa',
          targetBlockId: 'blk_bbbbbb',
          position: 'after',
          content: block('aaaaaa'),
        },
      ],
      'BLOCK_ID_CONFLICT',
    ],
    [
      [
        { type: 'delete', ...a },
        { type: 'delete', blockId: 'blk_bbbbbb', expectedHash: hash('text of bbbbbb') },
      ],
      'UNSAFE_MARKDOWN_BOUNDARY',
    ],
  ]
  // `toThrow` compares the message, which is the error code.
  for (const [operations, code] of cases) expect(() => applyMarkdownBlockPatch(text, operations)).toThrow(code)
  expect(() => applyMarkdownBlockPatch('plain', [])).toThrow('INVALID_MARKDOWN_DOCUMENT')
})

test('lists headings with their offsets', () => {
  // Covers a CRLF line end, a `#` line in fenced code, an indented heading with closing marks, a
  // `#` without a blank after it, and a heading without text.
  const text = '# One ^blk_0a1b2c3d-1111-4222-8333-444455556666\r\n```\n# code\n```\n  ## Two ##\n#no\n### \n#### Four'
  expect(scanMarkdownHeadings(text)).toEqual([
    { id: 'h-0', level: 1, text: 'One', pos: 0 },
    { id: `h-${text.indexOf('  ##')}`, level: 2, text: 'Two', pos: text.indexOf('  ##') },
    { id: `h-${text.indexOf('####')}`, level: 4, text: 'Four', pos: text.indexOf('####') },
  ])
  expect(scanMarkdownHeadings(text, 3)).toHaveLength(1)
})
