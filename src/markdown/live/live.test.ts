/*
 * Checks how Markdown is cut into blocks, which blocks are drawn for a selection, and how
 * references are resolved. States are built without a view: each text is parsed first, and the
 * drawn blocks are read from the decorations that the extension provides. The test with random
 * edits compares updated blocks with a fresh analysis of the same text.
 */
import { markdown, markdownLanguage } from '@codemirror/lang-markdown'
import { ensureSyntaxTree, syntaxTree } from '@codemirror/language'
import { EditorState } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { describe, expect, it } from 'vitest'
import { createBlockPortals } from './blockPortals'
import { liveBlocksFrom } from './liveBlocks'
import { livePreview } from './livePreviewExtension'
import { collectReferences, definitionsFor, findAnchor } from './references'

const language = markdown({ base: markdownLanguage })
/** Parses the whole text, because the editor's time limit may be too short on a busy machine. */
const read = (state: EditorState) => {
  ensureSyntaxTree(state, state.doc.length, 5000)
  // The empty transaction makes the fields of the state take up the tree that was just completed.
  return state.update({}).state
}

/**
 * With the default caret at 0, a block at the start of the text isn't drawn.
 */
const open = (doc: string, anchor = 0) =>
  read(EditorState.create({ doc, selection: { anchor }, extensions: [language, livePreview(createBlockPortals())] }))

const blocksOf = (state: EditorState) => [...liveBlocksFrom(read(state), 0)].map(({ markdown }) => markdown)

/** The rendered blocks as reported to the editor. */
function drawn(state: EditorState): string[] {
  const texts: string[] = []
  for (const decorations of state.facet(EditorView.decorations)) {
    // Decorations given as functions need a view and can't be read from a state.
    if (typeof decorations === 'function') continue
    decorations.between(0, state.doc.length, (from, to) => void texts.push(state.sliceDoc(from, to)))
  }
  return texts
}

it.each([
  ['lists of two kinds', '- a\n\n* b', ['- a\n\n* b']],
  ['two quotes', '> a\n\n> b', ['> a\n\n> b']],
  ['two paragraphs', 'a\n\nb', ['a', 'b']],
  ['a heading with its attributes', '# a\n{: .x}\n\nb', ['# a\n{: .x}', 'b']],
  ['a formula over blank lines', '$$\na\n\nb\n$$\n\nc $$ d', ['$$\na\n\nb\n$$', 'c $$ d']],
  ['an element over blank lines', '<details>\n\n- a\n\n</details>\n\nb', ['<details>\n\n- a\n\n</details>', 'b']],
  ['code that is not closed, with the blank lines after it', '```\na\n\n', ['```\na\n\n']],
  ['definitions', '[a]: x\n\n[^b]: x\n\n[^c]: x y', ['[^b]: x', '[^c]: x y']],
])('draws %s', (_, text, expected) => {
  expect(blocksOf(EditorState.create({ doc: text, extensions: language }))).toEqual(expected)
})

describe('live preview', () => {
  it('shows the source of selected blocks only', () => {
    // The blocks span 0 to 3, 5 to 8 and 10 to 15. A caret at 8 still touches the second one,
    // while 4 is a blank line and touches none.
    const state = open('one\n\ntwo\n\nthree')
    expect(drawn(state)).toEqual(['two', 'three'])
    expect(drawn(state.update({ selection: { anchor: 8 } }).state)).toEqual(['one', 'three'])
    expect(drawn(state.update({ selection: { anchor: 4 } }).state)).toEqual(['one', 'two', 'three'])
    expect(drawn(state.update({ selection: { anchor: 1, head: 6 } }).state)).toEqual(['three'])
  })

  it('is disabled for documents that are too long', () => {
    // The text has 350,001 characters, one above the limit. Removing two enables the preview, and
    // only the long paragraph is drawn, because the caret is in the first one.
    const state = open(`one\n\n${'x'.repeat(349_996)}`)
    expect(drawn(state)).toEqual([])
    expect(drawn(state.update({ changes: { from: 10, to: 12 } }).state)).toHaveLength(1)
  })

  it('updates blocks after edits like a complete analysis', () => {
    const pieces = [
      '# a',
      'b\nc',
      '- d\n- e',
      '> f',
      '```\ng\n```',
      '| h |\n| - |',
      '$$',
      '<div>',
      '</div>',
      '---',
      '===',
      '1. i',
    ]
    // A fixed seed gives the same edits in each run, so a failure can be repeated.
    let seed = 7
    const random = (below: number) => {
      seed = (seed * 16807) % 2147483647
      return seed % below
    }
    const piece = () => pieces[random(pieces.length)] as string
    let state = open(Array.from({ length: 20 }, piece).join('\n\n'))
    for (let edit = 0; edit < 300; edit += 1) {
      const from = random(state.doc.length)
      // About a third of the edits remove up to 11 characters; the others only insert.
      const to = Math.min(state.doc.length, from + (random(3) ? 0 : random(12)))
      const insert = random(3) ? ['\n', '\n\n', 'x', '`', '$', '>', ' ', '- '][random(8)] : `\n\n${piece()}\n\n`
      state = state.update({ changes: { from, to, insert }, selection: { anchor: from } }).state
      // Both states need the same caret, since the block at the caret isn't drawn.
      const fresh = open(state.doc.toString(), from)
      // A busy machine may leave either half parsed.
      if ([state, fresh].some((one) => syntaxTree(one).length < one.doc.length)) continue
      expect(drawn(state), `edit ${edit}`).toEqual(drawn(fresh))
    }
  })
})

it('adds the definitions that a block refers to', () => {
  const text =
    'x[^b] [A  b] [^a]\n\n```\n[c]: no\n```\n\n[a b]: https://x.org\n  "T"\n\n[^a]: one\n[^b]: two words\n[^c]: never used\n\n## End'
  // The expected numbers follow the first references: b gets 1 although a is defined before it,
  // and c, which nothing refers to, comes last with 3. Labels match regardless of case and
  // repeated spaces, and `[c]` within code defines nothing.
  const references = collectReferences(text)
  expect(definitionsFor('x[^b] [A  b]', references)).toBe('[a b]: https://x.org "T"\n\n[^b]: 1')
  expect(definitionsFor('[^c]: never', references)).toBe('[^c]: 3')
  expect(definitionsFor('[c]', references)).toBe('')
  expect(findAnchor(text, 'fn-b')).toBe(text.indexOf('[^b]:'))
  expect(findAnchor(text, 'end')).toBe(text.indexOf('## End'))
})
