/*
 * Rewrites Markdown source as strings, turning footnotes, formulas and note links into HTML for
 * the later reader. The footnote and formula passes go through `outsideCode`, which swaps code for
 * numbered marks so that patterns can't match inside it. `renderMarkdownFootnotes` needs the
 * numbering from `computeMarkdownFootnoteOrder`, made from the same text. Formulas become empty
 * elements that carry their source encoded.
 */
import { type CodeRange, findCodeRanges } from '@/content/codeRanges'
import { escapeHtmlAttribute } from '@/content/escapeHtml'
import { findNoteLinkMarkup, NOTE_LINK_LABEL } from '@/content/noteLink'
import { encodeSource, type FootnoteOrder, footnoteDefinition, footnoteReference } from './renderContent'

/** What the system's own Markdown becomes before the common renderer reads it. Code stays as written in every pass. */

const IDENTIFIER = '[A-Za-z0-9_-]+'
/**
 * The lookahead keeps the label of a definition, `[^1]:`, from counting as a reference.
 */
const REFERENCE = new RegExp(`\\[\\^(${IDENTIFIER})\\](?!:)`, 'g')
const DEFINITION = new RegExp(`^\\[\\^(${IDENTIFIER})\\]:[ ]?(.*)$`)
const DISPLAY_MATH = /\$\$([\s\S]+?)\$\$/g
/**
 * In `$5 and $6` the second dollar follows a space, so nothing matches and prices stay text.
 */
const INLINE_MATH = /(?<![\\$\w])\$([^\s$]|[^\s$][^$\n]*?[^\s$])\$(?![\w$])/g

/** Rewrites the text around its code. */
function outsideCode(text: string, rewrite: (prose: string) => string, kinds?: CodeRange['kind']): string {
  const kept: string[] = []
  let prose = ''
  let position = 0
  for (const { from, to, kind } of findCodeRanges(text)) {
    // With `kinds` given, other code stays in the prose and `rewrite` sees it.
    if (kinds && kind !== kinds) continue
    prose += `${text.slice(position, from)}\0${kept.push(text.slice(from, to)) - 1}\0`
    position = to
  }
  prose += text.slice(position)
  // A replacer function is needed, since dollar signs in code would be special in a replacement
  // string.
  return rewrite(prose).replace(/\0(\d+)\0/g, (_, index: string) => kept[Number(index)] ?? '')
}

/** References in the order of their first use, then definitions that nothing refers to. */
export function computeMarkdownFootnoteOrder(text: string): FootnoteOrder {
  const identifiers = new Set<string>()
  if (text.includes('[^')) {
    outsideCode(text, (prose) => {
      // References come first wherever they stand: `a[^b] [^a]` with definitions of `a` and `c`
      // gives b 1, a 2, c 3.
      for (const match of prose.matchAll(REFERENCE)) identifiers.add(match[1] as string)
      for (const line of prose.split('\n')) {
        const identifier = DEFINITION.exec(line)?.[1]
        if (identifier) identifiers.add(identifier)
      }
      return prose
    })
  }
  return new Map([...identifiers].map((identifier, index) => [identifier, index + 1]))
}

export function renderMarkdownFootnotes(text: string, order: FootnoteOrder): string {
  if (!text.includes('[^')) return text
  // Inline code stays in, because a definition becomes HTML here and a restored mark would leave
  // raw backticks in it.
  const withDefinitions = outsideCode(text, (prose) => renderDefinitions(prose, order), 'block')
  return outsideCode(withDefinitions, (prose) =>
    prose.replace(REFERENCE, (_, identifier: string) => footnoteReference(identifier, order)),
  )
}

/** A definition goes on over lines that are indented, and over blank ones between them. */
function renderDefinitions(prose: string, order: FootnoteOrder): string {
  const lines = prose.split('\n')
  const result: string[] = []
  for (let index = 0; index < lines.length; index++) {
    const line = lines[index] as string
    const [, identifier, first = ''] = DEFINITION.exec(line) ?? []
    if (!identifier) {
      result.push(line)
      continue
    }
    const content = [first]
    const isIndented = (next: string | undefined) => next !== undefined && /^(?:\s{4}|\t)/.test(next) && next.trim()
    // Takes indented lines and strips one level. A single blank line is bridged if the line after
    // it is indented; two in a row end the definition.
    for (;;) {
      const next = lines[index + 1]
      if (next === undefined) break
      if (isIndented(next)) content.push(next.replace(/^(?:\t|\s{4})/, ''))
      else if (!next.trim() && isIndented(lines[index + 2])) content.push('')
      else break
      index += 1
    }
    // A blank line would end the block of HTML.
    const html = footnoteDefinition(identifier, content.join('\n').trim(), order).replace(/\n(?=\n)/g, '&#10;')
    result.push(`\n${html}\n`)
  }
  return result.join('\n')
}

export function insertMarkdownMathPlaceholders(text: string): string {
  if (!text.includes('$')) return text
  // Display formulas go first, so that a dollar pair inside one isn't taken for an inline formula.
  // Their encoded source has no dollar signs left to match.
  return outsideCode(text, (prose) =>
    prose
      .replace(DISPLAY_MATH, (_, latex: string) => `\n\n${placeholder('div', 'block', latex.trim())}\n\n`)
      .replace(INLINE_MATH, (_, latex: string) => placeholder('span', 'inline', latex)),
  )
}

function placeholder(tag: string, name: 'block' | 'inline', latex: string): string {
  const display = name === 'block' ? 1 : 0
  return `<${tag} class="shared-math-${name}" data-math-source-md="${encodeSource(latex)}" data-math-display="${display}"></${tag}>`
}

/** Links between notes read as ordinary ones. */
export function renderMarkdownNoteLinks(text: string): string {
  const found = findNoteLinkMarkup(text)
  if (found.length === 0) return text
  let result = ''
  let position = 0
  // Ranges must be ascending and must not overlap, as `position` only moves forward.
  for (const { from, to, href, alias } of found) {
    const label = escapeHtmlAttribute(alias.trim() || NOTE_LINK_LABEL)
    result += `${text.slice(position, from)}<a href="${escapeHtmlAttribute(href)}">${label}</a>`
    position = to
  }
  return result + text.slice(position)
}
