/*
 * Checks the formats with texts that contain their own selection. Each case is turned into text
 * and offsets, the returned replacement is applied, and the new selection is written back as `|`
 * for the comparison.
 */
import { expect, it } from 'vitest'
import { applyDiaryMarkdownFormat, type DiaryFormat } from './markdownFormat'

/** `|` marks both ends of the selection, or the caret. */
it.each<[DiaryFormat, string, string]>([
  ['bulletList', 'a|b', '- ab|'],
  ['quote', 'one\n|two\n', 'one\n> two|\n'],
  ['orderedList', '|a\nb|\nc', '1. a\n2. b|\nc'],
  ['taskList', 'a\n|', 'a\n- [ ] |block|'],
  ['quote', '|\nb', '> |block|\nb'],
  ['bold', 'a |b| c', 'a **b**| c'],
  ['bold', 'a **|b|** c', 'a |b| c'],
  ['bold', '|**a b**| c', '|a b| c'],
  ['bold', 'a\n**b|**', 'a\n**b**|'],
  ['bold', '**a** b |c', '**a** b **|text|**c'],
  ['bold', '**|**', '|'],
  ['inlineCode', '|', '`|text|`'],
])('%s of %j leaves %j, ready to be written on', (format, before, after) => {
  // `a |b| c` gives the start 2 and the end 3. With a single `|`, `tail` is undefined and the end
  // equals the start.
  const [head = '', middle, tail] = before.split('|')
  const text = before.replaceAll('|', '')
  const end = head.length + (tail === undefined ? 0 : (middle?.length ?? 0))
  const sample = { inline: 'text', block: 'block' }
  const { from, to, insert, ...selection } = applyDiaryMarkdownFormat(text, head.length, end, format, sample)
  const next = text.slice(0, from) + insert + text.slice(to)
  const { selectionStart, selectionEnd } = selection
  // The set merges equal offsets, so a caret is written as one `|`, not two.
  const marks = [...new Set([selectionStart, selectionEnd])]
  expect([0, ...marks].map((at, index) => next.slice(at, marks[index])).join('|')).toBe(after)
})
