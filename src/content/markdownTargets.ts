import type { SyntaxNode } from '@lezer/common'
import { type ParsedMarkdown, parseNoteMarkdown } from './markdownParser'

/* What a Markdown text links to and shows, and where it says so, as its reader sees it. */

export interface MarkdownRange {
  from: number
  to: number
}

export interface MarkdownTarget extends MarkdownRange {
  kind: 'markdown' | 'attribute'
  /** The words in its brackets. */
  label: MarkdownRange
  /** Where its address is written, with angle brackets if it has them. Without one, no reader takes it for a link. */
  address?: MarkdownRange
  /** The address stands in there, elsewhere in the text, and others may share it. */
  definition?: MarkdownRange
  isPicture: boolean
}

const literalNodes = new Set(['FencedCode', 'CodeBlock', 'InlineCode', 'Comment', 'CommentBlock'])
const tagWithAddress = /<(?:img|video|audio|source|a|div)\b(?:"[^"]*"|'[^']*'|[^<>"'])*/gi
/** Our own videos keep theirs in several places. */
const addressAttribute = /(\s(?:src|href|data-src|data-original-url)\s*=\s*)(?:"([^"]*)"|'([^']*)'|([^\s"'=<>`]+))/gi

/** In no particular order. `literal`: code and comments, where nothing is markup. */
export function findMarkdownTargets(text: string): { targets: MarkdownTarget[]; literal: MarkdownRange[] } {
  const targets: MarkdownTarget[] = []
  const literal: MarkdownRange[] = []
  const parsed = parseNoteMarkdown(asRead(text))
  const placeOf = placesIn(text, parsed.source)
  const stretch = ({ from, to }: MarkdownRange): MarkdownRange => ({ from: placeOf(from), to: placeOf(to) })
  parsed.tree.iterate({
    enter({ name, node }) {
      if (literalNodes.has(name)) literal.push(stretch(node))
      else if (name === 'HTMLTag' || name === 'HTMLBlock') targets.push(...findAttributes(text, stretch(node)))
      else if (name === 'Link' || name === 'Image') {
        const [open, close] = node.getChildren('LinkMark')
        if (!open || !close) return
        const { address, definition } = addressIn(parsed, node, close)
        targets.push({
          ...stretch(node),
          kind: 'markdown',
          isPicture: name === 'Image',
          label: stretch({ from: open.to, to: close.from }),
          address: address && stretch(address),
          definition: definition && stretch(definition),
        })
      }
    },
  })
  return { targets, literal }
}

/** Where the addresses of pictures stand, without angle brackets, in text order and each once: several may share one. */
export function findPictureAddresses(text: string): MarkdownRange[] {
  const places = new Map<number, MarkdownRange>()
  for (const { isPicture, address } of findMarkdownTargets(text).targets) {
    if (!isPicture || !address) continue
    const { from, to } = address
    places.set(from, text[from] === '<' ? { from: from + 1, to: to - 1 } : address)
  }
  return [...places.values()].sort((a, b) => a.from - b.from)
}

/** As long as the text itself. The reader leaves footnotes to others, so they become items of a list. */
function asRead(text: string): string {
  return text
    .replace(/[\0\r]/g, ' ')
    .replace(
      /^([ \t>]*)\[\^([^\]\s]+)\]:/gm,
      (_, before: string, id: string) => `${before}- ${'x'.repeat(id.length + 2)}`,
    )
}

/** The reader writes backslashes before marks that open nothing. */
function placesIn(text: string, source: string): (position: number) => number {
  if (source.length === text.length) return (position) => position
  const read = asRead(text)
  const places = new Uint32Array(source.length + 1)
  let place = 0
  for (let at = 0; at < source.length; at += 1) {
    places[at] = place
    if (source[at] === read[place]) place += 1
  }
  places[source.length] = place
  return (position) => places[position] ?? text.length
}

function addressIn(
  { definitionOf }: ParsedMarkdown,
  node: SyntaxNode,
  close: SyntaxNode,
): { address?: SyntaxNode; definition?: SyntaxNode } {
  const own = node.getChildren('URL').findLast(({ from }) => from >= close.to)
  const definition = own ? undefined : definitionOf(node)?.node
  return { address: own ?? definition?.getChild('URL') ?? undefined, definition }
}

function* findAttributes(text: string, { from, to }: MarkdownRange): Generator<MarkdownTarget> {
  for (const tag of text.slice(from, to).matchAll(tagWithAddress)) {
    for (const match of tag[0].matchAll(addressAttribute)) {
      const [, before = '', ...written] = match
      const value = written.find((one) => one !== undefined) ?? ''
      const isQuoted = written[2] === undefined
      const start = from + tag.index + match.index + before.length + (isQuoted ? 1 : 0)
      const address = { from: start, to: start + value.length }
      const isPicture = /^<img/i.test(tag[0]) && /^\s+src\b/i.test(before)
      const label = { from: start, to: start }
      if (value) yield { kind: 'attribute', ...address, label, address, isPicture }
    }
  }
}
