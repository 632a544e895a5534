export type DiaryFormat = 'bold' | 'bulletList' | 'orderedList' | 'taskList' | 'quote' | 'inlineCode'

interface FormattedText {
  from: number
  to: number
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

/**
 * Applies a Markdown format to the selection. Without selected text, `sample` is inserted and selected, so that typing
 * replaces it. After lists and quotes, the caret is at the end of the line.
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
