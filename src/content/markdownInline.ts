import { trimBlanks } from './blanks'
import { escapeHtmlAttribute } from './escapeHtml'
import { findUrlEnd, isPortableUrl } from './linkUrls'
import { isAutoTitleRel } from './noteLink'
import { removeUnneededEscapes } from './removeUnneededEscapes'

/* Converts inline HTML to Markdown that is parsed to the same text and formatting again. */

const blockTags = new Set(
  [
    'ADDRESS ARTICLE ASIDE BLOCKQUOTE BODY CENTER DD DETAILS DIV DL DT FIELDSET FIGCAPTION FIGURE FOOTER FORM',
    'H1 H2 H3 H4 H5 H6 HEADER HR LI MAIN NAV OL P PRE SECTION SUMMARY TABLE TBODY TD TFOOT TH THEAD TR UL',
  ].flatMap((tags) => tags.split(' ')),
)

const textlessTags = new Set(['SCRIPT', 'STYLE', 'TEMPLATE', 'TITLE'])
const punctuation = /[\p{P}\p{S}]/u
const notInCode = 'br, img, [data-math-inline], [data-footnote-ref]'
const formattingElements = 'strong, b, em, i, s, del, strike, u, mark, span[style]:not([data-math-inline])'
const noteUrlPattern = /^note:[0-9a-f-]{36}(?:#blk:[\w-]+)?$/i
const urlCharacter = '(?!&#?\\w+;)[^\\s<>[\\]`\\\\()]'
const urlCharacters = `(?:${urlCharacter}|\\((?:${urlCharacter})*\\))+`
/** A URL may end with `*`, `_` or `~`, unless the same character before the URL shows that both are formatting. */
const urlWithFormattingEnd = `(?<![\\w*~])https?://${urlCharacters}(?<=[*_~])(?=[?!.,:'")]*(?:\\s|$))`
const webUrl = `${urlWithFormattingEnd}|(?<!\\w)(?:https?://|www\\.)${urlCharacters}(?<![?!.,:*_~'"])`
const mailPattern = '(?<![\\w.+-])[\\w.+-]+@[a-z\\d-]+(?:\\.[a-z\\d-]+)*\\.[a-z\\d-]*[a-z\\d]'
const addressPattern = new RegExp(`(${webUrl}|${mailPattern})`, 'i')
/** Parsers treat formatting characters after a bare URL as a part of it. */
const endsWithAddress = /(?<!\]\()(?:https?:\/\/|www\.)[^\s<>]*$/i
let isForFiles = false

export const isElement = (node: Node): node is HTMLElement => node.nodeType === 1

export const isBlockElement = (node: Node): node is HTMLElement => blockTags.has(node.nodeName)

/** Code spans only contain text: splits them around images, formulas and line breaks. Highlights move outside. */
export function splitCodeSpans(body: HTMLElement): void {
  for (const lineBreak of body.querySelectorAll('pre br')) lineBreak.replaceWith('\n')
  for (const code of body.querySelectorAll(':not(pre) > code')) {
    if (!code.querySelector(`${notInCode}, mark`)) continue
    const parts = [...code.childNodes].map((node) => {
      if (isElement(node) && (node.matches(notInCode) || node.querySelector(notInCode))) return node
      const part = code.cloneNode() as Element
      if (node.nodeName !== 'MARK') {
        part.append(node)
        return part
      }
      part.append(...node.childNodes)
      node.appendChild(part)
      return node
    })
    code.replaceWith(...parts)
  }
}

/** The text of a note link is plain. Formatting outside is merged with the same formatting beside the link. */
export function moveFormattingOutOfNoteLinks(body: HTMLElement): void {
  for (const link of body.querySelectorAll('a[href^="note:"]')) {
    const wrappers: Element[] = []
    for (let outer = link.firstElementChild; outer && formatsWholeParent(outer); outer = link.firstElementChild) {
      link.replaceChildren(...outer.childNodes)
      link.before(outer)
      outer.append(link)
      wrappers.push(outer)
    }
    for (const outer of wrappers) {
      const { previousSibling, nextSibling } = outer
      if (hasSameFormatting(nextSibling, outer)) moveInto(outer, nextSibling)
      if (hasSameFormatting(previousSibling, outer)) moveInto(previousSibling, outer)
    }
  }
}

function moveInto(target: Element, next: Element): void {
  while (next.firstChild) target.append(next.firstChild)
  next.remove()
}

const formatsWholeParent = (mark: Element) =>
  mark.parentNode?.childNodes.length === 1 && mark.matches(formattingElements)

const hasSameFormatting = (node: Node | null, mark: Element): node is Element =>
  node?.nodeName === mark.nodeName && node.cloneNode().isEqualNode(mark.cloneNode())

/** While `write` runs, inline text is written with as few backslashes as possible, for exported files. */
export function writeForFiles(write: () => string): string {
  isForFiles = true
  try {
    return write()
  } finally {
    isForFiles = false
  }
}

type InlineContainer = 'text' | 'heading' | 'cell'

/** Converts a sequence of inline nodes. The result has no blanks at its ends, and no line that would start a block. */
export function writeInline(nodes: readonly Node[], container: InlineContainer = 'text'): string {
  collapseBlanks(nodes)
  const parent = nodes[0]?.parentElement
  // Parsers also look for the end of a formula in other cells of the row.
  const row = container === 'cell' && parent?.closest('tr')
  const hasDollars = (row ? [row] : nodes).reduce((count, node) => count + countDollars(node), 0) > 1
  const text = writeLines(nodes, { container, hasDollars })
  if (!isForFiles) return text
  const start = container !== 'text' ? '# ' : parent?.closest('li') ? '- ' : ''
  return removeUnneededEscapes(text, { start, keeps: row ? '$\\' : '' })
}

function writeLines(nodes: readonly Node[], context: InlineContext): string {
  const { container } = context
  const text = trimBlanks(writeNodes(nodes, context)).replace(/(?<! ) {3,}\n/g, '  \n')
  if (/^(?:<br>)*$/.test(text)) return ''
  if (container === 'heading') return text.replace(/(^|[ \t])(?=#+$)/, '$1\\')
  if (container === 'cell') return text
  return text
    .replace(/^(<[^>\n]+>)[ \t]*\n/, '$1<br>') // A tag alone on the first line would make all lines raw HTML.
    .replace(/^\\\[(![A-Za-z]+)\\\]/, '[$1]') // The title of a callout.
    .split('\n')
    .map(escapeLineStart)
    .join('\n')
}

/** Escapes what would start a heading, list, quote, rule, table, fence or footnote. */
function escapeLineStart(line: string): string {
  return line
    .replace(/^(?=#{1,6}(?:\s|$)|>|[-+](?:\s|$)|-[-|:\s]*$|=+\s*$|~~~|\|?\s*:?-+:?\s*\|)/, '\\')
    .replace(/^(\d{1,9})(?=[.)](?:\s|$))/, '$1\\')
    .replace(/^(\[\^[^\]\s]+\]):/, '$1\\:')
}

/** Collapses white space as browsers do: to one space, and none at the start or after a line break. */
function collapseBlanks(nodes: readonly Node[]): void {
  let isAfterBlank = true
  function walk(node: Node): void {
    if (node.nodeType === 3) {
      const text = (node.nodeValue ?? '').replace(/[ \t\r\n\f]+/g, ' ')
      node.nodeValue = isAfterBlank ? text.replace(/^ /, '') : text
      if (node.nodeValue) isAfterBlank = node.nodeValue.endsWith(' ')
    } else if (node.nodeName === 'BR') isAfterBlank = true
    else if (node.nodeName === 'CODE') {
      const { firstChild } = node
      if (isAfterBlank && firstChild?.nodeType === 3) {
        firstChild.nodeValue = firstChild.nodeValue?.replace(/^[ \t\n]+/, '') ?? ''
      }
      // Of two blanks at the end of code, the outer one stays: it separates the code from more code.
      const { lastChild, nextSibling } = node
      if (lastChild?.nodeType === 3 && nextSibling?.nodeType === 3 && /^\s/.test(nextSibling.nodeValue ?? '')) {
        lastChild.nodeValue = lastChild.nodeValue?.trimEnd() ?? ''
      }
      isAfterBlank = /\s$/.test(node.textContent ?? '')
    } else if (node.firstChild) {
      for (const child of node.childNodes) walk(child)
    } else if (isElement(node)) isAfterBlank = false
  }
  for (const node of nodes) walk(node)
  for (let node = nodes.at(-1); node && trimLastText(node); node = node.previousSibling ?? undefined);
}

/** Removes blanks at the end of a node. Returns true if it is empty then: the node before it ends the text. */
function trimLastText(node: Node): boolean {
  if (node.nodeType === 3) {
    node.nodeValue = (node.nodeValue ?? '').replace(/(?<![ \t\n])[ \t\n]+$/, '')
    return !node.nodeValue
  }
  if (!node.firstChild || (isElement(node) && node.matches(notInCode))) return false
  for (let child = node.lastChild; child; child = child.previousSibling) if (!trimLastText(child)) return false
  return true
}

function countDollars(node: Node): number {
  const formulas = isElement(node) ? Number(node.matches('[data-math-inline]')) : 0
  const inner = isElement(node) ? node.querySelectorAll('[data-math-inline]').length : 0
  return (node.textContent ?? '').split('$').length - 1 + 2 * (formulas + inner)
}

interface InlineContext {
  container: InlineContainer
  /** The text contains several dollar signs, so that one of them could start a formula. */
  hasDollars: boolean
}

function writeNodes(nodes: Iterable<Node>, context: InlineContext): string {
  let text = ''
  for (const node of nodes) {
    if (node.nodeType === 3)
      text += escapeText(node, context).replace(/!$/, (mark) => (precedesBracket(node) ? '\\!' : mark))
    else if (isElement(node) && !textlessTags.has(node.nodeName)) text += writeElement(node, context)
  }
  return text
}

function writeElement(element: HTMLElement, context: InlineContext): string {
  if (element.hasAttribute('data-math-inline')) return mathInline(element, context)
  if (element.hasAttribute('data-footnote-ref')) return footnoteReference(element)
  const content = () => writeNodes(element.childNodes, context)
  switch (element.nodeName) {
    case 'BR':
      return lineBreak(element, context)
    case 'IMG':
      return picture(element, context)
    case 'CODE':
      return codeSpan(element.textContent ?? '')
    case 'A':
      return isAutolink(element) ? content() : link(element, content())
    case 'STRONG':
    case 'B':
      return delimited(element, content(), '**', 'strong')
    case 'EM':
    case 'I':
      return delimited(element, content(), '*', 'em')
    case 'S':
    case 'DEL':
    case 'STRIKE':
      return delimited(element, content(), '~~', 's')
    case 'U':
      return tagged('u', '', content())
    case 'MARK':
      return highlight(element, content())
    case 'SPAN':
      return tagged('span', textStyle(element), content())
    default:
      return content()
  }
}

/** A backslash would become part of a bare URL. Angle brackets end URLs that would include the text after them. */
function escapeText(node: Node, context: InlineContext, text = node.nodeValue ?? '', textAfter = ''): string {
  const parts = text.split(addressPattern)
  if (parts.length === 1) return escapeProse(parts[0] as string, context)
  const link = node.parentElement?.closest('a')
  const isLabel = !!link && !isAutolink(link)
  return parts
    .map((part, index) => {
      if (index % 2 === 0) return escapeProse(part, context)
      const next = parts.slice(index + 1, index + 3).join('') || textAfter
      const end = findUrlEnd(part)
      if (end < part.length && !isLabel) {
        if (link) return `<${part}>`
        const address = part.slice(0, end)
        return (/^www/i.test(part) ? address : `<${address}>`) + escapeText(node, context, part.slice(end), next)
      }
      const isPlain = /^(?:\w+:\/\/|www\.)/i.test(part) ? isPortableUrl(part) : !part.startsWith('_')
      if (isPlain && !/[*_~]$/.test(part) && endsUrl(next, node)) return part
      if (!isLabel && !/^www\./i.test(part)) return `<${part}>`
      // Encodes characters so that no parser recognizes a URL.
      return escapeProse(part, context).replace(/:(?=\/\/)|(?<=www)\.|@/gi, (mark) => `&#${mark.charCodeAt(0)};`)
    })
    .join('')
}

/** Parsers exclude punctuation at the end of a URL if a blank follows. */
const endsUrl = (textAfter: string, node: Node) => /^[)?.,:]*(?:\s|$)/.test(textAfter + textBeside(node, 'nextSibling'))

/** Whether parsers would create the same link from its bare text. */
function isAutolink(link: Element): boolean {
  if (link.nodeName !== 'A' || link.querySelector('code')) return false
  const text = link.textContent ?? ''
  const href = link.getAttribute('href') ?? ''
  if (link.hasAttribute('title') || addressPattern.exec(text)?.[0] !== text) return false
  return (
    href === text ||
    href === `mailto:${text}` ||
    (href === `https://${text}` && isPortableUrl(text) && findUrlEnd(text) === text.length && endsUrl('', link))
  )
}

function escapeProse(text: string, { hasDollars }: InlineContext): string {
  function isLetter(character: string | undefined): boolean {
    return !!character && !/\s/.test(character) && !punctuation.test(character)
  }
  const isBlank = (character: string | undefined) => !!character && /\s/.test(character)
  const escaped = text
    .replace(/_/g, (mark, index: number) => (isLetter(text[index - 1]) && isLetter(text[index + 1]) ? mark : '\0_'))
    .replace(/(?<!=)==(?!=)/g, (marks, index: number, whole: string) =>
      isBlank(whole[index - 1]) && isBlank(whole[index + 2]) ? marks : '\0==',
    )
    .replace(/\\(?=[!-/:-@[-`{-~\0]|\s*$)/g, '\0\\')
    .replace(/[*`[\]]|<(?=[a-z/!?]|$)|&(?=#?\w+;)|~(?=~)|(?<=~)~|\^(?=blk_)/gi, '\0$&')
    .replace(/\0`$/, '&#96;') // Before a code span, some parsers ignore the backslash.
    .replaceAll('\0', '\\')
  return hasDollars ? escaped.replaceAll('$', '\\$') : escaped
}

/** Skips empty text nodes, which remain where blanks beside a line break were removed. */
function siblingWithText(node: Node, side: 'previousSibling' | 'nextSibling'): ChildNode | null {
  let sibling = node[side]
  while (sibling && !sibling.textContent && !isElement(sibling)) sibling = sibling[side]
  return sibling
}

/** Whether a link or footnote reference follows: after an exclamation mark, it would become an image. */
function precedesBracket(node: Node): boolean {
  for (let ancestor: Node | null = node; ancestor && !isBlockElement(ancestor); ancestor = ancestor.parentNode) {
    const next = siblingWithText(ancestor, 'nextSibling')
    const bracketElements = 'a, [data-footnote-ref]'
    if (next) return isElement(next) && (next.matches(bracketElements) || !!next.querySelector(bracketElements))
  }
  return false
}

/** The text next to an element in the same line. '' at the start and end of the line. */
function textBeside(node: Node, side: 'previousSibling' | 'nextSibling'): string {
  for (let ancestor: Node | null = node; ancestor && !isBlockElement(ancestor); ancestor = ancestor.parentNode) {
    if (ancestor !== node && ancestor.nodeName === 'A' && !isAutolink(ancestor as Element)) return ''
    const sibling = siblingWithText(ancestor, side)
    if (!sibling) continue
    if (sibling.nodeName === 'BR' || isBlockElement(sibling)) return ''
    if (isElement(sibling) && sibling.hasAttribute('data-math-inline')) return '$'
    // Parsers replace note links with a placeholder before they look for emphasis. It counts as a letter.
    if (isElement(sibling) && isNoteLink(sibling)) return '字'
    if (isElement(sibling) && !isAutolink(sibling)) return '<'
    const text = sibling.textContent ?? ''
    // Whether punctuation ends a URL depends on what follows it.
    return side === 'nextSibling' && /^[)?.,:]+$/.test(text) ? text + textBeside(sibling, side) : text
  }
  return ''
}

/**
 * Uses Markdown emphasis if parsers will recognize it, else the HTML tag. In `**「a」**b`, for example, the second
 * `**` doesn't close, since it stands between punctuation and a letter.
 */
function delimited(element: HTMLElement, content: string, delimiter: string, tag: string): string {
  const [, before = '', inner = '', after = ''] = /^(\s*)([\s\S]*?)(\s*)$/.exec(content) ?? []
  if (!inner) return content
  const opens = !punctuation.test(inner.charAt(0)) || isEdge(before || characterBeside(element, 'previousSibling'))
  const closes = !punctuation.test(inner.at(-1) ?? '') || isEdge(after || characterBeside(element, 'nextSibling'))
  const isAmbiguous =
    (!before && followsFormatting(element)) ||
    (delimiter.charAt(0) !== '*' && extendsDelimiter(element, inner, delimiter.charAt(0))) ||
    (delimiter === '==' && endsWithAddress.test(inner))
  const formatted = opens && closes && !isAmbiguous ? `${delimiter}${inner}${delimiter}` : `<${tag}>${inner}</${tag}>`
  return before + formatted + after
}

const isEdge = (character: string) => character === '' || /\s/.test(character) || punctuation.test(character)

function characterBeside(node: Node, side: 'previousSibling' | 'nextSibling'): string {
  return textBeside(node, side).at(side === 'nextSibling' ? 0 : -1) ?? ''
}

function followsFormatting({ previousSibling: previous, parentElement: parent }: Element): boolean {
  if (!previous) return !!parent && isAutolink(parent) && followsFormatting(parent)
  const last = isElement(previous) && isAutolink(previous) ? previous.lastChild : previous
  // Only blanks of its own text, not those in `<u>`, are written behind the closing delimiter.
  return (
    /^(?:STRONG|B|EM|I|S|DEL|STRIKE|MARK)$/.test(last?.nodeName ?? '') && !/\s$/.test(last?.lastChild?.nodeValue ?? '')
  )
}

/** Whether the text has a `~` or `=` next to the delimiters, which must be exactly two characters. */
function extendsDelimiter(element: HTMLElement, inner: string, character: string): boolean {
  const neighbours = [characterBeside(element, 'previousSibling'), characterBeside(element, 'nextSibling')]
  return neighbours.includes(character) || inner.startsWith(character) || inner.endsWith(character)
}

function tagged(tag: string, attributes: string, content: string): string {
  return content && (attributes || tag !== 'span') ? `<${tag}${attributes}>${content}</${tag}>` : content
}

function textStyle(element: HTMLElement): string {
  const styles = ['font-size', 'color'].flatMap((property) => {
    const value = styleValue(element, property)
    return value ? [`${property}:${value}`] : []
  })
  return styles.length > 0 ? ` style="${quoted(styles.join(';'))}"` : ''
}

function styleValue(element: HTMLElement, property: string): string {
  const style = element.getAttribute('style') ?? ''
  return new RegExp(`(?:^|;)\\s*${property}\\s*:([^;]*)`, 'i').exec(style)?.[1]?.trim() ?? ''
}

const quoted = (value: string) => value.replaceAll('"', '&quot;').replace(/\s*\n\s*/g, ' ')

function highlight(element: HTMLElement, content: string): string {
  const color = quoted(element.getAttribute('data-color') || styleValue(element, 'background-color'))
  if (!color) return delimited(element, content, '==', 'mark')
  return tagged('mark', ` data-color="${color}" style="background-color:${color}"`, content)
}

function codeSpan(code: string): string {
  const text = code.replace(/\s*\n\s*/g, ' ')
  if (!text) return ''
  const runs = new Set((text.match(/`+/g) ?? []).map((run) => run.length))
  let length = 1
  while (runs.has(length)) length += 1
  const space = text.startsWith('`') || text.endsWith('`') ? ' ' : ''
  return '`'.repeat(length) + space + text + space + '`'.repeat(length)
}

function lineBreak(element: HTMLElement, { container }: InlineContext): string {
  const before = siblingWithText(element, 'previousSibling')
  const isBetween = before && before.nodeName !== 'BR' && siblingWithText(element, 'nextSibling')
  return container === 'text' && isBetween ? '  \n' : '<br>'
}

/** Whether the link can be written as `[[note:…]]`, without formatting, images or formulas inside. */
const isNoteLink = (element: Element) =>
  element.nodeName === 'A' &&
  noteUrlPattern.test(element.getAttribute('href') ?? '') &&
  (isAutoTitleRel(element.getAttribute('rel')) || !element.querySelector(`${notInCode}, code, ${formattingElements}`))

function link(element: HTMLElement, content: string): string {
  const href = element.getAttribute('href') ?? ''
  const [, before, label = '', after] = /^([ \t]*)([\s\S]*?)([ \t]*)$/.exec(content) ?? []
  if (isNoteLink(element)) {
    const text = isAutoTitleRel(element.getAttribute('rel')) ? '' : (element.textContent ?? '')
    const alias = text.trim().replaceAll(']', '\\]')
    return `${before}[[${href}${alias && `|${alias}`}]]${after}`
  }
  if (!href || !label) return content
  const title = element.getAttribute('title')
  return `${before}[${label}](${destination(href)}${title ? ` "${linkTitle(title)}"` : ''})${after}`
}

function destination(address: string): string {
  const escaped = address.replace(/\\(?=[!-/:-@[-`{-~]|$)/g, '\\\\').replace(/\s*\n\s*/g, '')
  return /[\s()<>]/.test(escaped) || !escaped ? `<${escaped.replace(/[<>]/g, '\\$&')}>` : escaped
}

const linkTitle = (title: string) => title.replace(/["\\]/g, '\\$&').replace(/\s*\n\s*/g, ' ')

function picture(element: HTMLElement, context: InlineContext): string {
  const attribute = (name: string) => element.getAttribute(name) ?? ''
  // Markdown can't express rotation and mirroring: writes the HTML element.
  if (element.hasAttribute('data-image-rotation') || element.hasAttribute('data-image-flip-x')) {
    return pictureTag(element.outerHTML.replace(/\s*\n\s*/g, ' '), context)
  }
  const styleWidth = styleValue(element, 'width')
  if (element.hasAttribute('width') || element.hasAttribute('data-width') || styleWidth) {
    const width = (attribute('width') || attribute('data-width') || styleWidth.replace(/px$/i, '')).trim()
    const pixels = /^\d+(?:\.\d+)?$/.test(width) ? Math.round(Number(width)) : 0
    const size = pixels > 0 ? ` width="${pixels}"` : ''
    const [src, alt, title] = ['src', 'alt', 'title'].map((name) =>
      quoted(attribute(name).replace(/&(?=#?\w+;)/g, '&amp;')),
    )
    return pictureTag(`<img src="${src}" alt="${alt}"${title && ` title="${title}"`}${size} />`, context)
  }
  if (!attribute('src')) return ''
  const title = attribute('title') ? ` "${linkTitle(attribute('title'))}"` : ''
  const alt = escapeProse(attribute('alt').replace(/\s*\n\s*/g, ' '), context)
  return `![${alt}](${destination(attribute('src'))}${title})`
}

/** In table cells, `|` would be escaped with a backslash, which isn't valid inside a tag. */
const pictureTag = (tag: string, { container }: InlineContext) =>
  container === 'cell' ? tag.replaceAll('|', '&#124;') : tag

function footnoteReference(element: HTMLElement): string {
  const id = element.getAttribute('data-footnote-identifier') || element.getAttribute('data-footnote-ref')
  if (!id) return ''
  return /^[\w-]+$/.test(id)
    ? `[^${id}]`
    : writeLiteralElement('sup', { 'data-footnote-ref': id, 'data-footnote-identifier': id }, `[^${id}]`)
}

function mathInline(element: HTMLElement, { container }: InlineContext): string {
  const latex = (element.getAttribute('data-latex') ?? '').trim().replace(/\s*\n\s*/g, ' ')
  if (!latex) return ''
  const canUseDollars =
    !/[$`]/.test(latex) &&
    !(container === 'cell' && latex.includes('|')) &&
    !/[\\$\w]/.test(characterBeside(element, 'previousSibling')) &&
    !/[$\w]/.test(characterBeside(element, 'nextSibling'))
  return canUseDollars
    ? `$${latex}$`
    : writeLiteralElement('span', { 'data-math-inline': 'true', 'data-latex': latex }, `$${latex}$`)
}

/**
 * Writes an HTML element for content that the Markdown syntax can't express. All punctuation of its text is encoded, so
 * that parsers find no markup in it.
 */
export function writeLiteralElement(tag: string, attributes: Record<string, string>, text: string): string {
  const encode = (value: string) => value.replace(/[!-/:-@[-`{-~\n]/g, (character) => `&#${character.charCodeAt(0)};`)
  const attributeList = Object.entries(attributes).map(([name, value]) => ` ${name}="${attributeText(value)}"`)
  return `<${tag}${attributeList.join('')}>${encode(text)}</${tag}>`
}

function attributeText(value: string): string {
  return escapeHtmlAttribute(value).replaceAll('\n', '&#10;').replaceAll('|', '&#124;').replaceAll('$', '&#36;')
}
