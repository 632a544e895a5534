import type { SyntaxNode } from '@lezer/common'
import { type ParsedMarkdown, parseNoteMarkdown } from './markdownParser'

/* Lists links, images and URL attributes of HTML tags in a Markdown text, with the positions of labels and URLs. */

export interface MarkdownRange {
  from: number
  to: number
}

export interface MarkdownTarget extends MarkdownRange {
  kind: 'markdown' | 'attribute'
  /** The text in brackets. */
  label: MarkdownRange
  /** Range of the URL, including angle brackets. undefined for brackets without a URL, which aren't a link. */
  address?: MarkdownRange
  /** The link definition that contains the URL, if there is one. Other links may use it, too. */
  definition?: MarkdownRange
  isPicture: boolean
}

const literalNodes = new Set(['FencedCode', 'CodeBlock', 'InlineCode', 'Comment', 'CommentBlock'])
const tagWithAddress = /<(?:img|video|audio|source|a|div)\b(?:"[^"]*"|'[^']*'|[^<>"'])*/gi
/** Video elements contain their URL in several attributes. */
const addressAttribute = /(\s(?:src|href|data-src|data-original-url)\s*=\s*)(?:"([^"]*)"|'([^']*)'|([^\s"'=<>`]+))/gi

/** The order is undefined. `literal`: code and comments, in which there is no markup. */
export function findMarkdownTargets(text: string): { targets: MarkdownTarget[]; literal: MarkdownRange[] } {
  const targets: MarkdownTarget[] = []
  const literal: MarkdownRange[] = []
  const parsed = parseNoteMarkdown(toParserInput(text))
  const positionOf = createPositionMapping(text, parsed.source)
  const toRange = ({ from, to }: MarkdownRange): MarkdownRange => ({ from: positionOf(from), to: positionOf(to) })
  parsed.tree.iterate({
    enter({ name, node }) {
      if (literalNodes.has(name)) literal.push(toRange(node))
      else if (name === 'HTMLTag' || name === 'HTMLBlock') targets.push(...findAttributes(text, toRange(node)))
      else if (name === 'Link' || name === 'Image') {
        const [open, close] = node.getChildren('LinkMark')
        if (!open || !close) return
        const { address, definition } = findUrl(parsed, node, close)
        targets.push({
          ...toRange(node),
          kind: 'markdown',
          isPicture: name === 'Image',
          label: toRange({ from: open.to, to: close.from }),
          address: address && toRange(address),
          definition: definition && toRange(definition),
        })
      }
    },
  })
  return { targets, literal }
}

/** Ranges of all image URLs, without angle brackets, in text order. Images that share a definition count once. */
export function findPictureAddresses(text: string): MarkdownRange[] {
  const ranges = new Map<number, MarkdownRange>()
  for (const { isPicture, address } of findMarkdownTargets(text).targets) {
    if (!isPicture || !address) continue
    const { from, to } = address
    ranges.set(from, text[from] === '<' ? { from: from + 1, to: to - 1 } : address)
  }
  return [...ranges.values()].sort((a, b) => a.from - b.from)
}

/** Keeps the length of the text. Footnotes become list items, so that links in them are found. */
function toParserInput(text: string): string {
  return text
    .replace(/[\0\r]/g, ' ')
    .replace(
      /^([ \t>]*)\[\^([^\]\s]+)\]:/gm,
      (_, before: string, id: string) => `${before}- ${'x'.repeat(id.length + 2)}`,
    )
}

/** Maps positions in the parsed text to the original, as the parser inserts backslashes. */
function createPositionMapping(text: string, source: string): (position: number) => number {
  if (source.length === text.length) return (position) => position
  const parserInput = toParserInput(text)
  const positions = new Uint32Array(source.length + 1)
  let offset = 0
  for (let index = 0; index < source.length; index += 1) {
    positions[index] = offset
    if (source[index] === parserInput[offset]) offset += 1
  }
  positions[source.length] = offset
  return (position) => positions[position] ?? text.length
}

function findUrl(
  { definitionOf }: ParsedMarkdown,
  node: SyntaxNode,
  close: SyntaxNode,
): { address?: SyntaxNode; definition?: SyntaxNode } {
  const inlineUrl = node.getChildren('URL').findLast(({ from }) => from >= close.to)
  const definition = inlineUrl ? undefined : definitionOf(node)?.node
  return { address: inlineUrl ?? definition?.getChild('URL') ?? undefined, definition }
}

function* findAttributes(text: string, { from, to }: MarkdownRange): Generator<MarkdownTarget> {
  for (const tag of text.slice(from, to).matchAll(tagWithAddress)) {
    for (const match of tag[0].matchAll(addressAttribute)) {
      const [, before = '', ...values] = match
      const value = values.find((value) => value !== undefined) ?? ''
      const isQuoted = values[2] === undefined
      const start = from + tag.index + match.index + before.length + (isQuoted ? 1 : 0)
      const address = { from: start, to: start + value.length }
      const isPicture = /^<img/i.test(tag[0]) && /^\s+src\b/i.test(before)
      const label = { from: start, to: start }
      if (value) yield { kind: 'attribute', ...address, label, address, isPicture }
    }
  }
}
