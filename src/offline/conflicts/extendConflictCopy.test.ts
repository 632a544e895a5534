/*
 * Checks which text extendConflictCopy appends to a copy when the author's version can't be merged
 * into the note. The first test builds small rich text documents in which equal block ids mark
 * versions of the same line, and compares the result as short drawn strings. The second feeds each
 * Markdown result into the next call while the signed-in user changes, so its steps depend on
 * their order.
 */
import { expect, it } from 'vitest'
import type { RichTextNode } from '@/content/formats'
import { signIn } from '../testBench'
import { countBlocks, extendConflictCopy } from './extendConflictCopy'

/**
 * Plain text gets no `marks` at all: `draw` only tests whether they exist, so an empty array would
 * be drawn as bold.
 */
const text = (text: string, ...marks: string[]): RichTextNode => ({
  type: 'text',
  text,
  ...(marks.length > 0 && { marks: marks.map((type) => ({ type })) }),
})

const block = (type: string, blockId: string | null, ...content: RichTextNode[]): RichTextNode => ({
  type,
  ...(blockId && { attrs: { blockId } }),
  content,
})

const p = (id: string, ...content: (string | RichTextNode)[]) =>
  block('paragraph', id, ...content.map((each) => (typeof each === 'string' ? text(each) : each)))

/**
 * The item and its paragraph need different ids, because blocks are looked up by id in one map,
 * where the second would replace the first.
 */
const item = (id: string, ...content: string[]) => block('listItem', `${id}-item`, p(id, ...content))
const list = (...items: RichTextNode[]) => block('bulletList', null, ...items)
const formula = (latex: string): RichTextNode => ({ type: 'mathBlock', attrs: { blockId: 'm', latex } })
const doc = (...content: RichTextNode[]) => JSON.stringify({ type: 'doc', content })

/** The text of a document: formulas as their source, bold text between asterisks. */
function draw({ type, text = '', marks, attrs, content = [] }: RichTextNode): string {
  if (type === 'text') return marks ? `*${text}*` : text
  // A paragraph's children are pieces of one line, so they are joined directly; the children of
  // other blocks are separated, as in "- one / two".
  const inner = content.map(draw).join(type === 'paragraph' ? '' : ' / ')
  return type === 'bulletList' ? `- ${inner}` : inner || String(attrs?.latex ?? '')
}

// `added` lists the blocks expected after the copy's first one. For "Plan: buy milk today", the
// base "Plan:" would leave three words, but the sent "Plan: buy milk" is fully in the note's line
// and leaves only "today". For "so hathen", the base ends in "ha", which the note has completed to
// "happy", so only "then" is the author's; "wor" is unchanged in the note, so "works" is kept
// whole.
it.each<[string, { base?: string; sent?: string[]; note: string; own: string; added: string[] }]>([
  [
    'a complete sentence, even if the note has some of its words',
    {
      base: doc(p('a', 'We meet.')),
      note: doc(p('a', 'We meet. The cat sat.')),
      own: doc(p('a', 'We meet. The dog ran.')),
      added: ['The dog ran.'],
    },
  ],
  [
    'a complete sentence that ends like an earlier one in the copy',
    {
      base: doc(p('c', 'Ann waters.')),
      sent: [doc(p('c', 'earlier, they say'))],
      note: doc(p('c', 'Ann waters. She paints.')),
      own: doc(p('c', 'Ann waters. He digs, they say')),
      added: ['He digs, they say'],
    },
  ],
  [
    'Chinese text from the first new character',
    {
      base: doc(p('a', '我们')),
      note: doc(p('a', '我们昨天去了公司')),
      own: doc(p('a', '我们今天去学校')),
      added: ['今天去学校'],
    },
  ],
  [
    'nothing that the note has received despite a lost response',
    {
      base: doc(p('a', 'Plan:')),
      sent: [doc(p('a', 'Plan: buy milk'))],
      note: doc(p('a', 'Plan: buy milk and eggs')),
      own: doc(p('a', 'Plan: buy milk today')),
      added: ['today'],
    },
  ],
  [
    'nothing that was added to the copy before, even if it was edited since',
    {
      base: doc(p('a', 'Plan:')),
      sent: [doc(p('c', 'earlier'))],
      note: doc(p('a', 'Plan: eggs')),
      own: doc(p('a', 'Plan: milk'), p('c', 'earlier and later')),
      added: ['milk', 'and later'],
    },
  ],
  [
    'complete words of the author, but no incomplete word of another user',
    {
      base: doc(p('a', 'so ha'), p('b', 'it wor')),
      note: doc(p('a', 'so happy'), p('b', 'it wor too')),
      own: doc(p('a', 'so hathen'), p('b', 'it works')),
      added: ['then', 'works'],
    },
  ],
  [
    'bold text, formulas and new lists unchanged',
    {
      base: doc(p('a', 'x')),
      note: doc(p('a', 'x y')),
      own: doc(p('a', 'x ', text('bold', 'bold'), ' end'), formula('E=mc^2'), list(item('i', 'one'), item('j', 'two'))),
      added: ['*bold* end', 'E=mc^2', '- one / two'],
    },
  ],
  [
    'only the new items of a list',
    {
      base: doc(list(item('i', 'milk'), item('j', 'eggs'))),
      note: doc(list(item('i', 'milk'), item('j', 'eggs white'))),
      own: doc(list(item('i', 'milk'), item('j', 'eggs brown'), item('k', 'salt'))),
      added: ['brown', 'salt'],
    },
  ],
  [
    'no line that only another user has changed',
    {
      base: doc(p('a', 'one'), p('b', 'two')),
      note: doc(p('a', 'one more'), p('b', 'two here')),
      own: doc(p('a', 'one'), p('b', 'two there')),
      added: ['there'],
    },
  ],
  [
    'a word that was sent and is a prefix of another user’s word',
    {
      base: doc(p('a', 'For')),
      sent: [doc(p('a', 'For Ann')), doc(p('a', 'For Ann too'))],
      note: doc(p('a', 'For Anna and Bert')),
      own: doc(p('a', 'For Ann too')),
      added: ['Ann too'],
    },
  ],
  [
    'a line with only new formatting',
    {
      base: doc(p('a', 'Important')),
      sent: [doc(p('a', text('Important', 'bold')))],
      note: doc(p('a', 'Important words')),
      own: doc(p('a', text('Important', 'bold'))),
      added: ['*Important*'],
    },
  ],
  [
    'all text that the note lacks if the merge base is unknown',
    { note: doc(p('a', 'one two')), own: doc(p('a', 'one three'), p('b', 'four')), added: ['three', 'four'] },
  ],
])('keeps %s', (_, { base, sent = [], note, own, added }) => {
  // Cases that use the id "c" refer to this block: a sent "earlier" counts as received because
  // this line contains it, which leaves "and later" of "earlier and later".
  const content = doc(p('c', 'earlier, they say'))
  const copy = { id: 'copy', userId: 'ann', content, contentFormat: 'tiptap-json' } as const
  const unfit = { noteId: 'n1', page: 'page', own, note, mergeBase: { base, sent } }
  const grown = extendConflictCopy(copy, 1, unfit)
  // A null result becomes an empty string, which JSON.parse rejects, so the case fails here.
  const { content: blocks } = JSON.parse(grown?.content ?? '') as { content: RichTextNode[] }
  // `draw` leaves out block ids. The comparison below includes them: they derive from the copy's
  // id, the page and the block, so a repeated call must yield equal ones.
  expect(blocks.map(draw)).toEqual(['earlier, they say', ...added])
  // Sending the same text again adds nothing.
  expect(extendConflictCopy(copy, 1, unfit)).toEqual(grown)
})

it('adds a line with the user name wherever the author changes', () => {
  const add = (copy: string, text: string) => {
    const stored = { id: 'copy', userId: 'ann', content: copy, contentFormat: 'markdown' } as const
    const unfit = { noteId: 'n1', page: 'page', own: text, note: '', mergeBase: { base: '', sent: [] } }
    // Keeps every block the copy has by now, name lines included; a lower count would cut off what
    // earlier rounds appended.
    return extendConflictCopy(stored, countBlocks(stored), unfit)?.content ?? ''
  }
  // Has no name line, so it counts as written by the copy's owner, ann. That is why "on" follows
  // without a name.
  let copy = 'first'
  for (const [writer, words] of [
    ['ann', 'on'],
    ['bert', 'b1'],
    ['bert', 'b2'],
    ['ann', 'end'],
  ] as const) {
    // Must come before `add`, which reads the author's name from the current session.
    signIn(writer)
    copy = add(copy, words)
  }
  // "b2" needs no name, since the last name line is already bert's. "end" needs one although ann
  // owns the copy, because that line takes precedence over the owner.
  expect(copy.split('\n\n')).toEqual(['first', 'on', '**bert:**', 'b1', 'b2', '**ann:**', 'end'])
})
