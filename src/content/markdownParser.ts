/*
 * Turns the text of a note into a Lezer syntax tree and resolves its reference links.
 * `parseNoteMarkdown` first escapes some characters, then parses, escapes formulas that stay open,
 * collects link definitions and parses again once they are known. The block and inline rules of
 * `dialect` extend the GFM parser, and `parserWith` replaces three of them with versions that
 * depend on the note at hand. Those versions read the definitions through a callback at parse
 * time, so the same parser gives a different tree after the map is filled. Counters that bound the
 * work of the inline rules are kept per `InlineContext` in `scanStates`.
 */
import type { SyntaxNode, Tree } from '@lezer/common'
import {
  type BlockContext,
  GFM,
  InlineContext,
  type Line,
  type MarkdownConfig,
  type MarkdownParser,
  parser,
} from '@lezer/markdown'
import { findCodeRanges } from './codeRanges'
import { htmlTags } from './htmlTags'
import { inlineFormula, inlineFormulas } from './inlineFormula'
import { findUrlEnd, trailingUrlCharacters } from './linkUrls'
import { excessiveNestingPattern, formattingCharacters, maxFormattingCharacters } from './readingLimits'

/* Parses the Markdown of notes: GitHub Flavored Markdown with formulas, footnotes, highlights and block markers. */

/** Private members of the library's parser. */
interface Internals {
  /**
   * Parallel to `inlineNames`: the parser at an index belongs to the name at the same index.
   */
  inlineParsers: ((cx: InlineContext, next: number, position: number) => number)[]
  inlineNames: string[]
}

/**
 * `node` comes from the tree parsed before the definitions were known. Its positions still fit the
 * final tree because `source` doesn't change between those two parses.
 */
interface Definition {
  node: SyntaxNode
  url: string
}

export interface ParsedMarkdown {
  tree: Tree
  /** The text that positions in `tree` refer to. May contain more backslashes than the original. */
  source: string
  /** The definition that a reference link uses, such as `[text][label]`. */
  definitionOf(link: SyntaxNode): Definition | undefined
  /** Start positions of the definitions that a link uses. */
  usedDefinitions: ReadonlySet<number>
}

const lineFeed = 10
const blankCode = 32
const dollar = 36
const lessThan = 60
const openingBracket = 91
const closingBracket = 93
const caret = 94
const equals = 61
const punctuation = /[\p{P}\p{S}]/u
const definitionPattern = /^\[\^[^\]\s]+\]:/
/**
 * Runs on the raw text before any block is parsed, so it allows indentation and quote markers in
 * front of the label.
 */
const definedFootnotes = /^[ \t>]*\[\^([^\]\s]+)\]:/gm

/**
 * Matches a known block tag at the start of a line, whatever follows it, or another complete tag
 * that is alone on its line. So `<div>text` and `<span>` match, but `<span>text` doesn't. A
 * self-closing tag such as `<br/>` fails the second alternative.
 */
const htmlBlock = new RegExp(
  `^</?(?:${[
    'address|article|aside|blockquote|body|caption|center|col|colgroup|dd|details|dialog|dir|div|dl|dt|fieldset',
    'figcaption|figure|footer|form|h[1-6]|header|hr|iframe|legend|li|main|menu|nav|ol|optgroup|option|p|param|search',
    'section|summary|table|tbody|td|tfoot|th|thead|title|tr|track|ul',
  ].join('|')})(?:\\s|/?>|$)|^</?[a-z][a-z0-9-]*(?:\\s[^<>]*[^<>/])?>\\s*$`,
  'i',
)

/** HTML blocks that don't end at a blank line, with their end. */
const longHtml: readonly [start: RegExp, end: RegExp][] = [
  [/^<!--/, /-->/],
  [/^<\?/, /\?>/],
  [/^<(?:script|style|textarea)(?:\s|>|$)/i, /<\/(?:script|style|textarea)>/i],
  [/^<pre(?:\s|>|$)/i, /<\/pre>/i],
]

/**
 * Order matters because the first matching start is used: `<!` is also a prefix of `<!--` and
 * `<![`, so it has to come last.
 */
const htmlEnds: readonly [start: string, end: string][] = [
  ['<!--', '-->'],
  ['<?', '?>'],
  ['<![', ']]>'],
  ['<!', '>'],
]

/**
 * One shared object, because the library pairs an opening with a closing delimiter by the identity
 * of their type.
 */
const highlightDelimiter = { resolve: 'Highlight', mark: 'HighlightMark' }
/**
 * The lookahead rejects a formula whose end directly touches a word character or another `$`.
 */
const formulaAtStart = new RegExp(String.raw`^${inlineFormula}(?![\w$])`)
/**
 * Keyed weakly by context, so counts start afresh for each piece of inline text and disappear
 * together with its context.
 */
const scanStates = new WeakMap<InlineContext, ReturnType<typeof scanStateOf>>()

/**
 * Positions count from the start of the document, while `cx.text` starts at `cx.offset`.
 */
const textAt = (cx: InlineContext, position: number) => cx.text.slice(position - cx.offset)

/**
 * `SlowText` has to come before the library's first inline rule to keep costly text away from the
 * others. The `FootnoteReference` rule here matches nothing: it reserves the place before `Link`,
 * which `parserWith` then fills under the same name. `HTMLBlock` takes the place of the library's
 * rule of that name.
 */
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
      // Lets a formula block interrupt a paragraph without a blank line in between.
      endLeaf: (_, line) => opensMathBlock(line),
    },
    {
      name: 'FootnoteDefinition',
      before: 'IndentedCode',
      parse: parseFootnoteDefinition,
      endLeaf: (_, line) => opensFootnote(line),
    },
    { name: 'HTMLBlock', parse: parseHtml },
  ],
  parseInline: [
    { name: 'SlowText', before: 'Escape', parse: skipSlowText },
    { name: 'Math', before: 'Emphasis', parse: parseInlineMath },
    { name: 'FootnoteReference', before: 'Link', parse: () => -1 },
    {
      name: 'BlockMarker',
      before: 'Emphasis',
      parse(cx, next, position) {
        // The slice is empty at the start of the inline text, which counts like whitespace.
        if (next !== caret || !/^$|\s/.test(cx.slice(position - 1, position))) return -1
        // The marker has to be the last thing on its line. Spaces after it are allowed but stay
        // outside the element.
        const match = /^\^blk_[\w-]{6,}(?=[ \t]*(?:\n|$))/.exec(textAt(cx, position))
        return match ? cx.addElement(cx.elt('BlockMarker', position, position + match[0].length)) : -1
      },
    },
    {
      name: 'Highlight',
      after: 'Emphasis',
      parse(cx, next, position) {
        // Accepts exactly two equals signs. In `===`, the first position fails here and the second
        // fails the check of `before` below.
        if (next !== equals || cx.char(position + 1) !== equals || cx.char(position + 2) === equals) return -1
        const before = cx.slice(position - 1, position)
        const after = cx.slice(position + 2, position + 3)
        if (before === '=') return -1
        // The start and end of the inline text are empty strings and count as spaces.
        const [hasSpaceBefore, hasSpaceAfter] = [/^\s?$/.test(before), /^\s?$/.test(after)]
        const [hasPunctuationBefore, hasPunctuationAfter] = [punctuation.test(before), punctuation.test(after)]
        // Follows the flanking rules of emphasis. In `a==(b)==`, the first mark has a letter
        // before and punctuation after it, so it can't open. In `a ==(b)==`, the space before it
        // lets it open.
        const opens = !hasSpaceAfter && (!hasPunctuationAfter || hasSpaceBefore || hasPunctuationBefore)
        const closes = !hasSpaceBefore && (!hasPunctuationBefore || hasSpaceAfter || hasPunctuationAfter)
        return cx.addDelimiter(highlightDelimiter, position, position + 2, opens, closes)
      },
    },
  ],
}

const plainParser = parser.configure([GFM, dialect])
const { inlineParsers, inlineNames } = plainParser as unknown as Internals

/**
 * The name must be registered in `plainParser`: the cast hides an undefined result from the type
 * checker.
 */
const builtInParser = (name: string) => inlineParsers[inlineNames.indexOf(name)] as Internals['inlineParsers'][number]

/**
 * Kept here because `parserWith` overrides the rules of these names, and its versions delegate to
 * the originals.
 */
const parseLinkEnd = builtInParser('LinkEnd')
const parseAutolink = builtInParser('Autolink')

/** Unclosed formulas and link definitions change how earlier text is parsed: the text is then parsed twice. */
export function parseNoteMarkdown(text: string): ParsedMarkdown {
  const definitions = new Map<string, Definition>()
  // Reads the map on each call. It is empty during the first parse, so reference links stay text
  // until the final one.
  const isDefined = (label: string) => definitions.has(referenceLabel(label))
  const footnotes = new Set([...text.matchAll(definedFootnotes)].map(([, id = '']) => id.toLowerCase()))
  const parser = parserWith(isDefined, footnotes)
  // Only the parser sees the masked text. Masking keeps the length, so positions also fit
  // `source`.
  const parseMasked = (text: string) => parser.parse(maskBarsInFormulas(text))
  let source = text.replace(excessiveNestingPattern, '$&\\') // escapes the next character
  let tree = parseMasked(source)
  const unclosed = findNodes(tree, 'UnclosedMath')
  if (unclosed.length > 0) {
    // Cuts out each opening `$$` and joins the pieces with escaped dollars. For `a`, a blank line
    // and `$$x`, the formula starts at 3, so the pieces are 0 to 3 and 5 to the end. Each
    // replacement makes `source` two characters longer, so the old tree no longer fits.
    const starts = [0, ...unclosed.map(({ from }) => from + 2)]
    source = starts.map((start, index) => source.slice(start, unclosed[index]?.from)).join('\\$\\$')
    tree = parseMasked(source)
  }
  const textOf = ({ from, to }: SyntaxNode) => source.slice(from, to)
  for (const node of findNodes(tree, 'LinkReference')) {
    const [label, address] = [node.getChild('LinkLabel'), node.getChild('URL')]
    // The first definition of a label wins, as nodes are found in document order.
    if (!label || !address || isDefined(textOf(label))) continue
    definitions.set(referenceLabel(textOf(label)), { node, url: cleanUrl(textOf(address)) })
  }
  const usedDefinitions = new Set<number>()
  function definitionOf(link: SyntaxNode): Definition | undefined {
    const label = link.getChild('LinkLabel')
    const [open, close] = link.getChildren('LinkMark')
    // A URL inside the link text lies before the closing bracket and doesn't count as the address
    // of the link.
    const hasAddress = link.getChildren('URL').some(({ from }) => close && from >= close.to)
    if (definitions.size === 0 || hasAddress) return undefined
    const labelledDefinition = label && definitions.get(referenceLabel(textOf(label)))
    // Without a defined label, the text between the brackets is the label, as in `[label]` and
    // `[label][]`.
    return labelledDefinition ?? (open && close && definitions.get(referenceLabel(source.slice(open.to, close.from))))
  }
  if (definitions.size > 0) {
    // Now that `isDefined` knows the labels, brackets that were text before can become links.
    tree = parseMasked(source)
    for (const link of [...findNodes(tree, 'Link'), ...findNodes(tree, 'Image')]) {
      const definition = definitionOf(link)
      if (definition) usedDefinitions.add(definition.node.from)
    }
  }
  return { tree, source, definitionOf, usedDefinitions }
}

function parseInlineMath(cx: InlineContext, next: number, position: number): number {
  if (next !== dollar) return -1
  const rest = textAt(cx, position)
  // Display formulas are tried first and may span lines of the paragraph. If this fails, the text
  // can still be an inline formula.
  const display = /^\$\$([\s\S]+?)\$\$/.exec(rest)
  if (display?.[1] && !splitsCode(display[1])) {
    return cx.addElement(cx.elt('DisplayMath', position, position + display[0].length))
  }
  // A formula can't start after a word character, a backslash or another `$`, so the dollar in
  // `a$x$` is text.
  if (/[\\$\w]/.test(cx.slice(position - 1, position))) return -1
  const inline = formulaAtStart.exec(rest)
  if (!inline?.[1] || splitsCode(inline[1])) return -1
  return cx.addElement(cx.elt('InlineMath', position, position + inline[0].length))
}

/** A formula must not start or end inside a code span. */
const splitsCode = (source: string) => (source.match(/`/g)?.length ?? 0) % 2 === 1

/** Whether the line starts a formula block. Nothing may follow its closing `$$`. */
function opensMathBlock(line: Line): boolean {
  const text = line.text.slice(line.pos)
  // Four or more columns of indentation make indented code. This has to be checked here because
  // the rule runs before `IndentedCode`.
  if (line.indent - line.baseIndent >= 4 || !text.startsWith('$$')) return false
  // Searching from 3 requires at least one character between the dollars. `$$x$$ ^blk_abc123`
  // opens a block, while `$$x$$ and more` is left to the inline rules.
  const closing = text.indexOf('$$', 3)
  return closing === -1 || /^[ \t]*(?:\^blk_[\w-]{6,}[ \t]*)?$/.test(text.slice(closing + 2))
}

function parseMathBlock(cx: BlockContext, line: Line): boolean {
  if (!opensMathBlock(line)) return false
  const from = cx.lineStart + line.pos
  const parts = []
  let isClosed = false
  for (
    let start = line.pos + 2, closing = line.text.indexOf('$$', start + 1);
    ;
    closing = line.text.indexOf('$$', start)
  ) {
    // Each line gives its own `MathText`, which leaves out the quote and list prefixes between the
    // lines.
    const end = closing === -1 ? line.text.length : closing
    if (end > start) parts.push(cx.elt('MathText', cx.lineStart + start, cx.lineStart + end))
    if (closing !== -1) {
      const tail = closing + 2
      if (line.text.slice(tail).trim()) {
        // The offset makes the inline elements use document positions.
        const content = cx.parser.parseInline(line.text.slice(tail), cx.lineStart + tail)
        parts.push(cx.elt('MathTail', cx.lineStart + tail, cx.lineStart + line.text.length, content))
      }
      isClosed = true
      // Moves past the closing line, so that `prevLineEnd` below is the end of that line.
      // `nextLine` updates `line` in place, so its text must be read before.
      cx.nextLine()
      break
    }
    // The library's type declaration lacks `depth`, the nesting level of lists and quotes.
    if (!cx.nextLine() || (line as Line & { depth: number }).depth < cx.depth) break
    // Quote and list markers of continued lines have to be part of the block, or they would be
    // missing from the tree.
    parts.push(...line.markers)
    start = line.basePos
  }
  // `UnclosedMath` reaches to the end of its container and tells `parseNoteMarkdown` to escape the
  // opening dollars.
  cx.addElement(cx.elt(isClosed ? 'MathBlock' : 'UnclosedMath', from, Math.max(cx.prevLineEnd(), from), parts))
  return true
}

/**
 * The label must stand at the very start of the container's content, without indentation.
 */
const opensFootnote = (line: Line) => line.pos === line.basePos && definitionPattern.test(line.text.slice(line.pos))

function parseFootnoteDefinition(cx: BlockContext, line: Line): boolean {
  if (!opensFootnote(line)) return false
  const from = cx.lineStart + line.pos
  const base = line.basePos
  const label = definitionPattern.exec(line.text.slice(line.pos))?.[0].length ?? 0
  const parts = [cx.elt('FootnoteText', from + label, cx.lineStart + line.text.length)]
  while (cx.nextLine() && (line as Line & { depth: number }).depth >= cx.depth) {
    const isBlank = !line.text.slice(line.basePos).trim()
    // Continuation lines need four spaces or a tab after the container's prefix. A blank line
    // belongs to the footnote only if the line after it is indented, so two empty lines in a row
    // end it.
    const indent = /^(?: {4}|\t)/.exec((isBlank ? cx.peekLine() : line.text).slice(base))?.[0].length
    if (!indent) break
    parts.push(...line.markers)
    if (!isBlank) parts.push(cx.elt('FootnoteText', cx.lineStart + base + indent, cx.lineStart + line.text.length))
  }
  cx.addElement(cx.elt('FootnoteDefinition', from, Math.max(cx.prevLineEnd(), from), parts))
  return true
}

/** HTML blocks end at a blank line. Unsupported tags are text. Comments and scripts become one `CommentBlock`. */
function parseHtml(cx: BlockContext, line: Line): boolean {
  // Stays empty for lines that don't start with `<`. None of the patterns below match it, so the
  // rule declines.
  const start = line.next === lessThan ? line.text.slice(line.pos) : ''
  const end = longHtml.find(([opening]) => opening.test(start))?.[1]
  const tag = /^<\/?([a-z][a-z0-9]*)/i.exec(start)?.[1]?.toLowerCase() ?? ''
  const isAllowedTag = htmlTags.has(tag) || tag === 'iframe'
  if (!end && !(isAllowedTag && htmlBlock.test(start))) return false
  const from = cx.lineStart + line.pos
  const markers = []
  let hasEnded = end?.test(start)
  // `nextLine` must come first in this condition: it consumes the line that ended the block. A
  // comment such as `<!-- a -->` has already ended before the loop, and its line still has to be
  // passed.
  while (cx.nextLine() && !hasEnded && (line as Line & { depth: number }).depth >= cx.depth) {
    const text = line.text.slice(line.basePos)
    if (!end && !text.trim()) break
    markers.push(...line.markers)
    hasEnded = end?.test(text)
  }
  const name = isAllowedTag ? 'HTMLBlock' : 'CommentBlock'
  cx.addElement(cx.elt(name, from, Math.max(cx.prevLineEnd(), from), markers))
  return true
}

/** Skips text for which the rules below would search the rest of the paragraph each time, in quadratic time. */
function skipSlowText(cx: InlineContext, next: number, position: number): number {
  if (next === blankCode) {
    let end = position + 1
    while (cx.char(end) === blankCode) end += 1
    // Spaces before a line feed are left to the library, since they can form a hard break. Other
    // runs are skipped in one step.
    return cx.char(end) === lineFeed ? -1 : end
  }
  if (formattingCharacters.has(next)) return isBeyondLimit(cx) ? position + 1 : -1
  const end = next === lessThan && htmlEnds.find(([start]) => textAt(cx, position).startsWith(start))?.[1]
  // An opening such as `<!--` whose end doesn't follow makes `<` plain text, so no later rule
  // searches for the end.
  return !end || occursAfter(cx, end, position) ? -1 : position + 1
}

/** Counts another formatting character of the paragraph. Returns whether there are too many. */
function isBeyondLimit(cx: InlineContext): boolean {
  const counts = scanStateOf(cx)
  // URLs found by the `Autolink` rule count towards the same limit.
  counts.formattingCount += 1
  return counts.formattingCount > maxFormattingCharacters
}

function scanStateOf(cx: InlineContext): { formattingCount: number; lastPositions: Map<string, number> } {
  const existing = scanStates.get(cx)
  if (existing) return existing
  const created = { formattingCount: 0, lastPositions: new Map<string, number>() }
  scanStates.set(cx, created)
  return created
}

function occursAfter(cx: InlineContext, text: string, position: number): boolean {
  const { lastPositions } = scanStateOf(cx)
  // Searches once per context and text, and also remembers -1 for text that doesn't occur. In
  // `<!-- a --> <!-- b`, the last `-->` is at 7: that is after the opening at 0, but not after the
  // one at 11.
  const last = lastPositions.get(text) ?? cx.text.lastIndexOf(text)
  lastPositions.set(text, last)
  return last >= position - cx.offset
}

function referenceLabel(text: string): string {
  // Labels match with or without brackets, in any case and spacing: `[Foo   Bar]` becomes `foo
  // bar`.
  return text
    .replace(/^\[|\]$/g, '')
    .trim()
    .replace(/\s+/g, ' ')
    .toLowerCase()
}

/** Brackets are only links if they have a URL or a definition, and only footnote references if the footnote exists. */
function parserWith(isDefined: (label: string) => boolean, footnotes: ReadonlySet<string>): MarkdownParser {
  // Rules with an existing name replace the old ones in place, so their order stays that of
  // `plainParser`.
  return plainParser.configure({
    parseInline: [
      {
        name: 'FootnoteReference',
        parse(cx, next, position) {
          const [text, id = ''] = (next === openingBracket && /^\[\^([^\]\s]+)\]/.exec(textAt(cx, position))) || []
          // An unknown footnote is declined here, so the rules after it still see the bracket.
          if (!text || !footnotes.has(id.toLowerCase())) return -1
          return cx.addElement(cx.elt('FootnoteReference', position, position + text.length))
        },
      },
      {
        name: 'LinkEnd',
        parse(cx, next, position) {
          if (next !== closingBracket) return -1
          const { linkStart, imageStart } = InlineContext
          // The larger index is the nearest opening bracket, whether of a link or an image. With
          // neither, it is -1 and no delimiter is found.
          const opening = Math.max(cx.findOpeningDelimiter(linkStart) ?? -1, cx.findOpeningDelimiter(imageStart) ?? -1)
          const delimiter = cx.getDelimiterAt(opening)
          if (!delimiter) return -1
          const after = textAt(cx, position + 1)
          // A label that follows decides alone. An empty `[]` or a footnote reference doesn't
          // match, so the link's own text is looked up instead.
          const label = /^\[(?!\^)[^[\]]*[^[\]\s][^[\]]*\]/.exec(after.slice(0, 1000))?.[0]
          if (hasTarget(after) || isDefined(label ?? cx.slice(delimiter.to, position))) {
            return parseLinkEnd(cx, next, position)
          }
          // Drops the opening bracket so that a later one can't pair with it. In `[a] b](url)`
          // with `a` undefined, the second `]` then finds no opening and stays text.
          partsOf(cx)[opening] = null
          return -1
        },
      },
      {
        // The library includes formatting characters after a URL inside brackets.
        name: 'Autolink',
        parse(cx, next, position) {
          // Other autolinks, such as email addresses, are left to the library.
          if (!/^(?:https?:|www\.)/.test(cx.slice(position, position + 6))) return parseAutolink(cx, next, position)
          if (isBeyondLimit(cx)) return position + 1
          const end = findSlowUrlEnd(cx, position) ?? parseAutolink(cx, next, position)
          if (end === -1) return end
          const address = cx.slice(position, end) + readQueryAfter(cx, end)
          const trimmed = address.slice(0, findUrlEnd(address)).replace(/[?!.,:*_~]{1,100}$/, '')
          const before = cx.slice(cx.offset, position)
          const textAfter = textAt(cx, position + trimmed.length)
          // A backslash before an excluded character belongs to that character.
          const url = (trimmed + trailingUrlCharacters(before, textAfter)).replace(/(?<!\\)((?:\\\\)*)\\$/, '$1')
          if (position + url.length === end) return end
          partsOf(cx).pop()
          return cx.addElement(cx.elt('URL', position, position + url.length))
        },
      },
    ],
  })
}

/**
 * A private array of the library. Delimiters are referred to by their index, so one in the middle
 * is set to null instead of being removed.
 */
const partsOf = (cx: InlineContext) => (cx as unknown as { parts: unknown[] }).parts

/** Whether a link target in parentheses follows. Up to 32 nested parentheses are recognized. */
function hasTarget(text: string): boolean {
  if (!text.startsWith('(')) return false
  // An address in angle brackets may contain spaces, which the loop below would treat as its end.
  if (/^\(\s*<(?:\\.|[^<>\\\n])*>/.test(text.slice(0, 5000))) return true
  let depth = 0
  for (let index = 1; index < text.length && depth < 32; index += 1) {
    const character = text[index]
    if (character === '\\') index += 1
    else if (character === '(') depth += 1
    else if (character === ')') depth -= 1
    // Whitespace ends the address, and the library judges what follows. `(a(b)c)` goes through
    // depths 1, 0 and -1 and is a target, while `(a` reaches the end of the text and isn't.
    if (depth < 0 || /\s/.test(character ?? '')) return true
  }
  return false
}

/** Returns the query or fragment directly after the host: the library only includes them after a slash. */
function readQueryAfter(cx: InlineContext, from: number): string {
  const [query = ''] = /^[?#][^\s<]+/.exec(textAt(cx, from).slice(0, 2000)) ?? []
  // The number of closing parentheses without an opening one. For `?q=(a)).` it is 1: the loop
  // drops the period, then one parenthesis, and stops at `?q=(a)`.
  let unopened = query.split(')').length - query.split('(').length
  let end = query.length
  for (; end > 0; end -= 1) {
    const isUnopened = query[end - 1] === ')' && unopened > 0
    if (isUnopened) unopened -= 1
    else if (!/[?!.,:*_~]/.test(query.charAt(end - 1))) break
  }
  return query.slice(0, end)
}

/** Handles URLs with 100 or more closing parentheses, for which the library needs quadratic time. */
function findSlowUrlEnd(cx: InlineContext, position: number): number | undefined {
  const closingParentheses = ')'.repeat(100)
  // The cached search comes first, so ordinary URLs don't pay for reading the address here.
  if (!occursAfter(cx, closingParentheses, position)) return undefined
  const address = /^[^\s<]*/.exec(textAt(cx, position))?.[0] ?? ''
  return address.includes(closingParentheses) ? position + address.length : undefined
}

/** A `|` inside a formula doesn't end a table cell: replaces it with a placeholder of the same length. */
function maskBarsInFormulas(text: string): string {
  if (!text.includes('$') || !text.includes('|')) return text
  const formulas = [...text.matchAll(inlineFormulas)].filter(([formula]) => formula.includes('|'))
  if (formulas.length === 0) return text
  const code = findCodeRanges(text)
  let result = ''
  let position = 0
  let next = 0
  for (const { index, 0: formula } of formulas) {
    const end = index + formula.length
    // Walks both lists in step, which relies on the code ranges being in ascending order. For a
    // formula from 10 to 16, a range from 4 to 8 is passed, while one from 12 to 14 overlaps and
    // leaves the formula unchanged.
    while ((code[next]?.to ?? Number.POSITIVE_INFINITY) <= index) next += 1
    if ((code[next]?.from ?? Number.POSITIVE_INFINITY) < end) continue
    // An escaped bar doesn't end a cell anyway and is kept. Skipped formulas are copied along with
    // the text before the next replaced one.
    result += text.slice(position, index) + formula.replace(/(?<!\\)\|/g, '\uFDD0')
    position = end
  }
  return result + text.slice(position)
}

function findNodes(tree: Tree, name: string): SyntaxNode[] {
  const found: SyntaxNode[] = []
  tree.iterate({
    enter(node) {
      // `node` is a cursor that moves on during the iteration, so `node.node` is stored to keep a
      // fixed position.
      if (node.name === name) found.push(node.node)
    },
  })
  return found
}

/**
 * The ranges cover ASCII punctuation. `\*` becomes `*`, but the backslash in `\a` stays.
 */
export const unescapeMarkdown = (text: string) => text.replace(/\\([!-/:-@[-`{-~])/g, '$1')

/** Removes angle brackets and backslashes. */
export const cleanUrl = (written: string) => unescapeMarkdown(written.trim().replace(/^<([\s\S]*)>$/, '$1'))
