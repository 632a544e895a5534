/* Where Markdown text is code: fenced blocks and code spans. What stands there is never markup. */

export interface Fence {
  character: string
  length: number
}

export interface CodeRange {
  from: number
  /** Exclusive. */
  to: number
  kind: 'block' | 'span'
}

const containerMarks = /^(?:[ \t]*(?:>|[-*+](?=[ \t])|\d{1,9}[.)](?=[ \t])))*/

/** The fence that a line opens: three or more backticks or tildes, indented by at most three blanks. */
export function openingFence(line: string): Fence | null {
  const run = /^[ \t]{0,3}(`{3,}|~{3,})/.exec(line)?.[1]
  return run ? { character: run.charAt(0), length: run.length } : null
}

export function closesFence(line: string, fence: Fence): boolean {
  const run = /^[ \t]{0,3}(`{3,}|~{3,})[ \t]*$/.exec(line)?.[1]
  return run !== undefined && run.charAt(0) === fence.character && run.length >= fence.length
}

/** Every fenced block (inside lists and quotes too) and every code span, in text order. */
export function findCodeRanges(text: string): CodeRange[] {
  if (!text.includes('`') && !text.includes('~~~')) return []
  const ranges: CodeRange[] = []
  let fence: (Fence & { from: number; isQuoted: boolean }) | null = null
  let proseStart = 0
  for (let lineStart = 0; lineStart < text.length; ) {
    const lineFeed = text.indexOf('\n', lineStart)
    const lineEnd = lineFeed === -1 ? text.length : lineFeed
    const nextLine = lineFeed === -1 ? text.length : lineFeed + 1
    const line = text.slice(lineStart, lineEnd).replace(/\r$/, '')
    if (fence?.isQuoted && !/^[ \t]*>/.test(line)) {
      ranges.push({ from: fence.from, to: lineStart, kind: 'block' })
      proseStart = lineStart
      fence = null
    }
    if (fence) {
      if (closesFence(line.replace(/^[ \t>]+/, ''), fence)) {
        ranges.push({ from: fence.from, to: lineEnd, kind: 'block' })
        proseStart = lineEnd
        fence = null
      }
    } else {
      const marks = containerMarks.exec(line)?.[0] ?? ''
      const rest = line.slice(marks.length).trimStart()
      const opened = openingFence(rest)
      if (opened && !(opened.character === '`' && rest.slice(opened.length).includes('`'))) {
        addCodeSpans(ranges, text, proseStart, lineStart)
        fence = { ...opened, from: lineStart, isQuoted: marks.includes('>') }
      }
    }
    lineStart = nextLine
  }
  if (fence) ranges.push({ from: fence.from, to: text.length, kind: 'block' })
  else addCodeSpans(ranges, text, proseStart, text.length)
  return ranges
}

/** A run of backticks, closed by the next run of the same length within the paragraph. */
function addCodeSpans(ranges: CodeRange[], text: string, from: number, to: number): void {
  let paragraphStart = from
  for (const paragraph of text.slice(from, to).split(/(?<=\n)(?=[ \t]*\r?\n)/)) {
    const runs = [...paragraph.matchAll(/`+/g)]
    const unclosed = new Set<number>()
    for (let index = 0; index < runs.length; index += 1) {
      const run = runs[index] as RegExpExecArray
      // Outside a span a backslash takes the first backtick away; inside one it is ordinary text.
      const escaped = backslashesBefore(paragraph, run.index) % 2
      const length = run[0].length - escaped
      if (length === 0 || unclosed.has(length)) continue
      let closing = index + 1
      while (closing < runs.length && runs[closing]?.[0].length !== length) closing += 1
      const end = runs[closing]
      if (end) {
        ranges.push({
          from: paragraphStart + run.index + escaped,
          to: paragraphStart + end.index + length,
          kind: 'span',
        })
        index = closing
      } else unclosed.add(length)
    }
    paragraphStart += paragraph.length
  }
}

function backslashesBefore(text: string, position: number): number {
  let count = 0
  while (text[position - count - 1] === '\\') count += 1
  return count
}
