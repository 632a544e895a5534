export type DiaryFormat = 'bold' | 'bulletList' | 'orderedList' | 'taskList' | 'quote' | 'inlineCode'

interface FormattedText {
  /** This range of the text is replaced … */
  from: number
  to: number
  /** … by this. */
  insert: string
  /** Selected afterwards, as positions in the new text. */
  selectionStart: number
  selectionEnd: number
}

const marks = { bold: '**', inlineCode: '`' } as const
const prefixes: Record<Exclude<DiaryFormat, keyof typeof marks>, (line: number) => string> = {
  bulletList: () => '- ',
  orderedList: (line) => `${line}. `,
  taskList: () => '- [ ] ',
  quote: () => '> ',
}

/**
 * `sample` stands in for missing text, and is selected, so that typing replaces it. Lists and quotes put the caret at the
 * end of their lines.
 */
export function applyDiaryMarkdownFormat(
  text: string,
  start: number,
  end: number,
  format: DiaryFormat,
  sample: { inline: string; block: string },
): FormattedText {
  if (format === 'bold' || format === 'inlineCode') {
    const mark = marks[format]
    const inner = text.slice(start, end) || sample.inline
    const selectionStart = start + mark.length
    return {
      from: start,
      to: end,
      insert: mark + inner + mark,
      selectionStart,
      selectionEnd: selectionStart + inner.length,
    }
  }
  const from = text.slice(0, start).lastIndexOf('\n') + 1
  const lineEnd = text.indexOf('\n', end)
  const to = lineEnd === -1 ? text.length : lineEnd
  const block = text.slice(from, to)
  const insert = (block || sample.block)
    .split('\n')
    .map((line, index) => prefixes[format](index + 1) + line)
    .join('\n')
  const selectionEnd = from + insert.length
  return { from, to, insert, selectionStart: block ? selectionEnd : selectionEnd - sample.block.length, selectionEnd }
}
