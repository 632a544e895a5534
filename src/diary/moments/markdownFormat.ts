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

/** Without selected text, inserts and selects `sample`. After lists and quotes, the caret is at the end of the line. */
export function applyDiaryMarkdownFormat(
  text: string,
  start: number,
  end: number,
  format: DiaryFormat,
  sample: { inline: string; block: string },
): FormattedText {
  if (format === 'bold' || format === 'inlineCode') {
    const delimiter = delimiters[format]
    const content = text.slice(start, end) || sample.inline
    const selectionStart = start + delimiter.length
    return {
      from: start,
      to: end,
      insert: delimiter + content + delimiter,
      selectionStart,
      selectionEnd: selectionStart + content.length,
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
