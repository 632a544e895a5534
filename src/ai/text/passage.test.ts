/*
 * Checks that an edit of the text shown to the assistant comes back into a note without other
 * changes. The helpers build a document from JSON, pass a range of it to readNoteForAssistant,
 * edit the text by a callback and put the resulting slice in place of the range. The main test
 * runs this for all passages and several ranges per passage; the others cover rewritten answers,
 * insertion after the text, and reading without a selection.
 */
import { Node, type Slice } from '@tiptap/pm/model'
import { Selection } from '@tiptap/pm/state'
import { Transform } from '@tiptap/pm/transform'
import { expect, it } from 'vitest'
import type { RichTextMark, RichTextNode } from '@/content/formats'
import { getInlineImageSchema } from '@/content/headlessExtensions'
import { readNoteForAssistant } from './passage'

const schema = getInlineImageSchema()
const node = (type: string, attrs: object, ...content: RichTextNode[]) => ({ type, attrs, content }) as RichTextNode
const text = (value: string, ...marks: (string | RichTextMark)[]): RichTextNode => ({
  type: 'text',
  text: value,
  marks: marks.map((mark) => (typeof mark === 'string' ? { type: mark } : mark)),
})

const p = (...content: RichTextNode[]) => node('paragraph', {}, ...content)
/**
 * This mark and `yellow` have no Markdown syntax, so they can't come from the answer's text and
 * have to be restored from the document.
 */
const red = { type: 'textStyle', attrs: { color: '#ef4444', fontSize: '20px' } }
const yellow = { type: 'highlight', attrs: { color: '#fef9c3' } }
/**
 * `rel` and `target` aren't part of a Markdown link either, so the comparison of whole documents
 * shows whether they survive.
 */
const link = (href: string, rel: string) => ({ type: 'link', attrs: { href, rel, target: '_blank' } })
const picture = { type: 'image', attrs: { src: '/api/attachments/1', width: 320, rotation: 90 } }
const cell = (type: string, attrs: object, ...content: RichTextNode[]) => node(type, attrs, p(...content))
const row = (...cells: RichTextNode[]) => node('tableRow', {}, ...cells)

/**
 * `fromJSON` doesn't verify that content is allowed where it stands. `check` throws if a passage
 * breaks the schema, so a wrong fixture fails here and not in a later comparison.
 */
function documentOf(...content: RichTextNode[]): Node {
  const document = Node.fromJSON(schema, { type: 'doc', content })
  document.check()
  return document
}

/**
 * Returns the document position of the first match, or -1. The word must be within a single text
 * node. `descendants` can't be stopped early, hence the test of `found`.
 */
const find = (document: Node, word: string) => {
  let found = -1
  document.descendants((child, at) => {
    if (found < 0 && child.text?.includes(word)) found = at + child.text.indexOf(word)
  })
  return found
}

/**
 * The range is used twice, for reading and for replacing, and must be the same both times. The
 * final `check` detects slices that leave an invalid document.
 */
function replace(document: Node, from: number, to: number, change: (text: string) => string): Node {
  const { selectedText, toSlice } = readNoteForAssistant(document, from, to)
  const slice = toSlice(change(selectedText), 'instead') as Slice
  const { doc } = new Transform(document).replaceRange(from, to, slice)
  doc.check()
  return doc
}

/**
 * Each passage contains "peace" or "和平" once, as the word to change. The rest is what a round trip
 * through Markdown could damage: double spaces, empty paragraphs, column widths, merged cells,
 * link attributes, and text such as "1. Make * peace <b>" that looks like markup but isn't.
 */
const passages: [name: string, ...RichTextNode[]][] = [
  ['colours', p(text('Some '), text('red ', red), text('peace', red, 'bold', 'underline'), text(' and war', yellow))],
  ['a word in two colours', p(text('Some sea', red), text('son', yellow), text(' of peace', 'underline'))],
  ['pictures', p(text('Look'), picture, text(' here for peace ')), p(picture), p(text('end'))],
  [
    'formulas and footnotes',
    p(text('As '), { type: 'mathInline', attrs: { latex: 'x_1^2' } }, text(' is peace'), {
      type: 'footnoteReference',
      attrs: { identifier: '1' },
    }),
    { type: 'mathBlock', attrs: { latex: 'a &= b \\\\\nc' } },
    { type: 'footnoteDefinition', attrs: { identifier: '1', content: 'A note.' } },
  ],
  [
    'a table with widths',
    node(
      'table',
      {},
      row(cell('tableHeader', { colwidth: [120] }, text('Name')), cell('tableHeader', {}, text('What'))),
      row(cell('tableCell', { colwidth: [120] }, text('peace', red)), cell('tableCell', {}, text('a|b'))),
    ),
  ],
  [
    'a merged table',
    p(text('Before '), text('peace', 'italic')),
    node(
      'table',
      {},
      row(cell('tableHeader', { colspan: 2 }, text('Both'))),
      row(cell('tableCell', {}, text('one')), cell('tableCell', {}, text('two'))),
    ),
    p(text('After')),
  ],
  [
    'lists',
    node(
      'taskList',
      {},
      node('taskItem', { checked: true }, p(text('Buy  '), text('milk', 'strike'))),
      node(
        'taskItem',
        { checked: false },
        p(text('Make peace', yellow)),
        node('bulletList', {}, node('listItem', {}, p(text('deep')))),
      ),
    ),
    node('orderedList', { start: 3 }, node('listItem', {}, p(text('three')))),
  ],
  [
    'alignment, empty lines and quotes',
    node('heading', { level: 2, textAlign: 'center' }, text('Title', red)),
    p(),
    node(
      'paragraph',
      { indent: 2, lineHeight: '2' },
      text('1. Make * peace <b> & '),
      { type: 'hardBreak' },
      text('more '),
    ),
    p(),
    p(),
    node('blockquote', {}, p(text('[!tip] Said', 'underline'))),
  ],
  [
    'links and files',
    p(
      text('Read '),
      text(
        'my plan',
        link('note:0a1b2c3d-1111-4222-8333-444455556666', 'noopener noreferrer nofollow sorna-title-alias'),
      ),
      text(' for peace, '),
      text(
        'Plum jam',
        link('note:0a1b2c3d-1111-4222-8333-444455557777', 'noopener noreferrer nofollow sorna-title-auto'),
      ),
      text(' and '),
      text('📎 plan.pdf (1 MB)', link('/api/attachments/2', 'noopener noreferrer')),
    ),
  ],
  [
    '中文与代码',
    p(text('世界需要'), text('和平', red), text('。', 'code')),
    node('codeBlock', { language: 'js' }, text('if (a) {\n\n  b()\n}')),
  ],
]

it.each(passages)('changes one word and nothing else: %s', (_, ...content) => {
  const document = documentOf(...content)
  for (const [before, after] of [
    ['peace', 'CHANGED'],
    ['和平', '安宁'],
  ] as const) {
    // Changes the word in the JSON itself, which leaves all attributes and marks as they were. If
    // the passage doesn't contain the word, nothing is replaced and the test expects an identical
    // document.
    const expected = JSON.parse(JSON.stringify(document).replace(before, after))
    const change = (shown: string) => {
      // The shown text must not reveal HTML, styles or attachment addresses. "Both" is the header
      // of the merged table, so that table must not appear as text. `<b` is allowed because one
      // passage contains it as ordinary text.
      expect(shown).not.toMatch(/<(?!b)|style|attachments|Both|关联笔记|\[\[note:[^|]*\]\]/)
      return shown.replace(before, after)
    }
    // Tries the whole document first, then the text block around the word, and finally the word
    // alone.
    expect(replace(document, 0, document.content.size, change).toJSON()).toEqual(expected)
    const place = find(document, before)
    if (place < 0) continue
    const $place = document.resolve(place)
    expect(replace(document, $place.start(), $place.end(), change).toJSON()).toEqual(expected)
    expect(replace(document, place, place + before.length, change).toJSON()).toEqual(expected)
    // From the middle of one block into another.
    const [first, last] = [Selection.atStart(document).from + 1, Selection.atEnd(document).to]
    // The first range runs from the word to the end, the second from behind the first character to
    // the end of the word, so one or both ends can lie within a block.
    for (const [from, to] of [
      [place, last],
      [first, place + before.length],
    ] as const) {
      // Some ranges can't be replaced, which is a valid result and not a failure.
      if (!readNoteForAssistant(document, from, to).isReplaceable) continue
      expect(replace(document, from, to, change).toJSON()).toEqual(expected)
    }
  }
})

it('handles omitted and rephrased content', () => {
  const document = documentOf(
    p(text('Quiet '), picture, text('peace', red)),
    p(text('gone')),
    node('paragraph', { textAlign: 'right' }, text('Peace is all we need', yellow)),
  )
  const answer = (text: string) => {
    const lines: string[] = []
    // Ignores the shown text and answers with a fixed one. Each block becomes a line with its
    // direct children, where "|" separates nodes: "Peace| is |all| we need" has four because their
    // marks differ.
    replace(document, 0, document.content.size, () => text).forEach((block) => {
      const parts: string[] = []
      block.forEach((part) => void parts.push(part.text ?? part.type.name))
      lines.push(`${block.type.name} ${parts.join('|')}`)
    })
    return lines
  }
  // Images are kept, and removed words stay removed.
  expect(answer('Silence\n\n*Peace* is <u>all</u> we need')).toEqual([
    'paragraph Silence',
    'paragraph image',
    'paragraph Peace| is |all| we need',
  ])
  // The answer uses the placeholder itself, so no separate paragraph with the image is expected.
  // Only the list items are listed, not their content.
  expect(answer('# New\n\n- one\n- ⟦1⟧ two ⟦1⟧')).toEqual(['heading New', 'bulletList listItem|listItem'])
  // Even an empty answer must not delete the image; its position isn't checked.
  expect(answer('')).toEqual(expect.arrayContaining([expect.stringContaining('image')]))
})

it('repeats images and other objects in an answer inserted after the text', () => {
  const document = documentOf(p(text('One '), picture), node('video', { src: 'https://a.b/c.mp4' }))
  const { selectedText, toSlice, readable } = readNoteForAssistant(document, 0, document.content.size)
  expect(readable(selectedText)).toBe('One [Picture]\n\n[Video]')
  // With "behind", the slice is inserted at the end and the original stays, so image and video are
  // expected twice, followed by the paragraph with the new text.
  const slice = toSlice(`${selectedText}\n\n**more**`, 'behind') as Slice
  const { doc } = new Transform(document).replaceRange(document.content.size, document.content.size, slice)
  const names: string[] = []
  doc.descendants(({ type, isText }) => void (isText || names.push(type.name)))
  expect(names).toEqual(['paragraph', 'image', 'video', 'paragraph', 'image', 'video', 'paragraph'])
})

it('uses the whole note without a selection, and knows the text before the caret', () => {
  const document = documentOf(p(text('First')), p(text('Second')))
  const read = (from: number, to: number) => {
    const { selectedText, fullText, textBefore } = readNoteForAssistant(document, from, to)
    return [selectedText, fullText, textBefore()]
  }
  // Position 6 is the end of "First", whose text starts at 1. The second paragraph opens at 7, so
  // "Second" covers 8 to 14.
  expect(read(6, 6)).toEqual(['', 'First\n\nSecond', 'First'])
  expect(read(8, 14)[0]).toBe('Second')
})
