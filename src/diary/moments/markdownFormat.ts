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

/** Without text to format, inserts and selects `sample`. Otherwise, the caret moves behind the formatted text. */
export function applyDiaryMarkdownFormat(
  text: string,
  start: number,
  end: number,
  format: DiaryFormat,
  sample: { inline: string; block: string },
): FormattedText {
  if (format === 'bold' || format === 'inlineCode') {
    const delimiter = delimiters[format]
    const selected = text.slice(start, end)
    const insert = delimiter + (selected || sample.inline) + delimiter
    const caret = start + insert.length
    return {
      from: start,
      to: end,
      insert,
      selectionStart: selected ? caret : start + delimiter.length,
      selectionEnd: selected ? caret : caret - delimiter.length,
    }
  }
  const from = text.slice(0, start).lastIndexOf('\n') + 1
  const lineEnd = text.indexOf('\n', end)
  const to = lineEnd === -1 ? text.length : lineEnd
  const block = text.slice(from, to)
  const insert = (block || sample.block)
    .split('\n')
    .map((line, index) => linePrefixes[format](index + 1) + line)
    .join('\n')
  const selectionEnd = from + insert.length
  return { from, to, insert, selectionStart: block ? selectionEnd : selectionEnd - sample.block.length, selectionEnd }
}
