/*
 * Checks the text functions of the assistant on plain strings, without an editor or a model. The
 * cases follow an answer's way: cleaning the reply, choosing and shortening the input, joining the
 * answer with later edits, and formatting it for the place where it goes. In the tables, the last
 * column is the expected result and the ones before it are the input. The tests share no state, so
 * they can run in any order.
 */
import { describe, expect, it } from 'vitest'
import type { TextChange } from '@/lib/textChanges'
import { extractFinalAnswer, parseTagList, parseTitle, removeReasoningBlocks, stripReasoning } from './answers'
import { selectAssistContext } from './assistContext'
import { fitsIntoTableRow, formatForInsertion, formatForReplacement, getSpaceBetween } from './insertionFormat'
import { buildAssistPrompt, chunkText, pickRelevantParagraphs } from './prompts'
import { rebaseTextChanges } from './rebaseTextChanges'
import { restoreMissingPictures } from './restoreMissingPictures'
import { estimateTokens, truncateToTokenBudget } from './tokens'

describe('answers of a model', () => {
  // An unclosed tag loses its text up to "Answer:", or up to the end if no such label follows,
  // which leaves an empty string. Lines that sound like planning go too, but a short last line
  // starting with the same word stays.
  it.each([
    ['<think>plan</think>Final: A', 'Final: A'],
    ['<think>plan Answer: B', 'Answer: B'],
    ['< Reasoning type="x">plan', ''],
    ['```思考\nplan\n```\nA\r\n\r\n\r\n\r\nB', 'A\n\nB'],
    ['我需要先看看\n用户希望短一点\n用户手册', '用户手册'],
    ['思考过程：\n一二三\n答案：好', '答案：好'],
  ])('%j is cleaned', (reply, text) => {
    expect(stripReasoning(reply)).toBe(text)
  })

  it('keep lists, formatting, indentation and all sentences when used as text', () => {
    // Contains much that resembles reasoning but belongs to the answer: a fenced `think()`, a
    // quoted tag, a lone closing tag and an "Answer:" within a sentence. The two leading spaces
    // must survive although the empty lines before them are removed.
    const text =
      '  if (a) {\n\n\n\n    b\n  }\n- 我会来\n**bold** Answer: 3\n```\nthink()\n```\n`<think>` opens, </think> ends.'
    expect(removeReasoningBlocks(`<think>hm</think>\n\n${text}\n\n`)).toBe(text)
  })

  it('use the text after the last "Answer:" as the title', () => {
    expect(extractFinalAnswer('思考过程：\n看\n最终答案：\n- 会议纪要')).toBe('会议纪要')
    // With several labels the last one counts, whatever the language of those before it.
    expect(extractFinalAnswer('标题：一\nTitle: no\n标题: 二')).toBe('二')
  })

  // Numbering such as "1." is removed, but "2.0" keeps its digits and its point. Repeated tags
  // appear once, and an overlong one is left out.
  it.each([
    ['#a, #b', ['a', 'b']],
    ['Tags: ["#a", "\\"b\\"", "more than twenty letters"]', ['a', 'b']],
    ['1. 会议、2. #工作、会议', ['会议', '工作']],
    ['[]', []],
    ['deep-sea', ['deep', 'sea']],
    ['版本 2.0，2.0', ['版本 2.0', '2.0']],
    ['我需要想想', []],
  ])('%j is a list of tags', (reply, tags) => {
    expect(parseTagList(reply)).toEqual(tags)
  })
})

describe('long notes', () => {
  it('are estimated and shortened without splitting characters', () => {
    expect(estimateTokens('字'.repeat(100))).toBe(110)
    expect(estimateTokens('hello')).toBe(3)
    // The "a" moves every emoji to an odd index, so a cut at an even length would halve a
    // surrogate pair. The pattern with the `u` flag matches whole emojis only.
    const cut = truncateToTokenBudget(`a${'😀'.repeat(5000)}`, 100)
    expect(cut).toMatch(/^a(?:😀)+$/u)
    expect(cut.length).toBeLessThanOrEqual(600)
  })

  it('are split at paragraphs, and within them only if too long', () => {
    const chunks = chunkText(`# A\n\n${'字'.repeat(3600)}\n\nend`)
    // At 110 tokens per 100 characters the long paragraph has about 3960, which takes at least
    // three chunks of up to 1810. "# A" is a chunk of its own, because the paragraph after it
    // doesn't fit in with it.
    expect(chunks.length).toBeGreaterThanOrEqual(4)
    // Line breaks are ignored, since splitting drops the empty lines between paragraphs.
    // Everything else must appear once and in order.
    expect(chunks.map(({ text }) => text.replaceAll('\n', '')).join('')).toBe(`# A${'字'.repeat(3600)}end`)
    expect(chunks.every(({ tokens }, index) => tokens <= 1810 && chunks[index]?.index === index)).toBe(true)
  })

  it('are reduced depending on the action', () => {
    const contentText = Array.from({ length: 400 }, (_, index) => `paragraph ${index} of words`).join('\n\n')
    // Each case overrides only what differs from polishing a long note with the smallest budget,
    // 300.
    const plan = (request: object) =>
      buildAssistPrompt({ action: 'polish', contentText, maxInputTokens: 300, ...request })
    // Only the selection is measured, so ten characters are sent directly although the note is far
    // above the budget.
    expect(plan({ selectedText: 'ten words!' })).toEqual({
      promptText: 'ten words!',
      strategy: 'direct',
      truncated: false,
    })
    expect(plan({})).toMatchObject({ strategy: 'chunked', truncated: true, chunks: expect.any(Array) })
    expect(plan({ action: 'summarize' })).toMatchObject({ strategy: 'chunked' })
    expect(plan({ action: 'explain' })).toMatchObject({ strategy: 'trimmed' })
    // No paragraph contains "what", so the prompt is the beginning of the note, yet the strategy
    // is still "rag".
    expect(plan({ action: 'ask', question: 'what?' })).toMatchObject({ strategy: 'rag' })
    expect(plan({ action: 'title', title: 'T', contentText: 'a\nb' }).promptText).toMatch(/^当前标题：T\n\n首段/)
    expect(plan({ contentText: ' ' }).promptText).toBe('')
  })

  it('are reduced to the paragraphs matching a question, or their beginning', () => {
    // "about dogs" scores 4 for the length of "dogs" and the heading a fixed 2, while "about cats"
    // scores 0 and is dropped. The result follows the order of the text, not the scores.
    expect(pickRelevantParagraphs('# One\n\nabout cats\n\nabout dogs', 'any DOGS here', 500)).toBe(
      '# One\n\n---\n\nabout dogs',
    )
    expect(pickRelevantParagraphs('first\n\nsecond', '???', 500)).toBe('first\n\nsecond')
    // Words are found in other scripts as well, and regardless of case: "встреча" matches the
    // capitalized word in the second paragraph.
    expect(pickRelevantParagraphs('Погода хорошая.\n\nВстреча в понедельник.', 'Когда встреча?', 50)).toBe(
      'Встреча в понедельник.',
    )
  })
})

it('without a selection, "continue" uses the text before the caret, and other actions use the note', () => {
  const lines = Array.from({ length: 900 }, (_, index) => `line ${index} of a note`)
  const writing = { selectedText: '', fullText: lines.join('\n'), textBefore: () => lines.slice(0, 800).join('\n') }
  const before = selectAssistContext('continue', writing, 300)
  expect(before).toMatchObject({ source: 'before', isComplete: false })
  // Text before the caret is shortened from its start, so the last line, 799, remains and the
  // first one kept is whole. The note, in contrast, keeps its beginning.
  expect(before.text).toMatch(/^line \d+ of a note\n[\s\S]*line 799 of a note$/)
  expect(selectAssistContext('continue', { ...writing, textBefore: () => '\n' }, 300)).toMatchObject({ source: 'note' })
  const note = selectAssistContext('explain', writing, 300)
  expect(note).toMatchObject({ source: 'note', isComplete: false, text: expect.stringMatching(/^line 0 /) })
  expect(selectAssistContext('polish', { ...writing, selectedText: '  a\n' }, 300)).toEqual({
    source: 'selection',
    text: '  a\n',
    isComplete: true,
  })
})

it.each([
  ['Bad words here.', 'Good words there.', 'Bad words of mine here.', 'Good words of mine there.'],
  ['a b\nc d', 'a B\nc d', 'a b\nc d e\nf', 'a B\nc d e\nf'],
  ['a long way home', 'the road home', 'a long, long way home', null],
  ['one two', 'one', 'one two three', 'one three'],
  ['one', 'one two', 'one three', null],
  ['one two', 'both', '', null],
])('an answer to %j leaves what others have written since', (asked, answer, now, joined) => {
  // In the first row the later " of mine" adds eight characters before "here", so that change
  // moves by 8. Two different insertions at the same place, as in "one two" and "one three", give
  // `null`.
  const changes = rebaseTextChanges(asked, answer, now)
  const apply = (text: string, { from, to, insert }: TextChange) => text.slice(0, from) + insert + text.slice(to)
  // Positions refer to `now`, so changes are applied from the last to the first; otherwise an
  // insertion would shift those behind it.
  expect(changes && [...changes].reverse().reduce(apply, now)).toBe(joined)
})

it.each([
  ['It rained.', 'Then it stopped.', ' '],
  ['I went to the', '**old** harbour', ' '],
  ['It rained. ', 'Then', ''],
  ['It rained.', '\n\nThen', ''],
  ['It rained', ', and', ''],
  ['(', 'Then', ''],
  ['', 'Then', ''],
  ['下雨了。', '后来', ''],
  ['下雨了', 'then', ''],
])('parts "%s" and "%s" as a writer would', (before, after, blank) => {
  expect(getSpaceBetween(before, after)).toBe(blank)
})

// An answer that continues a list takes over its indentation or quote mark, and an item that is
// still empty doesn't get a second marker. A plain sentence stays in the item, whereas a code
// block is indented to belong to it.
it.each([
  ['- two', '- three\n- four', '\n- three\n- four'],
  ['  1. two', '2. three', '\n  2. three'],
  ['- ', '- three', 'three'],
  ['It rained.', '- three', '\n\n- three'],
  ['It rained.', '# Sun', '\n\n# Sun'],
  ['- It rained.', 'Then it stopped.', ' Then it stopped.'],
  ['', '- three', '- three'],
  ['- It rained.', '```\nx\n```', '\n\n  ```\n  x\n  ```'],
  ['> 1. two', '2. three', '\n> 2. three'],
])('behind "%s" in Markdown stands "%s" as a block of its own where it is one', (before, answer, written) => {
  expect(formatForInsertion(before, answer)).toBe(written)
})

it.each([
  ['', 'New.', '# Title', 'New.\n\n'],
  ['- [ ] ', 'New.', 'milk', 'New.\n\n  '],
  ['| ', 'New.', 'a | b |', 'New. '],
  ['It rained. ', 'New.', 'We went out.', 'New. '],
])('between "%s" and the rest of a line, %j is inserted in front of %j', (before, answer, after, written) => {
  expect(formatForInsertion(before, answer, after)).toBe(written)
})

it.each([
  ['Run ', '```js\nconst x = 1\n```', ' on it.', 'Run \n\n```js\nconst x = 1\n```\n\n on it.'],
  ['Run ', 'one\n\n- two', ' on it.', 'Run one\n\n- two\n\n on it.'],
  ['', '```\nx\n```', '', '```\nx\n```'],
  ['un', 'lucky', 'ly', 'unluckyly'],
  ['Sift, then ', '- one\n- two', ' before mixing.', 'Sift, then \n\n- one\n- two\n\n before mixing.'],
  ['It is ', '- 5', ' degrees', 'It is - 5 degrees'],
  ['> Sift ', 'one\n\ntwo', ' now.', '> Sift one\n>\n> two now.'],
  ['> ', '- one\n- two', '', '> - one\n> - two'],
  ['- Sift ', '- one\n- two', ' now.', '- Sift \n\n  - one\n  - two\n\n   now.'],
  ['- [ ] ', 'one\ntwo', '', '- [ ] one\n  two'],
  ['- ', '- one\n- two', '', '- one\n- two'],
  ['- [ ] ', '- [ ] one\n- [ ] two', '', '- [ ] one\n- [ ] two'],
  ['| a | ', 'one\ntwo | three', ' | c |', '| a | one two \\| three | c |'],
])('between "%s" and the rest of a line, %j leaves all else what it was', (before, answer, after, written) => {
  // Compares the whole line, so that a change to the text around the selection would show up too.
  // A single "- 5" within a sentence isn't made a list, and a pipe inside a table cell is escaped.
  expect(before + formatForReplacement(before, 'words', answer, after) + after).toBe(written)
})

it('keeps the marks of several list items, quoted lines or table rows', () => {
  for (const [before, words] of [
    ['- ', 'milk\n- eggs'],
    ['> ', 'one\n> two'],
    ['| a | ', 'b |\n| c | d |'],
  ] as const) {
    // Here the marks at the line starts are part of the selected words, so an unchanged answer
    // must come back without doubled marks or escaped pipes.
    expect(formatForReplacement(before, words, words, '')).toBe(words)
  }
})

it.each([
  ['**Rain barrel**', 'Rain barrel'],
  ['# **“Rain barrel”**\n\nIt says what it is.', 'Rain barrel'],
  ['*Rain barrel*', 'Rain barrel'],
  ['**标题：** 雨水桶', '雨水桶'],
  ['5 * 3 * 2', '5 * 3 * 2'],
])('reads the title in %j', (reply, title) => {
  expect(parseTitle(reply)).toBe(title)
})

// Lines of plain text can be joined within a cell, but lists and code blocks can't. Behind the
// last pipe there is no cell at all, and a line that merely starts with a pipe isn't a row.
it.each([
  ['| a | ', 'one\ntwo', ' |', true],
  ['| a | ', '- one\n- two', ' |', false],
  ['| a | ', 'As code:\n```\nx\n```', ' |', false],
  ['| a | b |', 'one', '', false],
  ['a ', '- one\n- two', '', true],
  ['|x| is ', 'one', '', true],
])('a table row "%s" has a place for %j: %s %s', (before, answer, after, hasPlace) => {
  expect(fitsIntoTableRow(before, answer, after)).toBe(hasPlace)
})

it('adds images missing in an answer above it', () => {
  const asked = 'See ![photo 2](/api/attachments/1) and <img src="/api/attachments/2" width="80" />.'
  expect(restoreMissingPictures(asked, 'Short.')).toBe(
    '![photo 2](/api/attachments/1)\n\n<img src="/api/attachments/2" width="80" />\n\nShort.',
  )
  // An image counts as present if the answer contains its URL, so nothing is added to an answer
  // that keeps both.
  expect(restoreMissingPictures(asked, asked)).toBe(asked)
})
