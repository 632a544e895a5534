/*
 * Runs the editing commands on short marked-up strings and compares the text and selection they
 * leave. `stateOf` turns the marks into a real CodeMirror state with the Markdown syntax, and
 * `run` passes that state through one or more commands and prints the result with the same kind of
 * marks, so one string checks content and cursor together. The slash query and outline tests reuse
 * `stateOf` but only read the state.
 */
import { EditorSelection, EditorState, type TransactionSpec } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'
import { describe, expect, it } from 'vitest'
import { startI18n } from '@/i18n'
import { markdownSyntax } from '../source/createView'
import {
  type MarkdownCommand,
  setHeadingPrefix,
  toggleBold,
  toggleCodeFence,
  toggleInlineCode,
  toggleItalic,
  toggleMarkdownBlockquote,
  toggleMarkdownBulletList,
  toggleMarkdownOrderedList,
  toggleMarkdownTaskList,
  toggleUnderline,
} from './formatting'
import { insertHorizontalRule, insertLinkTemplate, insertTableTemplate } from './insertion'
import { collectMarkdownOutline, mergeMarkdownHeadings } from './outline'
import { findSlashQuery } from './slashQuery'

// `insertTableTemplate` takes its column titles from `t`, and the table cases expect `Column 1`,
// so the texts are set up before the tests run.
startI18n()

/** `|` is the caret, `‹…›` a selection. In tables, `¦` is the caret. */
function stateOf(marked: string): EditorState {
  // `¦` takes precedence, so that each `|` then stays in the document as a table bar.
  const caret = marked.includes('¦') ? '¦' : '|'
  const doc = marked.replaceAll(caret, '').replace(/[‹›]/g, '')
  // `indexOf` gives -1 for the mark that is missing, so the maximum is the position of the one
  // present.
  const from = Math.max(marked.indexOf(caret), marked.indexOf('‹'))
  // The `‹` before it is gone from the document, which shifts the end by one: in `‹a›` the `›` is
  // at 2, so the range is 0 to 1.
  const to = marked.includes('›') ? marked.indexOf('›') - 1 : from
  return EditorState.create({
    doc,
    selection: EditorSelection.range(from, to),
    extensions: markdownSyntax,
  })
}

function run(marked: string, ...commands: MarkdownCommand[]): string {
  // Commands only need this part of a view.
  const view = {
    state: stateOf(marked),
    dom: document.createElement('div'),
    // States are immutable, so the new one has to be stored for the next command and for the final
    // output. Several specs are accepted because `toggleBold` and its siblings pass the change and
    // its options separately.
    dispatch(...specs: TransactionSpec[]) {
      view.state = view.state.update(...specs).state
    },
  }
  for (const command of commands) command(view as unknown as EditorView)
  const { from, to } = view.state.selection.main
  const text = view.state.doc.toString()
  // A caret is printed as `|` even if the input used `¦`, and the direction of a selection is
  // lost.
  return from === to
    ? `${text.slice(0, from)}|${text.slice(from)}`
    : `${text.slice(0, from)}‹${text.slice(from, to)}›${text.slice(to)}`
}

describe('Markdown commands', () => {
  // Each row holds a name, the text before, the commands and the text after. In `a **b|**`, one
  // `**` before the caret is an odd count and another follows it, so bold counts as open and the
  // caret only moves two characters on.
  it.each([
    ['bold at a caret', 'a |', [toggleBold], 'a **|**'],
    ['bold there and back', 'a |', [toggleBold, toggleBold], 'a |'],
    ['bold ends behind what was typed', 'a **b|**', [toggleBold], 'a **b**|'],
    ['italic ends within bold', '**a *b|***', [toggleItalic], '**a *b*|**'],
    ['code ends behind what was typed', '`b|`', [toggleInlineCode], '`b`|'],
    ['underline ends behind what was typed', '<u>b|</u>', [toggleUnderline], '<u>b</u>|'],
    ['bold before bold text', '**a** |**b**', [toggleBold], '**a** **|****b**'],
    ['a whole task in bold', '‹- [ ] a›', [toggleBold], '- [ ] **‹a›**'],
    ['a whole quoted item in bold and back', '‹> 1. a›', [toggleBold, toggleBold], '> 1. ‹a›'],
    ['a line selected with its end', 'a‹\n- b \n›- c', [toggleBold], 'a\n- **‹b›** \n- c'],
    ['a bold heading selected as a whole', '‹## **a**›', [toggleBold], '## ‹a›'],
    ['nothing but a list mark selected', '‹-› a', [toggleBold], '**‹-›** a'],
    ['bold with its marks selected', '‹**a**›', [toggleBold], '‹a›'],
    ['italic in bold', '**‹a›**', [toggleItalic], '***‹a›***'],
    ['italic off, bold stays', '***‹a›***', [toggleItalic], '**‹a›**'],
    ['heading over several lines', '‹# a\n## b\nc›', [setHeadingPrefix(2)], '‹## a\nb\n## c›'],
    ['heading 9 is a 6', '|a', [setHeadingPrefix(9)], '###### |a'],
    ['a ticked task is opened', '- [x] a|', [toggleMarkdownTaskList], '- [ ] a|'],
    ['an open task becomes text', '- [ ] a|', [toggleMarkdownTaskList], 'a|'],
    ['a task becomes a plain item', '- [ ] a|', [toggleMarkdownBulletList], '- a|'],
    ['a numbered task keeps its box', '- [x] a|', [toggleMarkdownOrderedList], '1. [x] a|'],
    ['a deeper item stays as deep', '- a\n  - b|', [toggleMarkdownTaskList], '- a\n  - [ ] b|'],
    ['paragraphs become items', '‹a\n\nb›', [toggleMarkdownBulletList], '- ‹a\n\n- b›'],
    ['paragraphs become one quote', '‹a\n\nb›', [toggleMarkdownBlockquote], '> ‹a\n> \n> b›'],
    ['code around a line', 'a\nb|', [toggleCodeFence], 'a\n\n```\nb|\n```\n'],
    ['code around a code block', '‹a\n```\nb\n```\nc›', [toggleCodeFence], '````\n‹a\n```\nb\n```\nc›\n````\n'],
    ['code taken off', '‹```\nb\n```›', [toggleCodeFence], '‹b\n›'],
    ['code there and back', 'a\n\nb|c', [toggleCodeFence, toggleCodeFence], 'a\n\nb|c\n'],
    ['code taken off at the caret', 'a\n\n~~~js\nb\n  c|\n~~~\nd', [toggleCodeFence], 'a\n\nb\n  c|\nd'],
    ['code taken off in a list', '- ```\n  b|\n  ```\n- c', [toggleCodeFence], '- b|\n- c'],
    ['code taken off in a quote', '> a\n> ```\n> b|\n> ```', [toggleCodeFence], '> a\n> b|\n'],
    ['code without an end taken off', '```\nb|', [toggleCodeFence], 'b|'],
    [
      'code around two code blocks',
      '‹```\na\n```\n\n```\nb\n```›',
      [toggleCodeFence, toggleCodeFence],
      '‹```\na\n```\n\n```\nb\n```›\n',
    ],
    ['link', '‹a›', [insertLinkTemplate], '[a](https://|)'],
    ['link without a text', 'a |', [insertLinkTemplate], 'a <https://|>'],
    ['a rule keeps the selected text', '‹a›\nb', [insertHorizontalRule], 'a\n\n---\n\n|\nb'],
  ])('%s', (_, before, commands, after) => {
    expect(run(before, ...commands)).toBe(after)
  })

  // What follows the header in a new table: the delimiter row, two blank rows and an empty line.
  const rows = '| --- | --- | --- |\n|     |     |     |\n|     |     |     |\n\n'
  // Inside a table, the rule goes below its last row. Bars without a delimiter row are no table,
  // so there the rule directly follows the line of the caret.
  it.each([
    ['table below a list', '- a¦', insertTableTemplate, `- a\n\n| ‹Column 1› | Column 2 | Column 3 |\n${rows}`],
    ['table below a line', 'a\n¦', insertTableTemplate, `a\n\n| ‹Column 1› | Column 2 | Column 3 |\n${rows}`],
    ['rule in a cell', '| a¦ |\n| - |\n| b |\n\nc', insertHorizontalRule, '| a |\n| - |\n| b |\n\n---\n\n|\n\nc'],
    ['rule in the last row', 'a | b\n- | -\nc | ¦d', insertHorizontalRule, 'a | b\n- | -\nc | d\n\n---\n\n|'],
    ['rule in text with bars', 'a | b¦\nc | d', insertHorizontalRule, 'a | b\n\n---\n\n|\nc | d'],
  ])('%s', (_, before, command, after) => {
    expect(run(before, command)).toBe(after)
  })

  it.each([
    ['/h1|', 'h1'],
    ['a /表|', '表'],
    ['a/b|', undefined],
    ['```\n/h1|\n```', undefined],
    ['`/h1|`', undefined],
  ])('slash command in %s', (text, query) => {
    // `?.` turns the `null` for no command into `undefined`, which the rows expect.
    expect(findSlashQuery(stateOf(text))?.query).toBe(query)
  })

  it('outline: underlined headings, deeper levels, no code, no markers', () => {
    // `- x` above the closing `---` must not count as an underlined heading, while `B` above `---`
    // must.
    const text =
      '---\ntitle: T\ntags:\n  - x\n---\n# A ^blk_11111111-1111-4111-8111-111111111111\n\nB\n---\n\n```\n# no\n```\n\n#### D ####'
    const state = stateOf(`|${text}`)
    // The first pass stops at level 3, so `D` comes from the scan of the text in the merge, which
    // also strips the marker after `A`.
    const outline = mergeMarkdownHeadings(collectMarkdownOutline({ state }), text)
    expect(outline.map(({ level, text }) => `${level} ${text}`)).toEqual(['1 A', '2 B', '4 D'])
  })
})
