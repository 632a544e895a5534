/*
 * Notes have no raised or lowered text. 10² must not read 102, so its digits have their own characters; where there are none,
 * signs say it: 10^0.5, 2^k. A footnote's number behind a year stands in brackets. Word processors write a style in place of
 * the tags, or more tags within them.
 */

const digits = { sup: '⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁼⁽⁾ⁿ', sub: '₀₁₂₃₄₅₆₇₈₉₊₋₌₍₎ₙ' }
const blocks = /^(?:address|article|blockquote|br|d[dlt]|div|h[1-6]|hr|li|ol|p|pre|section|table|t[dhr]|ul)$/
const silent = /^(?:script|style|template|title)$/
/** More than enough to know a place by. */
const contexts = [
  [30, 15],
  [8, 0],
] as const
const maxMisses = 50

type Side = 'sup' | 'sub'

interface Raised {
  element: HTMLElement
  side: Side
  /** Its place in the page's text. */
  from: number
  to: number
}

/** Changes the body, and gives it back. */
export function raiseDigits(body: HTMLElement): HTMLElement {
  const { text, found } = readPage(body)
  for (const raised of found) {
    const written = writtenFor(raised, text)
    const link = linkOf(raised.element)
    if (written !== undefined && link) link.replaceChildren(written)
    else if (written !== undefined) raised.element.replaceWith(written)
  }
  return body
}

/** The same for the plain text that was copied along with the body. */
export function withRaisedText(plain: string, body: HTMLElement): string {
  const page = readPage(body)
  const [copied, shown] = [withoutBlanks(plain), withoutBlanks(page.text)]
  let result = ''
  let position = 0
  let searched = 0
  let misses = 0
  for (const raised of page.found) {
    const written = writtenFor(raised, page.text)
    if (written === undefined || misses > maxMisses) continue
    const [from, to] = [shown.placeOf(raised.from), shown.placeOf(raised.to)]
    const at = contexts.reduce((known, [before, after]) => {
      if (known !== -1) return known
      const start = Math.max(0, from - before)
      const place = copied.text.indexOf(shown.text.slice(start, to + after), Math.max(0, searched - before))
      return place === -1 ? -1 : place + from - start
    }, -1)
    if (at < searched) {
      misses += 1
      continue
    }
    searched = at + to - from
    result += plain.slice(position, copied.places[at]) + written
    position = (copied.places[searched - 1] ?? 0) + 1
  }
  return result + plain.slice(position)
}

function withoutBlanks(source: string) {
  const places: number[] = []
  let text = ''
  for (const { 0: word, index } of source.matchAll(/\S+/g)) {
    text += word
    for (let at = 0; at < word.length; at += 1) places.push(index + at)
  }
  /** How many signs stand before a place of the source. */
  function placeOf(place: number): number {
    let [low, high] = [0, places.length]
    while (low < high) {
      const middle = (low + high) >> 1
      if ((places[middle] as number) < place) low = middle + 1
      else high = middle
    }
    return low
  }
  return { text, places, placeOf }
}

function readPage(body: HTMLElement): { text: string; found: Raised[] } {
  const found: Raised[] = []
  let text = ''

  function walk(node: Node): void {
    if (node.nodeType === 3) text += node.nodeValue
    if (node.nodeType !== 1 || silent.test((node as Element).localName)) return
    const element = node as HTMLElement
    const side = sideOf(element)
    if (side) {
      const from = text.length
      text += element.textContent
      found.push({ element, side, from, to: text.length })
      return
    }
    const isBlock = blocks.test(element.localName)
    if (isBlock) text += '\n'
    for (const child of element.childNodes) walk(child)
    if (isBlock) text += '\n'
  }

  walk(body)
  return { text, found }
}

function sideOf(element: HTMLElement): Side | undefined {
  const side = /^(?:sup|sub)/.exec(element.style?.verticalAlign || element.localName)?.[0]
  if (!side || element.matches('[data-footnote-ref]')) return undefined
  return element.querySelector('img, p, div, [data-footnote-ref], [data-latex]') ? undefined : (side as Side)
}

/** The link that a raised text is, and nothing else: a footnote's mark. */
function linkOf(element: HTMLElement): HTMLElement | null {
  const link = element.querySelector('a') ?? element.closest('a')
  return link?.textContent?.trim() === element.textContent?.trim() ? link : null
}

/** undefined: it reads well as it is, as in 2nd. */
function writtenFor({ element, side, from, to }: Raised, page: string): string | undefined {
  const text = element.textContent?.trim().replace(/[−–]/g, '-') ?? ''
  const before = page.slice(Math.max(0, from - 2), from)
  const isBehindText = /[\p{L}\p{N})\]]$/u.test(before)
  if (linkOf(element)) return /^(?:\d{1,4}|[a-z*†‡])$/i.test(text) ? `[${text}]` : undefined
  if (/^[\d+\-=()n]+$/.test(text)) return withOwnDigits(text, side)
  if (!isBehindText || !/^[\p{L}\d][\p{L}\d.,+\-*/=()·×^ ]*$|^[-(+][\p{L}\d.,+\-*/=()·×^ ]+$/u.test(text))
    return undefined
  if (/\p{L}{2}/u.test(text)) return undefined
  const isBehindWord = /\p{L}{2}$/u.test(before)
  const touches = /[\p{L}\p{N}]/u.test(page.charAt(to))
  if (/^\p{L}$/u.test(text)) {
    // The others stand for endings, as in 2e, nº and 1a.
    return side === 'sup' && !touches && !/[adeors]/.test(text) ? `^${text}` : undefined
  }
  if (side === 'sup' && isBehindWord && /^\d+(?:[,-] ?\d+)+$/.test(text)) return withOwnDigits(text, side)
  // PM2.5 and CO2e are written like that.
  if (side === 'sub' && !/[+\-*/=]/.test(text) && !(touches && /\d[.,]\d/.test(text))) return undefined
  const isPlain = /^[\d.]+$/.test(text) && !touches
  const sign = side === 'sup' ? '^' : '_'
  return isPlain || /^\(.*\)$/.test(text) ? sign + text : `${sign}(${text})`
}

const withOwnDigits = (text: string, side: Side) =>
  text.replace(/[\d+\-=()n]/g, (character) => digits[side].charAt('0123456789+-=()n'.indexOf(character)))
