/**
 * Computes what a Markdown format does to a selection, as one replacement and the selection to set
 * after it; the caller applies both. Line formats put a prefix before each line that the selection
 * touches, while bold and inline code toggle a pair of delimiters. `from` and `to` are offsets in
 * the old text, `selectionStart` and `selectionEnd` in the new one.
 */
export type DiaryFormat = 'bold' | 'bulletList' | 'orderedList' | 'taskList' | 'quote' | 'inlineCode'

interface FormattedText {
  from: number
  to: number
  insert: string
  selectionStart: number
  selectionEnd: number
}

const delimiters = { bold: '**', inlineCode: '`' } as const
const linePrefixes: Record<Exclude<DiaryFormat, keyof typeof delimiters>, (line: number) => string> = {
  bulletList: () => '- ',
  orderedList: (line) => `${line}. `,
  taskList: () => '- [ ] ',
  quote: () => '> ',
}

/** Without text to format, inserts and selects `sample`. */
export function applyDiaryMarkdownFormat(
  text: string,
  start: number,
  end: number,
  format: DiaryFormat,
  sample: { inline: string; block: string },
): FormattedText {
  if (format === 'bold' || format === 'inlineCode') {
    return toggleDelimiter(text, start, end, delimiters[format], sample.inline)
  }
  // Widens the selection to whole lines. On the first line, `lastIndexOf` gives -1 and `from`
  // becomes 0.
  const from = text.slice(0, start).lastIndexOf('\n') + 1
  const lineEnd = text.indexOf('\n', end)
  const to = lineEnd === -1 ? text.length : lineEnd
  const block = text.slice(from, to)
  const insert = (block || sample.block)
    .split('\n')
    .map((line, index) => linePrefixes[format](index + 1) + line)
    .join('\n')
  const selectionEnd = from + insert.length
  // For `a` and an empty second line, `- [ ] block` is inserted at 2, so the selection runs from 8
  // to 13 and covers the sample.
  return { from, to, insert, selectionStart: block ? selectionEnd : selectionEnd - sample.block.length, selectionEnd }
}

/** Works as in Markdown notes: adds the delimiters around the selected text, or removes them. */
function toggleDelimiter(text: string, start: number, end: number, delimiter: string, sample: string): FormattedText {
  const { length } = delimiter
  const replace = (from: number, to: number, insert: string, selectionStart: number, selected: string) => {
    return { from, to, insert, selectionStart, selectionEnd: selectionStart + selected.length }
  }
  const selected = text.slice(start, end)
  // Limited to the caret's line, so delimiters further up don't count. An even number of parts
  // means an open one: `**b` gives 2, `**a** b` gives 3.
  const before = text.slice(0, start).split('\n').at(-1) ?? ''
  if (text.startsWith(delimiter, end)) {
    // With `b` selected in `a **b** c`, the range 4 to 5 grows to 2 to 7, and `b` stays selected
    // at 2.
    if (before.endsWith(delimiter)) return replace(start - length, end + length, selected, start - length, selected)
    // While typing formatted text, the second press moves the caret behind the closing delimiter.
    if (!selected && before.split(delimiter).length % 2 === 0) return replace(end, end, '', end + length, '')
  }
  // The selection must be longer than both delimiters together, or `***` would count as a pair
  // with its ends overlapping.
  if (selected.length > 2 * length && selected.startsWith(delimiter) && selected.endsWith(delimiter)) {
    const content = selected.slice(length, -length)
    return replace(start, end, content, start, content)
  }
  const insert = delimiter + (selected || sample) + delimiter
  // What is typed next replaces the sample, but continues behind formatted text.
  return selected
    ? replace(start, end, insert, start + insert.length, '')
    : replace(start, end, insert, start + length, sample)
}
