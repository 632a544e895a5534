/*
 * Checks which operations are planned for typical edits, and which blocks a patch may contain.
 * Small builders create nodes with predictable ids, and documents as JSON strings. The planning
 * cases run through a helper that computes a patch, applies it, and confirms that no difference
 * remains, before it returns the plan as a short string to compare. The remaining cases pass
 * single blocks to the sanitizer and look at whether it accepts them, and at the copy it returns.
 */
import { describe, expect, it } from 'vitest'
import type { RichTextNode } from '../formats'
import { applyRichTextPatch, computeBlockPatch } from '.'
import { sanitizePatchNode } from './sanitizePatchNode'

/**
 * The prefix has nine characters, which `plan` cuts off again with slice(9): "blk_00000ia" appears
 * as "ia" in the expected plans.
 */
const id = (name: string) => `blk_00000${name}`
/**
 * Without marks, the spread value is 0 and adds no `marks` key.
 */
const text = (text: string, ...marks: object[]) => ({ type: 'text', text, ...(marks.length && { marks }) })
/**
 * The text defaults to the name, so p('a') reads "a". An empty string gives a paragraph without
 * `content`, like an emptied note.
 */
const p = (name: string, content = name, attrs = {}) => ({
  type: 'paragraph',
  attrs: { blockId: id(name), ...attrs },
  ...(content && { content: [text(content)] }),
})

/**
 * One name yields two ids: item('a') is the item ia with the paragraph a. Expected plans show
 * which of them is addressed, as in "replace a" and "delete ia".
 */
const item = (name: string, ...more: object[]) => ({
  type: 'listItem',
  attrs: { blockId: id(`i${name}`) },
  content: [p(name), ...more],
})

/**
 * Lists have no id here, so operations have to find them through their items.
 */
const list = (...content: object[]) => ({ type: 'bulletList', content })
const doc = (...content: object[]) => JSON.stringify({ type: 'doc', content })
const plan = (old: string, next: string) => {
  // Null stands for no patch, whether the change can't be expressed or the input is not a valid
  // document.
  const found = computeBlockPatch(old, next)
  if (!found) return null
  // Attributes with default values are added: the JSON differs, but the document is the same.
  expect(computeBlockPatch(JSON.stringify(applyRichTextPatch(old, found.operations)), next)).toBeNull()
  return `${found.kind}: ${found.operations.map(({ type, blockId }) => `${type} ${blockId.slice(9)}`).join(', ')}`
}

describe('planning a patch', () => {
  const six = ['a', 'b', 'c', 'd', 'e', 'f'].map((name) => p(name))
  const [a, b, c] = six as [object, object, object]

  // Each row has a name, the old and new document, and the expected plan or null.
  it.each([
    ['swapped blocks', doc(a, b, c), doc(a, c, b), 'top-level-structural: move c'],
    ['a new first block', doc(a, b), doc(c, a, b), 'top-level-structural: create c, move c'],
    ['an emptied note', doc(a, b), doc({ type: 'paragraph' }), 'empty-document: delete a, delete b'],
    ['an emptied note whose paragraph has an id', doc(a), doc(p('n', '')), 'top-level-structural: delete a, create n'],
    ['a centred new paragraph', doc(a), doc(a, p('n', 'n', { textAlign: 'center' })), null],
    [
      'several edits in one list',
      doc(list(item('a'), item('b'))),
      doc(list(item('n'), item('b'), item('m'))),
      'list-batch: delete ia, create in, create im',
    ],
    [
      'an item edited, one new',
      doc(list(item('a'))),
      doc(list({ ...item('a'), content: [p('a', 'new')] }, item('n'))),
      'list-batch: replace a, create in',
    ],
    ['an item moved up', doc(list(item('a'), item('b'))), doc(list(item('b'), item('a'))), 'list-hierarchy: move ib'],
    [
      'an item outdented',
      doc(list(item('a', list(item('b'))))),
      doc(list(item('a'), item('b'))),
      'list-hierarchy: move ib',
    ],
    ['the only item of the note removed', doc(list(item('a'))), doc(), null],
    ['the only item of a list removed', doc(a, list(item('x')), b), doc(a, b), 'list-structure: delete ix'],
    ['a block with a duplicate id', doc(a, b, c, p('c', 'x')), doc(a, b, c, p('c', 'y')), null],
    ['invalid JSON', '# Title', '# Titles', null],
  ])('%s', (_, old, next, expected) => expect(plan(old, next)).toBe(expected))

  it('returns no patch for more than 100 operations', () => {
    // Each of the 101 paragraphs keeps its id and changes its text, which takes one operation more
    // than allowed.
    const many = (text: string) => doc(...Array.from({ length: 101 }, (_, index) => p(`n${index}`, text)))
    expect(plan(many('one'), many('two'))).toBeNull()
  })
})

describe('what a patch may carry', () => {
  const link = (href: string) => ({ ...p('a'), content: [text('x', { type: 'link', attrs: { href } })] })
  // The given attributes come last, so a case can replace the default `src`.
  const image = (attrs: object) => ({ ...p('a'), content: [{ type: 'image', attrs: { src: '/a.png', ...attrs } }] })
  const cell = (...content: object[]) => ({ type: 'tableCell', attrs: { colspan: 1, rowspan: 1 }, content })
  // The table carries the id under test, while its cells bring blocks with ids of their own. This
  // allows cases with duplicates inside one block.
  const table = (...cells: object[]) => ({
    type: 'table',
    attrs: { blockId: id('a') },
    content: [{ type: 'tableRow', content: cells }],
  })
  /** Number of two-byte characters in the largest allowed block. */
  const maxCharacters = Math.floor((256_000 - JSON.stringify(p('a', '.')).length + 1) / 2)
  const video = { src: '//x.org/v', originalUrl: './v', platform: 'x', attachmentId: '', size: 0 }
  // `kind` and `mimeType` vary between the cases, and the other attributes stay valid, so a
  // refusal points to these two.
  const film = (kind: string, mimeType: string) => ({
    type: 'video',
    attrs: { blockId: id('a'), ...video, kind, mimeType },
  })

  // The sanitizer is asked for block a each time, so the nodes carry that id, and only null or not
  // null matters. The two size cases sit on either side of the limit: "ä" takes two bytes in
  // UTF-8, so one more character exceeds it.
  it.each<[string, boolean, object]>([
    ['a plain paragraph', true, p('a')],
    ['line height as text', true, p('a', 'a', { lineHeight: '1.5' })],
    ['line height as a number', false, p('a', 'a', { lineHeight: 1.5 })],
    ['an unknown attribute', false, p('a', 'a', { style: 'x' })],
    ['a heading without level', false, { ...p('a'), type: 'heading' }],
    ['bold code', false, { ...p('a'), type: 'codeBlock', content: [text('x', { type: 'bold' })] }],
    ['a link to a block', true, link(`note:x#blk:${id('a')}`)],
    ['a link that runs a script', false, link(' JavaScript:alert(1)')],
    ['a rotated image', true, image({ rotation: '90', width: '200' })],
    ['an image rotated by 45°', false, image({ rotation: 45 })],
    ['an SVG image', false, image({ src: 'data:image/svg+xml;base64,AAAA' })],
    ['a video file', true, film('file', 'video/mp4')],
    ['a video file with another type', false, film('file', 'text/html')],
    ['a video player', true, film('iframe', '')],
    ['a table', true, table(cell(p('b')), cell(p('c')))],
    ['a table with a duplicate id', false, table(cell(p('b')), cell(p('b')))],
    ['a table with a list', false, table(cell(list(item('b'))))],
    ['a footnote', false, { ...p('a'), content: [{ type: 'footnoteReference' }] }],
    ['a block of the maximum size', true, p('a', 'ä'.repeat(maxCharacters))],
    ['a larger block', false, p('a', 'ä'.repeat(maxCharacters + 1))],
  ])('%s: %s', (_, isAllowed, node) => expect(sanitizePatchNode(node, id('a')) !== null).toBe(isAllowed))

  it('returns a normalized copy', () => {
    // The source has spaces around it and the rotation is a string. The copy has a trimmed source
    // and the number 90, while the width stays a string.
    const given = image({ src: ' /a.png ', rotation: '90', width: '200' })
    const clean = sanitizePatchNode(given, id('a')) as RichTextNode
    expect(clean.content?.[0]).toEqual({ type: 'image', attrs: { src: '/a.png', width: '200', rotation: 90 } })
    // The input must keep its spaces, which shows that the sanitizer works on a copy.
    expect(given.content[0]?.attrs.src).toBe(' /a.png ')
  })
})
