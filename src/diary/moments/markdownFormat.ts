export type DiaryFormat = 'bold' | 'bulletList' | 'orderedList' | 'taskList' | 'quote' | 'inlineCode'

interface FormattedText {
  /** This range of the text is replaced … */
  from: number
  to: number
  /** … by this, of which a part is selected then. */
  insert: string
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

/** `sample`: what stands there when nothing is selected. */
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
  const from = text.lastIndexOf('\n', start - 1) + 1
  const lineEnd = text.indexOf('\n', end)
  const to = lineEnd === -1 ? text.length : lineEnd
  const insert = (text.slice(from, to) || sample.block)
    .split('\n')
    .map((line, index) => prefixes[format](index + 1) + line)
    .join('\n')
  return { from, to, insert, selectionStart: from, selectionEnd: from + insert.length }
}
