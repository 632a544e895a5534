/*
 * Tests searching and replacing on real editors, without the panel. `search` sends a query and
 * `found` lists the matches in the editor state, while `marked` reads the highlighted ones from
 * the DOM, so that both can be compared. Some tests switch to another editor runtime, and the
 * decision is reset after each test.
 */
import type { Editor, JSONContent } from '@tiptap/core'
import { afterEach, describe, expect, it } from 'vitest'
import { decideEditorRuntime, escalateEditorRuntime, setEditorRuntimeDecision } from '@/content/runtime'
import { doc, openEditor, outline, p, select } from '../testEditor'
import { dispatchSearch, replaceAllMatches, replaceMatch } from './replaceMatches'
import { readSearch } from './searchReplace'

const usual = { caseSensitive: false, wholeWord: false, useRegex: false }
const text = (text: string, ...marks: string[]): JSONContent => ({
  type: 'text',
  text,
  marks: marks.map((type) => ({ type })),
})

/**
 * Options that aren't given are sent as false, so those of an earlier search don't carry over.
 */
function search(editor: Editor, query: string, options = {}): string[] {
  dispatchSearch(editor, { query, ...usual, ...options })
  return found(editor)
}

/**
 * Lists each match with its start, such as "5:a.b".
 */
const found = ({ state }: Editor) =>
  readSearch(state).matches.map(({ from, to }) => `${from}:${state.doc.textBetween(from, to)}`)

/**
 * Marks the active match with "!".
 */
const marked = ({ view }: Editor) =>
  [...view.dom.querySelectorAll('.search-match')].map(
    ({ className, textContent }) => textContent + (className.includes('active') ? '!' : ''),
  )

afterEach(() => setEditorRuntimeDecision(null, decideEditorRuntime({ content: '' })))

// Position 1 is the first letter, so "a.b" starts at 5 and "Cat" at 9. The expression `x*` could
// also match empty text between letters, but just the two places with an "x" are expected.
it.each([
  ['a.b', {}, ['5:a.b']],
  ['cat', { wholeWord: true }, ['9:Cat']],
  ['cat', { wholeWord: true, caseSensitive: true }, []],
  ['x*', { useRegex: true }, ['1:x', '20:xx']],
  ['a.b', { useRegex: true }, ['5:a.b']],
  ['(', { useRegex: true }, []],
  ['bold', {}, []],
])('finds %j with %o', (query, options, expected) => {
  // "bo" and "ld" are two text nodes, as only the second is bold. No match across this border is
  // expected.
  const half = { type: 'paragraph', content: [text('bo'), text('ld', 'bold')] }
  const { editor } = openEditor(doc(p('x__ a.b Cat concat xx'), half))
  expect(search(editor, query, options)).toEqual(expected)
})

describe('editing during a search', () => {
  it('updates the matches after every edit, with the same result as a full search', () => {
    const { editor } = openEditor(doc(p('one two'), p('two two'), p('three'), p('two')))
    search(editor, 'two')
    dispatchSearch(editor, { activeIndex: 2 })
    expect(marked(editor)).toEqual(['two', 'two', 'two!', 'two'])
    // Each edit builds on the result of the one before: the fourth adds a paragraph "tw", which
    // the fifth completes to "two".
    const edits: ((editor: Editor) => void)[] = [
      (editor) => editor.commands.insertContentAt(1, 'two '),
      (editor) => editor.commands.deleteRange({ from: 10, to: 14 }),
      (editor) => {
        // Formatting splits "three" into two text nodes without changing a letter.
        select(editor, 'thr', true)
        editor.commands.toggleBold()
      },
      (editor) => editor.commands.insertContentAt(editor.state.doc.content.size, '<p>two</p><p>tw</p>'),
      (editor) => editor.commands.insertContentAt(editor.state.doc.content.size - 1, 'o'),
      (editor) => editor.commands.setTextSelection(5) && editor.commands.splitBlock(),
      (editor) => editor.commands.undo(),
      (editor) => editor.commands.setContent('<p>two</p>'),
    ]
    for (const edit of edits) {
      edit(editor)
      // Read before the query is sent again, so this is what the search has kept up to date during
      // the edit.
      const followed = [found(editor), marked(editor)]
      dispatchSearch(editor, { query: 'two', ...usual })
      expect(followed).toEqual([found(editor), marked(editor)])
    }
  })

  it('keeps the active match when it moves, and activates the next one when it is deleted', () => {
    const { editor } = openEditor(doc(p('two'), p('a two, b two, c two'), p('two')))
    search(editor, 'two')
    dispatchSearch(editor, { activeIndex: 2 })
    const { view } = editor
    // Identifies the active match by the text before it and its index among the highlighted ones,
    // because all matches read "two".
    const around = () => {
      const place = view.dom.querySelector('.search-match-active')
      return `${place?.previousSibling?.textContent}|${marked(editor).indexOf('two!')}`
    }
    // Another user edits before and after it, also in the same line.
    const end = view.state.doc.content.size - 1
    // Inserts from back to front, so that the earlier positions stay valid. Three of the new
    // matches lie before the active one, which moves from index 2 to 5.
    view.dispatch(view.state.tr.insertText(' two', end).insertText('two, ', 6).insertText('two two ', 1))
    expect(around()).toBe(', b |5')
    select(editor, 'b two, ', true)
    editor.commands.deleteSelection()
    // The deleted match was at index 5, which now belongs to the one after "c".
    expect(around()).toBe(', c |5')
  })

  it('finds and replaces all matches of a long note, but highlights only the active one', () => {
    escalateEditorRuntime('lightweight-edit')
    const { editor } = openEditor(doc(...Array.from({ length: 80 }, () => p('no no no no no no no no no no'))))
    // 80 paragraphs with 10 matches each.
    expect(search(editor, 'no')).toHaveLength(800)
    expect(marked(editor)).toEqual(['no!'])
    expect(replaceAllMatches(editor, 'yes')).toBe(800)
    expect([found(editor), marked(editor)]).toEqual([[], []])
  })
})

describe('replacing', () => {
  it('inserts the exact text with the old formatting, and one undo restores everything', () => {
    const mixed = { type: 'paragraph', content: [text('a & b', 'bold'), text(' and '), text('a & b', 'italic')] }
    const { editor } = openEditor(doc(mixed, p('a & b')))
    const before = outline(editor)
    search(editor, 'a & b')
    // The replacement looks like a tag but must arrive as plain text. Each match keeps its own
    // marks, whether bold, italic or none.
    expect(replaceAllMatches(editor, '<b>')).toBe(3)
    expect(outline(editor)).toBe('paragraph(bold("<b>"), " and ", italic("<b>")), paragraph("<b>")')
    editor.commands.undo()
    expect(outline(editor)).toBe(before)
  })

  it('continues after each replacement and wraps around; an empty replacement deletes', () => {
    const { editor } = openEditor(doc(p('a a'), p('a')))
    search(editor, 'a')
    dispatchSearch(editor, { activeIndex: 1 })
    // Replaces the "a" at 3 first, then the one in the second paragraph, which has moved from 6 to
    // 7, and after wrapping around the one at 1. The letters of the inserted "aa" are skipped,
    // although they match too.
    for (let times = 0; times < 3; times += 1) replaceMatch(editor, 'aa')
    expect(outline(editor)).toBe('paragraph("aa aa"), paragraph("aa")')
    search(editor, 'aa')
    replaceAllMatches(editor, '')
    expect(outline(editor)).toBe('paragraph(" "), paragraph')
  })

  it('does not replace a match that was changed in the meantime', () => {
    const { editor } = openEditor(doc(p('word one'), p('word two')))
    escalateEditorRuntime('lightweight-edit')
    search(editor, 'word')
    // Turns the active "word" into "world", which no longer matches. The "word" of the second
    // paragraph becomes active and is replaced instead.
    editor.view.dispatch(editor.state.tr.insertText('l', 4))
    replaceMatch(editor, 'X')
    expect(outline(editor)).toBe('paragraph("world one"), paragraph("X two")')
  })
})
