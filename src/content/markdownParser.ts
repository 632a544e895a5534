import { type BlockContext, GFM, type InlineContext, type Line, type MarkdownConfig, parser } from '@lezer/markdown'

/** The dialect of notes: GitHub-flavoured Markdown with formulas, footnotes, highlights and block markers. */

const DOLLAR = 36
const BRACKET = 91
const CARET = 94
const EQUALS = 61

const PUNCTUATION = /[\p{P}\p{S}]/u

function textAt(cx: InlineContext, position: number): string {
  return cx.text.slice(position - cx.offset)
}

/** A formula that starts inside a code span's backticks, or ends there, is none. */
function splitsCode(source: string): boolean {
  return (source.match(/`/g)?.length ?? 0) % 2 === 1
}

function parseInlineMath(cx: InlineContext, next: number, position: number): number {
  if (next !== DOLLAR) return -1
  const rest = textAt(cx, position)
  const display = /^\$\$([\s\S]+?)\$\$/.exec(rest)
  if (display?.[1] && !splitsCode(display[1])) {
    return cx.addElement(cx.elt('DisplayMath', position, position + display[0].length))
  }
  if (/[\\$\w]/.test(cx.slice(position - 1, position))) return -1
  const inline = /^\$([^\s$]|[^\s$][^$\n]*?[^\s$])\$(?![\w$])/.exec(rest)
  if (!inline?.[1] || splitsCode(inline[1])) return -1
  return cx.addElement(cx.elt('InlineMath', position, position + inline[0].length))
}

/** Whether a line opens a formula that fills lines of its own: nothing may stand behind its closing marks. */
function opensMathBlock(line: Line): boolean {
  const text = line.text.slice(line.pos)
  if (line.indent - line.baseIndent >= 4 || !text.startsWith('$$')) return false
  const closing = text.indexOf('$$', 3)
  return closing === -1 || /^[ \t]*(?:\^blk_[\w-]{6,}[ \t]*)?$/.test(text.slice(closing + 2))
}

function parseMathBlock(cx: BlockContext, line: Line): boolean {
  if (!opensMathBlock(line)) return false
  const from = cx.lineStart + line.pos
  const parts = []
  let closed = false
  for (
    let start = line.pos + 2, closing = line.text.indexOf('$$', start + 1);
    ;
    closing = line.text.indexOf('$$', start)
  ) {
    const end = closing === -1 ? line.text.length : closing
    if (end > start) parts.push(cx.elt('MathText', cx.lineStart + start, cx.lineStart + end))
    if (closing !== -1) {
      const tail = closing + 2
      if (line.text.slice(tail).trim()) {
        const content = cx.parser.parseInline(line.text.slice(tail), cx.lineStart + tail)
        parts.push(cx.elt('MathTail', cx.lineStart + tail, cx.lineStart + line.text.length, content))
      }
      closed = true
      cx.nextLine()
      break
    }
    // Lines know how deep in lists and quotes they are; the declaration leaves it out.
    if (!cx.nextLine() || (line as Line & { depth: number }).depth < cx.depth) break
    parts.push(...line.markers)
    start = line.basePos
  }
  cx.addElement(cx.elt(closed ? 'MathBlock' : 'UnclosedMath', from, Math.max(cx.prevLineEnd(), from), parts))
  return true
}

const DEFINITION = /^\[\^[A-Za-z0-9_-]+\]:/

function opensFootnote(line: Line): boolean {
  return line.pos === line.basePos && DEFINITION.test(line.text.slice(line.pos))
}

function parseFootnoteDefinition(cx: BlockContext, line: Line): boolean {
  if (!opensFootnote(line)) return false
  const from = cx.lineStart + line.pos
  const base = line.basePos
  const label = DEFINITION.exec(line.text.slice(line.pos))?.[0].length ?? 0
  const parts = [cx.elt('FootnoteText', from + label, cx.lineStart + line.text.length)]
  while (cx.nextLine() && (line as Line & { depth: number }).depth >= cx.depth) {
    const blank = !line.text.slice(line.basePos).trim()
    const indent = /^(?: {4}|\t)/.exec((blank ? cx.peekLine() : line.text).slice(base))?.[0].length
    if (!indent) break
    parts.push(...line.markers)
    if (!blank) parts.push(cx.elt('FootnoteText', cx.lineStart + base + indent, cx.lineStart + line.text.length))
  }
  cx.addElement(cx.elt('FootnoteDefinition', from, Math.max(cx.prevLineEnd(), from), parts))
  return true
}

const HTML_BLOCK = new RegExp(
  `^</?(?:${[
    'address|article|aside|blockquote|body|caption|center|col|colgroup|dd|details|dialog|dir|div|dl|dt|fieldset',
    'figcaption|figure|footer|form|h[1-6]|header|hr|iframe|legend|li|main|menu|nav|ol|optgroup|option|p|param|search',
    'section|summary|table|tbody|td|tfoot|th|thead|title|tr|track|ul',
  ].join('|')})(?:\\s|/?>|$)|^</?[a-z][a-z0-9-]*(?:\\s[^<>]*[^<>/])?>\\s*$`,
  'i',
)

/** HTML ends with a blank line. The parser's own rule overlooks blank lines that carry a quote's mark. */
function parseQuotedHtml(cx: BlockContext, line: Line): boolean {
  if (!isInQuote(cx) || !HTML_BLOCK.test(line.text.slice(line.pos))) return false
  const from = cx.lineStart + line.pos
  const marks = []
  while (cx.nextLine() && (line as Line & { depth: number }).depth >= cx.depth) {
    if (!line.text.slice(line.basePos).trim()) break
    marks.push(...line.markers)
  }
  cx.addElement(cx.elt('HTMLBlock', from, Math.max(cx.prevLineEnd(), from), marks))
  return true
}

function isInQuote(cx: BlockContext): boolean {
  return Array.from({ length: cx.depth }, (_, depth) => cx.parentType(depth).name).includes('Blockquote')
}

const highlightDelimiter = { resolve: 'Highlight', mark: 'HighlightMark' }

const dialect: MarkdownConfig = {
  defineNodes: [
    { name: 'MathBlock', block: true },
    { name: 'UnclosedMath', block: true },
    'MathText',
    'MathTail',
    { name: 'FootnoteDefinition', block: true },
    'DisplayMath',
    'InlineMath',
    'FootnoteText',
    'FootnoteReference',
    'Highlight',
    'HighlightMark',
    'BlockMarker',
  ],
  parseBlock: [
    {
      name: 'MathBlock',
      before: 'IndentedCode',
      parse: parseMathBlock,
      endLeaf: (_, line) => opensMathBlock(line),
    },
    {
      name: 'FootnoteDefinition',
      before: 'IndentedCode',
      parse: parseFootnoteDefinition,
      endLeaf: (_, line) => opensFootnote(line),
    },
    { name: 'QuotedHtml', before: 'HTMLBlock', parse: parseQuotedHtml },
  ],
  parseInline: [
    { name: 'Math', before: 'Emphasis', parse: parseInlineMath },
    {
      name: 'FootnoteReference',
      before: 'Link',
      parse(cx, next, position) {
        const match = next === BRACKET ? /^\[\^[A-Za-z0-9_-]+\]/.exec(textAt(cx, position)) : null
        return match ? cx.addElement(cx.elt('FootnoteReference', position, position + match[0].length)) : -1
      },
    },
    {
      name: 'BlockMarker',
      before: 'Emphasis',
      parse(cx, next, position) {
        if (next !== CARET || !/^$|\s/.test(cx.slice(position - 1, position))) return -1
        const match = /^\^blk_[\w-]{6,}(?=[ \t]*(?:\n|$))/.exec(textAt(cx, position))
        return match ? cx.addElement(cx.elt('BlockMarker', position, position + match[0].length)) : -1
      },
    },
    {
      name: 'Highlight',
      after: 'Emphasis',
      parse(cx, next, position) {
        if (next !== EQUALS || cx.char(position + 1) !== EQUALS || cx.char(position + 2) === EQUALS) return -1
        const before = cx.slice(position - 1, position)
        const after = cx.slice(position + 2, position + 3)
        if (before === '=') return -1
        const [spaceBefore, spaceAfter] = [/^\s?$/.test(before), /^\s?$/.test(after)]
        const [markBefore, markAfter] = [PUNCTUATION.test(before), PUNCTUATION.test(after)]
        const opens = !spaceAfter && (!markAfter || spaceBefore || markBefore)
        const closes = !spaceBefore && (!markBefore || spaceAfter || markAfter)
        return cx.addDelimiter(highlightDelimiter, position, position + 2, opens, closes)
      },
    },
  ],
}

export const noteMarkdownParser = parser.configure([GFM, dialect])
