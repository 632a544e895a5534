/*
 * Checks that `mergeRichText` combines two users' edits of one base note, and that it reports a
 * conflict where both changed the same text. Small text notations are parsed into documents by
 * `read`, `readLine` and `readFootnotes`, merged, and then written back to text or compared as
 * documents. Table-driven cases pin down single situations, and many of them run with the two
 * versions swapped, because neither user may be favoured. Others feed the merged result back in as
 * the other version, as happens when a save succeeds but its response gets lost. At the end, two
 * tests generate random edits from seeds and follow individually recognizable words through the
 * merge.
 */
import { expect, test } from 'vitest'
import { computeFootnoteOrder, identifierOf } from './footnoteOrder'
import type { RichTextDocument, RichTextMark, RichTextNode } from './formats'
import { getInlineImageSchema } from './headlessExtensions'
import { markOrder } from './mergeBlock'
import { mergeRichText } from './mergeRichText'
import { toCanonicalForm } from './richTextPatch/canonicalForm'

/*
 * Notation for notes in one line: `a:some words / [b:first, c:second [d:below]] / (e:quoted) / --- / {f:1 | g:2; h:3 |
 * i:4}`. The letter before the colon is the block id. `#` before it marks a heading, `x` a completed task. Table cells
 * that start with `>` span two columns, those with `_` two rows.
 */

function read(source: string): RichTextDocument {
  // The position is shared by all the nested functions below. Each of them starts at its own
  // opening character and has to leave `at` behind its closing one, otherwise the caller would
  // read the same character again or stop too early.
  let at = 0
  // Reads blocks until one of the characters in `end`, which it leaves for the caller to consume.
  // The top level passes an empty string, and since that includes no character, reading continues
  // to the end of the source.
  const blocks = (end: string): RichTextNode[] => {
    const found: RichTextNode[] = []
    while (at < source.length && !end.includes(source[at] as string)) {
      const character = source[at] as string
      // Spaces and slashes are both plain separators here, so `a:1 / b:2` gives two blocks, and so
      // does a list that follows a paragraph without any slash, as in `[a:1 [b:2]]`.
      if (character === ' ' || character === '/') at += 1
      else if (character === '[') found.push(list())
      else if (character === '(')
        found.push({ type: 'blockquote', attrs: { blockId: `q${++at}` }, content: blocks(')') }, skip())
      else if (character === '{') found.push(table())
      else if (source.startsWith('---', at)) found.push({ type: 'horizontalRule' }, skip(3))
      else found.push(text())
    }
    // Drops the placeholders with an empty type that `skip` returned.
    return found.filter(({ type }) => type)
  }
  // Moves past closing characters from within the argument list of `push`. Arguments are evaluated
  // from left to right, so the position advances only after the content before it has been read.
  // The returned node exists just to be filtered out.
  const skip = (count = 1) => {
    at += count
    return { type: '' }
  }
  const text = (): RichTextNode => {
    // The text ends at the first character with a meaning in the notation, so it can't contain
    // slashes, brackets, commas, semicolons or pipes. If nothing matches, the fallback has a
    // length of one, which moves the position on and keeps a typo in a test from causing an
    // endless loop.
    const [whole, heading, id, text = ''] = /^(#?)(\w+):([^/[\](){}|;,]*)/.exec(source.slice(at)) ?? ['?']
    at += whole.length
    // An empty line such as `n:` gets no `content` at all, since ProseMirror doesn't allow empty
    // text nodes.
    const content = text.trim() ? { content: [{ type: 'text', text: text.trim() }] } : {}
    return { type: heading ? 'heading' : 'paragraph', attrs: { blockId: id }, ...content }
  }
  const list = (): RichTextNode => {
    const items: RichTextNode[] = []
    // The first item decides for the whole list. `[o a:1]` is a task list because a space follows
    // the letter, whereas `[o:o1]` is a bullet list whose first block has the id `o`.
    const isTasks = /^\[[xo] /.test(source.slice(at))
    do {
      // Consumes the opening bracket in the first round and the comma in later ones.
      at += 1
      while (source[at] === ' ') at += 1
      const checked = source[at] === 'x'
      if (isTasks) at += 1
      const content = blocks(',]')
      // The id of an item comes from its first block: the item of `a:1` is `ia`. It therefore
      // stays the same in every version in which that block still comes first, and an item made
      // from an existing paragraph gets a predictable id.
      const attrs = { blockId: `i${content[0]?.attrs?.blockId}`, ...(isTasks && { checked }) }
      items.push({ type: isTasks ? 'taskItem' : 'listItem', attrs, content })
    } while (source[at] === ',')
    at += 1
    return { type: isTasks ? 'taskList' : 'bulletList', content: items }
  }
  const table = (): RichTextNode => {
    const rows: RichTextNode[] = []
    do {
      const cells: RichTextNode[] = []
      do {
        at += 1
        // These characters have to be taken before the blocks are read. `_` also counts as a word
        // character, so `_a:1` would otherwise become a paragraph with the id `_a`.
        const [characters = ''] = /^[ >_]*/.exec(source.slice(at)) ?? []
        at += characters.length
        // Splitting yields one part more than there are markers, which is exactly the span: no `>`
        // gives 1, and `> a:1` gives a `colspan` of 2.
        const [colspan, rowspan] = ['>', '_'].map((character) => characters.split(character).length)
        cells.push({ type: 'tableCell', attrs: { colspan, rowspan }, content: blocks('|;}') })
      } while (source[at] === '|')
      rows.push({ type: 'tableRow', content: cells })
    } while (source[at] === ';')
    at += 1
    // The id is constant, so the tables in all versions of a case count as the same table. A case
    // can therefore hold only one table.
    return { type: 'table', attrs: { blockId: 'table' }, content: rows }
  }
  return { type: 'doc', content: blocks('') }
}

/**
 * Turns a node back into the notation, but without block ids, so expected results show text and
 * structure only. An empty cell leaves just its separators, which is why a row that starts with
 * one appears as `;  | new` with two spaces.
 */
function write({ type, attrs, content = [], text }: RichTextNode): string {
  if (text !== undefined) return text
  const parts = content.map(write)
  switch (type) {
    case 'heading':
      return `#${parts.join('')}`
    case 'horizontalRule':
      return '---'
    case 'tableCell': {
      const [colspan, rowspan] = [attrs?.colspan ?? 1, attrs?.rowspan ?? 1].map(Number) as [number, number]
      // Reverses the counting in `read`: a `colspan` of 2 is written as one `>`, and a missing
      // span counts as 1.
      return '>'.repeat(colspan - 1) + '_'.repeat(rowspan - 1) + parts.join(' / ')
    }
    case 'blockquote':
      return `(${parts.join(' / ')})`
    case 'bulletList':
    case 'taskList':
      return `[${parts.join(', ')}]`
    case 'taskItem':
      return `${attrs?.checked ? 'x' : 'o'} ${parts.join(' ')}`
    case 'listItem':
      return parts.join(' ')
    case 'table':
      return `{${parts.join('; ')}}`
    case 'tableRow':
      return parts.join(' | ')
    case 'doc':
      return parts.join(' / ')
    default:
      return parts.join('')
  }
}

/**
 * Stands for a conflict in the tables of cases. No note may have this word as its whole text,
 * because a merged result couldn't be told apart from a conflict then.
 */
const conflict = 'clash'

/**
 * Merges and returns either the written result or `conflict`. Every call also checks two rules:
 * after a conflict, `doc` has to be the very object passed as `own`, not a copy, and a merged
 * document has to satisfy the editor's schema, as `check` throws if a node has content that isn't
 * allowed. The versions after `other` are collected into the list of documents that this user has
 * already sent.
 */
function merge(
  base: RichTextDocument,
  own: RichTextDocument,
  other: RichTextDocument,
  ...sent: RichTextDocument[]
): string {
  const { doc, hasConflicts } = mergeRichText(base, own, other, sent)
  if (hasConflicts) {
    expect(doc).toBe(own)
    return conflict
  }
  getInlineImageSchema().nodeFromJSON(doc).check()
  return write(doc)
}

/**
 * Two rows with two columns, used as the base of most table cases. Each cell holds one paragraph
 * with its own id, so cells can be followed when rows or columns are added, removed or merged.
 */
const table = '{a:1 | b:2; c:3 | d:4}'

// Columns: name, base, own version, other version, expected result. A changed block outlives its
// removal by the other user: with `b:2` removed here and changed to `b:two` there, the result is
// `1 / two / 3`, but an unchanged `b:2` would be gone. `null` leaves the exact result open,
// because it may depend on which version is the own one; the checks at the end still apply to it.
test.each([
  ['two paragraphs changed', 'a:1 / b:2 / c:3', 'a:one / b:2 / c:3', 'a:1 / b:2 / c:three', 'one / 2 / three'],
  ['the same paragraph changed', 'a:1 / b:2', 'a:one / b:2', 'a:uno / b:2', conflict],
  ['the same change', 'a:1 / b:2', 'a:one / b:2', 'a:one / b:two', 'one / two'],
  ['removed by one, unchanged by the other', 'a:1 / b:2', 'b:2', 'a:1 / b:two', 'two'],
  ['removed by one, changed by the other', 'a:1 / b:2 / c:3', 'a:1 / c:3', 'a:1 / b:two / c:3', '1 / two / 3'],
  ['both remove a different paragraph', 'a:1 / b:2', 'b:2', 'a:1', ''],
  ['both add at the end', 'a:1', 'a:1 / n:new / m:more', 'a:1 / x:their / y:s', '1 / new / more / their / s'],
  ['a new paragraph after a removed one', 'a:1 / b:2 / c:3', 'a:1 / b:2 / n:new / c:3', 'a:1 / c:3', '1 / new / 3'],
  ['moved by one, changed by the other', 'a:1 / b:2 / c:3', 'b:2 / c:3 / a:1', 'a:one / b:2 / c:3', '2 / 3 / one'],
  [
    'a new line in a moved section',
    '#h:head / a:1 / b:2 / c:3 / d:4 / e:5',
    'c:3 / d:4 / e:5 / #h:head / a:1 / b:2',
    '#h:head / a:1 / n:new / b:2 / c:3 / d:4 / e:5',
    '3 / 4 / 5 / #head / 1 / new / 2',
  ],
  [
    'both move paragraphs in different ways',
    'a:1 / b:2 / c:3 / d:4',
    'b:2 / c:3 / a:1 / d:4',
    'a:1 / d:4 / b:2 / c:3',
    null,
  ],
  ['a heading made of a changed line', 'a:1 / b:2', '#a:1 / b:2', 'a:one / b:2', '#one / 2'],
  ['dividers', 'a:1 / --- / b:2 / --- / c:3', 'a:1 / b:2 / --- / c:3', 'a:1 / --- / n:new / b:2 / --- / c:3', null],
  [
    'a divider between new neighbours',
    'a:1 / --- / b:2',
    'n:new / --- / b:2',
    'a:1 / --- / m:more / b:2',
    'new / --- / more / 2',
  ],
  ['both put in a divider', 'a:1 / b:2', 'a:1 / --- / b:2', 'a:1 / --- / b:two', '1 / --- / two'],
  ['items of a list', '[a:1, b:2, c:3]', '[a:one, b:2, c:3, n:new]', '[a:1, c:three]', '[one, three, new]'],
  ['a removed list with a changed item', 'a:0 / [b:1, c:2]', 'a:0', 'a:0 / [b:1, c:two]', '0 / [two]'],
  ['an item indented, its text changed', '[a:1, b:2]', '[a:1 [b:2]]', '[a:1, b:two]', '[1 [two]]'],
  ['a new item below a removed one', '[a:1 [b:2], c:3]', '[c:3]', '[a:1 [b:2, n:new], c:3]', '[1 [new], 3]'],
  [
    'a list split by one, extended by the other',
    '[a:1, b:2]',
    '[a:1] / n:new / [b:2]',
    '[a:1, b:2, c:3]',
    '[1] / new / [2, 3]',
  ],
  ['a list reversed into paragraphs, and extended', '[a:1, b:2]', 'a:1 / b:2', '[a:1, b:2, c:3]', '1 / 2 / [3]'],
  [
    'a paragraph reversed into an item, and a new one below',
    'a:1 / b:2',
    '[a:1] / b:2',
    'a:1 / n:new / b:2',
    '[1] / new / 2',
  ],
  ['a quote removed by one, extended by the other', '(a:1 / b:2)', 'a:1 / b:2', '(a:1 / b:2 / n:new)', '1 / 2 / new'],
  ['a completed task with changed text', '[o a:1, o b:2]', '[x a:1, o b:2]', '[o a:one, o b:2]', '[x one, o 2]'],
  ['a task completed by one, removed by the other', '[o a:1, o b:2]', '[x a:1, o b:2]', '[o b:2]', '[x 1, o 2]'],
  ['bullets become tasks, one more arrives', '[a:1]', '[o a:1]', '[a:1, b:2]', '[o 1, o 2]'],
  ['cells of a table', table, '{a:one | b:2; c:3 | d:4}', '{a:1 | b:2; c:3 | d:four}', '{one | 2; 3 | four}'],
  ['the same cell', table, '{a:one | b:2; c:3 | d:4}', '{a:uno | b:2; c:3 | d:4}', conflict],
  [
    'a new row and a new column',
    table,
    '{a:1 | b:2; n:new | m:more; c:3 | d:4}',
    '{x:x | a:1 | b:2; y:y | c:3 | d:4}',
    '{x | 1 | 2;  | new | more; y | 3 | 4}',
  ],
  ['a removed row, and a changed cell in another row', table, '{a:1 | b:2}', '{a:one | b:2; c:3 | d:4}', '{one | 2}'],
  ['a removed row with a changed cell', table, '{a:1 | b:2}', '{a:1 | b:2; c:3 | d:four}', '{1 | 2; 3 | four}'],
  ['a removed column', table, '{b:2; d:4}', '{a:1 | b:2; c:3 | d:four}', '{2; four}'],
  [
    'a removed table with a changed cell',
    `${table} / e:5`,
    'e:5',
    '{a:1 | b:2; c:3 | d:four} / e:5',
    '{1 | 2; 3 | four} / 5',
  ],
  [
    'merged cells, and a change in another cell',
    table,
    '{> a:1 / b:2; c:3 | d:4}',
    '{a:1 | b:2; c:3 | d:four}',
    '{>1 / 2; 3 | four}',
  ],
  [
    'merged cells, with changes in both',
    table,
    '{> a:1 / b:2; c:3 | d:4}',
    '{a:one | b:two; c:3 | d:4}',
    '{>one / two; 3 | 4}',
  ],
  [
    'an empty cell merged into another one, and filled',
    '{a:1 | b:; c:3 | d:4}',
    '{_a:1 / c:3 | b:; d:4}',
    '{a:1 | b:; c:3 / n:new | d:4}',
    '{_1 / 3 / new | ; 4}',
  ],
  [
    'the same, with changed text in the other cell',
    '{a: | b:2; c:3 | d:4}',
    '{> b:2; c:3 | d:4}',
    '{a:one | b:2; c:3 | d:4}',
    '{>one / 2; 3 | 4}',
  ],
  [
    'a split cell',
    '{> a:1 / b:2; c:3 | d:4}',
    '{a:1 / b:2 | n:; c:3 | d:4}',
    '{> a:1 / b:two; c:3 | d:4}',
    '{1 / two | ; 3 | 4}',
  ],
  [
    'a new row and column in a table with merged cells',
    '{> a:1; c:3 | d:4}',
    '{> a:1 | n:; c:3 | d:4 | m:new; o: | p: | q:}',
    '{> a:1; c:three | d:4}',
    '{>1 | ; three | 4 | new;  |  | }',
  ],
  [
    'a removed row in a table with merged cells',
    '{> a:1; b:2 | c:3; d:4 | e:5}',
    '{> a:1; d:4 | e:5}',
    '{> a:one; b:2 | c:3; d:4 | e:five}',
    '{>one; 4 | five}',
  ],
  [
    'the same, with a changed cell in the row',
    '{> a:1; b:2 | c:3; d:4 | e:5}',
    '{> a:1; d:4 | e:5}',
    '{> a:1; b:two | c:3; d:4 | e:5}',
    conflict,
  ],
  ['merged cells, and a new row', table, '{> a:1 / b:2; c:3 | d:4}', '{a:1 | b:2; c:3 | d:4; n:new | m:}', conflict],
  [
    'the same cells merged by both',
    table,
    '{> a:1 / b:2; c:3 | d:4}',
    '{> a:1 / b:2; c:3 | d:four}',
    '{>1 / 2; 3 | four}',
  ],
  [
    'two paragraphs merged by one, changed by the other',
    'a:1 / b:two / c:3',
    'a:1two / c:3',
    'a:1 / b:two! / c:3',
    '1two! / 3',
  ],
  ['the same, with a space between them', 'a:1 / b:two words', 'a:1 two words', 'a:one / b:two words', 'one two words'],
  ['several paragraphs joined', 'a:1 / b:two / c:three', 'a:1twothree', 'a:1 / b:two! / c:three!', '1two!three!'],
  ['two list items joined', '[a:1, b:two [c:3]]', '[a:1two [c:3]]', '[a:1, b:two! [c:3]]', '[1two! [3]]'],
  ['a new paragraph between two merged ones', 'a:1 / b:two', 'a:1two', 'a:1 / n:new / b:two!', '1two! / new'],
  ['two paragraphs merged, both users added text at the end', 'a:1 / b:two', 'a:1two?', 'a:1 / b:two!', conflict],
  [
    'a removed paragraph whose short text also ends another word',
    'a:1 / b:a',
    'a:1 banana',
    'a:1 / b:a pear',
    '1 banana / a pear',
  ],
  [
    'a paragraph split by one, extended by the other',
    'a:one two / b:3',
    'a:one / n:two / b:3',
    'a:one two! / b:3',
    'one / two! / 3',
  ],
  [
    'a paragraph split by one, with new text at its start',
    'a:one two / b:3',
    'a:one / n:two / b:3',
    'a:so one two / b:3',
    'so one / two / 3',
  ],
  [
    'a paragraph split by one, merged with the next by the other',
    'a:one two / b:3',
    'a:one / n:two / b:3',
    'a:one two3!',
    'one / two3!',
  ],
  [
    'a paragraph split in two places',
    'a:one two three',
    'a:one / n:two three',
    'a:one two / m:three',
    'one / two / three',
  ],
  [
    'a list item split by one, extended by the other',
    '[a:one two [b:3]]',
    '[a:one, n:two [b:3]]',
    '[a:one two! [b:3]]',
    '[one, two! [3]]',
  ],
  ['a paragraph pasted with a new id', 'a:1 / b:two words', 'n:two words / a:1', 'a:1 / b:two long words', conflict],
])('merges blocks: %s', (_, base, own, other, expected) => {
  const [before, mine, theirs] = [base, own, other].map(read) as [RichTextDocument, RichTextDocument, RichTextDocument]
  const merged = merge(before, mine, theirs)
  if (expected !== null) expect(merged).toBe(expected)
  // With swapped versions, new blocks may come out in another order, for instance when both add
  // lines at the end. So only the sorted pieces have to be equal. This also demands that a
  // conflict in one direction is a conflict in the other.
  expect(merge(before, theirs, mine).split(/[ /]+/).sort()).toEqual(merged.split(/[ /]+/).sort())
  // If one side has changed nothing, the result has to be the other side's version, with nothing
  // moved, restored or left out.
  expect(merge(before, mine, before)).toBe(write(mine))
  expect(merge(before, before, theirs)).toBe(write(theirs))
})

// Here each case has a block that both users changed differently. In the first one, `b` keeps the
// other user's `2 x more`, while `a` and `c` still take the own change from `x` to `y`. The
// versions aren't swapped, since the result depends on whose block is kept. An expected `null`
// means that not even this partial merge is possible.
test.each([
  [
    'a word replaced everywhere',
    'a:1 x / b:2 x / c:3 x',
    'a:1 y / b:2 y / c:3 y',
    'a:1 x / b:2 x more / c:3 x',
    '1 y / 2 x more / 3 y',
  ],
  ['a cell, and its neighbour', table, '{a:one | b:two; c:3 | d:4}', '{a:uno | b:2; c:3 | d:4}', '{uno | two; 3 | 4}'],
  [
    'an item of a list to which both add items',
    '[a:1, b:2]',
    '[a:one, b:2, n:new]',
    '[a:uno, b:2, m:more]',
    '[uno, 2, new, more]',
  ],
  ['a split line', 'a:one two / b:3', 'a:one / n:two? / b:three', 'a:one two! / b:3', 'one / two! / three'],
  ['a line merged with the next one', 'a:1 / b:two / c:3', 'a:1two? / c:three', 'a:1 / b:two! / c:3', '1two! / three'],
  ['text moved to another line', 'a:one two six / b:3', 'a:one / b:two six 3', 'a:one two six more / b:3', null],
  ['a line reversed into a heading', 'a:1 / b:2', '#a:one / b:two', 'a:uno / b:2', null],
])('keeps the conflicting block of the other version and merges all others: %s', (_, base, own, other, expected) => {
  const [before, mine, theirs] = [base, own, other].map(read) as [RichTextDocument, RichTextDocument, RichTextDocument]
  // An expected `null` passes only if the function exists and returns `null`. If it were missing,
  // `rest` would be `undefined`, which `toBe` tells apart from `null`.
  const rest = mergeRichText(before, mine, theirs).mergeOtherBlocks?.()
  expect(rest && write(rest)).toBe(expected)
})

// Columns: name, base, own version, other version, expected result, with `null` for a conflict.
// Symbols around words stand for marks and `|` for a line break. In the third case, bold on `two`
// meets the text `twofold`: the letters appended by the other user stay plain, so the result is
// `*two*fold`.
test.each([
  ['a word', 'one two', '*one* two', 'one two more', '*one* two more'],
  ['a line with new text in its middle', 'one two', '*one two*', 'one and two', '*one* and* two*'],
  ['a word with letters appended', 'one two', 'one *two*', 'one twofold', 'one *two*fold'],
  ['a removed word', 'one two six', 'one *two* six', 'one six!', 'one six!'],
  ['new text with formatting', 'one two', '*one* two', 'one two _more_', '*one* two _more_'],
  ['removed formatting', '*one* two', 'one two', '*one* two more', 'one two more'],
  ['formatting by both', 'one two', '*one* two', '_one two_', '^one^_ two_'],
  ['code and a color', 'one two', '`one` two', '~one~ two more', '#one# two more'],
  ['a link, and a line break after it', 'one two', '[one] two', 'one two|', '[one] two|'],
  ['text by both', 'one two', '*one* two more', 'one two!', null],
])('merges formatting with text changes in the same line: %s', (_, ...texts) => {
  // `^` and `#` stand for two marks on the same text, as they arise when each user formats the
  // same word. `toEqual` compares arrays in order, so the marks have to come out in one fixed
  // order, no matter whose formatting was merged into whose.
  const marksBySymbol: Record<string, RichTextMark[]> = {
    '*': [{ type: 'bold' }],
    _: [{ type: 'italic' }],
    '^': [{ type: 'bold' }, { type: 'italic' }],
    '`': [{ type: 'code' }],
    '~': [{ type: 'textStyle', attrs: { color: 'red', fontSize: null } }],
    '#': [{ type: 'textStyle', attrs: { color: 'red', fontSize: null } }, { type: 'code' }],
    '[': [{ type: 'link', attrs: { href: 'https://example.com' } }],
  }
  const line = (text: string): RichTextDocument => {
    // Tries formatted text first, then a plain run, then a line break. The closing symbol isn't
    // compared with the opening one, so formatted parts can't be nested. Plain text has no
    // captured group and falls back to the whole match.
    const content = [...text.matchAll(/([*_^`~#[])(.*?)[*_^`~#\]]|[^*_^`~#[|]+|\|/g)].map(([all, character, text]) =>
      all === '|'
        ? { type: 'hardBreak' }
        : { type: 'text', ...(character && { marks: marksBySymbol[character] }), text: text ?? all },
    )
    // The block id is the same in all versions, so the merge has to work within a single line
    // instead of treating the texts as separate paragraphs.
    return toCanonicalForm({ type: 'doc', content: [{ type: 'paragraph', attrs: { blockId: 'a' }, content }] })
  }
  const [base, own, other, expected] = texts.map((text) => text && line(text)) as [
    RichTextDocument,
    RichTextDocument,
    RichTextDocument,
    RichTextDocument | null,
  ]
  // Both directions have to give an equal document, not just the same words: within one line, the
  // order of the text and its marks must not depend on who saves first.
  for (const [mine, theirs] of [
    [own, other],
    [other, own],
  ] as const) {
    const { doc, hasConflicts } = mergeRichText(base, mine, theirs)
    expect(hasConflicts ? null : doc).toEqual(expected)
    if (!expected) continue
    getInlineImageSchema().nodeFromJSON(doc).check()
    // The response to the first save was lost, and the user has continued typing.
    expect(mergeRichText(base, mine, doc, [mine]).doc).toEqual(doc)
  }
})

/** Notation: lines of `readLine`, then the footnotes: `one^1 / two^2 // first, second`. */
function readFootnotes(source: string): RichTextDocument {
  // Without ` // ` there are no notes. Splitting the empty string still yields one empty part,
  // which has no identifier and is dropped below. `1:` on the other hand has an identifier and
  // becomes a footnote without text.
  const [lines = '', notes = ''] = source.split(' // ')
  const text = lines.split(' / ').flatMap((line, at) => {
    const [paragraph] = readLine(line).content as [RichTextNode]
    // `readLine` gives each paragraph the id `a`, so the ids are replaced by the position of the
    // line. Lines thus correspond by position across versions, and a case can't insert or remove a
    // line before others without changing what they are compared with.
    return { ...paragraph, attrs: { ...paragraph.attrs, blockId: `line${at}` } }
  })
  const content = notes.split(', ').flatMap((note) => {
    const [identifier, text = ''] = note.split(':')
    return identifier ? { type: 'footnoteDefinition', attrs: { identifier, content: text } } : []
  })
  return { type: 'doc', content: [...text, ...content] }
}

/** Replaces references with the text of their footnote, and adds the number of footnotes. */
function writeFootnotes({ content = [] }: RichTextDocument): string {
  // Looks notes up by identifier but writes only their text, so a case doesn't depend on the
  // numbers chosen by the merge. The count at the end reveals definitions that were duplicated or
  // that no reference uses, and a reference without a definition shows up as `(undefined)`.
  const notes = content.filter(({ type }) => type === 'footnoteDefinition').map(({ attrs }) => attrs)
  const noteOf = (identifier: unknown) => notes.find((note) => note?.identifier === identifier)?.content
  const lines = content.filter(({ type }) => type === 'paragraph')
  const texts = lines.map((line) => line.content?.map(({ text, attrs }) => text ?? `(${noteOf(attrs?.identifier)})`))
  return `${texts.map((text) => text?.join('')).join(' / ')} // ${notes.length}`
}

// The same number means the same footnote only if the base already has it. When both users add a
// `^1`, the result has two notes: `a(of a) / b(of b) // 2`. When both add a reference to the
// existing note 1, there is still one, and all three references show its new text.
test.each([
  ['both add one', 'a / b', 'a / b^1 // 1:of b', 'a^1 / b // 1:of a', 'a(of a) / b(of b) // 2'],
  ['both add an empty one', 'a / b', 'a / b^1 // 1:', 'a^1 / b // 1:', 'a() / b() // 2'],
  [
    'beside an earlier one',
    'a^1 / b / c / d // 1:old',
    'a^1 / b^2 / c^3 / d // 1:old, 2:of b, 3:of c',
    'a^1 / b / c / d^2 // 1:old, 2:of d',
    'a(old) / b(of b) / c(of c) / d(of d) // 4',
  ],
  [
    'one that the server has renumbered',
    'a / b',
    'a / b^1 // 1:of b',
    'a^1 / b^2 // 1:of a, 2:',
    'a(of a) / b(of b) // 2',
  ],
  [
    'one renumbered while its user types it',
    'a / b^1 // 1:',
    'a / b^1 // 1:of b',
    'a^1 / b^2 // 1:of a, 2:',
    'a(of a) / b(of b) // 2',
  ],
  [
    'one before another one in the same line',
    'a^1 / b // 1:old',
    'a^1 / b // 1:older',
    '^2a^1 / b // 2:new, 1:old',
    '(new)a(older) / b // 2',
  ],
  [
    'other references to an old one',
    'a^1 / b / c // 1:old',
    'a^1 / b^1 / c // 1:old',
    'a^1 / b / c^1 // 1:new',
    'a(new) / b(new) / c(new) // 1',
  ],
  [
    'in a line that the other user extends',
    'a fact here / b',
    'a fact^1 here / b // 1:of a',
    'a fact here and there / b^1 // 1:of b',
    'a fact(of a) here and there / b(of b) // 2',
  ],
])('keeps two new footnotes with the same number apart: %s', (_, ...texts) => {
  // Takes the expected text off the end, so that the remaining three are the documents to read.
  const expected = texts.pop()
  const [base, own, other] = texts.map(readFootnotes) as [RichTextDocument, RichTextDocument, RichTextDocument]
  for (const [mine, theirs] of [
    [own, other],
    [other, own],
  ] as const) {
    const { doc, hasConflicts } = mergeRichText(base, mine, theirs)
    expect(hasConflicts ? conflict : writeFootnotes(doc)).toBe(expected)
    const notes = doc.content?.filter(({ type }) => type === 'footnoteDefinition').map(identifierOf)
    // The definitions have to be the same identifiers in the same sequence as the keys from
    // `computeFootnoteOrder`. A wrong order fails, and so does a definition that is missing or
    // left over.
    expect(notes).toEqual([...computeFootnoteOrder(doc).keys()])
    // The response to the first save was lost.
    expect(mergeRichText(base, mine, doc).doc).toEqual(doc)
  }
})

/** Notation: `$x$` is a formula, `<9>` an image with that width, `^1` a footnote reference. */
function readLine(text: string): RichTextDocument {
  // A reference consists of one digit only, so `^12` would be reference 1 followed by the text
  // `2`. Formulas, images and references become nodes of their own between the pieces of text,
  // which is how the cases place them in the middle of a line.
  const content = [...text.matchAll(/\$(.*?)\$|<(.*?)>|\^(\d)|[^$<^]+/g)].map(([text, latex, width, identifier]) => {
    if (latex) return { type: 'mathInline', attrs: { latex } }
    if (width) return { type: 'image', attrs: { src: 'a.png', width: Number(width) } }
    return identifier ? { type: 'footnoteReference', attrs: { identifier } } : { type: 'text', text }
  })
  return toCanonicalForm({ type: 'doc', content: [{ type: 'paragraph', attrs: { blockId: 'a' }, content }] })
}

// `null` marks a conflict. Distance matters: changing `foo` and `here` in `foo is not here`
// merges, but changing the neighbours `big` and `dog` doesn't. Two plain insertions conflict even
// at opposite ends of the line, whereas a correction of existing words merges with text added
// further on. A replaced word also conflicts if the other user extends that word or types right
// after it.
test.each([
  ['a larger picture', '<9>one', '<12>one', '<9>one two', '<12>one two'],
  ['a larger picture, and words right before it', 'one<9>', 'one<12>', 'one two<9>', 'one two<12>'],
  ['a removed formula', 'so $x$ is', 'so $x+1$ is', 'so it is', null],
  ['the same formula', 'so $x$ is', 'so $x+1$ is', 'so $x+2$ is', null],
  ['two formulas', 'so $x$ is $y$', 'so $x+1$ is $y$', 'so $x$ is $y+1$', 'so $x+1$ is $y+1$'],
  ['a word', 'foo starts here', 'bar starts here', 'foo starts here and goes on', 'bar starts here and goes on'],
  [
    'all occurrences of a word',
    'foo and foo or so',
    'bar and bar or so',
    'foo and foo or so on',
    'bar and bar or so on',
  ],
  ['part of a word', 'teh cat is here', 'the cat is here', 'teh cat is here now', 'the cat is here now'],
  ['different words', 'foo is not here', 'bar is not here', 'foo is not there', 'bar is not there'],
  ['a new formula', 'one two three', 'one$x$ two three', 'one two three four', 'one$x$ two three four'],
  ['a new formula where the other writes', 'one two', 'one two$x$', 'one two three', null],
  ['neighbouring words', 'a big dog', 'a small dog', 'a big cat', null],
  ['a word after which the other user types', 'here is foo', 'here is bar', 'here is foo and more', null],
  ['a word that the other user extends', 'here foo is', 'here bar is', 'here food is', null],
  ['insertions by both in different places', 'one two three', 'so one two three', 'one two three four', null],
  ['a word that the other user removes', 'one two three four', 'one 2 three four', 'one four', null],
])('merges corrections with text that the other user adds to the same line: %s', (_, ...texts) => {
  const [base, own, other, expected] = texts.map((text) => text && readLine(text)) as [
    RichTextDocument,
    RichTextDocument,
    RichTextDocument,
    RichTextDocument | null,
  ]
  for (const [mine, theirs] of [
    [own, other],
    [other, own],
  ] as const) {
    const { doc, hasConflicts } = mergeRichText(base, mine, theirs)
    expect(hasConflicts ? null : doc).toEqual(expected)
    if (!expected) continue
    // The response to the first save was lost, and the user has continued typing.
    expect(mergeRichText(base, mine, doc, [mine]).doc).toEqual(doc)
  }
})

// ProseMirror ranks marks by their order in the schema. `markOrder` is a separate list, so adding,
// removing or reordering marks in the extensions fails here until the list is adapted.
test('uses the same order of marks as the editor', () => {
  expect(Object.keys(getInlineImageSchema().marks)).toEqual(markOrder)
})

test('recognizes text that this user has already sent', () => {
  const [base, own, other, sent] = [
    'a:1 / b:2',
    'a:one more / b:2',
    'a:one / n:new / b:two',
    'a:one / n:new / b:2',
  ].map(read) as [RichTextDocument, RichTextDocument, RichTextDocument, RichTextDocument]
  // Both versions differ from the base in `a`, so this is a conflict at first. With `sent`, `one`
  // is recognized as this user's earlier text, which has merely grown to `one more`. The line
  // `n:new` was sent as well and is missing from `own`, so it counts as removed by this user
  // instead of added by the other one.
  expect(merge(base, own, other)).toBe(conflict)
  expect(merge(base, own, other, sent)).toBe('one more / two')

  // Another user has corrected a word since.
  const lines = ['a:foo here', 'a:foo here and there', 'a:bar here and', 'a:foo here and'].map(read)
  // The array holds four documents although the type names three: the spread passes the last one
  // on as a sent version. Compared with `foo here and`, this user added `there` and the other one
  // replaced `foo`, hence `bar here and there`.
  expect(merge(...(lines as [RichTextDocument, RichTextDocument, RichTextDocument]))).toBe('bar here and there')

  // Another user has joined the line with the next one since.
  const texts = ['a:1 / b:two', 'a:1 more and more / b:two', 'a:1 moretwo', 'a:1 more / b:two'].map(read)
  // The fourth document is again the sent version. `and more` is added after `1 more`, and the
  // `two` that the other user joined to the line stays behind it.
  expect(merge(...(texts as [RichTextDocument, RichTextDocument, RichTextDocument]))).toBe('1 more and moretwo')
})

// Columns: name, earlier version, base, own version, other version, expected result. The base was
// saved between cutting and pasting and lacks the block, so by the base alone both users seem to
// have added it. Only the earlier version shows that `two` became `two!` on one side and was
// merely moved on the other. The new text then goes to the new place, as in `1 / 3 / two!`. If
// both changed the text since, it remains a conflict.
test.each([
  ['a paragraph', 'a:1 / b:two / c:3', 'a:1 / c:3', 'a:1 / c:3 / b:two', 'a:1 / b:two! / c:3', '1 / 3 / two!'],
  [
    'an empty line in its old place',
    'a:1 / b:two / c:3',
    'a:1 / n: / c:3',
    'a:1 / n: / c:3 / b:two',
    'a:1 / n: / b:two! / c:3',
    '1 /  / 3 / two!',
  ],
  [
    'several paragraphs, including the first',
    'a:1 / b:two / c:3 / d:4',
    'd:4',
    'd:4 / a:1 / b:two / c:3',
    'b:two! / d:4',
    '4 / 1 / two! / 3',
  ],
  [
    'an item of a list',
    'a:0 / [b:1, c:two, d:3] / e:4',
    'a:0 / [b:1, d:3] / e:4',
    'a:0 / [b:1, d:3, c:two] / e:4',
    'a:0 / [b:1, c:two!, d:3] / e:4',
    '0 / [1, 3, two!] / 4',
  ],
  [
    'a whole list',
    'a:0 / [b:1, c:two] / d:3',
    'a:0 / d:3',
    'a:0 / d:3 / [b:1, c:two]',
    'a:0 / [c:two!] / d:3',
    '0 / 3 / [1, two!]',
  ],
  ['a paragraph changed by both', 'a:1 / b:two', 'a:1', 'b:one / a:1', 'a:1 / b:two!', conflict],
  ['a paragraph pasted at its old position', 'a:1 / b:two', 'a:1', 'a:1 / b:two', 'a:1 / b:two!', '1 / two!'],
])('merges text changes into a block that was cut, saved, and pasted elsewhere: %s', (_, ...texts) => {
  const expected = texts.pop()
  const [earlier, base, own, other] = texts.map(read) as [
    RichTextDocument,
    RichTextDocument,
    RichTextDocument,
    RichTextDocument,
  ]
  for (const [mine, theirs] of [
    [own, other],
    [other, own],
  ] as const) {
    // The earlier versions are passed as a function that returns them from old to new. Nothing
    // counts as sent here, so the empty list just fills the position before it.
    const { doc, hasConflicts } = mergeRichText(base, mine, theirs, [], () => [earlier, base])
    expect(hasConflicts ? conflict : write(doc)).toBe(expected)
  }
})

/** Changes a note at random, as users do. Each inserted word is unique. */
function change(document: RichTextDocument, random: (below: number) => number, mark: string): RichTextDocument {
  // Both users start from the same note, so each of them needs a deep copy. Editing the base
  // itself would let the changes of one user leak into the version of the other.
  const next = structuredClone(document)
  let count = 0
  const word = () => `${mark}${++count}`
  // Shares the counter with `word`, so no number is used twice within a call, and `mark` keeps the
  // two users apart. New ids never look like the single letters of the existing blocks.
  const id = () => `${mark}id${++count}`
  const paragraph = (text = `${word()} ${word()}`): RichTextNode => ({
    type: 'paragraph',
    attrs: { blockId: id() },
    content: [{ type: 'text', text }],
  })
  // Lists every block that a step may pick, at any depth. Rows and cells are left out, so a table
  // keeps its shape, but the paragraphs within its cells are included. It has to be called again
  // after each change, because the indexes go stale.
  const positions = (node: RichTextNode = next): { parent: RichTextNode; at: number }[] =>
    (node.content ?? []).flatMap((child, index) =>
      child.type === 'text'
        ? []
        : [
            ...(node.type.startsWith('table') && node.type !== 'tableCell' ? [] : [{ parent: node, at: index }]),
            ...positions(child),
          ],
    )
  const pick = <T>(items: T[]) => items[random(items.length)]
  const isList = ({ type }: RichTextNode) => type.endsWith('List')
  const textOf = (node: RichTextNode) => node.content?.[0]?.text ?? ''
  const takeOut = ({ parent, at }: { parent: RichTextNode; at: number }) =>
    (parent.content ?? []).splice(at, 1)[0] as RichTextNode
  /** Editors don't allow removals that would violate the schema. */
  const mayLeave = ({ parent, at }: { parent: RichTextNode; at: number }) =>
    (parent.content?.length ?? 0) > 1 && !(parent.type === 'listItem' && at === 0)

  // The limit is drawn anew before every step, so there are one to four steps and long sequences
  // are rare: the fourth is reached with a chance of about 3/4 · 1/2 · 1/4, or 3 in 32. A step
  // whose kind doesn't suit the chosen block changes nothing.
  for (let step = 0; step < 1 + random(4); step += 1) {
    const place = pick(positions()) as { parent: RichTextNode; at: number }
    const siblings = place.parent.content as RichTextNode[]
    const node = siblings[place.at] as RichTextNode
    const isText = node.type === 'paragraph'
    const kind = random(9)
    if (kind <= 1 && isText) {
      const words = textOf(node).split(' ').filter(Boolean)
      // Inserts a new word at any position, the end included, and in half of the cases replaces
      // the word that was there.
      words.splice(random(words.length + 1), random(2), word())
      node.content = [{ type: 'text', text: words.join(' ') }]
    } else if (kind === 2) {
      siblings.splice(
        place.at + 1,
        0,
        isList(place.parent) ? { type: 'listItem', attrs: { blockId: id() }, content: [paragraph()] } : paragraph(),
      )
    } else if (kind === 3 && mayLeave(place)) {
      takeOut(place)
    } else if (kind === 4 && mayLeave(place)) {
      takeOut(place)
      // The targets are collected after the removal, so a block can't end up inside itself. Items
      // only go into lists, and other blocks only outside of them. The block is put behind its
      // target, so the line that starts a list item stays first.
      const targets = positions().filter(({ parent }) => isList(parent) === (node.type === 'listItem'))
      const target = pick(targets) ?? place
      target.parent.content?.splice(target.at + 1, 0, node)
    } else if (kind === 5 && isText && textOf(node).includes(' ')) {
      // The first word keeps the old id and the rest moves to a block with a new one, so a merge
      // has to recognize the text itself to follow it.
      const [first = '', ...rest] = textOf(node).split(' ')
      node.content = [{ type: 'text', text: first }]
      siblings.splice(place.at + 1, 0, paragraph(rest.join(' ')))
    } else if (kind === 6 && isText && siblings[place.at + 1]?.type === 'paragraph') {
      // Joining without a space creates runs such as `a3b1`, which `wordsIn` takes apart again.
      const text = [textOf(node), textOf(siblings[place.at + 1] as RichTextNode)].join(random(2) ? ' ' : '').trim()
      if (text) node.content = [{ type: 'text', text }]
      siblings.splice(place.at + 1, 1)
    } else if (kind === 8 && isList(place.parent) && siblings[place.at + 1]) {
      // Simulates Backspace at the start of the next item.
      const last = node.content?.at(-1)
      const [line, ...below] = siblings[place.at + 1]?.content ?? []
      // Only two adjoining lines can be joined. If the item ends with a nested list, for example,
      // the step is skipped.
      if (last?.type !== 'paragraph' || line?.type !== 'paragraph') continue
      const text = textOf(last) + textOf(line)
      if (text) last.content = [{ type: 'text', text }]
      // Blocks below the joined line move along. Joining `d` to `c` in `longNote` puts the nested
      // list with `e` and `f` below `c`, so no word gets lost by the simulated edit itself.
      node.content?.push(...below)
      siblings.splice(place.at + 1, 1)
    } else if (kind === 7 && isText && !isList(place.parent)) {
      siblings[place.at] = {
        type: 'bulletList',
        content: [{ type: 'listItem', attrs: { blockId: id() }, content: [node] }],
      }
      // A list item has to start with a paragraph. If its first line has just become a list, a new
      // paragraph goes before it.
      if (place.parent.type === 'listItem' && place.at === 0) siblings.unshift(paragraph())
    }
  }
  return next
}

/**
 * Each word occurs only once and carries the letter of its block, so a lost or duplicated word can
 * be traced to its origin. The note has bullet lists but no tasks, as `change` inserts only plain
 * list items.
 */
const longNote = read(
  [
    'a:a1 a2 a3 / b:b1 b2 b3 / --- / [c:c1 c2 c3, d:d1 d2 d3 [e:e1 e2 e3, f:f1 f2 f3], g:g1 g2 g3]',
    '(h:h1 h2 h3 / i:i1 i2 i3) / --- / {j:j1 j2 | k:k1 k2; l:l1 l2 | m:m1 m2} / n:n1 n2 n3 / [o:o1 o2 o3] / p:p1 p2',
  ].join(' / '),
)

/** Also separates words of lines that were joined without a space. */
const wordsIn = (text: string): string[] => text.match(/[a-z]+\d+/g) ?? []

/**
 * A linear congruential generator: the same seed always gives the same edits, so a failure can be
 * repeated. `Math.imul` keeps the low 32 bits exact, which an ordinary product beyond 2^53 would
 * not. The mask leaves 31 bits, so the quotient stays below 1 and the result below `below`. Seed 1
 * first gives 1103527590, or about 0.514, so `random(4)` returns 2.
 */
function createRandom(seed: number): (below: number) => number {
  let state = seed
  return (below) => {
    state = (Math.imul(state, 1103515245) + 12345) & 0x7fffffff
    return Math.floor((state / 0x80000000) * below)
  }
}

test('never loses, duplicates or restores a word, for random changes of two users', () => {
  const base = longNote
  // The top-level blocks of the base in serialized form, to find out later which of them the other
  // user left untouched.
  const old = new Set(base.content?.map((node) => JSON.stringify(node)))
  let mergeCount = 0
  for (let seed = 1; seed <= 1500; seed += 1) {
    const random = createRandom(seed)
    const own = change(base, random, 'own')
    const other = change(base, random, 'other')
    const merged = merge(base, own, other)
    const reversed = merge(base, other, own)
    // Shown when an assertion fails. The seed comes first, as it is enough to reproduce both
    // versions.
    const details = [seed, write(own), write(other), merged, reversed].join('\n')
    expect(merged === conflict, details).toBe(reversed === conflict)
    if (merged === conflict) continue
    mergeCount += 1

    const words = wordsIn(merged)
    expect(new Set(words).size, details).toBe(words.length)
    expect(wordsIn(reversed).sort(), details).toEqual([...words].sort())
    const [mine, theirs] = [own, other].map((text) => new Set(wordsIn(write(text)))) as [Set<string>, Set<string>]
    // Words that must survive: those written by either user, and those of the base that both still
    // have. A word removed by only one user isn't required, nor is it forbidden here. The pattern
    // needs more than the initial `o`, because the base has words like `o1`.
    const written = [...mine, ...theirs].filter(
      (word) => /^o(wn|ther)/.test(word) || (mine.has(word) && theirs.has(word)),
    )
    expect(words, details).toEqual(expect.arrayContaining(written))
    // Forbids the return of removed words, but only for top-level blocks that the other user left
    // as they were. In a block that the other user changed, a removed word may come back together
    // with that change.
    const leftAlone = other.content?.filter((node) => old.has(JSON.stringify(node))).map(write) ?? []
    const removed = leftAlone.flatMap(wordsIn).filter((word) => !mine.has(word))
    expect(
      removed.filter((word) => words.includes(word)),
      details,
    ).toEqual([])

    // The response was lost: the server has the merged text, and the client sends its version again.
    const again = wordsIn(merge(base, own, mergeRichText(base, own, other).doc))
    // This also rules out a conflict on the second attempt: `clash` has no digits, so `wordsIn`
    // would find nothing in it.
    expect(again, details).toEqual(expect.arrayContaining(written))
    expect(new Set(again).size, details).toBe(again.length)
  }
  // Conflicts skip the checks above, so a merge that gave up every time would pass them all. More
  // than 900 of the 1500 seeds have to merge.
  expect(mergeCount).toBeGreaterThan(900)
})

test('never loses or duplicates a word of the other user if both edit the same lines', () => {
  // Returns a copy in which `word` is appended to the block with this id. If the random changes
  // have removed that block, the copy has the same content as before.
  const withWord = (node: RichTextNode, id: string, word: string): RichTextNode => {
    const content = node.content?.map((child) => withWord(child, id, word))
    return {
      ...node,
      ...(node.attrs?.blockId === id
        ? { content: [{ type: 'text', text: `${write(node)} ${word}` }] }
        : content && { content }),
    }
  }
  let restCount = 0
  for (let seed = 1; seed <= 1500; seed += 1) {
    const random = createRandom(seed)
    // `longNote` has 16 paragraphs with the ids `a` to `p`. Both users get the same id, so they
    // edit the same line wherever it still exists in both versions. `change` counts from 1, so
    // `own0` and `other0` can't collide with its words.
    const id = 'abcdefghijklmnop'[random(16)] as string
    const [own, other] = ['own', 'other'].map((name) => withWord(change(longNote, random, name), id, `${name}0`)) as [
      RichTextDocument,
      RichTextDocument,
    ]
    const rest = mergeRichText(longNote, own, other).mergeOtherBlocks?.()
    // Seeds without a partial merge are skipped. The count at the end makes sure that enough of
    // them are left.
    if (!rest) continue
    restCount += 1
    getInlineImageSchema().nodeFromJSON(rest).check()
    const words = wordsIn(write(rest))
    const details = [seed, write(own), write(other), write(rest)].join('\n')
    expect(new Set(words).size, details).toBe(words.length)
    const mine = new Set(wordsIn(write(own)))
    // Asks for the other user's new words and for those in both versions. Own words aren't
    // required, because a conflicting block is taken from the other version and may leave them
    // out.
    const theirs = wordsIn(write(other)).filter((word) => mine.has(word) || word.startsWith('other'))
    expect(words, details).toEqual(expect.arrayContaining(theirs))
    // The response was lost, and the client sends its version again.
    const again = mergeRichText(longNote, own, rest).mergeOtherBlocks?.()
    // Stricter than the check in the previous test: a second attempt has to give the same words in
    // the same order, and a missing result fails as well.
    expect(again && wordsIn(write(again)), details).toEqual(words)
  }
  expect(restCount).toBeGreaterThan(900)
})
